#include "vtbackend/multitrack/AudioClip.h"

#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.h"
#include "vtbackend/core/SilenceUtils.h"
#include "vtbackend/MixingEngine/components/AudioFadeComponent.h"
#include "vtbackend/MixingEngine/components/AudioFaderComponent.h"
#include "vtbackend/MixingEngine/components/AudioMuteComponent.h"
#include "vtbackend/MixingEngine/effects/AudioFilterComponentRack.h"
#include "vtbackend/MixingEngine/outputs/AudioStereoPannerComponent.h"
#include "vtbackend/multitrack/EditParameters.h"

namespace vtb {

AudioClip::AudioClip()
    : mLink(std::make_shared<WeakLink<AudioClip>>(*this)),
      mPanComponent(new AudioStereoPannerComponent(zodedezezuriz::AudioFormat())) {}

AudioClip::~AudioClip() {
    mLink->Cut();
    LeaveLinkedClips();
    if (mRack) mRack->SetOwner(nullptr);
    // A copy can end on the worker that rendered it.
    ThreadUtils::ReleaseOnUIThread(mOutputComponent, mPanComponent, mVolumeComponent, mMuteComponent, mFadeInComponent,
                                   mFadeOutComponent, mStackFadeIns, mStackFadeOuts, mRack);
}

Clip::Ptr AudioClip::CloneClip(bool) {
    return new AudioClip;
}

// ---- Components

bool AudioClip::HasEffects() const {
    return mRack && !mRack->Empty();
}

boost::intrusive_ptr<AudioFaderComponent> AudioClip::GetVolumeComponent() const {
    return mVolumeComponent;
}

boost::intrusive_ptr<AudioMuteComponent> AudioClip::GetMuteComponent(bool inCopy) const {
    if (!inCopy || !mMuteComponent) return mMuteComponent;
    const boost::intrusive_ptr<AudioMuteComponent> copy(new AudioMuteComponent(mMuteComponent->GetAudioFormat()));
    copy->Copy(mMuteComponent);
    return copy;
}

boost::intrusive_ptr<AudioOutputComponent> AudioClip::GetPanComponent() const {
    return mPanComponent;
}

boost::intrusive_ptr<AudioOutputComponent> AudioClip::GetOutputComponent() const {
    return mOutputComponent;
}

boost::intrusive_ptr<AudioFilterComponentRack> AudioClip::GetAudioFilterComponentRack() const {
    return mRack;
}

void AudioClip::SetAudioFilterComponentRack(const boost::intrusive_ptr<AudioFilterComponentRack>& inRack) {
    if (mRack) mRack->SetOwner(nullptr);
    mRack = inRack;
    mRack->SetOwner(this);
    mRackLatencyConnection.disconnect();
    UpdateInitialDelay();
}

void AudioClip::OnRackComponentsChanged() {
    UpdateInitialDelay();
    SendClipChangedSignal(false);
}

void AudioClip::OnDirtyChanged(bool inDirty) {
    if (!inDirty) return;
    UpdateInitialDelay();
    SetPreRenderDirty(true);
}

// Asked of the effects here, for playback must not touch their list. An empty rack has no latency to listen for.
void AudioClip::UpdateInitialDelay() {
    mInitialDelay = mRack->GetInitialDelay();
    if (mRack->Empty() || mRackLatencyConnection.connected()) return;
    mRackLatencyConnection = mRack->GetAudioComponentGroup()->ConnectLatencyChanged([this] { UpdateInitialDelay(); });
}

std::int64_t AudioClip::GetInitialDelay() const {
    return mInitialDelay;
}

void AudioClip::SetAutomationMode(AutomationMode inMode) {
    mAutomationMode = inMode;
    if (mVolumeComponent) mVolumeComponent->SetAutomationModeOnAllParameters(inMode);
    if (mOutputComponent) mOutputComponent->SetAutomationModeOnAllParameters(inMode);
    if (mRack) mRack->SetAutomationMode(inMode);
}

boost::intrusive_ptr<AudioComponent> AudioClip::GetComponentForSlot(ComponentSlot inSlot) const {
    switch (inSlot) {
        case kComponentSlot_Volume:
            return mVolumeComponent;
        case kComponentSlot_Pan:
            return mOutputComponent;
        case kComponentSlot_Mute:
            return mMuteComponent;
        default:
            return GetRackComponent(mRack.get(), inSlot);
    }
}

std::vector<ComponentSlot> AudioClip::GetComponentSlots() const {
    std::vector<ComponentSlot> slots{kComponentSlot_Volume};
    if (mOutputComponent) slots.push_back(kComponentSlot_Pan);
    AppendRackSlots(mRack.get(), slots);
    return slots;
}

EditParameters& AudioClip::GetEditParameters() {
    if (!mEditParameters) mEditParameters = std::make_unique<EditParameters>();
    return *mEditParameters;
}

void AudioClip::CopyEditParametersFrom(const AudioClip& inSource) {
    if (inSource.mEditParameters) GetEditParameters() = *inSource.mEditParameters;
}

// ---- Mute

bool AudioClip::IsMuted(bool inHonourBusy) const {
    if (!mMuteComponent) return false;
    if (inHonourBusy && mIsMuteHeld) return mIsMutedByUser;
    return mMuteComponent->GetParam(AudioMuteComponent::kMute) >= 0.5f;
}

void AudioClip::SetMuted(bool inMuted) {
    if (!mMuteComponent || IsMuted(true) == inMuted) return;
    if (!mIsMuteHeld) return SetMuteParameter(inMuted, true);
    mIsMutedByUser = inMuted;
    Raise(*this, mMuteChanged, true);
}

void AudioClip::SetMuteParameter(bool inMuted, bool inByUser) {
    mMuteComponent->SetParam(AudioMuteComponent::kMute, inMuted ? 1.0f : 0.0f);
    SetPreRenderDirty(true);
    Raise(*this, mMuteChanged, inByUser);
}

// The user's switch is kept aside for as long as slots can ask for it.
void AudioClip::SetBusy(bool inBusy) {
    if (inBusy == IsBusy()) return;
    if (inBusy) {
        mIsMutedByUser = IsMuted(false);
        mIsMuteHeld = true;
    }
    Clip::SetBusy(inBusy);
    if (!inBusy) mIsMuteHeld = false;
    const bool isMuted = inBusy || mIsMutedByUser;
    if (mMuteComponent && isMuted != IsMuted(false)) SetMuteParameter(isMuted, false);
}

// ---- Stretch and loop

void AudioClip::SetStretchParameters(dsp::stretch::StretchParameters inParameters) {
    const dsp::stretch::StretchParameters& old = mStretchParameters.Get();
    if (inParameters == old) return;
    mStretchParameters.Set(inParameters);
    if (inParameters.IsAudioAffected() || old.IsAudioAffected()) SetPreRenderDirty(true);
    SendClipChangedSignal(false);
}

void AudioClip::SetInteractiveStretchRatio(double inRatio) {
    if (inRatio == mInteractiveStretchRatio) return;
    mInteractiveStretchRatio = inRatio;
    SendClipChangedSignal(false);
}

void AudioClip::SetScaledAudioDataStretchRatio(double inRatio) {
    if (inRatio == mScaledAudioDataStretchRatio) return;
    mScaledAudioDataStretchRatio = inRatio;
    SendClipChangedSignal(false);
}

void AudioClip::SetLooped(bool inLooped) {
    if (inLooped == mLooped) return;
    mLooped = inLooped;
    SetPreRenderDirty(true);
    SendClipChangedSignal(false);
}

// ---- Reading and recording

bool AudioClip::ReadAudioData(std::int64_t inPosition, std::int64_t inCount, float* const* outBuffers,
                              std::size_t inBufferCount) {
    return ReadContent(inPosition, inCount, outBuffers, inBufferCount);
}

bool AudioClip::ReadContent(std::int64_t, std::int64_t inCount, float* const* outBuffers, std::size_t inBufferCount) {
    SilenceUtils::FillBuffersWithNoise(outBuffers, inBufferCount, inCount, 0, false);
    return true;
}

bool AudioClip::ReadAudioData(std::int64_t inPosition, std::int64_t inCount, float* const* outBuffers) {
    return ReadAudioData(inPosition, inCount, outBuffers, GetAudioFormat().GetChannelCount());
}

boost::intrusive_ptr<afs::VirtualAudioFile> AudioClip::GetRecordedVirtualAudioFile() const {
    return mRecordedFile;
}

void AudioClip::SetRecordedVirtualAudioFile(const boost::intrusive_ptr<afs::VirtualAudioFile>& inFile) {
    mRecordedFile = inFile;
    if (!mRecordedVirtualAudioFileChanged.empty()) mRecordedVirtualAudioFileChanged(this);
}

void AudioClip::SendRecordingDataAddedSignal(std::int64_t inPosition, std::int64_t inCount) {
    if (!mRecordingDataAdded.empty()) mRecordingDataAdded(this, inPosition, inCount);
}

}  // namespace vtb
