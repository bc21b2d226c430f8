#include "vtbackend/rendering/AudioSequenceRenderer.h"

#include "vtbackend/AudioSourceSequence/AudioSequence.h"
#include "vtbackend/core/AudioBuffer.h"
#include "vtbackend/core/DebugFlags.h"
#include "vtbackend/core/PerformanceSettings.h"
#include "vtbackend/core/ThreadUtils.h"
#include "vtbackend/layers/vidavad/Debug.h"
#include "vtbackend/layers/vidavad/Denormals.h"
#include "vtbackend/layers/vidavad/Step.h"
#include "vtbackend/layers/zedevirav/Streams.h"
#include "vtbackend/MixingEngine/automation/AutomationPass.h"
#include "vtbackend/MixingEngine/effects/AudioComponentGroup.h"
#include "vtbackend/MixingEngine/meters/AudioLevelMeterComponent.h"
#include "vtbackend/MixingEngine/meters/AudioPhaseMeterComponent.h"
#include "vtbackend/MixingEngine/meters/FrequencyAnalysisComponent.h"
#include "vtbackend/MixingEngine/meters/PhaseScopeAnalysisComponent.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <utility>

namespace vtb {

using vidavad::debug::DebugDatabase;

namespace {

bool FadesOnStartStop() {
    return GetDebugDatabaseFlag(DebugDatabase::Instance(), "VtBackEnd.FadeOnStartStop", false);
}

std::int64_t GetStartStopFadeLength() {
    const auto text = DebugDatabase::Instance().GetEntry("VtBackEnd.FadeOnStartStopNumSamples", "128");
    return std::max<std::int64_t>(std::strtoll(text.c_str(), nullptr, 10), 0);
}

}  // namespace

AudioSequenceRenderer::AudioSequenceRenderer(RenderingContextID inID, StreamPtr inStream)
    : mContext(new RenderingContext(inID)), mPrefetchStream(std::move(inStream)) {
    SetTrackGroupRenderer(new AudioTrackGroupRenderer(mContext));
}

// Messages lead back to the renderer and its graph.
AudioSequenceRenderer::~AudioSequenceRenderer() {
    GetMessageQueue()->Clear();
}

// ---- Transport

void AudioSequenceRenderer::Start(std::int64_t inStart, std::int64_t inEnd, std::int64_t inLoopBack,
                                  std::int32_t inBlockSize, bool inRenderAutomation, bool inOnlyWhenReading) {
    Start(inStart, AudioTrackGroupRenderer::MakeOrder(mContext->GetID(), inLoopBack, inEnd), inBlockSize,
          inRenderAutomation, inOnlyWhenReading);
}

void AudioSequenceRenderer::Start(std::int64_t inStart, const zedevirav::PlayOrder& inOrder, std::int32_t inBlockSize,
                                  bool inRenderAutomation, bool inOnlyWhenReading) {
    mRunning = true;
    Unpause();

    // Blocks may be pulled at any time. The mutex is not held any longer than it takes to see the last one end: a
    // listener of the messages may stop the renderer.
    mIsStarting = true;
    { const std::lock_guard lock(mRenderMutex); }
    mContext->TakeReadFailure();
    mContext->SetHasSilencedEffect(false);
    mContext->SetIsPlaying(mContext->GetRun()->monitorsInputOnly);  // nobody has asked for an effect that refuses
    GetMessageQueue()->SetProcessing(false);
    try {
        PumpMessages();
        if (mOutputBuffer && mOutputBuffer->GetBufferSize() < inBlockSize) mOutputBuffer->SetBufferSize(inBlockSize);
        InitializeRendering(inStart, inOrder, inBlockSize, inRenderAutomation, inOnlyWhenReading);
        if (IsPlayback()) SetResetMetersPending(inOrder.speed);
        if (IsPlayback() && FadesOnStartStop()) StartFade(0.0f, 1.0f, false);
        PumpMessages();
        mContext->SetIsPlaying(mRunning && IsPlayback());
    } catch (...) {
        Stop();
        mIsStarting = false;
        throw;
    }
    if (mRunning) GetMessageQueue()->SetProcessing(true);
    mIsStarting = false;
}

void AudioSequenceRenderer::Stop() {
    const vidavad::threads::Step step;  // recorded automation is told when all has stopped
    CancelFade();
    GetMessageQueue()->SetProcessing(false);
    mRunning = false;
    mContext->SetIsPlaying(false);
    Unpause();
    {
        const std::lock_guard lock(mRenderMutex);
        mTrackGroupRenderer->ResetAudioData();
        ResetMeter(1.0f);
        TerminateRendering();
    }
    PumpMessages();
}

void AudioSequenceRenderer::SetRecording(bool inRecording) {
    mRecording = inRecording;
    mTrackGroupRenderer->SetRecordMonitor(inRecording);
}

void AudioSequenceRenderer::PrepareJump(std::int64_t inPosition) {
    if (mRunning) mTrackGroupRenderer->StartClips(inPosition);
}
void AudioSequenceRenderer::UpdateAutomationForRendering(std::int64_t inPosition) {
    PostFunctionOrCallWithRenderContext([this, inPosition] { UpdateAutomation(inPosition); });
}

void AudioSequenceRenderer::SetBypassEffectsDelayAndAllRendering(bool inBypass) {
    if (GetBypassEffectsDelayAndAllRendering() == inBypass) return;
    mTrackGroupRenderer->SetBypassEffectsDelayAndAllRendering(inBypass);
    UpdateLatencyCompensation();
}

// ---- Render side

bool AudioSequenceRenderer::GetAudioData(std::int64_t inPosition, std::int64_t inCount, float*** outChannels,
                                         std::int32_t inOutputPort, bool inReverse, bool inDeviceFadeIn,
                                         bool inDeviceFadeOut) {
    const vidavad::DenormalsAreZero scope;
    const std::unique_lock lock(mRenderMutex, std::try_to_lock);
    if (lock && !mIsStarting && GetSequence()) {
        GetMessageQueue()->PumpFromRealtimeThread();
        if (mMeterResetPending) ResetMeter(mMeterSpeed);
        if (!IsPlayback()) mTrackGroupRenderer->StartClips(inPosition);  // playback does it beside the render side
        // A worker may ask for more than it has told Start.
        if (outChannels && inCount > mOutputBuffer->GetBufferSize() && !IsPlayback())
            mOutputBuffer->SetBufferSize(inCount);
        RenderBlock(inPosition, inCount, outChannels ? mOutputBuffer.get() : nullptr, inOutputPort, inReverse,
                    inDeviceFadeIn, inDeviceFadeOut);
    }
    if (outChannels) *outChannels = mOutputBuffer ? mOutputBuffer->GetBufferPtr() : nullptr;
    const bool hasReadAll = !mContext->TakeReadFailure();
    return IsPlayback() ? mTrackGroupRenderer->GetIOInfoDirty() : hasReadAll;
}

void AudioSequenceRenderer::SetIsScrubbing(bool inIs) {
    mContext->GetAutomationPass()->SetIsScrubbing(inIs);
}

void AudioSequenceRenderer::TakeInput() {
    const std::unique_lock lock(mRenderMutex, std::try_to_lock);
    if (!lock || mIsStarting || !mRunning) return;
    GetMessageQueue()->PumpFromRealtimeThread();  // somebody may wait for its first sample
    mTrackGroupRenderer->TakeInput();
}

void AudioSequenceRenderer::RenderBlock(std::int64_t inPosition, std::int64_t inCount, AudioBuffer* outBuffer,
                                        std::int32_t inOutputPort, bool inReverse, bool inDeviceFadeIn,
                                        bool inDeviceFadeOut) {
    mTrackGroupRenderer->GetAudioData(inPosition, inCount, outBuffer, inOutputPort, inReverse, inDeviceFadeIn,
                                      inDeviceFadeOut);
}

void AudioSequenceRenderer::CreateOutputBuffer(std::uint64_t inChannelCount, std::int32_t inSampleRate) {
    // What is played goes to the device: a player that is never started needs none.
    mOutputBuffer = std::make_unique<AudioBuffer>(
        IsPlayback() ? 1 : perf::GetSequenceRendererBlockSize(),
        zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(inChannelCount, inSampleRate));
}

// ---- Meters

void AudioSequenceRenderer::CreateMeterComp(const zodedezezuriz::AudioFormat& inFormat) {
    SetMeters(new AudioLevelMeterComponent(inFormat), new AudioPhaseMeterComponent(inFormat));
}
void AudioSequenceRenderer::SetMeters(boost::intrusive_ptr<AudioLevelMeterComponent> inLevel,
                                      boost::intrusive_ptr<AudioPhaseMeterComponent> inPhase) {
    mLevelMeter = std::move(inLevel);
    mPhaseMeter = std::move(inPhase);
}
void AudioSequenceRenderer::CreateAnalysisComponents(const zodedezezuriz::AudioFormat& inFormat) {
    mFrequencyAnalysis = new FrequencyAnalysisComponent(inFormat);
    mPhaseScope = new PhaseScopeAnalysisComponent(inFormat);
}
void AudioSequenceRenderer::TakeMetersOf(const AudioSequenceRenderer& inOther,
                                         const zodedezezuriz::AudioFormat& inFormat) {
    SetMeters(inOther.mLevelMeter, inOther.mPhaseMeter);
    mFrequencyAnalysis = inOther.mFrequencyAnalysis;
    mPhaseScope = inOther.mPhaseScope;
    for (const AudioComponent::Ptr& meter : GetMeters()) meter->SetAudioFormat(inFormat);
}
AudioRenderTrack::ComponentList AudioSequenceRenderer::GetMeters() const {
    AudioRenderTrack::ComponentList meters = {mLevelMeter, mPhaseMeter, mFrequencyAnalysis, mPhaseScope};
    meters.remove(nullptr);
    return meters;
}
FrequencyAnalysisComponent* AudioSequenceRenderer::GetFrequencyAnalysisComponent() const {
    return mFrequencyAnalysis.get();
}
PhaseScopeAnalysisComponent* AudioSequenceRenderer::GetPhaseScopeAnalysisComponent() const {
    return mPhaseScope.get();
}
bool AudioSequenceRenderer::GetMeterValues(std::int64_t inPosition, float* outValues, std::int32_t inCount) {
    return mLevelMeter && mLevelMeter->GetMeterValues(inPosition, outValues, inCount);
}
float AudioSequenceRenderer::GetPhaseMeterValue(std::int64_t inPosition) {
    return mPhaseMeter ? mPhaseMeter->GetPhaseMeterValue(inPosition) : 0.0f;
}
void AudioSequenceRenderer::SetPhaseMeterOn(bool inOn) {
    if (mPhaseMeter) mPhaseMeter->SetEnabled(inOn);
}
void AudioSequenceRenderer::SetPhaseMeterChannelIndexes(std::int32_t inFirst, std::int32_t inSecond) {
    if (mPhaseMeter) mPhaseMeter->SetPhaseMeterChannelIndexes(inFirst, inSecond);
}

void AudioSequenceRenderer::ResetMeter(float inSpeed) {
    const auto reset = [this, inSpeed](auto& ioMeter) {
        if (!ioMeter || ioMeter->GetPlacement().IsBusyElsewhere(mContext.get())) return;
        ioMeter->Reset();
        ioMeter->SetSpeed(inSpeed);
    };
    reset(mLevelMeter);
    reset(mPhaseMeter);
    if (mFrequencyAnalysis) mFrequencyAnalysis->SetSpeed(inSpeed);
    if (mPhaseScope) mPhaseScope->SetSpeed(inSpeed);
    mMeterResetPending = false;
}

void AudioSequenceRenderer::ResetMetersForNextRenderCall(float inSpeed) {
    if (mRunning && ThreadUtils::CurrentThreadIDIsMainThreadID())
        PostFunction([this, inSpeed] { SetResetMetersPending(inSpeed); });
    else
        SetResetMetersPending(inSpeed);
}

/// Blocks hold one sample for each of the timeline: it is the device that plays them faster. Only the direction counts.
void AudioSequenceRenderer::SetResetMetersPending(float inSpeed) {
    mMeterSpeed = std::copysign(1.0f, inSpeed);
    mMeterResetPending = true;
}

// ---- Start and stop fades

void AudioSequenceRenderer::StartFade(float inFrom, float inTo, bool inWaitForTheEnd) {
    CancelFade();
    mFadeMessage = mTrackGroupRenderer->CreateFadeMessage(GetStartStopFadeLength(), inFrom, inTo, inWaitForTheEnd);
    PostMessage(mFadeMessage);
}

bool AudioSequenceRenderer::StartFadeOut() {
    if (!FadesOnStartStop()) return false;
    StartFade(1.0f, 0.0f, true);
    PumpMessages();
    return true;
}

void AudioSequenceRenderer::CancelFade() {
    if (mFadeMessage) mFadeMessage->SetWaitForTheEnd(false);
    mFadeMessage.reset();
}

// ---- Latency

std::int64_t AudioSequenceRenderer::GetTotalDelay() const {
    return std::max(mTrackGroupRenderer->GetOverallTrackGroupDelay(), mTrackGroupRenderer->GetInitialClipDelay());
}
void AudioSequenceRenderer::UpdateLatencyCompensation() {
    PostMessage(mTrackGroupRenderer->CreateLatencyCompensationMessage());
}
void AudioSequenceRenderer::AddLatencyCompensationMessage(zedevirav::RealtimeMultiMessage& ioMessage) const {
    ioMessage.AddMessage(mTrackGroupRenderer->CreateLatencyCompensationMessage());
}

void AudioSequenceRenderer::AddEffectsMessage(zedevirav::RealtimeMultiMessage& ioMessage, AudioComponentGroup& ioGroup,
                                              const MessagePtr& inEffects) const {
    if (!ioGroup.GetPlacement().IsBusyElsewhere(mContext.get())) ioMessage.AddMessage(inEffects);
}

// On a worker the run is an operation's, which keeps the timing that it has started with.
void AudioSequenceRenderer::OnTrackGroupLatencyChanged() {
    if (!ThreadUtils::CurrentThreadIDIsMainThreadID()) return;
    UpdateLatencyCompensation();
    SendLatencyChanged();
}

std::int64_t AudioSequenceRenderer::RenderLeadIn(std::int64_t inPosition, std::int64_t inCount) {
    const std::unique_lock lock(mRenderMutex, std::try_to_lock);
    if (!lock || mIsStarting || !mRunning) return 0;
    GetMessageQueue()->PumpFromRealtimeThread();
    return mTrackGroupRenderer->RenderLeadIn(inPosition, inCount);
}

void AudioSequenceRenderer::FillInitialDelay() {
    if (mPrefetchStream) return;
    const vidavad::DenormalsAreZero scope;
    GetMessageQueue()->PumpFromRealtimeThread();  // the newest delay lines
    mTrackGroupRenderer->FillInitialDelay();
}

// ---- The graph

boost::intrusive_ptr<zedevirav::RealtimeMessageQueue> AudioSequenceRenderer::GetMessageQueue() const {
    return mContext->GetMessageQueue();
}
void AudioSequenceRenderer::PostMessage(MessagePtr inMessage) {
    GetMessageQueue()->Post(std::move(inMessage));
}
void AudioSequenceRenderer::PostInputPort(AudioRenderTrack& ioTrack, std::int32_t inPortID) {
    const boost::intrusive_ptr<zedevirav::RealtimeMultiMessage> change(new zedevirav::RealtimeMultiMessage);
    change->AddMessage(ioTrack.CreateSetInputPortMessage(static_cast<std::uint32_t>(inPortID)));
    change->AddMessage(mTrackGroupRenderer->CreateUpdateRenderListMessage());  // nobody may have used the port yet
    PostMessage(change);
}
void AudioSequenceRenderer::PostFunction(boost::function<void()> inFunction) {
    PostMessage(new zedevirav::DeferredFunctionMessage(std::move(inFunction)));
}
void AudioSequenceRenderer::PostFunctionOrCallWithRenderContext(boost::function<void()> inFunction) {
    if (ThreadUtils::CurrentThreadIDIsMainThreadID())
        PostFunction(std::move(inFunction));
    else
        inFunction();
}

void AudioSequenceRenderer::SetTrackGroupRenderer(AudioTrackGroupRenderer::Ptr inGroup) {
    mLatencyConnection.disconnect();
    mTrackGroupRenderer = std::move(inGroup);
    mLatencyConnection = mTrackGroupRenderer->ConnectLatencyChanged([this] { OnTrackGroupLatencyChanged(); });
}
AudioSequenceRenderer::StreamPtr AudioSequenceRenderer::GetPrefetchStream() const {
    return mPrefetchStream;
}
void AudioSequenceRenderer::SetPrefetchStream(StreamPtr inStream) {
    mPrefetchStream = std::move(inStream);
}

}  // namespace vtb
