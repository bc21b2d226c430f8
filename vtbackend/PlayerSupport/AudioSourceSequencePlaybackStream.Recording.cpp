#include "vtbackend/PlayerSupport/AudioSourceSequencePlaybackStream.h"
#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"
#include "vtbackend/layers/vidavad/Step.h"
#include "vtbackend/PlayerSupport/PlayerAudioFileInterface.h"
#include "vtbackend/PlayerSupport/Take.h"
#include "vtbackend/rendering/AudioSourceSequenceRenderer.h"

#include <algorithm>
#include <utility>

namespace vtb {

using zedevirav::RealtimeMessage;
using zedevirav::RealtimeMultiMessage;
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
    mWritePosition = kNone;
    mIsRecordedToMusic = IsUnderWay() || GetPunchInTime() != kNone;
    mTake = std::make_shared<Take>(mDocument, file);
    mRecordingEnd = kNone;
    if (IsUnderWay()) UpdateInputChannelMap();  // else its start does
    mRenderer->SetInputMonitoring(IsInputMonitoring());
    mRenderer->SetRecording(true);
}

/// Finds out on the render side where input is being recorded, and tells the listeners of the stream.
class AudioSourceSequencePlaybackStream::GetPunchInMessage : public RealtimeMessage {
public:
    explicit GetPunchInMessage(boost::intrusive_ptr<AudioSourceSequencePlaybackStream> inStream)
        : mStream(std::move(inStream)) {}

    Result ExecuteOnRealtimeThread() override {
        mPosition = mStream->mWritePosition;
        return kGoOn;
    }
    Result ExecuteOnControlThread() override {
        if (mPosition == kNone) return mStream->IsStopped() ? kFinished : kGoOn;
        mStream->SendPunchedInSignal(mPosition);
        return kFinished;
    }

private:
    const boost::intrusive_ptr<AudioSourceSequencePlaybackStream> mStream;
    std::int64_t mPosition = kNone;
};

/// The last step of the beginning: no effect refuses any more, and an older file of that name may go.
boost::intrusive_ptr<RealtimeMessage> AudioSourceSequencePlaybackStream::CreateRecordMessage() {
    if (mTake && mTake->GetFile()) OpenFile(*mTake->GetFile());
    const boost::intrusive_ptr<RealtimeMultiMessage> bundle(new RealtimeMultiMessage(2));
    bundle->AddMessage(new RecordMessage(this));
    if (IsPlaying()) bundle->AddMessage(new GetPunchInMessage(this));
    return bundle;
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

/// The position is what was heard when the input was played. Without music, nothing of it is left out.
void AudioSourceSequencePlaybackStream::WriteAudioData(float** inChannels, std::int64_t inPosition,
                                                       std::int64_t inCount) {
    if (mWritePosition == kNone)
        mWritePosition = inPosition + (mIsRecordedToMusic ? 0 : mRenderer->GetTrackGroupRenderer()->GetInputDelay());
    if (IsPlaying() && IsRecording() && !IsPaused() && !mIsPunchedOut) PutPunchedAudioData(inChannels, inCount);
    mWritePosition += inCount;
}

/// Before playback began, nobody played to it.
std::int64_t AudioSourceSequencePlaybackStream::GetFirstPosition() const {
    const std::int64_t punchIn = GetPunchInTime();
    if (punchIn != kNone || !mIsRecordedToMusic) return punchIn;
    return IsLooping() ? GetLoopBackTime() : GetStartTime();
}

/// A block with the punch-in inside goes on to its end, even when it has the punch-out inside as well.
void AudioSourceSequencePlaybackStream::PutPunchedAudioData(float** inChannels, std::int64_t inCount) {
    const std::int64_t position = mWritePosition, end = position + inCount;
    const std::int64_t first = GetFirstPosition(), punchOut = GetPunchOutTime();
    const bool hasFirst = first != kNone, hasPunchOut = punchOut != kNone && !IsLooping();
    if (hasFirst && end <= first) return;
    if (hasPunchOut && position >= punchOut) return;

    std::int64_t skip = 0, count = inCount;
    if (hasFirst && position <= first)
        skip = first - position;
    else if (hasPunchOut && punchOut <= end)
        count = punchOut - position;
    if (!PutAudioDataFrom(inChannels, skip, position + skip, count - skip)) MarkDroppedSamplesDuringRecording();
}

/// What the offset moves to before the document is left out as well.
bool AudioSourceSequencePlaybackStream::PutAudioDataFrom(float** inChannels, std::int64_t inSkip,
                                                         std::int64_t inPosition, std::int64_t inCount) {
    const std::int64_t position = inPosition - mInputSourceOffset;
    const std::int64_t before = std::clamp<std::int64_t>(-position, 0, inCount), skip = inSkip + before;
    if (skip < 1) return PutAudioData(position, inCount, inChannels);
    for (std::size_t c = 0; c < mShiftedChannels.size(); ++c) mShiftedChannels[c] = inChannels[c] + skip;
    return PutAudioData(position + before, inCount - before, mShiftedChannels.data());
}

// ---- Into the document, on the control thread

void AudioSourceSequencePlaybackStream::OnRecorded(std::int64_t inPosition, std::int64_t) {
    std::vector<bool> channels;
    for (std::uint64_t c = 0; mInputChannelMap && c < GetNumChannels(); ++c)
        channels.push_back(mInputChannelMap[static_cast<std::ptrdiff_t>(c)] != -1);
    const std::shared_ptr<Take> take = mTake;
    if (!take) return;
    take->Grow(inPosition, channels);
    if (take == mTake) take->ReserveRoom(GetReserveEnd(take->GetEnd()));  // else a listener has ended it
}

/// How long the document is made, so that it need not grow with every buffer: to the next ten seconds, or those after
/// them when these are nearly reached.
std::int64_t AudioSourceSequencePlaybackStream::GetReserveEnd(std::int64_t inEnd) const {
    if (GetStopAtEndTime() && HasEndTime()) return GetEndTime();
    if (IsStopPending() || !IsRecording()) return inEnd;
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
    mRecordingEnd = take->GetEnd();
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
