#include "vtbackend/layers/lumaudiodevice/InputBridge.h"

#include "vtbackend/layers/vuridevideraz/Utility.h"

#include <algorithm>
#include <utility>

namespace lumaudiodevice {

namespace vectors = vuridevideraz::utility;

InputBridge::InputBridge(std::size_t inChannels, std::size_t inLongestCycle, std::size_t inReserve)
    : mLongestCycle(inLongestCycle),
      mReserve(inReserve),
      mRings(inChannels, std::vector<float>(kMostWaiting)),
      mFlow(inChannels, inLongestCycle) {}

std::size_t InputBridge::Put(const float* const* inChannels, std::size_t inStart, std::size_t inCount) {
    const std::size_t count = std::min(inCount, kMostWaiting - GetWaiting());
    const std::size_t place = mPut % kMostWaiting, first = std::min(count, kMostWaiting - place);
    for (std::size_t c = 0; c < mRings.size(); ++c) {
        float* const ring = mRings[c].data();
        if (inChannels) {
            vectors::Copy(first, inChannels[c] + inStart, ring + place);
            vectors::Copy(count - first, inChannels[c] + inStart + first, ring);
        } else {
            vectors::Zero(first, ring + place);
            vectors::Zero(count - first, ring);
        }
    }
    mLongestPut = std::max(mLongestPut.load(), inCount);
    mPut += count;
    return count;
}

void InputBridge::Take(float* const* outChannels, std::size_t inCount) {
    if (mSettles) Settle(inCount);
    const std::size_t missing = mFlow.GetMissing(inCount);
    const std::size_t wanted = missing + (mReserve > 0 ? mReserve + mLongestPut : 0);
    if (!mFlows && GetWaiting() >= wanted) {
        if (mReserve > 0 && mTaken == 0) mTaken = mPut - wanted;  // the rest came too early
        mFlows = true;
    }
    if (mFlows) {
        mFlows = GetWaiting() >= missing;
        Fill(std::min(missing, GetWaiting()));
        Steer(inCount);
    }
    mFlow.Take(outChannels, inCount);
}

/// The way back to the speed at which nothing changes leads over a moment at which a sample falls on a sample.
void InputBridge::Settle(std::size_t inCount) {
    constexpr double kNear = 0.001;
    const double phase = mFlow.GetPhase();
    mSettles = phase > 10 * kNear;
    mFlow.SetSpeed(mSettles ? 1.0 + (1.0 + kNear - phase) / static_cast<double>(inCount) : 1.0);
}

void InputBridge::Fill(std::size_t inCount) {
    while (inCount > 0) {
        const std::size_t place = mTaken % kMostWaiting;
        const std::size_t count = std::min({inCount, mLongestCycle, kMostWaiting - place});
        for (std::size_t c = 0; c < mRings.size(); ++c)
            vectors::Copy(count, mRings[c].data() + place, mFlow.GetRoom(c));
        mFlow.Add(count);
        mTaken += count;
        inCount -= count;
    }
}

/// Nobody hears a change of pitch by a tenth of a semitone.
void InputBridge::Steer(std::size_t inCount) {
    constexpr std::size_t kPeriod = 1 << 16;
    constexpr double kMostChange = 0.005, kPeriods = 4.0;  // for the way back
    if (mReserve == 0) return;
    mLeast = std::min(mLeast, GetWaiting());
    mSteered += inCount;
    if (mSteered < kPeriod) return;
    const std::size_t least = std::exchange(mLeast, kMostWaiting), most = 2 * mReserve + mLongestPut;
    mSteered = 0;
    const double excess = static_cast<double>(least) - static_cast<double>(mReserve);
    mSettles = least >= mReserve / 2 && least <= most;
    if (!mSettles) mFlow.SetSpeed(1.0 + std::clamp(excess / (kPeriods * kPeriod), -kMostChange, kMostChange));
}

}  // namespace lumaudiodevice
