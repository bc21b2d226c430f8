#pragma once

#include "vtbackend/MixingEngine/components/AudioComponent.h"
#include "vtbackend/MixingEngine/outputs/ChannelMix.h"

namespace vtb {

/// Fits the channels of a clip to the clip's output: pans mono and stereo, and takes everything else to its speakers.
class AudioChannelMapComponent : public AudioComponent {
public:
    using Ptr = boost::intrusive_ptr<AudioChannelMapComponent>;

    explicit AudioChannelMapComponent(const zodedezezuriz::AudioFormat& inFormat);
    void SetOutputFormat(const zodedezezuriz::AudioFormat& inFormat);  ///< only while not busy
    std::uint64_t GetOutputChannelCount() const { return mOutputFormat.GetChannelCount(); }

    void Process(std::int64_t inPosition, AudioBuffer* inBuffer, AudioBuffer* outBuffer, std::int64_t inCount,
                 std::int64_t inSequencePosition) override;

protected:
    void OnStarted(std::int64_t inPosition) override;

private:
    enum Parameter : std::uint32_t { kUnused, kLeftGain, kRightGain, kPan };
    struct Gains {
        float left = 1.0f, right = 1.0f;
    };

    virtual double GetPan() const;
    virtual void SetPan(double inPan);

    Gains ComputeGains(float inPan) const;

    zodedezezuriz::AudioFormat mOutputFormat;
    ChannelMix mMix;           ///< for it
    float mAppliedPan = 0.0f;  ///< mGains belong to it
    Gains mGains;
};

}  // namespace vtb
