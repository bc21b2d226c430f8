/// How much memory objects take.
#pragma once

#include <malloc.h>

#include <cstddef>
#include <vector>

namespace benchmarks {

inline double GetAllocatedBytes() {
    const auto memory = ::mallinfo2();
    return static_cast<double>(memory.uordblks + memory.hblkhd);
}

/// The bytes of one object, measured over many. inMake gives something that owns it.
template <class Make>
double MeasureBytes(std::size_t inCount, Make inMake) {
    std::vector<decltype(inMake())> objects;
    objects.reserve(inCount);
    const double before = GetAllocatedBytes();
    for (std::size_t i = 0; i < inCount; ++i) objects.push_back(inMake());
    return (GetAllocatedBytes() - before) / static_cast<double>(inCount);
}

}  // namespace benchmarks
