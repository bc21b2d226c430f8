/*
 * Extrapolates linearly from the time already spent.
 */
#include "vtbackend/core/TimeLeft.h"

#include "vtbackend/layers/vidavad/System.h"

namespace vtb {

using vidavad::utility::HighPrecisionTime;

double EstimateSecondsLeft(std::uint64_t inStartTime, double inPercent) {
    if (inStartTime == 0 || !(inPercent > 0.0)) return -1.0;
    if (inPercent >= 100.0) return 0.0;
    const double elapsed =
        HighPrecisionTime::ConvertTimeStampToSeconds(HighPrecisionTime::GetCurrentTime() - inStartTime);
    // The added second keeps the estimate above zero right after the start: 9 s at 25 % give 10 *
    // 75 / 25 = 30.
    return (elapsed + 1.0) * (100.0 - inPercent) / inPercent;
}

}  // namespace vtb
