#include "vtbackend/MixingEngine/effects/AudioFilterComponent.h"

#include "vtbackend/core/AudioBufferCache.h"
#include "vtbackend/core/ThreadUtils.h"
#include "vtbackend/core/WeakLink.h"
#include "vtbackend/layers/dsp/Audible.h"
#include "vtbackend/layers/vidavad/Failures.h"
#include "vtbackend/layers/vidavad/Step.h"
#include "vtbackend/layers/vuridevideraz/Utility.h"
#include "vtbackend/layers/zedevirav/Player.h"
#include "vtbackend/MixingEngine/automation/AudioParameterList.h"
#include "vtbackend/MixingEngine/components/RenderingContext.h"
#include "vtbackend/MixingEngine/components/Slices.h"
#include "vtbackend/MixingEngine/effects/SteadyLatency.h"
#include "vtbackend/MixingEngine/tracks/AudioTrackOutput.h"

#include <algorithm>
#include <limits>
#include <optional>
#include <utility>

namespace vtb {

using lumaudiofilterhost::AudioFilter;
using SilentChannels = AudioFilter::SilentChannels;
using lumaudiofilters::MultiChannelAudioFilterBase;
using vidavad::threads::Step;
namespace kernels = vuridevideraz::utility;

/// Made ahead, and sent off by the render side.
class AudioFilterComponent::TellSilencedMessage : public zedevirav::RealtimeMessage {
public:
    explicit TellSilencedMessage(FilterPtr inFilter) : mFilter(std::move(inFilter)) {}
    Result ExecuteOnControlThread() override {
        ThreadUtils::CallFunctionOnUIThread([filter = mFilter] { filter->SendOutputSilenced(); });
        return kFinished;
    }

private:
    const FilterPtr mFilter;
};

/// One effect with everything that the render side needs to run it.
struct AudioFilterComponent::Host : vidavad::utility::RefCountedObject {
    explicit Host(FilterPtr inFilter) : filter(std::move(inFilter)) {}

    ~Host() override { LeaveRun(); }

    /// The first component of a graph tells the effect what it must know; the others find it as it runs.
    void JoinRun(const void* inGraph, const zodedezezuriz::AudioFormat& inFormat, std::int64_t inLongestBlock) {
        LeaveRun();  // one that was never ended
        format = inFormat;
        const AudioFilter::Run run = filter->JoinRun(inGraph);
        isInRun = run != AudioFilter::Run::kIsElsewhere;
        isRefused = !isInRun || (run == AudioFilter::Run::kBegins && !filter->FitTo(format, inLongestBlock)) ||
                    filter->GetNumberOfInputChannels() != format.GetChannelCount() ||
                    filter->GetNumberOfOutputChannels() != format.GetChannelCount();
        if (isRefused) LeaveRun();
    }
    /// Also where the render side has let go of it, and nobody is there to hear what a plug-in throws.
    void LeaveRun() {
        try {
            if (std::exchange(isInRun, false)) filter->LeaveRun();
        } catch (...) {
            vidavad::debug::TraceFailure("An effect did not stop as it should");
        }
        context.reset();
        tellSilenced.reset();
    }

    /// An effect that has a side-chain bus when it resumes reads its channels from then on, whether or not one is fed.
    /// One whose latency automation may change gets the time for the longest now.
    void PrepareBuffers(std::int64_t inLongestDelay = 0) {
        blockSize = std::max<std::int64_t>(filter->GetBlockSize(), 1);
        latency = isRefused ? 0 : std::max(filter->GetCheckedDelay(), inLongestDelay);
        dryDelay.reset();
        steadyLatency.reset();
        if (latency > 0) dryDelay.emplace(blockSize, latency, format);
        if (inLongestDelay > 0 && latency > 0) steadyLatency.emplace(latency, blockSize, format.GetChannelCount());
        const std::size_t sideChain = filter->GetSideChainTargetBusChannelCount();
        channels.assign(sideChain == 0 ? 0 : format.GetChannelCount() + sideChain, nullptr);
        silence.assign(sideChain == 0 ? 0 : static_cast<std::size_t>(blockSize), 0.0f);
    }

    /// Asks the effect for something on the render side. False when it throws while the rest plays, which must go on;
    /// an operation fails.
    template <class Call>
    bool Try(const Call& inCall) const {
        try {
            inCall();
            return true;
        } catch (...) {
            if (!context || !context->IsPlaying()) throw;
            return false;
        }
    }

    const FilterPtr filter;
    zodedezezuriz::AudioFormat format;
    bool isRefused = false;  // by the effect, or by the graph that runs it
    bool isInRun = false;
    std::int64_t blockSize = 0, latency = 0;     // what the effect takes at once
    std::optional<AudioBufferCache> dryDelay;    // the input, to line up with the output of an effect that takes time
    std::optional<SteadyLatency> steadyLatency;  // of an operation, while automation may change the effect's
    std::vector<float*> channels;                // main and side-chain inputs together; empty without a side chain
    std::vector<float> silence;                  // for a side chain that is not fed
    boost::intrusive_ptr<RenderingContext> context;                 // of the run; null for one without
    boost::intrusive_ptr<zedevirav::RealtimeMessage> tellSilenced;  // null when it is on its way
    bool rests = false;  // render side: it has forgotten the past, and nothing has come since
};

/// A part of a block that is no longer than the effect takes.
struct AudioFilterComponent::Slice {
    Host& host;
    const AudioBuffer& inBuffer;
    float* const* in;
    float** out;
    std::size_t channelCount;
    float* const* filterIn;
    std::int64_t position;
    std::int64_t count;

    SilentChannels RunFilter() const {
        SilentChannels silent;
        host.rests = false;
        const bool isDone = host.Try([&] {
            host.filter->SetCurrentOffset(position);
            host.filter->ProcessWithMapping(filterIn, out, static_cast<std::int32_t>(count), silent);
        });
        if (!isDone) {
            silent.reset();
            for (std::size_t c = 0; c < channelCount; ++c) *out[c] = std::numeric_limits<float>::quiet_NaN();
        }
        silent |= FindDamaged(silent);
        for (std::size_t c = 0; c < channelCount; ++c)
            if (silent[c]) kernels::Zero(static_cast<std::size_t>(count), out[c]);
        if (host.steadyLatency) host.steadyLatency->Process(out, count, host.filter->GetCheckedDelay());
        return silent;
    }
    /// Nobody's ears, and no other track, depend on an effect: what is no sound ends here.
    SilentChannels FindDamaged(const SilentChannels& inSilent) const {
        SilentChannels damaged;
        for (std::size_t c = 0; c < channelCount; ++c)
            if (!inSilent[c] && !kernels::IsWithin(static_cast<std::size_t>(count), out[c], dsp::kLoudestSound))
                damaged.set(c);
        if (damaged.none()) return damaged;
        host.Try([&] { host.filter->ForgetPast(); });  // or one bad sample would ring in it for ever
        if (host.context) host.context->SetHasSilencedEffect(true);
        if (host.context && host.tellSilenced) host.context->GetMessageQueue()->Enqueue(std::move(host.tellSilenced));
        return damaged;
    }
    void WriteDry() const {
        if (host.dryDelay) host.dryDelay->WriteData(&inBuffer, count);
    }
    void CopyDry(const SilentChannels& inExcept) const {
        if (float* const* dry = host.dryDelay ? host.dryDelay->GetDelayedOutput(count) : in) Copy(dry, inExcept);
    }
    void Copy(float* const* inSource, const SilentChannels& inExcept) const {
        for (std::size_t c = 0; c < channelCount; ++c)
            if (!inExcept[c]) kernels::Copy(static_cast<std::size_t>(count), inSource[c], out[c]);
    }
};

AudioFilterComponent::AudioFilterComponent(const zodedezezuriz::AudioFormat& inFormat)
    : AudioComponent(inFormat), mTrackOutput(std::make_unique<AudioTrackOutput>()) {
    mTrackOutput->SetAudioFormat(inFormat);
    mTrackOutput->RebuildDelayLine();
    SetAudioParameterList(AudioParameterList::Create({{.value = 0.0f}}));
}

AudioFilterComponent::~AudioFilterComponent() {
    DisconnectFilter();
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
    if (!IsBusy()) return ReplaceHost(CreateHost(filter));
    if (!hasNewChannels) return;  // the present run goes on at its rate
    // An effect can't change its channels while the render side is in it: until that has let go, the audio passes.
    const auto startAgain = [component = Ptr(this)] {
        const boost::intrusive_ptr<Host> host = component->mHost.GetLatest();
        if (!component->IsBusy() || !host || !host->isRefused) return;
        component->ReplaceHost(component->CreateHost(host->filter));
        component->SendLatencyChanged();
    };
    ReplaceForRenderSide(mHost, CreateHost(filter), [startAgain](Host& ioOld) {
        ioOld.LeaveRun();
        ThreadUtils::CallFunctionOnUIThread(startAgain);
    });
    UpdateLatency();
}

void AudioFilterComponent::SetVtComponent(FilterPtr inFilter) {
    boost::intrusive_ptr<Host> host = inFilter ? CreateHost(inFilter) : nullptr;  // the old one stays if it refuses
    DisconnectFilter();
    if (inFilter) {
        UpdateParameterInfoFromComponent(inFilter, true);
        ConnectFilter(inFilter);
    }
    ReplaceHost(std::move(host));
    OnAudioFilterTargetFormatChanged();
}

boost::intrusive_ptr<AudioFilterComponent::Host> AudioFilterComponent::CreateHost(const FilterPtr& inFilter) const {
    const boost::intrusive_ptr<Host> host(new Host(inFilter));
    if (IsBusy())
        StartFilter(*host, GetCurrentPosition(), RunPhase::kUnderWay);
    else
        FitFilter(*host);
    return host;
}

// The render side lets go of the old one before it leaves the effect's run.
void AudioFilterComponent::ReplaceHost(boost::intrusive_ptr<Host> inHost) {
    ReplaceForRenderSide(mHost, std::move(inHost));
    UpdateLatency();
}

bool AudioFilterComponent::IsFilterRefused() const {
    return mHost.GetLatest() && mHost.GetLatest()->isRefused;
}

// At rest, so that latency and parameters are right.
void AudioFilterComponent::FitFilter(Host& ioHost) const {
    ioHost.JoinRun(this, GetAudioFormat(), GetProcSize());
    ioHost.LeaveRun();
    ioHost.PrepareBuffers();
}

// One that fails to join what plays is left out, and the host hears of it. At a start, and in an operation, the whole
// run fails.
void AudioFilterComponent::StartFilter(Host& ioHost, std::int64_t inPosition, RunPhase inPhase) const {
    const boost::intrusive_ptr<RenderingContext> context = GetRenderingContext();
    const void* const graph = context ? static_cast<const void*>(context.get()) : this;
    std::int64_t longestDelay = 0;
    try {
        ioHost.JoinRun(graph, GetAudioFormat(), GetProcSize());
        if (ioHost.isInRun && ioHost.filter->IsSuspended()) {
            const bool isOffline = context && context->GetID() == kRenderingContext_Offline;
            if (isOffline && inPhase == RunPhase::kBegins && IsAutomationRendering())
                longestDelay = FindLongestDelay(ioHost, inPosition);
            ResumeFilter(*ioHost.filter, inPosition, context.get());
        }
    } catch (...) {  // no licence, no memory
        ioHost.LeaveRun();
        if (!context || !context->IsPlaying()) throw;
        vidavad::debug::TraceFailure("An effect does not start, and is left out");
        ioHost.isRefused = true;
        context->GetMessageQueue()->Enqueue(new TellSilencedMessage(ioHost.filter));
    }
    if (ioHost.isInRun) {
        ioHost.context = context;
        ioHost.tellSilenced = new TellSilencedMessage(ioHost.filter);
    }
    ioHost.PrepareBuffers(longestDelay);
}

// What is automated has its extremes at keyframes.
std::int64_t AudioFilterComponent::FindLongestDelay(const Host& inHost, std::int64_t inStart) const {
    std::int64_t longest = 0;
    const auto lookAt = [&](std::int64_t inPosition) {
        PushParameters(inHost, inPosition);
        longest = std::max(longest, inHost.filter->GetCheckedDelay());
    };
    const auto* const indexes = GetReadAutomationIndexes();
    if (!indexes) return longest;
    for (const std::uint32_t index : *indexes)
        if (const auto& curve = Render_GetParameterRenderData(index).renderData->GetCurve())
            for (const auto& keyframe : curve->GetKeyframes()) lookAt(keyframe.position);
    lookAt(inStart);  // as the effect begins
    return longest;
}

void AudioFilterComponent::ResumeFilter(AudioFilter& ioFilter, std::int64_t inPosition,
                                        const RenderingContext* inContext) const {
    const auto player = zedevirav::AudioDeviceRenderer::Instance().GetPlayer();
    const bool hasSelection = player && player->GetSelectionEnd() > player->GetSelectionStart();
    const std::int64_t left = hasSelection ? player->GetSelectionStart() : GetLoopBackTo();
    const std::int64_t right = hasSelection ? player->GetSelectionEnd() : GetEndOffset();
    ioFilter.SetSelectionLeft(static_cast<double>(left));
    ioFilter.SetCurrentDuration(static_cast<double>(right - left));
    ioFilter.SetCurrentOffset(inPosition);
    ioFilter.SetRenderingContext(inContext ? inContext->GetID() : kRenderingContext_Offline);
    ioFilter.Resume();
}

void AudioFilterComponent::UpdateLatency() {
    const boost::intrusive_ptr<Host>& host = mHost.GetLatest();
    mFilterLatency = host ? host->latency : 0;
}

/// Effects have threads of their own, and tell of changes while they start. The component hears of them on the main
/// thread, behind the start, unless it has another effect by then.
template <class... Arguments>
auto AudioFilterComponent::MakeSlot(void (AudioFilterComponent::*inHandler)(Arguments...)) const {
    return [link = mFilterLink, inHandler](Arguments... inArguments) {
        ThreadUtils::CallFunctionOnUIThread([=] {
            Step::Behind([=] {
                if (const Ptr component = link->Get()) (component.get()->*inHandler)(inArguments...);
            });
        });
    };
}

void AudioFilterComponent::ConnectFilter(const FilterPtr& inFilter) {
    using Self = AudioFilterComponent;
    mFilterLink = std::make_shared<WeakLink<Self>>(*this);
    mFilterConnections.emplace_back(
        inFilter->ConnectAutomatedParameterChange(MakeSlot(&Self::OnAutomatedParameterChange)));
    mFilterConnections.emplace_back(
        inFilter->ConnectParameterPropertiesChanged(MakeSlot(&Self::OnParameterPropertiesChanged)));
    mFilterConnections.emplace_back(inFilter->ConnectEditingStateChange(MakeSlot(&Self::OnEditingStateChanged)));
    mFilterConnections.emplace_back(
        inFilter->ConnectTargetFormatChanged(MakeSlot(&Self::OnAudioFilterTargetFormatChanged)));
    mFilterConnections.emplace_back(inFilter->ConnectLatencyChanged(MakeSlot(&Self::OnAudioFilterLatencyChanged)));
    if (auto* builtIn = dynamic_cast<MultiChannelAudioFilterBase*>(inFilter.get()))
        builtIn->SetAudioParamInterface(this);
}

void AudioFilterComponent::DisconnectFilter() {
    if (auto* builtIn = dynamic_cast<MultiChannelAudioFilterBase*>(GetAudioFilter().get()))
        builtIn->ReleaseAudioParamInterface(this);
    mFilterConnections.clear();
    if (mFilterLink) mFilterLink->Cut();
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
    const std::uint32_t kept = inFilter->GetID() == mEffectID ? list->GetNumParams() : 0;
    const std::uint32_t count = std::max(inFilter->GetParameterCount(), inFilter->IsProxy() ? kept : 0);
    const bool isNew = inForce || list->GetNumParams() != count;
    if (isNew) list = list->CloneWithCount(kept, count);
    mEffectID = inFilter->GetID();
    for (std::uint32_t i = 0; i < list->GetNumParams(); ++i) {
        AudioParameter& parameter = *list->GetAudioParameter(i);
        const auto info = inFilter->GetParameterInfo(i);
        inFilter->SetParameterIsAutomated(i, list->IsAutomated(i));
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
    const std::uint32_t count = filter ? filter->GetSideChainTargetBusChannelCount() : 0;
    if (count == mSideChain.GetChannelCount()) return;
    mSideChain.SetChannelCount(count);
    mSideChainChanged();
}

boost::signals2::connection AudioFilterComponent::ConnectSideChainChanged(const SideChainSignal::slot_type& inSlot) {
    return mSideChainChanged.connect(inSlot);
}

// What plays is timed anew; an operation has given the effect the time that it takes at most.
void AudioFilterComponent::OnAudioFilterLatencyChanged() {
    const boost::intrusive_ptr<Host> host = mHost.GetLatest();
    const boost::intrusive_ptr<RenderingContext> context = GetRenderingContext();
    if (!host || host->isRefused || (context && context->GetID() == kRenderingContext_Offline)) return;
    if (!IsBusy()) {
        host->PrepareBuffers();
        UpdateLatency();
    } else if (host->latency != host->filter->GetCheckedDelay()) {
        ReplaceHost(CreateHost(host->filter));
    }
    SendLatencyChanged();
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

vidavad::UTF16String AudioFilterComponent::GetDisplayName() const {
    const FilterPtr filter = GetAudioFilter();
    return filter ? filter->GetDisplayName() : vidavad::UTF16String();
}

void AudioFilterComponent::SetProcSize(std::int64_t inSamples) {
    if (inSamples == GetProcSize()) return;
    AudioComponent::SetProcSize(inSamples);
    if (IsBusy() || !mHost.GetLatest()) return;
    FitFilter(*mHost.GetLatest());
    UpdateLatency();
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

void AudioFilterComponent::SetKeyframes(const KeyframeContainerMap& inKeyframes) {
    constexpr std::uint32_t kMostParameters = 1u << 16;  // the indexes may come out of a file
    const FilterPtr filter = GetAudioFilter();
    const boost::intrusive_ptr<AudioParameterList> list = GetAudioParameterList();
    const std::uint32_t known = list->GetNumParams();
    const std::uint32_t last = inKeyframes.empty() ? 0 : inKeyframes.rbegin()->first;
    if (filter && filter->IsProxy() && last >= known && last < kMostParameters) {
        const boost::intrusive_ptr<AudioParameterList> longer = list->CloneWithCount(known, last + 1);
        for (std::uint32_t i = known; i <= last; ++i) longer->SetAutomation(i, true);
        SetAudioParameterList(longer);
    }
    AudioComponent::SetKeyframes(inKeyframes);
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
    AudioComponent::Start(inStart, inEnd, inLoopBackTo, inRenderAutomation, inOnlyWhenReading, std::move(inContext));
    if (const boost::intrusive_ptr<Host> host = mHost.GetLatest()) {
        StartFilter(*host, inStart, RunPhase::kBegins);
        mHost.Install(host);
    }
    mSwitch.Start();
    UpdateLatency();
}

void AudioFilterComponent::Stop() {
    AudioComponent::Stop();
    if (const auto& host = mHost.GetLatest()) host->LeaveRun();
}

// ---- Render side

bool AudioFilterComponent::SetOffset(std::int64_t inPosition, std::int64_t inSequencePosition) {
    const bool result = AudioComponent::SetOffset(inPosition, inSequencePosition);
    if (const Host* host = mHost.Get()) PushParameters(*host, inPosition);
    return result;
}

void AudioFilterComponent::PushParameters(const Host& inHost, std::int64_t inPosition) const {
    const auto push = [&](std::uint32_t inIndex, float inValue) {
        AudioFilter& filter = *inHost.filter;
        inHost.Try([&] {
            if (inIndex < filter.GetParameterCount() && !(filter.GetParameter(inIndex) == inValue))
                filter.SetParameter(inIndex, inValue);
        });
    };
    if (const auto* indexes = GetReadAutomationIndexes())
        for (const std::uint32_t index : *indexes) push(index, Render_GetParameterValueAt(index, inPosition));
    if (const auto* indexes = GetWriteAutomationIndexes())
        for (const std::uint32_t index : *indexes) {
            const AudioParameter& parameter = *Render_GetAudioParameterList()->GetAudioParameter(index);
            if (!parameter.IsEditing()) push(index, parameter.Render_GetParameterValue());
        }
}

bool AudioFilterComponent::CanDoInplace() const {
    const Host* host = mHost.Get();
    return !host || GetFreeze() || host->isRefused ||
           (host->rests && host->latency == 0 && AudioComponent::GetBypass() && !ShouldProcessWhenBypassed());
}

void AudioFilterComponent::ProcessInplace(std::int64_t inPosition, AudioBuffer*, std::int64_t,
                                          std::int64_t inSequencePosition) {
    if (IsAutomationRendering()) SetOffset(inPosition, inSequencePosition);
}

void AudioFilterComponent::Process(std::int64_t inPosition, AudioBuffer* inBuffer, AudioBuffer* outBuffer,
                                   std::int64_t inCount, std::int64_t inSequencePosition) {
    if (IsAutomationRendering()) AudioComponent::SetOffset(inPosition, inSequencePosition);
    outBuffer->SetDataSize(inBuffer->GetDataSize() == 0 ? 0 : inCount);
    if (inBuffer->GetDataSize() == 0) return;

    const std::size_t channelCount =
        std::min<std::size_t>(Render_GetChannelCountIn(*inBuffer), outBuffer->GetChannelCount());
    Host* host = mHost.Get();
    // While formats change, the buffers may have fewer channels than the effect takes.
    if (GetFreeze() || !host || host->isRefused || channelCount < host->format.GetChannelCount()) {
        float* const* in = inBuffer->GetBufferPtr();
        float* const* out = outBuffer->GetBufferPtr();
        for (std::size_t c = 0; c < channelCount; ++c) kernels::Copy(static_cast<std::size_t>(inCount), in[c], out[c]);
        return;
    }
    // Automated controls move in the same steps everywhere, or a sweep would sound different in a mixdown.
    const std::int64_t sliceSize = std::min(GetBlockSizeForSlicing(inCount), host->blockSize);
    ForEachSlice(
        *inBuffer, *outBuffer, inCount, [=](std::int64_t) { return sliceSize; },
        [&](std::int64_t inDone, std::int64_t inSliceCount) {
            ProcessSlice(*host, inPosition + inDone, *inBuffer, *outBuffer, inSliceCount, inSequencePosition + inDone);
        });
}

void AudioFilterComponent::ProcessSlice(Host& ioHost, std::int64_t inPosition, AudioBuffer& inBuffer,
                                        AudioBuffer& outBuffer, std::int64_t inCount, std::int64_t inSequencePosition) {
    if (IsAutomationRendering()) PushParameters(ioHost, inPosition);
    float** const in = inBuffer.GetBufferPtr();
    const Slice slice = {ioHost,
                         inBuffer,
                         in,
                         outBuffer.GetBufferPtr(),
                         ioHost.format.GetChannelCount(),
                         AddSideChain(ioHost, in, inCount, inSequencePosition),
                         inPosition,
                         inCount};
    const bool isAlwaysProcessed = ShouldProcessWhenBypassed();
    const std::int64_t latency = GetInitialDelay();
    const bool isBypassed = AudioComponent::GetBypass();
    const bool isOutside = Render_IsOutsideRegion(inSequencePosition, inCount);
    slice.WriteDry();
    DryWetSwitch::Verdict verdict = mSwitch.Judge(isBypassed, isOutside, latency, inCount);
    if (isAlwaysProcessed) verdict = {.isDry = isBypassed || isOutside, .needsEffect = true};

    const SilentChannels silent = verdict.needsEffect || !Rest() ? slice.RunFilter() : SilentChannels();
    if (!verdict.isDry) return;
    // Until an effect that was switched on again has caught up, its silent channels are silent already.
    slice.CopyDry(isBypassed || isOutside ? SilentChannels() : silent);
}

bool AudioFilterComponent::Rest() {
    Host* host = mHost.Get();
    if (!host || host->isRefused) return true;  // the effect is somebody else's, or about to begin another run
    if (host->rests) return true;
    host->Try([&] { host->rests = host->filter->ForgetPast(); });
    if (host->rests && host->steadyLatency) host->steadyLatency->ForgetPast();
    return host->rests;
}

float* const* AudioFilterComponent::AddSideChain(Host& ioHost, float** inChannels, std::int64_t inCount,
                                                 std::int64_t inSequencePosition) {
    if (ioHost.channels.empty()) return inChannels;
    const std::size_t mainCount = ioHost.format.GetChannelCount();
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

float AudioFilterComponentParameterNormalizer::GetNormalizedValueFromTooltipValue(float inTooltipValue) const {
    return mInfo->GetNormalizedValue(inTooltipValue);
}
vidavad::UTF16String AudioFilterComponentParameterNormalizer::GetTooltipString(float inNormalized) const {
    return mInfo->GetText(inNormalized) + u" " + GetUnitLabel();
}

}  // namespace vtb
