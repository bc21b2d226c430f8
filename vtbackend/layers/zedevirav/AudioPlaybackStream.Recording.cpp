#include "vtbackend/layers/zedevirav/AudioRecording.h"
#include "vtbackend/layers/zedevirav/Streams.h"

#include <new>
#include <utility>

namespace zedevirav {

// ---- The file

AudioInputSource::AudioInputSource(const zodedezezuriz::AudioChannelLayout& inLayout, std::int64_t inSampleRate,
                                   boost::intrusive_ptr<AudioFileInterface> inFile)
    : AudioInputSource(zodedezezuriz::AudioFormat::CreateAudioFormat(inLayout, static_cast<std::int32_t>(inSampleRate)),
                       std::move(inFile)) {}

AudioInputSource::AudioInputSource(const zodedezezuriz::AudioFormat& inFormat,
                                   boost::intrusive_ptr<AudioFileInterface> inFile)
    : mFormat(inFormat), mFile(std::move(inFile)) {}

void AudioInputSource::Start() {
    mWritesSoon = false;
    if (mFile && mFile->GetSampleCount() > 0) mFile->Reset();
}

void AudioInputSource::PrepareForStopRecord() {
    mWritesSoon = true;
}

bool AudioInputSource::Write(std::int64_t inPosition, std::int64_t inCount, const std::vector<float*>& inChannels) {
    return mFile && mFile->WriteChannels(inPosition, inCount, inChannels);
}

void AudioInputSource::EndFile() {
    if (mFile) mFile->EndWrite();
}

// ---- The stream

void AudioPlaybackStream::SetInputSource(boost::intrusive_ptr<AudioInputSource> inSource) {
    mInputSource = std::move(inSource);
}

bool AudioPlaybackStream::CanRecord() const {
    return mInputSource != nullptr;
}

bool AudioPlaybackStream::IsArmedForRecord() const {
    return CanRecord();
}

bool AudioPlaybackStream::WantsAllAvailableInputs() const {
    return false;
}

/// What the recording before has left to do is done first.
void AudioPlaybackStream::RecordPending() {
    if (mRecording) {
        mRecording->End();
        PassThroughRecordingFinishedGate(nullptr);
    }
    PlaybackStreamTemplate::RecordPending();
    if (!mInputSource) return;
    mInputSource->Start();
    mRecordingBefore = std::exchange(mRecording, std::make_shared<AudioRecording>(mInputSource));
    mRecordingInput = mRecording.get();
}

bool AudioPlaybackStream::PutAudioData(std::int64_t inPosition, std::int64_t inCount, float* const* inChannels) {
    AudioRecording* const recording = mRecordingInput;
    return !recording || recording->Put(inPosition, inCount, inChannels);
}

void AudioPlaybackStream::FetchInput() {}

bool AudioPlaybackStream::HasRoomForRecording(std::int64_t inCount) const {
    return !mRecording || mRecording->HasRoom(inCount);
}

/// The stream records until the last samples are where they belong.
void AudioPlaybackStream::StopRecord() {
    if (mRecording && mIsRecording)
        mRecording->End();
    else
        PlaybackStreamTemplate::StopRecord();
}

void AudioPlaybackStream::OnRecorded(std::int64_t, std::int64_t) {}

/// True when the recording is over.
bool AudioPlaybackStream::FollowRecording(AudioRecording& ioRecording) {
    const bool hasEnded = ioRecording.HasEnded();  // asked first: nothing is written afterwards
    const std::int64_t written = ioRecording.GetWritten(), told = ioRecording.told.exchange(written);
    try {
        if (written > told) OnRecorded(ioRecording.GetStart() + told, written - told);
    } catch (...) {
        ioRecording.told = told;  // it hears of them with the next ones
        throw;
    }
    if (!hasEnded || ioRecording.isOver.exchange(true)) return hasEnded;
    AudioInputSource& source = ioRecording.GetSource();
    try {
        source.GetAudioInputSourceReadySignal()(source.GetAudioFileInterface());
    } catch (const std::bad_alloc&) {
        ioRecording.isOver = false;  // it ends when there is memory again
        throw;
    }
    PlaybackStreamTemplate::StopRecord();
    return true;
}

void AudioPlaybackStream::PassThroughRecordingFinishedGate(boost::intrusive_ptr<RealtimeMessageQueue>) {
    const std::shared_ptr<AudioRecording> recording = mRecording;
    if (!recording || !recording->IsEnding()) return;
    recording->WaitForEnd();
    FollowRecording(*recording);
}

boost::intrusive_ptr<RealtimeMessage> AudioPlaybackStream::CreateRecordMessage() {
    return new RecordMessage(this);
}

boost::intrusive_ptr<RealtimeMessage> AudioPlaybackStream::CreatePostMessageOnRecordingQueueMessage(
    boost::intrusive_ptr<RealtimeMessage> inMessage) {
    return new PostMessageToQueueMessage(std::move(inMessage), GetMessageQueue());
}

// ---- The message

AudioPlaybackStream::RecordMessage::RecordMessage(boost::intrusive_ptr<AudioPlaybackStream> inStream)
    : mStream(std::move(inStream)), mRecording(mStream->mRecording) {}

AudioPlaybackStream::RecordMessage::~RecordMessage() = default;

RealtimeMessage::Result AudioPlaybackStream::RecordMessage::ExecuteOnControlThread() {
    return !mRecording || mStream->FollowRecording(*mRecording) ? kFinished : kGoOn;
}

}  // namespace zedevirav
