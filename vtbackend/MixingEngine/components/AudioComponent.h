#pragma once

#include "vtbackend/core/DirtyState.h"
#include "vtbackend/layers/vidavad/RefCounting.h"
#include "vtbackend/layers/vidavad/Text.h"
#include "vtbackend/layers/vtc/Keyframes.h"
#include "vtbackend/layers/zedevirav/RealtimeMessage.h"
#include "vtbackend/layers/zodedezezuriz/Audio.h"
#include "vtbackend/MixingEngine/automation/AutomationMode.h"
#include "vtbackend/MixingEngine/automation/ParameterOwner.h"
#include "vtbackend/MixingEngine/components/AudioLatencyChangedMixin.h"
#include "vtbackend/MixingEngine/components/ComponentPlacement.h"
#include "vtbackend/MixingEngine/components/RenderSlot.h"

#include <boost/function.hpp>
#include <boost/signals2.hpp>
#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <utility>
#include <vector>

namespace vtb {

class AudioBuffer;
class AudioParameter;
class AudioParameterList;
class AudioTrackOutput;
class ParameterListeners;
class RenderingContext;
class RenderParameters;
class SideChainInput;

/// The node of every render graph.
///
/// It has two faces. The control side (main thread, workers of operations) sets parameters, formats and switches,
/// starts and stops it. The render side (the thread that pulls blocks) processes, and neither waits nor allocates: what
/// it needs is made on the control side and reaches it by messages, and what it no longer needs goes back the same way.
/// Between Start and Stop the component is busy: the render side may be inside it at any time.
///
/// Positions: "position" is where keyframes are read, "sequence position" is the place on the timeline that belongs to
/// it; both advance together.
///
/// A session holds tens of thousands of components, so one that rests takes little: what only some need is made when it
/// is needed.
class AudioComponent : public vidavad::utility::RefCountedObject,
                       public AudioLatencyChangedMixin,
                       private ParameterOwner {
public:
    using Ptr = boost::intrusive_ptr<AudioComponent>;
    using KeyframeContainerMap = std::map<std::uint32_t, boost::intrusive_ptr<vtc::KeyframeContainer>>;
    using ParameterChangedSignal = boost::signals2::signal<void(std::uint32_t, float)>;

    /// What the render side knows of one parameter.
    struct ParameterRenderData {
        boost::intrusive_ptr<vtc::KeyframeRenderData> renderData;
        float currentValue = 1.0f;    ///< normalized; counts unless keyframes are read
        bool reading = false;         ///< follows the keyframes
        bool overridingRead = false;  ///< the user holds the control against them, or it glides back
    };

    AudioComponent();
    explicit AudioComponent(const zodedezezuriz::AudioFormat& inFormat);
    ~AudioComponent() override;
    AudioComponent(const AudioComponent&) = delete;
    AudioComponent& operator=(const AudioComponent&) = delete;
    /// Takes over settings and a copy of the parameters; not identity, side chain, queue or context.
    void Copy(Ptr inOther);

    virtual void SetAudioFormat(const zodedezezuriz::AudioFormat& inFormat);
    const zodedezezuriz::AudioFormat& GetAudioFormat() const { return mAudioFormat; }
    virtual void SetGuid(const vidavad::utility::Guid& inGuid);
    vidavad::utility::Guid GetGuid() const;  ///< made when somebody first asks
    virtual vidavad::UTF16String GetCompID() const { return {}; }
    virtual vidavad::UTF16String GetDisplayName() const { return {}; }

    // One run
    virtual bool IsBusy() const { return mBusy; }
    virtual void Stop();
    /// inLoopBackTo: where the run goes on after inEnd. inOnlyWhenReading: prepares automation only in read mode.
    virtual void Start(std::int64_t inStart, std::int64_t inEnd, std::int64_t inLoopBackTo, bool inRenderAutomation,
                       bool inOnlyWhenReading, boost::intrusive_ptr<RenderingContext> inContext);
    virtual std::int64_t GetInitialDelay() const { return mInitialDelay; }
    virtual void SetInitialDelay(std::int64_t inSamples) { mInitialDelay = inSamples; }
    virtual std::int64_t GetInitialDelayCapacity() const { return GetInitialDelay(); }
    virtual AudioTrackOutput* HasTrackOutput() { return nullptr; }
    virtual bool CanDoInplace() const { return false; }
    virtual void SetProcSize(std::int64_t inSamples) { mProcSize = inSamples; }
    std::int64_t GetProcSize() const { return mProcSize; }
    /// Chains start and stop their members through it.
    ComponentPlacement& GetPlacement() { return mPlacement; }
    boost::intrusive_ptr<RenderingContext> GetRenderingContext() const;  ///< of the run; null at rest

    // Parameters
    /// Moves the automated controls to a position. Render side, once a block or slice.
    virtual bool SetOffset(std::int64_t inPosition, std::int64_t inSequencePosition);
    virtual void SetParam(std::uint32_t inIndex, float inValue);
    virtual float GetParam(std::uint32_t inIndex) const;
    /// inRelease: the user lets go of the control. Held, it is written over its automation.
    void SetControl(std::uint32_t inIndex, float inValue, bool inRelease);
    virtual AudioParameterList* GetAudioParameterList() const { return mParameterList.get(); }
    virtual void SetFreeze(bool inFreeze) { mFreeze = inFreeze; }
    bool GetFreeze() const { return mFreeze; }
    virtual void SetBypass(bool inBypass) { mBypass = inBypass; }
    virtual bool GetBypass() const { return mBypass; }
    virtual void SetAutomationModeOnAllParameters(AutomationMode inMode);
    virtual void SetProcessBypass(bool inProcessWhenBypassed) { mProcessWhenBypassed = inProcessWhenBypassed; }
    virtual void StartLoadingSettings() {}
    virtual void FinishLoadingSettings(bool) {}
    /// The component is left out until its next block, and forgets the sound that it still holds. False when it cannot,
    /// and must go on hearing the input. Render side.
    virtual bool Rest() { return true; }

    // Processing. Render side. Components that work in place derive from AudioInplaceComponent.
    virtual void Process(std::int64_t inPosition, AudioBuffer* inBuffer, AudioBuffer* outBuffer, std::int64_t inCount,
                         std::int64_t inSequencePosition) = 0;
    /// The same where the block lies. Chains ask CanDoInplace first.
    virtual void ProcessInplace(std::int64_t, AudioBuffer*, std::int64_t, std::int64_t) {}
    /// The longest stretch over which automated values may stand still.
    virtual std::int64_t GetBlockSizeForSlicing(std::int64_t inCount) const;
    void ProcessBlock(std::int64_t inPosition, AudioBuffer* inBuffer, AudioBuffer* outBuffer, std::int64_t inCount,
                      std::int64_t inSequencePosition, bool inSlice);
    void ProcessBlockInplace(std::int64_t inPosition, AudioBuffer* ioBuffer, std::int64_t inCount,
                             std::int64_t inSequencePosition, bool inSlice);
    std::size_t Render_GetChannelCount() const { return mChannelCount; }
    const ParameterRenderData& Render_GetParameterRenderData(std::uint32_t inIndex) const;  ///< index below the count

    // Keyframes and listeners
    /// Marked with each change of a value or of automation: what was rendered of the component before is old then.
    void SetPreRenderDirtyState(boost::intrusive_ptr<DirtyState> inState) { mPreRenderDirtyState = std::move(inState); }
    virtual void SetMessageQueue(boost::intrusive_ptr<zedevirav::RealtimeMessageQueue> inQueue);
    bool HasAutomatedParameters() const;
    void GetKeyframes(KeyframeContainerMap& outKeyframes, bool inAutomatableOnly) const;
    void GetAllNonEmptyKeyframes(KeyframeContainerMap& outKeyframes) const;
    virtual void SetKeyframes(const KeyframeContainerMap& inKeyframes);
    /// Main thread. Slots run there too: at once after SetParam on that thread, else with the next tick.
    boost::signals2::connection ConnectParameterChanged(std::uint32_t inIndex,
                                                        const ParameterChangedSignal::slot_type& inSlot);

    // How recorded automation is thinned and how long controls glide back; for the whole process, from the next Start.
    static void SetAutomatchTime(float inSeconds);
    static void SetLinearPointThinning(bool inOn);
    static void SetMinimumTimeInterval(std::uint32_t inMilliseconds);
    static void SetMinimumTimeIntervalThinning(bool inOn);

    void SetProcessingRegion(std::int64_t inInTime, std::int64_t inOutTime);
    std::int64_t GetProcessingInTime() const { return mProcessingInTime; }
    std::int64_t GetProcessingOutTime() const { return mProcessingOutTime; }
    void SetRespectProcessingRegion(bool inRespect) { mRespectProcessingRegion = inRespect; }
    bool GetRespectProcessingRegion() const { return mRespectProcessingRegion; }
    void SetSerial(bool inSerial) { mSerial = inSerial; }
    bool IsSerial() const { return mSerial; }
    void SetEndOffset(std::int64_t inEnd) { mEndOffset = inEnd; }
    std::int64_t GetEndOffset() const { return mEndOffset; }
    void SetLoopBackTo(std::int64_t inPosition) { mLoopBackTo = inPosition; }
    std::int64_t GetLoopBackTo() const { return mLoopBackTo; }
    virtual void SetBypassDelayAndAllRendering(bool inBypass) { mBypassDelayAndAllRendering = inBypass; }
    bool GetBypassDelayAndAllRendering() const { return mBypassDelayAndAllRendering; }
    std::int64_t GetCurrentPosition() const { return mCurrentPosition; }
    std::int64_t GetAutomationRenderStart() const { return 0; }  ///< where the recording begins that Stop commits
    bool GetAutomationWasStarted() const { return mAutomationWasStarted; }

    // Side chain
    /// Null: the component has none. The same on both sides.
    virtual SideChainInput* GetSideChain() { return nullptr; }
    /// Begins a cycle for the side chains of the component and its members. Render side, whether or not they process.
    virtual void TakeSideChain(std::int64_t inSequencePosition, std::int64_t inCount);

protected:
    virtual void OnKeyframesChanged(std::uint32_t) {}
    virtual void AudioParameterListChanged() {}
    /// The last step of a start at a position. What the render side keeps from block to block begins anew.
    virtual void OnStarted(std::int64_t) {}

    /// Installs the parameters. On a busy component the render side goes on with the old ones until a message is there.
    void SetAudioParameterList(boost::intrusive_ptr<AudioParameterList> inList);
    boost::intrusive_ptr<zedevirav::RealtimeMessageQueue> GetMessageQueue() const;
    void SetCurrentPosition(std::int64_t inPosition) { mCurrentPosition = inPosition; }
    /// For a component that joins a running one: it goes on from the current position.
    void StartLikeThis(AudioComponent& ioComponent) const;
    ComponentRun GetCurrentRun() const;
    std::int64_t GetMaximumRenderBlockSize(bool inSliced, std::int64_t inCount) const;
    void ProcessSliced(AudioBuffer* inBuffer, AudioBuffer* outBuffer, std::int64_t inCount, std::int64_t inSliceSize,
                       std::int64_t inPosition, std::int64_t inSequencePosition);
    void ProcessSlicedInPlace(AudioBuffer* ioBuffer, std::int64_t inCount, std::int64_t inSliceSize,
                              std::int64_t inPosition, std::int64_t inSequencePosition);
    /// Replaces an object that the render side uses: at once while the component is not busy, else by a message.
    /// inRetire gets the old object when the render side has let go of it.
    template <class T>
    void ReplaceForRenderSide(RenderSlot<T>& ioSlot, boost::intrusive_ptr<T> inNew,
                              typename RenderSlot<T>::Retire inRetire = {}) {
        boost::intrusive_ptr<T> old;
        PostInOrder([&]() -> MessagePtr {
            if (mBusy) return ioSlot.CreateExchangeMessage(this, std::move(inNew), std::move(inRetire));
            old = ioSlot.Install(std::move(inNew));
            return nullptr;
        });
        if (old && inRetire) inRetire(*old);
    }
    bool IsBypassedOrFrozen() const { return mBypass || mFreeze; }
    bool IsAutomationRendering() const { return mAutomationRendering; }
    bool ShouldProcessWhenBypassed() const { return mProcessWhenBypassed; }

    // Render side
    /// The first steps of most in-place components: false while the component is switched off or the block is empty;
    /// otherwise the automated controls stand at the block's position.
    bool Render_PrepareBlock(std::int64_t inPosition, const AudioBuffer& inBuffer, std::int64_t inSequencePosition);
    /// Whether a block lies wholly outside the processing region; one that touches its edge does not.
    bool Render_IsOutsideRegion(std::int64_t inSequencePosition, std::int64_t inCount) const;
    /// The component's channels that the buffer has.
    std::size_t Render_GetChannelCountIn(const AudioBuffer& inBuffer) const;
    /// The parameters of the render side, which a busy component may have replaced already; null without any.
    AudioParameterList* Render_GetAudioParameterList() const;
    /// Parameters whose keyframes are read, and those that may be written; null for none.
    const std::vector<std::uint32_t>* GetReadAutomationIndexes() const;
    const std::vector<std::uint32_t>* GetWriteAutomationIndexes() const;
    void Render_UpdateCurrentParameterValue(std::uint32_t inIndex);
    /// The normalized value of a parameter at a position: from its keyframes while it reads them, else the current one.
    float Render_GetParameterValueAt(std::uint32_t inIndex, std::int64_t inPosition) const;

private:
    friend class SideChainInput;  // exchanges a part of the component
    using MessagePtr = boost::intrusive_ptr<zedevirav::RealtimeMessage>;

    /// Makes a message that has no post phase, or none, and sends it. Without a queue it runs at once. Exchanges must
    /// arrive in the order in which they were made, whichever threads make them.
    void PostInOrder(const boost::function<MessagePtr()>& inCreate);
    void OnParameterChanged(std::uint32_t inIndex, bool inDefaultValueOnly) override;
    void OnAutomationModeChanged() override;
    boost::intrusive_ptr<RenderParameters> CreateRenderParameters() const;
    bool PrepareAutomation(bool inOnlyWhenReading, std::int64_t inLength);

    // Written by the control side; the render side reads them.
    std::atomic<bool> mBusy{false};
    std::atomic<bool> mBypass{false};
    std::atomic<bool> mFreeze{false};
    std::atomic<bool> mAutomationRendering{true};
    std::atomic<bool> mBypassDelayAndAllRendering{false};
    std::atomic<bool> mProcessWhenBypassed;
    std::atomic<bool> mRespectProcessingRegion{true};
    std::atomic<bool> mSerial{true};
    std::atomic<bool> mAutomationWasStarted{true};  ///< true in a new component: its first Stop commits once
    std::atomic<std::int64_t> mInitialDelay{0};
    std::atomic<std::int64_t> mCurrentPosition{0};
    std::atomic<std::int64_t> mProcSize{4};  ///< longest block
    std::atomic<std::int64_t> mEndOffset{0};
    std::atomic<std::int64_t> mLoopBackTo{0};
    std::atomic<std::int64_t> mProcessingInTime{-1};  ///< -1: no region
    std::atomic<std::int64_t> mProcessingOutTime{-1};
    zodedezezuriz::AudioFormat mAudioFormat;
    std::atomic<std::size_t> mChannelCount;  ///< of the format, for the render side, as the next
    std::atomic<std::uint32_t> mSampleRate;
    mutable vidavad::utility::Guid mGuid;
    ComponentPlacement mPlacement{*this};

    /// Guards what follows on the control side: one thread may turn the controls while another starts the component or
    /// ends its run. Taken last, and not held while messages of others run. Recursive, for a start may find recorded
    /// automation that is still to be merged, and signalled.
    mutable std::recursive_mutex mControlLock;
    boost::intrusive_ptr<AudioParameterList> mParameterList;  ///< replaced by the thread that turns the controls
    RenderSlot<RenderParameters> mRenderParameters;
    boost::intrusive_ptr<RenderingContext> mRenderingContext;
    boost::intrusive_ptr<zedevirav::RealtimeMessageQueue> mMessageQueue;

    boost::intrusive_ptr<DirtyState> mPreRenderDirtyState;  ///< null: nobody renders it ahead
    std::unique_ptr<ParameterListeners> mListeners;         ///< null until somebody listens
};

}  // namespace vtb
