#include "vtbackend/layers/lumaudiodevice/AudioDevice.h"
#include "vtbackend/layers/vidavad/Executors.h"
#include "vtbackend/layers/vidavad/Step.h"
#include "vtbackend/layers/zedevirav/AudioRecording.h"
#include "vtbackend/layers/zedevirav/Streams.h"

#include <mutex>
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
    if (mFile && (mHasFileEnded.exchange(false) || mFile->GetSampleCount() > 0)) mFile->Reset();
}

bool AudioInputSource::Write(std::int64_t inPosition, std::int64_t inCount, const std::vector<float*>& inChannels) {
    return mFile && mFile->WriteChannels(inPosition, inCount, inChannels);
}

void AudioInputSource::EndFile() {
    mHasFileEnded = true;
    if (mFile) mFile->EndWrite();
}

// ---- The stream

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

void AudioPlaybackStream::FetchInput() {
    const auto input = lumaudiodevice::GetCurrentStream(true);
    if (!input || input->GetNumSamplesKept() == 0) return;  // nothing is worth a pause
    const lumaudiodevice::CyclePause pause;
    TakeInput();
}

bool AudioPlaybackStream::HasRoomForRecording(std::int64_t inCount) const {
    return !mRecording || mRecording->HasRoom(inCount);
}

/// The stream records until the last samples are where they belong.
void AudioPlaybackStream::StopRecord() {
    if (mRecording && !mRecording->told.isOver)
        mRecording->End();
    else
        PlaybackStreamTemplate::StopRecord();
}

/// Whoever hears of the end may begin the next recording: behind the step, nothing of this one is left to do.
void AudioPlaybackStream::FollowRecording(AudioRecording& ioRecording) {
    const vidavad::threads::Step step;
    AudioRecording::Told& told = ioRecording.told;
    const std::lock_guard lock(told.lock);
    if (ioRecording.HasBegun() && !told.hasBegun.exchange(true)) OnRecordingBegun(ioRecording.GetStart());
    const bool hasEnded = ioRecording.HasEnded();  // asked first: nothing is written afterwards
    const std::int64_t written = ioRecording.GetWritten(), before = told.samples.exchange(written);
    try {
        if (written > before) OnRecorded(ioRecording.GetStart() + before, written - before);
    } catch (...) {
        told.samples = before;  // it hears of them with the next ones
        throw;
    }
    if (!hasEnded || told.isOver.exchange(true)) return;
    PlaybackStreamTemplate::StopRecord();
    AudioInputSource& source = ioRecording.GetSource();
    source.GetAudioInputSourceReadySignal()(source.GetAudioFileInterface());
}

void AudioPlaybackStream::PassThroughRecordingFinishedGate(boost::intrusive_ptr<RealtimeMessageQueue>) {
    const std::shared_ptr<AudioRecording> recording = mRecording;
    if (!recording || !recording->IsEnding()) return;
    recording->WaitForEnd();
    FollowRecording(*recording);
}

boost::intrusive_ptr<RealtimeMessage> AudioPlaybackStream::CreatePostMessageOnRecordingQueueMessage(
    boost::intrusive_ptr<RealtimeMessage> inMessage) {
    return new PostMessageToQueueMessage(std::move(inMessage), GetMessageQueue());
}

// ---- The message

AudioPlaybackStream::RecordMessage::RecordMessage(boost::intrusive_ptr<AudioPlaybackStream> inStream)
    : mStream(std::move(inStream)), mRecording(mStream->mRecording) {}

/// The stream hears of it in a turn of the main loop of its own: a listener who opens a dialog then, or throws, doesn't
/// keep the message from coming round again.
RealtimeMessage::Result AudioPlaybackStream::RecordMessage::ExecuteOnControlThread() {
    if (!mRecording || mRecording->told.isOver) return kFinished;
    if (!mRecording->HasNews() || mRecording->told.isPosted.exchange(true)) return kGoOn;
    const auto tell = [stream = mStream, recording = mRecording] {
        recording->told.isPosted = false;
        stream->FollowRecording(*recording);
    };
    if (vidavad::threads::HasMainLoop())
        vidavad::threads::AsyncCallFromMainThread(tell);
    else
        tell();
    return kGoOn;
}

}  // namespace zedevirav
