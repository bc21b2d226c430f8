#include "vtbackend/layers/dsp/DitherNoise.h"
#include "vtbackend/layers/dsp/Filtering.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace dsp {

namespace {

double ToGain(double inDecibels) {
    return std::pow(10.0, inDecibels / 20);
}

/// Uniform, 0 to 1.
double NextRandom(std::uint32_t& ioState) {
    ioState = ioState * 1664525u + 1013904223u;
    return (ioState >> 8) * 0x1p-24;
}

}  // namespace

void Dither::Initialize() {
    // Every dither has its own noise, so that channels treated one by one do not share theirs.
    static std::atomic<std::uint32_t> sSeed{1};
    mChannels.clear();
    for (int i = 0; i < mChannelCount; ++i) mChannels.push_back({.random = sSeed++ * 2654435761u});
    mIsLastFrame = false;
}

void Dither::Process(const float* const* inChannels, float* const* outChannels, std::int32_t inFrames) {
    for (std::size_t i = 0; i < mChannels.size(); ++i) {
        if (mBits > 24)
            std::copy_n(inChannels[i], inFrames, outChannels[i]);
        else
            ProcessChannel(mChannels[i], inChannels[i], outChannels[i], inFrames);
        if (mIsLastFrame) mChannels[i].error = mChannels[i].feedback = 0;
    }
    mIsLastFrame = false;
}

/// In decibels above noise that is not shaped.
double Dither::GetAllowedBoost(const float* inSamples, std::int32_t inFrames) const {
    if (mAdaptive != DitherAdaptive(1) && mAdaptive != DitherAdaptive(2)) return mBoost;
    double squares = 0;
    for (std::int32_t i = 0; i < inFrames; ++i) squares += double(inSamples[i]) * inSamples[i];
    const double level = 10 * std::log10(squares / inFrames + 1e-30) - 20 * std::log10(std::ldexp(1.0, 1 - mBits));
    const double allowed = std::clamp(level - mNoiseBelowSignal, 0.0, std::max(mMaxSafeLevel, 0.0));
    return std::isnan(allowed) ? 0 : std::min(allowed, mBoost);
}

/// The noise passes (1 - zero / z) / (1 - pole / z), whose gain is 1 at the crossover.
Dither::Shape Dither::GetShape(double inBoost) const {
    if (mShaping == DitherShaping(0) || mShaping == DitherShaping(-1)) return {0, 0};
    const double fraction = mCrossover / mSampleRate;
    const double centre = std::cos(2 * std::numbers::pi * (fraction > 0 && fraction < 0.5 ? fraction : 0.25));
    const double boost = ToGain(std::max(inBoost, 0.0)), cut = ToGain(-std::max(mCut, 0.0));
    const double depth = std::clamp(mStrength, 0.0, 1.0) *
                         std::min((1 + centre) * (boost - 1) / (boost + 1), (1 - centre) * (1 - cut) / (1 + cut));
    return {centre - depth, centre + depth};
}

void Dither::ProcessChannel(Channel& ioChannel, const float* inSamples, float* outSamples,
                            std::int32_t inFrames) const {
    const Shape shape = GetShape(GetAllowedBoost(inSamples, inFrames));
    if (shape.pole == shape.zero) {
        RoundWithNoise({mBits, mIsSymmetric, mPDF == DitherPDF(1)}, ioChannel.random, inSamples, outSamples, inFrames);
        ioChannel.random += static_cast<std::uint32_t>(inFrames);
        ioChannel.error = ioChannel.feedback = 0;
        return;
    }
    const double steps = std::ldexp(1.0, mBits - 1), rounding = mIsSymmetric ? 0.5 : 0;
    for (std::int32_t i = 0; i < inFrames; ++i) {
        // Far beyond full scale, and without a number, the error would never recover.
        const double sample = std::isnan(inSamples[i]) ? 0 : std::clamp<double>(inSamples[i], -2, 2) * steps;
        ioChannel.feedback = shape.pole * ioChannel.feedback + (shape.pole - shape.zero) * ioChannel.error;
        const double wanted = sample + ioChannel.feedback;
        const double other = mPDF == DitherPDF(1) ? NextRandom(ioChannel.random) : 0.5;
        const double rounded = std::floor(wanted + NextRandom(ioChannel.random) - other + rounding);
        ioChannel.error = rounded - wanted;
        outSamples[i] = static_cast<float>(std::clamp(rounded, -steps, steps - 1) / steps);
    }
}

}  // namespace dsp
