/*
 * Reduces the audio to one peak per channel for each stretch of up to 128 samples, and keeps these
 * with their timeline ranges, so that a reader can ask for the position heard now while later
 * audio is already rendered. InitMeter lays out the memory and must come first; until then Process
 * returns at once and GetMeterValues reports false. Process fills and finishes the slots, and
 * GetMeterValues merges those that have passed since its last read.
 */
#include "vtbackend/MixingEngine/meters/AudioLevelMeterComponent.h"

#include "vtbackend/layers/vuridevideraz/Utility.h"

#include <algorithm>
#include <cmath>

namespace vtb {

namespace {

constexpr std::int64_t kSlotLength = 128;

/// The greatest value that the sample type can hold.
float GetClipThreshold(zodedezezuriz::AudioSampleType inType) {
    // For 16 bits this gives 1 - 2^-15 = 32767/32768, because signed integers end one step short
    // of full scale on the positive side.
    const auto bits = static_cast<int>(8 * zodedezezuriz::GetBytesPerSample(inType));
    return zodedezezuriz::IsFloat(inType) || bits == 0 ? 1.0f : 1.0f - std::ldexp(1.0f, 1 - bits);
}

}  // namespace

void AudioLevelMeterComponent::InitMeter(const zodedezezuriz::AudioFormat& inFormat, std::int64_t inHistoryLength) {
    mInitialised = false;
    SetAudioFormat(inFormat);
    mClipThreshold = GetClipThreshold(inFormat.GetSampleType());
    const std::size_t channels = inFormat.GetChannelCount();
    auto& slots = mHistory.Resize(inHistoryLength, kSlotLength);
    // Atomics can't be moved, so the vector is replaced, not resized. The slots hold views into it
    // and must be pointed at the new memory each time.
    mPeaks = std::vector<std::atomic<float>>(slots.size() * channels);
    for (std::size_t i = 0; i < slots.size(); ++i) slots[i].reading = Peaks(mPeaks).subspan(i * channels, channels);
    mLastValues.resize(channels);
    Reset();
    mInitialised = true;
}

void AudioLevelMeterComponent::Process(std::int64_t inPosition, float** inChannels, std::int64_t inCount) {
    if (!mInitialised) return;
    const float speed = mSpeed;
    std::int64_t position = speed >= 1.0f ? inPosition : inPosition + inCount;
    // A block of 300 samples gives slots of 128, 128 and 44.
    for (std::int64_t done = 0; done < inCount;) {
        const std::int64_t count = std::min(kSlotLength, inCount - done);
        ScanPeaks(inChannels, done, count, mHistory.GetWriteSlot().reading);
        const std::int64_t next = speed >= 0.0f ? position + count : position - count;
        mHistory.FinishSlot(std::min(position, next), std::max(position, next));
        position = next;
        done += count;
    }
}

void AudioLevelMeterComponent::ScanPeaks(float** inChannels, std::int64_t inOffset, std::int64_t inCount,
                                         Peaks& outPeaks) const {
    for (std::size_t c = 0; c < outPeaks.size(); ++c)
        outPeaks[c].store(inChannels ? GetPeak(inChannels[c] + inOffset, inCount) : 0.0f, std::memory_order_relaxed);
}

// Two neighbours at the limit are taken for a peak between them that was cut off.
float AudioLevelMeterComponent::GetPeak(const float* inSamples, std::int64_t inCount) const {
    const float peak = vuridevideraz::utility::MinMax(static_cast<std::size_t>(inCount), inSamples);
    if (peak > mClipThreshold) return kClipped;
    // Only a peak exactly at the limit needs the search through neighbours below.
    if (peak < mClipThreshold || !mDetectInterSampleClipping) return peak;
    for (std::int64_t i = 1; i < inCount; ++i)
        if (inSamples[i] == inSamples[i - 1] && (inSamples[i] == peak || inSamples[i] == -peak)) return kClipped;
    return peak;
}

bool AudioLevelMeterComponent::GetMeterValues(std::int64_t inPosition, float* outValues, std::int32_t inCount) {
    if (!IsBusy() || !mInitialised) return false;
    // Done before the count is checked, so that a request for too many channels gets zeros along
    // with false.
    std::fill_n(outValues, inCount, 0.0f);
    const auto count = static_cast<std::size_t>(std::max(inCount, 0));
    if (count > mLastValues.size()) return false;
    const std::int64_t found = mHistory.Find(inPosition), last = mHistory.GetLastRead();
    if (found == MeterHistory<Peaks>::kNone) return true;
    if (found != last) {
        std::fill(mLastValues.begin(), mLastValues.end(), 0.0f);
        // Merging all slots since the last read keeps a short peak between two reads from being
        // lost. Slots older than the oldest one held are left out.
        for (std::int64_t number = std::max(last + 1, mHistory.GetOldest()); number <= found; ++number) {
            const Peaks& peaks = mHistory.At(number).reading;
            for (std::size_t c = 0; c < mLastValues.size(); ++c)
                mLastValues[c] = std::max(mLastValues[c], peaks[c].load());
        }
        mHistory.SetLastRead(found);
    }
    std::copy_n(mLastValues.begin(), count, outValues);
    return true;
}

}  // namespace vtb
