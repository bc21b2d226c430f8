#include "vtbackend/PlayerSupport/MultitrackSequencePlaybackStream.h"

#include "vtbackend/multitrack/AudioClipTrack.h"
#include "vtbackend/multitrack/AudioSourceSequenceClip.h"
#include "vtbackend/multitrack/AudioTrackGroup.h"
#include "vtbackend/multitrack/MultitrackSequence.h"
#include "vtbackend/PlayerSupport/AudioSourceSequenceClipPlaybackStream.h"
#include "vtbackend/PlayerSupport/MultitrackSequencePrefetchStream.h"
#include "vtbackend/rendering/MultitrackSequenceRenderer.h"

#include <mutex>
#include <set>
#include <utility>

namespace vtb {

using vidavad::threads::RecursiveMutex;

MultitrackSequencePlaybackStream::MultitrackSequencePlaybackStream(
    DocumentPtr inDocument, boost::intrusive_ptr<MultitrackSequencePrefetchStream> inPrefetchStream,
    std::int64_t inBlockSize)
    : AudioSequencePlaybackStream(inPrefetchStream),
      mDocument(std::move(inDocument)),
      mSessionPrefetchStream(std::move(inPrefetchStream)) {
    SetAudioFormat(mDocument->GetAudioFormat());
    Init(mDocument->GetSampleRate(), inBlockSize, {}, mDocument->GetDuration());
    mRenderer = MultitrackSequenceRenderer::Create(mDocument, mSessionPrefetchStream, kRenderingContext_Playback);
    SetAudioSequenceRenderer(mRenderer);
    ConnectDocument();
    SetCanPunchIn(true);
    SetCanPunchOut(true);
}

boost::intrusive_ptr<MultitrackSequenceRenderer> MultitrackSequencePlaybackStream::GetMultitrackSequenceRenderer()
    const {
    return mRenderer;
}

void MultitrackSequencePlaybackStream::ConnectDocument() {
    const auto follow = [this](boost::signals2::connection inConnection) { mConnections.emplace_back(inConnection); };
    follow(mDocument->ConnectDurationChanged([this](std::int64_t, std::int64_t) { OnDurationChanged(); }));
    follow(mDocument->ConnectContentDurationChanged([this](std::int64_t, std::int64_t) { OnDurationChanged(); }));
}

// ---- Transport

void MultitrackSequencePlaybackStream::PreRollMedia() {
    if (mRenderer->IsRunning()) mRenderer->Stop();
    PlayClips();
    mRenderer->UpdateTrackInitialDelayForClips();
    AudioPlaybackStream::PreRollMedia();
    for (const RecordingStreamPtr& stream : mRecordingStreams) stream->PreRollMedia();
}

/// A clip that is being recorded keeps nobody waiting for what it had before.
void MultitrackSequencePlaybackStream::PlayClips() {
    std::set<boost::intrusive_ptr<AudioClip>> recorded;
    for (const RecordingStreamPtr& stream : mRecordingStreams)
        if (stream->GetRecordingEndTime() == kInvalidPunchTime) recorded.insert(stream->GetClip());
    mSessionPrefetchStream->ReadAllClipsBut(recorded);
    mRenderer->PlayAllClipsBut(recorded);
}

void MultitrackSequencePlaybackStream::Start() {
    const RecursiveMutex::ScLocker lock(mStreamLock, "vtb::MultitrackSequencePlaybackStream::Start");
    for (const RecordingStreamPtr& stream : mRecordingStreams) stream->Start();
    mRenderer->UpdateTrackInitialDelayForClips();
    if (IsInputMonitoring()) mRenderer->MonitorInputOnly(false);
    if (IsArmedForRecord()) mRenderer->PumpInput(true);
    AudioSequencePlaybackStream::Start();
    AudioPlaybackStream::Start();
}

void MultitrackSequencePlaybackStream::Stop(bool inNotify) {
    const RecursiveMutex::ScLocker lock(mStreamLock, "vtb::MultitrackSequencePlaybackStream::Stop");
    AudioSequencePlaybackStream::Stop(inNotify);
    for (const RecordingStreamPtr& stream : mRecordingStreams) stream->Stop(inNotify);
    mRenderer->SetRecording(false);
    mRenderer->PumpInput(false);
    mRenderer->ClearContentWriters();
}

void MultitrackSequencePlaybackStream::StopSynchronous() {
    AudioPlaybackStream::StopSynchronous();
    PassThroughRecordingFinishedGate(nullptr);
    for (const RecordingStreamPtr& stream : mRecordingStreams) stream->StopSynchronous();
    mTakeReady.clear();
    mRecordingStreams.clear();
    RunWaitingMessages();
}

/// Musicians hear themselves meanwhile.
void MultitrackSequencePlaybackStream::Pause() {
    AudioSequencePlaybackStream::Pause();
    if (IsInputMonitoring()) SetInputMonitoring(true);
}

void MultitrackSequencePlaybackStream::Unpause() {
    mRenderer->MonitorInputOnly(false);
    mRenderer->SetRecording(IsRecording());
    AudioSequencePlaybackStream::Unpause();
}

/// Whoever has scrubbed in a pause hears the input again.
void MultitrackSequencePlaybackStream::StopScrubbing() {
    AudioSequencePlaybackStream::StopScrubbing();
    if (IsPaused() && IsInputMonitoring()) SetInputMonitoring(true);
}

void MultitrackSequencePlaybackStream::FollowOrder(const zedevirav::PlayOrder& inOrder) {
    AudioSequencePlaybackStream::FollowOrder(inOrder);
    if (!IsRecording()) return;  // the last samples of a take come in as they were played
    for (const RecordingStreamPtr& stream : mRecordingStreams) stream->FollowSession(inOrder);
}

void MultitrackSequencePlaybackStream::Flush() {
    if (IsPaused()) return;
    AudioPlaybackStream::Flush();
    for (const RecordingStreamPtr& stream : mRecordingStreams) stream->Flush();
}

// ---- Length, and loops that end with the content

bool MultitrackSequencePlaybackStream::HonorLoopOnContentDuration() const {
    const std::int64_t content = mDocument->GetContentDuration();
    return GetLoopOnContentDuration() && IsLooping() && GetSelectionStart() == GetSelectionEnd() &&
           !(GetStartTime() > content && GetLoopBackTime() > content);
}

std::int64_t MultitrackSequencePlaybackStream::GetDuration() const {
    const std::int64_t content = HonorLoopOnContentDuration() ? mDocument->GetContentDuration() : 0;
    return content != 0 ? content : mDocument->GetDuration();
}

void MultitrackSequencePlaybackStream::OnDurationChanged() {
    SetDuration(GetDuration());
}

// ---- The device thread

bool MultitrackSequencePlaybackStream::GetAudioDataImpl(int inSource, std::int64_t inPosition, std::int64_t inCount,
                                                        float*** outBuffers) {
    if (!mStreamLock.TryLock("vtb::MultitrackSequencePlaybackStream::GetAudioDataImpl")) return false;
    const vidavad::threads::ScLock lock(mStreamLock, std::adopt_lock);
    AudioSequencePlaybackStream::GetAudioDataImpl(inSource, inPosition, inCount, outBuffers);
    return (IsStreamReady() || IsInputMonitoring()) && Render(inPosition, inCount);
}

bool MultitrackSequencePlaybackStream::GetTrackMeterValues(std::int32_t inTrackID, std::int64_t inPosition,
                                                           float* outValues, std::int32_t inCount) {
    return mDocument->GetTrackMeterValues(inTrackID, inPosition, outValues, inCount);
}

}  // namespace vtb
