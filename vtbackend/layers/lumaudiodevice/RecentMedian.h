#pragma once

#include <algorithm>
#include <array>
#include <cstddef>

namespace lumaudiodevice {

/// The middle one of the last values. Almost half of them may be far off, all on one side, without any effect.
class RecentMedian {
public:
    double Add(double inValue) {
        mValues[mCount++ % kMost] = inValue;
        std::array<double, kMost> values = mValues;
        const auto end = values.begin() + static_cast<std::ptrdiff_t>(std::min(mCount, kMost));
        const auto middle = values.begin() + (end - values.begin()) / 2;
        std::nth_element(values.begin(), middle, end);
        return *middle;
    }

private:
    static constexpr std::size_t kMost = 63;

    std::array<double, kMost> mValues{};
    std::size_t mCount = 0;
};

}  // namespace lumaudiodevice
