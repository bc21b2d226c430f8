#pragma once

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
    void ProcessInplace(std::int64_t inPosition, AudioBuffer* ioBuffer, std::int64_t inCount,
                        std::int64_t inSequencePosition) override;

    virtual void Reset() { mSpeed = 1.0f; }
    /// Playback speed; negative when the timeline runs backwards.
    virtual void SetSpeed(float inSpeed) { mSpeed = inSpeed; }
    /// inChannels is null when the block holds no data.
    virtual void Process(std::int64_t inPosition, float** inChannels, std::int64_t inCount) = 0;

protected:
    float GetSpeed() const { return mSpeed; }
    /// Before a run. What a meter keeps takes memory, which one that never runs does without.
    virtual void PrepareHistory() {}
    void OnStarted(std::int64_t) override {
        PrepareHistory();
        Reset();
    }

private:
    std::atomic<float> mSpeed{1.0f};
};

}  // namespace vtb
