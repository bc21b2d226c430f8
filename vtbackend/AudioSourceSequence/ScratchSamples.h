#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

namespace vtb {

/// At least inCount samples, good until the thread asks again.
inline float* GetScratchSamples(std::int64_t inCount) {
    thread_local std::vector<float> tSamples;
    if (tSamples.size() < static_cast<std::size_t>(inCount)) tSamples.resize(static_cast<std::size_t>(inCount));
    return tSamples.data();
}

}  // namespace vtb
