#pragma once

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <vector>

namespace dsp {

/// Weighs as many samples as the window has, for a transform. One that is no finite number counts as silence: a whole
/// spectrum would else have no value.
inline void ApplyWindow(const std::vector<float>& inWindow, const float* inSamples, float* outWindowed) {
    std::transform(inWindow.begin(), inWindow.end(), inSamples, outWindowed,
                   [](float weight, float sample) { return std::isfinite(sample) ? weight * sample : 0.0f; });
}

/// For what remembers its input, as filters do: a sample that is no finite number counts as silence. It would else be a
/// hole as long as the filter.
inline void CopyFinite(std::size_t inCount, const float* inSamples, float* outSamples) {
    std::transform(inSamples, inSamples + inCount, outSamples,
                   [](float sample) { return std::isfinite(sample) ? sample : 0.0f; });
}

}  // namespace dsp
