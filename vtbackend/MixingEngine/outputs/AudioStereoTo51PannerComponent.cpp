#include "vtbackend/MixingEngine/outputs/AudioStereoTo51PannerComponent.h"

#include "vtbackend/layers/vidavad/Config.h"
#include "vtbackend/MixingEngine/components/AudioComponentFactory.h"
#include "vtbackend/MixingEngine/outputs/PanLaw.h"

#include <numbers>

namespace vtb {

namespace {

const AudioComponentRegistrar sRegistrar(AudioStereoTo51PannerComponent::kID,
                                         &CreateComponent<AudioStereoTo51PannerComponent>);

constexpr float kPi = std::numbers::pi_v<float>;
constexpr float kDefaultSpread = 0.5235988f;  // the channels stand on the left and the right speaker
constexpr double kSquareRootOf2 = 1.41421356;

}  // namespace

AudioStereoTo51PannerComponent::AudioStereoTo51PannerComponent(const zodedezezuriz::AudioFormat& inFormat)
    : AudioMonoTo51PannerComponent(inFormat, 2,
                                   {"$$$/VtBackEnd/MixingEngine/AudioStereoTo51PannerComp/PanAngle=Pan: Angle",
                                    "$$$/VtBackEnd/MixingEngine/AudioStereoTo51PannerComp/PanRadius=Pan: Radius",
                                    "$$$/VtBackEnd/MixingEngine/AudioStereoTo51PannerComp/PanCenter=Pan: Center",
                                    "$$$/VtBackEnd/MixingEngine/AudioStereoTo51PannerComp/PanLFE=Pan: LFE"},
                                   {{vidavad::ZString("$$$/VtBackEnd/MixingEngine/AudioStereoTo51PannerComp/"
                                                      "PanStereoSpread=Pan: Stereo Spread"),
                                     new AudioSpreadParameterNormalizerImp(-kPi, kPi), kDefaultSpread, true}}) {}

AudioMonoTo51PannerComponent::Placement AudioStereoTo51PannerComponent::GetPlacement() const {
    Placement placement = AudioMonoTo51PannerComponent::GetPlacement();
    placement.spread = GetParam(kSpread);
    return placement;
}

AudioMonoTo51PannerComponent::Placement AudioStereoTo51PannerComponent::Render_GetPlacement(
    std::int64_t inPosition) const {
    Placement placement = AudioMonoTo51PannerComponent::Render_GetPlacement(inPosition);
    placement.spread = Render_GetOriginalValueAt(kSpread, inPosition);
    return placement;
}

void AudioStereoTo51PannerComponent::UpdateSurroundSpeakerVolumes(const Placement& inPlacement, std::uint32_t inChannel,
                                                                  float* outVolumes) const {
    if (Render_GetChannelCount() < 2)
        return AudioMonoTo51PannerComponent::UpdateSurroundSpeakerVolumes(inPlacement, inChannel, outVolumes);
    Placement placement = inPlacement;
    placement.angle += inChannel == 0 ? -inPlacement.spread : inPlacement.spread;
    AudioMonoTo51PannerComponent::UpdateSurroundSpeakerVolumes(placement, inChannel, outVolumes);
    const auto scaling = static_cast<float>(GetPanLawVolumeScaling());
    for (int speaker = 0; speaker < kSpeakerCount; ++speaker)
        if (speaker != kLFESpeaker) outVolumes[speaker] *= scaling;
}

float AudioStereoTo51PannerComponent::Render_GetSoloGain() const {
    return static_cast<float>(GetPanLawVolumeScaling() / kSquareRootOf2);
}

}  // namespace vtb
