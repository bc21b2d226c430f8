// Adding, removing, moving, trimming and slipping clips, and finding them.
#include "vtbackend/multitrack/MultitrackSequence.h"
#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.h"
#include "vtbackend/multitrack/AudioClipTrack.h"
#include "vtbackend/multitrack/AudioSourceSequenceClip.h"
#include "vtbackend/multitrack/AudioTrackGroup.h"
#include "vtbackend/multitrack/ClipMove.h"
#include "vtbackend/multitrack/VideoClip.h"
#include "vtbackend/multitrack/VideoClipTrack.h"
#include "vtbackend/multitrack/VideoTrackGroup.h"

#include <algorithm>
#include <utility>

namespace vtb {

namespace {

/// Null for a track without clips.
ClipContainer* GetContainer(const Track::Ptr& inTrack) {
    return dynamic_cast<ClipContainer*>(inTrack.get());
}

/// Each track once, in the order in which they came.
void AddOnce(std::vector<Track::Ptr>& ioTracks, const Track::Ptr& inTrack) {
    if (std::find(ioTracks.begin(), ioTracks.end(), inTrack) == ioTracks.end()) ioTracks.push_back(inTrack);
}

}  // namespace

// ---- Adding

bool MultitrackSequence::AddClip(const ClipPtr& inClip, const ClipContainerPtr& inContainer, bool inNotify,
                                 DurationUpdate inUpdate) {
    if (!inClip || !inContainer || !inContainer->AddClip(inClip)) return false;
    WatchClip(inClip);
    if (inUpdate == DurationUpdate::kNow) UpdateDuration(inNotify);
    if (inNotify) mClipAdded(inClip);
    return true;
}

void MultitrackSequence::WatchClip(const ClipPtr& inClip) {
    mClipChangedConnections.Connect(inClip, inClip->GetClipContentChangedSignal(),
                                    [this](const ClipPtr&, bool inTimeChanged) { OnClipChanged(inTimeChanged); });
    mClipTrimmedConnections.Connect(inClip, inClip->GetClipTrimmedSignal(),
                                    [this](const ClipPtr& inTrimmed, bool, std::int64_t) { OnClipTrimmed(inTrimmed); });
}

void MultitrackSequence::UnwatchClip(const ClipPtr& inClip) {
    mClipChangedConnections.Disconnect(inClip);
    mClipTrimmedConnections.Disconnect(inClip);
}

void MultitrackSequence::OnClipChanged(bool inTimeChanged) {
    if (!inTimeChanged) return;
    ++mClipPlacesRevision;
    UpdateDuration(true);
}

void MultitrackSequence::OnClipTrimmed(const ClipPtr& inClip) {
    const auto* const audioClip = dynamic_cast<const AudioClip*>(inClip.get());
    if (audioClip && audioClip->IsArmedForRecord()) mRecordedClipExtended(inClip);
}

bool MultitrackSequence::AddAudioClip(const AudioClipPtr& inClip, const AudioClipTrackPtr& inTrack) {
    return AddClip(inClip, inTrack, true, DurationUpdate::kNow);
}

bool MultitrackSequence::AddAudioSourceSequenceClip(const AudioSourceSequenceClipPtr& inClip,
                                                    const AudioClipTrackPtr& inTrack, bool inNotify,
                                                    bool inUpdateDuration) {
    if (!inClip || !inTrack) return false;
    const bool added =
        AddClip(inClip, inTrack, inNotify, inUpdateDuration ? DurationUpdate::kNow : DurationUpdate::kLater);
    SendAddedSignals(inClip, inTrack);
    return added;
}

bool MultitrackSequence::AddVideoClip(const VideoClipPtr& inClip, const VideoClipTrackPtr& inTrack) {
    if (!inClip || !inTrack) return false;
    const bool added = AddClip(inClip, inTrack, true, DurationUpdate::kNow);
    SendAddedSignals(inClip, inTrack);
    return added;
}

bool MultitrackSequence::AddClips(const ContainersByClip& inClips) {
    ContainersByClip added;
    for (const auto& [clip, container] : inClips)
        if (AddClip(clip, container, false, DurationUpdate::kLater)) added.emplace(clip, container);
    if (added.empty()) return true;
    UpdateDuration(true);
    PlacedClips placed;
    for (const auto& [clip, container] : added) {
        mClipAdded(clip);
        SendAddedSignals(clip, container, placed);
    }
    if (!placed.empty()) mAudioSourceSequenceClipsAdded(placed);
    return true;
}

void MultitrackSequence::SendAddedSignals(const ClipPtr& inClip, const ClipContainerPtr& inContainer) {
    PlacedClips placed;
    SendAddedSignals(inClip, inContainer, placed);
    if (!placed.empty()) mAudioSourceSequenceClipsAdded(placed);
}

/// By the kind of clip. Those that renderers and playback follow are told once more, all together.
void MultitrackSequence::SendAddedSignals(const ClipPtr& inClip, const ClipContainerPtr& inContainer,
                                          PlacedClips& ioPlaced) {
    const auto sequenceClip = boost::dynamic_pointer_cast<AudioSourceSequenceClip>(inClip);
    const auto clipTrack = boost::dynamic_pointer_cast<AudioClipTrack>(inContainer);
    if (sequenceClip && clipTrack) {
        mAudioSourceSequenceClipAdded(sequenceClip, clipTrack);
        sequenceClip->SetMutedByTrack(clipTrack->IsSilenced());
        ioPlaced.push_back({sequenceClip, clipTrack});
    }
    const auto videoClip = boost::dynamic_pointer_cast<VideoClip>(inClip);
    const auto videoTrack = boost::dynamic_pointer_cast<VideoClipTrack>(inContainer);
    if (videoClip && videoTrack) {
        mCreateVideoPlaybackStream(videoClip, videoTrack);
        mVideoClipAdded(videoClip, videoTrack);
    }
}

// ---- Removing

bool MultitrackSequence::RemoveClip(const ClipPtr& inClip, const ClipContainerPtr& inContainer, bool inNotify,
                                    DurationUpdate inUpdate) {
    if (!inClip || !inContainer || !inContainer->RemoveClip(inClip)) return false;
    UnwatchClip(inClip);
    if (inUpdate == DurationUpdate::kNow) UpdateDuration(inNotify);
    if (inNotify) mClipRemoved(inClip);
    return true;
}

bool MultitrackSequence::RemoveAudioClip(const AudioClipPtr& inClip, const AudioClipTrackPtr& inTrack) {
    return RemoveClip(inClip, inTrack, true, DurationUpdate::kNow);
}

bool MultitrackSequence::RemoveAudioSourceSequenceClip(const AudioSourceSequenceClipPtr& inClip,
                                                       const AudioClipTrackPtr& inTrack) {
    if (!inClip || !inTrack) return false;
    const bool removed = RemoveClip(inClip, inTrack, true, DurationUpdate::kNow);
    SendRemovedSignals(inClip, inTrack);
    return removed;
}

bool MultitrackSequence::RemoveVideoClip(const VideoClipPtr& inClip, const VideoClipTrackPtr& inTrack) {
    if (!inClip || !inTrack) return false;
    const bool removed = RemoveClip(inClip, inTrack, true, DurationUpdate::kNow);
    SendRemovedSignals(inClip, inTrack);
    return removed;
}

bool MultitrackSequence::RemoveClips(const ContainersByClip& inClips) {
    ContainersByClip removed;
    for (const auto& [clip, container] : inClips)
        if (RemoveClip(clip, container, false, DurationUpdate::kLater)) removed.emplace(clip, container);
    if (removed.empty()) return true;
    UpdateDuration(true);
    PlacedClips placed;
    for (const auto& [clip, container] : removed) {
        mClipRemoved(clip);
        SendRemovedSignals(clip, container, placed);
    }
    if (!placed.empty()) mAudioSourceSequenceClipsRemoved(placed);
    return true;
}

void MultitrackSequence::SendRemovedSignals(const ClipPtr& inClip, const ClipContainerPtr& inContainer) {
    PlacedClips placed;
    SendRemovedSignals(inClip, inContainer, placed);
    if (!placed.empty()) mAudioSourceSequenceClipsRemoved(placed);
}

void MultitrackSequence::SendRemovedSignals(const ClipPtr& inClip, const ClipContainerPtr& inContainer,
                                            PlacedClips& ioPlaced) {
    const auto sequenceClip = boost::dynamic_pointer_cast<AudioSourceSequenceClip>(inClip);
    const auto clipTrack = boost::dynamic_pointer_cast<AudioClipTrack>(inContainer);
    if (sequenceClip && clipTrack) {
        mAudioSourceSequenceClipRemoved(sequenceClip, clipTrack);
        ioPlaced.push_back({sequenceClip, clipTrack});
    }
    const auto videoClip = boost::dynamic_pointer_cast<VideoClip>(inClip);
    const auto videoTrack = boost::dynamic_pointer_cast<VideoClipTrack>(inContainer);
    if (videoClip && videoTrack) {
        mRemoveVideoPlaybackStream(videoClip, videoTrack);
        mVideoClipRemoved(videoClip, videoTrack);
    }
}

// ---- Batches

bool MultitrackSequence::MoveClips(const ClipMoves& inMoves) {
    Clips clips;
    std::vector<TrackPtr> restackedTracks;
    for (const auto& move : inMoves) {
        const ClipPtr clip = move->clip;
        clips.push_back(clip);
        const ClipContainerPtr source = GetContainer(move->sourceTrack);
        const ClipContainerPtr destination = GetContainer(move->destTrack);
        // A clip that has left its track meanwhile would lie on two.
        if (!clip || !source || !destination || !source->FindClip(clip)) continue;
        clip->SuspendClipChangedSignal(true);
        if (source != destination) {
            RemoveClip(clip, source, false, DurationUpdate::kLater);
            AddClip(clip, destination, false, DurationUpdate::kLater);
        }
        destination->MoveClip(clip, move->destStart);
        if (Restack(*move)) AddOnce(restackedTracks, move->destTrack);
        clip->SuspendClipChangedSignal(false);
        const auto* const audioTrack = dynamic_cast<const AudioTrack*>(move->destTrack.get());
        if (audioTrack) clip->SetMutedByTrack(audioTrack->IsSilenced());
    }
    FinishBatch(inMoves, clips, restackedTracks);
    return true;
}

bool MultitrackSequence::TrimClips(const ClipMoves& inMoves) {
    Clips clips;
    std::vector<TrackPtr> restackedTracks;
    for (const auto& move : inMoves) {
        const ClipPtr clip = move->clip;
        clips.push_back(clip);
        const ClipContainerPtr container = GetContainer(move->sourceTrack);
        if (!clip || !container || !container->FindClip(clip)) continue;
        clip->SuspendClipChangedSignal(true);
        RemoveClip(clip, container, false, DurationUpdate::kLater);
        Trim(*move);
        if (Restack(*move)) AddOnce(restackedTracks, move->destTrack);
        AddClip(clip, container, false, DurationUpdate::kLater);
        clip->SuspendClipChangedSignal(false);
    }
    FinishBatch(inMoves, clips, restackedTracks);
    return true;
}

void MultitrackSequence::Trim(const ClipMove& inMove) {
    const std::int64_t startDelta = inMove.destStart - inMove.sourceStart;
    const std::int64_t endDelta = inMove.destEnd - inMove.sourceEnd;
    auto* const audioClip = dynamic_cast<AudioClip*>(inMove.clip.get());
    const auto trimStart = [&] {
        audioClip ? audioClip->TrimStart(startDelta, false) : inMove.clip->TrimStart(startDelta);
    };
    const auto trimEnd = [&] { audioClip ? audioClip->TrimEnd(endDelta, false) : inMove.clip->TrimEnd(endDelta); };
    // On its way the clip must not run out of length.
    const bool startsBehindEnd = startDelta > inMove.clip->GetDuration();
    if (startsBehindEnd) trimEnd();
    trimStart();
    if (!startsBehindEnd) trimEnd();
    if (inMove.clip->GetContentInPoint() != inMove.destInPoint) inMove.clip->SetContentInPoint(inMove.destInPoint);
}

/// Whether the clip's place in the stack changed.
bool MultitrackSequence::Restack(const ClipMove& inMove) {
    const std::int32_t zOrder = inMove.GetDestZOrder();
    if (inMove.clip->GetZOrder() == zOrder) return false;
    inMove.clip->SetZOrder(zOrder);
    return true;
}

void MultitrackSequence::FinishBatch(const ClipMoves& inMoves, const Clips& inClips,
                                     const std::vector<TrackPtr>& inRestackedTracks) {
    UpdateDuration(true);
    mClipsMoved(inMoves);
    for (const auto& track : inRestackedTracks) SignalClipZOrderChanged(track, inClips);
}

bool MultitrackSequence::SlipClips(const ClipMoves& inMoves) {
    ClipMoves slipped;
    for (const auto& move : inMoves) {
        if (!move->clip || move->clip->GetContentInPoint() == move->destInPoint) continue;
        move->clip->SetContentInPoint(move->destInPoint);
        if (move->sourceTrack) {
            slipped.push_back(move);
            continue;
        }
        const boost::intrusive_ptr<ClipMove> completed(new ClipMove(*move));
        completed->sourceTrack = completed->destTrack = TrackForClip(move->clip);
        slipped.push_back(completed);
    }
    mClipsMoved(slipped);
    return true;
}

// ---- Where clips are

MultitrackSequence::TrackPtr MultitrackSequence::TrackForClip(const ClipPtr& inClip) const {
    if (!inClip) return nullptr;
    for (const auto& track : GetTracks(true, false, false, false, true)) {
        const auto* const container = GetContainer(track);
        if (container && container->FindClip(inClip)) return track;
    }
    return nullptr;
}

MultitrackSequence::ClipContainerPtr MultitrackSequence::ClipContainerForClip(const ClipPtr& inClip) const {
    return GetContainer(TrackForClip(inClip));
}

void MultitrackSequence::ClipContainersForClips(const Clips& inClips, ClipsByContainer& outClips) const {
    ClipsByContainer clips;
    std::set<ClipPtr> others(inClips.begin(), inClips.end());
    for (const auto& track : GetTracks(true, false, false, false, true)) {
        const ClipContainerPtr container = GetContainer(track);
        if (others.empty() || !container) continue;
        auto found = container->ExtractClips(others);
        if (!found.empty()) clips.emplace(container, std::move(found));
    }
    if (!others.empty()) clips.emplace(nullptr, std::move(others));
    outClips.swap(clips);
}

bool MultitrackSequence::AreClipsAtFront(const Clips& inClips, bool inOverlapping) const {
    ClipsByContainer clips;
    ClipContainersForClips(inClips, clips);
    return std::all_of(clips.begin(), clips.end(), [inOverlapping](const auto& inEntry) {
        const auto& [container, containedClips] = inEntry;
        return container && container->AreClipsAtFront(containedClips, inOverlapping);
    });
}

std::int32_t MultitrackSequence::GetMaxZOrder() const {
    std::int32_t highest = -1;
    for (const auto& track : GetAudioClipTracks()) highest = std::max(highest, track->GetMaxZOrder());
    return highest;
}

void MultitrackSequence::SignalClipZOrderChanged(const TrackPtr& inTrack, const Clips& inClips) {
    mClipZOrderChanged(inTrack, inClips);
}

void MultitrackSequence::SetPreRenderedFile(const AudioClipTrackPtr& inTrack, const PreRenderedFilePtr& inFile) {
    if (!inTrack || inTrack->GetPreRenderedFile() == inFile) return;
    inTrack->SetPreRenderedFile(inFile);
    mPreRenderedFileAdded(inTrack);
}

}  // namespace vtb
