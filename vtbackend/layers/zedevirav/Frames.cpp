#include "vtbackend/layers/zedevirav/Frames.h"

#include <algorithm>
#include <limits>
#include <memory>
#include <new>

namespace zedevirav {

void AsyncMediaFrame::Reset() {
    state = 0;
    cancelled = 0;
    renderID = {};
    requestTimeStamp = 0;
    readTime = 0.0;
    frameNumber = -1;
    isMissing = false;
}

void AudioFrame::Reset() {
    AsyncMediaFrame::Reset();
    buffers = nullptr;
    channelCount = allocationSize = 0;
}

namespace {

using Recycler = vidavad::utility::MemoryRecycler;

/// One block of memory: the true size, padded to a line; the channel pointers, padded likewise; the samples of each
/// channel, which begin at a line too.
constexpr std::size_t kLine = 64;

struct BufferSizes {
    std::size_t pointers, channel, all;

    BufferSizes(std::size_t inChannels, std::size_t inSamples) {
        constexpr std::size_t kMost = std::numeric_limits<std::size_t>::max() / 4;
        if (inSamples > kMost / sizeof(float) || inChannels > kMost / sizeof(float*)) throw std::bad_alloc();
        pointers = RoundUp(inChannels * sizeof(float*));
        channel = RoundUp(inSamples * sizeof(float));
        if (channel && inChannels > kMost / channel) throw std::bad_alloc();
        all = kLine + pointers + inChannels * channel;
    }
    static std::size_t RoundUp(std::size_t inBytes) { return (inBytes + kLine - 1) / kLine * kLine; }
};

}  // namespace

float** MemoryRecycler::GetMultiChannelAudioBuffer(std::size_t inChannels, std::size_t inSamples,
                                                   std::size_t& outAllocation) {
    const BufferSizes sizes(inChannels, inSamples);
    std::size_t actual = 0;
    auto* const block = static_cast<std::byte*>(Recycler::Allocate(sizes.all, actual));
    if (actual < sizes.all) {
        Recycler::Recycle(block, actual);
        throw std::bad_alloc();
    }
    std::construct_at(reinterpret_cast<std::size_t*>(block), actual);
    auto** const pointers = reinterpret_cast<float**>(block + kLine);
    std::byte* const samples = block + kLine + sizes.pointers;
    for (std::size_t c = 0; c < inChannels; ++c) pointers[c] = reinterpret_cast<float*>(samples + c * sizes.channel);
    outAllocation = sizes.all;
    return pointers;
}

void MemoryRecycler::RecycleMultiChannelAudioBuffer(float** inBuffers, std::size_t, std::size_t) {
    if (!inBuffers) return;
    auto* const block = reinterpret_cast<std::byte*>(inBuffers) - kLine;
    Recycler::Recycle(block, *reinterpret_cast<const std::size_t*>(block));
}

AudioFrame* MemoryRecycler::GetAudioFrame(std::size_t inChannels, std::size_t inSamples) {
    auto frame = std::make_unique<AudioFrame>();
    frame->buffers = GetMultiChannelAudioBuffer(inChannels, inSamples, frame->allocationSize);
    frame->channelCount = inChannels;
    return frame.release();
}

void MemoryRecycler::RecycleAudioFrame(AudioFrame* inFrame) {
    const std::unique_ptr<AudioFrame> frame(inFrame);
    if (frame) RecycleMultiChannelAudioBuffer(frame->buffers, frame->channelCount, frame->allocationSize);
}

int GetNumPrefetchBuffersForSampleRate(std::int64_t inSampleRate) {
    constexpr std::int64_t kFewest = 4, kSeconds = 4, kMost = 1024;
    const std::int64_t rate = std::clamp<std::int64_t>(inSampleRate, 0, kMost * kPrefetchFrameLength / kSeconds);
    return static_cast<int>(std::max(kFewest, (kSeconds * rate + kPrefetchFrameLength - 1) / kPrefetchFrameLength));
}

}  // namespace zedevirav
