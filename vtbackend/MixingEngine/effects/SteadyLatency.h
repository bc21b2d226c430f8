#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

namespace vtb {

/// Gives an effect whose latency changes while it runs one latency: each sample comes out when it is due, however early
/// the effect is through with it.
///
/// What the effect gives twice, as it begins to take longer, is heard as it came first. What it leaves out, as it
/// becomes quicker, is silent.
class SteadyLatency {
public:
    SteadyLatency(std::int64_t inLatency, std::int64_t inLargestBlock, std::size_t inChannelCount);

    // Render side
    /// Takes a block that the effect gave with the latency that it has now, and gives back what is due. The part of a
    /// latency that is longer than the steady one stays a delay.
    void Process(float* const* ioChannels, std::int64_t inCount, std::int64_t inPresentLatency);
    void ForgetPast();

private:
    const std::int64_t mLatency;
    std::vector<std::vector<float>> mRings;  ///< by the time at which a sample is due; 0 where there is none yet
    std::int64_t mNow = 0;
};

}  // namespace vtb
