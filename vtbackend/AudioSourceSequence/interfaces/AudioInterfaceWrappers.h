/// Adaptors that change what passes through another one: fades, a gain, a sum, a loop.
#pragma once

#include "vtbackend/AudioSourceSequence/interfaces/ChangingDestination.h"
#include "vtbackend/core/BasicAudioInterface.h"
#include "vtbackend/layers/dsp/Samples.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <cstdint>
#include <vector>

namespace vtb {

/// With inKeepContent the audio fades in at the head and out at the tail. Without it only the audio under the two fades
/// is left, fading out at the head and in at the tail, and silence between them.
class FadedIAudioInterface : public BasicIAudioInterface {
public:
    FadedIAudioInterface(boost::intrusive_ptr<BasicIAudioInterface> inInput, std::int64_t inTotalLength,
                         std::int64_t inHeadFade, std::int64_t inTailFade, bool inKeepContent);

    std::uint64_t GetChannelCount() const override { return mInput->GetChannelCount(); }
    std::int32_t GetSampleRate() const override { return mInput->GetSampleRate(); }
    void TakeSnapshot() override { mInput->TakeSnapshot(); }
    bool GetAudio(float** outBuffers, std::uint64_t inChannelCount, std::int64_t inPosition,
                  std::int64_t inLength) override;

private:
    void SilenceBetweenFades(float** ioBuffers, std::uint64_t inChannelCount, std::int64_t inPosition,
                             std::int64_t inLength) const;

    const boost::intrusive_ptr<BasicIAudioInterface> mInput;
    const std::int64_t mHeadFade;
    const std::int64_t mTailFade;
    const std::int64_t mTailStart;
    const bool mKeepContent;
};

class VolumeAdjustedIAudioInterface : public BasicIAudioInterface {
public:
    VolumeAdjustedIAudioInterface(boost::intrusive_ptr<BasicIAudioInterface> inInput, float inGain);

    std::uint64_t GetChannelCount() const override { return mInput->GetChannelCount(); }
    std::int32_t GetSampleRate() const override { return mInput->GetSampleRate(); }
    void TakeSnapshot() override { mInput->TakeSnapshot(); }
    bool GetAudio(float** outBuffers, std::uint64_t inChannelCount, std::int64_t inPosition,
                  std::int64_t inLength) override;

private:
    const boost::intrusive_ptr<BasicIAudioInterface> mInput;
    const float mGain;
};

class VolumeAdjustedOAudioInterface : public ChangingDestination<BasicOAudioInterface> {
public:
    VolumeAdjustedOAudioInterface(boost::intrusive_ptr<BasicOAudioInterface> inOutput, float inGain);

    std::uint64_t GetChannelCount() const override { return mOutput->GetChannelCount(); }
    std::int32_t GetSampleRate() const override { return mOutput->GetSampleRate(); }
    bool PutAudio_Optimized(float** ioBuffers, std::uint64_t inChannelCount, std::int64_t inPosition,
                            std::int64_t inLength) override;

private:
    const boost::intrusive_ptr<BasicOAudioInterface> mOutput;
    const float mGain;
};

/// The sum of two streams, for the device's thread too. One that fails without filling its buffer adds nothing.
class IAudioStreamInterfaceJoiner : public BasicIAudioStreamInterface {
public:
    IAudioStreamInterfaceJoiner(boost::intrusive_ptr<BasicIAudioStreamInterface> inFirst,
                                boost::intrusive_ptr<BasicIAudioStreamInterface> inSecond);

    std::uint64_t GetChannelCount() const override { return mFirst->GetChannelCount(); }
    std::int32_t GetSampleRate() const override { return mFirst->GetSampleRate(); }
    bool GetAudio(float** outBuffers, std::uint64_t inChannelCount, std::int64_t inLength) override;

private:
    const boost::intrusive_ptr<BasicIAudioStreamInterface> mFirst;
    const boost::intrusive_ptr<BasicIAudioStreamInterface> mSecond;
    dsp::AudioBuffer mScratch;  // large enough for every cycle of a device
};

/// Reads as if the first inPeriod frames of the input repeated for ever. False when some could not be read.
bool GetAudioLooped(const boost::intrusive_ptr<BasicIAudioInterface>& inInput, std::int64_t inPeriod,
                    std::int64_t inStart, std::int64_t inCount, const std::vector<float*>& inBuffers);

}  // namespace vtb
