/// The inner loop of a dither that does not shape its noise.
#pragma once

#include <cstdint>

namespace dsp {

struct DitherNoise {
    int bits;           // of the steps, 24 at most
    bool isSymmetric;   // to the nearest step, not the next lower
    bool isTriangular;  // else rectangular
};

/// Rounds samples to the steps, with noise that follows from inFirst, and so is the same however a signal is cut into
/// blocks: the next one goes on at inFirst + inCount. Also in place.
void RoundWithNoise(const DitherNoise& inNoise, std::uint32_t inFirst, const float* inSamples, float* outSamples,
                    std::int32_t inCount);

}  // namespace dsp
