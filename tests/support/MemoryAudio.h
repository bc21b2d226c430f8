/// An audio adaptor over samples in memory, which can be made to fail.
#pragma once

#include "vtbackend/core/BasicAudioInterface.h"

#include <algorithm>
#include <limits>
#include <utility>
#include <vector>

namespace test {

class MemoryAudio : public vtb::BasicIOAudioInterface {
public:
    using Channels = std::vector<std::vector<float>>;
    explicit MemoryAudio(Channels inChannels) : channels(std::move(inChannels)) {}
    MemoryAudio(std::size_t inChannelCount, std::size_t inFrames)
        : channels(inChannelCount, std::vector<float>(inFrames)) {}

    std::uint64_t GetChannelCount() const override { return channels.size(); }
    std::int32_t GetSampleRate() const override { return sampleRate; }

    bool GetAudio(float** outBuffers, std::uint64_t inChannelCount, std::int64_t inPosition,
                  std::int64_t inLength) override {
        ++reads;
        if (inChannelCount != GetChannelCount() || inPosition + inLength > failsFrom) return false;
        for (auto& channel : channels) std::copy_n(channel.begin() + inPosition, inLength, *outBuffers++);
        return true;
    }

    bool PutAudio_Safe(const float* const* inBuffers, std::uint64_t inChannelCount, std::int64_t inPosition,
                       std::int64_t inLength) override {
        positions.push_back(inPosition);
        if (inChannelCount != GetChannelCount() || inPosition + inLength > failsFrom) return false;
        for (auto& channel : channels) std::copy_n(*inBuffers++, inLength, channel.begin() + inPosition);
        return true;
    }

    Channels channels;
    std::int32_t sampleRate = 48000;
    std::int64_t failsFrom = std::numeric_limits<std::int64_t>::max();  // reads and writes past it fail
    int reads = 0;
    std::vector<std::int64_t> positions;  // of the writes
};

}  // namespace test
