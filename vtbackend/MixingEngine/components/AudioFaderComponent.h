#pragma once

#include "vtbackend/MixingEngine/components/AudioInplaceComponent.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <atomic>
#include <cstdint>

namespace vtb {

/// The volume of a track or clip: an automated fader and a static gain, both in linear gains at the interface.
class AudioFaderComponent : public AudioInplaceComponent {
public:
    using Ptr = boost::intrusive_ptr<AudioFaderComponent>;
    static constexpr const char16_t* kID = u"Velto.Fader";
    static constexpr std::uint32_t kVolume = 0;
    static constexpr std::uint32_t kStaticGain = 1;

    explicit AudioFaderComponent(const zodedezezuriz::AudioFormat& inFormat);
    void Copy(Ptr inOther);
    /// The stretch over which automated volume is ramped; 0 for whole blocks.
    void SetAutomationBlockSize(std::int64_t inSamples) { mAutomationBlockSize = inSamples; }

    vidavad::UTF16String GetCompID() const override { return kID; }
    vidavad::UTF16String GetDisplayName() const override { return u"volume"; }
    void ProcessInplace(std::int64_t inPosition, AudioBuffer* ioBuffer, std::int64_t inCount,
                        std::int64_t inSequencePosition) override;
    /// Render side, after a pause: the next block begins with the gain that there is now.
    void Render_Resume(std::int64_t inPosition);

protected:
    void AudioParameterListChanged() override;
    void OnStarted(std::int64_t inPosition) override;

private:
    bool ReadsVolumeKeyframes() const { return Render_GetParameterRenderData(kVolume).reading; }
    float GetLinearValueAt(std::uint32_t inIndex, std::int64_t inPosition) const;
    void RampInSteps(std::int64_t inPosition, AudioBuffer& ioBuffer, std::int64_t inCount,
                     std::int64_t inSequencePosition, float inStaticGain);

    std::atomic<float> mLastGain{1.0f};
    std::atomic<std::int64_t> mAutomationBlockSize{0};
    AudioParameter* mVolume = nullptr;  ///< in the parameter list
    AudioParameter* mStaticGain = nullptr;
};

}  // namespace vtb
