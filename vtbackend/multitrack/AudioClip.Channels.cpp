// The clip's formats, and the channels that it takes from its source.
#include "vtbackend/multitrack/AudioClip.h"
#include "vtbackend/MixingEngine/components/AudioFadeComponent.h"
#include "vtbackend/MixingEngine/components/AudioFaderComponent.h"
#include "vtbackend/MixingEngine/components/AudioMuteComponent.h"
#include "vtbackend/MixingEngine/effects/AudioFilterComponentRack.h"
#include "vtbackend/MixingEngine/outputs/AudioOutputComponent.h"
#include "vtbackend/multitrack/EditParameters.h"

#include <algorithm>

namespace vtb {
namespace {

using zodedezezuriz::AudioFormat;

bool NeedSameBuffers(const AudioFormat& inLeft, const AudioFormat& inRight) {
    return inLeft.GetSampleRate() == inRight.GetSampleRate() && inLeft.GetSampleType() == inRight.GetSampleType() &&
           inLeft.GetChannelCount() == inRight.GetChannelCount();
}

/// A renderer may still run the old component with the old buffers, so a replacement takes over its settings.
template <class Component>
void FitComponent(boost::intrusive_ptr<Component>& ioComponent, const AudioFormat& inFormat, bool inReplace) {
    if (!ioComponent) return;
    if (!inReplace) return ioComponent->SetAudioFormat(inFormat);
    const boost::intrusive_ptr<Component> component(new Component(inFormat));
    component->Copy(ioComponent);
    component->SetGuid(ioComponent->GetGuid());  // stored automation names it
    component->SetAudioFormat(inFormat);
    ioComponent = component;
}

void FitFade(AudioClip::FadePtr& ioFade, const AudioFormat& inFormat, bool inReplace) {
    if (!ioFade) return;
    const FadeParameters parameters = ioFade->GetFadeParams();
    FitComponent(ioFade, inFormat, inReplace);
    if (inReplace) ioFade->SetFadeParams(parameters);
}

}  // namespace

void AudioClip::UpdateForAudioFormat(const AudioFormat& inFormat) {
    const bool replace = !NeedSameBuffers(GetAudioFormat(), inFormat);
    if (!mComponentFormat) {
        mFadeIn.parameters = {.fadeIn = true};
        mFadeOut.parameters = {.start = GetDuration(), .end = GetDuration()};
    }
    mComponentFormat = inFormat;
    FitComponent(mVolumeComponent, inFormat, replace);
    if (mVolumeComponent) mVolumeComponent->SetPreRenderDirtyState(GetPreRenderDirtyState());
    FitComponent(mMuteComponent, inFormat, replace);
    FitFade(mFadeIn.component, inFormat, replace);
    FitFade(mFadeOut.component, inFormat, replace);
    for (StackFades* const fades : {&mStackFadeIns, &mStackFadeOuts})
        for (auto& [neighbour, fade] : *fades) FitFade(fade.component, inFormat, replace);
    if (mRack) mRack->SetAudioFormat(inFormat);
    SetAutomationMode(kAutomationMode_Read);
}

void AudioClip::SetAudioFormat(const AudioFormat& inFormat) {
    mSourceFormat.Set(inFormat);
    mFormat.Set(inFormat);
    if (ApplyChannelChoice() == MapResult::kNone) UpdateForAudioFormat(inFormat);
}

void AudioClip::SetOutputAudioFormat(const AudioFormat& inFormat) {
    if (mHasOutput && inFormat == mOutputFormat) return;
    mOutputFormat = inFormat;
    const std::uint64_t channels = GetAudioFormat().GetChannelCount();
    mHasOutput = mOutputFormat.GetChannelCount() == 2 && (channels == 1 || channels == 2);
    if (mHasOutput && mPanComponent) {  // a renderer may still run the old one
        const vidavad::utility::Guid id = mPanComponent->GetGuid();
        mPanComponent = mPanComponent->Clone();
        mPanComponent->SetGuid(id);
        FitPanner();
    }
    if (!mHasOutput && mEditParameters) mEditParameters->RemoveParameters(kComponentSlot_Pan);
    if (!mOutputFormatChanged.empty()) mOutputFormatChanged(this, mOutputFormat);
}

void AudioClip::FitPanner() const {
    mPanComponent->SetOutputFormat(mOutputFormat);
    mPanComponent->SetAudioFormat(GetAudioFormat());
    mPanComponent->SetAutomationModeOnAllParameters(mAutomationMode);
}

void AudioClip::ResetOutput() {
    mHasOutput = false;
    SetOutputAudioFormat(mOutputFormat);
}

// ---- Channels

std::size_t AudioClip::GetChannelCount() const {
    return GetChannelMap().empty() ? GetAudioFormat().GetChannelCount() : GetChannelMap().size();
}

std::size_t AudioClip::GetSourceChannel(std::size_t inChannel) const {
    const auto found = GetChannelMap().find(inChannel);
    return found != GetChannelMap().end() && HasSourceChannel(found->second) ? static_cast<std::size_t>(found->second)
                                                                             : inChannel;
}

void AudioClip::GetSourceChannels(ChannelList& outChannels) const {
    outChannels.clear();
    for (std::size_t channel = 0; channel < GetChannelCount(); ++channel) {
        const auto found = GetChannelMap().find(channel);
        outChannels.push_back(found == GetChannelMap().end() ? channel : static_cast<std::size_t>(found->second));
    }
}

bool AudioClip::HasSourceChannel(int inChannel) const {
    return inChannel >= 0 && static_cast<std::uint64_t>(inChannel) < GetSourceAudioFormat().GetChannelCount();
}

bool AudioClip::DoesSourceHave(const ChannelMap& inMap) const {
    return std::all_of(inMap.begin(), inMap.end(),
                       [this](const auto& inEntry) { return HasSourceChannel(inEntry.second); });
}

void AudioClip::SetChannelMap(const ChannelMap& inMap) {
    mChannelChoice.map = inMap;
    if (UpdateChannels() == MapResult::kNone) mChannelChoice = {};
}

void AudioClip::CopyChannelsFrom(const AudioClip& inSource) {
    mChannelChoice = inSource.mChannelChoice;
    UpdateChannels();
}

AudioClip::MapResult AudioClip::UpdateChannels() {
    const MapResult result = ApplyChannelChoice();
    if (result == MapResult::kKeptForLater) return result;
    if (result == MapResult::kNone) {
        const AudioFormat& source = GetSourceAudioFormat();
        if (GetAudioFormat() == source && (!mComponentFormat || *mComponentFormat == source)) return result;
        UpdateForAudioFormat(source);
        mFormat.Set(source);
    }
    const bool isOnTrack = mOutputFormat.GetChannelCount() != 0;
    if (isOnTrack) {
        ResetOutput();
        SendFormatChangedSignal();
    }
    return result;
}

AudioClip::MapResult AudioClip::ApplyChannelChoice() {
    const ChannelMap& map = mChannelChoice.map;
    AudioFormat format = GetSourceAudioFormat();
    const bool canFit = !map.empty() && map.rbegin()->first == map.size() - 1 && map.size() <= format.GetChannelCount();
    const bool fits = canFit && DoesSourceHave(map);
    const bool isKept = canFit && !fits && IsOffline();
    mChannelMap.Set(fits || isKept ? map : ChannelMap());
    if (!fits) return isKept ? MapResult::kKeptForLater : MapResult::kNone;
    zodedezezuriz::AudioChannelLayout layout;
    for (const auto& [channel, sourceChannel] : map)
        layout.push_back(format.GetChannelDescription(static_cast<std::uint64_t>(sourceChannel)));
    format.SetChannelLayout(layout);
    UpdateForAudioFormat(format);
    mFormat.Set(HasPartialSourceChannels() ? format : GetSourceAudioFormat());
    Raise(*this, mChannelMapChanged);
    return MapResult::kApplied;
}

void AudioClip::SetPartialSourceChannels(const ChannelList& inChannels) {
    ChannelMap map;
    bool isWholeSource = inChannels.size() == GetSourceAudioFormat().GetChannelCount();
    for (std::size_t channel = 0; channel < inChannels.size(); ++channel) {
        map.emplace(channel, static_cast<int>(inChannels[channel]));
        isWholeSource = isWholeSource && inChannels[channel] == channel;
    }
    mChannelChoice.isPartial = !isWholeSource;
    SetChannelMap(map);
}

AudioClip::ChannelList AudioClip::GetPartialSourceChannels() const {
    ChannelList channels;
    if (HasPartialSourceChannels())
        for (const auto& [channel, sourceChannel] : mChannelChoice.map)
            channels.push_back(static_cast<std::size_t>(sourceChannel));
    return channels;
}

void AudioClip::ClearPartialSourceChannels() {
    if (!HasPartialSourceChannels()) return;
    mChannelChoice = {};
    mChannelMap.Set({});
}

}  // namespace vtb
