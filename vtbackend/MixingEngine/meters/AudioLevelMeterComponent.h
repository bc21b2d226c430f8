#pragma once

#include "vtbackend/MixingEngine/meters/AudioMeterComponentBase.h"
#include "vtbackend/MixingEngine/meters/MeterHistory.h"

#include <atomic>
#include <cstdint>
#include <span>
#include <vector>

namespace vtb {

/// Peaks and clipping of each channel, in steps of 128 samples.
class AudioLevelMeterComponent : public AudioMeterComponentBase {
public:
    using Ptr = boost::intrusive_ptr<AudioLevelMeterComponent>;
    static constexpr float kClipped = 5.0f;  ///< the reading of a channel that clipped

    using AudioMeterComponentBase::AudioMeterComponentBase;
    vidavad::UTF16String GetCompID() const override { return u"Velto.LevelMeter"; }
    void InitMeter(const zodedezezuriz::AudioFormat& inFormat, std::int64_t inHistoryLength) override;
    /// The highest peak of each channel, 1 for full scale, since the last read, up to a position. False while the meter
    /// does not run or has fewer channels.
    bool GetMeterValues(std::int64_t inPosition, float* outValues, std::int32_t inCount);
    void EnableInterSampleClippingDetection(bool inEnable) { mDetectInterSampleClipping = inEnable; }
    bool IsInterSampleClippingDetectionEnabled() const { return mDetectInterSampleClipping; }

    void Reset() override {
        AudioMeterComponentBase::Reset();
        mHistory.Reset();
    }
    using AudioMeterComponentBase::Process;
    void Process(std::int64_t inPosition, float** inChannels, std::int64_t inCount) override;

private:
    using Peaks = std::span<std::atomic<float>>;  ///< one for each channel

    void ScanPeaks(float** inChannels, std::int64_t inOffset, std::int64_t inCount, Peaks& outPeaks) const;
    float GetPeak(const float* inSamples, std::int64_t inCount) const;

    float mClipThreshold = 1.0f;
    MeterHistory<Peaks> mHistory;
    std::vector<std::atomic<float>> mPeaks;  ///< of the whole history: thousands of small blocks would take their time
    std::vector<float> mLastValues;          ///< of the last read; only the reader touches them
    std::atomic<bool> mDetectInterSampleClipping{true};
};

}  // namespace vtb
