/// The built-in effects: their common base, and the ids of effects.
#pragma once

#include "vtbackend/layers/lumaudiofilterhost/AudioFilter.h"

#include <atomic>
#include <cstdint>
#include <vector>

namespace lumaudiofilters {

class EffectParameter;

class AudioParamInterface {  // one slot, no virtual destructor
public:
    virtual bool GetKeyFrameParameter(unsigned inIndex, float& outValue) = 0;  // true: a value was given
protected:
    ~AudioParamInterface() = default;
};

/// Base of the built-in effects: keeps the parameters, and leads the caller's channels to those of the buses, so that
/// an effect only sees as many inputs as outputs.
class MultiChannelAudioFilterBase : public lumaudiofilterhost::AudioFilter {
public:
    void SetAudioParamInterface(AudioParamInterface* inInterface) { mParamInterface = inInterface; }  // null clears
    void ReleaseAudioParamInterface(AudioParamInterface*);  // unless another one has been set since
    /// What the effect's editor shows: the keyframe value at the playback position, else the current value.
    float GetShownParameter(std::uint32_t inIndex) const;

    vidavad::UTF16String GetID() const override { return mID; }
    vidavad::UTF16String GetDisplayName() const override { return mName; }
    void SetBlockSize(std::int32_t) override;
    void Resume() override;
    bool SetBusConfiguration(const BusList& inInputs, const BusList& inOutputs) override;  // only while suspended
    void ProcessWithMapping(const float* const*, float* const*, std::int32_t, SilentChannels&) override;
    std::uint32_t GetParameterCount() const override { return static_cast<std::uint32_t>(mValues.size()); }
    float GetParameter(std::uint32_t) const override;
    void SetParameter(std::uint32_t, float) override;
    boost::intrusive_ptr<lumaudiofilterhost::AudioFilterParameterInfo> GetParameterInfo(std::uint32_t) const override;

protected:
    MultiChannelAudioFilterBase(vidavad::UTF16String inID, vidavad::UTF16String inName);
    ~MultiChannelAudioFilterBase() override;
    /// Only while suspended.
    void SetParameterInfos(const std::vector<boost::intrusive_ptr<EffectParameter>>&);
    float GetDisplayValue(std::uint32_t inIndex) const;
    std::uint32_t GetChannelCount() const { return mChannels; }

    /// Forgets the past; the channel count, block size and rate stand.
    virtual void Reset() = 0;
    /// Inputs and outputs may be the same memory.
    virtual void ProcessChannels(const float* const* inChannels, float* const* outChannels, std::int32_t inCount) = 0;

private:
    const vidavad::UTF16String mID, mName;
    std::atomic<AudioParamInterface*> mParamInterface{nullptr};
    std::vector<boost::intrusive_ptr<EffectParameter>> mInfos;
    std::vector<std::atomic<float>> mValues;
    std::atomic<std::uint32_t> mChannels{2};
    std::vector<float> mSilence;  // read by channels without a source
    std::vector<float> mDiscard;  // written by channels without a target
};

// The first three are built in; the others are ids of effects that applications register.
inline constexpr const char16_t *kAmplifyID = u"Builtin.Amplify", *kParametricEQID = u"Builtin.ParametricEQ",
                                *kHardLimiterID = u"Builtin.HardLimiter",
                                *kHardLimiterIDLegacy = u"Builtin.HardLimiter.1",
                                *kPartnerAnalogDelayID = u"Partner.AnalogDelay",
                                *kPartnerChorusFlangerID = u"Partner.ChorusFlanger",
                                *kPartnerConvolutionReverbID = u"Partner.ConvolutionReverb",
                                *kPartnerDeEsserID = u"Partner.DeEsser", *kPartnerDeHummerID = u"Partner.DeHummer",
                                *kPartnerGuitarSuiteID = u"Partner.GuitarSuite",
                                *kPartnerMultiBandCompressorID = u"Partner.MultiBandCompressor",
                                *kPartnerPhaserID = u"Partner.Phaser",
                                *kPartnerSimpleMasteringID = u"Partner.SimpleMastering",
                                *kPartnerSingleBandCompressorID = u"Partner.SingleBandCompressor",
                                *kPartnerSurroundReverbID = u"Partner.SurroundReverb",
                                *kPartnerTubeModeledCompressorID = u"Partner.TubeModeledCompressor",
                                *kPartnerVocalEnhancerID = u"Partner.VocalEnhancer",
                                *kPartnerDistortionID = u"Partner.Distortion";

}  // namespace lumaudiofilters
