#include "vtbackend/layers/dsp/Filtering.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace dsp {

namespace {

constexpr std::int64_t kMaximumLength = 32768;
constexpr std::size_t kSamplesBetweenLooks = 1024;  // at the cancel flag

bool IsSet(const std::atomic<bool>* inFlag) {
    return inFlag && *inFlag;
}

/// Continues a stretch of audio as the sum of the tones and decays that it consists of.
class Predictor {
public:
    /// Burg's method: unlike others it never gives a filter that grows by itself.
    Predictor(const std::vector<double>& inPast, std::size_t inOrder, const std::atomic<bool>* inCancel) {
        std::vector<double> forward = inPast, backward = inPast, previous;
        for (std::size_t order = 1; order <= inOrder && !IsSet(inCancel); ++order) {
            double product = 0.0, energy = 0.0;
            for (std::size_t i = order; i < inPast.size(); ++i) {
                product += forward[i] * backward[i - 1];
                energy += forward[i] * forward[i] + backward[i - 1] * backward[i - 1];
            }
            if (energy <= 0.0) break;
            const double reflection = 2.0 * product / energy;
            for (std::size_t i = inPast.size() - 1; i >= order; --i) {
                const double error = forward[i];
                forward[i] = error - reflection * backward[i - 1];
                backward[i] = backward[i - 1] - reflection * error;
            }
            previous = mWeights;
            mWeights.push_back(reflection);
            for (std::size_t i = 0; i + 1 < order; ++i) mWeights[i] -= reflection * previous[order - 2 - i];
        }
    }

    /// The next samples. Fewer when it is cancelled.
    std::vector<double> Continue(const std::vector<double>& inPast, std::size_t inCount,
                                 const std::atomic<bool>* inCancel) const {
        std::vector<double> samples = inPast;
        samples.reserve(inPast.size() + inCount);
        for (std::size_t i = 0; i < inCount; ++i) {
            if (i % kSamplesBetweenLooks == 0 && IsSet(inCancel)) break;
            double next = 0.0;
            for (std::size_t k = 0; k < mWeights.size(); ++k) next += mWeights[k] * samples[samples.size() - 1 - k];
            samples.push_back(next);
        }
        samples.erase(samples.begin(), samples.begin() + static_cast<std::ptrdiff_t>(inPast.size()));
        return samples;
    }

private:
    std::vector<double> mWeights;  // of the last sample, the one before, and so on
};

/// The samples from a position on, in one direction or the other. What is not a number counts as silence.
std::vector<double> CopyContext(const float* inFirst, std::ptrdiff_t inStep, std::int64_t inCount) {
    std::vector<double> context(static_cast<std::size_t>(inCount));
    for (double& sample : context) {
        sample = std::isfinite(*inFirst) ? *inFirst : 0.0;
        inFirst += inStep;
    }
    return context;
}

}  // namespace

std::int64_t CFillIn::GetMaximumLength() {
    return kMaximumLength;
}

void CFillIn::Init(std::uint32_t inFFTSize, std::uint32_t inHalf) {
    mOrder = std::max(inFFTSize / 4, 1u);
    mContext = inFFTSize + inHalf;
}

bool CFillIn::FillInNow(std::int64_t inGapStart, std::int64_t inGapEnd, float* ioSamples, volatile float& outProgress,
                        float inProgressBase, float inProgressSpan, const std::atomic<bool>* inCancel) {
    const std::int64_t length = inGapEnd - inGapStart;
    const std::int64_t before = std::min<std::int64_t>(mContext, inGapStart);
    if (length < 1 || length > kMaximumLength || before < 1) return false;

    // Both sides as runs that lead towards the gap.
    const auto count = static_cast<std::size_t>(length);
    const std::vector<double> left = CopyContext(ioSamples + inGapStart - before, 1, before);
    const std::vector<double> right = CopyContext(ioSamples + inGapEnd + mContext - 1, -1, mContext);
    const auto extend = [&](const std::vector<double>& inPast, float inDonePart) {
        const std::size_t order = std::min<std::size_t>(mOrder, inPast.size() / 2);
        auto samples = Predictor(inPast, order, inCancel).Continue(inPast, count, inCancel);
        outProgress = inProgressBase + inProgressSpan * inDonePart;
        return samples;
    };
    const std::vector<double> fromLeft = extend(left, 0.5f), fromRight = extend(right, 1.0f);
    if (fromLeft.size() < count || fromRight.size() < count || IsSet(inCancel)) return false;

    for (std::size_t i = 0; i < count; ++i) {
        const double position = (static_cast<double>(i) + 1.0) / (static_cast<double>(count) + 1.0);
        const double weight = 0.5 - 0.5 * std::cos(std::numbers::pi * position);
        ioSamples[inGapStart + static_cast<std::int64_t>(i)] =
            static_cast<float>((1.0 - weight) * fromLeft[i] + weight * fromRight[count - 1 - i]);
    }
    return true;
}

}  // namespace dsp
