/*
 * Listen turns the past into a chain of stages, each with a factor and the filter's state at the
 * last sample heard. Step then runs the chain the other way, from a surprise to a sample. Listen
 * must come first, with no more samples than the constructor made room for.
 */
#include "vtbackend/layers/dsp/Continuation.h"

#include <algorithm>
#include <cmath>

namespace dsp {

Continuation::Continuation(std::size_t inLongestPast, std::size_t inHighestOrder)
    : mHighestOrder(inHighestOrder), mForward(inLongestPast), mBackward(inLongestPast) {
    mStages.reserve(inHighestOrder);
}

void Continuation::Listen(std::span<const double> inPast, const std::atomic<bool>* inCancel) {
    const std::size_t size = inPast.size();
    std::copy(inPast.begin(), inPast.end(), mForward.begin());
    std::copy(inPast.begin(), inPast.end(), mBackward.begin());
    mStages.clear();
    mLoudest = 0.0;
    for (const double sample : inPast) mLoudest = std::max(mLoudest, std::abs(sample));
    std::size_t order = 1;
    for (; order <= mHighestOrder && order < size && !(inCancel && *inCancel); ++order) {
        double product = 0.0, energy = 0.0;
        for (std::size_t i = order; i < size; ++i) {
            product += mForward[i] * mBackward[i - 1];
            energy += mForward[i] * mForward[i] + mBackward[i - 1] * mBackward[i - 1];
        }
        // Silence, or a past already predicted exactly, ends the search here before a division by
        // zero.
        if (!(energy > 0.0)) break;
        // Twice a product never exceeds the sum of the squares, so the clamp only catches
        // rounding.
        const double factor = std::clamp(2.0 * product / energy, -1.0, 1.0);
        // Has to be read before the loop below overwrites it.
        mStages.push_back({factor, mBackward[size - 1]});
        // Runs downwards because each step needs the old mBackward[i - 1].
        for (std::size_t i = size - 1; i >= order; --i) {
            const double error = mForward[i];
            mForward[i] = error - factor * mBackward[i - 1];
            mBackward[i] = mBackward[i - 1] - factor * error;
        }
    }
    double energy = 0.0;
    for (std::size_t i = order; i < size; ++i) energy += mForward[i] * mForward[i];
    mSurprise = std::sqrt(energy / static_cast<double>(std::max<std::size_t>(size, order + 1) - order));
}

void Continuation::BeginNoise(unsigned inSeed) {
    for (Stage& stage : mStages) stage.before = 0;
    mRandom.seed(inSeed);
}

double Continuation::GetNextOfNoise() {
    constexpr double kWidth = 3.4641016151;  // of even noise whose level is 1
    constexpr double kSpan = std::minstd_rand::max();
    return Step(mSurprise * kWidth * (mRandom() / kSpan - 0.5));
}

double Continuation::Step(double inSurprise) {
    double sample = inSurprise;
    // From the highest stage down, so that a stage's state is used before its lower neighbour
    // replaces it. With one stage of factor 0.9 and state 0.5, GetNext gives 0.45, then 0.405.
    for (std::size_t i = mStages.size(); i-- > 0;) {
        sample += mStages[i].factor * mStages[i].before;
        if (i + 1 < mStages.size()) mStages[i + 1].before = mStages[i].before - mStages[i].factor * sample;
    }
    if (!mStages.empty()) mStages.front().before = sample;
    return std::clamp(sample, -mLoudest, mLoudest);
}

}  // namespace dsp
