/*
 * Puts a surround panner back to its starting position through the virtual setters, so that it
 * works for mono and stereo sources alike.
 */
#include "vtbackend/MixingEngine/outputs/AudioSurroundPannerComponent.h"

#include "vtbackend/MixingEngine/outputs/SpeakerLayout.h"

namespace vtb {

void AudioSurroundPannerComponent::Reset() {
    constexpr float kFrontCenter = 1.5707962f, kStereoSpread = 0.5235988f;  // a quarter and a twelfth of a turn
    SetSurroundRadAngleAndRadius(kFrontCenter, 1.0f, false);
    SetSurroundCenterLevel(1.0f, false);
    SetSurroundLFELevel(0.0f, false);
    SetSurroundSpeakerSolo(zodedezezuriz::kAudioChannelLabel_Discrete);
    for (int speaker = 0; speaker < kSpeakerCount; ++speaker)
        if (speaker != kLFESpeaker) SetSurroundSpeakerEnable(GetSpeakerLabelByIndex(speaker), true);
    // In stereo, 30 degrees to each side of 90 put the channels exactly on the left speaker (60)
    // and the right one (120).
    SetSurroundSpread(GetAudioFormat().GetChannelCount() == 1 ? 0.0f : kStereoSpread, false);
}

}  // namespace vtb
