#include "vtbackend/MixingEngine/effects/AudioComponentGroup.h"

#include "vtbackend/core/AudioBufferCache.h"
#include "vtbackend/core/ThreadUtils.h"
#include "vtbackend/layers/vidavad/Text.h"
#include "vtbackend/layers/vuridevideraz/Utility.h"
#include "vtbackend/MixingEngine/automation/AudioParameterList.h"
#include "vtbackend/MixingEngine/components/RenderingContext.h"
#include "vtbackend/MixingEngine/components/SideChainInput.h"
#include "vtbackend/MixingEngine/components/Slices.h"
#include "vtbackend/MixingEngine/meters/AudioLevelMeterComponent.h"

#include <algorithm>
#include <utility>

namespace vtb {

namespace kernels = vuridevideraz::utility;

namespace {

/// The dry amount as a fraction, shown in percent.
class DryParameterNormalizer : public AudioPanParameterNormalizerImp {
public:
    DryParameterNormalizer() : AudioPanParameterNormalizerImp(0.0f, 1.0f) {}
    float GetTooltipValue(float inNormalized) const override { return 100.0f * inNormalized; }
    float GetNormalizedValueFromTooltipValue(float inTooltipValue) const override { return inTooltipValue / 100.0f; }
    vidavad::UTF16String GetTooltipString(float inNormalized) const override {
        return vidavad::utility::NumberToString(GetTooltipValue(inNormalized), 1, 1) + GetUnitLabel();
    }
    vidavad::UTF16String GetUnitLabel() const override { return u"%"; }
    boost::intrusive_ptr<AudioParameterNormalizer> Clone() const override { return new DryParameterNormalizer(*this); }
};

}  // namespace

struct AudioComponentGroup::Meters : vidavad::utility::RefCountedObject {
    boost::intrusive_ptr<AudioLevelMeterComponent> input, output;
};

struct AudioComponentGroup::Block {
    const Chain& chain;
    AudioBuffer* in;
    AudioBuffer* out;
    std::int64_t count;
    std::int64_t position;
    std::int64_t sequencePosition;
    std::int64_t chainPosition;  // where the members' output lies
    bool bypassed;
    bool outside;              // of the processing region
    bool isProcessed = false;  // by a member
};

std::int64_t AudioComponentGroup::Chain::GetDelay() const {
    return dryDelay ? dryDelay->GetDelay() : 0;
}

AudioComponentGroup::AudioComponentGroup(const zodedezezuriz::AudioFormat& inFormat)
    : AudioComponent(inFormat),
      mInputComponent(new AudioInputComponent(inFormat)),
      mOutputComponent(new AudioInputComponent(inFormat)) {
    static const boost::intrusive_ptr<AudioParameterNormalizer> sBypass(new OnOffParameterNormalizer(true, true)),
        sDryAmount(new DryParameterNormalizer);
    SetAudioParameterList(
        AudioParameterList::Create({{.normalizer = sBypass, .value = 1.0f, .isAutomatable = true},
                                    {.normalizer = sDryAmount, .value = 0.0f, .isAutomatable = true}}));
    mChain.Install(CreateChain({}, nullptr, 0));
}

AudioComponentGroup::~AudioComponentGroup() {
    for (const AudioComponent::Ptr& member : GetMembers()) member->GetPlacement().Leave(this);
    if (!mWaitingMembers) return;
    for (const AudioComponent::Ptr& member : *mWaitingMembers) member->GetPlacement().Leave(this);
}

void AudioComponentGroup::Copy(Ptr inOther) {
    if (inOther == this) return;
    AudioComponent::Copy(inOther);
    mGroupControlBypass = inOther->mGroupControlBypass.load();
    mInputComponent->Copy(inOther->mInputComponent);
    mOutputComponent->Copy(inOther->mOutputComponent);
    mLatencyConnections.clear();
    mChain.Install(CreateChain(inOther->GetMembers(), nullptr, AudioComponent::GetInitialDelay()));
    for (const AudioComponent::Ptr& member : GetMembers()) ConnectComponentLatencyChanged(member);
}

void AudioComponentGroup::SetAudioFormat(const zodedezezuriz::AudioFormat& inFormat) {
    const bool hasNewChannels = !(inFormat.GetChannelLayout() == GetAudioFormat().GetChannelLayout());
    AudioComponent::SetAudioFormat(inFormat);
    if (hasNewChannels)
        ReplaceForRenderSide(mChain, CreateChain(GetMembers(), mChain.GetLatest()->running, GetInitialDelay()));
    mInputComponent->SetAudioFormat(inFormat);
    mOutputComponent->SetAudioFormat(inFormat);
    if (mMeters.GetLatest()) InstallMeters(true);
    for (const AudioComponent::Ptr& member : GetMembers()) member->SetAudioFormat(inFormat);
}

void AudioComponentGroup::SetProcSize(std::int64_t inSamples) {
    AudioComponent::SetProcSize(inSamples);
    if (Chain& chain = *mChain.GetLatest(); !chain.members.empty()) {
        chain.dryDelay->SetBufferSize(inSamples);
        chain.scratch->SetBufferSize(inSamples);
    }
    for (const AudioComponent::Ptr& member : GetMembers())
        if (!member->IsBusy()) member->SetProcSize(inSamples);
    mInputComponent->SetProcSize(inSamples);
    mOutputComponent->SetProcSize(inSamples);
    if (const auto& meters = mMeters.GetLatest()) {
        meters->input->SetProcSize(inSamples);
        meters->output->SetProcSize(inSamples);
    }
}

void AudioComponentGroup::SetProcessBypass(bool inProcessWhenBypassed) {
    AudioComponent::SetProcessBypass(inProcessWhenBypassed);
    for (const AudioComponent::Ptr& member : GetMembers()) member->SetProcessBypass(inProcessWhenBypassed);
}

// ---- Members

const AudioComponentGroup::ComponentList& AudioComponentGroup::GetMembers() const {
    return mChain.GetLatest()->members;
}

boost::intrusive_ptr<AudioComponentGroup::Chain> AudioComponentGroup::CreateChain(const ComponentList& inMembers,
                                                                                  RunningMembers inRunning,
                                                                                  std::int64_t inLatency) const {
    boost::intrusive_ptr<Chain> chain(new Chain);
    chain->members = inMembers;
    chain->running = inRunning ? std::move(inRunning) : std::make_shared<RunningMembers::element_type>();
    if (inMembers.empty()) return chain;
    chain->dryDelay = std::make_shared<AudioBufferCache>(GetProcSize(), inLatency, GetAudioFormat());
    chain->scratch = std::make_unique<AudioBuffer>(GetProcSize(), GetAudioFormat());
    return chain;
}

void AudioComponentGroup::LoadEffectList(const ComponentList& inComponents) {
    const auto lock = GetPlacement().HoldRun();
    if (!IsBusy()) InstallMembers(inComponents);
}

void AudioComponentGroup::LoadEffectListAfterRun(const ComponentList& inComponents) {
    const auto lock = GetPlacement().HoldRun();
    if (!IsBusy()) return InstallMembers(inComponents);
    for (const AudioComponent::Ptr& component : inComponents) component->GetPlacement().Join(this);
    mWaitingMembers = std::make_unique<ComponentList>(inComponents);
}

void AudioComponentGroup::LoadWaitingMembers() {
    if (const auto waiting = std::exchange(mWaitingMembers, nullptr)) InstallMembers(*waiting);
}

void AudioComponentGroup::InstallMembers(const ComponentList& inMembers) {
    const ComponentList members = inMembers;  // it may be the group's own
    mWaitingMembers.reset();
    for (const AudioComponent::Ptr& member : GetMembers()) member->GetPlacement().Leave(this);
    mLatencyConnections.clear();
    std::int64_t latency = 0;
    for (const AudioComponent::Ptr& member : members) {
        member->GetPlacement().Join(this);
        if (!member->IsBusy()) member->SetProcSize(GetProcSize());
        latency += member->GetInitialDelay();
        ConnectComponentLatencyChanged(member);
    }
    SetInitialDelay(latency);
    mChain.Install(CreateChain(members, nullptr, latency));
}

boost::intrusive_ptr<AudioComponentGroup::LoadEffectListMessage> AudioComponentGroup::CreateLoadEffectListMessage(
    const ComponentList& inComponents) {
    return new LoadEffectListMessage(this, inComponents);
}

void AudioComponentGroup::ConnectComponentLatencyChanged(const AudioComponent::Ptr& inComponent) {
    mLatencyConnections[inComponent.get()] =
        inComponent->ConnectLatencyChanged([this] { OnAudioComponentLatencyChanged(); });
}

// An effect that starts anew for other channels takes its time only then. On a worker the run is an operation's, which
// keeps the timing that it has started with.
void AudioComponentGroup::OnAudioComponentLatencyChanged() {
    if (ThreadUtils::CurrentThreadIDIsMainThreadID()) {
        const auto lock = GetPlacement().HoldRun();
        if (IsBusy()) UpdateLatency();
    }
    SendLatencyChanged();
}

std::int64_t AudioComponentGroup::GetInitialDelay() const {
    return GetFreeze() ? 0 : GetUnfrozenDelay();
}

std::int64_t AudioComponentGroup::GetUnfrozenDelay() const {
    if (GetBypassDelayAndAllRendering()) return 0;
    if (IsBusy()) return AudioComponent::GetInitialDelay();
    std::int64_t latency = 0;
    for (const AudioComponent::Ptr& member : GetMembers()) latency += member->GetInitialDelay();
    return latency;
}

// ---- Meters

void AudioComponentGroup::InitMeters(std::int32_t inHistoryLength) {
    mMeterHistoryLength = inHistoryLength;
    if (mMeters.GetLatest()) InstallMeters(true);
}

void AudioComponentGroup::ReferenceMeters() {
    if (mMeterReferences++ == 0) InstallMeters(true);
}

void AudioComponentGroup::UnreferenceMeters() {
    if (mMeterReferences > 0 && --mMeterReferences == 0) InstallMeters(false);
}

void AudioComponentGroup::InstallMeters(bool inWanted) {
    boost::intrusive_ptr<Meters> meters;
    if (inWanted) {
        meters = new Meters;
        meters->input = CreateMeter();
        meters->output = CreateMeter();
    }
    ReplaceForRenderSide(mMeters, std::move(meters));
}

boost::intrusive_ptr<AudioLevelMeterComponent> AudioComponentGroup::CreateMeter() {
    const AudioLevelMeterComponent::Ptr meter(new AudioLevelMeterComponent(GetAudioFormat()));
    if (mMeterHistoryLength != 0) meter->InitMeter(GetAudioFormat(), mMeterHistoryLength);
    if (IsBusy()) StartLikeThis(*meter);
    return meter;
}

void AudioComponentGroup::ResetMeters() {
    if (const Meters* meters = mMeters.Get()) {
        meters->input->Reset();
        meters->output->Reset();
    }
}

bool AudioComponentGroup::GetInputMeterValues(std::int64_t inPosition, float* outValues, std::int32_t inCount) const {
    const auto& meters = mMeters.GetLatest();
    return meters && meters->input->GetMeterValues(inPosition, outValues, inCount);
}

bool AudioComponentGroup::GetOutputMeterValues(std::int64_t inPosition, float* outValues, std::int32_t inCount) const {
    const auto& meters = mMeters.GetLatest();
    return meters && meters->output->GetMeterValues(inPosition, outValues, inCount);
}

// ---- One run

void AudioComponentGroup::Start(std::int64_t inStart, std::int64_t inEnd, std::int64_t inLoopBackTo,
                                bool inRenderAutomation, bool inOnlyWhenReading,
                                boost::intrusive_ptr<RenderingContext> inContext) {
    LoadWaitingMembers();
    SetCurrentPosition(inStart);
    AudioComponent::Start(inStart, inEnd, inLoopBackTo, inRenderAutomation, inOnlyWhenReading, inContext);
    const auto queue = inContext ? inContext->GetMessageQueue() : nullptr;
    const auto start = [&](AudioComponent& ioComponent) {
        ioComponent.SetMessageQueue(queue);
        ioComponent.Start(inStart, inEnd, inLoopBackTo, inRenderAutomation, inOnlyWhenReading, inContext);
    };
    start(*mInputComponent);
    start(*mOutputComponent);
    if (const auto& meters = mMeters.GetLatest()) {
        start(*meters->input);
        start(*meters->output);
    }

    const ComponentRun run = {inStart,           inEnd, inLoopBackTo, GetProcSize(), inRenderAutomation,
                              inOnlyWhenReading, false, inContext};
    const boost::intrusive_ptr<Chain> chain = mChain.GetLatest();
    chain->running->clear();  // of a run that was never ended
    std::int64_t latency = 0;
    if (!GetBypassDelayAndAllRendering() && !GetFreeze()) chain->running = StartMembers(run, latency);
    SetInitialDelay(latency);
    if (!chain->members.empty()) {
        chain->dryDelay->SetDelay(latency);
        chain->dryDelay->Reset(true);
    }
    mChain.Install(chain);
    mSwitch.Start();
}

AudioComponentGroup::RunningMembers AudioComponentGroup::StartMembers(const ComponentRun& inRun,
                                                                      std::int64_t& outLatency) const {
    const auto running = std::make_shared<RunningMembers::element_type>();
    outLatency = 0;
    for (const AudioComponent::Ptr& member : GetMembers()) {
        if (member->GetPlacement().IsBusyElsewhere(inRun.context.get())) continue;
        if (SideChainInput* const sideChain = member->GetSideChain()) sideChain->SetDelay(outLatency);
        RunningComponent<> run = JoinRun(member, inRun);
        if (!run) continue;
        running->push_back(std::move(run));
        outLatency += member->GetInitialDelay();
    }
    return running;
}

void AudioComponentGroup::SetBypassDelayAndAllRendering(bool inBypass) {
    if (!inBypass) StartRestingMembers();
    AudioComponent::SetBypassDelayAndAllRendering(inBypass);
}

void AudioComponentGroup::StartRestingMembers() {
    const auto lock = GetPlacement().HoldRun();
    if (!IsBusy() || (!GetFreeze() && !GetBypassDelayAndAllRendering())) return;
    std::int64_t latency = 0;
    const RunningMembers running = StartMembers(GetCurrentRun(), latency);
    ExchangeRunningMembers(running, latency);
}

void AudioComponentGroup::ExchangeRunningMembers(const RunningMembers& inRunning, std::int64_t inLatency) {
    SetInitialDelay(inLatency);
    ReplaceForRenderSide(mChain, CreateChain(GetMembers(), inRunning, inLatency));
}

void AudioComponentGroup::UpdateLatency() {
    const boost::intrusive_ptr<Chain> chain = mChain.GetLatest();
    std::int64_t latency = 0;
    for (const RunningComponent<>& member : *chain->running) {
        if (SideChainInput* const sideChain = member->GetSideChain()) sideChain->SetDelay(latency);
        latency += member->GetInitialDelay();
    }
    if (latency != chain->GetDelay()) ExchangeRunningMembers(chain->running, latency);
}

void AudioComponentGroup::Stop() {
    mChain.GetLatest()->running->clear();
    mInputComponent->Stop();
    mOutputComponent->Stop();
    AudioComponent::Stop();
    LoadWaitingMembers();
}

// ---- Render side

bool AudioComponentGroup::CanDoInplace() const {
    return mChain.Get()->members.empty();
}

bool AudioComponentGroup::SetOffset(std::int64_t inPosition, std::int64_t inSequencePosition) {
    const bool result = AudioComponent::SetOffset(inPosition, inSequencePosition);
    mInputComponent->SetOffset(inPosition, inSequencePosition);
    mOutputComponent->SetOffset(inPosition, inSequencePosition);
    if (!IsBusy())
        for (const AudioComponent::Ptr& member : GetMembers()) member->SetOffset(inPosition, inSequencePosition);
    return result;
}

void AudioComponentGroup::TakeSideChain(std::int64_t inSequencePosition, std::int64_t inCount) {
    for (const RunningComponent<>& member : *mChain.Get()->running) member->TakeSideChain(inSequencePosition, inCount);
}

std::int64_t AudioComponentGroup::GetBlockSizeForSlicing(std::int64_t inCount) const {
    std::int64_t size =
        std::min({AudioComponent::GetBlockSizeForSlicing(inCount), mInputComponent->GetBlockSizeForSlicing(inCount),
                  mOutputComponent->GetBlockSizeForSlicing(inCount)});
    for (const RunningComponent<>& member : *mChain.Get()->running)
        size = std::min(size, member->GetBlockSizeForSlicing(inCount));
    return size;
}

// What comes out now may have gone in before the loop turned. Nothing comes out before it is heard.
std::int64_t AudioComponentGroup::WrapIntoRun(std::int64_t inPosition, std::int64_t inSequencePosition) const {
    const std::int64_t start = GetLoopBackTo(), end = GetEndOffset();
    const bool isBeforeTurn = inPosition < start && inPosition - mMeterOffset < inSequencePosition;
    return end > start && isBeforeTurn ? inPosition + end - start : inPosition;
}

// Behind members that take time the loop turns later than before them.
std::int64_t AudioComponentGroup::GetCountUpToTurn(std::int64_t inPosition, std::int64_t inCount,
                                                   std::int64_t inSequencePosition) const {
    for (const RunningComponent<>& member : *mChain.Get()->running) {
        const std::int64_t left = GetEndOffset() - WrapIntoRun(inPosition, inSequencePosition);
        if (left > 0) inCount = std::min(inCount, left);
        inPosition -= member->GetInitialDelay();
    }
    return inCount;
}

void AudioComponentGroup::Process(std::int64_t inPosition, AudioBuffer* inBuffer, AudioBuffer* outBuffer,
                                  std::int64_t inCount, std::int64_t inSequencePosition) {
    ForEachSlice(
        *inBuffer, *outBuffer, inCount,
        [&](std::int64_t inDone) {
            return GetCountUpToTurn(inPosition + inDone, inCount - inDone, inSequencePosition + inDone);
        },
        [&](std::int64_t inDone, std::int64_t inPieceCount) {
            ProcessPiece(inPosition + inDone, inBuffer, outBuffer, inPieceCount, inSequencePosition + inDone);
        });
}

void AudioComponentGroup::ProcessPiece(std::int64_t inPosition, AudioBuffer* inBuffer, AudioBuffer* outBuffer,
                                       std::int64_t inCount, std::int64_t inSequencePosition) {
    SetOffset(inPosition, inSequencePosition);
    if (!IsBusy()) return;
    const bool hasData = inBuffer->GetDataSize() != 0;
    outBuffer->SetDataSize(hasData ? inCount : 0);

    Block block = {*mChain.Get(), inBuffer,    outBuffer,
                   inCount,       inPosition,  inSequencePosition,
                   inPosition,    GetBypass(), Render_IsOutsideRegion(inSequencePosition, inCount)};
    if (GetBypassDelayAndAllRendering() || GetFreeze()) {
        // As a bypass: afterwards nothing is heard of the members until they have played what they still hold.
        mSwitch.Follow(true, 0);
        if (hasData) CopyChannels(block, inBuffer->GetBufferPtr());
        return;
    }
    SetCurrentPosition(inPosition);
    if (!block.chain.members.empty()) {
        if (!hasData) block.chain.scratch->FillZero();  // an empty buffer may still hold old samples
        block.chain.dryDelay->WriteData(hasData ? inBuffer : block.chain.scratch.get(), inCount);
    }

    const bool isAlwaysProcessed = ShouldProcessWhenBypassed();
    const std::int64_t latency = GetInitialDelay();
    const bool isOff = block.bypassed || block.outside;
    mSwitch.Follow(block.bypassed, latency);
    DryWetSwitch::Verdict verdict = mSwitch.Judge(block.bypassed, block.outside, latency, inCount);
    if (isAlwaysProcessed) verdict = {.isDry = isOff, .needsEffect = !isOff || !block.chain.members.empty()};

    const bool rests = !verdict.needsEffect && RestMembers(block.chain);
    const bool usesStages = !mGroupControlBypass && !block.bypassed;
    const bool usesMeters = isAlwaysProcessed ? !mMetersBypass : !mGroupControlBypass;
    if (usesStages && !rests) RunStage(*mInputComponent, inBuffer, inPosition, block);
    if (usesMeters) RunMeter(&Meters::input, inBuffer, inPosition, block);

    AudioBuffer* const wet = rests ? nullptr : RunMembers(block);
    std::int64_t outputPosition = block.chainPosition;
    if (!isAlwaysProcessed)
        outputPosition = WrapIntoRun(isOff ? inPosition - latency : outputPosition, inSequencePosition);
    if (verdict.isDry) {
        CopyDelayedInput(block);
    } else {
        MixDryAndWetToOutput(block, wet);
        if (usesStages) RunStage(*mOutputComponent, outBuffer, outputPosition, block);
    }
    if (usesMeters) RunMeter(&Meters::output, outBuffer, outputPosition, block);
}

void AudioComponentGroup::RunStage(AudioInputComponent& ioStage, AudioBuffer* ioBuffer, std::int64_t inPosition,
                                   const Block& inBlock) const {
    ioStage.ProcessInplace(inPosition, ioBuffer, inBlock.count, inBlock.sequencePosition);
}

void AudioComponentGroup::RunMeter(AudioLevelMeterComponent::Ptr Meters::*inMeter, AudioBuffer* inBuffer,
                                   std::int64_t inPosition, const Block& inBlock) const {
    if (const Meters* meters = mMeters.Get())
        (meters->*inMeter)
            ->ProcessInplace(inPosition - mMeterOffset, inBuffer, inBlock.count, inBlock.sequencePosition);
}

bool AudioComponentGroup::RestMembers(const Chain& inChain) {
    bool rest = true;
    for (const RunningComponent<>& member : *inChain.running) rest &= member->Rest();
    return rest;
}

// The members take turns between the output and the scratch buffer. Each sees the position of what reaches it.
AudioBuffer* AudioComponentGroup::RunMembers(Block& ioBlock) {
    AudioBuffer* current = ioBlock.in;
    for (const RunningComponent<>& member : *ioBlock.chain.running) {
        const std::int64_t latency = member->GetInitialDelay();
        const bool isOff = latency == 0 && member->GetBypass();
        if (isOff && member->Rest()) continue;
        ioBlock.isProcessed |= !isOff;
        AudioBuffer* next = current == ioBlock.out ? ioBlock.chain.scratch.get() : ioBlock.out;
        member->Process(WrapIntoRun(ioBlock.chainPosition, ioBlock.sequencePosition), current, next, ioBlock.count,
                        ioBlock.sequencePosition);
        current = next;
        ioBlock.chainPosition -= latency;
    }
    return current;
}

void AudioComponentGroup::MixDryAndWetToOutput(const Block& inBlock, AudioBuffer* inWet) const {
    inBlock.out->SetDataSize(inBlock.in->GetDataSize() == 0 ? 0 : inBlock.count);
    if (inBlock.out->GetDataSize() == 0) return;
    const bool isMixed = !mGroupControlBypass && inBlock.isProcessed;  // without a member at work there is no mix
    const float dryAmount = isMixed ? Render_GetAudioParameterList()->GetParameterValue(kDryAmount) : 0.0f;
    if (inWet != inBlock.out) CopyChannels(inBlock, inWet->GetBufferPtr());
    float** dry = dryAmount == 0.0f ? nullptr : inBlock.chain.dryDelay->GetDelayedOutput(inBlock.count);
    if (!dry) return;
    const std::size_t count = static_cast<std::size_t>(inBlock.count);
    float** out = inBlock.out->GetBufferPtr();
    for (std::size_t c = 0; c < GetSharedChannelCount(inBlock); ++c) {
        kernels::MulConstant_InPlace(count, out[c], 1.0f - dryAmount);
        kernels::AddConstantProduct(count, dry[c], dryAmount, out[c]);
    }
}

void AudioComponentGroup::CopyDelayedInput(const Block& inBlock) const {
    if (inBlock.out->GetDataSize() == 0) return;
    // Without members nothing has touched the input.
    float** delayed =
        inBlock.chain.dryDelay ? inBlock.chain.dryDelay->GetDelayedOutput(inBlock.count) : inBlock.in->GetBufferPtr();
    if (delayed) CopyChannels(inBlock, delayed);
}

void AudioComponentGroup::CopyChannels(const Block& inBlock, float* const* inSource) const {
    float** out = inBlock.out->GetBufferPtr();
    for (std::size_t c = 0; c < GetSharedChannelCount(inBlock); ++c)
        kernels::Copy(static_cast<std::size_t>(inBlock.count), inSource[c], out[c]);
}

std::size_t AudioComponentGroup::GetSharedChannelCount(const Block& inBlock) const {
    const std::size_t shared = std::min(Render_GetChannelCountIn(*inBlock.in), Render_GetChannelCountIn(*inBlock.out));
    const auto& dryDelay = inBlock.chain.dryDelay;
    return dryDelay ? std::min<std::size_t>(shared, dryDelay->GetChannelCount()) : shared;
}

}  // namespace vtb
