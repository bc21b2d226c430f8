#include "vtbackend/MixingEngine/components/AudioComponent.h"

#include "vtbackend/core/AudioBuffer.h"
#include "vtbackend/core/PerformanceSettings.h"
#include "vtbackend/core/ThreadUtils.h"
#include "vtbackend/MixingEngine/components/ParameterListeners.h"
#include "vtbackend/MixingEngine/components/RenderingContext.h"
#include "vtbackend/MixingEngine/components/RenderParameters.h"
#include "vtbackend/MixingEngine/components/SideChainInput.h"
#include "vtbackend/MixingEngine/components/Slices.h"

#include <algorithm>

namespace vtb {

using zedevirav::RealtimeMessageQueue;

namespace {

/// Automated values may stand still for so many samples.
constexpr std::int64_t kSliceLength = 64;

// Thinning of recorded automation, for the whole process
std::atomic<float> sAutomatchTime{1.0f};  // seconds
std::atomic<bool> sLinearPointThinning{true};
std::atomic<std::uint32_t> sMinimumTimeInterval{30};  // milliseconds
std::atomic<bool> sMinimumTimeIntervalThinning{true};

std::mutex sGuidMutex;

}  // namespace

AudioComponent::AudioComponent() : AudioComponent(zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(2, 44100)) {}

AudioComponent::AudioComponent(const zodedezezuriz::AudioFormat& inFormat)
    : mProcessWhenBypassed(perf::GetShouldProcessEffectsWhenBypassed()),
      mAudioFormat(inFormat),
      mChannelCount(inFormat.GetChannelCount()),
      mSampleRate(static_cast<std::uint32_t>(inFormat.GetSampleRate())) {}

AudioComponent::~AudioComponent() {
    if (mParameterList) mParameterList->SetOwner(nullptr);
}

void AudioComponent::Copy(Ptr inOther) {
    mInitialDelay = inOther->mInitialDelay.load();
    mAudioFormat = inOther->mAudioFormat;
    mChannelCount = inOther->mChannelCount.load();
    mSampleRate = inOther->mSampleRate.load();
    mCurrentPosition = inOther->mCurrentPosition.load();
    mProcSize = inOther->mProcSize.load();
    mEndOffset = inOther->mEndOffset.load();
    mLoopBackTo = inOther->mLoopBackTo.load();
    mProcessingInTime = inOther->mProcessingInTime.load();
    mProcessingOutTime = inOther->mProcessingOutTime.load();
    mBypass = inOther->mBypass.load();
    mFreeze = inOther->mFreeze.load();
    mSerial = inOther->mSerial.load();
    mAutomationRendering = inOther->mAutomationRendering.load();
    mRespectProcessingRegion = inOther->mRespectProcessingRegion.load();
    mProcessWhenBypassed = inOther->mProcessWhenBypassed.load();
    mBypassDelayAndAllRendering = inOther->mBypassDelayAndAllRendering.load();
    mBusy = false;
    SetAudioParameterList(inOther->mParameterList ? inOther->mParameterList->Clone() : nullptr);
}

void AudioComponent::SetAudioFormat(const zodedezezuriz::AudioFormat& inFormat) {
    mAudioFormat = inFormat;
    mChannelCount = inFormat.GetChannelCount();
    mSampleRate = static_cast<std::uint32_t>(inFormat.GetSampleRate());
}

void AudioComponent::SetGuid(const vidavad::utility::Guid& inGuid) {
    const std::lock_guard lock(sGuidMutex);
    mGuid = inGuid;
}
vidavad::utility::Guid AudioComponent::GetGuid() const {
    const std::lock_guard lock(sGuidMutex);
    if (mGuid.IsNull()) mGuid = vidavad::utility::Guid::CreateUnique();
    return mGuid;
}

boost::intrusive_ptr<RenderingContext> AudioComponent::GetRenderingContext() const {
    const std::lock_guard lock(mControlLock);
    return mRenderingContext;
}

void AudioComponent::SetProcessingRegion(std::int64_t inInTime, std::int64_t inOutTime) {
    mProcessingInTime = inInTime;
    mProcessingOutTime = inOutTime;
}

void AudioComponent::SetAutomatchTime(float inSeconds) {
    sAutomatchTime = inSeconds;
}
void AudioComponent::SetLinearPointThinning(bool inOn) {
    sLinearPointThinning = inOn;
}
void AudioComponent::SetMinimumTimeInterval(std::uint32_t inMilliseconds) {
    sMinimumTimeInterval = inMilliseconds;
}
void AudioComponent::SetMinimumTimeIntervalThinning(bool inOn) {
    sMinimumTimeIntervalThinning = inOn;
}

// ---- One run

void AudioComponent::Start(std::int64_t inStart, std::int64_t inEnd, std::int64_t inLoopBackTo, bool inRenderAutomation,
                           bool inOnlyWhenReading, boost::intrusive_ptr<RenderingContext> inContext) {
    boost::intrusive_ptr<RenderParameters> parameters;
    {
        const std::lock_guard lock(mControlLock);
        mRenderingContext.swap(inContext);
        mAutomationRendering = inRenderAutomation;
        const bool prepared = inRenderAutomation && PrepareAutomation(inOnlyWhenReading, inEnd - inStart);
        parameters = CreateRenderParameters();
        if (parameters) parameters->SetAutomating(prepared);
        mRenderParameters.Install(parameters);
    }
    if (inRenderAutomation) SetOffset(inStart, inStart);
    if (parameters) parameters->SetAutomating(true);

    mEndOffset = inEnd;
    mLoopBackTo = inLoopBackTo;
    if (SideChainInput* const input = GetSideChain()) input->Start();
    {
        const std::lock_guard lock(mControlLock);  // from here on nothing is replaced without a message
        mBusy = true;
    }
    const std::uint32_t count = parameters ? parameters->GetList().GetNumParams() : 0;
    for (std::uint32_t i = 0; i < count; ++i) OnKeyframesChanged(i);
    OnStarted(inStart);
}

// False when this run leaves the recorded automation alone.
bool AudioComponent::PrepareAutomation(bool inOnlyWhenReading, std::int64_t inLength) {
    if (!mParameterList || mProcSize == 0) return false;
    if (inOnlyWhenReading && mParameterList->GetAutomationMode() != kAutomationMode_Read) {
        mAutomationRendering = false;
        return false;
    }
    if (mRenderingContext && mRenderingContext->GetAutomationPass()->IsOffline())
        mParameterList->ResetAutomationState();  // not begun, they follow the envelopes
    else
        mParameterList->AutomationRenderInit(static_cast<std::uint32_t>(mProcSize), sAutomatchTime,
                                             sLinearPointThinning, sMinimumTimeIntervalThinning, sMinimumTimeInterval,
                                             inLength, mSampleRate);
    mAutomationWasStarted = true;
    return true;
}

void AudioComponent::Stop() {
    mBusy = false;
    if (mAutomationWasStarted.exchange(false) && mParameterList) {
        mParameterList->CommitRecordedKeyframes(GetAutomationRenderStart(), mCurrentPosition, mSampleRate);
        mParameterList->ResetAutomationState();
    }
    boost::intrusive_ptr<RenderingContext> context;  // released without the lock
    const std::lock_guard lock(mControlLock);
    context.swap(mRenderingContext);
}

void AudioComponent::StartLikeThis(AudioComponent& ioComponent) const {
    ioComponent.SetMessageQueue(GetMessageQueue());
    ioComponent.Start(mCurrentPosition, mEndOffset, mLoopBackTo, mAutomationWasStarted, false, GetRenderingContext());
}

ComponentRun AudioComponent::GetCurrentRun() const {
    return {mCurrentPosition,      mEndOffset, mLoopBackTo, mProcSize,
            mAutomationWasStarted, false,      false,       GetRenderingContext()};
}

// ---- Parameters, control side

void AudioComponent::SetAudioParameterList(boost::intrusive_ptr<AudioParameterList> inList) {
    if (mParameterList) mParameterList->SetOwner(nullptr);
    boost::intrusive_ptr<RenderParameters> parameters;
    {
        const std::lock_guard lock(mControlLock);
        mParameterList.swap(inList);
        if (mParameterList) mParameterList->SetMessageQueue(mMessageQueue);
        parameters = CreateRenderParameters();
    }
    ReplaceForRenderSide(mRenderParameters, std::move(parameters));
    AudioParameterListChanged();
    if (mParameterList) mParameterList->SetOwner(this);
}

boost::intrusive_ptr<RenderParameters> AudioComponent::CreateRenderParameters() const {
    if (!mParameterList) return nullptr;
    return new RenderParameters(mParameterList, mRenderingContext ? mRenderingContext->GetAutomationPass() : nullptr);
}

void AudioComponent::OnParameterChanged(std::uint32_t inIndex, bool inDefaultValueOnly) {
    PostInOrder([&] { return mRenderParameters.GetLatest()->CreateUpdateMessage(inIndex, inDefaultValueOnly); });
    if (!inDefaultValueOnly) OnKeyframesChanged(inIndex);
    if (mPreRenderDirtyState) mPreRenderDirtyState->Set(true);
}

void AudioComponent::OnAutomationModeChanged() {
    PostInOrder([&] { return mRenderParameters.GetLatest()->CreateUpdateModesMessage(); });
}

void AudioComponent::PostInOrder(const boost::function<MessagePtr()>& inCreate) {
    MessagePtr message;  // without a queue it ends here, and with it what it has replaced
    boost::intrusive_ptr<RealtimeMessageQueue> queue;
    {
        const std::lock_guard lock(mControlLock);
        message = inCreate();
        queue = mMessageQueue;
        if (queue)
            queue->Enqueue(message);
        else
            RealtimeMessageQueue::PostOrExecuteIfNull(nullptr, message, true);
    }
    if (queue) queue->PumpIfCleared();
}

boost::intrusive_ptr<RealtimeMessageQueue> AudioComponent::GetMessageQueue() const {
    const std::lock_guard lock(mControlLock);
    return mMessageQueue;
}

void AudioComponent::SetMessageQueue(boost::intrusive_ptr<RealtimeMessageQueue> inQueue) {
    const std::lock_guard lock(mControlLock);
    if (inQueue == mMessageQueue) return;  // the render side may be reading it
    mMessageQueue.swap(inQueue);           // what may still wait in the old one is released without the lock
    if (!mParameterList) return;
    mParameterList->SetMessageQueue(mMessageQueue);
    // From here on changes take effect on the calling thread; they must not meet messages that are still on their way.
    if (!mMessageQueue && !mBusy) mRenderParameters.Install(CreateRenderParameters());
}

void AudioComponent::SetParam(std::uint32_t inIndex, float inValue) {
    if (!mParameterList) return;
    mParameterList->SetParameterValue(inIndex, inValue);
    if (ThreadUtils::CurrentThreadIDIsMainThreadID() && mListeners) mListeners->Publish(inIndex);
}

void AudioComponent::SetControl(std::uint32_t inIndex, float inValue, bool inRelease) {
    SetParam(inIndex, inValue);
    if (inRelease) mParameterList->GetAudioParameter(inIndex)->ControlReleased();
}

float AudioComponent::GetParam(std::uint32_t inIndex) const {
    return mParameterList ? mParameterList->GetParameterValue(inIndex) : -1.0f;
}

void AudioComponent::SetAutomationModeOnAllParameters(AutomationMode inMode) {
    if (mParameterList) mParameterList->SetAutomationMode(inMode, AudioParameterList::kAllParameters);
}

bool AudioComponent::HasAutomatedParameters() const {
    return mParameterList && mParameterList->HasAutomatedParameters();
}

void AudioComponent::GetKeyframes(KeyframeContainerMap& outKeyframes, bool inAutomatableOnly) const {
    outKeyframes.clear();
    const std::uint32_t count = mParameterList ? mParameterList->GetNumParams() : 0;
    for (std::uint32_t i = 0; i < count; ++i)
        if (!inAutomatableOnly || mParameterList->IsAutomatable(i))
            outKeyframes.emplace(i, new vtc::KeyframeContainer(*mParameterList->GetKeyframeContainer(i)));
}

void AudioComponent::GetAllNonEmptyKeyframes(KeyframeContainerMap& outKeyframes) const {
    GetKeyframes(outKeyframes, false);
    std::erase_if(outKeyframes, [](const auto& entry) { return entry.second->IsEmpty(); });
}

void AudioComponent::SetKeyframes(const KeyframeContainerMap& inKeyframes) {
    if (!mParameterList) return;
    for (const auto& [index, source] : inKeyframes) {
        const AudioParameter::Ptr parameter = mParameterList->GetSharedAudioParameter(index);
        if (!parameter) continue;
        const auto target = parameter->GetKeyframeContainer();
        if (target->IsEmpty() && source->IsEmpty()) continue;
        vtc::KeyframeSet keyframes;
        source->GetKeyframes(keyframes);
        target->EnableSplines(source->AreSplinesEnabled());
        target->SetKeyframes(keyframes, true);
    }
}

boost::signals2::connection AudioComponent::ConnectParameterChanged(std::uint32_t inIndex,
                                                                    const ParameterChangedSignal::slot_type& inSlot) {
    if (!mParameterList || inIndex >= mParameterList->GetNumParams()) return {};
    if (!mListeners) mListeners = std::make_unique<ParameterListeners>(*this);
    return mListeners->Connect(inIndex, inSlot);
}

// ---- Parameters, render side

const std::vector<std::uint32_t>* AudioComponent::GetReadAutomationIndexes() const {
    const RenderParameters* parameters = mRenderParameters.Get();
    return parameters ? parameters->GetReadIndexes() : nullptr;
}

const std::vector<std::uint32_t>* AudioComponent::GetWriteAutomationIndexes() const {
    const RenderParameters* parameters = mRenderParameters.Get();
    return parameters ? parameters->GetWriteIndexes() : nullptr;
}

const AudioComponent::ParameterRenderData& AudioComponent::Render_GetParameterRenderData(std::uint32_t inIndex) const {
    return mRenderParameters.Get()->GetValue(inIndex);
}

void AudioComponent::Render_UpdateCurrentParameterValue(std::uint32_t inIndex) {
    mRenderParameters.Get()->Update(inIndex);
}

float AudioComponent::Render_GetParameterValueAt(std::uint32_t inIndex, std::int64_t inPosition) const {
    return mRenderParameters.Get()->GetValueAt(inIndex, inPosition);
}

AudioParameterList* AudioComponent::Render_GetAudioParameterList() const {
    const RenderParameters* parameters = mRenderParameters.Get();
    return parameters ? &parameters->GetList() : nullptr;
}

bool AudioComponent::SetOffset(std::int64_t inPosition, std::int64_t inSequencePosition) {
    if (RenderParameters* parameters = mRenderParameters.Get()) parameters->MoveTo(inPosition, inSequencePosition);
    return true;
}

// ---- Processing

bool AudioComponent::Render_PrepareBlock(std::int64_t inPosition, const AudioBuffer& inBuffer,
                                         std::int64_t inSequencePosition) {
    if (IsBypassedOrFrozen()) return false;
    if (mAutomationRendering) SetOffset(inPosition, inSequencePosition);
    return inBuffer.GetDataSize() != 0;
}

bool AudioComponent::Render_IsOutsideRegion(std::int64_t inSequencePosition, std::int64_t inCount) const {
    const std::int64_t in = mProcessingInTime, out = mProcessingOutTime;
    if (!mRespectProcessingRegion || in == -1 || out == -1 || out <= in) return false;
    return inSequencePosition + inCount < in || inSequencePosition > out;
}

std::size_t AudioComponent::Render_GetChannelCountIn(const AudioBuffer& inBuffer) const {
    return std::min<std::size_t>(mChannelCount, inBuffer.GetChannelCount());
}

std::int64_t AudioComponent::GetBlockSizeForSlicing(std::int64_t inCount) const {
    const RenderParameters* parameters = mRenderParameters.Get();
    return parameters && parameters->GetList().GetAutomatedNumParams() != 0 ? std::min(inCount, kSliceLength) : inCount;
}

std::int64_t AudioComponent::GetMaximumRenderBlockSize(bool inSliced, std::int64_t inCount) const {
    return inSliced ? GetBlockSizeForSlicing(inCount) : inCount;
}

void AudioComponent::ProcessBlock(std::int64_t inPosition, AudioBuffer* inBuffer, AudioBuffer* outBuffer,
                                  std::int64_t inCount, std::int64_t inSequencePosition, bool inSlice) {
    const std::int64_t slice = GetMaximumRenderBlockSize(inSlice, inCount);
    if (slice != inCount)
        ProcessSliced(inBuffer, outBuffer, inCount, slice, inPosition, inSequencePosition);
    else
        Process(inPosition, inBuffer, outBuffer, inCount, inSequencePosition);
}

void AudioComponent::ProcessBlockInplace(std::int64_t inPosition, AudioBuffer* ioBuffer, std::int64_t inCount,
                                         std::int64_t inSequencePosition, bool inSlice) {
    const std::int64_t slice = GetMaximumRenderBlockSize(inSlice, inCount);
    if (slice != inCount)
        ProcessSlicedInPlace(ioBuffer, inCount, slice, inPosition, inSequencePosition);
    else
        ProcessInplace(inPosition, ioBuffer, inCount, inSequencePosition);
}

void AudioComponent::ProcessSliced(AudioBuffer* inBuffer, AudioBuffer* outBuffer, std::int64_t inCount,
                                   std::int64_t inSliceSize, std::int64_t inPosition, std::int64_t inSequencePosition) {
    ForEachSlice(
        *inBuffer, *outBuffer, inCount, [=](std::int64_t) { return inSliceSize; },
        [&](std::int64_t inDone, std::int64_t inSliceCount) {
            Process(inPosition + inDone, inBuffer, outBuffer, inSliceCount, inSequencePosition + inDone);
        });
}

void AudioComponent::ProcessSlicedInPlace(AudioBuffer* ioBuffer, std::int64_t inCount, std::int64_t inSliceSize,
                                          std::int64_t inPosition, std::int64_t inSequencePosition) {
    SlicedBuffer buffer(*ioBuffer);
    for (std::int64_t done = 0; done < inCount; done += inSliceSize) {
        buffer.MoveTo(done);
        ProcessInplace(inPosition + done, ioBuffer, std::min(inSliceSize, inCount - done), inSequencePosition + done);
    }
}

// ---- Side chain

void AudioComponent::TakeSideChain(std::int64_t inSequencePosition, std::int64_t inCount) {
    SideChainInput* const input = GetSideChain();
    if (input && mBusy) input->Take(inSequencePosition, inCount);
}

}  // namespace vtb
