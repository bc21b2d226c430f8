#include "vtbackend/AudioFileSubSystem/TransferRate.h"

#include <algorithm>

namespace vtb::afs {

double TransferRate::Update(std::int64_t inTotalBytes, double inSeconds) {
    constexpr std::size_t kSamples = 10;
    constexpr double kLeastSpan = 1;
    mSamples.push_back({inTotalBytes, inSeconds});
    if (mSamples.size() > kSamples) mSamples.pop_front();
    if (mSamples.size() < kSamples) return 0;

    const auto newestOldEnough = std::find_if(mSamples.rbegin(), mSamples.rend(), [inSeconds](const Sample& s) {
        return inSeconds - s.seconds >= kLeastSpan;
    });
    const Sample& from = newestOldEnough == mSamples.rend() ? mSamples.front() : *newestOldEnough;
    const double span = inSeconds - from.seconds;
    return span > 0 ? static_cast<double>(inTotalBytes - from.bytes) / span : 0;
}

}  // namespace vtb::afs
