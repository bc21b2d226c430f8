#include "vtbackend/multitrack/AudioTrack.h"

#include "vtbackend/core/DirtyState.h"
#include "vtbackend/core/PreRenderState.h"
#include "vtbackend/core/ThreadUtils.h"
#include "vtbackend/layers/vidavad/Config.h"
#include "vtbackend/MixingEngine/components/AudioFaderComponent.h"
#include "vtbackend/MixingEngine/components/AudioInvertComponent.h"
#include "vtbackend/MixingEngine/components/AudioMuteComponent.h"
#include "vtbackend/MixingEngine/effects/AudioEQComponent.h"
#include "vtbackend/MixingEngine/effects/AudioFilterComponentRack.h"
#include "vtbackend/MixingEngine/meters/AudioLevelMeterComponent.h"
#include "vtbackend/MixingEngine/outputs/AudioSendComponent.h"
#include "vtbackend/MixingEngine/outputs/AudioStereoPannerComponent.h"

#include <string>

namespace vtb {
namespace {

using zodedezezuriz::AudioFormat;

constexpr std::int32_t kAudioTrackHeight = 134;
constexpr std::uint32_t kEQParameterSetAtFirst = 44;  // of the parametric EQ

bool IsOn(const AudioMuteComponent* inMute, std::uint32_t inParameter) {
    return inMute && inMute->GetParam(inParameter) >= 0.5f;
}

/// Latch and touch play what they do not overwrite, so pre-rendered audio stays the same between these and read.
bool ReadsAutomation(AutomationMode inMode) {
    return inMode != kAutomationMode_Off && inMode != kAutomationMode_Write;
}

}  // namespace

AudioTrack::AudioTrack(const AudioFormat& inFormat)
    : mPreRenderDirtyState(new DirtyState),
      mFaderDirtyState(new DirtyState),
      mFormat(inFormat),
      mInvert(new AudioInvertComponent(inFormat)),
      mFader(new AudioFaderComponent(inFormat)),
      mOutput(new AudioStereoPannerComponent(inFormat)),
      mMeter(new AudioLevelMeterComponent(inFormat)),
      mMute(new AudioMuteComponent(inFormat)),
      mEQ(new AudioEQComponent(inFormat)) {
    mInvert->SetBypass(true);
    mEQ->SetParam(kEQParameterSetAtFirst, 1.0f);
    mSends.reserve(kSendCount);
    for (std::uint32_t i = 0; i < kSendCount; ++i) mSends.push_back({new AudioSendComponent(inFormat, i)});
    SetRack(new AudioFilterComponentRack(inFormat));
    // Pre-rendered audio ends behind the effects: a fader that comes after them is not in it.
    mFaderDirtyConnection = mFaderDirtyState->ConnectChanged([this](bool) {
        if (!GetPreFader()) SetPreRenderDirty(true);
    });
    mFader->SetPreRenderDirtyState(mFaderDirtyState);
    SetAutomationMode(mAutomationMode, true);
    SetHeight(kAudioTrackHeight);
}

// Copies can end on the worker that rendered them.
AudioTrack::~AudioTrack() {
    ThreadUtils::ReleaseOnUIThread(mSends, mInvert, mFader, mOutput, mFormerOutputs, mMeter, mMute, mEQ, mRack);
}

// ---- Routes and formats

void AudioTrack::SetInputPortID(std::int32_t inID) {
    mInputPortID = inID;
    mInputAssigned(inID);
}

void AudioTrack::SetOutputPortID(std::int32_t inID) {
    mOutputPortID = inID;
    mOutputPortAssigned(inID);
}

void AudioTrack::SetOutputTrackID(const std::int32_t& inID) {
    mOutputTrackID = inID;
    mOutputAssigned(mOutputTrackID);
}

void AudioTrack::SetAudioFormat(const AudioFormat& inFormat) {
    mFormat = inFormat;
    if (mRack) mRack->SetSampleRate(inFormat.GetSampleRate());
}

const AudioFormat& AudioTrack::GetOutputFormat() const {
    return mOutput ? mOutput->GetOutputFormat() : mFormat;
}

// ---- Mute and solo

bool AudioTrack::IsMute() const {
    return IsOn(mMute.get(), AudioMuteComponent::kMute);
}

bool AudioTrack::IsMuting() const {
    return IsOn(mMute.get(), AudioMuteComponent::kMuting);
}

void AudioTrack::SetMute(bool inMute) {
    if (mMute) {
        mMute->SetParam(AudioMuteComponent::kMute, inMute ? 1.0f : 0.0f);
        UpdateContentMuteState(inMute || IsMuting());
    }
    mMuteStateChanged(inMute);
}

void AudioTrack::SetMuting(bool inMuting) {
    if (!mMute) return;
    mMute->SetParam(AudioMuteComponent::kMuting, inMuting ? 1.0f : 0.0f);
    for (const Send& send : mSends) send.component->SetMuting(inMuting);
    UpdateContentMuteState(inMuting || IsMute());
}

void AudioTrack::UpdateContentMuteState(bool) {}

void AudioTrack::SetSolo(bool inSolo) {
    mSolo = inSolo;
    mSoloStateChanged(inSolo, this);
}

void AudioTrack::SetSoloSafe(bool inSafe) {
    mSoloSafe = inSafe;
    mSoloSafeStateChanged(inSafe);
}

// ---- Controls

bool AudioTrack::GetPhaseInvert() const {
    return !mInvert->GetBypass();
}

void AudioTrack::SetPhaseInvert(bool inInvert) {
    if (inInvert == GetPhaseInvert()) return;
    mInvert->SetBypass(!inInvert);
    mPhaseInvertChanged(this);
    SetPreRenderDirty(true);
}

float AudioTrack::GetFaderGain() const {
    return mFader ? mFader->GetParam(AudioFaderComponent::kVolume) : 0.0f;
}

void AudioTrack::SetFaderGain(float inGain) {
    if (mFader) mFader->SetParam(AudioFaderComponent::kVolume, inGain);
}

bool AudioTrack::GetSumToMono() const {
    return mOutput && mOutput->GetSumToMono();
}

void AudioTrack::SetSumToMono(bool inSum) {
    if (mOutput) mOutput->SetSumToMono(inSum);
}

bool AudioTrack::GetPreFader() const {
    return mRack && mRack->GetPreFader();
}

void AudioTrack::SetAutomationMode(AutomationMode inMode, bool inQuiet) {
    const bool changesSound = ReadsAutomation(inMode) != ReadsAutomation(mAutomationMode);
    mAutomationMode = inMode;
    const std::initializer_list<AudioComponent*> components{mFader.get(), mOutput.get(), mMute.get(), mEQ.get()};
    for (AudioComponent* const component : components)
        if (component) component->SetAutomationModeOnAllParameters(inMode);
    if (mRack) mRack->SetAutomationMode(inMode);
    for (const Send& send : mSends) send.component->SetAutomationModeOnAllParameters(inMode);
    if (changesSound) mPreRenderDirtyState->Set(true);
    if (!inQuiet) ThreadUtils::CallFunctionOnUIThread([track = Ptr(this)] { track->SendAutomationModeChanged(); });
}

// ---- Sends

boost::intrusive_ptr<AudioSendComponent> AudioTrack::GetAudioSendComponent(std::int32_t inIndex) const {
    return IsSend(inIndex) ? mSends[static_cast<std::size_t>(inIndex)].component : nullptr;
}

std::int32_t AudioTrack::GetSendDestTrackID(std::int32_t inIndex) const {
    return IsSend(inIndex) ? mSends[static_cast<std::size_t>(inIndex)].destination : kNoTrack;
}

void AudioTrack::AssignAudioSend(std::int32_t inIndex, std::int32_t inDestination, const AudioFormat& inFormat,
                                 boost::intrusive_ptr<AudioComponent> inSideChain) {
    if (!IsSend(inIndex)) return;
    Send& send = mSends[static_cast<std::size_t>(inIndex)];
    CheckRemovePanEditParameters(send.component->GetOutputFormat().GetChannelCount(), inFormat.GetChannelCount(),
                                 static_cast<ComponentSlot>(kComponentSlot_FirstSendOutput + inIndex));
    send.destination = inDestination;
    const bool isInUse = inDestination != kNoTrack;
    const boost::intrusive_ptr<AudioComponent> oldSideChain = send.component->GetSideChainComponent();
    const boost::intrusive_ptr<AudioComponent> sideChain = isInUse ? inSideChain : nullptr;
    if (oldSideChain != sideChain) NameSideChain(oldSideChain.get(), {});
    send.component->SetSideChainComponent(sideChain);
    if (!isInUse) return send.component->RemoveOutputComponent();
    send.component->SetOutputFormat(inFormat);
    send.component->SetAutomationModeOnAllParameters(mAutomationMode);
    NameSideChain(inIndex);
}

void AudioTrack::NameSideChain(std::int32_t inSend) const {
    NameSideChain(GetAudioSendComponent(inSend)->GetSideChainComponent().get(),
                  vidavad::ZString("$$$/Multitrack/TrackSend/SideChainSourceName=@0 - Slot @1", GetName(),
                                   vidavad::utility::AsciiToUTF16(std::to_string(inSend + 1))));
}

void AudioTrack::NameSideChain(AudioComponent* inEffect, const vidavad::UTF16String& inName) {
    const auto* const component = dynamic_cast<AudioFilterComponent*>(inEffect);
    const auto filter = component ? component->GetAudioFilter() : nullptr;
    if (!filter) return;
    zodedezezuriz::AudioBusDescription bus = filter->GetSideChainTargetBus();
    bus.SetName(inName);
    filter->SetSideChainTargetBus(bus);
}

// ---- Components

boost::intrusive_ptr<AudioFaderComponent> AudioTrack::GetFaderComp() const {
    return mFader;
}
boost::intrusive_ptr<AudioMuteComponent> AudioTrack::GetMuteComp() const {
    return mMute;
}
boost::intrusive_ptr<AudioLevelMeterComponent> AudioTrack::GetMeterComp() const {
    return mMeter;
}
AudioTrack::OutputPtr AudioTrack::GetOutputComp() const {
    return mOutput;
}
boost::intrusive_ptr<AudioEQComponent> AudioTrack::GetEQComp() const {
    return mEQ;
}
boost::intrusive_ptr<AudioInvertComponent> AudioTrack::GetInvertComp() const {
    return mInvert;
}
boost::intrusive_ptr<AudioFilterComponentRack> AudioTrack::GetAudioFilterComponentRack() const {
    return mRack;
}

void AudioTrack::SetFaderComp(const boost::intrusive_ptr<AudioFaderComponent>& inFader) {
    mFader = inFader;
    mFader->SetPreRenderDirtyState(mFaderDirtyState);
    mFader->SetAutomationModeOnAllParameters(mAutomationMode);
}

void AudioTrack::SetMuteComp(const boost::intrusive_ptr<AudioMuteComponent>& inMute) {
    mMute = inMute;
    mMute->SetAutomationModeOnAllParameters(mAutomationMode);
}

void AudioTrack::SetMeterComp(const boost::intrusive_ptr<AudioLevelMeterComponent>& inMeter) {
    mMeter = inMeter;
}

void AudioTrack::SetOutputComp(const OutputPtr& inOutput) {
    const std::uint64_t oldChannelCount = mOutput ? mOutput->GetOutputFormat().GetChannelCount() : 0;
    if (mOutput) mFormerOutputs.Keep(mOutput);
    mOutput = inOutput;
    mOutput->SetAutomationModeOnAllParameters(mAutomationMode);
    mOutputComponentChanged(mOutput);
    CheckRemovePanEditParameters(oldChannelCount, inOutput->GetOutputFormat().GetChannelCount(), kComponentSlot_Pan);
}

void AudioTrack::UpdateFromOutputCompFormat(const AudioFormat& inFormat, std::uint32_t inOldChannelCount,
                                            std::uint32_t inNewChannelCount) {
    if (!mOutput) return;
    if (mIsOutputFormatKnown) CheckRemovePanEditParameters(inOldChannelCount, inNewChannelCount, kComponentSlot_Pan);
    mIsOutputFormatKnown = true;
    mOutputFormatChanged(inFormat);
}

/// What a panner offers for editing fits the next one only when that places the same channels between two or more.
void AudioTrack::CheckRemovePanEditParameters(std::uint64_t inOldChannelCount, std::uint64_t inNewChannelCount,
                                              ComponentSlot inSlot) {
    const bool isSamePanner =
        inNewChannelCount == inOldChannelCount && inNewChannelCount != 1 && mFormat.GetChannelCount() != 6;
    if (inOldChannelCount != 0 && !isSamePanner) mEditParameters.RemoveParameters(inSlot);
}

boost::intrusive_ptr<AudioComponent> AudioTrack::GetComponentForSlot(ComponentSlot inSlot) const {
    if (const std::int32_t send = inSlot - kComponentSlot_FirstSend; IsSend(send)) return GetAudioSendComponent(send);
    if (const std::int32_t send = inSlot - kComponentSlot_FirstSendOutput; IsSend(send))
        return GetAudioSendComponent(send)->GetOutputComponent();
    switch (inSlot) {
        case kComponentSlot_Volume:
            return mFader;
        case kComponentSlot_Pan:
            return mOutput;
        case kComponentSlot_Mute:
            return mMute;
        case kComponentSlot_LevelMeter:
            return mMeter;
        case kComponentSlot_EQ:
            return mEQ;
        default:
            return GetRackComponent(mRack.get(), inSlot);
    }
}

std::vector<ComponentSlot> AudioTrack::GetComponentSlots() const {
    std::vector<ComponentSlot> slots;
    for (std::int32_t i = 0; i < kSendCount; ++i)
        for (const ComponentSlot first : {kComponentSlot_FirstSend, kComponentSlot_FirstSendOutput})
            slots.push_back(static_cast<ComponentSlot>(first + i));
    slots.insert(slots.end(), {kComponentSlot_Volume, kComponentSlot_Pan, kComponentSlot_Mute,
                               kComponentSlot_LevelMeter, kComponentSlot_EQ});
    AppendRackSlots(mRack.get(), slots);
    return slots;
}

// ---- Pre-rendering

boost::intrusive_ptr<PreRenderState> AudioTrack::GetPreRenderState() const {
    return nullptr;
}

boost::intrusive_ptr<DirtyState> AudioTrack::GetPreRenderDirtyState() const {
    return mPreRenderDirtyState;
}

std::uint64_t AudioTrack::GetDirtyTimeStamp() {
    return mPreRenderDirtyState->GetDirtyTimeStamp();
}

void AudioTrack::SetPreRenderDirty(bool inDirty) {
    if (GetPreRenderState()) mPreRenderDirtyState->Set(inDirty);
    if (!inDirty && mRack) mRack->GetPreRenderDirtyState()->Set(false);
}

void AudioTrack::SetRack(const boost::intrusive_ptr<AudioFilterComponentRack>& inRack) {
    mRack = inRack;
    mEQ->SetPreRenderDirtyState(mRack->GetPreRenderDirtyState());
    mRackDirtyConnection = mRack->GetPreRenderDirtyState()->ConnectChanged([this](bool inDirty) {
        if (inDirty) SetPreRenderDirty(true);
    });
}

// ---- Copies

AudioTrack::Ptr AudioTrack::Clone() {
    const Ptr clone(new AudioTrack(mFormat));
    clone->Copy(this);
    return clone;
}

void AudioTrack::Copy(Ptr inSource) {
    SetOutputTrackID(inSource->mOutputTrackID);
    SetInputPortID(inSource->mInputPortID);
    SetOutputPortID(inSource->mOutputPortID);
    SetIndex(inSource->GetIndex());
    SetID(inSource->GetID());
    mNullInputPort = inSource->mNullInputPort;
    mNullOutputPort = inSource->mNullOutputPort;
    SetSolo(inSource->mSolo);
    SetOwnSolo(inSource->mOwnSolo);
    SetSoloSafe(inSource->mSoloSafe);
    SetMuting(inSource->IsMuting());
    SetMute(inSource->IsMute());
    SetAutomationVisibilityState(inSource->GetAutomationVisibilityState());
    SetAutomationMode(inSource->mAutomationMode);
    SetHeight(inSource->GetHeight());
    SetHue(inSource->GetHue());
    mEditParameters = inSource->mEditParameters;
    for (std::int32_t i = 0; i < kSendCount; ++i) CopySend(i, *inSource);
    if (inSource->mRack) SetRack(inSource->mRack->Clone(false));
    CopyComponents(*inSource);
}

void AudioTrack::CopySend(std::int32_t inIndex, const AudioTrack& inSource) {
    const auto source = inSource.GetAudioSendComponent(inIndex);
    const auto send = GetAudioSendComponent(inIndex);
    // As an ordinary send it would be heard there. The effect that it fed belongs to the source's document.
    const bool feedsSideChain = source->GetSideChainComponent() || send->GetSideChainComponent();
    const std::int32_t destination = feedsSideChain ? kNoTrack : inSource.GetSendDestTrackID(inIndex);
    AssignAudioSend(inIndex, destination,
                    destination == kNoTrack ? zodedezezuriz::AudioFormat() : source->GetOutputFormat(), nullptr);
    send->Copy(source);
    send->CopyOutputComponent(*source);
}

void AudioTrack::CopyComponents(const AudioTrack& inSource) {
    mInvert->Copy(inSource.mInvert);
    if (mMute && inSource.mMute) mMute->Copy(inSource.mMute);
    if (mFader && inSource.mFader) mFader->Copy(inSource.mFader);
    if (inSource.mOutput) mOutput = inSource.mOutput->Clone();
    mEQ->Copy(inSource.mEQ);
}

}  // namespace vtb
