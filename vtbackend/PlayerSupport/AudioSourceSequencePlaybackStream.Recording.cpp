#include "vtbackend/PlayerSupport/AudioSourceSequencePlaybackStream.h"
#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"
#include "vtbackend/layers/vidavad/Step.h"
#include "vtbackend/layers/zedevirav/Player.h"
#include "vtbackend/PlayerSupport/PlayerAudioFileInterface.h"
#include "vtbackend/PlayerSupport/Take.h"
#include "vtbackend/rendering/AudioSourceSequenceRenderer.h"

#include <algorithm>
#include <utility>

namespace vtb {

using zodedezezuriz::AudioFormat;

// ---- The file

void AudioSourceSequencePlaybackStream::SetAudioInputSource(const vidavad::UTF16String& inPath,
                                                            zodedezezuriz::AudioSampleType inSampleType) {
    if (!TakesRecordingInput()) return;
    mInputPath = inPath;
    mInputSampleType = inSampleType;
    CreateInputSource();
}

void AudioSourceSequencePlaybackStream::CreateInputSource() {
    SetInputSource(nullptr);  // the file before may have the same name
    AudioFormat format = GetAudioFormat();
    format.SetSampleType(mInputSampleType);
    const Take::FilePtr file(new PlayerAudioFileInterface(mInputPath, format));
    const boost::intrusive_ptr<zedevirav::AudioInputSource> source(new zedevirav::AudioInputSource(format, file));
    SetInputSource(source);
    // Raised by this stream, at the end of a recording. By then there may be a source for the next one.
    source->GetAudioInputSourceReadySignal().connect(
        [this](const boost::intrusive_ptr<zedevirav::AudioFileInterface>& inReady) {
            OnAudioInputSourceReady(inReady);
        });
}

std::int32_t AudioSourceSequencePlaybackStream::GetMasterInputPortID() const {
    return mRenderer->GetMasterInputPortID();
}
void AudioSourceSequencePlaybackStream::SetMasterInputPortID(std::int32_t inPortID) {
    mRenderer->SetMasterInputPortID(inPortID);
}
boost::signals2::connection AudioSourceSequencePlaybackStream::ConnectRecordingSourceBlockSelectionReady(
    const RecordingReadySignal::slot_type& inSlot) {
    return mRecordingReady.connect(inSlot);
}

// ---- Beginning and end

void AudioSourceSequencePlaybackStream::RecordPending() {
    mInputPath.reset();  // from now on the file has audio
    const auto source = GetAudioInputSource();
    const Take::FilePtr file =
        source ? boost::dynamic_pointer_cast<PlayerAudioFileInterface>(source->GetAudioFileInterface()) : nullptr;
    AudioSequencePlaybackStream::RecordPending();
    mShiftedChannels.resize(source ? source->GetAudioFormat().GetChannelCount() : 0);
    mWritePosition = mHeardSince = kNone;
    mJoinsPlayback = JoinsPlayback();
    mJoinsPasses = mDocument->GetDuration() == 0 && GetPunchInTime() == kNone && GetPunchOutTime() == kNone;
    mTake = std::make_shared<Take>(mDocument, file);
    mRecordingEnd = kNone;
    if (IsUnderWay()) UpdateInputChannelMap();  // else its start does
    mRenderer->SetInputMonitoring(IsInputMonitoring());
    mRenderer->SetRecording(true);
}

/// The last step of the beginning: no effect refuses any more, and an older file of that name may go.
boost::intrusive_ptr<zedevirav::RealtimeMessage> AudioSourceSequencePlaybackStream::CreateRecordMessage() {
    if (mTake && mTake->GetFile()) OpenFile(*mTake->GetFile());
    return AudioSequencePlaybackStream::CreateRecordMessage();
}

void AudioSourceSequencePlaybackStream::OpenFile(PlayerAudioFileInterface& ioFile) {
    ioFile.Open();
}

void AudioSourceSequencePlaybackStream::PrepareForStopRecord() {
    if (const auto source = GetAudioInputSource()) source->PrepareForStopRecord();
}

void AudioSourceSequencePlaybackStream::StopRecord() {
    AudioSequencePlaybackStream::StopRecord();
    mRenderer->Stop();
    mRenderer->SetInputMonitoring(IsInputMonitoring());
    mRenderer->SetRecording(false);
}

// ---- The render side

bool AudioSourceSequencePlaybackStream::IsPlayedToMusic() const {
    return mJoinsPlayback || GetPunchInTime() != kNone;
}

/// It begins with what was played since the last start, jump or pause: what comes in at first may be older.
void AudioSourceSequencePlaybackStream::WriteAudioData(float** inChannels, std::int64_t inTime, std::int64_t inCount) {
    using zedevirav::HeardTimeline;
    if (!IsPlaying() || !IsRecording() || mIsPunchedOut) return;
    const HeardTimeline& heard = zedevirav::AudioDeviceRenderer::Instance().GetHeardTimeline();
    if (mHeardSince == kNone) {
        const HeardTimeline::Piece now = heard.Find(inTime);
        if (!now.isHeard) return;
        mHeardSince = now.start;
        mNextTime = kNone;
    }
    const std::int64_t start = inTime - (IsPlayedToMusic() ? heard.GetDelay() : 0), end = start + inCount;
    bool isTaken = false;
    for (std::int64_t time = std::max<std::int64_t>(std::min(start, mNextTime), mHeardSince); time < end;) {
        const HeardTimeline::Piece piece = heard.Find(time);
        const std::int64_t next = std::min(piece.end, time < start ? start : end);
        const bool isPlaced = mWritePosition == kNone || (piece.isInLoop && !mJoinsPasses);
        const std::int64_t position = isPlaced ? piece.GetPosition(time) : mWritePosition.load();
        if (piece.isHeard && time >= start)
            isTaken |= PutPlayedInput(inChannels, time - start, position, next - time);
        else if (piece.isHeard && !isPlaced)
            mWritePosition += next - time;  // its track was gone
        time = next;
    }
    mNextTime = end;
    if (!isTaken) PutAudioData(mWritePosition, 0, nullptr);
}

/// What lies outside the punch range or, because of the offset, before the document is left out. False when that is all.
bool AudioSourceSequencePlaybackStream::PutPlayedInput(float** inChannels, std::int64_t inStart,
                                                       std::int64_t inPosition, std::int64_t inCount) {
    const std::int64_t punchIn = GetPunchInTime();
    const std::int64_t first = std::max({inPosition, mInputSourceOffset.load(), punchIn == kNone ? 0 : punchIn});
    const std::int64_t end = std::min(inPosition + inCount, GetPunchOutTime());
    if (end <= first) return false;
    const std::int64_t skip = inStart + first - inPosition;
    for (std::size_t c = 0; c < mShiftedChannels.size(); ++c) mShiftedChannels[c] = inChannels[c] + skip;
    if (!PutAudioData(first, end - first, mShiftedChannels.data())) MarkDroppedSamplesDuringRecording();
    mWritePosition = end;
    return true;
}

// ---- Into the document, on the control thread

/// Edits move its place from now on, though none of it has been written yet.
void AudioSourceSequencePlaybackStream::OnRecordingBegun(std::int64_t inPosition) {
    if (mJoinsPlayback) SendPunchedInSignal(inPosition);
    OnRecorded(inPosition, 0);
}

void AudioSourceSequencePlaybackStream::OnRecorded(std::int64_t inPosition, std::int64_t) {
    std::vector<bool> channels;
    for (std::uint64_t c = 0; mInputChannelMap && c < GetNumChannels(); ++c)
        channels.push_back(mInputChannelMap[static_cast<std::ptrdiff_t>(c)] != -1);
    const std::shared_ptr<Take> take = mTake;
    if (!take) return;
    take->Grow(inPosition - mInputSourceOffset, channels, GetLoopOfTake());
    if (take == mTake) take->ReserveRoom(GetReserveEnd(take->GetEnd()));  // else a listener has ended it
}

auto AudioSourceSequencePlaybackStream::GetLoopOfTake() const -> vidavad::value_range<std::int64_t> {
    const zedevirav::PlayOrder order = MakePlayOrder();
    if (!order.Loops() || mJoinsPasses) return {};
    const std::int64_t punchIn = GetPunchInTime(), offset = mInputSourceOffset;
    const std::int64_t start = std::max({order.loopBack, offset, punchIn == kNone ? 0 : punchIn});
    return {start - offset, std::min(order.loopEnd, GetPunchOutTime()) - offset};
}

/// How long the document is made, so that it need not grow with every buffer: to the next ten seconds, or those after
/// them when these are nearly reached.
std::int64_t AudioSourceSequencePlaybackStream::GetReserveEnd(std::int64_t inEnd) const {
    const zedevirav::PlayOrder order = MakePlayOrder();
    if (order.stopsAtEnd && order.end != zedevirav::PlayOrder::kNoEnd) return order.end - mInputSourceOffset;
    if (IsStopPending() || !IsRecording() || GetLoopOfTake() != Take::Range()) return inEnd;
    constexpr std::int64_t kStepSeconds = 10, kLeastSeconds = 2;
    const std::int64_t rate = mDocument->GetSampleRate(), step = kStepSeconds * rate;
    const std::int64_t rest = step - inEnd % step;
    return inEnd + rest + (rest >= kLeastSeconds * rate ? 0 : step);
}

void AudioSourceSequencePlaybackStream::OnAudioInputSourceReady(
    const boost::intrusive_ptr<zedevirav::AudioFileInterface>& inFile) {
    const std::shared_ptr<Take> take = std::exchange(mTake, nullptr);
    if (!inFile || !take) return;
    const std::int64_t duration = mDocument->GetDuration();
    take->End();
    mRecordingEnd = take->IsEmpty() ? 0 : take->GetEnd();
    if (GetStopAtEndTime() && HasEndTime())
        SetPosition(GetEndTime());
    else if (!take->IsEmpty())
        SetPosition(mRecordingEnd);
    if (mDocument->GetDuration() < duration && GetEndTime() > mDocument->GetDuration())
        SetEndTime(mDocument->GetDuration());
    vidavad::threads::Step::Behind([take, stream = boost::intrusive_ptr<AudioSourceSequencePlaybackStream>(this)] {
        stream->mRecordingReady(take->GetStart(), take->GetEnd() - take->GetStart(), take->GetDocumentBefore());
    });
}

}  // namespace vtb
