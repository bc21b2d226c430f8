#include "vtbackend/layers/lumaudiodevice/RateConverter.h"

#include <algorithm>

namespace lumaudiodevice {

RateConverter::RateConverter(std::size_t inChannels, float inFrom, float inTo, std::size_t inLongestBlock)
    : mChannels(inChannels) {
    for (Channel& channel : mChannels) {
        channel.resample.SetSampleRates(static_cast<double>(inFrom), static_cast<double>(inTo));
        channel.resample.Initialize();
        // What is left over of one block, and all of the next.
        const std::uint32_t block = channel.resample.GetOutputBufferSize(static_cast<std::uint32_t>(inLongestBlock));
        channel.converted.resize(4 * std::max<std::size_t>(block, inLongestBlock));
        // The resampler takes its memory with the first long blocks, and those to come are the device's thread's.
        constexpr int kFirstBlocks = 8;
        const std::vector<float> silence(inLongestBlock);
        for (int i = 0; i < kFirstBlocks; ++i)
            channel.resample.Process(silence.data(), channel.converted.data(),
                                     static_cast<std::int32_t>(inLongestBlock));
    }
}

void RateConverter::Put(const float* const* inChannels, std::size_t inCount) {
    std::size_t converted = 0;
    for (std::size_t c = 0; c < mChannels.size(); ++c) {
        Channel& channel = mChannels[c];
        const std::size_t most = channel.resample.GetOutputBufferSize(static_cast<std::uint32_t>(inCount));
        if (mAvailable + most > channel.converted.size()) return;  // nobody takes what is there
        converted = static_cast<std::size_t>(channel.resample.Process(
            inChannels[c], channel.converted.data() + mAvailable, static_cast<std::int32_t>(inCount)));
    }
    mAvailable += converted;
}

void RateConverter::Take(float* const* outChannels, std::size_t inCount) {
    const std::size_t count = std::min(inCount, mAvailable);
    for (std::size_t c = 0; c < mChannels.size(); ++c) {
        std::vector<float>& converted = mChannels[c].converted;
        const auto end = converted.begin() + static_cast<std::ptrdiff_t>(count);
        std::copy(converted.begin(), end, outChannels[c]);
        std::fill_n(outChannels[c] + count, inCount - count, 0.0f);
        std::copy(end, converted.begin() + static_cast<std::ptrdiff_t>(mAvailable), converted.begin());
    }
    mAvailable -= count;
}

}  // namespace lumaudiodevice
