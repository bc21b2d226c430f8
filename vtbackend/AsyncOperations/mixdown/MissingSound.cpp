#include "vtbackend/AsyncOperations/mixdown/MissingSound.h"

#include "vtbackend/layers/vidavad/Config.h"
#include "vtbackend/layers/vidavad/Text.h"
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

void RefuseOtherRate(const AudioClip& inClip, int inRate) {
    const int rate = inClip.GetAudioFormat().GetSampleRate();
    if (rate == inRate || inClip.IsOffline()) return;
    const auto toText = [](int inNumber) { return vidavad::utility::AsciiToUTF16(std::to_string(inNumber)); };
    throw AsyncOperationException(
        {AsyncOperationError::kGenericFailure,
         vidavad::ZString("$$$/VtBackEnd/AsyncOperation/ClipRateError=The clip \"@0\" has a sample rate of @1 Hz and "
                          "the session one of @2 Hz, so it would be missing in the result.",
                          inClip.GetName(), toText(rate), toText(inRate))});
}

}  // namespace

void RefuseMissingSound(const MultitrackSequence& inCopy) {
    const auto tracks = inCopy.GetAudioTrackGroup();
    for (std::int32_t i = 0; i < tracks->GetNumTracks(); ++i) {
        const AudioTrack::Ptr track = tracks->GetAudioTrackAtIndex(i);
        RefuseMissingEffects(*track->GetAudioFilterComponentRack());
        const auto* const clipTrack = dynamic_cast<const AudioClipTrack*>(track.get());
        ClipContainer::ClipVector clips;
        if (clipTrack) clipTrack->GetClips(clips);
        for (const Clip::Ptr& clip : clips) {
            const auto* const audioClip = dynamic_cast<const AudioClip*>(clip.get());
            if (!audioClip) continue;
            RefuseOtherRate(*audioClip, inCopy.GetSampleRate());
            if (audioClip->HasRack()) RefuseMissingEffects(*audioClip->GetAudioFilterComponentRack());
        }
    }
}

}  // namespace vtb
