/*
 * Keeps the last seconds of rendered audio and cuts windows out of them, centred on a timeline
 * position, for frequency analysis. Process writes on the render side and gives up a block rather
 * than wait for the lock. ReadWindow first reads without the lock, using a change counter to
 * notice writes in between, and takes it only after repeated failures. The position and speed of
 * the newest block tie the stored frames to the timeline.
 */
#include "vtbackend/MixingEngine/meters/AnalysisTapComponent.h"

#include "vtbackend/core/AudioBuffer.h"
#include "vtbackend/core/SilenceUtils.h"

#include <algorithm>
#include <thread>
#include <utility>
#include <vector>

namespace vtb {

namespace {

constexpr std::uint32_t kLargestWindow = 65536;  // the largest FFT size offered
constexpr std::uint32_t kSeconds = 4;

}  // namespace

// Marks a write for readers without the lock: the counter is odd while one is under way and even
// otherwise. That holds only if writers exclude each other, so create it with the history lock
// held, and after the lock, so that the counter is even again before the lock is released.
class AnalysisTapComponent::Change {
public:
    explicit Change(std::atomic<std::uint64_t>& ioChanges) : mChanges(ioChanges) { mChanges.fetch_add(1); }
    ~Change() { mChanges.fetch_add(1); }
    Change(const Change&) = delete;
    Change& operator=(const Change&) = delete;

private:
    std::atomic<std::uint64_t>& mChanges;
};

void AnalysisTapComponent::SetAudioFormat(const zodedezezuriz::AudioFormat& inFormat) {
    AudioInplaceComponent::SetAudioFormat(inFormat);
    // Sample rate and channel count may have changed, so the next start has to size the history
    // anew.
    mHasMemory = false;
    if (mCollecting) StartCollectingFrequencyAnalysisData();
}

void AnalysisTapComponent::StartCollectingFrequencyAnalysisData() {
    // Prepared before the lock is taken, as Process drops blocks while it is held.
    std::vector<float> silence(kLargestWindow);
    if (const float* noise = SilenceUtils::GetNoiseBuffer(kLargestWindow))
        silence.assign(noise, noise + kLargestWindow);
    const std::vector<const float*> channels(GetHistoryChannelCount(), silence.data());

    const std::lock_guard lock(mHistoryLock);
    const Change change(mChanges);
    // Sized once per format, at 48000 Hz to 4 * 48000 + 65536 = 257536 frames. Later starts only
    // empty it.
    if (!std::exchange(mHasMemory, true))
        mHistory.Init(GetHistoryChannelCount(),
                      kSeconds * static_cast<std::uint32_t>(GetAudioFormat().GetSampleRate()) + kLargestWindow);
    mHistory.Reset();
    // Gives even the largest window enough frames before the first block arrives.
    mHistory.Write(channels.data(), kLargestWindow);
    // Set last, so that on the first start a reader without the lock is turned away until the
    // history is filled.
    mCollecting = true;
}

void AnalysisTapComponent::ProcessInplace(std::int64_t inPosition, AudioBuffer* ioBuffer, std::int64_t inCount,
                                          std::int64_t) {
    // Process gets bare pointers without a count, so the channels have to be checked here.
    if (ioBuffer->GetDataSize() != 0 && ioBuffer->GetChannelCount() >= GetHistoryChannelCount())
        Process(inPosition, ioBuffer->GetBufferPtr(), inCount);
}

void AnalysisTapComponent::Process(std::int64_t inPosition, const float* const* inChannels, std::int64_t inCount) {
    const std::unique_lock lock(mHistoryLock, std::try_to_lock);
    if (!lock) return;  // the history is being emptied, or read by somebody who couldn't keep up
    const Change change(mChanges);
    const float speed = mRequestedSpeed;
    mCurrentSpeed = speed;
    if (!mCollecting) return;
    mHistory.Write(inChannels, static_cast<std::uint32_t>(inCount));
    // The way covered on the timeline: 512 samples at speed 2 advance it by 1024, at speed -1 by
    // -512.
    const auto length = speed == 1.0f ? inCount : static_cast<std::int64_t>(static_cast<float>(inCount) * speed);
    mLastPosition = inPosition + length;
}

bool AnalysisTapComponent::ReadWindow(std::optional<std::int64_t> inCentre, std::uint32_t inLength,
                                      dsp::AudioBuffer& outWindow) const {
    constexpr int kAttempts = 4;
    for (int attempt = 0; attempt < kAttempts; ++attempt) {
        const std::uint64_t before = mChanges;
        const bool isRead = TryReadWindow(inCentre, inLength, outWindow);
        // An odd or changed counter means that a write overlapped the read, so even a failure is
        // discarded and tried again.
        if (before % 2 == 0 && mChanges == before) return isRead;
        std::this_thread::yield();
    }
    // Blocks come faster than they can be read, as they do offline. The history does without those of this moment.
    const std::lock_guard lock(mHistoryLock);
    return TryReadWindow(inCentre, inLength, outWindow);
}

bool AnalysisTapComponent::TryReadWindow(std::optional<std::int64_t> inCentre, std::uint32_t inLength,
                                         dsp::AudioBuffer& outWindow) const {
    const std::int64_t half = inLength / 2;
    // Without a centre the newest window is meant, whose middle lies half a length before the last
    // position, or after it when playing backwards.
    const std::int64_t newest = mLastPosition + (mCurrentSpeed < 0.0f ? half : -half);
    const auto offset = FindReadOffset(inCentre.value_or(newest), inLength);
    if (!offset) return false;
    outWindow.Init(GetHistoryChannelCount(), inLength);
    return mHistory.Read(outWindow.GetBuffersAsFloats(), *offset, inLength) == inLength;
}

/// Where the window centred on a position begins, counted from the oldest sample held.
std::optional<std::uint32_t> AnalysisTapComponent::FindReadOffset(std::int64_t inCentre, std::uint32_t inLength) const {
    if (!mCollecting) return {};
    const std::int64_t held = mHistory.GetValidFrames(), length = inLength;
    if (GetHistoryChannelCount() == 0 || length == 0 || held < length) return {};

    const float speed = mCurrentSpeed;
    const std::int64_t last = speed > 0.0f ? UnwrapLoop(mLastPosition, inCentre, held) : mLastPosition.load();
    // Positions stay whole numbers: a float holds no more than six minutes of them.
    const std::int64_t oldest = last - static_cast<std::int64_t>(static_cast<float>(held) * speed);
    // Played backwards, older samples have higher positions, so the comparison turns round.
    const auto isBeforeOldest = [=](std::int64_t inPosition) {
        return speed < 0.0f ? inPosition > oldest : speed > 0.0f && inPosition < oldest;
    };
    if (isBeforeOldest(inCentre)) return {};

    std::int64_t start = inCentre - length / 2;
    // A window whose centre is still held but whose beginning is gone is moved later, not refused.
    if (isBeforeOldest(start)) start = oldest;
    const bool isOneToOne = speed == 1.0f || speed == 0.0f;
    // Turns positions into frames. At speed 2 with 4000 frames held up to position 10000, the
    // oldest is at 2000, and a start at 6000 gives frame 2000. Speed 0 must not reach the
    // division.
    const std::int64_t offset =
        isOneToOne ? start - (last - held) : static_cast<std::int64_t>(static_cast<double>(start - oldest) / speed);
    // Near the newest sample the window is moved back to end with it. The earlier check that
    // enough frames are held keeps the bounds in order, as std::clamp requires.
    return static_cast<std::uint32_t>(std::clamp<std::int64_t>(offset, 0, held - length));
}

/// What is heard may lie just before the end of a loop while the newest sample is from the next round. Then the newest
/// one counts as if the timeline had gone on.
std::int64_t AnalysisTapComponent::UnwrapLoop(std::int64_t inLast, std::int64_t inCentre, std::int64_t inHeld) const {
    // In a loop from 1000 to 9000 with the newest sample at 1200, a centre of 8900 is from the
    // last round: the newest counts as 9200, 300 after it.
    const std::int64_t unwrapped = inLast + (GetEndOffset() - GetLoopBackTo());
    const bool isFromLastRound = inCentre > inLast && inCentre >= unwrapped - inHeld && inCentre <= unwrapped;
    return isFromLastRound ? unwrapped : inLast;
}

}  // namespace vtb
