/// Positions and lengths carried over to another sample rate or stretch ratio. A rate or ratio of 0 changes nothing.
#pragma once

#include <cstdint>

namespace vtb {

// ratio x value + 0.5, cut toward zero.
std::int64_t UpdateValueFromPossibleSampleRateChange(std::int64_t inValue, std::int64_t inOldRate,
                                                     std::int64_t inNewRate);  // equal rates change nothing
std::int64_t UpdateValueFromSampleRateChange(std::int64_t inValue, std::int64_t inOldRate, std::int64_t inNewRate);
std::int64_t UpdateValueFromStretchRatioChange(std::int64_t inValue, double inOldRatio, double inNewRatio);

}  // namespace vtb
