#pragma once

#include "vtbackend/layers/dsp/Filtering.h"

#include <cstddef>
#include <cstdint>
#include <vector>

namespace lumaudiodevice {

/// A stream of samples on its way from one rate to another, in as many channels as there are.
class RateConverter {
public:
    RateConverter(std::size_t inChannels, float inFrom, float inTo, std::size_t inLongestBlock);

    void Put(const float* const* inChannels, std::size_t inCount);
    std::size_t GetAvailable() const { return mAvailable; }
    /// Silence for what there is not.
    void Take(float* const* outChannels, std::size_t inCount);

private:
    struct Channel {
        dsp::Resample resample;
        std::vector<float> converted;
    };

    std::vector<Channel> mChannels;
    std::size_t mAvailable = 0;
};

}  // namespace lumaudiodevice
