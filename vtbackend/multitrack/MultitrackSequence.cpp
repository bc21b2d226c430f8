/*
 * Builds the multitrack document and edits its two track groups, one for audio and one for video.
 * Inserting or removing a track changes the group first, then recomputes the length in
 * UpdateDuration, and only then raises the signal for the track. Slots run in the middle of this
 * and may edit the document too, so tracks are looped over as copies and indexes are checked again
 * after signals. Audio tracks refer to each other by ID, which is why numbers come from one
 * counter and a removed track is first taken out of the routes. The groups must exist before the
 * edits and queries here are used, as these do not check for them.
 */
#include "vtbackend/multitrack/MultitrackSequence.h"

#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.h"
#include "vtbackend/core/PreRenderState.h"
#include "vtbackend/core/ThreadUtils.h"
#include "vtbackend/MixingEngine/effects/AudioFilterComponentRack.h"
#include "vtbackend/multitrack/AudioClipTrack.h"
#include "vtbackend/multitrack/AudioSourceSequenceClip.h"
#include "vtbackend/multitrack/AudioTrackGroup.h"
#include "vtbackend/multitrack/BusTrack.h"
#include "vtbackend/multitrack/MasterTrack.h"
#include "vtbackend/multitrack/MetronomeTrack.h"
#include "vtbackend/multitrack/VideoClip.h"
#include "vtbackend/multitrack/VideoClipTrack.h"
#include "vtbackend/multitrack/VideoTrackGroup.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <memory>
#include <set>

namespace vtb {

namespace {

constexpr std::int64_t kNewSessionSeconds = 30;
constexpr float kMetronomeGain = 0.5011872f;  // -6 dB

// Cuts off the fraction and caps at the largest integer, since casting a larger double is
// undefined. As a double that limit rounds up to 2^63, so the comparison has to be strict.
std::int64_t ToSamples(double inSamples) {
    constexpr std::int64_t kMost = std::numeric_limits<std::int64_t>::max();
    return inSamples < static_cast<double>(kMost) ? static_cast<std::int64_t>(inSamples) : kMost;
}

/// The length of a session with so much content. A tenth is added, and less and less of it in long sessions.
std::int64_t ExtendDuration(std::int64_t inContent, int inSampleRate) {
    const double minute = inSampleRate * 60.0;
    const double content = static_cast<double>(inContent);
    // At e minutes both rules give a tenth.
    const double headroom = content > minute * std::exp(1.0) ? std::pow(0.1, std::log(content / minute)) : 0.1;
    // At 48000 Hz one minute, 2,880,000 samples, becomes 3,168,000. Ten minutes grow by 0.1 to the
    // power of ln 10, about 0.005, which is some three seconds.
    return ToSamples(content * (1.0 + headroom));
}

/// A large session does not hold up the main loop when it ends: after the first clips the loop gets its turns.
void ReleaseInPortions(const std::shared_ptr<MultitrackSequence::Clips>& ioClips) {
    constexpr std::size_t kPortion = 500;
    // The minimum keeps the unsigned subtraction from wrapping when fewer clips than a portion are
    // left. 1200 clips shrink to 700, 200 and 0, from the end of the list.
    ioClips->resize(ioClips->size() - std::min(kPortion, ioClips->size()));
    // The captured pointer keeps the list alive between the turns; the last one lets it go.
    if (!ioClips->empty()) ThreadUtils::CallFunctionOnUIThread([ioClips] { ReleaseInPortions(ioClips); }, true);
}

/// A removed track keeps its index, and whoever hears of an edit may change the order.
bool Holds(const TrackGroup& inGroup, const Track::Ptr& inTrack) {
    return inGroup.GetTrackAtIndex(inTrack->GetIndex()) == inTrack;
}

}  // namespace

// ---- The document

MultitrackSequence::Ptr MultitrackSequence::Create(const vidavad::UTF16String& inName,
                                                   const zodedezezuriz::AudioChannelLayout& inChannelLayout,
                                                   std::uint32_t inSampleRate) {
    return new MultitrackSequence(inName, inChannelLayout, inSampleRate);
}

// Sets only the layout and the rate. It creates no groups and hands out no IDs, so the destructor
// has to reckon with a missing audio group.
MultitrackSequence::MultitrackSequence() {
    StoreChannelLayout(zodedezezuriz::CreateStereoChannelLayout());
    mSampleRate = 44100;
}

MultitrackSequence::MultitrackSequence(const vidavad::UTF16String& inName,
                                       const zodedezezuriz::AudioChannelLayout& inChannelLayout,
                                       std::uint32_t inSampleRate) {
    StoreName(inName);
    StoreChannelLayout(inChannelLayout);
    mSampleRate = static_cast<int>(inSampleRate);
    // The constant is 64 bits wide, so the product is too. At 44100 Hz a new session has 1,323,000
    // samples.
    mDuration = kNewSessionSeconds * inSampleRate;
    // Layout and rate are stored above, before the sequence is asked for its audio format.
    mAudioTrackGroup = new AudioTrackGroup(GetAudioFormat());
    mVideoTrackGroup = new VideoTrackGroup;

    const auto master = mAudioTrackGroup->GetMasterTrack();
    // The master takes its number before any other track, and the metronome below needs it as its
    // output.
    master->SetID(GetNextAudioTrackIDAndIncrement());
    const auto metronome = mAudioTrackGroup->GetMetronomeTrack();
    // A fixed ID, which SetNextAudioTrackID keeps the counter from handing out.
    metronome->SetID(kMetronomeTrackID);
    metronome->SetOutputTrackID(master->GetID());
    metronome->SetFaderGain(kMetronomeGain);
}

MultitrackSequence::~MultitrackSequence() {
    // Copies end on workers, while their clips still hear signals of documents that the main thread edits.
    const auto clips = std::make_shared<Clips>();
    // The clips are collected before the groups are given away. The list then holds them when the
    // tracks go, so they do not all end together with their tracks.
    if (mAudioTrackGroup)
        for (const auto& track : GetAudioClipTracks()) {
            Clips ofTrack;
            track->GetClips(ofTrack);
            clips->insert(clips->end(), ofTrack.begin(), ofTrack.end());
        }
    ThreadUtils::ReleaseOnUIThread(mAudioTrackGroup, mVideoTrackGroup);
    ThreadUtils::CallFunctionOnUIThread([clips] { ReleaseInPortions(clips); });
}

AudioTrackGroup::Ptr MultitrackSequence::GetAudioTrackGroup() const {
    return mAudioTrackGroup;
}

VideoTrackGroup::Ptr MultitrackSequence::GetVideoTrackGroup() const {
    return mVideoTrackGroup;
}

// Reaches the racks of clips and tracks that exist now. Nothing is remembered here, so what is
// added later is not affected.
void MultitrackSequence::SetProcessBypass(bool inBypass) {
    for (const auto& track : GetAudioClipTracks()) {
        std::vector<AudioClipPtr> clips;
        track->GetAudioClips(clips);
        for (const auto& clip : clips) {
            if (clip->HasRack()) clip->GetAudioFilterComponentRack()->SetProcessBypass(inBypass);
        }
    }
    for (const auto& track : GetAudioTracks()) track->GetAudioFilterComponentRack()->SetProcessBypass(inBypass);
}

bool MultitrackSequence::IsInputMonitoringWhileStopped() const {
    const auto tracks = GetAudioClipTracks();
    return std::any_of(tracks.begin(), tracks.end(), [](const AudioClipTrackPtr& inTrack) {
        return inTrack->GetInputMonitoringMode().AppliesToState(InputMonitoringMode::kState_MonitorInputOnly);
    });
}

void MultitrackSequence::ClosePreRenderedFiles() {
    for (const auto& track : GetAudioClipTracks()) track->ClosePreRenderedFile();
}

// ---- Length

void MultitrackSequence::SetDuration(std::int64_t inDuration, bool inForce) {
    // Kept to compare with the final result, because UpdateDuration can raise the wished value
    // again. With 100 seconds of content, a wish for 60 ends at 110 unless updates are suspended.
    // inForce runs the update even for an unchanged value.
    const std::int64_t oldDuration = mDuration;
    if (inDuration == oldDuration && !inForce) return;
    mDuration = inDuration;
    UpdateDuration(true);
    if (mDuration != oldDuration) mDurationChanged(oldDuration, mDuration);
}

void MultitrackSequence::SuspendUpdateDurationCalls(bool inSuspend) {
    // Suspending does not nest: the first call with false resumes, and a further one does nothing.
    // Resuming always recomputes, and it notifies if a held back call had asked for that.
    const bool resumes = mDurationUpdatesSuspended && !inSuspend;
    mDurationUpdatesSuspended = inSuspend;
    if (resumes) UpdateDuration(mDurationUpdatePendingNotify);
}

// The content is as long as the longest audio clip track or the video. The session grows when
// content exceeds it but is not shortened here: with 30 seconds set, 40 seconds of content give
// 44, and deleting clips later leaves it at 44.
void MultitrackSequence::UpdateDuration(bool inNotify) {
    if (mDurationUpdatesSuspended) {
        mDurationUpdatePendingNotify |= inNotify;
        return;
    }
    mDurationUpdatePendingNotify = false;
    std::int64_t content = GetVideoDuration();
    for (const auto& track : GetAudioClipTracks()) content = std::max(content, track->GetDuration());
    // After quiet updates these are the lengths listeners last knew, not the present ones. If
    // content goes quietly from 10 to 20 seconds and then loudly to 25, the signal says 10 to 25.
    const Lengths old = mToldLengths.value_or(Lengths{mDuration, mContentDuration});
    mContentDuration = content;
    if (content > mDuration) mDuration = ExtendDuration(content, mSampleRate);
    // Settled before the signals, so that a slot which causes another update starts from the new
    // lengths.
    mToldLengths = inNotify ? std::nullopt : std::optional(old);
    if (!inNotify) return;
    // A copy, since a slot for the content's length may change mDuration before it is used below.
    const std::int64_t duration = mDuration;
    if (content != old.content) mContentDurationChanged(old.content, content);
    // A shorter session is told by SetDuration alone.
    if (duration <= old.duration) return;
    // The stretch gained at the end counts as changed audio and is told before the new duration.
    mAudioChanges.Note({0, old.duration, duration});
    mAudioChanges.Tell(this);
    mDurationChanged(old.duration, duration);
}

// Leaves out muted tracks and muted clips, while the video always counts. It is computed on each
// call and does not touch the stored lengths.
std::int64_t MultitrackSequence::GetValidContentDuration() const {
    std::int64_t content = GetVideoDuration();
    for (const auto& track : GetAudioClipTracks()) {
        if (!track->IsMute()) content = std::max(content, track->GetDurationWithoutMuteClips());
    }
    return content;
}

/// Of the first video track, the only one that is played; in samples.
std::int64_t MultitrackSequence::GetVideoDuration() const {
    const auto track = mVideoTrackGroup->GetVideoClipTrack(0);
    const std::int64_t timeScale = track ? track->GetPositionTimeScale() : 0;
    // Covers a missing track and keeps the division below from a zero time scale.
    if (timeScale <= 0) return 0;
    const std::int64_t duration = track->GetDuration();
    // With equal scales the exact integer is kept, without a detour through double.
    if (timeScale == mSampleRate) return duration;
    // 90000 units at a scale of 600 are 150 seconds, or 7,200,000 samples at 48000 Hz. Integer
    // division would lose the parts of a second.
    return ToSamples(mSampleRate * (static_cast<double>(duration) / static_cast<double>(timeScale)));
}

// ---- Ids

std::int32_t MultitrackSequence::GetNextAudioTrackIDAndIncrement() {
    const std::int32_t id = mNextAudioTrackID;
    // Goes through the setter so that the metronome's ID is skipped here as well.
    SetNextAudioTrackID(id + 1);
    return id;
}

void MultitrackSequence::SetNextAudioTrackID(std::int32_t inID) {
    mNextAudioTrackID = inID == kMetronomeTrackID ? inID + 1 : inID;
}

/// Tracks bring their own ids without moving the counter, so the next number may be taken.
std::int32_t MultitrackSequence::GetUnusedAudioTrackID() {
    // With the counter at 4 and tracks 4 and 5 present, this gives 6, as long as none of these is
    // the metronome's ID.
    std::int32_t id = GetNextAudioTrackIDAndIncrement();
    while (mAudioTrackGroup->GetTrackFromID(id)) id = GetNextAudioTrackIDAndIncrement();
    return id;
}

// The first to show an ID keeps it. Master, metronome and the first video track come first, then
// buses, then clip tracks. Routes name their target by ID, so a bus keeps its number over a clip
// track: with bus 3 and clip track 3, the clip track gets a new one.
void MultitrackSequence::FixDuplicateTrackIDs() {
    std::set<std::int32_t> seen{mAudioTrackGroup->GetMasterTrack()->GetID(),
                                mAudioTrackGroup->GetMetronomeTrack()->GetID()};
    if (const auto video = mVideoTrackGroup->GetTrackAtIndex(0)) seen.insert(video->GetID());
    auto tracks = GetTracks(false, true, false, false, false);
    const auto clipTracks = GetTracks(true, false, false, false, false);
    tracks.insert(tracks.end(), clipTracks.begin(), clipTracks.end());
    for (const auto& track : tracks) {
        // The new number is checked against the whole audio group, so it does not clash with a
        // track that is still to come.
        if (seen.contains(track->GetID())) track->SetID(GetUnusedAudioTrackID());
        seen.insert(track->GetID());
    }
}

// ---- Tracks

bool MultitrackSequence::InsertAudioClipTrack(const AudioClipTrackPtr& inTrack, std::int32_t inIndex,
                                              bool inRouteToMaster) {
    if (!mAudioTrackGroup->InsertAudioClipTrack(inTrack, inIndex)) return false;
    Clips clips;
    inTrack->GetClips(clips);
    // The track may arrive with clips on it, and edits of those have to be noticed too.
    for (const auto& clip : clips) WatchClip(clip);
    // Pre-rendering is switched on but there is no file, so the track has to count as out of date.
    if (inTrack->GetPreRenderState()->GetMode() && !inTrack->GetPreRenderedFile()) inTrack->SetPreRenderDirty(true);
    AdoptAudioTrack(inTrack, inRouteToMaster);
    // ID and route are settled by now. The clips get no signal of their own here, so listeners
    // have to take them from the track.
    mAudioClipTrackAdded(inTrack);
    return true;
}

std::int32_t MultitrackSequence::AppendAudioClipTrack(const AudioClipTrackPtr& inTrack) {
    // The master's own index is used, so the new track lands right before it and the master moves
    // back by one.
    const std::int32_t index = mAudioTrackGroup->GetMasterTrack()->GetIndex();
    return InsertAudioClipTrack(inTrack, index, true) ? index : -1;
}

bool MultitrackSequence::InsertBusTrack(const BusTrackPtr& inTrack, std::int32_t inIndex, bool inRouteToMaster) {
    if (!mAudioTrackGroup->InsertBusTrack(inTrack, inIndex)) return false;
    AdoptAudioTrack(inTrack, inRouteToMaster);
    mBusTrackAdded(inTrack);
    return true;
}

// Shared by clip tracks and buses, after the group has accepted the track and before its signal. A
// negative ID means that it has none yet; others are kept. The group is called directly, so the
// route to the master raises no signal of its own.
void MultitrackSequence::AdoptAudioTrack(const AudioTrackPtr& inTrack, bool inRouteToMaster) {
    UpdateDuration(true);
    if (inTrack->GetID() < 0) inTrack->SetID(GetUnusedAudioTrackID());
    if (inRouteToMaster) {
        mAudioTrackGroup->AssignAudioOutput(inTrack, mAudioTrackGroup->GetMasterTrack()->GetID());
        // A track has either an output track or a port, so an old port must go.
        inTrack->SetOutputPortID(AudioTrack::kNoPort);
    }
    WatchVisibleState(inTrack);
}

// The connection is stored under the track, so that removing the track can end it.
void MultitrackSequence::WatchVisibleState(const TrackPtr& inTrack) {
    mTrackVisibleStateConnections.Connect(inTrack, inTrack->GetVisibleStateChangedSignal(),
                                          [this](Track* inChanged) { OnTrackVisibleStateChanged(inChanged); });
}

void MultitrackSequence::OnTrackVisibleStateChanged(const TrackPtr& inTrack) {
    mTrackVisibleStateChanged(inTrack);
}

bool MultitrackSequence::InsertVideoClipTrack(const VideoClipTrackPtr& inTrack, std::int32_t inIndex) {
    if (!mVideoTrackGroup->InsertVideoClipTrack(inTrack, inIndex)) return false;
    UpdateDuration(true);
    // Video tracks take no number from the audio counter.
    inTrack->SetID(AudioTrack::kNoTrack);
    WatchVisibleState(inTrack);
    mVideoClipTrackAdded(inTrack);
    Clips clips;
    inTrack->GetClips(clips);
    PlacedOnes added;
    for (const auto& clip : clips) {
        WatchClip(clip);
        // Every clip is watched, but only video clips are told to the listeners, who already know
        // the track by now.
        if (dynamic_cast<const VideoClip*>(clip.get())) added.emplace_back(clip, inTrack);
    }
    TellOfClips(Edit::kAdd, added);
    return true;
}

void MultitrackSequence::MoveAudioTrack(const AudioTrackPtr& inTrack, std::int32_t inNewIndex) {
    if (!inTrack || !Holds(*mAudioTrackGroup, inTrack)) return;
    if (mAudioTrackGroup->MoveTrack(inTrack->GetIndex(), inNewIndex)) mAudioTrackMoved(inTrack);
}

// The master cannot be removed. Routes are redirected while the track is still in the group, and
// the slots this calls may reorder or remove tracks, hence the check and the fresh index before
// the removal.
bool MultitrackSequence::RemoveAudioTrack(std::int32_t inIndex) {
    const auto track = mAudioTrackGroup->GetAudioTrackAtIndex(inIndex);
    if (!track || track == mAudioTrackGroup->GetMasterTrack()) return false;
    RouteAwayFrom(track);
    if (!Holds(*mAudioTrackGroup, track) || !mAudioTrackGroup->RemoveTrack(track->GetIndex())) return false;
    UpdateDuration(true);
    mTrackVisibleStateConnections.Disconnect(track);
    mAudioTrackRemoved(track);
    return true;
}

void MultitrackSequence::RouteAwayFrom(const AudioTrackPtr& inRemoved) {
    const std::int32_t removedID = inRemoved->GetID();
    // Tracks without an output carry this value too and would all be taken for ones that feed the
    // removed track.
    if (removedID == AudioTrack::kNoTrack) return;
    // Or who leaves a soloed bus would be silent until it is gone.
    const bool hasOwnSolo = inRemoved->HasOwnSolo();
    inRemoved->SetOwnSolo(false);
    const auto master = mAudioTrackGroup->GetMasterTrack();
    for (const auto& track : GetAudioTracks()) {
        if (track == inRemoved) continue;
        if (track->GetOutputTrackID() == removedID) {
            // The master cannot feed itself, and a track that the master feeds must not lead back
            // to it. Such tracks are left without an output; the others go to the master.
            const bool closesLoop = track == master || mAudioTrackGroup->IsUpStream(master, track, nullptr);
            AssignAudioOutput(track, closesLoop ? AudioTrack::kNoTrack : master->GetID(), true, true);
        }
        for (std::int32_t i = 0; i < track->GetMaxSends(); ++i) {
            if (track->GetSendDestTrackID(i) == removedID)
                AssignAudioSend(track, i, AudioTrack::kNoTrack, kNoSideChain);
        }
    }
    inRemoved->SetOwnSolo(hasOwnSolo);  // should it come back
}

bool MultitrackSequence::RemoveAudioClipTrack(std::int32_t inIndex) {
    // Fetched first, because after the removal the index may belong to another track.
    const auto track = boost::dynamic_pointer_cast<AudioClipTrack>(mAudioTrackGroup->GetTrackAtIndex(inIndex));
    if (!RemoveAudioTrack(inIndex)) return false;
    // A bus is removed as well and has no clips to tell of.
    if (!track) return true;
    track->SetPreRenderedFile(nullptr);
    Clips clips;
    track->GetClips(clips);
    PlacedOnes removed;
    for (const auto& clip : clips) {
        UnwatchClip(clip);
        removed.emplace_back(clip, track);
    }
    // Here the clips are told after their track is gone, whereas RemoveVideoClipTrack tells of
    // them before.
    TellOfClips(Edit::kRemove, removed);
    return true;
}

bool MultitrackSequence::RemoveVideoClipTrack(std::int32_t inIndex) {
    const auto track = mVideoTrackGroup->GetVideoClipTrack(inIndex);
    if (!track) return false;
    Clips clips;
    track->GetClips(clips);
    PlacedOnes removed;
    for (const auto& clip : clips) {
        UnwatchClip(clip);
        if (dynamic_cast<const VideoClip*>(clip.get())) removed.emplace_back(clip, track);
    }
    TellOfClips(Edit::kRemove, removed);
    // The clip signals above may have moved or removed the track, so its place is checked again.
    if (!Holds(*mVideoTrackGroup, track) || !mVideoTrackGroup->RemoveTrack(track->GetIndex())) return false;
    UpdateDuration(true);
    mTrackVisibleStateConnections.Disconnect(track);
    mVideoClipTrackRemoved(track);
    return true;
}

// The order of the result is fixed: clip tracks, buses, master, metronome, video tracks.
// FixDuplicateTrackIDs calls it twice to get buses before clip tracks.
std::vector<MultitrackSequence::TrackPtr> MultitrackSequence::GetTracks(bool inClipTracks, bool inBusTracks,
                                                                        bool inMaster, bool inMetronome,
                                                                        bool inVideoTracks) const {
    const AudioTrackGroup& audio = *mAudioTrackGroup;
    std::vector<TrackPtr> tracks;
    if (inClipTracks) tracks.insert(tracks.end(), audio.AudioClipTrackBegin(), audio.AudioClipTrackEnd());
    if (inBusTracks) tracks.insert(tracks.end(), audio.BusTrackBegin(), audio.BusTrackEnd());
    if (inMaster) tracks.emplace_back(audio.GetMasterTrack());
    if (inMetronome) tracks.emplace_back(audio.GetMetronomeTrack());
    if (inVideoTracks) {
        for (auto entry = mVideoTrackGroup->TrackBegin(); entry != mVideoTrackGroup->TrackEnd(); ++entry) {
            tracks.push_back(entry->second);
        }
    }
    return tracks;
}

// A copy, so that callers can loop over it while signals change the group.
std::vector<MultitrackSequence::AudioClipTrackPtr> MultitrackSequence::GetAudioClipTracks() const {
    return {mAudioTrackGroup->AudioClipTrackBegin(), mAudioTrackGroup->AudioClipTrackEnd()};
}

std::vector<MultitrackSequence::AudioTrackPtr> MultitrackSequence::GetAudioTracks() const {
    std::vector<AudioTrackPtr> tracks;
    for (std::int32_t i = 0; i < mAudioTrackGroup->GetNumTracks(); ++i) {
        if (auto track = mAudioTrackGroup->GetAudioTrackAtIndex(i)) tracks.push_back(std::move(track));
    }
    return tracks;
}

// Searches the audio group alone, so the ID of a video track is not looked up.
MultitrackSequence::TrackPtr MultitrackSequence::GetTrackFromID(std::int32_t inID) const {
    return mAudioTrackGroup->GetTrackFromID(inID);
}

// Audio and video are counted separately, each within its own group. Null or another kind of track
// gives 0, which is also a possible index.
std::int32_t MultitrackSequence::GetVisibleTrackIndex(const TrackPtr& inTrack) const {
    if (dynamic_cast<const AudioTrack*>(inTrack.get())) {
        return mAudioTrackGroup->RealIndexToVisibleIndex(inTrack->GetIndex(), false);
    }
    if (dynamic_cast<const VideoClipTrack*>(inTrack.get())) {
        return mVideoTrackGroup->RealIndexToVisibleIndex(inTrack->GetIndex(), false);
    }
    return 0;
}

}  // namespace vtb
