/*
 * Applies a gain to each channel, ramped over a block from the gain that the last block reached to
 * the one the parameters ask for now. The base keeps the normalized parameter values; they are
 * read anew for each block, so a change is heard from the next block on. The number of parameters
 * follows the channel count, so a new bus configuration may describe them again. Resume in the
 * base calls Reset, which gives mGains its size before any block comes.
 */
#include "vtbackend/layers/lumaudiofilters/Amplify.h"

#include "vtbackend/layers/dsp/Decibels.h"
#include "vtbackend/layers/dsp/Samples.h"
#include "vtbackend/layers/lumaudiofilters/EffectParameter.h"
#include "vtbackend/layers/vidavad/Config.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace lumaudiofilters {

namespace {
constexpr float kMinimum = -96.0f, kMaximum = 48.0f;  // dB
constexpr float kUnityTolerance = 0.001f;             // dB; 0 dB has no exact normalized value
}  // namespace

Amplify::Amplify()
    : MultiChannelAudioFilterBase(kAmplifyID, vidavad::ZString("$$$/lumaudiofilters/Amplify/Name=Amplify")) {
    DescribeParameters();
}

bool Amplify::SetBusConfiguration(const BusList& inInputs, const BusList& inOutputs) {
    if (!MultiChannelAudioFilterBase::SetBusConfiguration(inInputs, inOutputs)) return false;
    // The infos still fit when the channel count is the same, and listeners are not told of a
    // change.
    if (GetParameterCount() == kFirstGain + GetChannelCount()) return true;
    DescribeParameters();
    SendParameterPropertiesChanged();
    return true;
}

void Amplify::DescribeParameters() {
    std::vector<boost::intrusive_ptr<EffectParameter>> infos;
    for (std::uint32_t i = 0; i < kFirstGain + GetChannelCount(); ++i) {
        // Indices 0 and 1 get the numbers 1 and 2; index 2, the gain of channel 0, starts again at
        // 1.
        const auto number = vidavad::utility::NumberToString(i < kFirstGain ? i + 1 : i - kFirstGain + 1);
        const auto name = vidavad::ZString("$$$/lumaudiofilters/Amplify/Gain=Gain @0", number);
        infos.emplace_back(new EffectParameter(name, u"dB", kMinimum, kMaximum, 0.0f));
        // The first two numbers belong to no channel; settings and hosts count on the gains behind them.
        if (i < kFirstGain) {
            infos.back()->SetHidden();
            infos.back()->SetNotAutomatable();
        }
    }
    SetParameterInfos(infos);
}

float Amplify::GetGain(std::uint32_t inChannel) const {
    const float decibels = GetDisplayValue(kFirstGain + inChannel);
    // 0 dB lies at 96/144 of the range, two thirds, which a float cannot hold. Taking values near
    // it as exactly 1 lets samples pass unchanged.
    return std::fabs(decibels) < kUnityTolerance ? 1.0f : dsp::DecibelsToGain(decibels);
}

void Amplify::Reset() {
    mGains.resize(GetChannelCount());
    ForgetPast();
}

bool Amplify::ForgetPast() {
    // Jumps to the wanted gains, so that the next block starts there without a ramp.
    for (std::uint32_t c = 0; c < mGains.size(); ++c) mGains[c] = GetGain(c);
    return true;
}

void Amplify::ProcessChannels(const float* const* inChannels, float* const* outChannels, std::int32_t inCount) {
    for (std::uint32_t c = 0; c < mGains.size(); ++c) {
        float* out = outChannels[c];
        // Takes the old gain as the start of the ramp and stores the new one as its end.
        const float start = std::exchange(mGains[c], GetGain(c));
        if (inChannels[c] != out) std::copy_n(inChannels[c], inCount, out);
        dsp::ApplyGainWithRamping(&out, 1, inCount, start, mGains[c]);
    }
}

}  // namespace lumaudiofilters
