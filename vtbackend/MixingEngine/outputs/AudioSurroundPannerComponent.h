#pragma once

#include "vtbackend/layers/zodedezezuriz/Audio.h"
#include "vtbackend/MixingEngine/outputs/AudioOutputComponent.h"

#include <cstdint>

namespace vtb {

/// An output stage that places its source on the 5.1 speaker circle. Angles are in radians with the front centre at
/// pi/2; the radius is 1 at the speakers. inRelease: the user lets go of the control.
class AudioSurroundPannerComponent : public AudioOutputComponent {
public:
    using Ptr = boost::intrusive_ptr<AudioSurroundPannerComponent>;
    using AudioOutputComponent::AudioOutputComponent;

    bool CanDoInplace() const override { return false; }
    virtual void SetSurroundRadAngle(float inAngle, bool inRelease) = 0;
    virtual void SetSurroundRadius(float inRadius, bool inRelease) = 0;
    virtual void SetSurroundRadAngleAndRadius(float inAngle, float inRadius, bool inRelease) = 0;
    virtual void SetSurroundCenterLevel(float inLevel, bool inRelease) = 0;
    virtual void SetSurroundLFELevel(float inLevel, bool inRelease) = 0;
    virtual void SetSurroundSpread(float inSpread, bool inRelease) = 0;
    virtual void SetSurroundSpeakerSolo(zodedezezuriz::AudioChannelLabel inLabel) = 0;  ///< 0: none
    virtual void SetSurroundSpeakerEnable(zodedezezuriz::AudioChannelLabel inLabel, bool inEnable) = 0;
    virtual float GetSurroundRadAngle() const = 0;
    virtual float GetSurroundRadius() const = 0;
    virtual float GetSurroundCenterLevel() const = 0;
    virtual float GetSurroundLFELevel() const = 0;
    virtual float GetSurroundSpread() const = 0;
    virtual zodedezezuriz::AudioChannelLabel GetSurroundSoloSpeaker() const = 0;  ///< 0: none
    virtual float GetSurroundField() const = 0;                                   ///< degrees
    /// What the user interface shows for a speaker: a linear gain or decibels.
    virtual float GetSpeakerVolume(zodedezezuriz::AudioChannelLabel inLabel, bool inDecibels) = 0;
    virtual bool GetSurroundSpeakerEnable(zodedezezuriz::AudioChannelLabel inLabel) const = 0;

    /// Back to the front centre with every speaker on.
    void Reset();

protected:
    // Six volumes of one source channel, from the parameters of either side.
    virtual void UpdateSurroundSpeakerVolumes(std::uint32_t inChannel, float* outVolumes) = 0;
    virtual void Render_UpdateSurroundSpeakerVolumes(std::int64_t inPosition, std::uint32_t inChannel,
                                                     float* outVolumes) = 0;
    virtual bool Render_CheckAndUpdateSurroundParametersChanged(std::int64_t inPosition) = 0;
};

}  // namespace vtb
