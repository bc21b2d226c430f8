#pragma once

#include <cstddef>
#include <cstdint>

namespace vtb {

/// One column of the search for the cheapest way through the differences between two recordings: a studio frame against
/// a run of reference frames. Arrays hold a value for each of these.
struct WarpColumn {
    std::size_t count;
    // How different the frames are is 1 less the product of their features, which are of length 1; at least 0.
    const float* const* features;  // one array a value
    const float* studioFeatures;   // one value each
    std::size_t featureCount;      // at most 64
    const float* ones;             // 0 for frames without features, which are like every other
    // The ways to get here: what it costs to be where a step begins, and how many times the difference is added.
    const float* const* costs;
    const float* weights;
    std::size_t stepCount;  // at most 16
};

/// Chooses the cheapest step for each frame, the first of equals. At an infinite cost that is step 0.
void FindCheapestSteps(const WarpColumn& inColumn, float* outCosts, std::uint8_t* outSteps);

}  // namespace vtb
