#pragma once

#include "MixingEngine/AudioSurroundPannerComponent.h"
#include "MixingEngine/SpeakerLayout.h"

#include <array>
#include <cstddef>
#include <cstdint>

namespace vtb {

/// Places a mono source on the 5.1 speaker circle; the base of the panner for stereo sources too.
///
/// Speaker volumes are computed when a parameter has changed, and a block ramps to them.
class AudioMonoTo51PannerComponent : public AudioSurroundPannerComponent {
public:
    static constexpr std::uint32_t kAngle = 0;
    static constexpr std::uint32_t kRadius = 1;
    static constexpr std::uint32_t kCenterLevel = 2;
    static constexpr std::uint32_t kLFELevel = 3;

    explicit AudioMonoTo51PannerComponent(const zodedezezuriz::AudioFormat& inFormat);

    vidavad::UTF16String GetCompID() const override;
    vidavad::UTF16String GetDisplayName() const override;
    void Start(std::int64_t inStart, std::int64_t inEnd, std::int64_t inLoopBackTo, bool inRenderAutomation,
               bool inOnlyWhenReading, boost::intrusive_ptr<RenderingContext> inContext) override;
    void Process(std::int64_t inPosition, AudioBuffer* inBuffer, AudioBuffer* outBuffer, std::int64_t inCount,
                 std::int64_t inSequencePosition) override;
    AudioOutputComponent::Ptr Clone() const override;

    void SetSurroundRadAngle(float inAngle, bool inRelease) override;
    void SetSurroundRadius(float inRadius, bool inRelease) override;
    void SetSurroundRadAngleAndRadius(float inAngle, float inRadius, bool inRelease) override;
    void SetSurroundCenterLevel(float inLevel, bool inRelease) override;
    void SetSurroundLFELevel(float inLevel, bool inRelease) override;
    void SetSurroundSpread(float inSpread, bool inRelease) override;
    void SetSurroundSpeakerSolo(zodedezezuriz::AudioChannelLabel inLabel) override;
    void SetSurroundSpeakerEnable(zodedezezuriz::AudioChannelLabel inLabel, bool inEnable) override;
    float GetSurroundRadAngle() const override;
    float GetSurroundRadius() const override;
    float GetSurroundCenterLevel() const override;
    float GetSurroundLFELevel() const override;
    float GetSurroundSpread() const override;
    zodedezezuriz::AudioChannelLabel GetSurroundSoloSpeaker() const override;
    float GetSurroundField() const override;
    float GetSpeakerVolume(zodedezezuriz::AudioChannelLabel inLabel, bool inDecibels) override;
    bool GetSurroundSpeakerEnable(zodedezezuriz::AudioChannelLabel inLabel) const override;

protected:
    using Volumes = std::array<float, kSpeakerCount>;
    /// Where the source stands, from the parameters of either side.
    struct Placement {
        float angle = 0.0f, radius = 0.0f, centerLevel = 0.0f, lfeLevel = 0.0f, spread = 0.0f;
        bool operator==(const Placement&) const = default;
    };
    struct Gains {
        Volumes target{}, current{};  ///< current: at the end of the last block
    };

    /// Leaves the parameters to the derived class. The switches follow each other: enable, then solo, by speaker.
    AudioMonoTo51PannerComponent(const zodedezezuriz::AudioFormat& inFormat, std::uint32_t inFirstSwitch);

    void UpdateSurroundSpeakerVolumes(std::uint32_t inChannel, float* outVolumes) override;
    void Render_UpdateSurroundSpeakerVolumes(std::int64_t inPosition, std::uint32_t inChannel,
                                             float* outVolumes) override;
    bool Render_CheckAndUpdateSurroundParametersChanged(std::int64_t inPosition) override;

    virtual Placement GetPlacement() const;
    virtual Placement Render_GetPlacement(std::int64_t inPosition) const;
    virtual void ComputeVolumes(const Placement& inPlacement, std::uint32_t inChannel, float* outVolumes) const;
    /// Moves the power of speakers that are switched off to the others.
    void UpdateVolumeForSpeakerEnable(float* ioVolumes) const;
    static void UpdateLFEVolume(float* ioVolumes, float inLevel);

    /// False when nothing is to be written for a block; otherwise the target volumes are those of the position.
    bool Render_PrepareVolumes(std::int64_t inPosition, const AudioBuffer& inBuffer, AudioBuffer& outBuffer,
                               std::int64_t inSequencePosition);
    /// The level that a soloed speaker plays its source with.
    float Render_GetSoloLevel(int inSpeaker, std::int64_t inPosition) const;
    void SetPlacementParameter(std::uint32_t inIndex, float inValue, bool inRelease);
    void CopyPannerTo(AudioMonoTo51PannerComponent& outClone) const;

    std::array<Gains, 2> mGains;  ///< render side, by source channel

private:
    std::uint8_t GetEnabledSpeakers() const;

    const std::uint32_t mFirstSwitch;
    std::array<Volumes, 2> mShownVolumes{};  ///< control side, by source channel
    bool mShownVolumesDirty = true;
    Placement mLastPlacement;  ///< render side, as the switches: what the target volumes were computed for
    std::uint8_t mLastEnabledSpeakers = 0;
};

}  // namespace vtb
