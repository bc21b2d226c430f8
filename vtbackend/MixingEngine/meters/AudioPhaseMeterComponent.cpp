/*
 * Computes how alike two channels are, as a correlation for windows of 1024 samples. The render
 * side calls Process, which cuts its blocks into windows, adds up sums in ScanPhase and publishes
 * a finished reading with its stretch of the timeline to mHistory. The reader calls
 * GetPhaseMeterValue, which looks a position up there and smooths over its last nine reads.
 * InitMeter has to run first, while neither side is at work, because it replaces the slots.
 */
#include "vtbackend/MixingEngine/meters/AudioPhaseMeterComponent.h"

#include <algorithm>
#include <cmath>

namespace vtb {

namespace {
constexpr std::int64_t kWindowLength = 1024;
constexpr std::int64_t kDefaultHistory = 131072;
constexpr double kNearSilence = 0.1;  // draws the correlation of almost silent windows towards 0
}  // namespace

void AudioPhaseMeterComponent::InitMeter(const zodedezezuriz::AudioFormat& inFormat, std::int64_t inHistoryLength) {
    mInitialised = false;
    SetAudioFormat(inFormat);
    SetSpeed(1.0f);
    // The default of 131072 samples needs 128 windows, which the history raises to its minimum of
    // 1024 slots.
    mHistory.Resize(inHistoryLength == 0 ? kDefaultHistory : inHistoryLength, kWindowLength);
    mSums = {};
    mReads = {};
    mReadPosition = 0;
    mReadSum = 0.0;
    mInitialised = true;
}

void AudioPhaseMeterComponent::SetPhaseMeterChannelIndexes(std::int32_t inFirst, std::int32_t inSecond) {
    mFirstChannel = inFirst;
    mSecondChannel = inSecond;
}

void AudioPhaseMeterComponent::Process(std::int64_t inPosition, float** inChannels, std::int64_t inCount) {
    if (!mInitialised || !mEnabled || mFirstChannel == mSecondChannel) return;
    const float speed = mSpeed;
    std::int64_t position = speed >= 1.0f ? inPosition : inPosition + inCount;
    // After a jump, as at the end of a loop, the window would stand for all that lies between.
    if (position != mPosition) mWindowStart = position;
    // A block may end a window and begin the next. With blocks of 480, the third gives 64 samples
    // to the first window (480 + 480 + 64 = 1024) and 416 to the second.
    for (std::int64_t done = 0; done < inCount;) {
        const std::int64_t count = std::min(kWindowLength - mSums.count, inCount - done);
        if (mSums.count == 0) mWindowStart = position;
        // Without channels, or with an index out of range, mSums.count stands still: the position
        // moves on, but no reading is made.
        if (inChannels) ScanPhase(inChannels, done, count);
        position += speed >= 0.0f ? count : -count;
        done += count;
        if (mSums.count < kWindowLength) continue;
        mHistory.GetWriteSlot().reading = GetCorrelation();
        // Backwards the window starts at its higher end, while Find needs start below end.
        mHistory.FinishSlot(std::min(mWindowStart, position), std::max(mWindowStart, position));
        mSums = {};
    }
    mPosition = position;
}

void AudioPhaseMeterComponent::ScanPhase(float** inChannels, std::int64_t inOffset, std::int64_t inCount) {
    // Loaded once, so a change of channels cannot split this run.
    const std::int32_t first = mFirstChannel, second = mSecondChannel;
    const auto channelCount = static_cast<std::int32_t>(Render_GetChannelCount());
    if (first < 0 || second < 0 || first >= channelCount || second >= channelCount) return;
    for (std::int64_t i = inOffset; i < inOffset + inCount; ++i) {
        const float a = inChannels[first][i], b = inChannels[second][i];
        mSums.a += a;
        mSums.b += b;
        mSums.aa += a * a;
        mSums.bb += b * b;
        mSums.ab += a * b;
    }
    mSums.count += inCount;
}

// Pearson's correlation from running sums: equal channels give 1, inverted ones -1, and digital
// silence 0 / 0.1 = 0. For two equal channels with a scale of 0.05 the result is 0.05 / 0.15,
// about 0.33.
float AudioPhaseMeterComponent::GetCorrelation() const {
    constexpr double n = kWindowLength;
    const double spread = (n * mSums.aa - mSums.a * mSums.a) * (n * mSums.bb - mSums.b * mSums.b);
    double scale = std::sqrt(std::max(spread, 0.0));  // rounding can carry it below 0
    if (scale < kNearSilence) scale += kNearSilence;
    const double correlation = (n * mSums.ab - mSums.a * mSums.b) / scale;
    return std::isfinite(correlation) ? static_cast<float>(correlation) : 0.0f;  // a damaged sample tells nothing
}

float AudioPhaseMeterComponent::GetPhaseMeterValue(std::int64_t inPosition) {
    if (!IsBusy() || !mInitialised) return 0.0f;
    const std::int64_t found = mHistory.Find(inPosition);
    if (found < 0) return 0.0f;
    const float value = mHistory.At(found).reading;
    // A running sum over a ring: the new value replaces the oldest. The ring starts with zeros, so
    // a first read of 0.9 returns 0.1. Smoothing goes by calls, not by time.
    mReadSum += value - mReads[mReadPosition];
    mReads[mReadPosition] = value;
    mReadPosition = (mReadPosition + 1) % kSmoothedReads;
    return static_cast<float>(mReadSum / kSmoothedReads);
}

}  // namespace vtb
