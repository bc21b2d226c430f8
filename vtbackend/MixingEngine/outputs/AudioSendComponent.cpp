#include "vtbackend/MixingEngine/outputs/AudioSendComponent.h"

#include "vtbackend/core/AudioBuffer.h"
#include "vtbackend/core/SilenceUtils.h"
#include "vtbackend/layers/dsp/Samples.h"
#include "vtbackend/layers/vidavad/Config.h"
#include "vtbackend/layers/vidavad/Step.h"
#include "vtbackend/MixingEngine/automation/AudioParameterList.h"
#include "vtbackend/MixingEngine/components/AudioComponentFactory.h"
#include "vtbackend/MixingEngine/components/ControlMessage.h"
#include "vtbackend/MixingEngine/components/RenderingContext.h"
#include "vtbackend/MixingEngine/tracks/AudioRenderTrack.h"

#include <algorithm>
#include <optional>
#include <typeinfo>

namespace vtb {

using zedevirav::RealtimeMultiMessage;
using zodedezezuriz::AudioFormat;

struct AudioSendComponent::Stage : vidavad::utility::RefCountedObject {
    Stage(AudioOutputComponent::Ptr inComponent, std::size_t inGainChannelCount)
        : component(std::move(inComponent)), gainChannelCount(inGainChannelCount) {}

    const AudioOutputComponent::Ptr component;
    const std::size_t gainChannelCount;  // channels that the level is applied to
};

/// Exchanges the output stage of the render side and sets its destination, in one render cycle. The stage that it
/// replaces ends its run here, when the render side has let go of it.
class AudioSendComponent::SetDestinationTrackMessage : public RealtimeMultiMessage {
public:
    SetDestinationTrackMessage(Ptr inSend, AudioRenderTrack* inTrack) : mSend(std::move(inSend)), mTrack(inTrack) {}
    ~SetDestinationTrackMessage() override {
        const vidavad::threads::Step step;  // whoever hears of recorded automation may throw
        if (!mExchange) return;
        mExchange->Run();
        const auto& old = mExchange->GetOld();
        if (!old) return;
        if (old->component->IsBusy()) old->component->Stop();
        old->component->SetMessageQueue(nullptr);
    }

    Result ExecuteOnPost() override {
        const AudioOutputComponent::Ptr component = mSend->mOutputComponent;
        if (component != mSend->GetPostedOutputComponent())
            mExchange.emplace(mSend->mStage, mSend, mSend->CreateStage());
        if (component) {
            if (mTrack) AddMessage(component->CreateSetBusIDMessage(static_cast<std::int32_t>(mTrack->GetTrackID())));
            AddMessage(component->CreateSetDestTrackMessage(mTrack));
        }
        const Result result = RealtimeMultiMessage::ExecuteOnPost();
        return mExchange ? kGoOn : result;
    }
    bool IsPostedInPart() const override { return mExchange || RealtimeMultiMessage::IsPostedInPart(); }
    Result ExecuteOnRealtimeThread() override {
        if (mExchange) mExchange->Run();
        return RealtimeMultiMessage::ExecuteOnRealtimeThread();
    }

private:
    const Ptr mSend;
    AudioRenderTrack* const mTrack;
    std::optional<RenderSlot<Stage>::Exchange> mExchange;
};

AudioSendComponent::AudioSendComponent(const AudioFormat& inFormat, std::uint32_t inIndex)
    : AudioComponent(inFormat), mIndex(inIndex) {
    SetSerial(false);
    SetAudioParameterList(AudioParameterList::Create(
        {{.name = vidavad::ZString("$$$/VtBackEnd/MixingEngine/SendComponentParam/Power=Power On/Off"),
          .normalizer = new OnOffParameterNormalizer(false),
          .isAutomatable = true},
         {.name = vidavad::ZString("$$$/VtBackEnd/MixingEngine/SendComponentParam/Level=Level"),
          .normalizer = new AudioGainParameterNormalizerImp(-300.0f, 15.0f),
          .isAutomatable = true}}));
}

AudioSendComponent::~AudioSendComponent() = default;

void AudioSendComponent::Copy(Ptr inOther) {
    AudioComponent::Copy(inOther);
    mIndex = inOther->mIndex;
    SetPrePost(inOther->mPreFader);
    mMuting = inOther->mMuting.load();
}

void AudioSendComponent::CopyOutputComponent(const AudioSendComponent& inOther) {
    const AudioOutputComponent* const output = mOutputComponent.get();
    const AudioOutputComponent* const source = inOther.mOutputComponent.get();
    if (output && source && typeid(*output) == typeid(*source)) mOutputComponent->Copy(inOther.mOutputComponent);
}

// ---- Routing

void AudioSendComponent::SetPrePost(bool inPreFader) {
    mPreFader = inPreFader;
    if (mOutputComponent) mOutputComponent->HasTrackOutput()->SetOutputPrePost(inPreFader);
}

void AudioSendComponent::SetSideChainComponent(AudioComponent::Ptr inComponent) {
    mSideChainComponent = inComponent;
    if (mOutputComponent) mOutputComponent->SetSideChainComponent(std::move(inComponent));
}

void AudioSendComponent::SetOutputFormat(const AudioFormat& inFormat) {
    const bool fits =
        mOutputComponent && mOutputComponent->GetOutputFormat().GetChannelCount() == inFormat.GetChannelCount();
    mOutputFormat = inFormat;
    if (!fits) MakeOutputComponent();
    if (mOutputComponent) {
        mOutputComponent->SetSideChainComponent(mSideChainComponent);
        mOutputComponent->HasTrackOutput()->SetOutputPrePost(mPreFader);
        mOutputComponent->SetOutputFormat(inFormat);
        mOutputComponent->SetProcSize(GetProcSize());
        if (IsBusy() && !mOutputComponent->IsBusy()) StartLikeThis(*mOutputComponent);
    }
    InstallStageWhileIdle();
}

void AudioSendComponent::MakeOutputComponent() {
    RemoveOutputComponent();
    mOutputComponent =
        boost::dynamic_pointer_cast<AudioOutputComponent>(AudioComponentFactory::GetInstance().CreatePannerComp(
            GetAudioFormat().GetChannelCount(), mOutputFormat.GetChannelCount(), GetAudioFormat()));
    const AudioOutputComponent::Ptr former = mFormerOutputs.Find(*mOutputComponent);
    if (former && former->IsBusy())  // until the render side has let go of it
        mOutputComponent->Copy(former);
    else if (former)
        mOutputComponent = former;
    mOutputComponent->SetMessageQueue(GetMessageQueue());
    mOutputComponent->SetAutomationModeOnAllParameters(mAutomationMode);
}

void AudioSendComponent::RemoveOutputComponent() {
    if (!mOutputComponent) return;
    // What the render side still runs keeps its destination until the message that takes it away.
    if (!IsBusy()) mOutputComponent->SetDestTrack(nullptr);
    mFormerOutputs.Keep(mOutputComponent);
    mOutputComponent.reset();
    InstallStageWhileIdle();
}

boost::intrusive_ptr<AudioSendComponent::Stage> AudioSendComponent::CreateStage() const {
    if (!mOutputComponent) return nullptr;
    const std::size_t source = GetAudioFormat().GetChannelCount(), target = mOutputFormat.GetChannelCount();
    const bool summedBehindTheSend = target == 1 && (source == 2 || source == 6);
    return new Stage(mOutputComponent, summedBehindTheSend ? source : target);
}

void AudioSendComponent::InstallStageWhileIdle() {
    if (!IsBusy() && mOutputComponent != GetPostedOutputComponent()) mStage.Install(CreateStage());
}

AudioOutputComponent::Ptr AudioSendComponent::GetPostedOutputComponent() const {
    return mStage.GetLatest() ? mStage.GetLatest()->component : nullptr;
}

AudioTrackOutput* AudioSendComponent::HasTrackOutput() {
    const AudioOutputComponent::Ptr component = GetPostedOutputComponent();
    return component ? component->HasTrackOutput() : nullptr;
}

AudioSendComponent::MessagePtr AudioSendComponent::CreateSetOutputFormatMessage(const AudioFormat& inFormat) {
    return new ControlMessage([self = Ptr(this), inFormat] { self->SetOutputFormat(inFormat); });
}

AudioSendComponent::MessagePtr AudioSendComponent::CreateSetDestinationTrackMessage(AudioRenderTrack* inTrack) {
    const boost::intrusive_ptr<RealtimeMultiMessage> message(new RealtimeMultiMessage(2));
    if (!mSideChainComponent && inTrack) message->AddMessage(CreateSetOutputFormatMessage(inTrack->GetTrackFormat()));
    message->AddMessage(new SetDestinationTrackMessage(this, inTrack));
    return message;
}

// ---- One run. The output stage follows the send.

void AudioSendComponent::Start(std::int64_t inStart, std::int64_t inEnd, std::int64_t inLoopBackTo,
                               bool inRenderAutomation, bool inOnlyWhenReading,
                               boost::intrusive_ptr<RenderingContext> inContext) {
    InstallStageWhileIdle();
    SetCurrentPosition(inStart);
    if (mOutputComponent)
        mOutputComponent->Start(inStart, inEnd, inLoopBackTo, inRenderAutomation, inOnlyWhenReading, inContext);
    AudioComponent::Start(inStart, inEnd, inLoopBackTo, inRenderAutomation, inOnlyWhenReading, inContext);
    mLastLevel = mMuting ? 0.0f : GetParam(kLevel);
}

void AudioSendComponent::Stop() {
    if (mOutputComponent) mOutputComponent->Stop();
    AudioComponent::Stop();
}

void AudioSendComponent::SetProcSize(std::int64_t inSamples) {
    AudioComponent::SetProcSize(inSamples);
    if (mOutputComponent) mOutputComponent->SetProcSize(inSamples);
}

void AudioSendComponent::SetAutomationModeOnAllParameters(AutomationMode inMode) {
    AudioComponent::SetAutomationModeOnAllParameters(inMode);
    mAutomationMode = inMode;
    if (mOutputComponent) mOutputComponent->SetAutomationModeOnAllParameters(inMode);
}

void AudioSendComponent::SetMessageQueue(boost::intrusive_ptr<zedevirav::RealtimeMessageQueue> inQueue) {
    AudioComponent::SetMessageQueue(inQueue);
    if (mOutputComponent) mOutputComponent->SetMessageQueue(std::move(inQueue));
}

void AudioSendComponent::SetBypass(bool inBypass) {
    AudioComponent::SetBypass(inBypass);
    SetParam(kPower, inBypass ? 0.0f : 1.0f);
}

// ---- Render side

bool AudioSendComponent::SetOffset(std::int64_t inPosition, std::int64_t inSequencePosition) {
    const bool result = AudioComponent::SetOffset(inPosition, inSequencePosition);
    if (const Stage* stage = mStage.Get()) stage->component->SetOffset(inPosition, inSequencePosition);
    return result;
}

// The panner may be automated though the send is not.
std::int64_t AudioSendComponent::GetBlockSizeForSlicing(std::int64_t inCount) const {
    const std::int64_t size = AudioComponent::GetBlockSizeForSlicing(inCount);
    const Stage* stage = mStage.Get();
    return stage ? std::min(size, stage->component->GetBlockSizeForSlicing(inCount)) : size;
}

void AudioSendComponent::Process(std::int64_t inPosition, AudioBuffer* inBuffer, AudioBuffer* outBuffer,
                                 std::int64_t inCount, std::int64_t inSequencePosition) {
    SetCurrentPosition(inPosition);
    if (IsAutomationRendering()) SetOffset(inPosition, inSequencePosition);
    const Stage* stage = mStage.Get();
    if (!stage) return outBuffer->SetDataSize(0);  // nothing of what was left in the buffer goes out
    const AudioParameterList& parameters = *Render_GetAudioParameterList();
    if (!(parameters.GetParameterValue(kPower) > 0.5f))
        return SilenceUtils::FillBuffersWithNoise(outBuffer->GetBufferPtr(), outBuffer->GetChannelCount(), inCount, 0,
                                                  false);

    stage->component->Process(inPosition, inBuffer, outBuffer, inCount, inSequencePosition);
    const float level = mMuting ? 0.0f : parameters.GetParameterValue(kLevel);
    const auto channels = std::min<std::size_t>(stage->gainChannelCount, outBuffer->GetChannelCount());
    dsp::ApplyGainWithRamping(outBuffer->GetBufferPtr(), static_cast<std::int32_t>(channels), inCount, mLastLevel,
                              level);
    mLastLevel = level;
}

}  // namespace vtb
