#pragma once

#include "MixingEngine/AudioMeterComponentBase.h"

#include <atomic>
#include <cstdint>
#include <vector>

namespace vtb {

/// Peaks and clipping of each channel, in steps of 128 samples.
class AudioLevelMeterComponent : public AudioMeterComponentBase {
public:
    using Ptr = boost::intrusive_ptr<AudioLevelMeterComponent>;

    explicit AudioLevelMeterComponent(const zodedezezuriz::AudioFormat& inFormat);
    vidavad::UTF16String GetCompID() const override;
    /// inHistoryLength: samples that must stay readable; 0 for the default. Not while rendering.
    void InitMeter(const zodedezezuriz::AudioFormat& inFormat, std::int64_t inHistoryLength);
    /// The highest peak of each channel since the last read, up to a position; 5.0 for a channel that clipped.
    /// False while the meter does not run or has fewer channels.
    bool GetMeterValues(std::int64_t inPosition, float* outValues, std::int32_t inCount);
    void EnableInterSampleClippingDetection(bool inEnable) { mDetectInterSampleClipping = inEnable; }
    bool IsInterSampleClippingDetectionEnabled() const { return mDetectInterSampleClipping; }

    void Reset() override;
    using AudioMeterComponentBase::Process;
    void Process(std::int64_t inPosition, float** inChannels, std::int64_t inCount) override;

private:
    struct PeakSlot {
        std::atomic<std::int64_t> start{0}, end{0};  ///< timeline positions; equal: never written
        std::atomic<bool> valid{false};              ///< written since the last reset
    };

    bool FindSlot(std::int64_t inPosition, std::int32_t& outIndex) const;
    void ScanPeaks(float** inChannels, std::int64_t inOffset, std::int64_t inCount, std::atomic<float>* outPeaks) const;
    bool FindLevels(std::int32_t inSlot, std::int32_t inCount, float* ioValues) const;
    void ResetSlot(std::int32_t inSlot);
    std::int32_t GetSlotCount() const { return static_cast<std::int32_t>(mSlots.size()); }

    std::int64_t mSlotLength;
    float mClipThreshold = 1.0f;
    std::vector<PeakSlot> mSlots;
    std::vector<std::atomic<float>> mPeaks;   ///< one row of channels for each slot
    std::atomic<std::int32_t> mWriteSlot{0};  ///< published when the slot before it is complete
    std::atomic<std::int32_t> mLastReadSlot{-1};
    std::vector<float> mLastValues;
    std::atomic<bool> mInitialised{false};
    std::atomic<bool> mDetectInterSampleClipping{true};
};

}  // namespace vtb
