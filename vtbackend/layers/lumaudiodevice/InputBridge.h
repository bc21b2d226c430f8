#pragma once

#include "vtbackend/layers/lumaudiodevice/HeardOutput.h"

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <vector>

namespace lumaudiodevice {

/// Input on its way from the thread that records to the one whose cycles need it.
///
/// Where these are two, they don't take turns, and so a reserve waits in between. Their clocks may differ, too: then
/// the input runs a little faster or slower, so that it neither ends nor comes later and later. Between threads that
/// go by one clock it stays as it is, to the bit.
///
/// For the device's threads: all memory is taken at the start.
class InputBridge {
public:
    static constexpr std::size_t kMostWaiting = 1 << 16;

    /// No reserve: both are one thread, which puts in before it takes.
    InputBridge(std::size_t inChannels, std::size_t inLongestCycle, std::size_t inReserve);

    // ---- The thread that records
    /// As many samples as there is room for, from a place on. Null for silence.
    std::size_t Put(const float* const* inChannels, std::size_t inStart, std::size_t inCount);
    std::uint64_t GetPut() const { return mPut; }

    // ---- The thread that needs them
    void Take(float* const* outChannels, std::size_t inCount);  ///< silence for what there is not
    std::uint64_t GetTaken() const { return mTaken; }

private:
    std::size_t GetWaiting() const { return mPut - mTaken; }
    void Settle(std::size_t inCount);
    void Fill(std::size_t inCount);
    void Steer(std::size_t inCount);

    const std::size_t mLongestCycle, mReserve;
    std::vector<std::vector<float>> mRings;
    std::atomic<std::uint64_t> mPut{0}, mTaken{0};
    std::atomic<std::size_t> mLongestPut{0};

    HeardOutput mFlow;  ///< at the speed that keeps the reserve
    bool mFlows = false, mSettles = false;
    std::size_t mLeast = kMostWaiting, mSteered = 0;  ///< what waited, since so many samples
};

}  // namespace lumaudiodevice
