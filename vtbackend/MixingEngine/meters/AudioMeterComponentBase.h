#pragma once

#include "vtbackend/core/AudioBuffer.h"
#include "vtbackend/MixingEngine/components/AudioInplaceComponent.h"

#include <atomic>
#include <cstdint>

namespace vtb {

/// A tap that records what passes, stamped with timeline positions, so that the user interface can ask for the level of
/// the sample that is heard now. The render side writes, one reader on the main thread reads; neither waits.
class AudioMeterComponentBase : public AudioInplaceComponent {
public:
    using AudioInplaceComponent::AudioInplaceComponent;

    float GetParam(std::uint32_t) const override { return 0.0f; }
    void ProcessInplace(std::int64_t inPosition, AudioBuffer* ioBuffer, std::int64_t inCount, std::int64_t) override {
        // While formats change, the buffer may for a moment have fewer channels than the meter.
        const bool hasAll = Render_GetChannelCountIn(*ioBuffer) == Render_GetChannelCount();
        Process(inPosition, hasAll && ioBuffer->GetDataSize() != 0 ? ioBuffer->GetBufferPtr() : nullptr, inCount);
    }

    virtual void Reset() { mSpeed = 1.0f; }
    /// Playback speed; negative when the timeline runs backwards.
    virtual void SetSpeed(float inSpeed) { mSpeed = inSpeed; }
    /// inChannels is null when the block holds no data.
    virtual void Process(std::int64_t inPosition, float** inChannels, std::int64_t inCount) = 0;
    /// inHistoryLength: samples that must stay readable; 0 for the default, which a run makes by itself. Not
    /// while rendering.
    virtual void InitMeter(const zodedezezuriz::AudioFormat& inFormat, std::int64_t inHistoryLength) = 0;

protected:
    void OnStarted(std::int64_t) override {
        if (!mInitialised) InitMeter(GetAudioFormat(), 0);  // one that never runs does without the memory
        Reset();
    }

    std::atomic<float> mSpeed{1.0f};
    std::atomic<bool> mInitialised{false};
};

}  // namespace vtb
