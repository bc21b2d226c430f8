#pragma once

#include "vtbackend/MixingEngine/meters/AudioMeterComponentBase.h"
#include "vtbackend/MixingEngine/meters/MeterHistory.h"

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>

namespace vtb {

/// The correlation of two channels, one value for 1024 samples, read back smoothed.
class AudioPhaseMeterComponent : public AudioMeterComponentBase {
public:
    using Ptr = boost::intrusive_ptr<AudioPhaseMeterComponent>;

    using AudioMeterComponentBase::AudioMeterComponentBase;
    vidavad::UTF16String GetCompID() const override { return u"Velto.PhaseMeter"; }
    void InitMeter(const zodedezezuriz::AudioFormat& inFormat, std::int64_t inHistoryLength) override;
    void SetEnabled(bool inEnabled) { mEnabled = inEnabled; }
    void SetPhaseMeterChannelIndexes(std::int32_t inFirst, std::int32_t inSecond);
    /// -1 to 1, the mean of the last reads; 0 when nothing is known for the position.
    float GetPhaseMeterValue(std::int64_t inPosition);

    void Reset() override {
        AudioMeterComponentBase::Reset();
        mHistory.Reset();
    }
    using AudioMeterComponentBase::Process;
    void Process(std::int64_t inPosition, float** inChannels, std::int64_t inCount) override;

private:
    static constexpr std::size_t kSmoothedReads = 9;
    struct Sums {  // of the current window
        double a = 0.0, b = 0.0, aa = 0.0, bb = 0.0, ab = 0.0;
        std::int64_t count = 0;
    };

    void ScanPhase(float** inChannels, std::int64_t inOffset, std::int64_t inCount);
    float GetCorrelation() const;

    MeterHistory<std::atomic<float>> mHistory;
    Sums mSums;
    std::int64_t mWindowStart = 0;  ///< where the current window begins, in the direction of playback
    std::int64_t mPosition = 0;     ///< where the last block ended, in that direction

    // Reader
    std::array<float, kSmoothedReads> mReads{};
    std::size_t mReadPosition = 0;
    double mReadSum = 0.0;

    std::atomic<std::int32_t> mFirstChannel{0};
    std::atomic<std::int32_t> mSecondChannel{0};
    std::atomic<bool> mEnabled{false};
};

}  // namespace vtb
