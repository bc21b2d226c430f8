/*
 * Delays the sound by the look-ahead and multiplies all channels by one gain that is already low
 * enough when a peak leaves the delay. For each frame the peak over the channels gives a needed
 * gain, GetLowestGainInWindow holds the lowest of the window, a release lets it rise slowly, and
 * SmoothGain averages the result. The helpers and the delay go by mTime, so each frame must pass
 * through both helpers once. Reset sizes the rings and has to come before ProcessChannels.
 */
#include "vtbackend/layers/lumaudiofilters/HardLimiter.h"

#include "vtbackend/layers/dsp/Decibels.h"
#include "vtbackend/layers/lumaudiofilters/EffectParameter.h"
#include "vtbackend/layers/vidavad/Config.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace lumaudiofilters {

using vidavad::ZString;

namespace {
constexpr double kFullyReleased = 0.99999;  // from here on the gain is exactly 1
}  // namespace

HardLimiter::HardLimiter()
    : MultiChannelAudioFilterBase(kHardLimiterID, ZString("$$$/lumaudiofilters/HardLimiter/Name=Hard Limiter")) {
    const auto make = [](const char* inName, const char16_t* inUnit, float inMinimum, float inMaximum,
                         float inDefault) {
        return boost::intrusive_ptr<EffectParameter>(
            new EffectParameter(ZString(inName), inUnit, inMinimum, inMaximum, inDefault));
    };
    const auto lookAhead = make("$$$/lumaudiofilters/HardLimiter/LookAhead=Look-Ahead Time", u"ms", 0.0f, 20.0f, 5.0f);
    lookAhead->SetNotAutomatable();  // it is the latency
    // The order has to be that of Parameter, whose values serve as indices.
    SetParameterInfos({make("$$$/lumaudiofilters/HardLimiter/MaximumLevel=Maximum Level", u"dB", -30.0f, 0.0f, -0.1f),
                       make("$$$/lumaudiofilters/HardLimiter/InputGain=Input Gain", u"dB", -30.0f, 30.0f, 0.0f),
                       lookAhead,
                       make("$$$/lumaudiofilters/HardLimiter/Release=Release Time", u"ms", 1.0f, 1000.0f, 100.0f)});
}

std::int64_t HardLimiter::ComputeLookAhead() const {
    return std::llround(GetDisplayValue(kLookAhead) * GetSampleRate() / 1000.0);
}

float HardLimiter::GetInputGain() const {
    return dsp::DecibelsToGain(GetDisplayValue(kInputGain));
}

void HardLimiter::SetParameter(std::uint32_t inIndex, float inValue) {
    // Has to be asked before the base class takes the new value.
    const bool latencyChanges = inIndex == kLookAhead && inValue != GetParameter(kLookAhead);
    MultiChannelAudioFilterBase::SetParameter(inIndex, inValue);
    if (latencyChanges) SendLatencyChanged();
}

void HardLimiter::Reset() {
    mLookAheadFrames = ComputeLookAhead();
    // One slot more than the delay, to hold the newest frame beside the one due for output. A
    // look-ahead of 0 leaves one slot and no delay.
    const std::size_t window = static_cast<std::size_t>(mLookAheadFrames) + 1;
    mDelay.assign(GetChannelCount(), std::vector<float>(window));
    mMaximums.assign(window, 0.0f);
    mCandidates.assign(window, {});
    mRecentGains.resize(window);
    ForgetPast();
}

// mMaximums may keep its old levels, since the cleared delay gives silence under any of them.
bool HardLimiter::ForgetPast() {
    mTime = 0;
    mInputGain = GetInputGain();
    for (std::vector<float>& channel : mDelay) std::fill(channel.begin(), channel.end(), 0.0f);
    mFirstCandidate = mEndCandidate = 0;
    mReleased = 1.0;
    std::fill(mRecentGains.begin(), mRecentGains.end(), 1.0);
    mGainSum = static_cast<double>(mRecentGains.size());
    mReducedGains = 0;
    return true;
}

// A candidate behind a lower or equal gain can never be the lowest again, so the ring stays sorted.
double HardLimiter::GetLowestGainInWindow(double inGain) {
    const std::int64_t window = static_cast<std::int64_t>(mCandidates.size());
    // Frames come one by one, so at most one candidate expires per call. This must come before the
    // new one is stored, or a full ring would overwrite its first entry.
    if (mFirstCandidate < mEndCandidate && mCandidates[mFirstCandidate % window].time <= mTime - window)
        ++mFirstCandidate;
    while (mFirstCandidate < mEndCandidate && mCandidates[(mEndCandidate - 1) % window].gain >= inGain) --mEndCandidate;
    // After gains of 0.5, 0.8 and 0.6 the ring holds 0.5 and 0.6, and 0.6 takes over when 0.5
    // expires.
    mCandidates[mEndCandidate++ % window] = {mTime, inGain};
    return mCandidates[mFirstCandidate % window].gain;
}

// The mean over one window: it gets from 1 down to a needed gain within the look-ahead, and never lies above it when
// the peak leaves the delay.
double HardLimiter::SmoothGain(double inGain) {
    // With a window of 4 and a gain that drops from 1 to 0.5, four calls return 0.875, 0.75, 0.625
    // and 0.5.
    double& oldest = mRecentGains[static_cast<std::size_t>(mTime) % mRecentGains.size()];
    mReducedGains += (inGain < 1.0 ? 1 : 0) - (oldest < 1.0 ? 1 : 0);
    mGainSum += inGain - oldest;
    oldest = inGain;
    if (mReducedGains == 0) mGainSum = static_cast<double>(mRecentGains.size());  // rid of rounding: unity is exact
    return mGainSum / static_cast<double>(mRecentGains.size());
}

// A sample keeps the gain and the level that it came in with, so that a turn of either is smoothed like a peak.
void HardLimiter::ProcessChannels(const float* const* inChannels, float* const* outChannels, std::int32_t inCount) {
    const float maximum = dsp::DecibelsToGain(GetDisplayValue(kMaximumLevel));
    const float start = std::exchange(mInputGain, GetInputGain());
    const float step = (mInputGain - start) / static_cast<float>(inCount);
    // The share of the gap to 1 that closes per frame: 100 ms at 48000 Hz give about 1/4800, which
    // leaves some 37 percent of the gap after 100 ms.
    const double release = 1.0 - std::exp(-1000.0 / (GetDisplayValue(kRelease) * GetSampleRate()));
    const std::size_t window = mRecentGains.size();

    for (std::int32_t i = 0; i < inCount; ++i, ++mTime) {
        const std::size_t newest = static_cast<std::size_t>(mTime) % window;
        const std::size_t delayed = static_cast<std::size_t>(mTime + 1) % window;
        float peak = 0.0f;
        for (std::size_t c = 0; c < mDelay.size(); ++c) {
            // A frame is read from all channels before any of its output is written, so input and
            // output may be the same buffers.
            mDelay[c][newest] = inChannels[c][i] * (start + step * static_cast<float>(i + 1));
            peak = std::max(peak, std::fabs(mDelay[c][newest]));
        }
        mMaximums[newest] = maximum;
        const double needed = GetLowestGainInWindow(peak > maximum ? double{maximum} / peak : 1.0);
        mReleased = std::min(needed, mReleased + (1.0 - mReleased) * release);
        // The release only nears 1, and without this step mReducedGains would not get back to 0.
        // The minimum keeps a needed gain that itself lies just below 1.
        if (mReleased > kFullyReleased) mReleased = std::min(needed, 1.0);
        const double gain = SmoothGain(mReleased);
        for (std::size_t c = 0; c < mDelay.size(); ++c)
            outChannels[c][i] =
                std::clamp(static_cast<float>(mDelay[c][delayed] * gain), -mMaximums[delayed], mMaximums[delayed]);
    }
}

}  // namespace lumaudiofilters
