/// Blocks for audio and video frames that are taken and given back all the time.
#pragma once

#include <cstddef>
#include <cstdint>

namespace vtb {

/// A block goes back with the size that came with it. Both getters throw std::exception when less than they asked for
/// is to be had.
struct MemoryRecycler {
    /// An array of channel pointers with the samples behind it, in one block.
    static float** GetMultiChannelAudioBuffer(std::int32_t inChannelCount, std::int64_t inSamplesPerChannel,
                                              std::size_t& outBytes);
    static void* GetVideoFrameBuffer(std::size_t inBytes, std::size_t& outBytes);
    static void RecycleMultiChannelAudioBuffer(float** inBuffer, std::int32_t inChannelCount, std::size_t inBytes);
    static void RecycleVideoFrameBuffer(void* inBuffer, std::size_t inBytes);
    static void PurgeBytes(std::size_t inBytes);  // frees that much of what lies idle
};

}  // namespace vtb
