#include "vtbackend/AsyncOperations/mixdown/MissingEffects.h"

#include "vtbackend/MixingEngine/effects/AudioFilterComponentRack.h"
#include "vtbackend/multitrack/AudioClip.h"
#include "vtbackend/multitrack/AudioClipTrack.h"
#include "vtbackend/multitrack/AudioTrackGroup.h"
#include "vtbackend/multitrack/MultitrackSequence.h"
#include "vtbackend/queues/AsyncOperation.h"

namespace vtb {

namespace {

void RefuseMissingEffects(const AudioFilterComponentRack& inRack) {
    if (const auto effect = inRack.GetMissingEffect())
        throw AsyncOperationException(CreateEffectMissingError(effect->GetDisplayName()));
}

}  // namespace

void RefuseMissingEffects(const MultitrackSequence& inCopy) {
    const auto tracks = inCopy.GetAudioTrackGroup();
    for (std::int32_t i = 0; i < tracks->GetNumTracks(); ++i) {
        const AudioTrack::Ptr track = tracks->GetAudioTrackAtIndex(i);
        RefuseMissingEffects(*track->GetAudioFilterComponentRack());
        const auto* const clipTrack = dynamic_cast<const AudioClipTrack*>(track.get());
        ClipContainer::ClipVector clips;
        if (clipTrack) clipTrack->GetClips(clips);
        for (const Clip::Ptr& clip : clips) {
            const auto* const audioClip = dynamic_cast<const AudioClip*>(clip.get());
            if (audioClip && audioClip->HasRack()) RefuseMissingEffects(*audioClip->GetAudioFilterComponentRack());
        }
    }
}

}  // namespace vtb
