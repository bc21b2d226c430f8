// Where tracks and their sends go, and the level meters.
#include "vtbackend/multitrack/MultitrackSequence.h"
#include "vtbackend/layers/zedevirav/Player.h"
#include "vtbackend/MixingEngine/effects/AudioFilterComponent.h"
#include "vtbackend/MixingEngine/meters/AudioLevelMeterComponent.h"
#include "vtbackend/MixingEngine/outputs/AudioSendComponent.h"
#include "vtbackend/multitrack/AudioClipTrack.h"
#include "vtbackend/multitrack/AudioTrackGroup.h"
#include "vtbackend/multitrack/VideoClip.h"
#include "vtbackend/multitrack/VideoClipTrack.h"

#include <algorithm>

namespace vtb {

namespace {

constexpr std::int32_t kNoSend = -1;

// Gives the index of the first send whose side chain is the given component, or kNoSend. A null
// component would match a send without a side chain, so the callers rule out null beforehand.
std::int32_t FindSendInto(const AudioTrack& inTrack, const AudioComponent::Ptr& inSideChain) {
    for (std::int32_t i = 0; i < inTrack.GetMaxSends(); ++i) {
        if (inTrack.GetAudioSendComponent(i)->GetSideChainComponent() == inSideChain) return i;
    }
    return kNoSend;
}

/// The transport neither plays nor records, and its inputs are heard.
bool IsOnlyMonitoring() {
    const auto player = zedevirav::AudioDeviceRenderer::Instance().GetPlayer();
    return player && player->IsInputMonitoring() && !player->IsPlaying() && !player->IsRecording();
}

}  // namespace

// A track feeds either another track or an output port, so a new output track takes the port away.
// With port 2 set and track 5 chosen, the group stores the route, the nested call sets kNoPort,
// and listeners hear of the port before the output. A refusal by the group leaves the port as it
// was and tells nobody.
bool MultitrackSequence::AssignAudioOutput(const AudioTrackPtr& inTrack, std::int32_t inOutputTrackID, bool inSignal,
                                           bool inClearPort) {
    if (!inTrack || !mAudioTrackGroup->AssignAudioOutput(inTrack, inOutputTrackID)) return false;
    // With inClearPort even kNoTrack drops the port. Without it the port stays, or the call from
    // AssignAudioOutputPort would wipe the port it has just stored.
    if ((inOutputTrackID != AudioTrack::kNoTrack || inClearPort) && inTrack->GetOutputPortID() != AudioTrack::kNoPort) {
        AssignAudioOutputPort(inTrack, AudioTrack::kNoPort, true);
    }
    if (inSignal) mAudioOutputAssigned(inTrack, inOutputTrackID);
    return true;
}

bool MultitrackSequence::AssignAudioOutputPort(const AudioTrackPtr& inTrack, std::int32_t inPortID, bool inSignal) {
    if (!inTrack) return true;
    inTrack->SetOutputPortID(inPortID);
    // kNoPort leaves the output track alone, which also ends the mutual calls. The route is
    // dropped without a signal of its own, so listeners learn of it through the port.
    if (inPortID != AudioTrack::kNoPort && inTrack->GetOutputTrackID() != AudioTrack::kNoTrack) {
        AssignAudioOutput(inTrack, AudioTrack::kNoTrack, false, false);
    }
    if (inSignal) mAudioOutputPortAssigned(inTrack, inPortID);
    return true;
}

bool MultitrackSequence::AssignAudioSend(const AudioTrackPtr& inTrack, std::int32_t inSend, std::int32_t inDestTrackID,
                                         std::int32_t inSideChainSlot) {
    if (!inTrack || !mAudioTrackGroup->AssignAudioSend(inTrack, inSend, inDestTrackID, false, inSideChainSlot)) {
        return false;
    }
    FollowSideChain(inTrack->GetAudioSendComponent(inSend)->GetSideChainComponent());
    mAudioSendAssigned(inTrack, inSend, inTrack->GetAudioSendComponent(inSend));
    return true;
}

void MultitrackSequence::FollowSideChain(const AudioComponentPtr& inEffect) {
    auto* const effect = dynamic_cast<AudioFilterComponent*>(inEffect.get());
    // Looking up an unknown effect adds an unconnected entry; the sweep below removes it with the
    // ended ones, and the assignment after it adds the real one. An effect already followed is
    // left as it is, so a change is handled once however many sends go there.
    if (!effect || mSideChainConnections[effect].connected()) return;
    std::erase_if(mSideChainConnections, [](const auto& entry) { return !entry.second.connected(); });  // of ended ones
    // The key and the capture are raw pointers, so following an effect does not keep it alive.
    mSideChainConnections[effect] = effect->ConnectSideChainChanged([this, effect] { OnSideChainChanged(effect); });
}

// What is sent there needs another output stage.
void MultitrackSequence::OnSideChainChanged(const boost::intrusive_ptr<AudioFilterComponent>& inEffect) {
    std::uint32_t slot = 0;
    // The effect may sit elsewhere by now, so its track and slot are looked up afresh.
    const auto destination = mAudioTrackGroup->GetAudioTrackForRackComponent(inEffect, &slot);
    if (!destination) return;
    for (const auto& track : GetAudioTracks()) {
        for (std::int32_t i = 0; i < track->GetMaxSends(); ++i) {
            const auto send = track->GetAudioSendComponent(i);
            if (send->GetSideChainComponent() != inEffect) continue;
            mAudioTrackGroup->AssignAudioSend(track, i, destination->GetID(), true, static_cast<std::int32_t>(slot));
            mAudioSendAssigned(track, i, send);
        }
    }
}

// Only announces the wish; nothing is stored here, so the change itself rests with the slots.
void MultitrackSequence::SetAudioSendPreFader(const AudioTrackPtr& inTrack, std::int32_t inSend, bool inPreFader) {
    if (inTrack) mAudioSendPreFaderChanged(inTrack, inTrack->GetAudioSendComponent(inSend), inPreFader);
}

// Tracks are searched in order and the first match wins, even if several of them send into the
// component.
MultitrackSequence::AudioSendComponentPtr MultitrackSequence::GetSendForSideChainComponent(
    const AudioComponentPtr& inComponent) const {
    if (!inComponent) return nullptr;
    for (const auto& track : GetAudioTracks()) {
        const std::int32_t send = FindSendInto(*track, inComponent);
        if (send != kNoSend) return track->GetAudioSendComponent(send);
    }
    return nullptr;
}

void MultitrackSequence::RemoveSideChainComponentFromSend(const AudioComponentPtr& inComponent) {
    if (!inComponent) return;
    for (const auto& track : GetAudioTracks()) {
        const std::int32_t send = FindSendInto(*track, inComponent);
        if (send != kNoSend) AssignAudioSend(track, send, AudioTrack::kNoTrack, kNoSideChain);
    }
}

void MultitrackSequence::RemoveNonExistingSideChainComponentsFromSends() {
    for (const auto& track : GetAudioTracks()) {
        for (std::int32_t i = 0; i < track->GetMaxSends(); ++i) {
            const auto component = track->GetAudioSendComponent(i)->GetSideChainComponent();
            if (!component) continue;
            const auto effect = boost::dynamic_pointer_cast<AudioFilterComponent>(component);
            // An effect counts as existing while the group finds a track with it in its rack.
            // Sends into others are set to kNoTrack, and listeners are told.
            if (mAudioTrackGroup->GetAudioTrackForRackComponent(effect, nullptr)) continue;
            AssignAudioSend(track, i, AudioTrack::kNoTrack, kNoSideChain);
        }
    }
}

bool MultitrackSequence::GetTrackMeterValues(std::int32_t inTrackID, std::int64_t inPosition, float* outValues,
                                             std::int32_t inCount) {
    const auto track = mAudioTrackGroup->GetAudioTrackFromID(inTrackID);
    const auto clipTrack = boost::dynamic_pointer_cast<AudioClipTrack>(track);
    if (clipTrack && clipTrack->GetInputMonitoringMode() == kInputMonitoringMode_Default && IsOnlyMonitoring()) {
        std::fill_n(outValues, inCount, 0.0f);  // the track shows its input only while it records
        return false;
    }
    const auto meter = track ? track->GetMeterComp() : nullptr;
    // An unknown ID or a track without a meter gives false and leaves outValues as it was.
    return meter && meter->GetMeterValues(inPosition, outValues, inCount);
}

void MultitrackSequence::SetVideoClipUpdated(const VideoClipPtr& inClip, const VideoClipTrackPtr& inTrack) {
    // The stream is asked for first, so those slots have run before anyone hears of the update.
    mCreateVideoPlaybackStream(inClip, inTrack);
    mVideoClipUpdated(inClip, inTrack);
}

}  // namespace vtb
