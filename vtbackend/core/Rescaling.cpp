/*
 * The three functions form a chain: the first returns early for equal rates, the second turns
 * rates into doubles, and the third multiplies by new over old. Going from 44100 to 48000, 441
 * becomes 480.5 and is cut to 480.
 */
#include "vtbackend/core/Rescaling.h"

#include <limits>

namespace vtb {

namespace {

/// Positions can be the largest value there is, for "no end"; that has to survive a greater rate.
std::int64_t Rescale(std::int64_t inValue, double inRatio) {
    using Limits = std::numeric_limits<std::int64_t>;
    const double rescaled = inRatio * static_cast<double>(inValue) + 0.5;
    // The largest integer rounds up to 2^63 as a double, so even equality is too large to cast.
    if (rescaled >= static_cast<double>(Limits::max())) return Limits::max();
    // Written as a negation so that NaN ends here too, instead of reaching the cast.
    if (!(rescaled > static_cast<double>(Limits::min()))) return Limits::min();
    return static_cast<std::int64_t>(rescaled);
}

}  // namespace

std::int64_t UpdateValueFromPossibleSampleRateChange(std::int64_t inValue, std::int64_t inOldRate,
                                                     std::int64_t inNewRate) {
    return inOldRate == inNewRate ? inValue : UpdateValueFromSampleRateChange(inValue, inOldRate, inNewRate);
}

std::int64_t UpdateValueFromSampleRateChange(std::int64_t inValue, std::int64_t inOldRate, std::int64_t inNewRate) {
    return UpdateValueFromStretchRatioChange(inValue, static_cast<double>(inOldRate), static_cast<double>(inNewRate));
}

std::int64_t UpdateValueFromStretchRatioChange(std::int64_t inValue, double inOldRatio, double inNewRatio) {
    return inOldRatio == 0.0 || inNewRatio == 0.0 ? inValue : Rescale(inValue, inNewRatio / inOldRatio);
}

}  // namespace vtb
