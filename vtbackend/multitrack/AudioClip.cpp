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

AudioClip::AudioClip() : mLink(std::make_shared<WeakLink<AudioClip>>(*this)) {}

AudioClip::~AudioClip() {
    mLink->Cut();
    LeaveLinkedClips();
    if (mRack) mRack->SetOwner(nullptr);
    // A copy can end on the worker that rendered it.
    ThreadUtils::ReleaseOnUIThread(mPanComponent, mVolumeComponent, mMuteComponent, mFadeIn.component,
                                   mFadeOut.component, mStackFadeIns, mStackFadeOuts, mRack);
}

Clip::Ptr AudioClip::CloneClip(bool) {
    return new AudioClip;
}

// ---- Components

bool AudioClip::HasEffects() const {
    return mRack && !mRack->Empty();
}

boost::intrusive_ptr<AudioFaderComponent> AudioClip::GetVolumeComponent() const {
    if (!mVolumeComponent && mComponentFormat) {
        mVolumeComponent = new AudioFaderComponent(*mComponentFormat);
        mVolumeComponent->SetAutomationModeOnAllParameters(mAutomationMode);
        mVolumeComponent->SetPreRenderDirtyState(GetPreRenderDirtyState());
    }
    return mVolumeComponent;
}

boost::intrusive_ptr<AudioMuteComponent> AudioClip::GetMuteComponent(bool inCopy) const {
    if (!mMuteComponent && mComponentFormat) mMuteComponent = new AudioMuteComponent(*mComponentFormat);
    if (!inCopy || !mMuteComponent) return mMuteComponent;
    const boost::intrusive_ptr<AudioMuteComponent> copy(new AudioMuteComponent(mMuteComponent->GetAudioFormat()));
    copy->Copy(mMuteComponent);
    return copy;
}

boost::intrusive_ptr<AudioOutputComponent> AudioClip::GetPanComponent() const {
    if (!mPanComponent) {
        mPanComponent = new AudioStereoPannerComponent(zodedezezuriz::AudioFormat());
        if (mHasOutput) FitPanner();
    }
    return mPanComponent;
}

boost::intrusive_ptr<AudioOutputComponent> AudioClip::GetOutputComponent() const {
    return mHasOutput ? GetPanComponent() : nullptr;
}

boost::intrusive_ptr<AudioFilterComponentRack> AudioClip::GetAudioFilterComponentRack() const {
    if (!mRack && mComponentFormat) {
        const boost::intrusive_ptr<AudioFilterComponentRack> rack(new AudioFilterComponentRack(*mComponentFormat));
        rack->SetAutomationMode(mAutomationMode);
        const_cast<AudioClip*>(this)->SetRack(rack);  // the clip sounds as before
        mRackMade();
    }
    return mRack;
}

void AudioClip::SetRack(const boost::intrusive_ptr<AudioFilterComponentRack>& inRack) {
    if (mRack) mRack->SetOwner(nullptr);
    mRack = inRack;
    mRack->SetOwner(this);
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

// Asked of the effects here, for playback must not touch their list.
void AudioClip::UpdateInitialDelay() {
    mInitialDelay = mRack->GetInitialDelay();
}

void AudioClip::SetAutomationMode(AutomationMode inMode) {
    mAutomationMode = inMode;
    if (mVolumeComponent) mVolumeComponent->SetAutomationModeOnAllParameters(inMode);
    if (mPanComponent && mHasOutput) mPanComponent->SetAutomationModeOnAllParameters(inMode);
    if (mRack) mRack->SetAutomationMode(inMode);
}

boost::intrusive_ptr<AudioComponent> AudioClip::GetComponentForSlot(ComponentSlot inSlot) const {
    switch (inSlot) {
        case kComponentSlot_Volume:
            return GetVolumeComponent();
        case kComponentSlot_Pan:
            return GetOutputComponent();
        case kComponentSlot_Mute:
            return GetMuteComponent(false);
        default:
            return GetRackComponent(GetAudioFilterComponentRack().get(), inSlot);
    }
}

std::vector<ComponentSlot> AudioClip::GetComponentSlots() const {
    std::vector<ComponentSlot> slots{kComponentSlot_Volume};
    if (mHasOutput) slots.push_back(kComponentSlot_Pan);
    AppendRackSlots(GetAudioFilterComponentRack().get(), slots);
    return slots;
}

EditParameters& AudioClip::GetEditParameters() {
    if (!mEditParameters) mEditParameters = std::make_unique<EditParameters>();
    return *mEditParameters;
}

void AudioClip::CopyEditParametersFrom(const AudioClip& inSource) {
    if (inSource.mEditParameters) GetEditParameters() = *inSource.mEditParameters;
}

void AudioClip::CopyRackFrom(const AudioClip& inSource, bool inProxies) {
    if (inSource.mRack) SetRack(inSource.mRack->Clone(inProxies));
}

void AudioClip::CopyComponentsFrom(const AudioClip& inSource) {
    if (inSource.mVolumeComponent) GetVolumeComponent()->Copy(inSource.mVolumeComponent);
    if (inSource.mMuteComponent) GetMuteComponent(false)->Copy(inSource.mMuteComponent);
    if (inSource.mPanComponent) GetPanComponent()->Copy(inSource.mPanComponent);

    FadeParameters fadeIn = inSource.GetFadeInParams();
    if (inSource.GetHeadCrossfadeClip()) fadeIn.end = fadeIn.start;
    SetFadeInParams(fadeIn);
    FadeParameters fadeOut = inSource.GetFadeOutParams();
    if (inSource.GetTailCrossfadeClip()) fadeOut.start = fadeOut.end;
    SetFadeOutParams(fadeOut);
}

// ---- Mute

bool AudioClip::IsMuted(bool inHonourBusy) const {
    if (!mMuteComponent) return false;
    if (inHonourBusy && mIsMuteHeld) return mIsMutedByUser;
    return mMuteComponent->GetParam(AudioMuteComponent::kMute) >= 0.5f;
}

void AudioClip::SetMuted(bool inMuted) {
    if (!mComponentFormat || IsMuted(true) == inMuted) return;
    if (!mIsMuteHeld) return SetMuteParameter(inMuted, true);
    mIsMutedByUser = inMuted;
    Raise(*this, mMuteChanged, true);
}

void AudioClip::SetMuteParameter(bool inMuted, bool inByUser) {
    GetMuteComponent(false)->SetParam(AudioMuteComponent::kMute, inMuted ? 1.0f : 0.0f);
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
    if (mComponentFormat && isMuted != IsMuted(false)) SetMuteParameter(isMuted, false);
}

// ---- Stretch and loop

void AudioClip::SetStretchParameters(dsp::stretch::StretchParameters inParameters) {
    const dsp::stretch::StretchParameters old = GetStretchParameters();
    if (inParameters == old) return;
    mStretchRatio = inParameters.ratio;
    mStretchMode = inParameters.mode;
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
