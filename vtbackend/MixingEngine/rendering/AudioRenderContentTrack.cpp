#include "vtbackend/MixingEngine/rendering/AudioRenderContentTrack.h"

#include "vtbackend/core/AudioBufferCache.h"
#include "vtbackend/layers/vuridevideraz/Utility.h"
#include "vtbackend/MixingEngine/components/RenderingContext.h"

#include <algorithm>
#include <optional>
#include <utility>

namespace vtb {

using zodedezezuriz::AudioFormat;

AudioRenderContentTrack::AudioRenderContentTrack(const AudioFormat& inFormat,
                                                 boost::intrusive_ptr<RenderingContext> inContext,
                                                 AudioContentReader::Ptr inReader, bool inReaderFlag)
    : AudioRenderTrack(inFormat, std::move(inContext)), mReaderFlag(inReaderFlag) {
    const boost::intrusive_ptr<Content> content(new Content);
    content->reader = std::move(inReader);
    content->extraDelayLine = CreateExtraDelayLine(4, 0, inFormat);  // until the block size is known
    mContent.Install(content);
}

AudioRenderContentTrack::~AudioRenderContentTrack() = default;

// ---- Control side

bool AudioRenderContentTrack::IsContentTrack() const {
    return true;
}
bool AudioRenderContentTrack::HasContent() {
    return mContent.Get()->reader != nullptr;
}
std::int64_t AudioRenderContentTrack::GetExtraDelay() const {
    return mContent.GetLatest()->extraDelay;
}
std::int64_t AudioRenderContentTrack::GetInitialClipDelay() const {
    return 0;
}

std::shared_ptr<AudioBufferCache> AudioRenderContentTrack::CreateExtraDelayLine(std::int64_t inBlockSize,
                                                                                std::int64_t inDelay,
                                                                                const AudioFormat& inFormat) const {
    return std::make_shared<AudioBufferCache>(inBlockSize, inDelay, inFormat);
}

void AudioRenderContentTrack::SetBufferSize(std::int64_t inSamples) {
    AudioRenderTrack::SetBufferSize(inSamples);
    const boost::intrusive_ptr<Content> content(new Content(*mContent.GetLatest()));
    content->extraDelayLine = CreateExtraDelayLine(inSamples, content->extraDelay, GetBufferFormat());
    mContent.Install(content);
}

/// Exchanges the content as the post phase changes it.
class AudioRenderContentTrack::SetContentMessage : public zedevirav::RealtimeMessage {
public:
    using Change = boost::function<void(Content&)>;

    SetContentMessage(AudioRenderContentTrack::Ptr inTrack, Change inChange)
        : mTrack(std::move(inTrack)), mChange(std::move(inChange)) {}

    Result ExecuteOnPost() override {
        const boost::intrusive_ptr<Content> content(new Content(*mTrack->mContent.GetLatest()));
        mChange(*content);
        mExchange.emplace(mTrack->mContent, nullptr, content);
        return kGoOn;
    }
    Result ExecuteOnRealtimeThread() override {
        mExchange->Run();
        return kFinished;
    }

private:
    const AudioRenderContentTrack::Ptr mTrack;
    const Change mChange;
    std::optional<RenderSlot<Content>::Exchange> mExchange;
};

AudioRenderTrack::MessagePtr AudioRenderContentTrack::CreateSetContentReaderMessage(AudioContentReader::Ptr inReader) {
    return new SetContentMessage(this,
                                 [reader = std::move(inReader)](Content& ioContent) { ioContent.reader = reader; });
}

AudioRenderTrack::MessagePtr AudioRenderContentTrack::CreateWidenBuffersMessage(const AudioFormat& inBufferFormat) {
    return new SetContentMessage(this, [this, inBufferFormat](Content& ioContent) {
        ioContent.extraDelayLine =
            CreateExtraDelayLine(GetMaxProcessingBlockSize(), ioContent.extraDelay, inBufferFormat);
    });
}

void AudioRenderContentTrack::PrepAudioData(std::int64_t inStart, std::int64_t inEndOffset, std::int64_t inLoopBackTo,
                                            std::int64_t inBlockSize, bool inRenderAutomation, bool inOnlyWhenReading) {
    AudioRenderTrack::PrepAudioData(inStart, inEndOffset, inLoopBackTo, inBlockSize, inRenderAutomation,
                                    inOnlyWhenReading);
    PresetGates(inStart);
}

float AudioRenderContentTrack::GetMonitoringGain(InputMonitoringMode inMode, InputMonitoringMode::State inState) {
    return inMode.GetType() != InputMonitoringMode::kType_None && inMode.AppliesToState(inState) ? 1.0f : 0.0f;
}

void AudioRenderContentTrack::PresetGates(std::int64_t inStart) {
    using Mode = InputMonitoringMode;
    const Mode mode = GetControlThreadInputMonitoringMode();
    if (GetMonitorInputOnly()) return mInputGate.SetCurrentGain(GetMonitoringGain(mode, Mode::kState_MonitorInputOnly));
    const std::int64_t punchIn = GetPunchInTime(), punchOut = GetPunchOutTime();
    if (IsRecording() && punchIn != punchOut) {
        mInputGate.SetCurrentGain(
            GetMonitoringGain(mode, inStart == punchIn ? Mode::kState_Recording : Mode::kState_Playing));
        mClipGate.SetCurrentGain(inStart < punchIn || inStart >= punchOut ? 1.0f : 0.0f);
    } else {
        mInputGate.SetCurrentGain(
            GetMonitoringGain(mode, IsRecording() ? Mode::kState_Recording : Mode::kState_Playing));
        mClipGate.SetCurrentGain(IsRecording() ? 0.0f : 1.0f);
    }
}

// ---- Render side

// Input that nobody asked for is dropped, unless it is still fading out.
void AudioRenderContentTrack::AddToAudioInput(float** inChannels, std::int64_t inCount, std::int64_t inOffset) {
    const bool isMonitored =
        IsArmedForRecord() && GetRenderThreadInputMonitoringMode().GetType() != InputMonitoringMode::kType_None;
    if (!inChannels || (!IsRecording() && !isMonitored && mInputGate.GetCurrentGain() == 0.0f)) return;
    if (inOffset == 0) return AudioRenderTrack::AddToAudioInput(inChannels, inCount, 0);

    AudioBuffer& placed = *GetOutputBuffer();
    if (inOffset < 0 || inCount + inOffset > placed.GetBufferSize()) return;
    placed.Reset(true);
    placed.SetDataSize(inCount + inOffset);
    const std::uint64_t channels = std::min(placed.GetChannelCount(), GetTrackFormat().GetChannelCount());
    for (std::uint64_t c = 0; c < channels; ++c)
        vuridevideraz::utility::Copy(static_cast<std::size_t>(inCount), inChannels[c],
                                     placed.GetBufferPtr()[c] + inOffset);
    AudioRenderTrack::AddToAudioInput(placed.GetBufferPtr(), inCount + inOffset, 0);
}

void AudioRenderContentTrack::PrepInputData(std::int64_t inCount, bool inReverse) {
    AudioBuffer& input = *GetInputBuffer();
    if (GetMonitorInputOnly()) return PrepMonitoredInput(input, inCount);

    AudioBuffer& content = *GetOutputBuffer();  // the chain needs it only later
    const std::int64_t extraDelay = mContent.Get()->extraDelay;
    const std::int64_t position = WrapIntoRun(GetCurrentRenderPosition() + extraDelay);
    const bool isUnheard =
        IsRecording() && GetPunchInTime() == GetPunchOutTime() && extraDelay < 1 && mClipGate.GetCurrentGain() == 0.0f;
    content.Reset(false);
    bool hasContent = !isUnheard && ReadContent(content, position, inCount);
    if (extraDelay > 0) {
        DelayContent(content, hasContent, inCount);
        hasContent = true;
    }

    RampGates(extraDelay > 0 ? WrapIntoRun(GetCurrentRenderPosition()) : position, inCount);
    const bool hasInput = input.GetDataSize() == inCount;
    mInputGate.Process(input.GetBufferPtr(), hasInput ? static_cast<std::int32_t>(input.GetChannelCount()) : 0,
                       inCount);
    if (!hasInput) input.Reset(false);
    if (hasContent && inReverse) content.FlipData();
    mClipGate.Process(content.GetBufferPtr(), hasContent ? static_cast<std::int32_t>(content.GetChannelCount()) : 0,
                      inCount);
    if (hasContent) input.MixInData(content.GetBufferPtr(), inCount, 0);
    if (input.GetDataSize() == inCount) return;
    input.SetDataSize(inCount);
    input.FillZero();
}

void AudioRenderContentTrack::PrepMonitoredInput(AudioBuffer& ioInput, std::int64_t inCount) {
    if (ioInput.GetDataSize() != inCount) return;
    mInputGate.RampTo(
        0, kFadeDuration,
        GetMonitoringGain(GetRenderThreadInputMonitoringMode(), InputMonitoringMode::kState_MonitorInputOnly));
    mInputGate.Process(ioInput.GetBufferPtr(), static_cast<std::int32_t>(ioInput.GetChannelCount()), inCount);
}

// Only playback loops: a region that is rendered offline is followed by what lies behind it.
bool AudioRenderContentTrack::Loops() const {
    return GetRenderingContext()->GetID() == kRenderingContext_Playback;
}

std::int64_t AudioRenderContentTrack::WrapIntoRun(std::int64_t inPosition) const {
    const std::int64_t end = GetEndOffset(), loopBackTo = GetLoopBackTo();
    if (inPosition < end || !Loops()) return inPosition;
    return end > loopBackTo ? loopBackTo + (inPosition - loopBackTo) % (end - loopBackTo) : end;
}

// Blocks are cut where playback jumps, but the content is read ahead of it: it may come to the end within a block.
bool AudioRenderContentTrack::ReadContent(AudioBuffer& outContent, std::int64_t inPosition, std::int64_t inCount) {
    AudioContentReader* const reader = mContent.Get()->reader.get();
    bool isComplete = reader != nullptr;
    for (std::int64_t done = 0; done < inCount && isComplete;) {
        const std::int64_t untilEnd = GetEndOffset() - inPosition, left = inCount - done;
        const std::int64_t count = Loops() && untilEnd > 0 ? std::min(untilEnd, left) : left;
        outContent.SetOffset(done);
        isComplete = reader->ReadAudioData(outContent.GetBufferPtr(), inPosition, count, mReaderFlag,
                                           GetFillingInitialDelay()) == count;
        done += count;
        inPosition = WrapIntoRun(inPosition + count);
    }
    outContent.SetOffset(0);
    if (!isComplete) return false;
    outContent.SetDataSize(inCount);
    outContent.FillNoise(true);
    return true;
}

void AudioRenderContentTrack::DelayContent(AudioBuffer& ioContent, bool inHasContent, std::int64_t inCount) {
    if (!inHasContent) {
        ioContent.SetDataSize(inCount);
        ioContent.FillNoise(false);
    }
    AudioBufferCache& line = *mContent.Get()->extraDelayLine;
    line.WriteData(&ioContent);
    ioContent.Reset(false);
    ioContent.MixInDataLimitedChannels(line.GetDelayedOutput(inCount), inCount,
                                       static_cast<std::uint32_t>(line.GetChannelCount()), 0);
}

// While something is recorded, the content is silent; with a punch range, only there. A loop or a jump may leave the
// range without passing its end.
void AudioRenderContentTrack::RampGates(std::int64_t inPosition, std::int64_t inCount) {
    using Mode = InputMonitoringMode;
    const Mode mode = GetRenderThreadInputMonitoringMode();
    const float playing = GetMonitoringGain(mode, Mode::kState_Playing);
    const std::int64_t punchIn = GetPunchInTime(), punchOut = GetPunchOutTime();
    const auto ramp = [&](std::int64_t inOffset, float inInput, float inContent) {
        mInputGate.RampTo(inOffset, kFadeDuration, inInput);
        mClipGate.RampTo(inOffset, kFadeDuration, inContent);
    };
    if (!IsRecording()) return ramp(0, playing, 1.0f);
    if (punchIn == punchOut) return ramp(0, GetMonitoringGain(mode, Mode::kState_Recording), 0.0f);
    const auto isInBlock = [=](std::int64_t inTime) { return inTime >= inPosition && inTime < inPosition + inCount; };
    if (inPosition < punchIn || inPosition >= punchOut) ramp(0, playing, 1.0f);
    if (isInBlock(punchIn)) ramp(punchIn - inPosition, 1.0f, 0.0f);
    if (isInBlock(punchOut)) ramp(punchOut - inPosition, playing, 1.0f);
}

}  // namespace vtb
