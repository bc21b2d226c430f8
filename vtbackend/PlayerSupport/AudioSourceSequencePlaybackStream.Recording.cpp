#include "vtbackend/PlayerSupport/AudioSourceSequencePlaybackStream.h"
#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.h"
#include "vtbackend/AudioSourceSequence/AudioSource.h"
#include "vtbackend/AudioSourceSequence/AudioSourceBlock.h"
#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"
#include "vtbackend/AudioSourceSequence/peaks/PeakChannel.h"
#include "vtbackend/MixingEngine/rendering/AudioSourceSequenceRenderer.h"
#include "vtbackend/PlayerSupport/GetPunchInMessage.h"
#include "vtbackend/PlayerSupport/PlayerAudioFileInterface.h"

#include <algorithm>
#include <utility>

namespace vtb {

using zedevirav::RealtimeMessage;
using zedevirav::RealtimeMultiMessage;
using zodedezezuriz::AudioFormat;

/// Puts each buffer into the document, once it is in the file.
class AudioSourceSequencePlaybackStream::RecordMessage : public AudioPlaybackStream::RecordMessage {
public:
    explicit RecordMessage(boost::intrusive_ptr<AudioSourceSequencePlaybackStream> inStream)
        : AudioPlaybackStream::RecordMessage(inStream), mStream(std::move(inStream)) {}

    Result ExecuteOnControlThread() override {
        const std::int64_t offset = GetBufferOffset(), size = GetBufferContentSize();
        const Result result = AudioPlaybackStream::RecordMessage::ExecuteOnControlThread();
        if (size != 0 && GetBufferContentSize() == 0) mStream->ControlThreadWriteAudioToFile(offset, size, GetBuffer());
        return result;
    }

private:
    const boost::intrusive_ptr<AudioSourceSequencePlaybackStream> mStream;
};

// ---- The file

void AudioSourceSequencePlaybackStream::SetInputSourceAndConnect(
    const AudioFormat& inFormat, boost::intrusive_ptr<zedevirav::AudioFileInterface> inFile) {
    const boost::intrusive_ptr<zedevirav::AudioInputSource> source(
        new zedevirav::AudioInputSource(inFormat, std::move(inFile)));
    SetInputSource(source);
    mInputSourceReady = source->GetAudioInputSourceReadySignal().connect(
        [this](const boost::intrusive_ptr<zedevirav::AudioFileInterface>& inReady) {
            OnAudioInputSourceReady(inReady);
        });
}

void AudioSourceSequencePlaybackStream::SetAudioInputSource(const vidavad::UTF16String& inPath,
                                                            zodedezezuriz::AudioSampleType inSampleType) {
    if (!TakesRecordingInput()) return;
    AudioFormat format = GetAudioFormat();
    format.SetSampleType(inSampleType);
    SetInputSourceAndConnect(format, new PlayerAudioFileInterface(inPath, format));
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
    AudioSequencePlaybackStream::RecordPending();
    mShiftedChannels.resize(mDocument->GetChannelCount());
    mWritePosition = kNone;
    mDocument->CopyAllBlocksInTimeRange(mSnapshot, 0, mDocument->GetDuration());
    mRecordingStart = kNone;
    mRecordingEnd = kNone;
    mRenderer->SetInputMonitoring(IsInputMonitoring());
    mRenderer->SetRecording(true);
}

boost::intrusive_ptr<RealtimeMessage> AudioSourceSequencePlaybackStream::CreateRecordMessage() {
    const boost::intrusive_ptr<RealtimeMultiMessage> bundle(new RealtimeMultiMessage(2));
    bundle->AddMessage(new RecordMessage(this));
    if (IsPlaying()) bundle->AddMessage(new GetPunchInMessage(this));
    return bundle;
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

void AudioSourceSequencePlaybackStream::MarkDroppedSamplesDuringRecording() {}

void AudioSourceSequencePlaybackStream::WriteAudioData(float** inChannels, std::int64_t, std::int64_t inCount) {
    if (mWritePosition == kNone) mWritePosition = GetCurrentRenderPosition();
    if (IsPlaying() && IsRecording() && !IsPaused() && !mIsPunchedOut) PutPunchedAudioData(inChannels, inCount);
    mWritePosition += inCount;
}

/// A block with the punch-in inside goes on to its end, even when it has the punch-out inside as well.
void AudioSourceSequencePlaybackStream::PutPunchedAudioData(float** inChannels, std::int64_t inCount) {
    const std::int64_t position = mWritePosition, end = position + inCount;
    const std::int64_t punchIn = GetPunchInTime(), punchOut = GetPunchOutTime();
    const bool hasPunchIn = punchIn != kNone, hasPunchOut = punchOut != kNone && !IsLooping();
    if (hasPunchIn && end < punchIn) return;
    if (hasPunchOut && position >= punchOut) return;

    std::int64_t skip = 0, count = inCount;
    if (hasPunchIn && position <= punchIn)
        skip = punchIn - position;
    else if (hasPunchOut && punchOut <= end)
        count = punchOut - position;
    if (!PutAudioDataFrom(inChannels, skip, position + skip, count - skip)) MarkDroppedSamplesDuringRecording();
}

bool AudioSourceSequencePlaybackStream::PutAudioDataFrom(float** inChannels, std::int64_t inSkip,
                                                         std::int64_t inPosition, std::int64_t inCount) {
    const std::int64_t position = inPosition - mInputSourceOffset;
    if (inSkip < 1) return PutAudioData(position, inCount, inChannels);
    for (std::size_t c = 0; c < mShiftedChannels.size(); ++c) mShiftedChannels[c] = inChannels[c] + inSkip;
    return PutAudioData(position, inCount, mShiftedChannels.data());
}

// ---- Into the document, on the control thread

void AudioSourceSequencePlaybackStream::ControlThreadWriteAudioToFile(std::int64_t inOffset, std::int64_t inCount,
                                                                      float* const* inSamples) {
    if (mRecordingStart == kNone) {
        mRecordingStart = inOffset;
        AddRecordingSourceBlockSelection(inOffset, inCount, inSamples);
        return;
    }
    const std::int64_t reserve = GetEndTime() <= 0 ? 0 : GetReserveEnd(inOffset + inCount);
    mDocument->ExtendBlocks(mInputChannelMap, mRecordingStart, inOffset, inCount, reserve, inSamples);
}

void AudioSourceSequencePlaybackStream::AddRecordingSourceBlockSelection(std::int64_t inOffset, std::int64_t inCount,
                                                                         float* const* inSamples) {
    if (!GetAudioInputSource()) return;
    const AudioSelection selection = CreateRecordedSelection(inOffset, inCount, inSamples);
    const std::int64_t reserve = GetReserveEnd(inOffset + inCount), duration = mDocument->GetDuration();
    if (reserve > duration) mDocument->AddSilence(duration, reserve, true);
    mDocument->AddAudio(selection, true);
}

/// One block for each recorded channel, over the file that is still being written.
AudioSelection AudioSourceSequencePlaybackStream::CreateRecordedSelection(std::int64_t inOffset, std::int64_t inCount,
                                                                          float* const* inSamples) const {
    const auto file =
        boost::dynamic_pointer_cast<PlayerAudioFileInterface>(GetAudioInputSource()->GetAudioFileInterface());
    AudioSelection selection;
    if (!file || !file->GetVirtualAudioFile() || !mInputChannelMap) return selection;
    const AudioFormat& format = GetAudioInputSource()->GetAudioFormat();
    for (std::uint64_t c = 0; c < format.GetChannelCount(); ++c) {
        if (mInputChannelMap[static_cast<std::ptrdiff_t>(c)] == -1) continue;
        const AudioSource::Ptr source = AudioSource::Create(file->GetVirtualAudioFile(), c);
        const pk::PeakChannel::Ptr peaks(new pk::PeakChannel);
        peaks->SetStartOffset(inOffset);
        peaks->AddAudioData(inOffset, inCount, inSamples[c]);
        AudioSourceChannelSelectionInfo& info = selection[c];
        info.startTime = inOffset;
        info.length = inCount;
        info.sampleRate = mDocument->GetSampleRate();
        info.channelLabel = format.GetChannelDescription(c).label;
        info.peakData = peaks->GetRange(inOffset, inCount);
        info.blocks = boost::make_shared<AudioSourceBlockMap>();
        info.blocks->emplace(inOffset, AudioSourceBlock::Create(inOffset, inOffset + inCount, 0, source));
    }
    return selection;
}

/// How long the document is made, so that it need not grow with every buffer: to the next ten seconds, or those after
/// them when these are nearly reached.
std::int64_t AudioSourceSequencePlaybackStream::GetReserveEnd(std::int64_t inEnd) const {
    if (GetStopAtEndTime()) return GetEndTime();
    if (IsStopPending() || !IsRecording()) return inEnd;
    constexpr std::int64_t kStepSeconds = 10, kLeastSeconds = 2;
    const std::int64_t rate = mDocument->GetSampleRate(), step = kStepSeconds * rate;
    const std::int64_t rest = step - inEnd % step;
    return inEnd + rest + (rest >= kLeastSeconds * rate ? 0 : step);
}

void AudioSourceSequencePlaybackStream::OnAudioInputSourceReady(
    const boost::intrusive_ptr<zedevirav::AudioFileInterface>& inFile) {
    if (!inFile) return;
    const bool isPlaced = mRecordingStart != kNone;
    if (!isPlaced) mRecordingStart = 0;
    mRecordingEnd = isPlaced ? mRecordingStart + inFile->GetSampleCount() : 0;
    if (GetStopAtEndTime())
        SetPosition(GetEndTime());
    else if (isPlaced)
        SetPosition(std::max<std::int64_t>(mRecordingEnd, 0));
    if (isPlaced) TrimPadding();
    mRecordingReady(mRecordingStart, mRecordingEnd - mRecordingStart, mSnapshot);
}

void AudioSourceSequencePlaybackStream::TrimPadding() {
    const std::int64_t needed = std::max<std::int64_t>(mRecordingEnd, GetSelectionLength(mSnapshot));
    const std::int64_t duration = mDocument->GetDuration();
    if (duration <= needed) return;
    mDocument->Trim(duration - needed);
    if (GetEndTime() > mDocument->GetDuration()) SetEndTime(mDocument->GetDuration());
}

}  // namespace vtb
