#include "vtbackend/AudioSourceSequence/ScanProgress.h"

#include "vtbackend/layers/vidavad/System.h"

namespace vtb {

using vidavad::utility::HighPrecisionTime;

void ScanProgress::Begin() {
    mStartTime = HighPrecisionTime::GetCurrentTime();
    mPercent = 0.0f;
}

void ScanProgress::Set(std::int64_t inDone, std::int64_t inTotal) {
    mPercent = static_cast<float>(static_cast<double>(inDone) * 100.0 / static_cast<double>(inTotal));
}

double ScanProgress::GetSecondsLeft() const {
    const std::uint64_t start = mStartTime;
    const double percent = mPercent;
    if (start == 0 || !(percent > 0.0)) return -1.0;
    if (percent >= 100.0) return 0.0;
    const double elapsed = HighPrecisionTime::ConvertTimeStampToSeconds(HighPrecisionTime::GetCurrentTime() - start);
    return (elapsed + 1.0) * ((100.0 - percent) / percent);
}

}  // namespace vtb
