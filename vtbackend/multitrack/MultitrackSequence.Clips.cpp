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

/// Whether it is longer, or has another curve. Where it lies follows from the clip.
bool IsAnotherFade(const FadeParameters& inSource, FadeParameters inDest) {
    if (inDest.end - inDest.start != inSource.end - inSource.start) return true;
    inDest.start = inSource.start;
    inDest.end = inSource.end;
    return inDest != inSource;
}

FadeParameters MoveToEnd(FadeParameters inFade, std::int64_t inEnd) {
    inFade.start += inEnd - inFade.end;
    inFade.end = inEnd;
    return inFade;
}

}  // namespace

// ---- Adding and removing

bool MultitrackSequence::EditClip(Edit inEdit, const ClipPtr& inClip, const ClipContainerPtr& inContainer,
                                  bool inNotify, DurationUpdate inUpdate) {
    const bool adds = inEdit == Edit::kAdd;
    if (!inClip || !inContainer || !(adds ? inContainer->AddClip(inClip) : inContainer->RemoveClip(inClip)))
        return false;
    adds ? WatchClip(inClip) : UnwatchClip(inClip);
    if (inUpdate == DurationUpdate::kNow) UpdateDuration(inNotify);
    if (inNotify) (adds ? mClipAdded : mClipRemoved)(inClip);
    return true;
}

/// Whoever follows its kind hears of it in any case.
bool MultitrackSequence::EditClipOfKind(Edit inEdit, const ClipPtr& inClip, const ClipContainerPtr& inContainer,
                                        bool inNotify, DurationUpdate inUpdate) {
    if (!inClip || !inContainer) return false;
    const bool isDone = EditClip(inEdit, inClip, inContainer, inNotify, inUpdate);
    PlacedClips placed;
    TellOfKinds(inEdit, inClip, inContainer, placed);
    TellOfPlaced(inEdit, placed);
    return isDone;
}

bool MultitrackSequence::EditClips(Edit inEdit, const ContainersByClip& inClips) {
    PlacedOnes edited;
    for (const auto& [clip, container] : inClips)
        if (EditClip(inEdit, clip, container, false, DurationUpdate::kLater)) edited.emplace_back(clip, container);
    if (!edited.empty()) UpdateDuration(true);
    TellOfClips(inEdit, edited);
    return true;
}

void MultitrackSequence::TellOfClips(Edit inEdit, const PlacedOnes& inClips) {
    PlacedClips placed;
    for (const auto& [clip, container] : inClips) {
        (inEdit == Edit::kAdd ? mClipAdded : mClipRemoved)(clip);
        TellOfKinds(inEdit, clip, container, placed);
    }
    TellOfPlaced(inEdit, placed);
}

void MultitrackSequence::TellOfKinds(Edit inEdit, const ClipPtr& inClip, const ClipContainerPtr& inContainer,
                                     PlacedClips& ioPlaced) {
    const bool adds = inEdit == Edit::kAdd;
    const auto sequenceClip = boost::dynamic_pointer_cast<AudioSourceSequenceClip>(inClip);
    const auto clipTrack = boost::dynamic_pointer_cast<AudioClipTrack>(inContainer);
    if (sequenceClip && clipTrack) {
        (adds ? mAudioSourceSequenceClipAdded : mAudioSourceSequenceClipRemoved)(sequenceClip, clipTrack);
        if (adds) sequenceClip->SetMutedByTrack(clipTrack->IsSilenced());
        ioPlaced.push_back({sequenceClip, clipTrack});
    }
    const auto videoClip = boost::dynamic_pointer_cast<VideoClip>(inClip);
    const auto videoTrack = boost::dynamic_pointer_cast<VideoClipTrack>(inContainer);
    if (videoClip && videoTrack) {
        (adds ? mCreateVideoPlaybackStream : mRemoveVideoPlaybackStream)(videoClip, videoTrack);
        (adds ? mVideoClipAdded : mVideoClipRemoved)(videoClip, videoTrack);
    }
}

/// Renderers and playback follow them all together.
void MultitrackSequence::TellOfPlaced(Edit inEdit, const PlacedClips& inClips) {
    if (inClips.empty()) return;
    (inEdit == Edit::kAdd ? mAudioSourceSequenceClipsAdded : mAudioSourceSequenceClipsRemoved)(inClips);
}

bool MultitrackSequence::AddAudioClip(const AudioClipPtr& inClip, const AudioClipTrackPtr& inTrack) {
    return EditClip(Edit::kAdd, inClip, inTrack, true, DurationUpdate::kNow);
}
bool MultitrackSequence::RemoveAudioClip(const AudioClipPtr& inClip, const AudioClipTrackPtr& inTrack) {
    return EditClip(Edit::kRemove, inClip, inTrack, true, DurationUpdate::kNow);
}
bool MultitrackSequence::AddAudioSourceSequenceClip(const AudioSourceSequenceClipPtr& inClip,
                                                    const AudioClipTrackPtr& inTrack, bool inNotify,
                                                    bool inUpdateDuration) {
    return EditClipOfKind(Edit::kAdd, inClip, inTrack, inNotify,
                          inUpdateDuration ? DurationUpdate::kNow : DurationUpdate::kLater);
}
bool MultitrackSequence::RemoveAudioSourceSequenceClip(const AudioSourceSequenceClipPtr& inClip,
                                                       const AudioClipTrackPtr& inTrack) {
    return EditClipOfKind(Edit::kRemove, inClip, inTrack, true, DurationUpdate::kNow);
}
bool MultitrackSequence::AddVideoClip(const VideoClipPtr& inClip, const VideoClipTrackPtr& inTrack) {
    return EditClipOfKind(Edit::kAdd, inClip, inTrack, true, DurationUpdate::kNow);
}
bool MultitrackSequence::RemoveVideoClip(const VideoClipPtr& inClip, const VideoClipTrackPtr& inTrack) {
    return EditClipOfKind(Edit::kRemove, inClip, inTrack, true, DurationUpdate::kNow);
}
bool MultitrackSequence::AddClips(const ContainersByClip& inClips) {
    return EditClips(Edit::kAdd, inClips);
}
bool MultitrackSequence::RemoveClips(const ContainersByClip& inClips) {
    return EditClips(Edit::kRemove, inClips);
}

// ---- What happens to them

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
            EditClip(Edit::kRemove, clip, source, false, DurationUpdate::kLater);
            EditClip(Edit::kAdd, clip, destination, false, DurationUpdate::kLater);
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
        EditClip(Edit::kRemove, clip, container, false, DurationUpdate::kLater);
        Trim(*move);
        if (Restack(*move)) AddOnce(restackedTracks, move->destTrack);
        EditClip(Edit::kAdd, clip, container, false, DurationUpdate::kLater);
        clip->SuspendClipChangedSignal(false);
    }
    FinishBatch(inMoves, clips, restackedTracks);
    return true;
}

void MultitrackSequence::Trim(const ClipMove& inMove) {
    Clip& clip = *inMove.clip;
    if (auto* const audioClip = dynamic_cast<AudioClip*>(&clip)) {
        if (IsAnotherFade(inMove.sourceFadeIn, inMove.destFadeIn)) audioClip->SetFadeInParams(inMove.destFadeIn);
        if (IsAnotherFade(inMove.sourceFadeOut, inMove.destFadeOut))
            audioClip->SetFadeOutParams(MoveToEnd(inMove.destFadeOut, clip.GetDuration()));
    }
    clip.TrimTo(inMove.destStart, inMove.destEnd);
    if (clip.GetContentInPoint() != inMove.destInPoint) clip.SetContentInPoint(inMove.destInPoint);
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
