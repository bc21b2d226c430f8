#pragma once

#include <algorithm>
#include <cmath>
#include <vector>

namespace dsp {

/// Weighs as many samples as the window has, for a transform. One that is no finite number counts as silence: a whole
/// spectrum would else have no value.
inline void ApplyWindow(const std::vector<float>& inWindow, const float* inSamples, float* outWindowed) {
    std::transform(inWindow.begin(), inWindow.end(), inSamples, outWindowed,
                   [](float weight, float sample) { return std::isfinite(sample) ? weight * sample : 0.0f; });
}

}  // namespace dsp
