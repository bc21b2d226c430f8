// Recording into clips, and monitoring of the input while nothing plays.
#include "vtbackend/PlayerSupport/MultitrackSequencePlaybackStream.h"
#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"
#include "vtbackend/layers/zedevirav/Player.h"
#include "vtbackend/multitrack/AudioClipTrack.h"
#include "vtbackend/multitrack/AudioSourceSequenceClip.h"
#include "vtbackend/multitrack/AudioTrackGroup.h"
#include "vtbackend/multitrack/ClipMove.h"
#include "vtbackend/multitrack/MultitrackSequence.h"
#include "vtbackend/PlayerSupport/AudioSourceSequenceClipPlaybackStream.h"
#include "vtbackend/rendering/MultitrackSequenceRenderer.h"

#include <algorithm>
#include <utility>

namespace vtb {

using vidavad::threads::RecursiveMutex;
using zedevirav::RealtimeMessage;
using zedevirav::RealtimeMultiMessage;

namespace {

void MoveClip(MultitrackSequence& ioSession, const AudioSourceSequenceClip::Ptr& inClip, std::int64_t inStart) {
    const boost::intrusive_ptr<Track> track = ioSession.TrackForClip(inClip);
    if (!track || inClip->GetStartTime() == inStart) return;
    const ClipMove::Ptr move(new ClipMove(inClip, track));
    move->destStart = inStart;
    move->destEnd = inStart + inClip->GetDuration();
    ioSession.MoveClips({move});
}

}  // namespace

// ---- What records

auto MultitrackSequencePlaybackStream::GetArmedTracks() const -> std::vector<AudioClipTrackPtr> {
    const auto group = mDocument->GetAudioTrackGroup();
    std::vector<AudioClipTrackPtr> tracks(group->AudioClipTrackBegin(), group->AudioClipTrackEnd());
    std::erase_if(tracks, [](const AudioClipTrackPtr& inTrack) { return !inTrack->IsArmedForRecord(); });
    return tracks;
}

bool MultitrackSequencePlaybackStream::CanRecord() const {
    return mDocument->GetAudioTrackGroup()->GetAudioClipTrackCount() > 0;
}

bool MultitrackSequencePlaybackStream::IsArmedForRecord() const {
    return !GetArmedTracks().empty();
}

void MultitrackSequencePlaybackStream::PrepareForRecord() {
    mTakeReady.clear();
    mRecordingStreams.clear();
    for (const AudioClipTrackPtr& track : GetArmedTracks())
        if (auto stream = PrepareTrackForRecord(track)) mRecordingStreams.push_back(std::move(stream));
}

/// Null without an armed clip. Of several the last one records, and the others keep what they have.
auto MultitrackSequencePlaybackStream::PrepareTrackForRecord(const AudioClipTrackPtr& inTrack) -> RecordingStreamPtr {
    std::vector<ClipPtr> clips;
    inTrack->GetAudioSourceSequenceClips(clips);
    const auto last =
        std::find_if(clips.rbegin(), clips.rend(), [](const ClipPtr& inClip) { return inClip->IsArmedForRecord(); });
    return last == clips.rend() ? nullptr : PrepareClipForRecord(*inTrack, *last);
}

/// The take lies where it was played. A clip without audio moves there; any other stays, and what was played before its
/// start or its punch-in is not recorded.
void MultitrackSequencePlaybackStream::PlaceTake(AudioSourceSequenceClipPlaybackStream& ioStream,
                                                 const AudioSourceSequenceClip& inClip) const {
    const bool isEmpty = inClip.GetTrueAudioSourceSequence()->GetDuration() == 0;
    if (isEmpty && !inClip.HasPunchIn() && !inClip.HasPunchOut()) {
        ioStream.ConnectPunchedIn([document = mDocument, stream = &ioStream](std::int64_t inPosition) {
            stream->SetAudioInputSourceOffset(inPosition);
            MoveClip(*document, stream->GetClip(), inPosition);
        });
        return;
    }
    const std::int64_t start = inClip.GetStartTime();
    ioStream.SetPunchInTime(start);
    if (inClip.HasPunchOut()) ioStream.SetPunchOutTime(start + inClip.GetDuration());
    ioStream.SetAudioInputSourceOffset(start - inClip.GetContentInPoint());
}

auto MultitrackSequencePlaybackStream::PrepareClipForRecord(const AudioClipTrack& inTrack, const ClipPtr& inClip)
    -> RecordingStreamPtr {
    const zodedezezuriz::AudioFormat& format = inClip->GetAudioFormat();
    const RecordingStreamPtr stream(new AudioSourceSequenceClipPlaybackStream(
        inClip, nullptr, format.GetSampleRate(), GetSampleSize(), static_cast<int>(format.GetChannelCount())));
    stream->SetInputOnly(true);
    stream->SetMasterInputPortID(inTrack.GetInputPortID());
    stream->SetInputLayout(inTrack.GetAudioFormat().GetChannelLayout());
    stream->FollowSession(MakePlayOrder());
    stream->SetAudioInputSource(inClip->GetRecordedFilePath(), inClip->GetRecordingSampleType());

    PlaceTake(*stream, *inClip);
    inClip->SetPunchedOutManually(false);
    // Before anybody else hears of it: the next recording may begin then.
    mTakeReady.emplace_back(stream->GetAudioInputSource()->GetAudioInputSourceReadySignal().connect(
        [this, stream = stream.get(), length = inClip->GetDuration()](const auto&) {
            TrimRecordedClip(*stream, stream->GetRecordingEndTime(), length);
            if (IsUnderWay()) PlayClips();
        }));

    stream->RecordPending();
    return stream;
}

/// While it records, a clip grows ahead of its audio, over what lies behind it. One that is punched out by hand ends
/// with what was recorded; any other keeps the length that it had at least. Whoever has read it reads it anew.
void MultitrackSequencePlaybackStream::TrimRecordedClip(const AudioSourceSequenceClipPlaybackStream& inStream,
                                                        std::int64_t inRecordedEnd, std::int64_t inLengthBefore) {
    const ClipPtr clip = inStream.GetClip();
    const bool keepsLength = !inStream.IsPunchedOut() || inRecordedEnd == 0;
    const std::int64_t recorded = inRecordedEnd - clip->GetContentInPoint();
    const std::int64_t length = keepsLength ? std::max(recorded, inLengthBefore) : recorded;
    clip->TrimTo(clip->GetStartTime(), clip->GetStartTime() + length);
}

// ---- Transport

/// What earlier recordings have left to do is done first: it changes the clips.
void MultitrackSequencePlaybackStream::RecordPending() {
    PassThroughRecordingFinishedGate(nullptr);
    mJoinsPlayback = IsUnderWay();
    PrepareForRecord();
    if (mJoinsPlayback && !mRecordingStreams.empty())
        mPunchIn = mRecordingStreams.front()->ConnectPunchedIn(
            [this](std::int64_t inPosition) { SendPunchedInSignal(inPosition); });
    mRenderer->SetRecording(true);
    Playable::RecordPending();
}

void MultitrackSequencePlaybackStream::Record() {
    Playable::Record();
    for (const RecordingStreamPtr& stream : mRecordingStreams) {
        stream->Record();
        if (mJoinsPlayback) stream->Start();
    }
    mRenderer->SetRecordingStreams({mRecordingStreams.begin(), mRecordingStreams.end()});
}

void MultitrackSequencePlaybackStream::StopRecord() {
    for (const RecordingStreamPtr& stream : mRecordingStreams) {
        stream->Stop(true);
        stream->StopRecord();
    }
    AudioPlaybackStream::StopRecord();
    if (!IsPlaying()) return;
    mRenderer->SetRecording(false);
    mRenderer->ClearContentWriters();
}

boost::intrusive_ptr<RealtimeMessage> MultitrackSequencePlaybackStream::CreateRecordMessage() {
    const boost::intrusive_ptr<RealtimeMultiMessage> bundle(new RealtimeMultiMessage(mRecordingStreams.size()));
    for (const RecordingStreamPtr& stream : mRecordingStreams) bundle->AddMessage(stream->CreateRecordMessage());
    return bundle;
}

void MultitrackSequencePlaybackStream::PassThroughRecordingFinishedGate(
    boost::intrusive_ptr<zedevirav::RealtimeMessageQueue> inQueue) {
    for (const RecordingStreamPtr& stream : mRecordingStreams) stream->PassThroughRecordingFinishedGate(inQueue);
}

bool MultitrackSequencePlaybackStream::HasRoomForRecording(std::int64_t inCount) const {
    return std::all_of(mRecordingStreams.begin(), mRecordingStreams.end(),
                       [=](const RecordingStreamPtr& inStream) { return inStream->HasRoomForRecording(inCount); });
}

// ---- Single clips, while it records

void MultitrackSequencePlaybackStream::PunchInRecordingStreamForClip(const AudioClipTrackPtr& inTrack,
                                                                     const ClipPtr& inClip) {
    const auto records = [&](const auto& inStream) {
        return inStream->GetClip() == inClip && !inStream->IsPunchedOut();
    };
    if (!IsRecording() || !inTrack->IsArmedForRecord() || std::ranges::any_of(mRecordingStreams, records)) return;
    const RecordingStreamPtr stream = PrepareClipForRecord(*inTrack, inClip);
    stream->Record();
    stream->Start();
    GetMessageQueue()->Post(stream->CreateRecordMessage());
    mRenderer->SetTrackRecordingStream(inTrack, stream);
    mRecordingStreams.push_back(stream);
}

void MultitrackSequencePlaybackStream::PunchOutRecordingStreamForClip(const ClipPtr& inClip) {
    if (!IsRecording()) return;
    FetchInput();
    for (const RecordingStreamPtr& stream : mRecordingStreams)
        if (stream->GetClip() == inClip) mRenderer->PunchOutRecordingStream(stream);
}

// ---- Input

/// While nothing plays, the renderer runs only for the input. Whoever scrubs hears the session until he lets go.
void MultitrackSequencePlaybackStream::SetInputMonitoring(bool inMonitoring) {
    const RecursiveMutex::ScLocker lock(mStreamLock, "vtb::MultitrackSequencePlaybackStream::SetInputMonitoring");
    const bool isAtRest = !IsUnderWay();
    if (IsHeld() || (isAtRest && !IsScrubbing())) {
        if (mRenderer->IsRunning()) mRenderer->Stop();
        if (isAtRest && inMonitoring)
            mRenderer->ClearContentWriters();
        else
            mRenderer->SetRecording(false);
        mRenderer->MonitorInputOnly(inMonitoring);
        if (inMonitoring || IsRecording())
            mRenderer->Start(GetStartTime(), GetEndTime(), 0, zedevirav::AudioDeviceRenderer::kMaxProcessingBlockSize,
                             false, false);
    }
    AudioPlaybackStream::SetInputMonitoring(inMonitoring);
}

}  // namespace vtb
