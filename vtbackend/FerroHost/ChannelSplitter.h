/// Takes interleaved sample frames apart.
#pragma once

#include <cstddef>
#include <vector>

namespace vtb {

/// Copies each channel's samples into its buffer, as they are. A null buffer is not wanted. Samples have 1 to 4 bytes.
void SplitChannels(const void* inFrames, std::size_t inFrameCount, std::size_t inBytesPerSample,
                   std::size_t inChannelCount, const std::vector<void*>& outChannels);

}  // namespace vtb
