#include "support/PlainMixer.h"

#include "vtbackend/layers/dsp/Samples.h"
#include "vtbackend/MixingEngine/automation/AudioParameterList.h"
#include "vtbackend/MixingEngine/components/AudioFaderComponent.h"
#include "vtbackend/MixingEngine/effects/AudioFilterComponentRack.h"
#include "vtbackend/MixingEngine/outputs/AudioSendComponent.h"
#include "vtbackend/MixingEngine/outputs/AudioStereoPannerComponent.h"
#include "vtbackend/MixingEngine/outputs/PanLaw.h"
#include "vtbackend/multitrack/AudioClipTrack.h"
#include "vtbackend/multitrack/AudioSourceSequenceClip.h"
#include "vtbackend/multitrack/AudioTrackGroup.h"
#include "vtbackend/multitrack/BusTrack.h"
#include "vtbackend/multitrack/MasterTrack.h"

#include <algorithm>
#include <functional>
#include <optional>
#include <set>

namespace test {

using namespace vtb;

PlainMixer::PlainMixer(const MultitrackSequence& inSession, std::int64_t inStart, std::int64_t inCount)
    : mSession(inSession), mStart(inStart), mCount(inCount) {}

Channels PlainMixer::MakeSilence() const {
    return Channels(2, Samples(static_cast<std::size_t>(mCount)));
}

void PlainMixer::Add(Channels& ioTarget, const Channels& inSource, float inGain) const {
    for (std::size_t c = 0; c < ioTarget.size(); ++c)
        for (std::size_t i = 0; i < ioTarget[c].size(); ++i) ioTarget[c][i] += inGain * inSource[c][i];
}

void PlainMixer::Add(Channels& ioTarget, const Channels& inSource, const Samples& inGains) const {
    for (std::size_t c = 0; c < ioTarget.size(); ++c)
        for (std::size_t i = 0; i < ioTarget[c].size(); ++i) ioTarget[c][i] += inGains[i] * inSource[c][i];
}

Samples PlainMixer::GetValues(const AudioComponent& inComponent, std::uint32_t inIndex, std::int64_t inShift) const {
    const auto parameter = inComponent.GetAudioParameterList()->GetSharedAudioParameter(inIndex);
    const auto envelope = parameter->GetKeyframeContainer();
    Samples values(static_cast<std::size_t>(mCount), inComponent.GetParam(inIndex));
    if (envelope->IsEmpty()) return values;
    for (std::size_t i = 0; i < values.size(); ++i)
        values[i] = parameter->GetNormalizer()->GetOriginalValue(
            envelope->GetValue(mStart + static_cast<std::int64_t>(i) - inShift));
    return values;
}

Channels PlainMixer::Mix() {
    const auto group = mSession.GetAudioTrackGroup();
    const AudioTrack& master = *group->GetMasterTrack();
    for (std::int32_t i = 0; i < group->GetNumTracks(); ++i)
        mInputs.emplace(group->GetAudioTrackAtIndex(i)->GetID(), MakeSilence());
    for (auto track = group->AudioClipTrackBegin(); track != group->AudioClipTrackEnd(); ++track) {
        std::vector<AudioClip::Ptr> clips;
        (*track)->GetAudioClips(clips);
        std::stable_sort(clips.begin(), clips.end(), [](const auto& inLeft, const auto& inRight) {
            return inLeft->GetZOrder() < inRight->GetZOrder();
        });
        for (const AudioClip::Ptr& clip : clips) AddClip(mInputs[(*track)->GetID()], *clip);
    }
    // A bus is complete when all that lead to it have delivered.
    std::set<const AudioTrack*> waiting;
    for (std::int32_t i = 0; i < group->GetNumTracks(); ++i) waiting.insert(group->GetAudioTrackAtIndex(i).get());
    while (!waiting.empty()) {
        const auto isComplete = [&](const AudioTrack* inTrack) {
            return std::none_of(waiting.begin(), waiting.end(), [&](const AudioTrack* inOther) {
                bool leads = inOther->GetOutputTrackID() == inTrack->GetID();
                for (std::int32_t i = 0; i < inOther->GetMaxSends(); ++i)
                    leads |= inOther->GetSendDestTrackID(i) == inTrack->GetID();
                return leads && inOther != inTrack;
            });
        };
        const auto next = std::find_if(waiting.begin(), waiting.end(), isComplete);
        if (*next != &master) Deliver(**next);
        waiting.erase(next);
    }
    Channels mix = MakeSilence();
    if (!master.IsMute()) Add(mix, mInputs[master.GetID()], GetFaderGains(master));
    ApplyRack(mix, *master.GetAudioFilterComponentRack());
    return mix;
}

void PlainMixer::ApplyRack(Channels& ioChannels, const AudioFilterComponentRack& inRack) const {
    for (std::uint32_t slot = 0; slot < AudioFilterComponentRack::kSlotCount; ++slot) {
        const auto effect = inRack.GetSlotVtComp(slot);
        if (!effect || !inRack.IsSlotPowered(slot) || inRack.GetBypass()) continue;
        Channels output = MakeSilence();
        Add(output, ioChannels, GetValues(*effect, 0));
        if (const auto found = mSideChains.find(effect.get()); found != mSideChains.end())
            for (const Samples& side : found->second) Add(output, {side, side}, 1.0f);
        ioChannels = output;
    }
}

Samples PlainMixer::GetFaderGains(const AudioTrack& inTrack) const {
    return GetValues(*inTrack.GetFaderComp(), AudioFaderComponent::kVolume);
}

void PlainMixer::Pan(Channels& ioChannels, const AudioTrack& inTrack) const {
    const Samples pan = GetValues(*inTrack.GetOutputComp(), AudioStereoPannerComponent::kPan);
    for (std::size_t i = 0; i < pan.size(); ++i) {
        double left = 1.0, right = 1.0;
        PanVolToLeftRight(pan[i], 0.0, &left, &right);
        ioChannels[0][i] *= static_cast<float>(left);
        ioChannels[1][i] *= static_cast<float>(right);
    }
}

void PlainMixer::Deliver(const AudioTrack& inTrack) {
    const auto rack = inTrack.GetAudioFilterComponentRack();
    const bool isClipTrack = dynamic_cast<const AudioClipTrack*>(&inTrack) != nullptr;
    const float scaling = isClipTrack ? static_cast<float>(GetPanLawVolumeScaling()) : 1.0f;
    Channels beforeFader = MakeSilence(), behindFader = MakeSilence();
    Add(beforeFader, mInputs[inTrack.GetID()], inTrack.GetPhaseInvert() ? -1.0f : 1.0f);
    if (rack->GetPreFader()) ApplyRack(beforeFader, *rack);
    if (!inTrack.IsMute() && !inTrack.IsMuting()) Add(behindFader, beforeFader, GetFaderGains(inTrack));
    if (!rack->GetPreFader()) ApplyRack(behindFader, *rack);
    for (std::int32_t i = 0; i < inTrack.GetMaxSends(); ++i) {
        const auto send = inTrack.GetAudioSendComponent(i);
        const auto destination = mInputs.find(inTrack.GetSendDestTrackID(i));
        const bool isOn = send->GetParam(AudioSendComponent::kPower) > 0.5f && !inTrack.IsMuting();
        if (destination == mInputs.end() || !isOn) continue;
        const auto sideChain = send->GetSideChainComponent();
        Channels& target =
            sideChain ? mSideChains.try_emplace(sideChain.get(), MakeSilence()).first->second : destination->second;
        Channels sent = MakeSilence();
        Add(sent, send->GetPrePost() ? beforeFader : behindFader, GetValues(*send, AudioSendComponent::kLevel));
        Add(target, sent, scaling);
    }
    if (const auto destination = mInputs.find(inTrack.GetOutputTrackID()); destination != mInputs.end()) {
        if (isClipTrack) Pan(behindFader, inTrack);
        Add(destination->second, behindFader, scaling);
    }
}

void PlainMixer::AddClip(Channels& ioTarget, const AudioClip& inClip) const {
    const auto document = dynamic_cast<const AudioSourceSequenceClip&>(inClip).GetActiveAudioSourceSequence();
    const std::int64_t start = std::max(inClip.GetStartTime(), mStart);
    const std::int64_t end = std::min(inClip.GetEndTime(), mStart + mCount);
    if (start >= end) return;
    Channels audio = Read(*document, start - inClip.GetStartTime() + inClip.GetContentInPoint(), end - start);
    if (inClip.GetAudioFormat().GetSampleRate() != mSession.GetSampleRate())  // silent, and hides what lies below
        for (Samples& samples : audio) std::ranges::fill(samples, 0.0f);
    // A clip's envelopes count as its audio does.
    const std::int64_t origin = inClip.GetStartTime() - inClip.GetContentInPoint();
    Samples gains = GetValues(*inClip.GetVolumeComponent(), AudioFaderComponent::kVolume, origin);
    if (inClip.IsMuted(false)) std::fill(gains.begin(), gains.end(), 0.0f);
    const auto rack = inClip.GetAudioFilterComponentRack();
    for (std::uint32_t slot = 0; slot < AudioFilterComponentRack::kSlotCount; ++slot) {
        const auto effect = rack->GetSlotVtComp(slot);
        if (!effect || !rack->IsSlotPowered(slot) || rack->GetBypass()) continue;
        const Samples values = GetValues(*effect, 0, origin);
        std::transform(gains.begin(), gains.end(), values.begin(), gains.begin(), std::multiplies<float>());
    }
    const auto head = inClip.GetHeadCrossfadeClip(), tail = inClip.GetTailCrossfadeClip();
    for (std::int64_t position = start; position < end; ++position) {
        const bool isShared = (head && inClip.HasFadeIn() && position < head->GetEndTime()) ||
                              (tail && inClip.HasFadeOut() && position >= tail->GetStartTime());
        const float gain =
            gains[static_cast<std::size_t>(position - mStart)] * GetFadeGain(inClip, position - inClip.GetStartTime());
        for (std::size_t c = 0; c < ioTarget.size(); ++c) {
            float& target = ioTarget[c][static_cast<std::size_t>(position - mStart)];
            target = (isShared ? target : 0.0f) +
                     gain * (c == 0 ? audio.front() : audio.back())[static_cast<std::size_t>(position - start)];
        }
    }
}

// Of the fades that have begun, the one that began last counts; a later one replaces one that begins with it.
float PlainMixer::GetFadeGain(const AudioClip& inClip, std::int64_t inPosition) const {
    std::vector<FadeParameters> fades = {inClip.GetFadeInParams()};
    for (const AudioClip::Ptr& neighbour : inClip.GetStackFadeNeighbours()) {
        FadeParameters fade;
        if (neighbour->GetZOrder() <= inClip.GetZOrder()) continue;
        if (inClip.GetStackFadeInParams(neighbour, fade)) fades.push_back(fade);
        if (inClip.GetStackFadeOutParams(neighbour, fade)) fades.push_back(fade);
    }
    fades.push_back(inClip.GetFadeOutParams());
    std::optional<FadeParameters> last;
    for (const FadeParameters& fade : fades)
        if (fade.start != fade.end && fade.start <= inPosition && (!last || fade.start >= last->start)) last = fade;
    if (!last) return 1.0f;
    if (inPosition >= last->end) return last->fadeIn ? 1.0f : 0.0f;
    const std::int64_t step = last->fadeIn ? inPosition - last->start : last->end - inPosition - 1;
    const float progress = static_cast<float>(static_cast<double>(step) / static_cast<double>(last->end - last->start));
    return last->logarithmic ? dsp::CalculateLogFadeValue(progress, last->curve)
                             : dsp::CalculateCosineFadeValue(progress, last->curve);
}

}  // namespace test
