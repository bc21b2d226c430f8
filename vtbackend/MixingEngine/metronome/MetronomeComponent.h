#pragma once

#include "vtbackend/MixingEngine/components/AudioInplaceComponent.h"
#include "vtbackend/MixingEngine/metronome/MetronomeSequencer.h"

#include <atomic>
#include <cstdint>
#include <mutex>

namespace vtb {

/// The source of the metronome track: while switched on, it writes clicks into the block whenever the timeline plays at
/// normal speed. Its settings last for its life and count from the next block on.
class MetronomeComponent : public AudioInplaceComponent {
public:
    using Ptr = boost::intrusive_ptr<MetronomeComponent>;

    explicit MetronomeComponent(const zodedezezuriz::AudioFormat& inFormat);
    vidavad::UTF16String GetCompID() const override { return u"Velto.Metronome"; }

    MetronomePatternData GetMetronomePatternData() const;
    /// The pattern brings its own sample rate.
    void SetMetronomePatternData(const MetronomePatternData& inPattern);
    MetronomeSoundType GetMetronomeSoundType() const;
    /// Converts the sounds on the calling thread when the sample rate asks for it.
    void SetMetronomeSoundType(MetronomeSoundType inType);
    void SetMetronomeEnabled(bool inEnabled) { mEnabled = inEnabled; }
    bool GetMetronomeEnabled() const { return mEnabled; }
    void SetSpeed(float inSpeed) { mSpeed = inSpeed; }

    /// Does not begin a run of the base: the component never follows automation and is never busy.
    void Start(std::int64_t inStart, std::int64_t inEnd, std::int64_t inLoopBackTo, bool inRenderAutomation,
               bool inScrubbing, boost::intrusive_ptr<RenderingContext> inContext) override;
    float GetParam(std::uint32_t) const override { return 0.0f; }
    void ProcessInplace(std::int64_t inPosition, AudioBuffer* ioBuffer, std::int64_t inCount,
                        std::int64_t inSequencePosition) override;
    using AudioInplaceComponent::Process;
    /// The same as ProcessInplace, for as many bare channels as the component has.
    void Process(std::int64_t inPosition, float* const* outChannels, std::int64_t inCount);

private:
    void Render(std::int64_t inPosition, float* const* outChannels, std::size_t inChannelCount, std::int64_t inCount);

    std::atomic<float> mSpeed{1.0f};
    std::atomic<bool> mEnabled{false};
    std::atomic<bool> mScrubbing{false};

    // What follows changes under both locks, so each side reads it under its own, and a question of the control side
    // never costs a click. The render side only tries its lock.
    mutable std::mutex mSettingsLock;
    std::mutex mRenderLock;
    const MetronomeSequencer::Ptr mSequencer;
    MetronomeSoundType mSoundType = kMetronomeSoundType_Sticks;
};

}  // namespace vtb
