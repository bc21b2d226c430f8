#include "vtbackend/layers/dsp/Decibels.h"
#include "vtbackend/layers/dsp/DitherNoise.h"
#include "vtbackend/layers/dsp/Filtering.h"
#include "vtbackend/layers/dsp/LinearPrediction.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <numbers>
#include <numeric>

namespace dsp {

namespace {

/// The level of a tone that is just heard, in decibels. Below where the ear is sharpest nothing is louder: there it
/// would only add to rumble. Nor far above hearing.
double GetThreshold(double inFrequency) {
    constexpr double kSharpest = 3300, kHighest = 30;
    const double frequency = std::max(inFrequency, kSharpest) / 1000;
    return std::min(1e-3 * std::pow(frequency, 4) - 6.5 * std::exp(-0.6 * std::pow(frequency - kSharpest / 1000, 2)),
                    kHighest);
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

/// Returns how many samples come before the noise that follows from the start.
std::int32_t Dither::HearStart(Channel& ioChannel, const float* inSamples, std::int32_t inFrames) {
    constexpr std::int32_t kStart = 256;
    for (std::int32_t i = 0; i < inFrames && ioChannel.heard < kStart; ++i) {
        if (ioChannel.heard == 0 && inSamples[i] == 0) continue;
        ioChannel.start = (ioChannel.start ^ std::bit_cast<std::uint32_t>(inSamples[i])) * 16777619u;
        if (++ioChannel.heard == kStart) return i;
    }
    return inFrames;
}

void Dither::Process(const float* const* inChannels, float* const* outChannels, std::int32_t inFrames) {
    for (std::size_t i = 0; i < mChannels.size(); ++i) {
        Channel& channel = mChannels[i];
        if (mBits > 24) {
            std::copy_n(inChannels[i], inFrames, outChannels[i]);
            continue;
        }
        const std::int32_t first = HearStart(channel, inChannels[i], inFrames);
        ProcessChannel(channel, inChannels[i], outChannels[i], first);
        if (first < inFrames) {
            channel.random += channel.start;
            ProcessChannel(channel, inChannels[i] + first, outChannels[i] + first, inFrames - first);
        }
        if (mIsLastFrame) channel.Forget();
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

Dither::Shape Dither::GetShape(double inBoost) const {
    if (mShaping == DitherShaping(0) || mShaping == DitherShaping(-1)) return {};
    const double strength = std::clamp(mStrength, 0.0, 1.0);
    const double boost = std::max(inBoost, 0.0), cut = std::max(mCut, 0.0);
    return mCrossover > 0 ? GetShelf(strength, boost, cut) : GetShapeForEar(strength, boost, cut);
}

/// The noise passes (1 - zero / z) / (1 - pole / z), whose gain is 1 at the crossover.
Dither::Shape Dither::GetShelf(double inStrength, double inBoost, double inCut) const {
    const double fraction = mCrossover / mSampleRate;
    const double centre = std::cos(2 * std::numbers::pi * (fraction < 0.5 ? fraction : 0.25));
    const double boost = DecibelsToGain(inBoost), cut = DecibelsToGain(-inCut);
    const double depth =
        inStrength * std::min((1 + centre) * (boost - 1) / (boost + 1), (1 - centre) * (1 - cut) / (1 + cut));
    return {.pole = centre + depth, .weights = {2 * depth}};
}

/// The noise follows the threshold of hearing. In decibels, what is taken away at some frequencies comes back at
/// others, so the curve is laid around 0. The filter is the one that would make the noise white again: linear
/// prediction finds it from the inverse of the curve.
Dither::Shape Dither::GetShapeForEar(double inStrength, double inBoost, double inCut) const {
    constexpr std::size_t kPoints = 128;
    std::array<double, kPoints> curve;
    for (std::size_t i = 0; i < kPoints; ++i)
        curve[i] = GetThreshold((static_cast<double>(i) + 0.5) / kPoints * mSampleRate / 2);
    const double mean = std::accumulate(curve.begin(), curve.end(), 0.0) / kPoints;
    const auto [lowest, highest] = std::minmax_element(curve.begin(), curve.end());
    if (*highest <= mean || inStrength <= 0) return {};
    const double scale = std::min({inStrength, inBoost / (*highest - mean), inCut / (mean - *lowest)});
    if (scale <= 0) return {};

    std::array<double, kOrder + 1> correlation{};
    for (std::size_t i = 0; i < kPoints; ++i) {
        const double power = DecibelsToGain(2 * scale * (mean - curve[i]));
        const double step = std::numbers::pi * (static_cast<double>(i) + 0.5) / kPoints;
        for (std::size_t lag = 0; lag <= kOrder; ++lag)
            correlation[lag] += power * std::cos(step * static_cast<double>(lag));
    }
    const auto filter = FindWhiteningFilter(correlation);
    Shape shape;
    std::copy(filter.begin() + 1, filter.end(), shape.weights.begin());
    return shape;
}

void Dither::ProcessChannel(Channel& ioChannel, const float* inSamples, float* outSamples,
                            std::int32_t inFrames) const {
    const Shape shape = GetShape(GetAllowedBoost(inSamples, inFrames));
    if (shape == Shape{}) {
        RoundWithNoise({mBits, mIsSymmetric, mPDF == DitherPDF(1)}, ioChannel.random, inSamples, outSamples, inFrames);
        ioChannel.random += static_cast<std::uint32_t>(inFrames);
        ioChannel.Forget();
        return;
    }
    const double steps = std::ldexp(1.0, mBits - 1), rounding = mIsSymmetric ? 0.5 : 0;
    for (std::int32_t i = 0; i < inFrames; ++i) {
        // Far beyond full scale, and without a number, the error would never recover.
        const double sample = std::isnan(inSamples[i]) ? 0 : std::clamp<double>(inSamples[i], -2, 2) * steps;
        ioChannel.feedback = std::inner_product(shape.weights.begin(), shape.weights.end(), ioChannel.errors.begin(),
                                                shape.pole * ioChannel.feedback);
        const double wanted = sample + ioChannel.feedback;
        const double other = mPDF == DitherPDF(1) ? NextRandom(ioChannel.random) : 0.5;
        const double rounded = std::floor(wanted + NextRandom(ioChannel.random) - other + rounding);
        std::shift_right(ioChannel.errors.begin(), ioChannel.errors.end(), 1);
        ioChannel.errors.front() = rounded - wanted;
        outSamples[i] = static_cast<float>(std::clamp(rounded, -steps, steps - 1) / steps);
    }
}

}  // namespace dsp
