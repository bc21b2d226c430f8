/// Between the stored sample types and the 32-bit floats on which all processing works.
#pragma once

#include "vtbackend/layers/zodedezezuriz/Audio.h"

#include <cstdint>

namespace vtb {

/// Full scale is -1 to 1. To integers, values are clipped and cut toward zero, and NaN is silence; floats are copied as
/// they are. A type that is none converts nothing.
///
/// inCount is a number of samples: an interleaved buffer counts every channel. Source and destination do not overlap;
/// neither needs an alignment. No locks, no allocation.
void ConvertBufferToFloats(const void* inSource, float* outFloats, std::int64_t inCount,
                           zodedezezuriz::AudioSampleType inType);
void ConvertBufferFromFloats(const float* inFloats, void* outDestination, std::int64_t inCount,
                             zodedezezuriz::AudioSampleType inType);
/// Writes the zero of the type, which is 128 for 8 bits.
void FillWithSilence(void* outSamples, std::int64_t inCount, zodedezezuriz::AudioSampleType inType);

}  // namespace vtb
