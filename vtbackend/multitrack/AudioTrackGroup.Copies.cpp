// Copies of the group for work in the background.
#include "vtbackend/multitrack/AudioTrackGroup.h"
#include "vtbackend/MixingEngine/effects/AudioFilterComponent.h"
#include "vtbackend/MixingEngine/effects/AudioFilterComponentRack.h"
#include "vtbackend/MixingEngine/outputs/AudioSendComponent.h"
#include "vtbackend/multitrack/AudioClipTrack.h"
#include "vtbackend/multitrack/AudioSourceSequenceClip.h"
#include "vtbackend/multitrack/AudioTrackRoutes.h"
#include "vtbackend/multitrack/BusTrack.h"
#include "vtbackend/multitrack/DocumentSnapshots.h"
#include "vtbackend/multitrack/MasterTrack.h"
#include "vtbackend/multitrack/MetronomeTrack.h"

#include <algorithm>
#include <map>

using zodedezezuriz::AudioFormat;

namespace vtb {

namespace {

/// The given clips are marked by their selection while a copy is made.
class ScopedSelection {
public:
    explicit ScopedSelection(const AudioTrackGroup::Clips& inClips) : mClips(inClips) { Select(true); }
    ~ScopedSelection() { Select(false); }
    ScopedSelection(const ScopedSelection&) = delete;
    ScopedSelection& operator=(const ScopedSelection&) = delete;

private:
    void Select(bool inSelected) {
        for (const auto& clip : mClips) {
            if (clip) clip->Select(inSelected);
        }
    }

    const AudioTrackGroup::Clips& mClips;
};

ClipContainer::ClipVector GetSelectedClips(const AudioClipTrack& inTrack) {
    ClipContainer::ClipVector clips;
    for (auto entry = inTrack.ClipBegin(); entry != inTrack.ClipEnd(); ++entry)
        if (entry->second->IsSelected()) clips.push_back(entry->second);
    return clips;
}

}  // namespace

/// A group under construction: the source's master and metronome are in it from the start.
class AudioTrackGroup::Copy {
public:
    Copy(const AudioTrackGroup& inSource, const AudioFormat& inFormat)
        : mSource(inSource), mGroup(new AudioTrackGroup(inFormat)) {
        CopySettings(inSource.mMetronomeTrack, mGroup->mMetronomeTrack);
        CopySettings(inSource.mMasterTrack, mGroup->mMasterTrack);
        // These silence tracks in a whole copy only.
        mGroup->mMetronomeTrack->SetOwnSolo(false);
        mGroup->mMasterTrack->SetOwnSolo(false);
        mTracks = {mGroup->mMetronomeTrack, mGroup->mMasterTrack};
    }

    AudioTrackGroup& GetGroup() const { return *mGroup; }
    std::size_t CountTracks() const { return mTracks.size(); }

    AudioTrackPtr CopyTrack(const AudioTrackPtr& inTrack) {
        const auto clipTrack = boost::dynamic_pointer_cast<AudioClipTrack>(inTrack);
        return clipTrack ? clipTrack->CloneForRendering(mSnapshots) : inTrack->Clone();
    }
    AudioTrackPtr CopyTrack(const AudioClipTrackPtr& inTrack, const ClipContainer::ClipVector& inClips) {
        return inTrack->CloneForRendering(inClips, mSnapshots);
    }
    void AddCopyOf(const AudioTrackPtr& inTrack) { Add(inTrack, CopyTrack(inTrack), mTracks.size()); }
    void Add(const AudioTrackPtr& inSource, const AudioTrackPtr& inCopy, std::size_t inIndex) {
        mCopies[inSource] = inCopy;
        mTracks.insert(mTracks.begin() + static_cast<std::ptrdiff_t>(inIndex), inCopy);
    }
    void AddNew(const AudioTrackPtr& inTrack) { mTracks.push_back(inTrack); }
    /// Copies all tracks in the source's order.
    void AddAll() {
        mGroup->mMetronomeTrack->SetOwnSolo(mSource.mMetronomeTrack->HasOwnSolo());
        mGroup->mMasterTrack->SetOwnSolo(mSource.mMasterTrack->HasOwnSolo());
        mTracks.clear();
        for (const auto& track : mSource.GetAudioTracks()) {
            const auto copied = mCopies.find(track);
            if (copied == mCopies.end()) {
                AddCopyOf(track);
            } else {
                mTracks.push_back(copied->second);
            }
        }
    }

    Ptr Finish() {
        mGroup->SetTracks(mTracks);
        for (const auto& [source, copy] : mCopies) BindSideChains(*source, *copy);
        return mGroup;
    }

private:
    void CopySettings(const AudioTrackPtr& inSource, const AudioTrackPtr& ioCopy) {
        ioCopy->Copy(inSource);
        mCopies[inSource] = ioCopy;
    }

    /// A copied track sends into no side chain. Where the copy of the effect is here, it gets the send.
    void BindSideChains(const AudioTrack& inSource, AudioTrack& ioCopy) const {
        for (std::int32_t i = 0; i < inSource.GetMaxSends(); ++i) {
            const auto send = inSource.GetAudioSendComponent(i);
            const auto effect = boost::dynamic_pointer_cast<AudioFilterComponent>(send->GetSideChainComponent());
            std::uint32_t slot = 0;
            const auto destination = mSource.GetAudioTrackForRackComponent(effect, &slot);
            const auto copied = mCopies.find(destination);
            if (!destination || copied == mCopies.end()) continue;
            mGroup->ConnectSend(ioCopy, i, copied->second->GetID(), static_cast<std::int32_t>(slot));
            ioCopy.GetAudioSendComponent(i)->CopyOutputComponent(*send);
        }
    }

    const AudioTrackGroup& mSource;
    const Ptr mGroup;
    std::vector<AudioTrackPtr> mTracks;              ///< of the copy, in order
    std::map<AudioTrackPtr, AudioTrackPtr> mCopies;  ///< by the source's track
    DocumentSnapshots mSnapshots;
};

/// All at once, so that no track is judged by solo states that are only half there.
void AudioTrackGroup::SetTracks(const std::vector<AudioTrackPtr>& inTracks) {
    mTracks.clear();
    for (const auto& track : inTracks) InsertTrack(track, GetNumTracks());
    CollectTracksByKind();
    FollowSolo();
}

AudioTrackGroup::Ptr AudioTrackGroup::Clone() const {
    Copy copy(*this, mMasterTrack->GetAudioFormat());
    copy.AddAll();
    return copy.Finish();
}

AudioTrackGroup::Ptr AudioTrackGroup::CloneForRangeMixdown(std::int64_t inStart, std::int64_t inLength) const {
    std::int64_t latency = 0;  // of the longest way to the master at most
    for (const auto& track : GetAudioTracks()) latency += track->GetAudioFilterComponentRack()->GetInitialDelay();
    Copy copy(*this, mMasterTrack->GetAudioFormat());
    for (const auto& track : mAudioClipTracks) {
        ClipContainer::ClipVector clips;
        track->GetClips(clips);
        std::erase_if(clips, [&](const Clip::Ptr& inClip) {
            return !inClip->IsOverlappingRange(inStart - latency, inLength + 2 * latency);
        });
        copy.Add(track, copy.CopyTrack(track, clips), copy.CountTracks());
    }
    copy.AddAll();
    return copy.Finish();
}

AudioTrackGroup::Ptr AudioTrackGroup::CloneForBusMixdown(const BusTrackPtr& inBus) const {
    Copy copy(*this, mMasterTrack->GetAudioFormat());
    const auto tracks = GetAudioTracks();
    const AudioTrackRoutes routes(tracks);
    for (const auto& track : tracks) {
        if (!inBus || track == mMasterTrack || track == mMetronomeTrack) continue;
        const auto* const clipTrack = dynamic_cast<const AudioClipTrack*>(track.get());
        if (clipTrack && clipTrack->Empty()) continue;
        if (track == inBus || routes.IsUpStream(*track, *inBus)) copy.AddCopyOf(track);
    }
    return copy.Finish();
}

AudioTrackGroup::Ptr AudioTrackGroup::CloneForClipTrackMixdown(const AudioClipTrackPtr& inTrack) const {
    Copy copy(*this, mMasterTrack->GetAudioFormat());
    const auto source = std::find_if(mAudioClipTracks.begin(), mAudioClipTracks.end(), [&](const auto& inOther) {
        return inTrack && inOther->GetID() == inTrack->GetID();
    });
    if (source != mAudioClipTracks.end()) {
        constexpr std::int32_t kTracksSoFar = 2;
        const std::int32_t index = std::min((*source)->GetIndex(), kTracksSoFar);
        copy.Add(*source, copy.CopyTrack(AudioTrackPtr(*source)), static_cast<std::size_t>(index));
    }
    return copy.Finish();
}

AudioTrackGroup::Ptr AudioTrackGroup::CloneForClipsMixdown(Clips inClips) const {
    const ScopedSelection selection(inClips);
    Copy copy(*this, mMasterTrack->GetAudioFormat());
    const auto& master = copy.GetGroup().mMasterTrack;
    if (master->GetOutputPortID() == 0 || master->GetOutputPortID() == AudioTrack::kNoPort) {
        master->SetOutputPortID(AudioTrack::kFirstPort);
    }
    const bool isOnlyMetronomeSoloed = GetNumSoloTracksExcluding(mMetronomeTrack) == 0;
    std::vector<AudioTrackPtr> mutedTracks;
    std::vector<AudioTrackPtr> keptTracks;
    for (const auto& track : mAudioClipTracks) {
        const auto clips = GetSelectedClips(*track);
        if (clips.empty()) continue;
        const AudioTrackPtr kept = copy.CopyTrack(track, clips);
        copy.Add(track, kept, copy.CountTracks());
        keptTracks.push_back(kept);
        if (kept->IsMuting() && !isOnlyMetronomeSoloed) mutedTracks.push_back(kept);
    }
    const Ptr group = copy.Finish();
    // What silenced a track may not have come along.
    for (const auto& track : mutedTracks) track->SetMuting(true);
    // Buses have not come along: what fed one goes to the master instead.
    for (const auto& track : keptTracks) {
        const std::int32_t output = track->GetOutputTrackID();
        if (output != AudioTrack::kNoTrack && !group->GetTrackFromID(output)) track->SetOutputTrackID(master->GetID());
        // A mixdown hears one port.
        if (track->GetOutputPortID() != AudioTrack::kNoPort) track->SetOutputPortID(master->GetOutputPortID());
    }
    return group;
}

AudioTrackGroup::Ptr AudioTrackGroup::CloneForClipsMerge(Clips inClips, AudioClipTrackPtr& outMergeTrack) const {
    const ScopedSelection selection(inClips);
    AudioFormat format = mMasterTrack->GetAudioFormat();
    if (!inClips.empty()) {
        const auto* const first = dynamic_cast<const AudioSourceSequenceClip*>(inClips.front().get());
        if (first) format = first->GetAudioFormat();
    }
    Copy copy(*this, format);
    copy.GetGroup().mMasterTrack->SetAudioFormat(format);
    for (const auto& track : mAudioClipTracks) {
        const auto clips = GetSelectedClips(*track);
        if (clips.empty()) continue;
        outMergeTrack = AudioClipTrack::Create(format, track->GetName());
        for (const auto& clip : clips) outMergeTrack->AddClip(clip);
        copy.AddNew(outMergeTrack);
    }
    return copy.Finish();
}

}  // namespace vtb
