#include "vtbackend/layers/dsp/Continuation.h"
#include "vtbackend/layers/dsp/Filtering.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace dsp {

namespace {

constexpr std::size_t kSamplesBetweenLooks = 1024;  // at the cancel flag

bool IsSet(const std::atomic<bool>* inFlag) {
    return inFlag && *inFlag;
}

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

bool CFillIn::FillInNow(std::int64_t inGapStart, std::int64_t inGapEnd, float* ioSamples, volatile float& outProgress,
                        float inProgressBase, float inProgressSpan, const std::atomic<bool>* inCancel) {
    const std::int64_t length = inGapEnd - inGapStart;
    if (length < 1 || length > GetMaximumLength() || mBefore + mBehind < 1) return false;

    struct Extension {
        std::vector<double> tones, noise;
        double loudest;
    };
    const auto extend = [&](const std::vector<double>& inPast, float inDonePart) {
        constexpr std::size_t kSamplesPerStage = 4;
        Continuation continuation(inPast.size(), inPast.size() / kSamplesPerStage);
        continuation.Listen(inPast, inCancel);
        Continuation noise = continuation;
        noise.BeginNoise(inDonePart < 1 ? 1 : 2);
        const auto count = static_cast<std::size_t>(length);
        Extension extension{std::vector<double>(count), std::vector<double>(count), continuation.GetLoudest()};
        for (std::size_t i = 0; i < count; ++i) {
            if (i % kSamplesBetweenLooks == 0 && IsSet(inCancel)) break;
            extension.tones[i] = continuation.GetNext();
            extension.noise[i] = noise.GetNextOfNoise();
        }
        outProgress = inProgressBase + inProgressSpan * inDonePart;
        return extension;
    };
    // Both sides as runs that lead towards the gap.
    const Extension fromLeft = extend(CopyContext(ioSamples + inGapStart - mBefore, 1, mBefore), 0.5f);
    const Extension fromRight = extend(CopyContext(ioSamples + inGapEnd + mBehind - 1, -1, mBehind), 1.0f);
    if (IsSet(inCancel)) return false;

    const double loudest = std::max(fromLeft.loudest, fromRight.loudest);
    for (std::int64_t i = 0; i < length; ++i) {
        const double position = (static_cast<double>(i) + 1.0) / (static_cast<double>(length) + 1.0);
        const double fade = 0.5 - 0.5 * std::cos(std::numbers::pi * position);
        // The side that more was heard of knows better how the sound goes on.
        const double behind = fade * static_cast<double>(mBehind);
        const double right = behind / ((1.0 - fade) * static_cast<double>(mBefore) + behind), left = 1.0 - right;
        const auto fromStart = static_cast<std::size_t>(i), fromEnd = static_cast<std::size_t>(length - 1 - i);
        const double tones = left * fromLeft.tones[fromStart] + right * fromRight.tones[fromEnd];
        // Both noises know nothing of each other, so it is their powers that add up.
        const double noise =
            (left * fromLeft.noise[fromStart] + right * fromRight.noise[fromEnd]) / std::hypot(left, right);
        ioSamples[inGapStart + i] = static_cast<float>(std::clamp(tones + noise, -loudest, loudest));
    }
    return true;
}

}  // namespace dsp
