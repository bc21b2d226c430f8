/*
 * Extends the mono 5.1 panner to stereo by adding a spread control and a summing mode. The spread
 * goes through the same SetControl and GetParam calls as a numbered parameter, while summing to
 * mono acts on the source gain.
 */
#pragma once

#include "vtbackend/MixingEngine/outputs/AudioMonoTo51PannerComponent.h"

namespace vtb {

/// Places a stereo source on the 5.1 speaker circle: its left channel the spread before the angle, its right channel
/// the spread behind it.
class AudioStereoTo51PannerComponent : public AudioMonoTo51PannerComponent {
public:
    static constexpr const char16_t* kID = u"Velto.StereoTo51Panner";
    static constexpr std::uint32_t kSpread = 4;

    explicit AudioStereoTo51PannerComponent(const zodedezezuriz::AudioFormat& inFormat);

    vidavad::UTF16String GetCompID() const override { return kID; }
    vidavad::UTF16String GetDisplayName() const override { return u"StereoTo51Panner"; }
    AudioOutputComponent::Ptr Clone() override {
        const auto clone = ClonePanner<AudioStereoTo51PannerComponent>();
        // The sum-to-mono flag is handed over by its own setter; the clone returned here thus has
        // the same source gain as the original.
        clone->SetSumToMono(GetSumToMono());
        return clone;
    }
    void SetSurroundSpread(float inSpread, bool inRelease) override { SetControl(kSpread, inSpread, inRelease); }
    float GetSurroundSpread() const override { return GetParam(kSpread); }

protected:
    Placement GetPlacement() const override;
    Placement Render_GetPlacement(std::int64_t inPosition) const override;
    using AudioMonoTo51PannerComponent::UpdateSurroundSpeakerVolumes;
    void UpdateSurroundSpeakerVolumes(const Placement& inPlacement, std::uint32_t inChannel,
                                      float* outVolumes) const override;
    // Half gain makes two channels meeting at one speaker add up to their average, not their sum:
    // 1 and 2 count as 0.5 + 1 = 1.5.
    float Render_GetSourceGain() const override { return GetSumToMono() ? 0.5f : 1.0f; }
    float Render_GetSoloGain() const override;
};

}  // namespace vtb
