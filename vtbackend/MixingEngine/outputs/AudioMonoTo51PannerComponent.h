#pragma once

#include "vtbackend/MixingEngine/automation/AudioParameterList.h"
#include "vtbackend/MixingEngine/outputs/AudioSurroundPannerComponent.h"
#include "vtbackend/MixingEngine/outputs/SpeakerLayout.h"

#include <array>
#include <cstdint>
#include <optional>
#include <vector>

namespace vtb {

/// Places a mono source on the 5.1 speaker circle; the base of the panner for stereo sources too.
///
/// Speaker volumes are computed when a parameter has changed, and a block ramps to them.
class AudioMonoTo51PannerComponent : public AudioSurroundPannerComponent {
public:
    static constexpr const char16_t* kID = u"Velto.MonoTo51Panner";
    static constexpr std::uint32_t kAngle = 0;
    static constexpr std::uint32_t kRadius = 1;
    static constexpr std::uint32_t kCenterLevel = 2;
    static constexpr std::uint32_t kLFELevel = 3;

    explicit AudioMonoTo51PannerComponent(const zodedezezuriz::AudioFormat& inFormat);

    vidavad::UTF16String GetCompID() const override { return kID; }
    vidavad::UTF16String GetDisplayName() const override { return u"MonoTo51Panner"; }
    void Process(std::int64_t inPosition, AudioBuffer* inBuffer, AudioBuffer* outBuffer, std::int64_t inCount,
                 std::int64_t inSequencePosition) override;
    AudioOutputComponent::Ptr Clone() override { return ClonePanner<AudioMonoTo51PannerComponent>(); }

    void SetSurroundRadAngle(float inAngle, bool inRelease) override { SetControl(kAngle, inAngle, inRelease); }
    void SetSurroundRadius(float inRadius, bool inRelease) override { SetControl(kRadius, inRadius, inRelease); }
    void SetSurroundRadAngleAndRadius(float inAngle, float inRadius, bool inRelease) override {
        SetControl(kAngle, inAngle, inRelease);
        SetControl(kRadius, inRadius, inRelease);
    }
    void SetSurroundCenterLevel(float inLevel, bool inRelease) override {
        SetControl(kCenterLevel, inLevel, inRelease);
    }
    void SetSurroundLFELevel(float inLevel, bool inRelease) override { SetControl(kLFELevel, inLevel, inRelease); }
    void SetSurroundSpread(float, bool) override {}
    void SetSurroundSpeakerSolo(zodedezezuriz::AudioChannelLabel inLabel) override;
    void SetSurroundSpeakerEnable(zodedezezuriz::AudioChannelLabel inLabel, bool inEnable) override;
    float GetSurroundRadAngle() const override { return GetParam(kAngle); }
    float GetSurroundRadius() const override { return GetParam(kRadius); }
    float GetSurroundCenterLevel() const override { return GetParam(kCenterLevel); }
    float GetSurroundLFELevel() const override { return GetParam(kLFELevel); }
    float GetSurroundSpread() const override { return 0.0f; }
    zodedezezuriz::AudioChannelLabel GetSurroundSoloSpeaker() const override;
    float GetSurroundField() const override { return GetSoundField(GetSurroundRadius()); }
    float GetSpeakerVolume(zodedezezuriz::AudioChannelLabel inLabel, bool inDecibels) override;
    bool GetSurroundSpeakerEnable(zodedezezuriz::AudioChannelLabel inLabel) const override;

protected:
    /// Where the source stands, from the parameters of either side.
    struct Placement {
        float angle = 0.0f, radius = 0.0f, centerLevel = 0.0f, lfeLevel = 0.0f, spread = 0.0f;
        std::uint32_t enabledSpeakers = 0;  ///< a bit for each
        bool operator==(const Placement&) const = default;
    };
    using ParameterDescriptions = std::vector<AudioParameterList::Description>;

    /// For panners of wider sources and with more controls. inNames: of the four controls above.
    AudioMonoTo51PannerComponent(const zodedezezuriz::AudioFormat& inFormat, std::uint32_t inSourceChannels,
                                 const std::array<const char*, 4>& inNames,
                                 const ParameterDescriptions& inMoreControls);

    void OnStarted(std::int64_t inPosition) override;
    void UpdateSurroundSpeakerVolumes(std::uint32_t inChannel, float* outVolumes) override;
    void Render_UpdateSurroundSpeakerVolumes(std::int64_t inPosition, std::uint32_t inChannel,
                                             float* outVolumes) override;
    bool Render_CheckAndUpdateSurroundParametersChanged(std::int64_t inPosition) override;

    virtual Placement GetPlacement() const;
    virtual Placement Render_GetPlacement(std::int64_t inPosition) const;
    virtual void UpdateSurroundSpeakerVolumes(const Placement& inPlacement, std::uint32_t inChannel,
                                              float* outVolumes) const;
    /// Moves the power of speakers that are switched off to the others.
    static void UpdateVolumeForSpeakerEnable(std::uint32_t inEnabledSpeakers, float* ioVolumes);
    /// The gain that every source channel gets besides its speaker volumes, or instead of them on a soloed speaker.
    virtual float Render_GetSourceGain() const { return 1.0f; }
    virtual float Render_GetSoloGain() const { return 1.0f; }

private:
    using Volumes = std::array<float, kSpeakerCount>;

    std::uint32_t GetEnableIndex(int inSpeaker) const { return mFirstSwitch + static_cast<std::uint32_t>(inSpeaker); }
    std::uint32_t GetSoloIndex(int inSpeaker) const { return GetEnableIndex(inSpeaker) + kSpeakerCount; }
    // Switches take effect at once, so both sides ask for their current values, each in its own list.
    std::uint32_t GetEnabledSpeakers(const AudioParameterList& inParameters) const;
    int FindSoloedSpeaker(const AudioParameterList& inParameters) const;  ///< the number of speakers when there is none
    void Render_Pan(const AudioBuffer& inBuffer, AudioBuffer& outBuffer, std::int64_t inCount);
    void Render_Solo(int inSpeaker, std::int64_t inPosition, const AudioBuffer& inBuffer, AudioBuffer& outBuffer,
                     std::int64_t inCount) const;
    /// The first source channel replaces what is in the block, the second one is added.
    void Render_MixSource(const AudioBuffer& inBuffer, std::size_t inSource, AudioBuffer& outBuffer,
                          std::int64_t inCount, const Volumes& inStart, const Volumes& inEnd, float inGain) const;

    const std::uint32_t mSourceChannels;
    const std::uint32_t mFirstSwitch;          ///< parameter index: enable for each speaker, then solo for each
    std::array<Volumes, 2> mShownVolumes{};    ///< by source channel
    std::optional<Placement> mShownPlacement;  ///< of these volumes
    // Render side
    std::array<Volumes, 2> mTargetVolumes{};   ///< by source channel, as the next
    std::array<Volumes, 2> mCurrentVolumes{};  ///< where the last block ended
    std::optional<Placement> mLastPlacement;   ///< of the target volumes
};

}  // namespace vtb
