#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"

#include "vtbackend/layers/lumaudiofilterhost/AudioFilterFactory.h"
#include "vtbackend/layers/lumaudiofilters/AudioFilters.h"
#include "vtbackend/MixingEngine/automation/AudioParameterList.h"
#include "vtbackend/MixingEngine/components/AudioFadeComponent.h"
#include "vtbackend/MixingEngine/components/AudioMuteComponent.h"
#include "vtbackend/MixingEngine/effects/AudioFilterComponent.h"
#include "vtbackend/MixingEngine/effects/AudioFilterComponentRack.h"

#include <algorithm>

namespace vtb {

using lumaudiofilterhost::AudioFilter;

namespace {

// The amplify effect has a gain for each channel, where 0 to 1 stand for -96 to 48 dB.
constexpr std::uint32_t kFirstGainParameter = 2;
constexpr double kLowestGain = -96.0, kHighestGain = 48.0, kGainRange = kHighestGain - kLowestGain;

/// One main bus each way.
void SetBuses(AudioFilter& ioEffect, const zodedezezuriz::AudioChannelLayout& inLayout) {
    const AudioFilter::BusList buses = {{inLayout, AudioFilter::kBusType_Main}};
    ioEffect.SetBusConfiguration(buses, buses);
}

/// With a copy of its effect, and its settings and keyframes. Null when the effect cannot be copied.
AudioFilterComponent::Ptr CopyFilterComponent(const AudioFilterComponent& inSource) {
    const boost::intrusive_ptr<AudioFilter> sourceEffect = inSource.GetAudioFilter();
    if (!sourceEffect) return nullptr;
    const boost::intrusive_ptr<AudioFilter> effect = AudioFilter::Clone(sourceEffect);
    if (!effect) return nullptr;

    const AudioFilterComponent::Ptr component = new AudioFilterComponent(inSource.GetAudioFormat());
    component->TakeParametersOf(inSource);
    component->SetVtComponent(effect);
    component->SetBypass(inSource.GetBypass());
    return component;
}

}  // namespace

void AudioSourceSequence::CreateComponents(const zodedezezuriz::AudioFormat& inFormat) {
    mFadeComponent = new AudioFadeComponent(inFormat);
    mSpectralMuteComponent = new AudioSpectralMuteComponent(inFormat);
    mPlayOnlySelectedFrequencies = false;
    ClearFadeParams();
    mAmplifyComponent.reset();
    mEffectsRack.reset();
}

void AudioSourceSequence::TakeFade(const FadeParameters& inFade) {
    CreateComponents(GetAudioFormat());
    SetFadeParams(inFade);
}

void AudioSourceSequence::TakeComponentsOf(const AudioSourceSequence& inSource) {
    TakeFade(inSource.GetFadeParams());
    mEffectsRack = inSource.mEffectsRack;
    mAudioComponent = inSource.mAudioComponent;
}

/// Keeps the components and what they are set to.
void AudioSourceSequence::SetComponentFormat(const zodedezezuriz::AudioFormat& inFormat) {
    EnsureAudioFilterComponentRackIsCreated();
    mEffectsRack->SetAudioFormat(inFormat);
    mFadeComponent->SetAudioFormat(inFormat);
    mSpectralMuteComponent->SetAudioFormat(inFormat);
}

/// A component that hosts an effect is copied, any other is shared.
void AudioSourceSequence::CopyMainComponent(const AudioSourceSequence& inSource) {
    if (!inSource.mAudioComponent) return;
    const auto* host = dynamic_cast<const AudioFilterComponent*>(inSource.mAudioComponent.get());
    if (!host)
        mAudioComponent = inSource.mAudioComponent;
    else if (const AudioFilterComponent::Ptr copy = CopyFilterComponent(*host))
        mAudioComponent = copy;
}

boost::intrusive_ptr<AudioFilter> AudioSourceSequence::CreateAmplifyEffect() const {
    const auto effect =
        lumaudiofilterhost::AudioFilterFactory::GetInstance().CreateAudioFilter(lumaudiofilters::kAmplifyID);
    if (effect) SetBuses(*effect, GetChannelLayout());
    return effect;
}

void AudioSourceSequence::EnsureAmplifyComponentIsCreated() {
    if (mAmplifyComponent) return;
    mAmplifyComponent = new AudioFilterComponent(GetAudioFormat());
    mAmplifyComponent->SetVtComponent(CreateAmplifyEffect());
}

void AudioSourceSequence::EnsureAudioFilterComponentRackIsCreated() {
    if (!mEffectsRack) mEffectsRack = new AudioFilterComponentRack(GetAudioFormat());
}

boost::intrusive_ptr<AudioComponent> AudioSourceSequence::GetAmplifyComponent() {
    EnsureAmplifyComponentIsCreated();
    return mAmplifyComponent;
}

boost::intrusive_ptr<AudioFilter> AudioSourceSequence::GetAmplifyRenderingComponent() {
    EnsureAmplifyComponentIsCreated();
    const boost::intrusive_ptr<AudioFilter> effect = CreateAmplifyEffect();
    const float gain = mAmplifyComponent->GetParam(kFirstGainParameter);
    for (std::uint32_t i = 0; i < GetChannelCount(); ++i) effect->SetParameter(kFirstGainParameter + i, gain);
    return effect;
}

double AudioSourceSequence::GetMasterGain() {
    EnsureAmplifyComponentIsCreated();
    return double{mAmplifyComponent->GetParam(kFirstGainParameter)} * kGainRange + kLowestGain;
}

void AudioSourceSequence::SetMasterGain(double inDecibels) {
    EnsureAmplifyComponentIsCreated();
    const double decibels = std::clamp(inDecibels, kLowestGain, kHighestGain);
    const auto gain = static_cast<float>((decibels - kLowestGain) / kGainRange);
    for (std::uint32_t i = 0; i < GetChannelCount(); ++i) mAmplifyComponent->SetParam(kFirstGainParameter + i, gain);
}

boost::intrusive_ptr<AudioFadeComponent> AudioSourceSequence::GetAudioFadeComponent() const {
    return mFadeComponent;
}

// A document without components has no fade, and takes none.

FadeParameters AudioSourceSequence::GetFadeParams() const {
    const ReadLock lock(mChannelMapLock);
    return mFade.GetParameters();
}

void AudioSourceSequence::SetFadeParams(const FadeParameters& inParams) {
    if (!mFadeComponent) return;
    {
        const EditLock lock(mChannelMapLock);
        mFade = DocumentFade(inParams, mDuration);
    }
    UpdateFadeComponent();
}

void AudioSourceSequence::ClearFadeParams() {
    if (!mFadeComponent) return;
    mFadeComponent->ClearFadeParams();
    SetFadeParams(mFadeComponent->GetFadeParams());
}

void AudioSourceSequence::UpdateFadeComponent() {
    FadeParameters fade;
    {
        const ReadLock lock(mChannelMapLock);
        fade = mFade.GetParameters();
    }
    if (mFadeComponent->GetFadeParams() != fade) mFadeComponent->SetFadeParams(fade);
}

boost::intrusive_ptr<AudioFilterComponentRack> AudioSourceSequence::GetAudioFilterComponentRack() {
    EnsureAudioFilterComponentRackIsCreated();
    return mEffectsRack;
}

boost::intrusive_ptr<AudioSpectralMuteComponent> AudioSourceSequence::GetSpectralMuteComponent() const {
    return mSpectralMuteComponent;
}

boost::intrusive_ptr<AudioComponent> AudioSourceSequence::GetAudioComponent() const {
    return mAudioComponent;
}

void AudioSourceSequence::SetAudioComponent(const boost::intrusive_ptr<AudioComponent>& inComponent) {
    const boost::intrusive_ptr<AudioComponent> component = inComponent, old = std::exchange(mAudioComponent, component);
    mAudioComponentChanged(component, old);
}

boost::intrusive_ptr<AudioFilter> AudioSourceSequence::GetVtPreviewComponent() const {
    return mPreviewComponent;
}

void AudioSourceSequence::SetVtPreviewComponent(const boost::intrusive_ptr<AudioFilter>& inEffect) {
    mPreviewComponent = inEffect;
}

boost::intrusive_ptr<AudioFilter> AudioSourceSequence::GetVtPreviewProcessComponent() const {
    return mPreviewProcessComponent;
}

void AudioSourceSequence::SetVtPreviewProcessComponent(const boost::intrusive_ptr<AudioFilter>& inEffect) {
    mPreviewProcessComponent = inEffect;
}

}  // namespace vtb
