#include "vtbackend/AudioSourceSequence/RunningTake.h"

#include <algorithm>

namespace vtb {

vidavad::value_range<std::int64_t> RunningTake::GetPlace() const {
    if (passes.start == passes.end) return {start, end};
    return {std::min(start, passes.start), std::max(end, passes.end)};
}

}  // namespace vtb
