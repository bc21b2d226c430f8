// Arming, monitoring and recording.
#include "vtbackend/rendering/MultitrackSequenceRenderer.h"
#include "vtbackend/multitrack/AudioClipTrack.h"
#include "vtbackend/multitrack/AudioSourceSequenceClip.h"
#include "vtbackend/multitrack/ClipMove.h"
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
    using Callback = boost::function<void(std::int64_t)>;

    SetWritersMessage(AudioTrackGroupRenderer::Ptr inGroup, std::vector<Writer> inWriters, StreamsByTrack inReplaced,
                      Callback inOnAttached)
        : mGroup(std::move(inGroup)),
          mWriters(std::move(inWriters)),
          mReplaced(std::move(inReplaced)),
          mOnAttached(std::move(inOnAttached)) {}

    Result ExecuteOnRealtimeThread() override {
        for (const Writer& writer : mWriters)
            writer.node->SetContentWriter(writer.stream ? writer.stream->GetContentWriter() : nullptr);
        mPosition = mGroup->GetRecordingPosition();
        return kGoOn;
    }
    Result ExecuteOnControlThread() override {
        if (mOnAttached) mOnAttached(mPosition);
        return kFinished;
    }

private:
    const AudioTrackGroupRenderer::Ptr mGroup;
    const std::vector<Writer> mWriters;
    const StreamsByTrack mReplaced;
    const Callback mOnAttached;
    std::int64_t mPosition = 0;
};

void MultitrackSequenceRenderer::SetWriters(StreamsByTrack inStreams,
                                            boost::function<void(std::int64_t)> inOnAttached) {
    std::vector<SetWritersMessage::Writer> writers;
    for (const auto& [track, entry] : mTracks) {
        if (!dynamic_cast<const AudioClipTrack*>(track)) continue;
        const auto found = inStreams.find(track);
        writers.push_back({entry.node, found == inStreams.end() ? nullptr : found->second});
    }
    mRecordingStreams.swap(inStreams);
    PostMessage(new SetWritersMessage(GetTrackGroupRenderer(), std::move(writers), std::move(inStreams),
                                      std::move(inOnAttached)));
    if (!IsRunning()) PumpMessages();
}

/// An undo brings back a track that is recording.
void MultitrackSequenceRenderer::ResumeRecording(const AudioTrack& inTrack) {
    if (!mRecordingStreams.contains(&inTrack)) return;
    SetWriters(mRecordingStreams, {});
    OnRecordArmedStateChanged(static_cast<const AudioClipTrack&>(inTrack));
}

void MultitrackSequenceRenderer::SetRecordingStreams(const RecordingStreams& inStreams, bool inIsPlaying) {
    StreamsByTrack streams;
    for (const RecordingStreamPtr& stream : inStreams) {
        if (inIsPlaying) stream->Start();
        const auto track = boost::dynamic_pointer_cast<AudioClipTrack>(mSequence->TrackForClip(stream->GetClip()));
        if (track) streams[track.get()] = stream;
    }
    if (!inIsPlaying) return SetWriters(std::move(streams), {});
    SetWriters(std::move(streams), [renderer = Ptr(this), inStreams](std::int64_t inPosition) {
        renderer->PlaceRecordedClips(inStreams, inPosition);
        renderer->mPunchedIn(inPosition);
    });
}

void MultitrackSequenceRenderer::SetTrackRecordingStream(const AudioClipTrackPtr& inTrack,
                                                         const RecordingStreamPtr& inStream) {
    StreamsByTrack streams = mRecordingStreams;
    streams[inTrack.get()] = inStream;
    if (!inStream) return SetWriters(std::move(streams), {});
    inStream->Start();
    SetWriters(std::move(streams), [renderer = Ptr(this), inStream](std::int64_t inPosition) {
        renderer->PlaceRecordedClips({inStream}, inPosition);
    });
}

/// The clip ends where its audio does, as soon as that is known.
void MultitrackSequenceRenderer::PunchOutRecordingStream(const RecordingStreamPtr& inStream) {
    inStream->GetClip()->SetPunchedOutManually(true);
    inStream->PunchOut();
}

void MultitrackSequenceRenderer::ClearContentWriters() {
    SetWriters({}, {});
}

void MultitrackSequenceRenderer::PlaceRecordedClips(const RecordingStreams& inStreams, std::int64_t inStart) {
    ClipMoves moves;
    for (const RecordingStreamPtr& stream : inStreams) {
        const boost::intrusive_ptr<Clip> clip = stream->GetClip();
        const boost::intrusive_ptr<Track> track = mSequence->TrackForClip(clip);
        if (!track || clip->GetStartTime() == inStart) continue;
        const boost::intrusive_ptr<ClipMove> move(new ClipMove(clip, track));
        move->destStart = inStart;
        move->destEnd = inStart + clip->GetDuration();
        moves.push_back(move);
    }
    mSequence->MoveClips(moves);
}

boost::signals2::connection MultitrackSequenceRenderer::ConnectPunchedIn(const PunchedInSignal::slot_type& inSlot) {
    return mPunchedIn.connect(inSlot);
}

}  // namespace vtb
