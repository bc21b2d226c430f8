/*
 * Delays audio through one ring per channel, indexed by the time at which a sample is due. Process
 * files a block under its due times, then takes out what is due now and clears those slots for the
 * next round.
 */
#include "vtbackend/MixingEngine/effects/SteadyLatency.h"

#include <algorithm>
#include <bit>
#include <utility>

namespace vtb {

// The power of two lets a mask replace the modulo: 100 + 512 samples get 1024 slots.
SteadyLatency::SteadyLatency(std::int64_t inLatency, std::int64_t inLargestBlock, std::size_t inChannelCount)
    : mLatency(inLatency),
      mRings(inChannelCount, std::vector<float>(std::bit_ceil(static_cast<std::size_t>(inLatency + inLargestBlock)))) {}

void SteadyLatency::Process(float* const* ioChannels, std::int64_t inCount, std::int64_t inPresentLatency) {
    // With a steady latency of 100 and a present one of 40, samples wait 60.
    const std::int64_t due = mNow + std::max<std::int64_t>(mLatency - inPresentLatency, 0);
    for (std::size_t c = 0; c < mRings.size(); ++c) {
        const auto at = [&ring = mRings[c]](std::int64_t inTime) -> float& {
            return ring[static_cast<std::size_t>(inTime) & (ring.size() - 1)];
        };
        for (std::int64_t i = 0; i < inCount; ++i)
            if (float& sample = at(due + i); sample == 0.0f) sample = ioChannels[c][i];
        for (std::int64_t i = 0; i < inCount; ++i) ioChannels[c][i] = std::exchange(at(mNow + i), 0.0f);
    }
    mNow += inCount;
}

void SteadyLatency::ForgetPast() {
    for (std::vector<float>& ring : mRings) std::fill(ring.begin(), ring.end(), 0.0f);
}

}  // namespace vtb
