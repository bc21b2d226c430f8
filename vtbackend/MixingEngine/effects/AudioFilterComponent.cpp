#include "vtbackend/MixingEngine/effects/AudioFilterComponent.h"

#include "vtbackend/core/AudioBufferCache.h"
#include "vtbackend/layers/vuridevideraz/Utility.h"
#include "vtbackend/layers/zedevirav/Player.h"
#include "vtbackend/MixingEngine/automation/AudioParameterList.h"
#include "vtbackend/MixingEngine/components/RenderingContext.h"
#include "vtbackend/MixingEngine/rendering/AudioTrackOutput.h"

#include <algorithm>
#include <optional>
#include <utility>

namespace vtb {

using lumaudiofilterhost::AudioFilter;
using lumaudiofilters::MultiChannelAudioFilterBase;
namespace kernels = vuridevideraz::utility;

namespace {

constexpr std::int64_t kSmallestBlock = 4;
constexpr std::uint32_t kSilentFlagCount = 64;

void SuspendFilter(AudioFilter& ioFilter) {
    if (!ioFilter.IsSuspended()) ioFilter.Suspend();
}

void SetParamInterface(const boost::intrusive_ptr<AudioFilter>& inFilter,
                       lumaudiofilters::AudioParamInterface* inTarget) {
    if (auto* builtIn = dynamic_cast<MultiChannelAudioFilterBase*>(inFilter.get()))
        builtIn->SetAudioParamInterface(inTarget);
}

}  // namespace

/// One effect with everything that the render side needs to run it.
struct AudioFilterComponent::Host : vidavad::utility::RefCountedObject {
    Host(FilterPtr inFilter, std::int64_t inBlockSize, std::int64_t inLatency,
         const zodedezezuriz::AudioFormat& inFormat)
        : filter(std::move(inFilter)), format(inFormat) {
        PrepareDryDelay(inBlockSize, inLatency);
    }

    void PrepareDryDelay(std::int64_t inBlockSize, std::int64_t inLatency) {
        blockSize = inBlockSize;
        latency = inLatency;
        dryDelay.reset();
        if (latency > 0) dryDelay.emplace(blockSize, latency, format);
    }

    /// An effect that has a side-chain bus when it resumes reads its channels from then on, whether or not one is fed.
    void PrepareInputs() {
        requiredChannels = GetMainChannelCount();
        const std::size_t sideChain = filter->GetSideChainTargetBusChannelCount();
        channels.assign(sideChain == 0 ? 0 : GetMainChannelCount() + sideChain, nullptr);
        silence.assign(sideChain == 0 ? 0 : static_cast<std::size_t>(blockSize), 0.0f);
    }

    std::size_t GetMainChannelCount() const { return format.GetChannelCount(); }

    const FilterPtr filter;
    const zodedezezuriz::AudioFormat format;
    std::int64_t blockSize = 0, latency = 0;
    std::optional<AudioBufferCache> dryDelay;  // the input, to line up with the output of an effect that takes time
    std::vector<float*> channels;              // main and side-chain inputs together; empty without a side chain
    std::vector<float> silence;                // for a side chain that is not fed
    std::size_t requiredChannels;              // a running effect still reads as many as when it was resumed
    bool rests = false;                        // render side: it has forgotten the past, and nothing has come since
};

struct AudioFilterComponent::Block {
    Host& host;
    const AudioBuffer& inBuffer;
    float* const* in;
    float** out;
    std::size_t channelCount;
    float* const* filterIn;
    std::int64_t position;
    std::int64_t count;

    /// Runs the effect; the result has a bit for each output channel that must be cleared.
    std::uint64_t RunFilter() const {
        std::uint64_t silent = 0;
        host.rests = false;
        host.filter->SetCurrentOffset(position);
        host.filter->ProcessWithMapping(filterIn, out, static_cast<std::int32_t>(count), silent);
        return silent;
    }
    static bool IsSilent(std::uint64_t inSilent, std::size_t inChannel) {
        return inChannel < kSilentFlagCount && (inSilent >> inChannel & 1) != 0;
    }
    void Clear(std::uint64_t inSilent) const {
        for (std::size_t c = 0; c < channelCount; ++c)
            if (IsSilent(inSilent, c)) kernels::Zero(static_cast<std::size_t>(count), out[c]);
    }
    void WriteDry() const {
        if (host.dryDelay) host.dryDelay->WriteData(&inBuffer, count);
    }
    void CopyDry(std::uint64_t inExcept) const {
        if (float* const* dry = host.dryDelay ? host.dryDelay->GetDelayedOutput(count) : in) Copy(dry, inExcept);
    }
    void Copy(float* const* inSource, std::uint64_t inExcept) const {
        for (std::size_t c = 0; c < channelCount; ++c)
            if (!IsSilent(inExcept, c)) kernels::Copy(static_cast<std::size_t>(count), inSource[c], out[c]);
    }
};

AudioFilterComponent::AudioFilterComponent(const zodedezezuriz::AudioFormat& inFormat)
    : AudioComponent(inFormat), mTrackOutput(std::make_unique<AudioTrackOutput>()) {
    mTrackOutput->SetAudioFormat(inFormat);
    mTrackOutput->RebuildDelayLine();
    const boost::intrusive_ptr<AudioParameterList> parameters(new AudioParameterList);
    parameters->Init(1);
    SetAudioParameterList(parameters);
}

AudioFilterComponent::~AudioFilterComponent() {
    DisconnectFilter();
    SetParamInterface(GetAudioFilter(), nullptr);
}

void AudioFilterComponent::Copy(Ptr inOther) {
    AudioComponent::Copy(inOther);
    mEffectID = inOther->mEffectID;
    SetVtComponent(AudioFilter::Clone(inOther->GetAudioFilter()));
}

void AudioFilterComponent::TakeParametersOf(const AudioFilterComponent& inOther) {
    SetAudioParameterList(inOther.GetAudioParameterList()->Clone());
    mEffectID = inOther.mEffectID;
}

AudioFilterComponent::FilterPtr AudioFilterComponent::GetAudioFilter() const {
    return mHost.GetLatest() ? mHost.GetLatest()->filter : nullptr;
}

void AudioFilterComponent::SetDestTrack(AudioRenderTrack* inTrack) {
    mTrackOutput->SetDestTrack(inTrack);
}

void AudioFilterComponent::SetOutputFormat(const zodedezezuriz::AudioFormat& inFormat) {
    mTrackOutput->SetAudioFormat(inFormat);
    mTrackOutput->RebuildDelayLine();
}

// ---- The effect

void AudioFilterComponent::SetAudioFormat(const zodedezezuriz::AudioFormat& inFormat) {
    if (inFormat == GetAudioFormat()) return;
    const bool hasNewChannels = !(inFormat.GetChannelLayout() == GetAudioFormat().GetChannelLayout());
    AudioComponent::SetAudioFormat(inFormat);
    const FilterPtr filter = GetAudioFilter();
    if (!filter) return;
    mFilterFitsFormat = false;
    if (filter->IsSuspended()) FitFilterToFormat(*filter);
    if (!hasNewChannels && !mFilterFitsFormat) return;  // the present run goes on at its rate
    const boost::intrusive_ptr<Host> host = PrepareHost(filter);
    if (!mFilterFitsFormat)  // it waits for the next start
        host->requiredChannels = std::max(host->requiredChannels, mHost.GetLatest()->requiredChannels);
    ReplaceForRenderSide(mHost, host);
}

void AudioFilterComponent::FitFilterToFormat(AudioFilter& ioFilter) {
    const zodedezezuriz::AudioChannelLayout& layout = GetAudioFormat().GetChannelLayout();
    SuspendFilter(ioFilter);
    ioFilter.SetSampleRate(static_cast<float>(GetAudioFormat().GetSampleRate()));
    ioFilter.RequestIOConfiguration({layout}, {layout});
    ioFilter.SetChannelMapTargetChannelLayout(layout);
    mFilterFitsFormat = true;
}

void AudioFilterComponent::SetVtComponent(FilterPtr inFilter) {
    const FilterPtr previous = GetAudioFilter();
    DisconnectFilter();
    SetParamInterface(previous, nullptr);
    boost::intrusive_ptr<Host> host;
    if (inFilter) {
        SuspendFilter(*inFilter);
        inFilter->SetSampleRate(static_cast<float>(GetAudioFormat().GetSampleRate()));
        UpdateParameterInfoFromComponent(inFilter, true);
        // A running component has blocks of its own size; an idle one tells the effect with SetProcSize.
        if (IsBusy()) inFilter->SetBlockSize(static_cast<std::int32_t>(GetProcSize()));
        host = PrepareHost(inFilter);
        if (IsBusy()) inFilter->Resume();
        ConnectFilter(inFilter);
    }
    ReplaceForRenderSide(mHost, std::move(host), [this](Host& ioOld) {
        if (ioOld.filter != GetAudioFilter()) SuspendFilter(*ioOld.filter);
    });
    OnAudioFilterTargetFormatChanged();
    SetParamInterface(inFilter, this);
    UpdateLatency();
}

boost::intrusive_ptr<AudioFilterComponent::Host> AudioFilterComponent::PrepareHost(const FilterPtr& inFilter) const {
    const std::int64_t blockSize =
        std::max({static_cast<std::int64_t>(inFilter->GetBlockSize()), GetProcSize(), kSmallestBlock});
    const boost::intrusive_ptr<Host> host(new Host(inFilter, blockSize, inFilter->GetInitialDelay(), GetAudioFormat()));
    host->PrepareInputs();
    return host;
}

void AudioFilterComponent::UpdateLatency() {
    const boost::intrusive_ptr<Host>& host = mHost.GetLatest();
    mFilterLatency = host ? host->latency : 0;
}

void AudioFilterComponent::ConnectFilter(const FilterPtr& inFilter) {
    mFilterConnections.emplace_back(inFilter->ConnectAutomatedParameterChange(
        [this](int inIndex, float inValue) { OnAutomatedParameterChange(inIndex, inValue); }));
    mFilterConnections.emplace_back(inFilter->ConnectParameterPropertiesChanged(
        [this] { UpdateParameterInfoFromComponent(GetAudioFilter(), false); }));
    mFilterConnections.emplace_back(inFilter->ConnectEditingStateChange(
        [this](int inIndex, bool inEditing) { OnEditingStateChanged(inIndex, inEditing); }));
    mFilterConnections.emplace_back(
        inFilter->ConnectTargetFormatChanged([this] { OnAudioFilterTargetFormatChanged(); }));
    mFilterConnections.emplace_back(inFilter->ConnectLatencyChanged([this] { SendLatencyChanged(); }));
}

void AudioFilterComponent::DisconnectFilter() {
    mFilterConnections.clear();
}

AudioFilterComponent::KeptSideChain::KeptSideChain(AudioFilterComponent& ioComponent)
    : mComponent(ioComponent), mBus(ioComponent.GetAudioFilter()->GetSideChainTargetBus()) {
    mComponent.mKeepsSideChain = true;
}

AudioFilterComponent::KeptSideChain::~KeptSideChain() {
    AudioFilter& filter = *mComponent.GetAudioFilter();
    if (filter.CanUseSideChaining()) filter.SetSideChainTargetBus(mBus);
    mComponent.mKeepsSideChain = false;
}

// A new list is filled before it is installed, so that its thousand values are not signalled one by one.
void AudioFilterComponent::UpdateParameterInfoFromComponent(const FilterPtr& inFilter, bool inForce) {
    if (!inFilter) return;
    boost::intrusive_ptr<AudioParameterList> list = GetAudioParameterList();
    const bool isNew = inForce || list->GetNumParams() != inFilter->GetParameterCount();
    if (isNew) {
        const bool isSameEffect = inFilter->GetID() == mEffectID;
        list = list->CloneWithCount(isSameEffect ? list->GetNumParams() : 0, inFilter->GetParameterCount());
        mEffectID = inFilter->GetID();
    }
    for (std::uint32_t i = 0; i < list->GetNumParams(); ++i) {
        AudioParameter& parameter = *list->GetAudioParameter(i);
        const auto info = inFilter->GetParameterInfo(i);
        parameter.SetExposed(info && info->IsExposed());
        if (!info) continue;
        parameter.SetNormalizer(new AudioFilterComponentParameterNormalizer(info));
        parameter.SetAutomatable(info->IsAutomatable());
        parameter.SetName(info->GetName());
        parameter.SetParameterValue(inFilter->GetParameter(i));
        if (!parameter.IsEditing()) parameter.ControlReleased();  // a preset sets a control, but does not hold it
    }
    list->UpdateExposedParameters();
    if (isNew) SetAudioParameterList(list);
}

void AudioFilterComponent::OnAudioFilterTargetFormatChanged() {
    if (mKeepsSideChain) return;
    const FilterPtr filter = GetAudioFilter();
    mSideChain.SetChannelCount(filter ? filter->GetSideChainTargetBusChannelCount() : 0);
}

void AudioFilterComponent::OnAutomatedParameterChange(int inIndex, float inValue) {
    if (inIndex >= 0) GetAudioParameterList()->SetParameterValue(static_cast<std::uint32_t>(inIndex), inValue);
}

void AudioFilterComponent::OnEditingStateChanged(int inIndex, bool inEditing) {
    AudioParameterList& parameters = *GetAudioParameterList();
    if (inIndex < 0) {
        if (!inEditing) parameters.AutomationControlReleased();
    } else if (const AudioParameter::Ptr parameter =
                   parameters.GetSharedAudioParameter(static_cast<std::uint32_t>(inIndex))) {
        if (!inEditing) parameter->ControlReleased();
        parameter->SetEditing(inEditing);
    }
}

bool AudioFilterComponent::GetKeyFrameParameter(unsigned inIndex, float& outValue) {
    const AudioParameter::Ptr parameter = GetAudioParameterList()->GetSharedAudioParameter(inIndex);
    if (!parameter || !parameter->EnvelopeHasSetKeyframes()) return false;
    const auto player = zedevirav::AudioDeviceRenderer::Instance().GetPlayer();
    if (!player) return false;
    outValue = parameter->GetKeyframeContainer()->GetValue(player->GetPosition());
    return true;
}

// ---- Settings and one run

vidavad::UTF16String AudioFilterComponent::GetCompID() const {
    return u"Velto.AudioFilter";
}

vidavad::UTF16String AudioFilterComponent::GetDisplayName() const {
    const FilterPtr filter = GetAudioFilter();
    return filter ? filter->GetDisplayName() : vidavad::UTF16String();
}

std::int64_t AudioFilterComponent::GetInitialDelay() const {
    return GetFreeze() ? 0 : mFilterLatency.load();
}

void AudioFilterComponent::SetProcSize(std::int64_t inSamples) {
    AudioComponent::SetProcSize(inSamples);
    if (const auto& host = mHost.GetLatest()) {
        host->filter->SetBlockSize(static_cast<std::int32_t>(inSamples));
        host->PrepareDryDelay(inSamples, host->latency);
    }
}

float AudioFilterComponent::GetParam(std::uint32_t inIndex) const {
    const FilterPtr filter = GetAudioFilter();
    return filter && inIndex < filter->GetParameterCount() ? filter->GetParameter(inIndex) : 0.0f;
}

void AudioFilterComponent::SetParam(std::uint32_t inIndex, float inValue) {
    const FilterPtr filter = GetAudioFilter();
    if (filter && inIndex < filter->GetParameterCount()) filter->SetParameter(inIndex, inValue);
    AudioComponent::SetParam(inIndex, inValue);
}

vidavad::UTF16String AudioFilterComponent::GetParameterString(std::uint32_t inIndex) const {
    const FilterPtr filter = GetAudioFilter();
    return filter && inIndex < filter->GetParameterCount() ? filter->GetParameterString(inIndex)
                                                           : vidavad::UTF16String();
}

void AudioFilterComponent::StartLoadingSettings() {
    if (const FilterPtr filter = GetAudioFilter()) filter->StartLoadingSettings();
}

void AudioFilterComponent::FinishLoadingSettings(bool inFlag) {
    if (const FilterPtr filter = GetAudioFilter()) filter->FinishLoadingSettings(inFlag);
}

void AudioFilterComponent::SetBypass(bool inBypass) {
    AudioComponent::SetBypass(inBypass);
    mSwitch.Change(GetInitialDelay());
}

void AudioFilterComponent::OnKeyframesChanged(std::uint32_t inIndex) {
    if (const FilterPtr filter = GetAudioFilter())
        filter->SetParameterIsAutomated(inIndex, GetAudioParameterList()->IsAutomated(inIndex));
}

void AudioFilterComponent::Start(std::int64_t inStart, std::int64_t inEnd, std::int64_t inLoopBackTo,
                                 bool inRenderAutomation, bool inOnlyWhenReading,
                                 boost::intrusive_ptr<RenderingContext> inContext) {
    const std::int32_t context = inContext ? inContext->GetID() : kRenderingContext_Offline;
    AudioComponent::Start(inStart, inEnd, inLoopBackTo, inRenderAutomation, inOnlyWhenReading, std::move(inContext));
    if (const boost::intrusive_ptr<Host> host = mHost.GetLatest()) {
        const auto player = zedevirav::AudioDeviceRenderer::Instance().GetPlayer();
        const bool hasSelection = player && player->GetSelectionEnd() > player->GetSelectionStart();
        const std::int64_t left = hasSelection ? player->GetSelectionStart() : inLoopBackTo;
        const std::int64_t right = hasSelection ? player->GetSelectionEnd() : inEnd;
        AudioFilter& filter = *host->filter;
        filter.SetSelectionLeft(static_cast<double>(left));
        filter.SetCurrentDuration(static_cast<double>(right - left));
        filter.SetCurrentOffset(inStart);
        filter.SetRenderingContext(context);
        if (!mFilterFitsFormat) FitFilterToFormat(filter);
        if (filter.IsSuspended()) filter.Resume();

        host->PrepareDryDelay(host->blockSize, filter.GetInitialDelay());
        host->PrepareInputs();
        mHost.Install(host);
    }
    mSwitch.Start();
    UpdateLatency();
}

void AudioFilterComponent::Stop() {
    if (const FilterPtr filter = GetAudioFilter()) SuspendFilter(*filter);
    AudioComponent::Stop();
}

// ---- Render side

bool AudioFilterComponent::SetOffset(std::int64_t inPosition, std::int64_t inSequencePosition) {
    const bool result = AudioComponent::SetOffset(inPosition, inSequencePosition);
    Host* host = mHost.Get();
    if (!host) return result;
    AudioFilter& filter = *host->filter;
    const auto push = [&filter](std::uint32_t inIndex, float inValue) {
        if (inIndex < filter.GetParameterCount() && !(filter.GetParameter(inIndex) == inValue))
            filter.SetParameter(inIndex, inValue);
    };
    if (const auto* indexes = GetReadAutomationIndexes())
        for (const std::uint32_t index : *indexes) push(index, Render_GetParameterValueAt(index, inPosition));
    if (const auto* indexes = GetWriteAutomationIndexes())
        for (const std::uint32_t index : *indexes)
            if (!Render_GetAudioParameterList()->GetAudioParameter(index)->IsEditing())
                push(index, Render_GetParameterRenderData(index).currentValue);
    return result;
}

bool AudioFilterComponent::CanDoInplace() const {
    const Host* host = mHost.Get();
    return !host || GetFreeze() ||
           (host->rests && host->latency == 0 && AudioComponent::GetBypass() && !ShouldProcessWhenBypassed());
}

void AudioFilterComponent::ProcessInplace(std::int64_t inPosition, AudioBuffer*, std::int64_t,
                                          std::int64_t inSequencePosition) {
    if (IsAutomationRendering()) SetOffset(inPosition, inSequencePosition);
}

void AudioFilterComponent::Process(std::int64_t inPosition, AudioBuffer* inBuffer, AudioBuffer* outBuffer,
                                   std::int64_t inCount, std::int64_t inSequencePosition) {
    if (IsAutomationRendering()) SetOffset(inPosition, inSequencePosition);
    outBuffer->SetDataSize(inBuffer->GetDataSize() == 0 ? 0 : inCount);
    if (inBuffer->GetDataSize() == 0) return;

    const std::size_t channelCount =
        std::min<std::size_t>(Render_GetChannelCountIn(*inBuffer), outBuffer->GetChannelCount());
    float** in = inBuffer->GetBufferPtr();
    float** out = outBuffer->GetBufferPtr();
    Host* host = mHost.Get();
    // While formats change, the buffers may have fewer channels than the effect takes.
    if (GetFreeze() || !host || channelCount < host->requiredChannels) {
        for (std::size_t c = 0; c < channelCount; ++c) kernels::Copy(static_cast<std::size_t>(inCount), in[c], out[c]);
        return;
    }
    const Block block = {*host,
                         *inBuffer,
                         in,
                         out,
                         host->GetMainChannelCount(),
                         AddSideChain(*host, in, inCount, inSequencePosition),
                         inPosition,
                         inCount};
    const bool isAlwaysProcessed = ShouldProcessWhenBypassed();
    const std::int64_t latency = GetInitialDelay();
    const bool isBypassed = AudioComponent::GetBypass();
    const bool isOutside = Render_IsOutsideRegion(inSequencePosition, inCount);
    block.WriteDry();
    DryWetSwitch::Verdict verdict = mSwitch.Judge(isBypassed, isOutside, latency, inCount);
    if (isAlwaysProcessed) verdict = {.isDry = isBypassed || isOutside, .needsEffect = true};

    const std::uint64_t silent = verdict.needsEffect || !Rest() ? block.RunFilter() : 0;
    if (!verdict.isDry) return block.Clear(silent);
    // Until an effect that was switched on again has caught up, its silent channels are silent already.
    const std::uint64_t cleared = isBypassed || isOutside ? 0 : silent;
    block.CopyDry(cleared);
    block.Clear(cleared);
}

bool AudioFilterComponent::Rest() {
    Host* host = mHost.Get();
    if (host && !host->rests) host->rests = host->filter->ForgetPast();
    return !host || host->rests;
}

float* const* AudioFilterComponent::AddSideChain(Host& ioHost, float** inChannels, std::int64_t inCount,
                                                 std::int64_t inSequencePosition) {
    if (ioHost.channels.empty()) return inChannels;
    const std::size_t mainCount = ioHost.GetMainChannelCount();
    const std::size_t sideChainCount = ioHost.channels.size() - mainCount;
    std::copy_n(inChannels, mainCount, ioHost.channels.begin());
    if (!mSideChain.Read(inSequencePosition, inCount, ioHost.channels.data() + mainCount, sideChainCount))
        std::fill(ioHost.channels.begin() + static_cast<std::ptrdiff_t>(mainCount), ioHost.channels.end(),
                  ioHost.silence.data());
    return ioHost.channels.data();
}

// ---- Normalizer

AudioFilterComponentParameterNormalizer::AudioFilterComponentParameterNormalizer(
    boost::intrusive_ptr<lumaudiofilterhost::AudioFilterParameterInfo> inInfo)
    : mInfo(std::move(inInfo)) {}

float AudioFilterComponentParameterNormalizer::GetNormalizedValue(float inValue) const {
    return inValue;
}
float AudioFilterComponentParameterNormalizer::GetOriginalValue(float inNormalized) const {
    return inNormalized;
}
float AudioFilterComponentParameterNormalizer::GetTooltipValue(float inNormalized) const {
    return mInfo->GetDisplayValue(inNormalized);
}
float AudioFilterComponentParameterNormalizer::GetNormalizedValueFromTooltipValue(float inTooltipValue) const {
    return mInfo->GetNormalizedValue(inTooltipValue);
}
bool AudioFilterComponentParameterNormalizer::SupportsStringForArbitraryValues() const {
    return mInfo->SupportsText();
}
vidavad::UTF16String AudioFilterComponentParameterNormalizer::GetTooltipString(float inNormalized) const {
    return mInfo->GetText(inNormalized) + u" " + GetUnitLabel();
}
vidavad::UTF16String AudioFilterComponentParameterNormalizer::GetUnitLabel() const {
    return mInfo->GetLabel();
}

}  // namespace vtb
