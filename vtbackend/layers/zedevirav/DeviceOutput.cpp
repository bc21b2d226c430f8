#include "vtbackend/layers/zedevirav/DeviceOutput.h"

#include "vtbackend/layers/vuridevideraz/Utility.h"
#include "vtbackend/layers/zodedezezuriz/Audio.h"

#include <algorithm>
#include <array>

namespace zedevirav {

namespace vectors = vuridevideraz::utility;

namespace {

const float* GetSilence() {
    static constexpr std::array<float, lumaudiodevice::kLongestCycle> silence{};
    return silence.data();
}

}  // namespace

DeviceOutput::DeviceOutput(std::int64_t inCount)
    : mStream(lumaudiodevice::GetCurrentStream(false)),
      mCount(static_cast<std::uint32_t>(std::min<std::int64_t>(inCount, lumaudiodevice::kLongestCycle))),
      mStart(mStream ? mStream->GetPosition() : 0) {}

DeviceOutput::~DeviceOutput() {
    if (!mStream || mStream->GetPosition() != mStart) return;
    for (std::uint32_t c = 0; c < mStream->GetNumChannels(); ++c)
        if (!mStream->IsChannelWritten(c)) WriteChannel(c, GetSilence());
    mStream->Advance(mCount);
}

void DeviceOutput::Write(float* const* inChannels, std::size_t inChannelCount) {
    if (!mStream || mStream->GetPosition() != mStart) return;
    std::array<float*, zodedezezuriz::kMostChannels> channels{};
    const std::size_t count = std::min<std::size_t>(mStream->GetNumChannels(), channels.size());
    for (std::size_t c = 0; c < count; ++c) {
        const bool isOtherSide = c == 1 && inChannelCount == 1;
        channels[c] =
            c < inChannelCount || isOtherSide ? inChannels[isOtherSide ? 0 : c] : const_cast<float*>(GetSilence());
    }
    for (std::size_t c = 0; c < count; ++c) WriteChannel(static_cast<std::uint32_t>(c), channels[c]);
    mStream->Advance(mCount);
}

void DeviceOutput::WriteChannel(std::uint32_t inChannel, const float* inSamples) {
    lumaudiodevice::WriteRegion regions[2];
    mStream->GetWriteRegions(inChannel, mCount, regions);
    for (const lumaudiodevice::WriteRegion& region : regions) {
        vectors::Copy(region.length, inSamples, region.samples);
        inSamples += region.length;
    }
}

}  // namespace zedevirav
