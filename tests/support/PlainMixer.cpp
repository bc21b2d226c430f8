#include "support/PlainMixer.h"

#include "vtbackend/layers/dsp/Samples.h"
#include "vtbackend/MixingEngine/automation/AudioParameterList.h"
#include "vtbackend/MixingEngine/components/AudioFaderComponent.h"
#include "vtbackend/MixingEngine/effects/AudioFilterComponentRack.h"
#include "vtbackend/MixingEngine/outputs/AudioSendComponent.h"
#include "vtbackend/MixingEngine/outputs/PanLaw.h"
#include "vtbackend/multitrack/AudioClipTrack.h"
#include "vtbackend/multitrack/AudioSourceSequenceClip.h"
#include "vtbackend/multitrack/AudioTrackGroup.h"
#include "vtbackend/multitrack/BusTrack.h"
#include "vtbackend/multitrack/MasterTrack.h"

#include <algorithm>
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
    Add(mix, mInputs[master.GetID()], master.IsMute() ? 0.0f : GetFaderGain(master));
    ApplyRack(mix, *master.GetAudioFilterComponentRack());
    return mix;
}

void PlainMixer::ApplyRack(Channels& ioChannels, const AudioFilterComponentRack& inRack) const {
    for (std::uint32_t slot = 0; slot < AudioFilterComponentRack::kSlotCount; ++slot) {
        const auto effect = inRack.GetSlotVtComp(slot);
        if (!effect || !inRack.IsSlotPowered(slot) || inRack.GetBypass()) continue;
        Channels output = MakeSilence();
        Add(output, ioChannels, effect->GetParam(0));
        if (const auto found = mSideChains.find(effect.get()); found != mSideChains.end())
            for (const Samples& side : found->second) Add(output, {side, side}, 1.0f);
        ioChannels = output;
    }
}

float PlainMixer::GetFaderGain(const AudioTrack& inTrack) {
    const auto volume =
        inTrack.GetFaderComp()->GetAudioParameterList()->GetAudioParameter(AudioFaderComponent::kVolume);
    const auto envelope = volume->GetKeyframeContainer();
    return envelope->IsEmpty() ? inTrack.GetFaderGain()
                               : volume->GetNormalizer()->GetOriginalValue(envelope->GetValue(0));
}

void PlainMixer::Deliver(const AudioTrack& inTrack) {
    const auto rack = inTrack.GetAudioFilterComponentRack();
    const bool isClipTrack = dynamic_cast<const AudioClipTrack*>(&inTrack) != nullptr;
    const float scaling = isClipTrack ? static_cast<float>(GetPanLawVolumeScaling()) : 1.0f;
    Channels beforeFader = MakeSilence(), behindFader = MakeSilence();
    Add(beforeFader, mInputs[inTrack.GetID()], inTrack.GetPhaseInvert() ? -1.0f : 1.0f);
    if (rack->GetPreFader()) ApplyRack(beforeFader, *rack);
    Add(behindFader, beforeFader, inTrack.IsMute() || inTrack.IsMuting() ? 0.0f : GetFaderGain(inTrack));
    if (!rack->GetPreFader()) ApplyRack(behindFader, *rack);
    for (std::int32_t i = 0; i < inTrack.GetMaxSends(); ++i) {
        const auto send = inTrack.GetAudioSendComponent(i);
        const auto destination = mInputs.find(inTrack.GetSendDestTrackID(i));
        if (destination == mInputs.end() || send->GetParam(AudioSendComponent::kPower) <= 0.5f) continue;
        const auto sideChain = send->GetSideChainComponent();
        Channels& target =
            sideChain ? mSideChains.try_emplace(sideChain.get(), MakeSilence()).first->second : destination->second;
        Add(target, send->GetPrePost() ? beforeFader : behindFader,
            scaling * send->GetParam(AudioSendComponent::kLevel));
    }
    if (const auto destination = mInputs.find(inTrack.GetOutputTrackID()); destination != mInputs.end())
        Add(destination->second, behindFader, scaling);
}

void PlainMixer::AddClip(Channels& ioTarget, const AudioClip& inClip) const {
    const auto document = dynamic_cast<const AudioSourceSequenceClip&>(inClip).GetActiveAudioSourceSequence();
    const std::int64_t start = std::max(inClip.GetStartTime(), mStart);
    const std::int64_t end = std::min(inClip.GetEndTime(), mStart + mCount);
    if (start >= end) return;
    const Channels audio = Read(*document, start - inClip.GetStartTime() + inClip.GetContentInPoint(), end - start);
    float gain = inClip.IsMuted(false) ? 0.0f : inClip.GetVolumeComponent()->GetParam(AudioFaderComponent::kVolume);
    const auto rack = inClip.GetAudioFilterComponentRack();
    for (std::uint32_t slot = 0; slot < AudioFilterComponentRack::kSlotCount; ++slot)
        if (const auto effect = rack->GetSlotVtComp(slot); effect && rack->IsSlotPowered(slot) && !rack->GetBypass())
            gain *= effect->GetParam(0);
    const auto head = inClip.GetHeadCrossfadeClip(), tail = inClip.GetTailCrossfadeClip();
    for (std::int64_t position = start; position < end; ++position) {
        const bool isShared = (head && inClip.HasFadeIn() && position < head->GetEndTime()) ||
                              (tail && inClip.HasFadeOut() && position >= tail->GetStartTime());
        const float fade = GetFadeGain(inClip, position - inClip.GetStartTime());
        for (std::size_t c = 0; c < ioTarget.size(); ++c) {
            float& target = ioTarget[c][static_cast<std::size_t>(position - mStart)];
            target = (isShared ? target : 0.0f) + gain * fade * audio[c][static_cast<std::size_t>(position - start)];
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
