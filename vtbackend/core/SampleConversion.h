/// Between the stored sample types and the 32-bit floats on which all processing works.
#pragma once

#include "vtbackend/layers/zodedezezuriz/Audio.h"

#include <cstdint>

namespace vtb {

/// inCount is a number of samples: an interleaved buffer counts every channel. A type that is none converts nothing.
/// Source and destination do not overlap; neither needs an alignment. No locks, no allocation.
void ConvertBufferToFloats(const void* inSource, float* outFloats, std::int64_t inCount,
                           zodedezezuriz::AudioSampleType inType);
void ConvertBufferFromFloats(const float* inFloats, void* outDestination, std::int64_t inCount,
                             zodedezezuriz::AudioSampleType inType);
/// Writes the zero of the type, which is 128 for 8 bits.
void FillWithSilence(void* outSamples, std::int64_t inCount, zodedezezuriz::AudioSampleType inType);

/// The conversions for one type each. Full scale is -1 to 1. To integers, values are clipped and cut toward zero, and
/// NaN is silence; floats are copied as they are.
void ConvertUInt8ToFloats(const void* inSource, float* outFloats, std::int64_t inCount);
void ConvertInt16ToFloats(const void* inSource, float* outFloats, std::int64_t inCount);
void ConvertInt24ToFloats(const void* inSource, float* outFloats, std::int64_t inCount);
void ConvertFloat32ToFloats(const void* inSource, float* outFloats, std::int64_t inCount);
void ConvertFloatsToUInt8(const float* inFloats, void* outDestination, std::int64_t inCount);
void ConvertFloatsToInt16(const float* inFloats, void* outDestination, std::int64_t inCount);
void ConvertFloatsToInt24(const float* inFloats, void* outDestination, std::int64_t inCount);
void ConvertFloatsToFloat32(const float* inFloats, void* outDestination, std::int64_t inCount);

}  // namespace vtb
