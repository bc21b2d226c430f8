#pragma once

#include "vtbackend/MixingEngine/outputs/AudioMonoTo51PannerComponent.h"

namespace vtb {

/// Places a stereo source on the 5.1 speaker circle: its left channel the spread before the angle, its right channel
/// the spread behind it.
class AudioStereoTo51PannerComponent : public AudioMonoTo51PannerComponent {
public:
    static constexpr std::uint32_t kSpread = 4;

    explicit AudioStereoTo51PannerComponent(const zodedezezuriz::AudioFormat& inFormat);

    vidavad::UTF16String GetCompID() const override;
    vidavad::UTF16String GetDisplayName() const override;
    AudioOutputComponent::Ptr Clone() override;
    void SetSurroundSpread(float inSpread, bool inRelease) override;
    float GetSurroundSpread() const override;

protected:
    Placement GetPlacement() const override;
    Placement Render_GetPlacement(std::int64_t inPosition) const override;
    using AudioMonoTo51PannerComponent::UpdateSurroundSpeakerVolumes;
    void UpdateSurroundSpeakerVolumes(const Placement& inPlacement, std::uint32_t inChannel,
                                      float* outVolumes) const override;
    float Render_GetSourceGain() const override;
    float Render_GetSoloGain() const override;
};

}  // namespace vtb
