/// A full buffer for tests of render components.
#pragma once

#include "vtbackend/core/AudioBuffer.h"

#include <algorithm>
#include <cstdint>
#include <vector>

namespace test {

class TestBlock : public vtb::AudioBuffer {
public:
    /// Every sample of channel c is inFirst + c x inStep.
    TestBlock(const zodedezezuriz::AudioFormat& inFormat, std::int64_t inCount, float inFirst = 1.0f,
              float inStep = 0.0f)
        : AudioBuffer(inCount, inFormat) {
        SetDataSize(inCount);
        for (std::uint64_t c = 0; c < GetChannelCount(); ++c)
            std::fill_n(GetBufferPtr()[c], inCount, inFirst + static_cast<float>(c) * inStep);
    }

    float At(std::uint64_t inChannel, std::int64_t inSample) const { return GetBufferPtr()[inChannel][inSample]; }
    std::vector<float> GetChannel(std::uint64_t inChannel) const {
        return {GetBufferPtr()[inChannel], GetBufferPtr()[inChannel] + GetDataSize()};
    }
    /// One sample of each channel.
    std::vector<float> GetFrame(std::int64_t inSample) const {
        std::vector<float> frame;
        for (std::uint64_t c = 0; c < GetChannelCount(); ++c) frame.push_back(At(c, inSample));
        return frame;
    }
};

}  // namespace test
