/// Holds all channels below a level, by one gain that falls before a peak and rises again after it.
#pragma once

#include "vtbackend/layers/lumaudiofilters/AudioFilters.h"

#include <cstdint>
#include <vector>

namespace lumaudiofilters {

/// Its latency is the look-ahead.
class HardLimiter : public MultiChannelAudioFilterBase {
public:
    enum Parameter : std::uint32_t { kMaximumLevel, kInputGain, kLookAhead, kRelease };

    HardLimiter();
    std::int64_t GetInitialDelay() const override { return IsSuspended() ? ComputeLookAhead() : mLookAheadFrames; }
    void SetParameter(std::uint32_t inIndex, float inValue) override;
    bool ForgetPast() override;

protected:
    void Reset() override;
    void ProcessChannels(const float* const* inChannels, float* const* outChannels, std::int32_t inCount) override;

private:
    struct Candidate {
        std::int64_t time;
        double gain;
    };

    std::int64_t ComputeLookAhead() const;
    float GetInputGain() const;
    double GetLowestGainInWindow(double inGain);
    double SmoothGain(double inGain);

    // One run
    std::int64_t mLookAheadFrames = 0;
    std::int64_t mTime = 0;                  // frames since Reset
    float mInputGain = 1.0f;                 // reached at the end of the last block
    std::vector<std::vector<float>> mDelay;  // the last look-ahead frames of each channel, a ring
    std::vector<float> mMaximums;            // the level that each of them is held below
    std::vector<Candidate> mCandidates;      // ring of gains that may yet be the lowest of the window, rising
    std::int64_t mFirstCandidate = 0, mEndCandidate = 0;
    double mReleased = 1.0;
    std::vector<double> mRecentGains;  // ring of one window; their mean is the gain
    double mGainSum = 0.0;
    std::int64_t mReducedGains = 0;  // how many of them are below 1
};

}  // namespace lumaudiofilters
