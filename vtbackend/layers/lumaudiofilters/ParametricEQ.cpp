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
    const bool changedSound = band.changesSound;
    const bool hasGain = type == kBell || type == kLowShelf || type == kHighShelf;
    band.changesSound = GetDisplayValue(GetIndex(inBand, kOn)) > 0.5f &&
                        (!hasGain || std::fabs(GetDisplayValue(GetIndex(inBand, kGain))) > kAudibleGain);
    if (band.changesSound)
        band.section = DesignSection(inBand);
    else if (changedSound)  // it must not go on with old sound when it is switched on again
        for (auto& states : mStates) states[inBand] = {};
}

bool ParametricEQ::ForgetPast() {
    std::fill(mStates.begin(), mStates.end(), std::array<State, kBandCount>());
    return true;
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
    const std::size_t channelCount = mStates.size();
    for (std::size_t c = 0; c < channelCount; ++c)
        if (inChannels[c] != outChannels[c]) std::copy_n(inChannels[c], inCount, outChannels[c]);
    for (std::uint32_t band = 0; band < kBandCount; ++band) {
        UpdateBand(band);
        if (!mBands[band].changesSound) continue;
        std::size_t done = 0;
        for (; done + 4 <= channelCount; done += 4) FilterChannels<4>(band, done, outChannels, inCount);
        for (; done + 2 <= channelCount; done += 2) FilterChannels<2>(band, done, outChannels, inCount);
        if (done < channelCount) FilterChannels<1>(band, done, outChannels, inCount);
    }
}

// Each sample of a channel waits for the one before, so several channels at once take hardly longer than one.
template <std::size_t kLanes>
void ParametricEQ::FilterChannels(std::uint32_t inBand, std::size_t inFirstChannel, float* const* ioChannels,
                                  std::int32_t inCount) {
    const Section s = mBands[inBand].section;
    std::array<State, kLanes> states;
    std::array<float*, kLanes> channels;
    for (std::size_t lane = 0; lane < kLanes; ++lane) {
        states[lane] = mStates[inFirstChannel + lane][inBand];
        channels[lane] = ioChannels[inFirstChannel + lane];
    }
    for (std::int32_t i = 0; i < inCount; ++i)
#pragma GCC unroll 4
        for (std::size_t lane = 0; lane < kLanes; ++lane) {
            State& state = states[lane];
            const double x = channels[lane][i];
            const double y = s.b0 * x + state.z1;
            state.z1 = s.b1 * x - s.a1 * y + state.z2;
            state.z2 = s.b2 * x - s.a2 * y;
            channels[lane][i] = static_cast<float>(y);
        }
    for (std::size_t lane = 0; lane < kLanes; ++lane) {
        const double ringing = std::fabs(states[lane].z1) + std::fabs(states[lane].z2);
        const bool isOver = ringing < kSilence || !std::isfinite(ringing);  // a damaged sample would ring for ever
        mStates[inFirstChannel + lane][inBand] = isOver ? State() : states[lane];
    }
}

}  // namespace lumaudiofilters
