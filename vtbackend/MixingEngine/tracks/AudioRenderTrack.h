#pragma once

#include "vtbackend/core/AudioBuffer.h"
#include "vtbackend/core/InputMonitoringMode.h"
#include "vtbackend/layers/vidavad/RefCounting.h"
#include "vtbackend/layers/zedevirav/RealtimeMessage.h"
#include "vtbackend/layers/zodedezezuriz/Audio.h"
#include "vtbackend/MixingEngine/components/AudioComponent.h"
#include "vtbackend/MixingEngine/components/AudioLatencyChangedMixin.h"
#include "vtbackend/MixingEngine/components/RenderingContext.h"
#include "vtbackend/MixingEngine/components/RenderRun.h"
#include "vtbackend/MixingEngine/components/RenderSlot.h"
#include "vtbackend/MixingEngine/components/SideChainInput.h"

#include <boost/signals2/connection.hpp>
#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <atomic>
#include <cstdint>
#include <list>
#include <map>
#include <memory>
#include <mutex>
#include <vector>

namespace dsp {
class GainTransition;
}

namespace vtb {

class AudioBufferCache;
class AudioContentWriter;
class AudioLevelMeterComponent;
class AudioTrackOutput;
struct WorkBuffers;

/// The node of a render graph that stands for one track: a chain of components, and the outputs and sends that these
/// carry to other tracks. What the whole graph has in common stands in the run of its context.
///
/// The control side changes the track by messages only; their factories are below. A message changes the control copies
/// when it is posted, and the render copies in one step at the start of a later cycle. Chain, work buffers and delay
/// lines are built by the control side and exchanged whole; what they replace goes back with the message. These must
/// arrive in the order in which they were posted, so whoever owns the renderer sees to it that one thread at a time
/// posts to its tracks. Meanwhile another may run the control phases of earlier messages: mControlLock guards the
/// control copies. It is taken before that of a destination, and not held while a component starts or stops or a signal
/// is raised.
///
/// The render side asks each track for its block once a cycle, in the order of their dependencies, and never waits.
/// What is marked "set-up" is called by the control side while the render side does not reach the track.
class AudioRenderTrack : public vidavad::utility::RefCountedObject, public AudioLatencyChangedMixin {
public:
    using Ptr = boost::intrusive_ptr<AudioRenderTrack>;
    using MessagePtr = boost::intrusive_ptr<zedevirav::RealtimeMessage>;
    using ComponentList = std::list<AudioComponent::Ptr>;
    using OutputList = std::list<AudioTrackOutput*>;
    using MeterPtr = boost::intrusive_ptr<AudioLevelMeterComponent>;

    static constexpr std::int64_t kFadeDuration = 128;  ///< samples, of every ramp where a track gets heard or silent
    static constexpr std::uint32_t kNoPort = 0xFFFFFFFF;

    AudioRenderTrack(const zodedezezuriz::AudioFormat& inFormat, boost::intrusive_ptr<RenderingContext> inContext);
    ~AudioRenderTrack() override;
    AudioRenderTrack(const AudioRenderTrack&) = delete;
    AudioRenderTrack& operator=(const AudioRenderTrack&) = delete;

    // Set-up
    /// Ends the run that PrepAudioData began, but not that of components which another track of the graph runs.
    virtual void Reset();
    /// Joins the run of the context, which is at this position. What is busy in this renderer, as when a track is
    /// removed and inserted again while it plays, goes on as it runs, with its delay lines; what is busy in another one
    /// is not touched.
    virtual void PrepAudioData(std::int64_t inPosition);
    virtual void ResetAudioData() {}
    void SetTrackID(std::uint32_t inID) { mTrackID = inID; }
    /// The format in which the device port of this track is opened.
    void SetOutputFormat(const zodedezezuriz::AudioFormat& inFormat) { mOutputFormat = inFormat; }
    /// Not owned. Gets what is recorded.
    void SetContentWriter(AudioContentWriter* inWriter) { mContentWriter = inWriter; }
    virtual void SetBypassEffectsDelayAndAllRendering(bool inBypass);
    /// An idle track stays in its group, but is left out of the next render list.
    void SetIdle(bool inIdle) { mIdle = inIdle; }
    bool IsIdle() const { return mIdle; }

    // Control side
    /// In the chain as last posted. Other renderers may have the component in theirs, too.
    bool HasComponent(const AudioComponent::Ptr& inComponent) const;
    /// Outputs and sends in the order of the chain.
    virtual OutputList GetDependents() const;
    /// Takes the destination away from every output that still belongs to this track, or from all that lead to a track.
    void RemoveDestinationTracks();
    void RemoveTrackFromOutputs(Ptr inTrack);
    // Latency in samples: of the chain; of the slowest way from here to the end of the graph with it. All words for it
    // are drawn in AudioTrackGroupRenderer.Latency.cpp.
    std::int64_t CalculateProcessDelay() const { return SumChain(&AudioComponent::GetInitialDelay); }
    std::int64_t CalculateTotalDelay() const;
    virtual std::int64_t CalculateTotalDelayCapacity() const;

    // Messages
    /// The added components go, as one block, before or after the anchor, or to the end without one. A component in
    /// both lists is moved.
    MessagePtr CreateChangeAudioComponentsMessage(const ComponentList& inRemoved, const ComponentList& inAdded,
                                                  AudioComponent::Ptr inAnchor, bool inInsertBefore);
    MessagePtr CreateAddComponentMessage(AudioComponent::Ptr inComponent, AudioComponent::Ptr inAnchor,
                                         bool inInsertBefore);
    MessagePtr CreateRemoveComponentMessage(AudioComponent::Ptr inComponent);
    /// The level meter must also be a member of the chain.
    MessagePtr CreateSetMeterComponentMessage(MeterPtr inMeter);
    MessagePtr CreateSetMeterIsLastComponentMessage(bool inIsLast);
    /// Also moves the meter: to the front while input is monitored. inForce: even if the mode stays.
    MessagePtr CreateSetInputMonitoringModeMessage(InputMonitoringMode inMode, bool inForce);
    MessagePtr CreateArmForRecordMessage(bool inArmed);
    MessagePtr CreateSetRecordMessage(bool inRecording);
    MessagePtr CreateSetInputPortMessage(std::uint32_t inPort);
    MessagePtr CreateSetOutputPortMessage(std::uint32_t inPort);
    /// A frozen track plays finished audio: its components rest, except for mute, output and, with inKeepFader, fader.
    MessagePtr CreateSetTrackFreezeMessage(bool inFreeze, bool inKeepFader);
    /// Times the outputs anew, so that all ways into a destination arrive together. To be posted for all tracks at
    /// once.
    virtual MessagePtr CreateSetOutputDelayMessage();

    // Render side
    /// 0 for the first caller of a cycle, who then renders the track; 1 for the others.
    virtual std::int32_t IsProcessed() { return mProcessed.exchange(1); }
    virtual void ResetProcessState() { mProcessed = 0; }
    /// Renders a block and delivers it to side chains and destination tracks. True when there is a main output that
    /// leads to no track: outLine then gets its delay line. inLeadIn: samples from here to where playback begins.
    virtual bool GetAudioData(std::int64_t inPosition, AudioBufferCache** outLine, std::int64_t inCount, bool inReverse,
                              std::int64_t inLeadIn = 0);
    /// Mixes a block into the input of this cycle; one pointer for each channel of the track's format.
    virtual void AddToAudioInput(float** inChannels, std::int64_t inCount);
    /// The context has a new run: tells the components of it.
    virtual void FollowRun();
    virtual void UpdateAutomation(std::int64_t inPosition);
    void ResetMeter(float inSpeed);
    void SetNeedsInitialDelayFilled(bool inNeeds) { mNeedsInitialDelayFilled = inNeeds; }
    void SetRecord_Render(bool inRecording) { mRecording = inRecording; }

    const zodedezezuriz::AudioFormat& GetTrackFormat() const { return mTrackFormat; }
    const zodedezezuriz::AudioFormat& GetBufferFormat() const { return mBufferFormat; }
    const zodedezezuriz::AudioFormat& GetOutputFormat() const { return mOutputFormat; }
    std::uint32_t GetTrackID() const { return mTrackID; }
    std::uint32_t GetInputPortID() const { return mInputPort.control; }
    std::uint32_t GetOutputPortID() const { return mOutputPort.control; }
    std::uint32_t GetInputPortID_Render() const { return mInputPort.render; }
    std::uint32_t GetOutputPortID_Render() const { return mOutputPort.render; }
    InputMonitoringMode GetControlThreadInputMonitoringMode() const { return mMonitoringMode; }
    InputMonitoringMode GetRenderThreadInputMonitoringMode() const { return mMonitoringModeRender; }
    bool GetMonitorInputOnly() const { return mContext->GetRun()->monitorsInputOnly; }
    bool IsArmedForRecord() const { return mArmedForRecord; }
    bool IsRecording() const { return mRecording; }
    bool IsRendering() const { return mRendering; }
    bool GetNeedsInitialDelayFilled() const { return mNeedsInitialDelayFilled; }
    AudioContentWriter* GetContentWriter() const { return mContentWriter; }
    std::int64_t GetCurrentRenderPosition() const { return mCurrentRenderPosition; }
    std::int64_t GetEndOffset() const { return mContext->GetRun()->GetEnd(); }
    std::int64_t GetLoopBackTo() const { return mContext->GetRun()->GetLoopBackTo(); }
    std::int64_t GetMaxProcessingBlockSize() const { return mContext->GetRun()->blockSize; }

protected:
    virtual bool HasContent() { return false; }
    virtual bool IsContentTrack() const { return false; }
    /// Sizes the work buffers. Set-up.
    virtual void SetBufferSize(std::int64_t inSamples);
    /// Called when a component change needs wider work buffers while the track renders. A subclass that keeps buffers
    /// of that width itself returns the message that exchanges them in the same cycle.
    virtual MessagePtr CreateWidenBuffersMessage(const zodedezezuriz::AudioFormat&) { return nullptr; }
    /// Makes the block that the chain starts from: in the input buffer, unless it says otherwise. Render side, as all
    /// below.
    virtual void PrepInputData(std::int64_t inCount, bool inReverse);
    void StartChainFromOutputBuffer() { mChainStart = GetOutputBuffer(); }
    virtual bool ProcessAudioData(std::int64_t inRenderPosition, std::int64_t inCount, std::int64_t inPosition);
    AudioBuffer* GetInputBuffer() const;
    AudioBuffer* GetOutputBuffer() const;
    void SilenceRegionInBuffer(AudioBuffer* ioBuffer, std::int64_t inBufferStart, std::int64_t inRegionStart,
                               std::int64_t inRegionEnd) const;

    const zodedezezuriz::AudioFormat& GetFormat() const { return mTrackFormat; }
    boost::intrusive_ptr<RenderingContext> GetRenderingContext() const { return mContext; }
    const RenderRun& Render_GetRun() const { return mContext->Render_GetRun(); }
    const TimelineBlock& Render_GetBlock() const { return mBlock; }  ///< as it is heard
    std::int64_t CalculateProcessDelayCapacity() const { return SumChain(&AudioComponent::GetInitialDelayCapacity); }
    std::int64_t CalculateOutputDelayCapacity() const;

private:
    class MessageBase;
    class ChangeAudioComponentsMessage;
    class SetInputMonitoringModeMessage;
    class SetPortMessage;
    class SetOutputDelayMessage;
    class SetTrackFreezeMessage;

    struct Chain;
    struct Stage;
    struct Freeze {
        bool isFrozen = false;
        bool keepsFader = false;  ///< live
    };
    struct Port {
        std::uint32_t control = kNoPort;
        std::atomic<std::uint32_t> render{kNoPort};
    };
    using LatencyFunction = std::int64_t (AudioRenderTrack::*)() const;
    using LatencyMap = std::map<const AudioRenderTrack*, std::int64_t>;

    // Control side
    boost::intrusive_ptr<zedevirav::RealtimeMessageQueue> GetMessageQueue() const;
    ComponentRun GetComponentRun(std::int64_t inPosition) const;
    /// Goes on with the work buffers of the newest chain and with what runs in it, beside what has joined.
    boost::intrusive_ptr<Chain> CreateChain(const ComponentList& inComponents,
                                            const std::vector<RunningComponent<>>& inJoined = {}) const;
    boost::intrusive_ptr<Chain> InstallChain();
    RunningComponent<> StartComponent(const AudioComponent::Ptr& inComponent, const ComponentRun& inRun) const;
    /// Begins a run of the output; the render side does not reach it yet.
    void StartOutput(AudioTrackOutput& ioOutput) const;
    ComponentList GetComponents() const;
    /// Takes over the widest format among the outputs of a chain.
    void UpdateWidestOutputFormat(const Chain& inChain);
    zodedezezuriz::AudioFormat GetNeededBufferFormat() const;
    std::int64_t SumChain(std::int64_t (AudioComponent::*inDelay)() const) const;
    std::int64_t CalculateOutputDelay(LatencyFunction inChainLatency, LatencyMap& ioTotals) const;
    std::int64_t CalculateTotal(LatencyFunction inChainLatency, LatencyMap& ioTotals) const;
    void ConnectComponentLatencyChanged(const AudioComponent::Ptr& inComponent);
    /// Before the render side freezes or unfreezes a component. One at rest follows at once, for it may start before
    /// the message arrives. A group that was started frozen has left its members at rest.
    void PrepareFreeze(AudioComponent& ioComponent) const;
    /// The gain that the outputs have at a position, apart from the ramps to it. Either side.
    float GetOutputGain(const RenderRun& inRun, InputMonitoringMode inMode, std::int64_t inPosition) const;

    // Render side
    void SetTrackFreeze(Freeze inFreeze);
    /// Mute and output stay live on a frozen track, and the fader when it is kept. Either side.
    static void ApplyFreeze(Freeze inFreeze, AudioComponent& ioComponent);
    /// Cut where the timeline turns, so that automation and clicks are those of the place that is heard.
    void RunComponent(const Stage& inStage, AudioBuffer& ioBlock, AudioBuffer* outBlock, std::int64_t inLead);
    void Tap(Stage& ioStage, AudioBuffer& ioResult, std::int64_t inPosition, std::int64_t inCount);
    void RampGate(dsp::GainTransition& ioGate, std::int64_t inPosition, std::int64_t inCount) const;
    void Send(const Stage& inStage, AudioBuffer& inBlock, std::int64_t inCount);
    void SendMissingSilence(Chain& ioChain, std::int64_t inCount);
    static void FeedSideChains(Chain& ioChain, std::int64_t inCount);

    const boost::intrusive_ptr<RenderingContext> mContext;
    const zodedezezuriz::AudioFormat mTrackFormat;

    // Control side
    mutable std::recursive_mutex mControlLock;
    zodedezezuriz::AudioFormat mWidestOutputFormat;  ///< only ever gets wider
    zodedezezuriz::AudioFormat mOutputFormat;
    zodedezezuriz::AudioFormat mBufferFormat;
    ComponentList mComponents;
    std::map<const AudioComponent*, boost::signals2::scoped_connection> mLatencyConnections;
    std::int64_t mProcessDelay = 0, mOutputDelay = 0;  ///< as last posted
    InputMonitoringMode mMonitoringMode = kInputMonitoringMode_None;
    Freeze mFreeze;  ///< as last posted
    bool mMeterIsLast = true;
    MeterPtr mMeter;
    std::uint32_t mTrackID = 0;
    bool mIdle = false;
    AudioContentWriter* mContentWriter = nullptr;

    // Both sides
    RenderSlot<Chain> mChain;  ///< never null
    Port mInputPort, mOutputPort;
    std::atomic<std::int64_t> mCurrentRenderPosition{0};
    std::atomic<bool> mArmedForRecord{false}, mRecording{false};
    std::atomic<bool> mRendering{false};
    std::atomic<bool> mNeedsInitialDelayFilled{true};
    std::atomic<std::int32_t> mProcessed{0};

    // Render side
    std::int64_t mProcessDelayRender = 0, mOutputDelayRender = 0;
    InputMonitoringMode mMonitoringModeRender = kInputMonitoringMode_None;
    Freeze mFreezeRender;
    TimelineBlock mBlock{0, 0};
    AudioBuffer* mChainStart = nullptr;  ///< holds the block that the chain of this cycle starts from
    bool mHasBlock = false;              ///< else the destinations get nothing in this cycle
    MeterPtr mMeterRender;
};

/// One component of the chain as the render side runs it, with the output that it had when the chain was posted.
struct AudioRenderTrack::Stage {
    AudioComponent::Ptr component;
    RunningComponent<> running;          ///< null: it rests, or another graph runs it; the render side passes it over
    AudioTrackOutput* output = nullptr;  ///< null without one
    AudioComponent::Ptr outputOwner;     ///< embeds the output: the component, or the output stage of a send
    AudioComponent::Ptr sideChain;       ///< takes the output instead of a track
    SideChainInput::Sender sender;       ///< to it; render side
    bool isSend = false;
    bool goesByPlace = false;  ///< backwards, too, it needs the samples as they lie
    bool isWritten = false;    ///< render side: the output has got its block of this cycle
};

/// All that the render side runs for a block. Exchanged whole; chains share the buffers while these are wide enough.
struct AudioRenderTrack::Chain : vidavad::utility::RefCountedObject {
    std::vector<Stage> stages;
    std::shared_ptr<AudioBuffer> input;    ///< gathers what comes in before the turn of the track
    std::shared_ptr<WorkBuffers> buffers;  ///< those of the whole graph
};

}  // namespace vtb
