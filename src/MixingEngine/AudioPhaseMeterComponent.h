#pragma once

#include "MixingEngine/AudioMeterComponentBase.h"

#include <atomic>
#include <cstdint>
#include <vector>

namespace vtb {

/// The correlation of two channels, one value for 1024 samples, read back smoothed.
class AudioPhaseMeterComponent : public AudioMeterComponentBase {
public:
    using Ptr = boost::intrusive_ptr<AudioPhaseMeterComponent>;

    explicit AudioPhaseMeterComponent(const zodedezezuriz::AudioFormat& inFormat);
    vidavad::UTF16String GetCompID() const override;
    /// inHistoryLength: samples that must stay readable; 0 for the default. Not while rendering.
    void InitMeter(const zodedezezuriz::AudioFormat& inFormat, std::int32_t inHistoryLength);
    void SetEnabled(bool inEnabled) { mEnabled = inEnabled; }
    void SetPhaseMeterChannelIndexes(std::int32_t inFirst, std::int32_t inSecond);
    /// -1 to 1; 0 when nothing is known for the position.
    float GetPhaseMeterValue(std::int64_t inPosition);

    void Reset() override;
    using AudioMeterComponentBase::Process;
    void Process(std::int64_t inPosition, float** inChannels, std::int64_t inCount) override;

private:
    struct PhaseSlot {
        std::atomic<std::int64_t> start{0}, end{0};
        std::atomic<float> value{0.0f};
    };
    struct Sums {
        double a = 0.0, b = 0.0, aa = 0.0, bb = 0.0, ab = 0.0;
    };

    bool FindPhaseSlot(std::int64_t inPosition, std::int32_t& outIndex) const;
    void ScanPhase(float** inChannels, std::int64_t inOffset, std::int64_t inCount, std::atomic<float>& outValue);

    std::vector<PhaseSlot> mSlots;
    std::atomic<std::int32_t> mWriteSlot{0};
    std::atomic<std::int32_t> mLastReadSlot{-1};
    Sums mSums;  ///< of the current window
    std::uint32_t mSamplesInWindow = 0;
    std::vector<float> mSmoothing;  ///< the last reads
    std::size_t mSmoothingPosition = 0;
    double mSmoothingSum = 0.0;
    std::atomic<std::int32_t> mFirstChannel{0};
    std::atomic<std::int32_t> mSecondChannel{0};
    std::atomic<bool> mEnabled{false};
    std::atomic<bool> mInitialised{false};
};

}  // namespace vtb
