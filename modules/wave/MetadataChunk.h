/// The items of metadata that a WAVE file carries beside its samples.
#pragma once

#include "vtbackend/layers/wave/WaveReader.h"

#include <cstdint>

namespace wave_format {

/// An item is one chunk, with its header; of this one it is the packet alone.
inline constexpr std::uint32_t kXmpChunk = wave::MakeChunkId("_PMX");

/// Location hints: on which side of the samples a chunk lies.
inline constexpr double kBeforeSamples = 0.0;
inline constexpr double kBehindSamples = 1.0;

}  // namespace wave_format
