// Arming, monitoring and recording.
#include "vtbackend/MixingEngine/rendering/MultitrackSequenceRenderer.h"
#include "vtbackend/multitrack/AudioClipTrack.h"

namespace vtb {

// ---- States of the tracks

void MultitrackSequenceRenderer::UpdateArmStatesAndPorts() {
    // Armed states and ports of all clip tracks go into one change, so that they are posted
    // together.
    const ChangePtr change(new Change);
    for (const auto& [track, entry] : mTracks) {
        const auto* const clipTrack = dynamic_cast<const AudioClipTrack*>(track);
        // Tracks of other kinds have neither setting and are passed over.
        if (!clipTrack) continue;
        change->AddMessage(entry.node->CreateArmForRecordMessage(clipTrack->IsArmedForRecord()));
        change->AddMessage(
            entry.node->CreateSetInputPortMessage(static_cast<std::uint32_t>(clipTrack->GetInputPortID())));
    }
    if (!change->Empty()) PostMessage(change);
}

// The render side knows which tracks are armed, and its list is the one that this thread may not read.
void MultitrackSequenceRenderer::SetRecording(bool inRecording) {
    // The function runs later, so it takes the group and the flag by value and does not touch this
    // object.
    PostFunction([group = GetTrackGroupRenderer(), inRecording] { group->SetRecordOnArmedTracks(inRecording); });
    AudioSequenceRenderer::SetRecording(inRecording);
}

// Can come in the middle of a recording. The track then starts or stops recording along with its
// armed state, in the same change. Otherwise the armed state is enough, because SetRecording picks
// the armed tracks when recording starts.
void MultitrackSequenceRenderer::OnRecordArmedStateChanged(const AudioClipTrack& inTrack) {
    AudioRenderTrack* const node = FindNode(&inTrack);
    // A track without a node here has nothing to tell.
    if (!node) return;
    const ChangePtr change(new Change);
    change->AddMessage(node->CreateArmForRecordMessage(inTrack.IsArmedForRecord()));
    if (IsRecording()) change->AddMessage(node->CreateSetRecordMessage(inTrack.IsArmedForRecord()));
    PostMessage(change);
}

void MultitrackSequenceRenderer::OnInputMonitoringChanged(const AudioClipTrack& inTrack) {
    // Not forced, so a mode that the node already has ends at the post and does not reach the
    // render side.
    if (AudioRenderTrack* const node = FindNode(&inTrack))
        PostMessage(node->CreateSetInputMonitoringModeMessage(inTrack.GetInputMonitoringMode(), false));
}

// ---- Device input

void MultitrackSequenceRenderer::MonitorInputOnly(bool inOnly) {
    // From here on the calls are handed to the track group as they come. This class keeps no copy
    // of these settings, so the getters ask the group as well.
    GetTrackGroupRenderer()->MonitorInputOnly(inOnly);
}
void MultitrackSequenceRenderer::PumpInput(bool inOn) {
    GetTrackGroupRenderer()->SetPumpInput(inOn);
}
void MultitrackSequenceRenderer::SetIsMME(bool inIsMME) {
    GetTrackGroupRenderer()->SetIsMME(inIsMME);
}
bool MultitrackSequenceRenderer::IsMME() const {
    return GetTrackGroupRenderer()->IsMME();
}
std::int64_t MultitrackSequenceRenderer::GetTotalRecordingLatency() const {
    return GetTrackGroupRenderer()->GetTotalRecordingLatency();
}
void MultitrackSequenceRenderer::SetDeviceRecordingLatencyForSync(std::int64_t inSamples) {
    GetTrackGroupRenderer()->SetDeviceRecordingLatencyForSync(inSamples);
}
void MultitrackSequenceRenderer::SetAccountForRecordingLatencyCompensation(bool inAccount) {
    GetTrackGroupRenderer()->SetAccountForRecordingLatencyCompensation(inAccount);
}
bool MultitrackSequenceRenderer::GetAccountForRecordingLatencyCompensation() const {
    return GetTrackGroupRenderer()->GetAccountForRecordingLatencyCompensation();
}

}  // namespace vtb
