#pragma once

#include "vtbackend/layers/vidavad/RefCounting.h"
#include "vtbackend/layers/zedevirav/RealtimeMessage.h"
#include "vtbackend/layers/zodedezezuriz/Audio.h"
#include "vtbackend/MixingEngine/components/AudioLatencyChangedMixin.h"
#include "vtbackend/MixingEngine/components/RenderingContext.h"
#include "vtbackend/rendering/AudioTrackGroupRenderer.h"

#include <boost/function.hpp>
#include <boost/signals2/connection.hpp>
#include <boost/smart_ptr/intrusive_ptr.hpp>
#include <boost/smart_ptr/shared_array.hpp>

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>

namespace zedevirav {
class AudioPlaybackStream;
}

namespace vtb {

class AudioComponentGroup;
class AudioLevelMeterComponent;
class AudioPhaseMeterComponent;
class AudioSequence;
class FrequencyAnalysisComponent;
class PhaseScopeAnalysisComponent;

/// Renders a document, whichever kind it is: starts and stops its render graph, and hands out one block at a time.
///
///     renderer->Start(start, end, 0, blockSize, true, false);
///     for (…) renderer->GetAudioData(position, count, &channels, kAnyPort, false, false, false);
///     renderer->Stop();
///
/// Blocks are pulled by the device thread (playback) or by the worker of an operation (offline); that is the render
/// side. Everything else belongs to the control side. What changes the graph travels as a message and takes effect
/// before the next block; on a worker, which pulls the blocks itself, the setters of the transport act at once.
class AudioSequenceRenderer : public vidavad::utility::RefCountedObject, public AudioLatencyChangedMixin {
public:
    using Ptr = boost::intrusive_ptr<AudioSequenceRenderer>;
    using MessagePtr = boost::intrusive_ptr<zedevirav::RealtimeMessage>;
    using StreamPtr = boost::intrusive_ptr<zedevirav::AudioPlaybackStream>;

    static constexpr std::int32_t kAnyPort = AudioTrackGroupRenderer::kAnyPort;

    ~AudioSequenceRenderer() override;
    AudioSequenceRenderer(const AudioSequenceRenderer&) = delete;
    AudioSequenceRenderer& operator=(const AudioSequenceRenderer&) = delete;

    // Transport. Positions and lengths in samples.
    /// The last two arguments go to every component's Start. In playback, what comes behind the end is what follows the
    /// loop-back point.
    void Start(std::int64_t inStart, std::int64_t inEnd, std::int64_t inLoopBack, std::int32_t inBlockSize,
               bool inRenderAutomation, bool inOnlyWhenReading);
    void Start(std::int64_t inStart, const zedevirav::PlayOrder& inOrder, std::int32_t inBlockSize,
               bool inRenderAutomation, bool inOnlyWhenReading);
    /// Waits for a block that is being rendered. May be repeated.
    void Stop();
    virtual void Pause() { mPaused = true; }  ///< only a flag: players stop a renderer to pause it
    virtual void Unpause() { mPaused = false; }
    virtual bool IsPaused() const { return mPaused; }
    virtual bool IsRunning() const { return mRunning; }
    /// What an effect gave in this run was no sound, and was replaced by silence.
    bool HasSilencedEffect() const { return mContext->HasSilencedEffect(); }
    /// Playback goes on in another way.
    void SetPlayOrder(const zedevirav::PlayOrder& inOrder) { mTrackGroupRenderer->SetPlayOrder(inOrder); }
    /// The render side is about to jump.
    virtual void PrepareJump(std::int64_t inPosition);
    virtual void SetLoopBackTime(std::int64_t inPosition) { mTrackGroupRenderer->SetLoopBackTo(inPosition); }
    virtual void SetEndTime(std::int64_t inPosition) { mTrackGroupRenderer->SetEndOffset(inPosition); }
    virtual void SetComponentsProcessingRegion(std::int64_t inStart, std::int64_t inEnd) {
        mTrackGroupRenderer->SetComponentsProcessingRegion(inStart, inEnd);
    }
    virtual void SetPunchInTime(std::int64_t inPosition) { mTrackGroupRenderer->SetPunchInTime(inPosition); }
    virtual void SetPunchOutTime(std::int64_t inPosition) { mTrackGroupRenderer->SetPunchOutTime(inPosition); }
    virtual void SetInputOnly(bool inOnly) { mInputOnly = inOnly; }
    virtual bool IsInputOnly() const { return mInputOnly; }
    virtual void SetRecording(bool inRecording);
    bool IsRecording() const { return mRecording; }
    virtual void SetInputMonitoring(bool inOn) { mSilenceArmedTracks = !inOn; }
    void UpdateAutomationForRendering(std::int64_t inPosition);
    void SetBypassEffectsDelayAndAllRendering(bool inBypass);
    bool GetBypassEffectsDelayAndAllRendering() const {
        return mTrackGroupRenderer->GetBypassEffectsDelayAndAllRendering();
    }

    /// Render side. Renders a block into a buffer of the renderer's own, whose channels outChannels gets, or to the
    /// device when it is null. Nothing is rendered while the renderer starts or stops. Offline the answer is false when
    /// some audio could not be read, and is silent; in playback it tells whether a device port got data.
    virtual bool GetAudioData(std::int64_t inPosition, std::int64_t inCount, float*** outChannels,
                              std::int32_t inOutputPort, bool inReverse, bool inDeviceFadeIn, bool inDeviceFadeOut);
    /// Render side, before a block. Whoever scrubs hears the automation, and writes none.
    void SetIsScrubbing(bool inIs);
    /// Records what the device has kept, as the next block would do.
    void TakeInput();
    /// How many channels the renderer's own buffer has.
    std::uint64_t GetOutputChannelCount() const { return mOutputBuffer ? mOutputBuffer->GetChannelCount() : 0; }
    // Render side while it runs
    virtual void UpdateAutomation(std::int64_t) {}
    virtual void ResetMeter(float inSpeed);

    // Meters; level and phase are not measured in an offline renderer
    bool GetMeterValues(std::int64_t inPosition, float* outValues, std::int32_t inCount);
    float GetPhaseMeterValue(std::int64_t inPosition);
    void SetPhaseMeterOn(bool inOn);
    void SetPhaseMeterChannelIndexes(std::int32_t inFirst, std::int32_t inSecond);
    virtual FrequencyAnalysisComponent* GetFrequencyAnalysisComponent() const;
    virtual PhaseScopeAnalysisComponent* GetPhaseScopeAnalysisComponent() const;
    /// The meters start over with the next block.
    void ResetMetersForNextRenderCall(float inSpeed);

    // Start and stop fades, when the debug setting "VtBackEnd.FadeOnStartStop" asks for them
    /// True when there is a fade to wait for before Stop.
    bool StartFadeOut();
    bool HasActiveFade() const { return mFadeMessage && mTrackGroupRenderer->HasActiveStartStopFade(); }
    void CancelFade();

    // Latency
    std::int64_t GetTotalDelay() const;
    void UpdateLatencyCompensation();  ///< any thread that may post
    /// In playback, whoever has started the renderer sees to what must be rendered before a position: see
    /// AudioTrackGroupRenderer::GetLeadIn. It is read ahead like everything else. Offline, Start does it.
    std::int64_t GetLeadIn(std::int64_t inPosition) const { return mTrackGroupRenderer->GetLeadIn(inPosition); }
    /// Render side. 0: not now.
    std::int64_t RenderLeadIn(std::int64_t inPosition, std::int64_t inCount);
    /// Lets the timing take effect together with the change of the graph that the message carries.
    void AddLatencyCompensationMessage(zedevirav::RealtimeMultiMessage& ioMessage) const;

    // The graph
    virtual boost::intrusive_ptr<AudioSequence> GetSequence() const = 0;
    void PostMessage(MessagePtr inMessage);  ///< any thread, but one at a time: exchanges must arrive in their order
    void PostFunction(boost::function<void()> inFunction);  ///< runs on the render side
    /// At once, except on the main thread, where the render side does it before its next block.
    void PostFunctionOrCallWithRenderContext(boost::function<void()> inFunction);
    void PumpMessages() { GetMessageQueue()->PumpFromControlThread(); }
    boost::intrusive_ptr<zedevirav::RealtimeMessageQueue> GetMessageQueue() const;
    AudioTrackGroupRenderer* GetTrackGroupRenderer() { return mTrackGroupRenderer.get(); }
    AudioTrackGroupRenderer::Ptr GetTrackGroupRenderer() const { return mTrackGroupRenderer; }
    /// For each channel of a port its channel on the device. Null without such a port.
    boost::shared_array<int> GetInputChannelMap(std::uint32_t inPortID) const {
        return mTrackGroupRenderer->GetInputChannelMap(inPortID);
    }
    boost::shared_array<int> GetOutputChannelMap(std::uint32_t inPortID) const {
        return mTrackGroupRenderer->GetOutputChannelMap(inPortID);
    }
    StreamPtr GetPrefetchStream() const;
    void SetPrefetchStream(StreamPtr inStream);

protected:
    /// The stream reads ahead for the renderer and pulls it; null for offline rendering.
    AudioSequenceRenderer(RenderingContextID inID, StreamPtr inStream);

    /// Make the graph ready for a run, and end it. Nobody renders meanwhile.
    virtual void InitializeRendering(std::int64_t inStart, const zedevirav::PlayOrder& inOrder,
                                     std::int32_t inBlockSize, bool inRenderAutomation, bool inOnlyWhenReading) = 0;
    virtual void TerminateRendering() = 0;
    /// Render side: one block, into a buffer or, when it is null, to the device.
    virtual void RenderBlock(std::int64_t inPosition, std::int64_t inCount, AudioBuffer* outBuffer,
                             std::int32_t inOutputPort, bool inReverse, bool inDeviceFadeIn, bool inDeviceFadeOut);

    void SetTrackGroupRenderer(AudioTrackGroupRenderer::Ptr inGroup);
    /// For the tracks of that many channels, and blocks of the length that the application has set.
    void CreateOutputBuffer(std::uint64_t inChannelCount, std::int32_t inSampleRate);
    void CreateMeterComp(const zodedezezuriz::AudioFormat& inFormat);
    void CreateAnalysisComponents(const zodedezezuriz::AudioFormat& inFormat);
    void TakeMetersOf(const AudioSequenceRenderer& inOther, const zodedezezuriz::AudioFormat& inFormat);
    /// Those that there are, as they follow one another in the master track.
    AudioRenderTrack::ComponentList GetMeters() const;
    /// From the next block on the track hears and records another input.
    void PostInputPort(AudioRenderTrack& ioTrack, std::int32_t inPortID);
    void FillInitialDelay();
    /// All renderers of a document hear that the effects of a group change, but only one exchanges them: the one that
    /// runs the group, together with what else the message carries.
    void AddEffectsMessage(zedevirav::RealtimeMultiMessage& ioMessage, AudioComponentGroup& ioGroup,
                           const MessagePtr& inEffects) const;

    const boost::intrusive_ptr<RenderingContext>& GetRenderingContext() const { return mContext; }
    bool IsPlayback() const { return mContext->GetID() == kRenderingContext_Playback; }
    bool GetSilenceArmedTracks() const { return mSilenceArmedTracks; }
    const boost::intrusive_ptr<AudioLevelMeterComponent>& GetLevelMeter() const { return mLevelMeter; }
    const boost::intrusive_ptr<AudioPhaseMeterComponent>& GetPhaseMeter() const { return mPhaseMeter; }
    void SetMeters(boost::intrusive_ptr<AudioLevelMeterComponent> inLevel,
                   boost::intrusive_ptr<AudioPhaseMeterComponent> inPhase);

private:
    void StartFade(float inFrom, float inTo, bool inWaitForTheEnd);
    void OnTrackGroupLatencyChanged();
    void SetResetMetersPending(float inSpeed);

    const boost::intrusive_ptr<RenderingContext> mContext;
    boost::intrusive_ptr<AudioLevelMeterComponent> mLevelMeter;
    boost::intrusive_ptr<AudioPhaseMeterComponent> mPhaseMeter;
    boost::intrusive_ptr<FrequencyAnalysisComponent> mFrequencyAnalysis;
    boost::intrusive_ptr<PhaseScopeAnalysisComponent> mPhaseScope;
    AudioTrackGroupRenderer::Ptr mTrackGroupRenderer;  ///< without tracks when there is no document
    boost::signals2::scoped_connection mLatencyConnection;
    boost::intrusive_ptr<AudioTrackGroupRenderer::FadeMessage> mFadeMessage;
    StreamPtr mPrefetchStream;
    std::atomic<bool> mRunning{false}, mPaused{false}, mRecording{false};
    std::atomic<bool> mSilenceArmedTracks{false}, mInputOnly{false};

    std::mutex mRenderMutex;  ///< held while a block is rendered, and by Stop; the render side only tries it
    std::atomic<bool> mIsStarting{false};  ///< keeps blocks away like the mutex, while messages are pumped
    std::unique_ptr<AudioBuffer> mOutputBuffer;
    std::atomic<float> mMeterSpeed{1.0f};
    std::atomic<bool> mMeterResetPending{false};
};

}  // namespace vtb
