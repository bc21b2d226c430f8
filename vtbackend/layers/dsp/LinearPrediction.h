#pragma once

#include <array>
#include <cstddef>

namespace dsp {

/// The filter that leaves the least of a sound: its first factor is that of the sample itself, which is 1, the second
/// that of the one before, and so on. What the samples have to do with those before them is given by distance, and the
/// first of these values, their energy, is more than 0.
template <std::size_t kFactors>
std::array<double, kFactors> FindWhiteningFilter(const std::array<double, kFactors>& inCorrelation) {
    std::array<double, kFactors> filter{1.0};
    double error = inCorrelation[0];
    for (std::size_t order = 1; order < kFactors; ++order) {
        double sum = 0;
        for (std::size_t i = 0; i < order; ++i) sum += filter[i] * inCorrelation[order - i];
        const double reflection = -sum / error;
        const std::array<double, kFactors> previous = filter;
        for (std::size_t i = 1; i <= order; ++i) filter[i] = previous[i] + reflection * previous[order - i];
        error *= 1 - reflection * reflection;
        if (!(error > 0)) return previous;  // what is left is rounding
    }
    return filter;
}

}  // namespace dsp
