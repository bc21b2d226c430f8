#include "vtbackend/layers/lumaudiodevice/AudioDevice.h"
#include "vtbackend/layers/zedevirav/AudioRecording.h"
#include "vtbackend/layers/zedevirav/Streams.h"

#include <chrono>
#include <thread>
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
    mWritten = 0;
    if (mFile && mFile->GetSampleCount() > 0) mFile->Reset();
}

void AudioInputSource::PrepareForStopRecord() {
    mWritesSoon = true;
}

// The place of a block in the document counts on all samples before it, those too that could not be written.
bool AudioInputSource::Write(std::int64_t inCount, const std::vector<float*>& inChannels) {
    const std::int64_t position = std::exchange(mWritten, mWritten + inCount);
    return mFile && mFile->WriteChannels(position, inCount, inChannels);
}

void AudioInputSource::End() {
    if (mFile) mFile->EndWrite();
    mReadySignal(mFile);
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

void AudioPlaybackStream::RecordPending() {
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

bool AudioPlaybackStream::HasRoomForRecording(std::int64_t inCount) const {
    return !mRecording || mRecording->HasRoom(inCount);
}

void AudioPlaybackStream::StopRecord() {
    if (!mRecording || !mIsRecording) {
        PlaybackStreamTemplate::StopRecord();
        return;
    }
    mRecording->End();
    if (!mRecording->hasMessage) FinishRecording();  // nobody would bring anything
}

/// The stream records until then, because the last samples still come into the document.
void AudioPlaybackStream::FinishRecording() {
    if (mRecording->finished.PassThrough(0)) return;
    mRecording->GetSource().End();
    mIsRecording = false;
    mRecording->finished.Open();
}

void AudioPlaybackStream::PassThroughRecordingFinishedGate(boost::intrusive_ptr<RealtimeMessageQueue> inQueue) {
    // Real time, whatever the engine's clock does: this wait is for other threads, not for a moment.
    constexpr std::chrono::milliseconds kPollInterval{1};
    const std::shared_ptr<AudioRecording> recording = mRecording;
    while (recording && recording->IsEnding() && !recording->finished.PassThrough(0)) {
        const bool hasRun = lumaudiodevice::RunBetweenCycles([&] { inQueue->PumpFromRealtimeThread(); });
        inQueue->PumpFromControlThread();
        if (!hasRun) std::this_thread::sleep_for(kPollInterval);  // the device does it in its next cycle
    }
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
    : mStream(std::move(inStream)), mRecording(mStream->mRecording) {
    if (mRecording) mRecording->hasMessage = true;
}

/// Dropped before it came to its end, it still ends the recording: somebody may wait for that.
AudioPlaybackStream::RecordMessage::~RecordMessage() {
    if (!mRecording || mRecording->finished.PassThrough(0)) return;
    mRecording->End();
    if (mStream->mRecording == mRecording) mStream->FinishRecording();
}

std::int64_t AudioPlaybackStream::RecordMessage::GetBufferOffset() const {
    return mBuffer ? mBuffer->position : 0;
}

std::int64_t AudioPlaybackStream::RecordMessage::GetBufferContentSize() const {
    return mBuffer ? mBuffer->size : 0;
}

float* const* AudioPlaybackStream::RecordMessage::GetBuffer() const {
    return mBuffer ? mBuffer->samples.GetBuffers() : nullptr;
}

RealtimeMessage::Result AudioPlaybackStream::RecordMessage::ExecuteOnRealtimeThread() {
    if (!mRecording) return kGoOn;
    mBuffer = mRecording->Exchange(mBuffer, mRecording->GetSource().mWritesSoon);
    mIsLast = !mBuffer && mRecording->IsDrained();
    return kGoOn;
}

RealtimeMessage::Result AudioPlaybackStream::RecordMessage::ExecuteOnControlThread() {
    if (!mRecording) return kFinished;
    if (mIsLast) {
        mStream->FinishRecording();
        return kFinished;
    }
    if (mBuffer && mBuffer->size > 0) {
        float* const* const channels = mBuffer->samples.GetBuffers();
        AudioInputSource& source = mRecording->GetSource();
        source.Write(mBuffer->size, {channels, channels + source.GetAudioFormat().GetChannelCount()});
        mBuffer->size = 0;
    }
    return kGoOn;
}

}  // namespace zedevirav
