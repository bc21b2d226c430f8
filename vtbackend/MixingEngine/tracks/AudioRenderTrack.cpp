#include "vtbackend/MixingEngine/tracks/AudioRenderTrack.h"

#include "vtbackend/core/AudioBufferCache.h"
#include "vtbackend/layers/dsp/Samples.h"
#include "vtbackend/layers/lumaudiofilterhost/DelayLine.h"
#include "vtbackend/layers/vidavad/Step.h"
#include "vtbackend/layers/vuridevideraz/Utility.h"
#include "vtbackend/MixingEngine/components/AudioFadeComponent.h"
#include "vtbackend/MixingEngine/components/AudioFaderComponent.h"
#include "vtbackend/MixingEngine/components/AudioMuteComponent.h"
#include "vtbackend/MixingEngine/components/WorkBuffers.h"
#include "vtbackend/MixingEngine/effects/AudioComponentGroup.h"
#include "vtbackend/MixingEngine/meters/AudioLevelMeterComponent.h"
#include "vtbackend/MixingEngine/outputs/AudioSendComponent.h"

#include <algorithm>
#include <utility>

namespace vtb {

using zodedezezuriz::AudioFormat;

namespace {

constexpr std::int64_t kFirstBufferSize = 16;  // until the block size is known

}  // namespace

AudioRenderTrack::AudioRenderTrack(const AudioFormat& inFormat, boost::intrusive_ptr<RenderingContext> inContext)
    : mContext(std::move(inContext)),
      mTrackFormat(inFormat),
      mWidestOutputFormat(inFormat),
      mOutputFormat(inFormat),
      mBufferFormat(inFormat) {
    const boost::intrusive_ptr<Chain> chain(new Chain);
    chain->input = std::make_shared<AudioBuffer>(kFirstBufferSize, inFormat);
    chain->buffers = mContext->GetWorkBuffers(kFirstBufferSize, inFormat);
    mChain.Install(chain);
}

AudioRenderTrack::~AudioRenderTrack() {
    for (const AudioComponent::Ptr& component : mComponents) component->GetPlacement().Leave(this);
}

boost::intrusive_ptr<zedevirav::RealtimeMessageQueue> AudioRenderTrack::GetMessageQueue() const {
    return mContext->GetMessageQueue();
}

// ---- Set-up

void AudioRenderTrack::PrepAudioData(std::int64_t inPosition) {
    if (mRendering) AudioRenderTrack::Reset();
    const boost::intrusive_ptr<Chain> chain = InstallChain();
    mCurrentRenderPosition = inPosition;
    SetBufferSize(GetMaxProcessingBlockSize());
    const ComponentRun run = GetComponentRun(inPosition);
    for (Stage& stage : chain->stages) {
        const bool goesOn = stage.component->IsBusy();
        stage.running = StartComponent(stage.component, run);
        if (stage.running && stage.output && !goesOn) StartOutput(*stage.output);
    }
    if (mMeter && !mMeter->GetPlacement().IsBusyElsewhere(mContext.get())) {
        mMeter->Reset();
        mMeter->SetSpeed(mContext->GetRun()->GetSpeed());
    }
    mRendering = true;
    mProcessed = 0;
}

boost::intrusive_ptr<AudioRenderTrack::Chain> AudioRenderTrack::InstallChain() {
    const std::lock_guard lock(mControlLock);
    mChain.Install(CreateChain(mComponents));
    UpdateWidestOutputFormat(*mChain.GetLatest());
    return mChain.GetLatest();
}

void AudioRenderTrack::StartOutput(AudioTrackOutput& ioOutput) const {
    const RenderingContext::RunPtr run = mContext->GetRun();
    ioOutput.SetDelayLineBufferSize(run->blockSize);
    ioOutput.SwapDelayLine(ioOutput.CreateDelayLineForCurrentSettings());
    ioOutput.GetGate().SetCurrentGain(GetOutputGain(*run, mMonitoringMode, mCurrentRenderPosition));
}

void AudioRenderTrack::Reset() {
    const vidavad::threads::Step step;  // whoever hears of recorded automation may change the chain
    mRendering = false;
    for (Stage& stage : mChain.GetLatest()->stages) stage.running.reset();
}

ComponentRun AudioRenderTrack::GetComponentRun(std::int64_t inPosition) const {
    const RenderingContext::RunPtr run = mContext->GetRun();
    return {inPosition,
            run->GetEnd(),
            run->GetLoopBackTo(),
            run->blockSize,
            run->rendersAutomation,
            run->onlyWhenReading,
            run->bypassesEffects,
            mContext};
}

RunningComponent<> AudioRenderTrack::StartComponent(const AudioComponent::Ptr& inComponent,
                                                    const ComponentRun& inRun) const {
    RunningComponent<> running = JoinRun(inComponent, inRun);
    const RenderRun::Range processing = mContext->GetRun()->processing;
    if (running) running->SetProcessingRegion(processing.start, processing.end);
    return running;
}

AudioRenderTrack::ComponentList AudioRenderTrack::GetComponents() const {
    const std::lock_guard lock(mControlLock);
    return mComponents;
}

bool AudioRenderTrack::HasComponent(const AudioComponent::Ptr& inComponent) const {
    const std::lock_guard lock(mControlLock);
    return std::find(mComponents.begin(), mComponents.end(), inComponent) != mComponents.end();
}

void AudioRenderTrack::SetBypassEffectsDelayAndAllRendering(bool inBypass) {
    for (const AudioComponent::Ptr& component : GetComponents())
        if (!component->GetPlacement().IsBusyElsewhere(mContext.get()))
            component->SetBypassDelayAndAllRendering(inBypass);
}

void AudioRenderTrack::SetBufferSize(std::int64_t inSamples) {
    mBufferFormat = GetNeededBufferFormat();
    Chain& chain = *mChain.GetLatest();
    if (chain.input->GetWaveFormat() == mBufferFormat && chain.input->GetBufferSize() == inSamples)
        chain.input->Reset(true);
    else
        chain.input = std::make_shared<AudioBuffer>(inSamples, mBufferFormat);
    chain.buffers = mContext->GetWorkBuffers(inSamples, mBufferFormat);
}

AudioFormat AudioRenderTrack::GetNeededBufferFormat() const {
    return mWidestOutputFormat.GetChannelCount() > mTrackFormat.GetChannelCount() ? mWidestOutputFormat : mTrackFormat;
}

// While something is recorded, the track is heard as its input is monitored; with a punch range, only there. A loop or
// a jump may leave the range without passing its end.
float AudioRenderTrack::GetOutputGain(const RenderRun& inRun, InputMonitoringMode inMode,
                                      std::int64_t inPosition) const {
    if (inMode.GetType() == InputMonitoringMode::kType_Meters && inRun.monitorsInputOnly) return 0.0f;
    if (!mRecording || (!inRun.punch.IsEmpty() && !inRun.punch.Holds(inPosition))) return 1.0f;
    const auto state = inRun.monitorsInputOnly && inRun.punch.IsEmpty() ? InputMonitoringMode::kState_MonitorInputOnly
                                                                        : InputMonitoringMode::kState_Recording;
    return inMode.GetType() == InputMonitoringMode::kType_Audio && inMode.AppliesToState(state) ? 1.0f : 0.0f;
}

// ---- Chain and outputs, control side

boost::intrusive_ptr<AudioRenderTrack::Chain> AudioRenderTrack::CreateChain(
    const ComponentList& inComponents, const std::vector<RunningComponent<>>& inJoined) const {
    const Chain& newest = *mChain.GetLatest();
    const auto findRunning = [&](const AudioComponent::Ptr& inComponent) {
        for (const RunningComponent<>& joined : inJoined)
            if (joined.get() == inComponent.get()) return joined;
        for (const Stage& stage : newest.stages)
            if (stage.component == inComponent) return stage.running;
        return RunningComponent<>();
    };
    boost::intrusive_ptr<Chain> chain(new Chain);
    chain->input = newest.input;
    chain->buffers = newest.buffers;
    for (const AudioComponent::Ptr& component : inComponents) {
        Stage stage;
        stage.component = component;
        stage.running = findRunning(component);
        stage.output = component->HasTrackOutput();
        const auto* send = dynamic_cast<const AudioSendComponent*>(component.get());
        stage.isSend = send != nullptr;
        stage.goesByPlace = dynamic_cast<const AudioFadeComponent*>(component.get()) ||
                            dynamic_cast<const AudioSpectralMuteComponent*>(component.get());
        stage.outputOwner = send ? AudioComponent::Ptr(send->GetPostedOutputComponent()) : component;
        if (stage.output) stage.sideChain = stage.output->GetSideChainComponent();
        chain->stages.push_back(stage);
    }
    return chain;
}

void AudioRenderTrack::UpdateWidestOutputFormat(const Chain& inChain) {
    for (const Stage& stage : inChain.stages)
        if (stage.output && stage.output->GetDelayLineChannelCount() > mWidestOutputFormat.GetChannelCount())
            mWidestOutputFormat = stage.output->GetAudioFormat();
}

AudioRenderTrack::OutputList AudioRenderTrack::GetDependents() const {
    const std::lock_guard lock(mControlLock);
    OutputList outputs;
    for (const Stage& stage : mChain.GetLatest()->stages)
        if (stage.output) outputs.push_back(stage.output);
    return outputs;
}

void AudioRenderTrack::RemoveDestinationTracks() {
    const std::lock_guard lock(mControlLock);
    for (const Stage& stage : mChain.GetLatest()->stages)
        if (stage.output && stage.component->GetPlacement().IsIn(this) &&
            !stage.component->GetPlacement().IsBusyElsewhere(mContext.get()))
            stage.output->SetDestTrack(nullptr);
}

void AudioRenderTrack::RemoveTrackFromOutputs(Ptr inTrack) {
    if (!inTrack) return;
    const std::lock_guard lock(mControlLock);
    for (const Stage& stage : mChain.GetLatest()->stages)
        if (stage.output && stage.output->GetDestTrack_Control() == inTrack.get()) stage.output->SetDestTrack(nullptr);
}

void AudioRenderTrack::ConnectComponentLatencyChanged(const AudioComponent::Ptr& inComponent) {
    mLatencyConnections[inComponent.get()] = inComponent->ConnectLatencyChanged([this] { SendLatencyChanged(); });
}

void AudioRenderTrack::PrepareFreeze(AudioComponent& ioComponent) const {
    if (!ioComponent.IsBusy()) return ApplyFreeze(mFreeze, ioComponent);
    auto* group = dynamic_cast<AudioComponentGroup*>(&ioComponent);
    if (group && !mFreeze.isFrozen) group->StartRestingMembers();
}

// ---- Latency

// The render side freezes and unfreezes effects in the cycle that brings the delays, so they don't know it yet.
std::int64_t AudioRenderTrack::SumChain(std::int64_t (AudioComponent::*inDelay)() const) const {
    const std::lock_guard lock(mControlLock);
    std::int64_t sum = 0;
    for (const AudioComponent::Ptr& component : mComponents) {
        const auto* const group = dynamic_cast<const AudioComponentGroup*>(component.get());
        if (!group)
            sum += (component.get()->*inDelay)();
        else if (!mFreeze.isFrozen)
            sum += group->GetUnfrozenDelay();
    }
    return sum;
}

// Ways that part and meet again would be walked more than once, twice as often with each bus: every track is asked
// once.
std::int64_t AudioRenderTrack::CalculateTotal(LatencyFunction inChainLatency, LatencyMap& ioTotals) const {
    const auto [total, isNew] = ioTotals.try_emplace(this, 0);
    if (isNew) total->second = (this->*inChainLatency)() + CalculateOutputDelay(inChainLatency, ioTotals);
    return total->second;
}

std::int64_t AudioRenderTrack::CalculateOutputDelay(LatencyFunction inChainLatency, LatencyMap& ioTotals) const {
    std::int64_t slowest = 0;
    for (const AudioTrackOutput* output : GetDependents()) {
        const AudioRenderTrack* destination = output->GetDestTrack_Control();
        if (destination && destination != this)
            slowest = std::max(slowest, destination->CalculateTotal(inChainLatency, ioTotals));
    }
    return slowest;
}

std::int64_t AudioRenderTrack::CalculateTotalDelay() const {
    LatencyMap totals;
    return CalculateTotal(&AudioRenderTrack::CalculateProcessDelay, totals);
}

std::int64_t AudioRenderTrack::CalculateOutputDelayCapacity() const {
    LatencyMap totals;
    return CalculateOutputDelay(&AudioRenderTrack::CalculateProcessDelayCapacity, totals);
}

std::int64_t AudioRenderTrack::CalculateTotalDelayCapacity() const {
    return CalculateProcessDelayCapacity() + CalculateOutputDelayCapacity();
}

// ---- Render side: one block

AudioBuffer* AudioRenderTrack::GetInputBuffer() const {
    return mChain.Get()->input.get();
}
AudioBuffer* AudioRenderTrack::GetOutputBuffer() const {
    return &mChain.Get()->buffers->output;
}

bool AudioRenderTrack::GetAudioData(std::int64_t inPosition, AudioBufferCache** outLine, std::int64_t inCount,
                                    bool inReverse, std::int64_t inLeadIn) {
    Chain& chain = *mChain.Get();
    AudioBuffer& input = *chain.input;
    if (inCount < 1 || inCount > input.GetBufferSize()) return false;

    mBlock = {inPosition, inCount, inReverse, inLeadIn};
    mCurrentRenderPosition = inPosition + mProcessDelayRender + mOutputDelayRender;
    for (Stage& stage : chain.stages) {
        if (!stage.running) continue;
        stage.isWritten = false;
        stage.component->TakeSideChain(inPosition, inCount);
    }
    mChainStart = &input;
    PrepInputData(inCount, inReverse);
    mHasBlock = mChainStart->GetDataSize() != 0;
    ProcessAudioData(mCurrentRenderPosition, inCount, inPosition);
    SendMissingSilence(chain, inCount);
    FeedSideChains(chain, inCount);
    input.Reset(false);
    if (!mHasBlock) return false;

    for (const Stage& stage : chain.stages) {
        if (!stage.running || !stage.output || stage.isSend || stage.sideChain || stage.output->GetDestTrack_Render())
            continue;
        stage.output->AssignDelayLine(outLine);
        return true;
    }
    return false;
}

void AudioRenderTrack::AddToAudioInput(float** inChannels, std::int64_t inCount) {
    if (inChannels)
        GetInputBuffer()->MixInDataLimitedChannels(inChannels, inCount,
                                                   static_cast<std::uint32_t>(mTrackFormat.GetChannelCount()), 0);
}

void AudioRenderTrack::PrepInputData(std::int64_t inCount, bool) {
    AudioBuffer& input = *GetInputBuffer();
    if (input.GetDataSize() == inCount) return;
    input.SetDataSize(inCount);
    input.FillZero();
}

bool AudioRenderTrack::ProcessAudioData(std::int64_t inRenderPosition, std::int64_t inCount, std::int64_t inPosition) {
    if (Render_GetRun().monitorsInputOnly && !mArmedForRecord && IsContentTrack()) return true;
    Chain& chain = *mChain.Get();
    AudioBuffer* running = mChainStart;
    AudioBuffer* spare = &chain.buffers->spare[0];
    std::int64_t lead = inRenderPosition - inPosition;
    for (Stage& stage : chain.stages) {
        if (!stage.running) continue;
        AudioComponent& component = *stage.component;
        const std::int64_t delay = component.GetInitialDelay();
        AudioBuffer* result = running;
        if (component.CanDoInplace()) {
            RunComponent(stage, *running, nullptr, lead);
        } else {
            result = spare;
            result->SetDataSize(running->GetDataSize());
            RunComponent(stage, *running, result, lead);
            if (component.IsSerial()) std::swap(running, spare);  // the next one reads this result
        }
        if (stage.output) Tap(stage, *result, Render_GetRun().GetPosition(mBlock, lead), inCount);
        lead -= delay;
    }
    return true;
}

void AudioRenderTrack::RunComponent(const Stage& inStage, AudioBuffer& ioBlock, AudioBuffer* outBlock,
                                    std::int64_t inLead) {
    const bool slices = mContext->GetID() == kRenderingContext_Offline;
    const bool turns = inStage.goesByPlace && mBlock.isReverse;
    AudioComponent& component = *inStage.component;
    if (turns) ioBlock.FlipData();
    Render_GetRun().ForEachPiece(mBlock, inLead, [&](std::int64_t inDone, const TimelineBlock& inPiece) {
        const std::int64_t offset = turns ? mBlock.GetOffset(inDone, inPiece) : inDone;
        const std::int64_t sequencePosition = mBlock.position + offset;
        ioBlock.SetOffset(offset);
        if (!outBlock)
            return component.ProcessBlockInplace(inPiece.position, &ioBlock, inPiece.count, sequencePosition, slices);
        outBlock->SetOffset(offset);
        component.ProcessBlock(inPiece.position, &ioBlock, outBlock, inPiece.count, sequencePosition, slices);
    });
    ioBlock.SetOffset(0);
    if (turns) ioBlock.FlipData();
    if (!outBlock) return;
    outBlock->SetOffset(0);
    if (outBlock->GetDataSize() != 0) outBlock->SetDataSize(mBlock.count);  // each piece has set its own
}

void AudioRenderTrack::Tap(Stage& ioStage, AudioBuffer& ioResult, std::int64_t inPosition, std::int64_t inCount) {
    dsp::GainTransition& gate = ioStage.output->GetGate();
    RampGate(gate, inPosition, inCount);
    ioStage.isWritten = ioResult.GetDataSize() != 0;
    const std::uint64_t channels = ioStage.isWritten ? ioResult.GetChannelCount() : 0;
    gate.Process(ioResult.GetBufferPtr(), static_cast<std::int32_t>(channels), inCount);
    if (ioStage.isWritten) Send(ioStage, ioResult, inCount);
}

void AudioRenderTrack::Send(const Stage& inStage, AudioBuffer& inBlock, std::int64_t inCount) {
    std::uint64_t channelCount = 0;
    float** const block = inStage.output->PassOn(inBlock, inCount, channelCount);
    AudioRenderTrack* const destination = inStage.sideChain ? nullptr : inStage.output->GetDestTrack_Render();
    if (!mHasBlock || !destination || destination == this) return;
    PaddedChannels& padding = mChain.Get()->buffers->padding;
    if (float** const padded = padding.Pad(block, channelCount, destination->GetTrackFormat().GetChannelCount()))
        destination->AddToAudioInput(padded, inCount);
}

void AudioRenderTrack::RampGate(dsp::GainTransition& ioGate, std::int64_t inPosition, std::int64_t inCount) const {
    const RenderRun& run = Render_GetRun();
    for (const std::int64_t time : {inPosition, run.punch.start, run.punch.end})
        if (time >= inPosition && time < inPosition + inCount)
            ioGate.RampTo(time - inPosition, kFadeDuration, GetOutputGain(run, mMonitoringModeRender, time));
}

// An output that got nothing would give its last block again.
void AudioRenderTrack::SendMissingSilence(Chain& ioChain, std::int64_t inCount) {
    AudioBuffer& silence = ioChain.buffers->spare[1];
    bool isCleared = false;
    for (const Stage& stage : ioChain.stages) {
        if (!stage.running) continue;
        if (!stage.output || stage.isWritten) continue;
        if (!std::exchange(isCleared, true)) {
            silence.SetDataSize(inCount);
            silence.FillZero();
        }
        Send(stage, silence, inCount);
    }
}

void AudioRenderTrack::FeedSideChains(Chain& ioChain, std::int64_t inCount) {
    for (Stage& stage : ioChain.stages) {
        if (!stage.running) continue;
        SideChainInput* const receiver = stage.sideChain ? stage.sideChain->GetSideChain() : nullptr;
        if (!receiver) continue;
        AudioBufferCache* line = nullptr;
        stage.output->AssignDelayLine(&line);
        if (float** block = line->GetDelayedOutput(inCount))
            receiver->Add(block, line->GetChannelCount(), inCount, stage.sender);
    }
}

void AudioRenderTrack::SilenceRegionInBuffer(AudioBuffer* ioBuffer, std::int64_t inBufferStart,
                                             std::int64_t inRegionStart, std::int64_t inRegionEnd) const {
    const std::int64_t from = std::max(inRegionStart, inBufferStart) - inBufferStart;
    const std::int64_t to = std::min(ioBuffer->GetDataSize(), inRegionEnd - inBufferStart);
    const std::uint64_t channels = std::min(mTrackFormat.GetChannelCount(), ioBuffer->GetChannelCount());
    for (std::uint64_t c = 0; c < channels && from < to; ++c)
        vuridevideraz::utility::Zero(static_cast<std::size_t>(to - from), ioBuffer->GetBufferPtr()[c] + from);
}

// ---- Render side: the whole chain

void AudioRenderTrack::FollowRun() {
    const RenderRun& run = Render_GetRun();
    const bool turns = run.GetSpeed() >= 0.0f;  // backwards, effects that are ahead go on before the start
    for (const Stage& stage : mChain.Get()->stages) {
        if (!stage.running) continue;
        stage.component->SetEndOffset(turns ? run.GetEnd() : RenderRun::kFarAway);
        stage.component->SetLoopBackTo(turns ? run.GetLoopBackTo() : -RenderRun::kFarAway);
        stage.component->SetProcessingRegion(run.processing.start, run.processing.end);
    }
}

// At rest the controls show what is set where the user looks.
void AudioRenderTrack::UpdateAutomation(std::int64_t inPosition) {
    for (const Stage& stage : mChain.Get()->stages)
        if (!stage.component->GetPlacement().IsBusyElsewhere(mContext.get()))
            stage.component->SetOffset(inPosition, inPosition);
}

void AudioRenderTrack::ResetMeter(float inSpeed) {
    if (!mMeterRender || mMeterRender->GetPlacement().IsBusyElsewhere(mContext.get())) return;
    mMeterRender->Reset();
    mMeterRender->SetSpeed(inSpeed);
}

// Playback may have stopped since this was posted.
void AudioRenderTrack::SetTrackFreeze(Freeze inFreeze) {
    mFreezeRender = inFreeze;
    for (const Stage& stage : mChain.Get()->stages)
        if (!stage.component->GetPlacement().IsBusyElsewhere(mContext.get())) ApplyFreeze(inFreeze, *stage.component);
}

void AudioRenderTrack::ApplyFreeze(Freeze inFreeze, AudioComponent& ioComponent) {
    if (dynamic_cast<const AudioOutputComponent*>(&ioComponent)) return;
    const bool staysLive = dynamic_cast<const AudioMuteComponent*>(&ioComponent) ||
                           (inFreeze.keepsFader && dynamic_cast<const AudioFaderComponent*>(&ioComponent));
    ioComponent.SetFreeze(inFreeze.isFrozen && !staysLive);
}

}  // namespace vtb
