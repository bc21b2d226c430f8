/*
 * Lays out audio and video blocks on top of the shared recycler. Audio goes through the video
 * getter, so both have the same check for blocks that turn out too small.
 */
#include "vtbackend/core/MemoryRecycler.h"

#include "vtbackend/layers/vidavad/System.h"

#include <limits>
#include <new>

namespace vtb {

using Recycler = vidavad::utility::MemoryRecycler;

float** MemoryRecycler::GetMultiChannelAudioBuffer(std::int32_t inChannelCount, std::int64_t inSamplesPerChannel,
                                                   std::size_t& outBytes) {
    const auto channels = static_cast<std::size_t>(inChannelCount < 0 ? 0 : inChannelCount);
    const auto samples = static_cast<std::size_t>(inSamplesPerChannel);  // a negative count is the largest of all
    // Dividing the limit instead of multiplying the sizes keeps the test itself from overflowing;
    // the added 1 avoids a division by zero.
    const std::size_t bytesPerChannel = std::numeric_limits<std::size_t>::max() / (channels + 1);
    if (samples > (bytesPerChannel - sizeof(float*)) / sizeof(float)) throw std::bad_alloc();
    void* block = GetVideoFrameBuffer((samples * sizeof(float) + sizeof(float*)) * channels, outBytes);

    auto** pointers = static_cast<float**>(block);
    auto* firstSample = reinterpret_cast<float*>(pointers + channels);
    // With 2 channels of 100 samples and 8-byte pointers the block takes 816 bytes: pointers up to
    // 16, then samples from 16 and from 416.
    for (std::size_t channel = 0; channel < channels; ++channel) pointers[channel] = firstSample + channel * samples;
    return pointers;
}

void* MemoryRecycler::GetVideoFrameBuffer(std::size_t inBytes, std::size_t& outBytes) {
    void* block = Recycler::Allocate(inBytes, outBytes);
    if (outBytes >= inBytes) return block;
    // The short block goes back first, or the exception would leak it.
    Recycler::Recycle(block, outBytes);
    throw std::bad_alloc();
}

void MemoryRecycler::RecycleMultiChannelAudioBuffer(float** inBuffer, std::int32_t, std::size_t inBytes) {
    Recycler::Recycle(inBuffer, inBytes);
}

void MemoryRecycler::RecycleVideoFrameBuffer(void* inBuffer, std::size_t inBytes) {
    Recycler::Recycle(inBuffer, inBytes);
}

void MemoryRecycler::PurgeBytes(std::size_t inBytes) {
    Recycler::PurgeBytes(inBytes);
}

}  // namespace vtb
