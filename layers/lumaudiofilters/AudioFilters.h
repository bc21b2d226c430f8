/// The built-in effects: their ids and their common base.
#pragma once

#include "lumaudiofilterhost/AudioFilter.h"

namespace lumaudiofilters {

class AudioParamInterface {  // one slot, no virtual destructor
public:
    virtual bool GetKeyFrameParameter(unsigned inIndex, float& outValue) = 0;  // true: a value was given
protected:
    ~AudioParamInterface() = default;
};
class MultiChannelAudioFilterBase : public lumaudiofilterhost::AudioFilter {  // base of the built-in effects
public:
    void SetAudioParamInterface(AudioParamInterface*);  // null clears
};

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
