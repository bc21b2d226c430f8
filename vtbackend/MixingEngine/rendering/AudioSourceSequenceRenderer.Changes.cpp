/*
 * Keeps a finished render graph in step with its document and carries recording settings to its
 * tracks. ConnectDocument subscribes to two signals; each handler picks a place in the input
 * track's chain and posts one multi-message, which exchanges the components there and then adds
 * latency compensation. The recording calls reach the tracks as messages too, and skip them while
 * there is no input track.
 */
#include "vtbackend/MixingEngine/rendering/AudioSourceSequenceRenderer.h"
#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"
#include "vtbackend/MixingEngine/effects/AudioFilterComponentRack.h"
#include "vtbackend/MixingEngine/outputs/AudioOutputComponent.h"
#include "vtbackend/MixingEngine/rendering/AudioRenderContentTrack.h"

namespace vtb {

// The lambdas hold a bare this. The scoped connections end with the renderer and, as its last
// members, are destroyed before what the handlers use.
void AudioSourceSequenceRenderer::ConnectDocument() {
    mRackConnection = mDocument->GetAudioFilterComponentRack()->ConnectRequestAudioComponentsChange(
        [this](const GroupPtr& inAdded, const GroupPtr& inRemoved, const MessagePtr& inMessage) {
            OnRequestAudioComponentsChange(inAdded, inRemoved, inMessage);
        });
    mComponentConnection =
        mDocument->ConnectAudioComponentChanged([this](const ComponentPtr& inAdded, const ComponentPtr& inRemoved) {
            OnSingleAudioComponentChanged(inAdded, inRemoved);
        });
}

/// Where in the input track's chain something new goes.
struct AudioSourceSequenceRenderer::Place {
    ComponentPtr anchor;
    bool insertBefore;
};

void AudioSourceSequenceRenderer::OnRequestAudioComponentsChange(const GroupPtr& inAdded, const GroupPtr& inRemoved,
                                                                 const MessagePtr& inMessage) {
    // The output has to stay last, so without a better anchor the group goes in before it. The
    // main component is the first choice and amplify, in playback, the second; the group lands
    // behind either.
    Place place = {mInputOutput, true};
    if (const ComponentPtr component = mDocument->GetAudioComponent())
        place = {component, false};
    else if (IsPlayback())
        place = {mDocument->GetAmplifyComponent(), false};
    const boost::intrusive_ptr<zedevirav::RealtimeMultiMessage> message(new zedevirav::RealtimeMultiMessage(3));
    // The sender's message goes ahead of the change. Either group may be null, as the track's
    // message strips null entries.
    message->AddMessage(inMessage);
    message->AddMessage(
        mInputTrack->CreateChangeAudioComponentsMessage({inRemoved}, {inAdded}, place.anchor, place.insertBefore));
    AddLatencyCompensationMessage(*message);
    PostMessage(message);
}

void AudioSourceSequenceRenderer::OnSingleAudioComponentChanged(const ComponentPtr& inAdded,
                                                                const ComponentPtr& inRemoved) {
    const std::int64_t delayBefore = GetTrackGroupRenderer()->GetOverallTrackGroupDelay();
    Place place = {mInputOutput, true};
    if (IsPlayback()) place = {mDocument->GetAmplifyComponent(), false};
    const boost::intrusive_ptr<zedevirav::RealtimeMultiMessage> message(new zedevirav::RealtimeMultiMessage(2));
    message->AddMessage(
        mInputTrack->CreateChangeAudioComponentsMessage({inRemoved}, {inAdded}, place.anchor, place.insertBefore));
    AddLatencyCompensationMessage(*message);
    PostMessage(message);
    // Replacing 512 samples of delay by another 512 notifies nobody; going from 0 to 512 does.
    if (GetTrackGroupRenderer()->GetOverallTrackGroupDelay() != delayBefore) SendLatencyChanged();
}

// ---- Recording

void AudioSourceSequenceRenderer::SetRecording(bool inRecording) {
    const auto set = [&](AudioRenderTrack& ioTrack, InputMonitoringMode inMode) {
        PostMessage(ioTrack.CreateArmForRecordMessage(inRecording));
        PostMessage(ioTrack.CreateSetRecordMessage(inRecording));
        // Without force, a mode that is already set ends at the post, so a stop after a start
        // changes just the two flags.
        PostMessage(ioTrack.CreateSetInputMonitoringModeMessage(inMode, false));
    };
    if (mInputTrack) {
        set(*mInputTrack, kInputMonitoringMode_Smart);
        set(*mMasterTrack, kInputMonitoringMode_Default);
    }
    AudioSequenceRenderer::SetRecording(inRecording);
}

std::int32_t AudioSourceSequenceRenderer::GetMasterInputPortID() const {
    return mInputTrack ? static_cast<std::int32_t>(mInputTrack->GetInputPortID()) : -1;
}
void AudioSourceSequenceRenderer::SetMasterInputPortID(std::int32_t inPortID) {
    // An ID of -1 travels as 4294967295, which the getter's cast turns back into -1.
    if (mInputTrack) PostMessage(mInputTrack->CreateSetInputPortMessage(static_cast<std::uint32_t>(inPortID)));
}

}  // namespace vtb
