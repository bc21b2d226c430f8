#pragma once

#include "vtbackend/layers/vidavad/CallEach.h"
#include "vtbackend/layers/vidavad/Locks.h"
#include "vtbackend/PlayerSupport/MeteredPlaybackStream.h"
#include "vtbackend/rendering/AudioSequenceRenderer.h"

#include <boost/function.hpp>
#include <boost/signals2.hpp>

#include <atomic>
#include <cstdint>

namespace vtb {

class FrequencyAnalysisComponent;
class PhaseScopeAnalysisComponent;

/// Plays a document through its renderer, which it starts, stops and keeps in the range that is played.
///
/// The device thread pulls blocks; it only tries the stream lock, so a block is left out when the control thread holds
/// it. Effects whose latency is too long to follow a changed speed are bypassed until the speed is normal again.
///
/// A subclass makes the renderer, pulls it and calls the player library's Start after this one.
class AudioSequencePlaybackStream : public MeteredPlaybackStream {
public:
    using StreamPtr = boost::intrusive_ptr<zedevirav::AudioPlaybackStream>;
    using PunchedInSignal = boost::signals2::signal<void(std::int64_t), vidavad::utility::CallEach>;
    /// Gets position and length of each block, on the device thread.
    using TimecodeBroadcaster = boost::function<void(std::int64_t, std::int64_t)>;

    explicit AudioSequencePlaybackStream(StreamPtr inPrefetchStream);
    ~AudioSequencePlaybackStream() override;

    AudioSequenceRenderer::Ptr GetAudioSequenceRenderer() const { return mSequenceRenderer; }
    boost::signals2::connection ConnectPunchedIn(const PunchedInSignal::slot_type& inSlot);
    /// Returns when the old one is no longer called.
    void SetTimecodeBroadcasterCallback(TimecodeBroadcaster inBroadcaster);

    void StartPending() override;
    void Start() override;
    void StartScrubbing() override;
    void Pause() override;
    void Unpause() override;
    void Stop(bool inNotify) override;
    void StopScrubbing() override;
    void SetSpeed(float inSpeed) override;
    void SetPosition(std::int64_t inPosition) override;
    void Process() override;
    void SetPunchInTime(std::int64_t inTime) override;
    void SetPunchOutTime(std::int64_t inTime) override;
    std::int64_t GetTotalDelay() const override { return mSequenceRenderer->GetTotalDelay(); }
    std::int64_t GetLeadIn(std::int64_t inPosition) const override { return mSequenceRenderer->GetLeadIn(inPosition); }
    std::int64_t RenderLeadIn(std::int64_t inPosition, std::int64_t inCount) override {
        return mSequenceRenderer->RenderLeadIn(inPosition, inCount);
    }
    void UpdateAutomation(std::int64_t inPosition) override {
        mSequenceRenderer->UpdateAutomationForRendering(inPosition);
    }
    void TakeInput() override { mSequenceRenderer->TakeInput(); }
    zedevirav::PlayListData GetPlayList() const override;

    bool GetMeterValues(std::int64_t inPosition, float* outValues, int inCount) override {
        return mSequenceRenderer->GetMeterValues(inPosition, outValues, inCount);
    }
    virtual void PostFunction(boost::function<void()> inFunction);
    virtual void SetInputOnly(bool inOnly) { mSequenceRenderer->SetInputOnly(inOnly); }
    virtual bool IsInputOnly() const { return mSequenceRenderer->IsInputOnly(); }
    virtual float GetPhaseMeterValue(std::int64_t inPosition) {
        return mSequenceRenderer->GetPhaseMeterValue(inPosition);
    }
    virtual void SetPhaseMeterChannelIndexes(int inFirst, int inSecond) {
        mSequenceRenderer->SetPhaseMeterChannelIndexes(inFirst, inSecond);
    }
    virtual void SetPhaseMeterOn(bool inOn) { mSequenceRenderer->SetPhaseMeterOn(inOn); }
    virtual FrequencyAnalysisComponent* GetFrequencyAnalysisComponent() {
        return mSequenceRenderer->GetFrequencyAnalysisComponent();
    }
    virtual PhaseScopeAnalysisComponent* GetPhaseScopeAnalysisComponent() {
        return mSequenceRenderer->GetPhaseScopeAnalysisComponent();
    }
    virtual bool HasSignificantDelay() const { return IsSignificantDelay(GetTotalDelay()); }
    virtual void RemoveComponents();
    virtual void ReAddComponents();

protected:
    void SetAudioSequenceRenderer(AudioSequenceRenderer::Ptr inRenderer) { mSequenceRenderer = std::move(inRenderer); }
    const StreamPtr& GetPrefetchStream() const { return mPrefetchStream; }
    void SendPunchedInSignal(std::int64_t inPosition) { mPunchedIn(inPosition); }
    void NotifyMediaChanged();  // the player starts anew from where it is
    /// A latency of more than a tenth of a second.
    bool IsSignificantDelay(std::int64_t inDelay) const { return inDelay >= 1 && GetTimeScale() / inDelay < 10; }
    /// After a pause. The clock stands until the player library's Unpause.
    void RestartRenderer();

    void FollowOrder(const zedevirav::PlayOrder& inOrder) override;
    bool GetAudioDataImpl(int inSource, std::int64_t inPosition, std::int64_t inCount, float*** outBuffers) override;
    /// Pulls a block out of the renderer. With the stream lock.
    bool Render(std::int64_t inPosition, std::int64_t inCount);

    vidavad::threads::RecursiveMutex mStreamLock;

private:
    bool IsAtRest() const { return !IsUnderWay() || IsPaused(); }
    void ChooseComponents();
    void StartRenderer(std::int64_t inPosition, std::int64_t inBlockSize, bool inIsScrubbing);

    AudioSequenceRenderer::Ptr mSequenceRenderer;
    zedevirav::PlayOrder mOrder;  // that the renderer plays
    std::atomic<bool> mAreComponentsRemoved{false};
    TimecodeBroadcaster mTimecodeBroadcaster;  // guarded by the stream lock
    const StreamPtr mPrefetchStream;
    PunchedInSignal mPunchedIn;
};

}  // namespace vtb
