#pragma once

#include "vtbackend/MixingEngine/outputs/AudioOutputComponent.h"

#include <atomic>

namespace vtb {

/// Places a mono or stereo source between the two channels of a stereo destination, or folds a stereo source into a
/// mono one. Gains follow the pan law; a change of them is spread over the block in which it is seen.
class AudioStereoPannerComponent : public AudioOutputComponent {
public:
    static constexpr const char16_t* kID = u"Velto.StereoPanner";
    static constexpr std::uint32_t kPan = 0;  ///< percent, -100 is left

    explicit AudioStereoPannerComponent(const zodedezezuriz::AudioFormat& inFormat);

    vidavad::UTF16String GetCompID() const override { return kID; }
    vidavad::UTF16String GetDisplayName() const override { return u"StereoPanner"; }
    void Process(std::int64_t inPosition, AudioBuffer* inBuffer, AudioBuffer* outBuffer, std::int64_t inCount,
                 std::int64_t inSequencePosition) override;
    void Render_Resume(std::int64_t inPosition) override;
    double GetPan() const override;
    void SetPan(double inPan) override;
    AudioOutputComponent::Ptr Clone() override;
    /// For a mono destination: the panner itself adds both channels up, instead of the delay line behind it.
    virtual void SetSumDown(bool inSum) { mSumDown = inSum; }
    bool GetSumDown() const { return mSumDown; }

protected:
    void OnStarted(std::int64_t inPosition) override;

private:
    /// All that the gains depend on, except for the pan law, which is asked when one of these changes.
    struct Setting {
        float pan = 0.0f;
        bool scaled = false;
        bool toMono = false;
        bool operator==(const Setting&) const = default;
    };
    struct Gains {
        float left = 1.0f, right = 1.0f;
    };

    Setting Render_GetSetting(float inPan) const;
    static Gains ComputeGains(const Setting& inSetting);
    std::size_t Render_Pan(float inPan, const AudioBuffer& inBuffer, AudioBuffer& outBuffer, std::int64_t inCount);

    std::atomic<bool> mSumDown{false};
    Setting mLastSetting;  ///< render side, as mLastGains: where the last block ended
    Gains mLastGains;
    bool mHasPlayed = false;  ///< in this run
};

}  // namespace vtb
