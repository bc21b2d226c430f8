// Render tracks, where their audio goes, and their effects.
#include "vtbackend/rendering/MultitrackSequenceRenderer.h"
#include "vtbackend/layers/lumaudiodevice/AudioDevice.h"
#include "vtbackend/MixingEngine/components/AudioComponentFactory.h"
#include "vtbackend/MixingEngine/components/AudioFaderComponent.h"
#include "vtbackend/MixingEngine/components/AudioInvertComponent.h"
#include "vtbackend/MixingEngine/components/AudioMuteComponent.h"
#include "vtbackend/MixingEngine/effects/AudioEQComponent.h"
#include "vtbackend/MixingEngine/effects/AudioFilterComponentRack.h"
#include "vtbackend/MixingEngine/meters/AudioLevelMeterComponent.h"
#include "vtbackend/MixingEngine/metronome/MetronomeComponent.h"
#include "vtbackend/MixingEngine/outputs/AudioOutputComponent.h"
#include "vtbackend/MixingEngine/outputs/AudioSendComponent.h"
#include "vtbackend/MixingEngine/outputs/ChannelMix.h"
#include "vtbackend/MixingEngine/tracks/AudioRenderMetronomeTrack.h"
#include "vtbackend/multitrack/AudioClipTrack.h"
#include "vtbackend/multitrack/AudioTrackGroup.h"
#include "vtbackend/multitrack/MasterTrack.h"
#include "vtbackend/multitrack/MetronomeTrack.h"
#include "vtbackend/multitrack/MultitrackSequence.h"
#include "vtbackend/rendering/AudioRenderContentTrack.h"

#include <algorithm>
#include <utility>

namespace vtb {

using zodedezezuriz::AudioFormat;

AudioRenderTrack* MultitrackSequenceRenderer::FindNode(const AudioTrack* inTrack) const {
    const auto found = mTracks.find(inTrack);
    return found == mTracks.end() ? nullptr : found->second.node.get();
}

AudioRenderTrack* MultitrackSequenceRenderer::FindNode(std::int32_t inTrackID) const {
    return FindNode(mSequence->GetAudioTrackGroup()->GetAudioTrackFromID(inTrackID).get());
}

// ---- Building

AudioRenderTrack::Ptr MultitrackSequenceRenderer::CreateNode(Change& ioChange, const AudioTrackPtr& inTrack) {
    const AudioFormat& format = inTrack->GetAudioFormat();
    const auto clipTrack = boost::dynamic_pointer_cast<AudioClipTrack>(inTrack);
    const auto* const metronome = dynamic_cast<const MetronomeTrack*>(inTrack.get());
    AudioRenderTrack::ComponentList chain = {inTrack->GetInvertComp(), inTrack->GetEQComp(), inTrack->GetMuteComp(),
                                             inTrack->GetFaderComp()};
    if (metronome) chain.push_front(metronome->GetMetronomeComp());
    if (IsPlayback()) chain.push_back(inTrack->GetMeterComp());

    TrackNode& entry = mTracks[inTrack.get()];
    entry.track = inTrack;
    if (clipTrack)
        entry.node = new AudioRenderContentTrack(format, GetRenderingContext(), nullptr, false);
    else if (metronome)
        entry.node = new AudioRenderMetronomeTrack(format, GetRenderingContext());
    else
        entry.node = new AudioRenderTrack(format, GetRenderingContext());
    entry.node->SetTrackID(static_cast<std::uint32_t>(inTrack->GetID()));
    ioChange.AddMessage(entry.node->CreateChangeAudioComponentsMessage({}, chain, nullptr, false));
    FollowTrack(entry);
    if (clipTrack) AddContent(ioChange, clipTrack, dynamic_cast<AudioRenderContentTrack&>(*entry.node));
    return entry.node;
}

void MultitrackSequenceRenderer::FollowTrack(TrackNode& ioNode) {
    AudioTrack* const track = ioNode.track.get();
    const auto rack = track->GetAudioFilterComponentRack();
    ioNode.effects = rack->ConnectRequestAudioComponentsChange(
        Hold([this, track](const GroupPtr&, const GroupPtr& inGroup, const MessagePtr& inMessage) {
            OnRequestTrackAudioComponentsChange(track, inGroup, inMessage);
        }));
    ioNode.preFader = rack->ConnectPreFaderChanged(Hold([this, track] { OnPreFaderChanged(*track); }));
    auto* const clipTrack = dynamic_cast<AudioClipTrack*>(track);
    if (!clipTrack) return;
    ioNode.monitoring = clipTrack->GetInputMonitoringModeChangedSignal().connect(
        Hold([this](const AudioClipTrackPtr& inTrack) { OnInputMonitoringChanged(*inTrack); }));
    ioNode.armed = clipTrack->GetRecordArmedStateChangedSignal().connect(
        Hold([this](const AudioClipTrackPtr& inTrack) { OnRecordArmedStateChanged(*inTrack); }));
    ioNode.input = clipTrack->GetAudioInputAssignedSignal().connect(
        Hold([this, clipTrack](std::int32_t) { OnAudioInputAssigned(*clipTrack); }));
}

void MultitrackSequenceRenderer::AddRoutes(Change& ioChange, const AudioTrack& inTrack) {
    AddOutput(ioChange, inTrack);
    for (std::int32_t i = 0; i < inTrack.GetMaxSends(); ++i)
        AddSend(ioChange, inTrack, *inTrack.GetAudioSendComponent(i));
    AddRack(ioChange, inTrack);
}

// ---- Outputs and sends

AudioFormat MultitrackSequenceRenderer::GetOutputFormatForTrack(const AudioTrack& inTrack) const {
    if (const auto destination = mSequence->GetAudioTrackGroup()->GetAudioTrackFromID(inTrack.GetOutputTrackID()))
        return destination->GetAudioFormat();
    AudioFormat format = inTrack.GetAudioFormat();
    const std::int32_t portID = inTrack.GetOutputPortID();
    // Tracks that play on the device as a whole keep their own channels.
    if (portID == AudioTrack::kNoPort || portID == AudioTrack::kFirstPort) return format;
    const auto port = lumaudiodevice::GetPort(static_cast<std::uint32_t>(portID), false);
    if (port && port->GetNumChannels() > 0) format.SetChannelLayout(port->GetSourceChannelLayout());
    return format;
}

void MultitrackSequenceRenderer::CreateOutputComponentForTrack(AudioTrack& ioTrack, const AudioFormat& inFormat) {
    const AudioFormat& source = ioTrack.GetAudioFormat();
    const AudioOutputComponent::Ptr current = ioTrack.GetOutputComp();
    // Where all channels stay, a track keeps the panner that it was made with.
    const bool isStraight = ChannelMix(source.GetChannelLayout(), inFormat.GetChannelLayout()).IsStraight();
    if (current && isStraight && current->GetAudioFormat().GetChannelCount() == source.GetChannelCount() &&
        current->GetOutputFormat().GetChannelCount() == inFormat.GetChannelCount())
        return;
    // All that is in a stereo master has been panned there: a second panner would make it quieter once more.
    const bool isPanned = dynamic_cast<const MasterTrack*>(&ioTrack) && source.GetChannelCount() == 2 &&
                          inFormat.GetChannelCount() > source.GetChannelCount();
    const auto panner = boost::dynamic_pointer_cast<AudioOutputComponent>(
        isPanned ? CreateComponent<AudioOutputComponent>(source)
                 : AudioComponentFactory::GetInstance().CreatePannerComp(source.GetChannelCount(),
                                                                         inFormat.GetChannelCount(), source));
    if (current && current->GetCompID() == panner->GetCompID()) return;
    const AudioOutputComponent::Ptr former = ioTrack.GetFormerOutputComps().Find(*panner);
    const AudioOutputComponent::Ptr& output = former ? former : panner;
    if (current) output->SetSumToMono(current->GetSumToMono());
    ioTrack.SetOutputComp(output);
}

void MultitrackSequenceRenderer::SetOutputCompFormatForTrack(AudioTrack& ioTrack, const AudioFormat& inFormat) {
    const AudioOutputComponent::Ptr output = ioTrack.GetOutputComp();
    const auto countChannels = [&] { return static_cast<std::uint32_t>(output->GetOutputFormat().GetChannelCount()); };
    const std::uint32_t oldChannelCount = countChannels();
    output->SetOutputFormat(inFormat);
    ioTrack.UpdateFromOutputCompFormat(inFormat, oldChannelCount, countChannels());
}

/// All players of the session share its outputs and sends, and the one that runs them decides where they lead. At rest
/// they change at once: from a queue the message could come to them when another player has them.
void MultitrackSequenceRenderer::AddRouteMessage(Change& ioChange, AudioComponent& inComponent,
                                                 const MessagePtr& inMessage) const {
    if (!inComponent.IsBusy())
        zedevirav::RealtimeMessageQueue::PostOrExecuteIfNull(nullptr, inMessage, true);
    else if (!inComponent.GetPlacement().IsBusyElsewhere(GetRenderingContext().get()))
        ioChange.AddMessage(inMessage);
}

void MultitrackSequenceRenderer::AddDestination(Change& ioChange, const AudioTrack& inTrack) {
    const AudioOutputComponent::Ptr output = inTrack.GetOutputComp();
    AddRouteMessage(ioChange, *output, output->CreateSetBusIDMessage(inTrack.GetOutputTrackID()));
    AddRouteMessage(ioChange, *output, output->CreateSetDestTrackMessage(FindNode(inTrack.GetOutputTrackID())));
}

/// Outputs and sends lead into one graph, and another player of the session may have had them since.
void MultitrackSequenceRenderer::TakeDestinations() {
    const ChangePtr change(new Change);
    for (const auto& [track, entry] : mTracks) {
        if (track->GetOutputComp()) AddDestination(*change, *track);
        for (std::int32_t i = 0; i < track->GetMaxSends(); ++i) {
            AudioRenderTrack* const destination = FindNode(track->GetSendDestTrackID(i));
            const AudioSendComponent::Ptr send = track->GetAudioSendComponent(i);
            if (destination) AddRouteMessage(*change, *send, send->CreateSetDestinationTrackMessage(destination));
        }
    }
    PostChange(change);
    PumpMessages();
}

/// The output stage goes to the end of the chain. The meter of a stereo track that stays stereo shows what comes out of
/// the panner, any other what goes in.
void MultitrackSequenceRenderer::AddOutput(Change& ioChange, const AudioTrack& inTrack) {
    AudioRenderTrack* const node = FindNode(&inTrack);
    if (!node) return;
    TrackNode& entry = mTracks[&inTrack];
    AudioTrack& track = *entry.track;
    const auto* const clipTrack = dynamic_cast<const AudioClipTrack*>(&inTrack);
    const AudioFormat format = GetOutputFormatForTrack(track);
    const AudioLevelMeterComponent::Ptr meter = IsPlayback() ? track.GetMeterComp() : nullptr;
    node->SetOutputFormat(format);
    CreateOutputComponentForTrack(track, format);
    SetOutputCompFormatForTrack(track, format);

    const AudioOutputComponent::Ptr output = track.GetOutputComp();
    const AudioRenderTrack::ComponentList removed = {meter, std::exchange(entry.output, output)};
    if (clipTrack) output->SetUseVolScaling(true);
    if (meter) {
        ioChange.AddMessage(node->CreateSetMeterComponentMessage(meter));
        ioChange.AddMessage(node->CreateSetMeterIsLastComponentMessage(false));
    }
    ioChange.AddMessage(node->CreateSetOutputPortMessage(static_cast<std::uint32_t>(track.GetOutputPortID())));
    AddDestination(ioChange, track);
    const bool staysStereo = track.GetAudioFormat().GetChannelCount() == 2 && format.GetChannelCount() <= 2;
    const AudioRenderTrack::ComponentList added =
        staysStereo ? AudioRenderTrack::ComponentList{output, meter} : AudioRenderTrack::ComponentList{meter, output};
    ioChange.AddMessage(node->CreateChangeAudioComponentsMessage(removed, added, nullptr, false));
    if (clipTrack)
        ioChange.AddMessage(node->CreateSetInputMonitoringModeMessage(clipTrack->GetInputMonitoringMode(), true));
}

/// A send before the fader also leaves before the mute, one behind it just before the output stage.
void MultitrackSequenceRenderer::AddSend(Change& ioChange, const AudioTrack& inTrack, AudioSendComponent& ioSend) {
    AudioRenderTrack* const node = FindNode(&inTrack);
    const AudioSendComponent::Ptr send(&ioSend);
    AudioRenderTrack* const destination =
        FindNode(inTrack.GetSendDestTrackID(static_cast<std::int32_t>(ioSend.GetIndex())));
    if (!node || (!destination && !node->HasComponent(send))) return;
    if (const auto output = send->GetOutputComponent(); output && dynamic_cast<const AudioClipTrack*>(&inTrack))
        output->SetUseVolScaling(true);
    AudioRenderTrack::ComponentList added;
    if (destination) added.push_back(send);
    const AudioComponent::Ptr anchor =
        send->GetPrePost() ? AudioComponent::Ptr(inTrack.GetMuteComp()) : AudioComponent::Ptr(inTrack.GetOutputComp());
    AddRouteMessage(ioChange, *send, send->CreateSetDestinationTrackMessage(destination));
    ioChange.AddMessage(node->CreateChangeAudioComponentsMessage({send}, added, anchor, true));
}

/// The effects stand before the equalizer or behind the fader.
void MultitrackSequenceRenderer::AddRack(Change& ioChange, const AudioTrack& inTrack) {
    AudioRenderTrack* const node = FindNode(&inTrack);
    if (!node) return;
    const auto rack = inTrack.GetAudioFilterComponentRack();
    const AudioComponent::Ptr group = rack->GetAudioComponentGroup();
    const bool preFader = rack->GetPreFader();
    AudioRenderTrack::ComponentList added;
    if (!rack->Empty()) added.push_back(group);
    const AudioComponent::Ptr anchor =
        preFader ? AudioComponent::Ptr(inTrack.GetEQComp()) : AudioComponent::Ptr(inTrack.GetFaderComp());
    ioChange.AddMessage(node->CreateChangeAudioComponentsMessage({group}, added, anchor, preFader));
}

// ---- Following the document

void MultitrackSequenceRenderer::OnAudioTrackAdded(const AudioTrackPtr& inTrack) {
    const ChangePtr change(new Change);
    const AudioRenderTrack::Ptr node = CreateNode(*change, inTrack);
    AddRoutes(*change, *inTrack);
    change->AddMessage(GetTrackGroupRenderer()->CreateAddTrackMessage(node, false));
    // Others may have led to it before it was there.
    for (const auto& [track, entry] : mTracks) {
        if (track == inTrack.get()) continue;
        if (track->GetOutputTrackID() == inTrack->GetID()) AddOutput(*change, *track);
        for (std::int32_t i = 0; i < track->GetMaxSends(); ++i)
            if (track->GetSendDestTrackID(i) == inTrack->GetID())
                AddSend(*change, *track, *track->GetAudioSendComponent(i));
    }
    PostChange(change);
    ResumeRecording(*inTrack);
}

void MultitrackSequenceRenderer::OnAudioTrackRemoved(const AudioTrackPtr& inTrack) {
    const auto found = mTracks.find(inTrack.get());
    if (found == mTracks.end()) return;
    const AudioRenderTrack::Ptr node = found->second.node;
    mTracks.erase(found);
    std::erase_if(mClips, [&](const auto& inEntry) { return inEntry.second.track == node; });
    const ChangePtr change(new Change);
    change->AddMessage(GetTrackGroupRenderer()->CreateRemoveTrackMessage(node));
    AddLatencyCompensationMessage(*change);
    PostMessage(change);
}

void MultitrackSequenceRenderer::OnAudioOutputAssigned(const AudioTrackPtr& inTrack) {
    const ChangePtr change(new Change);
    AddOutput(*change, *inTrack);
    PostChange(change);
}

void MultitrackSequenceRenderer::OnAudioSendAssigned(const AudioTrackPtr& inTrack,
                                                     const boost::intrusive_ptr<AudioSendComponent>& inSend) {
    if (!inSend) return;
    const ChangePtr change(new Change);
    AddSend(*change, *inTrack, *inSend);
    PostChange(change);
    PumpMessages();
}

void MultitrackSequenceRenderer::OnAudioSendPreFaderChanged(const AudioTrackPtr& inTrack,
                                                            const boost::intrusive_ptr<AudioSendComponent>& inSend,
                                                            bool inPreFader) {
    if (!inSend || !inSend->GetOutputComponent()) return;
    inSend->SetPrePost(inPreFader);
    const ChangePtr change(new Change);
    AddSend(*change, *inTrack, *inSend);
    PostChange(change);
}

void MultitrackSequenceRenderer::OnRequestTrackAudioComponentsChange(const AudioTrackPtr& inTrack,
                                                                     const GroupPtr& inGroup,
                                                                     const MessagePtr& inMessage) {
    const ChangePtr change(new Change);
    AddEffectsMessage(*change, *inGroup, inMessage);
    AddRack(*change, *inTrack);
    AddLatencyCompensationMessage(*change);
    PostMessage(change);
    mSequence->RemoveNonExistingSideChainComponentsFromSends();
}

void MultitrackSequenceRenderer::OnPreFaderChanged(const AudioTrack& inTrack) {
    const ChangePtr change(new Change);
    AddRack(*change, inTrack);
    AddLatencyCompensationMessage(*change);
    PostMessage(change);
}

}  // namespace vtb
