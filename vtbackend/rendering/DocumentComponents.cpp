#include "vtbackend/rendering/DocumentComponents.h"

#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"
#include "vtbackend/MixingEngine/components/AudioFadeComponent.h"
#include "vtbackend/MixingEngine/components/AudioMuteComponent.h"
#include "vtbackend/MixingEngine/components/RenderingContext.h"
#include "vtbackend/MixingEngine/effects/AudioFilterComponent.h"
#include "vtbackend/MixingEngine/effects/AudioFilterComponentRack.h"

#include <algorithm>

namespace vtb {

namespace {

template <class Component>
boost::intrusive_ptr<Component> CopyComponent(const boost::intrusive_ptr<Component>& inComponent) {
    const boost::intrusive_ptr<Component> copy(new Component(inComponent->GetAudioFormat()));
    copy->Copy(inComponent);
    return copy;
}

/// Null for one that hosts no effect, or one that cannot be made a second time.
AudioComponent::Ptr CopyHost(const AudioComponent::Ptr& inComponent) {
    const auto host = boost::dynamic_pointer_cast<AudioFilterComponent>(inComponent);
    const AudioFilterComponent::Ptr copy = host ? CopyComponent(host) : nullptr;
    return copy && copy->GetAudioFilter() ? copy : nullptr;
}

/// Effects that could not be made; they pass audio on as it is.
bool HasProxies(const AudioFilterComponentRack& inRack) {
    AudioFilterComponentRack::ComponentList components;
    inRack.GetComponents(components);
    return std::any_of(components.begin(), components.end(), [](const AudioComponent::Ptr& inComponent) {
        const auto* host = dynamic_cast<const AudioFilterComponent*>(inComponent.get());
        return host && host->GetAudioFilter() && host->GetAudioFilter()->IsProxy();
    });
}

}  // namespace

DocumentComponents::DocumentComponents(AudioSourceSequence& ioDocument, const RenderingContext& inContext,
                                       const ComponentPtr& inMainComponent)
    : mContext(inContext), mPreferred(inContext.GetID() == kRenderingContext_Playback ? Take::kOwn : Take::kCopy) {
    if (mPreferred == Take::kOwn) AddPlaybackControls(ioDocument);
    if (inMainComponent)
        input.push_back(inMainComponent);
    else if (const ComponentPtr component = ioDocument.GetAudioComponent())
        input.push_back(Choose(component, mPreferred, [&] { return CopyHost(component); }));
    const AudioFilterComponentRack::Ptr rack = ioDocument.GetAudioFilterComponentRack();
    if (!rack->Empty())
        input.push_back(Choose(rack->GetAudioComponentGroup(), mPreferred, [&] { return CopyRack(*rack); }));
    input.remove(nullptr);

    const FadeParameters fadeParameters = ioDocument.GetFadeParams();
    const bool fades = mPreferred == Take::kOwn || fadeParameters.start != fadeParameters.end;
    if (const AudioFadeComponent::Ptr own = ioDocument.GetAudioFadeComponent(); own && fades)
        fade = Choose(own, mPreferred, [&] {
            const AudioFadeComponent::Ptr copy(new AudioFadeComponent(own->GetAudioFormat()));
            copy->SetFadeParams(fadeParameters);
            return copy;
        });
}

bool DocumentComponents::IsEmpty() const {
    return input.empty() && !spectralMute && !fade;
}

template <class CreateCopy>
DocumentComponents::ComponentPtr DocumentComponents::Choose(const ComponentPtr& inOwn, Take inPreferred,
                                                            const CreateCopy& inCreateCopy) {
    const bool isFree = !inOwn->GetPlacement().IsBusyElsewhere(&mContext);
    if (isFree && inPreferred == Take::kOwn) return inOwn;
    if (const ComponentPtr copy = inCreateCopy()) return copy;
    isComplete &= isFree;
    return isFree ? inOwn : nullptr;
}

// A mute knows its channel among those of the document, and mutes all of a narrower track.
void DocumentComponents::AddPlaybackControls(AudioSourceSequence& ioDocument) {
    for (std::uint32_t c = 0; c < ioDocument.GetChannelCount(); ++c) {
        const AudioSourceChannel::Ptr channel = ioDocument.GetAudioSourceChannel(c);
        const auto own = channel ? boost::dynamic_pointer_cast<AudioMuteComponent>(channel->GetMuteComp()) : nullptr;
        channelMutes.push_back(own ? Choose(own, Take::kOwn, [&] { return CopyComponent(own); }) : nullptr);
        if (!own) continue;
        dynamic_cast<AudioMuteComponent&>(*channelMutes.back()).SetChannelIndex(static_cast<std::int32_t>(c));
        input.push_back(channelMutes.back());
    }
    const ComponentPtr amplify = ioDocument.GetAmplifyComponent();
    input.push_back(Choose(amplify, Take::kOwn, [&] { return CopyHost(amplify); }));
    if (const AudioSpectralMuteComponent::Ptr mute = ioDocument.GetSpectralMuteComponent())
        spectralMute = Choose(mute, Take::kOwn, [&] { return CopyComponent(mute); });
}

DocumentComponents::ComponentPtr DocumentComponents::CopyRack(const AudioFilterComponentRack& inRack) {
    mRackCopy = inRack.Clone(false);
    return HasProxies(*mRackCopy) && !HasProxies(inRack) ? nullptr : mRackCopy->GetAudioComponentGroup();
}

}  // namespace vtb
