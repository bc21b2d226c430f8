// Arming, monitoring and recording.
#include "vtbackend/rendering/MultitrackSequenceRenderer.h"
#include "vtbackend/multitrack/AudioClipTrack.h"
#include "vtbackend/multitrack/AudioSourceSequenceClip.h"
#include "vtbackend/multitrack/MultitrackSequence.h"
#include "vtbackend/rendering/RecordingStream.h"

#include <utility>

namespace vtb {

// ---- States of the tracks

void MultitrackSequenceRenderer::UpdateArmStatesAndPorts() {
    const ChangePtr change(new Change);
    for (const auto& [track, entry] : mTracks) {
        const auto* const clipTrack = dynamic_cast<const AudioClipTrack*>(track);
        if (!clipTrack) continue;
        change->AddMessage(entry.node->CreateArmForRecordMessage(clipTrack->IsArmedForRecord()));
        change->AddMessage(
            entry.node->CreateSetInputPortMessage(static_cast<std::uint32_t>(clipTrack->GetInputPortID())));
    }
    PostMessage(change);
}

// The render side knows which tracks are armed, and its list is the one that this thread may not read.
void MultitrackSequenceRenderer::SetRecording(bool inRecording) {
    PostFunction([group = GetTrackGroupRenderer(), inRecording] { group->SetRecordOnArmedTracks(inRecording); });
    AudioSequenceRenderer::SetRecording(inRecording);
}

void MultitrackSequenceRenderer::OnRecordArmedStateChanged(const AudioClipTrack& inTrack) {
    AudioRenderTrack* const node = FindNode(&inTrack);
    if (!node) return;
    const ChangePtr change(new Change);
    change->AddMessage(node->CreateArmForRecordMessage(inTrack.IsArmedForRecord()));
    if (IsRecording()) change->AddMessage(node->CreateSetRecordMessage(inTrack.IsArmedForRecord()));
    PostMessage(change);
    if (IsPlayback() && IsRunning() && inTrack.IsArmedForRecord()) PumpInput(true);
}

/// A track without an input is no longer armed, but what it records goes on.
void MultitrackSequenceRenderer::OnAudioInputAssigned(const AudioClipTrack& inTrack) {
    AudioRenderTrack* const node = FindNode(&inTrack);
    if (node && inTrack.GetInputPortID() != AudioTrack::kNoPort) PostInputPort(*node, inTrack.GetInputPortID());
}

void MultitrackSequenceRenderer::OnInputMonitoringChanged(const AudioClipTrack& inTrack) {
    if (AudioRenderTrack* const node = FindNode(&inTrack))
        PostMessage(node->CreateSetInputMonitoringModeMessage(inTrack.GetInputMonitoringMode(), false));
}

// ---- Recording streams

/// Gives render tracks their writers between two blocks. Those that wrote before end on the control side, when no block
/// knows them any more.
class MultitrackSequenceRenderer::SetWritersMessage : public zedevirav::RealtimeMessage {
public:
    struct Writer {
        AudioRenderTrack::Ptr node;
        RecordingStreamPtr stream;
    };

    SetWritersMessage(std::vector<Writer> inWriters, StreamsByTrack inReplaced)
        : mWriters(std::move(inWriters)), mReplaced(std::move(inReplaced)) {}

    Result ExecuteOnRealtimeThread() override {
        for (const Writer& writer : mWriters)
            writer.node->SetContentWriter(writer.stream ? writer.stream->GetContentWriter() : nullptr);
        return kFinished;
    }

private:
    const std::vector<Writer> mWriters;
    const StreamsByTrack mReplaced;
};

void MultitrackSequenceRenderer::SetWriters(StreamsByTrack inStreams) {
    std::vector<SetWritersMessage::Writer> writers;
    for (const auto& [track, entry] : mTracks) {
        if (!dynamic_cast<const AudioClipTrack*>(track)) continue;
        const auto found = inStreams.find(track);
        writers.push_back({entry.node, found == inStreams.end() ? nullptr : found->second});
    }
    mRecordingStreams.swap(inStreams);
    PostMessage(new SetWritersMessage(std::move(writers), std::move(inStreams)));
    if (!IsRunning()) PumpMessages();
}

/// An undo brings back a track that is recording.
void MultitrackSequenceRenderer::ResumeRecording(const AudioTrack& inTrack) {
    if (!mRecordingStreams.contains(&inTrack)) return;
    SetWriters(mRecordingStreams);
    OnRecordArmedStateChanged(static_cast<const AudioClipTrack&>(inTrack));
}

void MultitrackSequenceRenderer::SetRecordingStreams(const RecordingStreams& inStreams) {
    StreamsByTrack streams;
    for (const RecordingStreamPtr& stream : inStreams) {
        const auto track = boost::dynamic_pointer_cast<AudioClipTrack>(mSequence->TrackForClip(stream->GetClip()));
        if (track) streams[track.get()] = stream;
    }
    SetWriters(std::move(streams));
}

void MultitrackSequenceRenderer::SetTrackRecordingStream(const AudioClipTrackPtr& inTrack,
                                                         const RecordingStreamPtr& inStream) {
    StreamsByTrack streams = mRecordingStreams;
    streams[inTrack.get()] = inStream;
    SetWriters(std::move(streams));
}

/// The clip ends where its audio does, as soon as that is known.
void MultitrackSequenceRenderer::PunchOutRecordingStream(const RecordingStreamPtr& inStream) {
    inStream->GetClip()->SetPunchedOutManually(true);
    inStream->PunchOut();
}

void MultitrackSequenceRenderer::ClearContentWriters() {
    SetWriters({});
}

}  // namespace vtb
