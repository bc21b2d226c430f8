/*
 * Joins ranges to the smallest one that covers both, leaving out empty ones, whose bounds would
 * otherwise widen the result.
 */
#include "vtbackend/AudioSourceSequence/RunningTake.h"

#include <algorithm>

namespace vtb {

vidavad::value_range<std::int64_t> RunningTake::GetPlace() const {
    if (passes.start == passes.end) return {start, end};
    return {std::min(start, passes.start), std::max(end, passes.end)};
}

void TakeGrowth::Join(const TakeGrowth& inOther) {
    if (inOther.IsEmpty()) return;
    // The minima and maxima below then change nothing.
    if (IsEmpty()) *this = inOther;
    added = {std::min(added.start, inOther.added.start), std::max(added.end, inOther.added.end)};
    take = {std::min(take.start, inOther.take.start), std::max(take.end, inOther.take.end)};
}

}  // namespace vtb
