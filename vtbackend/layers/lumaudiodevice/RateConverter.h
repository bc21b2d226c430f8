#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

namespace lumaudiodevice {

/// A stream of samples on its way from one rate to another, in as many channels as there are.
///
/// For those who hear themselves: it looks ahead by a millisecond and a half, and keeps what lies below 20 kHz.
class RateConverter {
public:
    RateConverter(std::size_t inChannels, float inFrom, float inTo, std::size_t inLongestBlock);

    /// A sample comes out when so many behind it have come in.
    std::size_t GetLookAhead() const { return mReach; }
    void Put(const float* const* inChannels, std::size_t inCount);
    void PutSilence(std::size_t inCount);  ///< at the rate of the output, behind what is there
    std::size_t GetAvailable() const { return mAvailable; }
    /// Silence for what there is not.
    void Take(float* const* outChannels, std::size_t inCount);

private:
    struct Channel {
        std::vector<float> input, converted;
    };
    /// Between two samples of the input.
    struct Place {
        std::size_t sample = 0;
        std::int64_t rest = 0;  ///< in parts of the target rate
    };

    void DesignTaps();
    float Interpolate(const float* inSamples, std::int64_t inRest) const;
    void Advance(Place& ioPlace) const;

    const std::int64_t mFrom, mTo;
    const std::size_t mReach;  ///< samples on either side that an output sample is made of
    std::vector<float> mTaps;  ///< for each phase, and one more
    std::vector<Channel> mChannels;
    std::size_t mHeld;  ///< input samples
    Place mNext;        ///< of the next output sample
    std::size_t mAvailable = 0;
};

}  // namespace lumaudiodevice
