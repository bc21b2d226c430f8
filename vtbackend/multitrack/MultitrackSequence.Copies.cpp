// Copies of the document for mixdowns and other work in the background.
#include "vtbackend/multitrack/MultitrackSequence.h"
#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.h"
#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"
#include "vtbackend/multitrack/AudioClipTrack.h"
#include "vtbackend/multitrack/AudioSourceSequenceClip.h"
#include "vtbackend/multitrack/AudioTrackGroup.h"
#include "vtbackend/multitrack/BusTrack.h"
#include "vtbackend/multitrack/MasterTrack.h"
#include "vtbackend/multitrack/VideoTrackGroup.h"

#include <algorithm>
#include <utility>

namespace vtb {

MultitrackSequence::Ptr MultitrackSequence::ShallowClone() const {
    const Ptr copy = Create(GetName(), GetChannelLayout(), static_cast<std::uint32_t>(GetSampleRate()));
    copy->SetSampleType(GetSampleType());
    copy->mDuration = GetDuration();
    copy->mContentDuration = GetContentDuration();
    return copy;
}

/// With copied tracks.
MultitrackSequence::Ptr MultitrackSequence::CloneWith(boost::intrusive_ptr<AudioTrackGroup> inTracks) const {
    const Ptr copy = ShallowClone();
    copy->mAudioTrackGroup = std::move(inTracks);
    return copy;
}

MultitrackSequence::Ptr MultitrackSequence::Clone(bool inWithPreRenderedFiles) const {
    const Ptr copy = CloneWith(mAudioTrackGroup->Clone());
    copy->mVideoTrackGroup = mVideoTrackGroup->Clone();
    if (!inWithPreRenderedFiles) return copy;
    auto copiedTrack = copy->mAudioTrackGroup->AudioClipTrackBegin();
    for (const auto& track : GetAudioClipTracks()) {
        if (const auto file = track->GetPreRenderedFile()) (*copiedTrack)->SetPreRenderedFile(file);
        ++copiedTrack;
    }
    return copy;
}

MultitrackSequence::Ptr MultitrackSequence::CloneForRangeMixdown(std::int64_t inStart, std::int64_t inLength) const {
    return CloneWith(mAudioTrackGroup->CloneForRangeMixdown(inStart, inLength));
}

/// The master's port is taken away too: a mixdown asks for it, and gets the only one that there is.
void MultitrackSequence::PlayOnly(const std::vector<AudioTrackPtr>& inTracks) {
    for (const auto& track : GetAudioTracks()) {
        const bool plays = std::find(inTracks.begin(), inTracks.end(), track) != inTracks.end();
        AssignAudioOutputPort(track, plays ? AudioTrack::kFirstPort : AudioTrack::kNoPort, true);
    }
}

/// Takes the copy of a track, by its id, for all that this copy of the document plays.
void MultitrackSequence::PlayOnlyInItsFormat(const AudioTrack& inTrack) {
    PlayOnly({mAudioTrackGroup->GetAudioTrackFromID(inTrack.GetID())});
    StoreChannelLayout(inTrack.GetAudioFormat().GetChannelLayout());
    mAudioTrackGroup->GetMasterTrack()->SetAudioFormat(inTrack.GetAudioFormat());
}

MultitrackSequence::Ptr MultitrackSequence::CloneForBusMixdown(const BusTrackPtr& inBus) const {
    const Ptr copy = CloneWith(mAudioTrackGroup->CloneForBusMixdown(inBus));
    copy->PlayOnlyInItsFormat(*inBus);
    return copy;
}

MultitrackSequence::Ptr MultitrackSequence::CloneForClipTrackMixdown(const AudioClipTrackPtr& inTrack) const {
    const Ptr copy = CloneWith(mAudioTrackGroup->CloneForClipTrackMixdown(inTrack));
    copy->PlayOnlyInItsFormat(*inTrack);
    return copy;
}

MultitrackSequence::Ptr MultitrackSequence::CloneForClipsMerge(Clips inClips) const {
    const Ptr copy = ShallowClone();
    AudioClipTrackPtr lastTrack;
    copy->mAudioTrackGroup = mAudioTrackGroup->CloneForClipsMerge(inClips, lastTrack);
    if (!inClips.empty()) {
        const auto* const first = dynamic_cast<const AudioSourceSequenceClip*>(inClips.front().get());
        if (first) copy->StoreChannelLayout(first->GetAudioFormat().GetChannelLayout());
    }
    // The new tracks have no ids yet, and what renders tells tracks by them. The copy's counter stays where it is.
    std::int32_t id = mNextAudioTrackID;
    std::vector<AudioTrackPtr> mergeTracks;
    for (const auto& track : copy->GetAudioClipTracks()) {
        while (id == kMetronomeTrackID || GetTrackFromID(id) || copy->GetTrackFromID(id)) ++id;
        track->SetID(id);
        mergeTracks.push_back(track);
    }
    copy->PlayOnly(mergeTracks);
    copy->mCopyToRender = copy->Clone(false);
    // To the merge the clips had its format and muting. They still play on their own tracks.
    for (const auto& track : GetAudioClipTracks()) track->AdoptClips(inClips);
    return copy;
}

MultitrackSequence::Ptr MultitrackSequence::CloneForClipsMixdown(Clips inClips) const {
    return CloneWith(mAudioTrackGroup->CloneForClipsMixdown(inClips));
}

}  // namespace vtb
