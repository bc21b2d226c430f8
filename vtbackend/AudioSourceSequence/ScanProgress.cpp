/*
 * Holds percent and start time in atomics, so that readers need no lock while a scan writes; the
 * time left is estimated from the two.
 */
#include "vtbackend/AudioSourceSequence/ScanProgress.h"

#include "vtbackend/core/TimeLeft.h"
#include "vtbackend/layers/vidavad/System.h"

namespace vtb {

void ScanProgress::Begin() {
    mStartTime = vidavad::utility::HighPrecisionTime::GetCurrentTime();
    mPercent = 0.0f;
}

void ScanProgress::Set(std::int64_t inDone, std::int64_t inTotal) {
    // 1 of 4 gives 25. The total must not be 0.
    mPercent = static_cast<float>(static_cast<double>(inDone) * 100.0 / static_cast<double>(inTotal));
}

double ScanProgress::GetSecondsLeft() const {
    return EstimateSecondsLeft(mStartTime, mPercent);
}

}  // namespace vtb
