#pragma once

#include "vtbackend/layers/dsp/Samples.h"
#include "vtbackend/MixingEngine/components/AudioInplaceComponent.h"

#include <atomic>
#include <cstdint>
#include <mutex>
#include <optional>

namespace vtb {

/// A tap that keeps the last seconds of what passes, stamped with timeline positions, so that the user interface can
/// look at the audio around the sample that is heard now. It changes nothing.
///
/// The render side writes and never waits. Requests come from one thread, the main thread as a rule.
class AnalysisTapComponent : public AudioInplaceComponent {
public:
    using AudioInplaceComponent::AudioInplaceComponent;

    /// While nobody renders. What it has collected is of the old format, and forgotten.
    void SetAudioFormat(const zodedezezuriz::AudioFormat& inFormat) override;
    float GetParam(std::uint32_t) const override { return 0.0f; }
    void ProcessInplace(std::int64_t inPosition, AudioBuffer* ioBuffer, std::int64_t inCount,
                        std::int64_t inSequencePosition) override;
    using AudioInplaceComponent::Process;
    /// The same as ProcessInplace, for bare channels.
    void Process(std::int64_t inPosition, const float* const* inChannels, std::int64_t inCount);

    /// Begins with a history of noise far below hearing, so that a request made at once finds a full window. The first
    /// call takes the memory for it: most taps, as those of every offline run, are never looked at.
    void StartCollectingFrequencyAnalysisData();
    void StopCollectingFrequencyAnalysisData() { mCollecting = false; }
    bool IsCollecting() const { return mCollecting; }
    /// Playback speed from the next block on; negative when the timeline runs backwards.
    void SetSpeed(float inSpeed) { mRequestedSpeed = inSpeed; }

protected:
    std::uint32_t GetHistoryChannelCount() const { return static_cast<std::uint32_t>(Render_GetChannelCount()); }
    /// Reads the window centred on a position, or the newest samples without one. False when the history does not hold
    /// it.
    bool ReadWindow(std::optional<std::int64_t> inCentre, std::uint32_t inLength, dsp::AudioBuffer& outWindow) const;

private:
    class Change;  // marks the history as changing, for readers, who take no lock as a rule

    bool TryReadWindow(std::optional<std::int64_t> inCentre, std::uint32_t inLength, dsp::AudioBuffer& outWindow) const;
    std::optional<std::uint32_t> FindReadOffset(std::int64_t inCentre, std::uint32_t inLength) const;
    std::int64_t UnwrapLoop(std::int64_t inLast, std::int64_t inCentre, std::int64_t inHeld) const;

    std::atomic<float> mRequestedSpeed{1.0f};
    std::atomic<bool> mCollecting{false};

    mutable std::mutex mHistoryLock;  // for whoever writes what follows; the render side only tries it
    bool mHasMemory = false;
    dsp::MultiChannelDelayBuffer mHistory;       // not touched before the first collection
    std::atomic<std::int64_t> mLastPosition{0};  // on the timeline, just after the newest sample
    std::atomic<float> mCurrentSpeed{1.0f};      // of the last block
    std::atomic<std::uint64_t> mChanges{0};      // odd while the history is being written
};

}  // namespace vtb
