// Highway compiles the first part of this file once for each instruction set, and picks one when the program runs.
#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "vtbackend/FerroHost/ChannelSplitter.cpp"
#include <hwy/foreach_target.h>

#include "vtbackend/FerroHost/ChannelSplitter.h"

#include <hwy/highway.h>
#include <algorithm>
#include <cstdint>
#include <cstring>

HWY_BEFORE_NAMESPACE();
namespace vtb::HWY_NAMESPACE {

/// Picks the channel's samples out of 16 bytes of frames at a time and stores 16 bytes, of which the next ones cover
/// what is no sample. Returns how many samples it copied: it stops before anything beyond the last would be touched.
std::size_t CopySmallFrames(const std::uint8_t* inFrames, std::size_t inFrameSize, std::size_t inSampleSize,
                            std::size_t inCount, std::uint8_t* outSamples) {
#if HWY_TARGET == HWY_SCALAR
    return 0;
#else
    namespace hn = hwy::HWY_NAMESPACE;
    constexpr std::size_t kVector = 16;
    const hn::FixedTag<std::uint8_t, kVector> bytes;
    const std::size_t samples = (kVector - inSampleSize) / inFrameSize + 1;
    alignas(kVector) std::uint8_t order[kVector] = {};
    for (std::size_t i = 0; i < samples * inSampleSize; ++i)
        order[i] = static_cast<std::uint8_t>(i / inSampleSize * inFrameSize + i % inSampleSize);
    const auto pick = hn::Load(bytes, order);
    std::size_t done = 0;
    for (; done + kVector <= inCount; done += samples)
        hn::StoreU(hn::TableLookupBytes(hn::LoadU(bytes, inFrames + done * inFrameSize), pick), bytes,
                   outSamples + done * inSampleSize);
    return done;
#endif
}

}  // namespace vtb::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE

namespace vtb {

namespace {

HWY_EXPORT(CopySmallFrames);

/// One sample after the other, each in a move or two.
template <std::size_t kSize>
void CopySamples(const std::uint8_t* inFrames, std::size_t inFrameSize, std::size_t inCount, std::uint8_t* outSamples) {
    for (std::size_t i = 0; i < inCount; ++i) std::memcpy(outSamples + i * kSize, inFrames + i * inFrameSize, kSize);
}
constexpr auto kCopySamples = {CopySamples<1>, CopySamples<2>, CopySamples<3>, CopySamples<4>};

void CopyChannel(const std::uint8_t* inFrames, std::size_t inFrameSize, std::size_t inSampleSize, std::size_t inCount,
                 std::uint8_t* outSamples) {
    constexpr std::size_t kLargestSmallFrame = 12;  // two samples of any size then lie within 16 bytes
    const std::size_t done =
        inFrameSize > kLargestSmallFrame
            ? 0
            : HWY_DYNAMIC_DISPATCH(CopySmallFrames)(inFrames, inFrameSize, inSampleSize, inCount, outSamples);
    kCopySamples.begin()[inSampleSize - 1](inFrames + done * inFrameSize, inFrameSize, inCount - done,
                                           outSamples + done * inSampleSize);
}

}  // namespace

void SplitChannels(const void* inFrames, std::size_t inFrameCount, std::size_t inBytesPerSample,
                   std::size_t inChannelCount, const std::vector<void*>& outChannels) {
    // All channels of a stretch that fits the cache go before the next stretch, so the frames come from memory once and
    // not once a channel.
    constexpr std::size_t kStretchBytes = 16384;
    const std::size_t frameSize = inBytesPerSample * inChannelCount;
    const std::size_t stretch = kStretchBytes / frameSize + 1;
    const std::size_t channels = std::min(inChannelCount, outChannels.size());
    const auto* frames = static_cast<const std::uint8_t*>(inFrames);
    for (std::size_t first = 0; first < inFrameCount; first += stretch) {
        const std::size_t count = std::min(stretch, inFrameCount - first);
        for (std::size_t channel = 0; channel < channels; ++channel)
            if (outChannels[channel])
                CopyChannel(frames + first * frameSize + channel * inBytesPerSample, frameSize, inBytesPerSample, count,
                            static_cast<std::uint8_t*>(outChannels[channel]) + first * inBytesPerSample);
    }
}

}  // namespace vtb

#endif  // HWY_ONCE
