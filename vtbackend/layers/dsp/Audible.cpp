/*
 * Searches each channel backwards for its last audible frame and keeps the furthest.
 */
#include "vtbackend/layers/dsp/Audible.h"

#include <cmath>

namespace dsp {

std::int64_t CountAudibleFrames(const float* const* inChannels, std::size_t inChannelCount, std::int64_t inFrames) {
    constexpr float kSilence = 0.0000005f;
    std::int64_t audible = 0;
    for (std::size_t c = 0; c < inChannelCount; ++c) {
        // Later channels are read only down to the longest tail so far.
        std::int64_t end = inFrames;
        while (end > audible && std::fabs(inChannels[c][end - 1]) <= kSilence) --end;
        audible = end;
    }
    return audible;
}

}  // namespace dsp
