#include "vtbackend/layers/lumaudiofilters/ParametricEQ.h"

#include "vtbackend/layers/lumaudiofilters/EffectParameter.h"
#include "vtbackend/layers/vidavad/Config.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>

namespace lumaudiofilters {

using vidavad::ZString;

namespace {

constexpr float kMaximumGain = 24.0f;       // dB, either way
constexpr float kAudibleGain = 0.001f;      // dB; a band below it is left out, so that a flat equalizer changes nothing
constexpr double kHighestFrequency = 0.49;  // of the sample rate
constexpr double kSilence = 1e-30;          // what rings on below it is dropped before it gets slow to compute with

struct BandDefault {
    ParametricEQ::BandType type;
    float frequency;
};
constexpr BandDefault kDefaults[ParametricEQ::kBandCount] = {{ParametricEQ::kLowShelf, 80.0f},
                                                             {ParametricEQ::kBell, 250.0f},
                                                             {ParametricEQ::kBell, 1000.0f},
                                                             {ParametricEQ::kBell, 4000.0f},
                                                             {ParametricEQ::kHighShelf, 12000.0f}};

}  // namespace

ParametricEQ::ParametricEQ()
    : MultiChannelAudioFilterBase(kParametricEQID,
                                  ZString("$$$/lumaudiofilters/ParametricEQ/Name=Parametric Equalizer")) {
    const std::vector<vidavad::UTF16String> switchTexts = {ZString("$$$/lumaudiofilters/Off=Off"),
                                                           ZString("$$$/lumaudiofilters/On=On")};
    const std::vector<vidavad::UTF16String> typeTexts = {
        ZString("$$$/lumaudiofilters/ParametricEQ/Bell=Bell"),
        ZString("$$$/lumaudiofilters/ParametricEQ/LowShelf=Low Shelf"),
        ZString("$$$/lumaudiofilters/ParametricEQ/HighShelf=High Shelf"),
        ZString("$$$/lumaudiofilters/ParametricEQ/LowPass=Low Pass"),
        ZString("$$$/lumaudiofilters/ParametricEQ/HighPass=High Pass"),
        ZString("$$$/lumaudiofilters/ParametricEQ/Notch=Notch")};
    std::vector<boost::intrusive_ptr<EffectParameter>> infos;
    for (std::uint32_t band = 0; band < kBandCount; ++band) {
        const auto number = vidavad::utility::NumberToString(band + 1);
        const BandDefault& values = kDefaults[band];
        infos.emplace_back(
            new EffectParameter(ZString("$$$/lumaudiofilters/ParametricEQ/Band=Band @0", number), switchTexts, 1));
        infos.emplace_back(new EffectParameter(ZString("$$$/lumaudiofilters/ParametricEQ/Type=Type @0", number),
                                               typeTexts, values.type));
        infos.emplace_back(
            new EffectParameter(ZString("$$$/lumaudiofilters/ParametricEQ/Frequency=Frequency @0", number), u"Hz",
                                20.0f, 20000.0f, values.frequency, EffectParameter::kLogarithmic, 0));
        infos.emplace_back(new EffectParameter(ZString("$$$/lumaudiofilters/ParametricEQ/Gain=Gain @0", number), u"dB",
                                               -kMaximumGain, kMaximumGain, 0.0f));
        infos.emplace_back(new EffectParameter(ZString("$$$/lumaudiofilters/ParametricEQ/Width=Q @0", number), u"",
                                               0.1f, 10.0f, 1.0f, EffectParameter::kLogarithmic));
    }
    SetParameterInfos(infos);
}

void ParametricEQ::Reset() {
    mStates.assign(GetChannelCount(), {});
    for (std::uint32_t band = 0; band < kBandCount; ++band) {
        mBands[band].values[kOn] = std::numeric_limits<float>::quiet_NaN();  // differs from any value: computed anew
        UpdateBand(band);
    }
}

void ParametricEQ::UpdateBand(std::uint32_t inBand) {
    Band& band = mBands[inBand];
    std::array<float, kParametersPerBand> values;
    for (std::uint32_t i = 0; i < kParametersPerBand; ++i) values[i] = GetParameter(inBand * kParametersPerBand + i);
    if (values == band.values) return;
    band.values = values;

    const auto type = static_cast<BandType>(GetDisplayValue(GetIndex(inBand, kType)));
    const bool hasGain = type == kBell || type == kLowShelf || type == kHighShelf;
    band.changesSound = GetDisplayValue(GetIndex(inBand, kOn)) > 0.5f &&
                        (!hasGain || std::fabs(GetDisplayValue(GetIndex(inBand, kGain))) > kAudibleGain);
    if (band.changesSound) band.section = DesignSection(inBand);
}

// The usual bilinear designs of analogue second-order prototypes.
ParametricEQ::Section ParametricEQ::DesignSection(std::uint32_t inBand) const {
    const double frequency =
        std::min<double>(GetDisplayValue(GetIndex(inBand, kFrequency)) / GetSampleRate(), kHighestFrequency);
    const double w = 2.0 * std::numbers::pi * frequency;
    const double cosW = std::cos(w);
    const double alpha = std::sin(w) / (2.0 * GetDisplayValue(GetIndex(inBand, kWidth)));
    const double a = std::pow(10.0, GetDisplayValue(GetIndex(inBand, kGain)) / 40.0);
    const double slope = 2.0 * std::sqrt(a) * alpha;

    double b0 = 1.0, b1 = -2.0 * cosW, b2 = 1.0, a0 = 1.0 + alpha, a1 = -2.0 * cosW, a2 = 1.0 - alpha;
    const auto type = static_cast<BandType>(GetDisplayValue(GetIndex(inBand, kType)));
    const double direction = type == kLowShelf ? 1.0 : -1.0;
    switch (type) {
        case kBell:
            b0 = 1.0 + alpha * a;
            b2 = 1.0 - alpha * a;
            a0 = 1.0 + alpha / a;
            a2 = 1.0 - alpha / a;
            break;
        case kLowShelf:
        case kHighShelf:
            b0 = a * (a + 1.0 - direction * (a - 1.0) * cosW + slope);
            b1 = direction * 2.0 * a * (a - 1.0 - direction * (a + 1.0) * cosW);
            b2 = a * (a + 1.0 - direction * (a - 1.0) * cosW - slope);
            a0 = a + 1.0 + direction * (a - 1.0) * cosW + slope;
            a1 = direction * -2.0 * (a - 1.0 + direction * (a + 1.0) * cosW);
            a2 = a + 1.0 + direction * (a - 1.0) * cosW - slope;
            break;
        case kLowPass:
            b0 = b2 = (1.0 - cosW) / 2.0;
            b1 = 1.0 - cosW;
            break;
        case kHighPass:
            b0 = b2 = (1.0 + cosW) / 2.0;
            b1 = -(1.0 + cosW);
            break;
        case kNotch:
            break;
    }
    return {b0 / a0, b1 / a0, b2 / a0, a1 / a0, a2 / a0};
}

void ParametricEQ::ProcessChannels(const float* const* inChannels, float* const* outChannels, std::int32_t inCount) {
    for (std::uint32_t band = 0; band < kBandCount; ++band) UpdateBand(band);
    for (std::size_t c = 0; c < mStates.size(); ++c) {
        float* out = outChannels[c];
        if (inChannels[c] != out) std::copy_n(inChannels[c], inCount, out);
        for (std::uint32_t band = 0; band < kBandCount; ++band) {
            if (!mBands[band].changesSound) continue;
            const Section s = mBands[band].section;
            State state = mStates[c][band];
            for (std::int32_t i = 0; i < inCount; ++i) {
                const double x = out[i];
                const double y = s.b0 * x + state.z1;
                state.z1 = s.b1 * x - s.a1 * y + state.z2;
                state.z2 = s.b2 * x - s.a2 * y;
                out[i] = static_cast<float>(y);
            }
            const double ringing = std::fabs(state.z1) + std::fabs(state.z2);
            if (ringing < kSilence || !std::isfinite(ringing)) state = {};  // a damaged sample would ring for ever
            mStates[c][band] = state;
        }
    }
}

}  // namespace lumaudiofilters
