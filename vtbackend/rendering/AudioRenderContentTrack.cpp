#include "vtbackend/rendering/AudioRenderContentTrack.h"

#include "vtbackend/core/AudioBufferCache.h"
#include "vtbackend/core/SilenceUtils.h"
#include "vtbackend/layers/vuridevideraz/Utility.h"
#include "vtbackend/MixingEngine/components/RenderingContext.h"
#include "vtbackend/MixingEngine/components/WorkBuffers.h"
#include "vtbackend/multitrack/AudioClip.h"

#include <algorithm>
#include <cstdlib>
#include <optional>
#include <tuple>
#include <utility>

namespace vtb {

using zodedezezuriz::AudioFormat;

AudioRenderContentTrack::AudioRenderContentTrack(const AudioFormat& inFormat,
                                                 boost::intrusive_ptr<RenderingContext> inContext,
                                                 AudioContentReader::Ptr inReader, bool inReaderFlag)
    : AudioRenderTrack(inFormat, std::move(inContext)), mReaderFlag(inReaderFlag) {
    const boost::intrusive_ptr<Content> content(new Content);
    content->reader = std::move(inReader);
    content->clips = mClips.CreateList();
    mContent.Install(content);
}

AudioRenderContentTrack::~AudioRenderContentTrack() = default;

// ---- Control side

bool AudioRenderContentTrack::HasContent() {
    const Content& content = *mContent.Get();
    return content.reader || !content.clips->IsEmpty();
}
std::int64_t AudioRenderContentTrack::GetExtraDelay() const {
    return mContent.GetLatest()->extraDelay;
}

AudioClipRenderer::Ptr AudioRenderContentTrack::GetAudioClipRenderer(const boost::intrusive_ptr<Clip>& inClip) const {
    for (const AudioClipRenderer::Ptr& renderer : mClips.GetAll())
        if (renderer->GetClip() == inClip) return renderer;
    return nullptr;
}

std::int64_t AudioRenderContentTrack::GetInitialClipDelay() const {
    return mClips.GetLatencyBefore(GetCurrentRenderPosition());
}

std::int64_t AudioRenderContentTrack::GetClipLatencyAt(std::int64_t inPosition) const {
    const RenderingContext::RunPtr run = GetRenderingContext()->GetRun();
    const TimelineBlock first{inPosition, 0, run->GetSpeed() < 0.0f};
    std::int64_t latency = 0;
    mContent.GetLatest()->clips->ForEachHeard(*run, first.Prolong(1), [&](const AudioClipRenderer::Ptr& inRenderer) {
        latency = std::max(latency, inRenderer->GetInitialDelay());
    });
    return latency;
}

void AudioRenderContentTrack::UpdateTrackInitialDelayForClips(std::int64_t inSamples) {
    if (std::exchange(mTrackInitialDelay, inSamples) == inSamples) return;
    for (const AudioClipRenderer::Ptr& renderer : mClips.GetAll()) renderer->GetClip()->SetTrackInitialDelay(inSamples);
    if (const AudioContentReader::Ptr& reader = mContent.GetLatest()->reader) reader->SetInitialDelay(inSamples);
}

void AudioRenderContentTrack::SetBypassEffectsDelayAndAllRendering(bool inBypass) {
    AudioRenderTrack::SetBypassEffectsDelayAndAllRendering(inBypass);
    const ClipRenderers renderers = mClips.GetAll();
    for (const AudioClipRenderer::Ptr& renderer : renderers) renderer->SetBypassEffectsDelayAndAllRendering(inBypass);
    GetRenderingContext()->GetMessageQueue()->Post(CreateUpdateAudioClipRenderersMessage(renderers));
}

void AudioRenderContentTrack::Reset() {
    AudioRenderTrack::Reset();
    for (const AudioClipRenderer::Ptr& renderer : std::exchange(mStartedClips, {})) renderer->Reset();
}

void AudioRenderContentTrack::UpdateClips(Content& ioContent) {
    ioContent.clips = mClips.CreateList();
    const ClipRenderers changed = IsRendering() ? StartClips(ioContent) : ClipRenderers();
    if (!changed.empty()) {
        mClips.Update(changed);
        ioContent.clips = mClips.CreateList();
    }
    UpdateClipBuffers(ioContent);
}

void AudioRenderContentTrack::UpdateClipBuffers(Content& ioContent) const {
    if (ioContent.clips->IsEmpty()) return ioContent.clipBuffers.reset();
    AudioFormat format = GetBufferFormat();
    const std::uint64_t channels = std::max(format.GetChannelCount(), mClips.GetChannelCount());
    if (channels > format.GetChannelCount())
        format = AudioFormat::CreateDefaultAudioFormat(channels, format.GetSampleRate());
    const auto& buffers = ioContent.clipBuffers;
    if (!buffers || buffers->output.GetBufferSize() != GetMaxProcessingBlockSize() ||
        buffers->output.GetChannelCount() < channels)
        ioContent.clipBuffers = GetRenderingContext()->GetWorkBuffers(GetMaxProcessingBlockSize(), format);
}

AudioRenderContentTrack::ClipRenderers AudioRenderContentTrack::StartClips(const Content& inContent) {
    const RenderingContext::RunPtr run = GetRenderingContext()->GetRun();
    const TimelineBlock now{mStartPosition, 0, run->GetSpeed() < 0.0f};
    ClipRenderers resting, others;
    inContent.clips->ForEachHeard(*run, now.Prolong(mSecondsAhead * GetTrackFormat().GetSampleRate()),
                                  [&](const AudioClipRenderer::Ptr& inRenderer) {
                                      if (!inRenderer->IsRendering()) resting.push_back(inRenderer);
                                  });
    for (const AudioClipRenderer::Ptr& renderer : resting) {
        if (renderer->IsRendering()) continue;  // it came twice
        const auto getPlace = [&] {
            return std::tuple(renderer->GetStart(), renderer->GetEnd(), renderer->GetInitialDelay());
        };
        const auto placeAtRest = getPlace();
        mStartedClips.push_back(renderer);        // also when an effect refuses
        renderer->PrepAudioData(mStartPosition);  // takes the clip as it is, which may have been trimmed by itself
        if (getPlace() != placeAtRest) others.push_back(renderer);
    }
    return others;
}

void AudioRenderContentTrack::StartClips(std::int64_t inPosition) {
    if (!IsRendering()) return;
    const bool goesOn = std::abs(inPosition - mStartPosition) < GetTrackFormat().GetSampleRate();
    mSecondsAhead = goesOn ? std::min(mSecondsAhead + 1, kMostSecondsAhead) : kFewestSecondsAhead;
    mStartPosition = inPosition;
    const ClipRenderers changed = StartClips(*mContent.GetLatest());
    if (!changed.empty())
        GetRenderingContext()->GetMessageQueue()->Post(CreateUpdateAudioClipRenderersMessage(changed));
}

std::shared_ptr<AudioBufferCache> AudioRenderContentTrack::CreateExtraDelayLine(std::int64_t inBlockSize,
                                                                                std::int64_t inDelay,
                                                                                const AudioFormat& inFormat) const {
    return inDelay > 0 ? std::make_shared<AudioBufferCache>(inBlockSize, inDelay, inFormat) : nullptr;
}

void AudioRenderContentTrack::SetBufferSize(std::int64_t inSamples) {
    AudioRenderTrack::SetBufferSize(inSamples);
    const boost::intrusive_ptr<Content> content(new Content(*mContent.GetLatest()));
    content->extraDelayLine = CreateExtraDelayLine(inSamples, content->extraDelay, GetBufferFormat());
    UpdateClipBuffers(*content);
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

/// Keeps what it removes until the render side has let go of it.
class AudioRenderContentTrack::ChangeClipRenderersMessage : public SetContentMessage {
public:
    ChangeClipRenderersMessage(AudioRenderContentTrack::Ptr inTrack, ClipRenderers inRemoved, ClipRenderers inAdded,
                               bool inReset)
        : SetContentMessage(inTrack, [this](Content& ioContent) { Change(ioContent); }),
          mTrack(std::move(inTrack)),
          mRemoved(std::move(inRemoved)),
          mAdded(std::move(inAdded)),
          mReset(inReset) {
        std::erase(mRemoved, nullptr);
    }

    Result ExecuteOnRealtimeThread() override {
        SetContentMessage::ExecuteOnRealtimeThread();
        return kGoOn;
    }
    Result ExecuteOnControlThread() override {
        for (const AudioClipRenderer::Ptr& renderer : mRemoved)
            if (mReset) renderer->Reset();
        return kFinished;
    }

private:
    void Change(Content& ioContent) {
        std::sort(mRemoved.begin(), mRemoved.end());
        std::erase_if(mTrack->mStartedClips, [this](const auto& inRenderer) {
            return std::binary_search(mRemoved.begin(), mRemoved.end(), inRenderer);
        });
        for (const AudioClipRenderer::Ptr& renderer : mAdded) {
            if (renderer->IsRendering()) mTrack->mStartedClips.push_back(renderer);
            renderer->GetClip()->SetTrackInitialDelay(mTrack->mTrackInitialDelay);
        }
        mTrack->mClips.Change(mRemoved, mAdded);
        mTrack->UpdateClips(ioContent);
    }

    const AudioRenderContentTrack::Ptr mTrack;
    ClipRenderers mRemoved;
    const ClipRenderers mAdded;
    const bool mReset;
};

AudioRenderTrack::MessagePtr AudioRenderContentTrack::CreateChangeAudioClipRenderersMessage(
    const ClipRenderers& inRemoved, const ClipRenderers& inAdded, bool inReset) {
    return new ChangeClipRenderersMessage(this, inRemoved, inAdded, inReset);
}
AudioRenderTrack::MessagePtr AudioRenderContentTrack::CreateAddAudioClipRendererMessage(
    AudioClipRenderer::Ptr inRenderer) {
    return CreateChangeAudioClipRenderersMessage({}, {std::move(inRenderer)}, false);
}
AudioRenderTrack::MessagePtr AudioRenderContentTrack::CreateRemoveAudioClipRendererMessage(
    boost::intrusive_ptr<Clip> inClip, bool inReset) {
    return CreateChangeAudioClipRenderersMessage({GetAudioClipRenderer(inClip)}, {}, inReset);
}
AudioRenderTrack::MessagePtr AudioRenderContentTrack::CreateClearAudioClipRenderersMessage() {
    return CreateChangeAudioClipRenderersMessage(mClips.GetAll(), {}, true);
}
AudioRenderTrack::MessagePtr AudioRenderContentTrack::CreateUpdateAudioClipRenderersMessage(ClipRenderers inChanged) {
    return new SetContentMessage(this, [this, changed = std::move(inChanged)](Content& ioContent) {
        mClips.Update(changed);
        UpdateClips(ioContent);
    });
}

AudioRenderTrack::MessagePtr AudioRenderContentTrack::CreateSetContentReaderMessage(AudioContentReader::Ptr inReader) {
    return new SetContentMessage(this, [this, reader = std::move(inReader)](Content& ioContent) {
        ioContent.reader = reader;
        if (reader) reader->SetInitialDelay(mTrackInitialDelay);
    });
}

AudioRenderTrack::MessagePtr AudioRenderContentTrack::CreateSetExtraDelayMessage(std::int64_t inSamples) {
    return new SetContentMessage(this, [this, inSamples](Content& ioContent) {
        ioContent.extraDelay = inSamples;
        ioContent.extraDelayLine = CreateExtraDelayLine(GetMaxProcessingBlockSize(), inSamples, GetBufferFormat());
    });
}

AudioRenderTrack::MessagePtr AudioRenderContentTrack::CreateWidenBuffersMessage(const AudioFormat& inBufferFormat) {
    return new SetContentMessage(this, [this, inBufferFormat](Content& ioContent) {
        ioContent.extraDelayLine =
            CreateExtraDelayLine(GetMaxProcessingBlockSize(), ioContent.extraDelay, inBufferFormat);
        UpdateClips(ioContent);
    });
}

void AudioRenderContentTrack::PrepAudioData(std::int64_t inPosition) {
    AudioRenderTrack::PrepAudioData(inPosition);
    mStartPosition = inPosition;
    mSecondsAhead = kFewestSecondsAhead;
    const boost::intrusive_ptr<Content> content(new Content(*mContent.GetLatest()));
    const ClipRenderers changed = StartClips(*content);
    if (!changed.empty()) {  // only now their effects say how much time they take
        mClips.Update(changed);
        UpdateClips(*content);
        mContent.Install(content);
    }
    PresetGates(inPosition);
}

float AudioRenderContentTrack::GetMonitoringGain(InputMonitoringMode inMode, InputMonitoringMode::State inState) const {
    return IsArmedForRecord() && inMode.GetType() != InputMonitoringMode::kType_None && inMode.AppliesToState(inState)
               ? 1.0f
               : 0.0f;
}

void AudioRenderContentTrack::PresetGates(std::int64_t inStart) {
    using Mode = InputMonitoringMode;
    const Mode mode = GetControlThreadInputMonitoringMode();
    const RenderingContext::RunPtr run = GetRenderingContext()->GetRun();
    if (run->monitorsInputOnly)
        return mInputGate.SetCurrentGain(GetMonitoringGain(mode, Mode::kState_MonitorInputOnly));
    if (IsRecording() && !run->punch.IsEmpty()) {
        mInputGate.SetCurrentGain(
            GetMonitoringGain(mode, inStart == run->punch.start ? Mode::kState_Recording : Mode::kState_Playing));
        mClipGate.SetCurrentGain(run->punch.Holds(inStart) ? 0.0f : 1.0f);
    } else {
        mInputGate.SetCurrentGain(
            GetMonitoringGain(mode, IsRecording() ? Mode::kState_Recording : Mode::kState_Playing));
        mClipGate.SetCurrentGain(IsRecording() ? 0.0f : 1.0f);
    }
}

// ---- Render side

// Input that nobody asked for is dropped, unless it is still fading out.
void AudioRenderContentTrack::AddToAudioInput(float** inChannels, std::int64_t inCount) {
    const bool isMonitored =
        IsArmedForRecord() && GetRenderThreadInputMonitoringMode().GetType() != InputMonitoringMode::kType_None;
    if (IsRecording() || isMonitored || mInputGate.GetCurrentGain() != 0.0f)
        AudioRenderTrack::AddToAudioInput(inChannels, inCount);
}

void AudioRenderContentTrack::PrepInputData(std::int64_t inCount, bool) {
    AudioBuffer& input = *GetInputBuffer();
    const RenderRun& run = Render_GetRun();
    if (run.monitorsInputOnly) return PrepMonitoredInput(input, inCount);

    AudioBuffer& content = *GetOutputBuffer();  // the chain needs it only later
    const std::int64_t extraDelay = mContent.Get()->extraDelay;
    const std::int64_t lead = GetCurrentRenderPosition() - Render_GetBlock().position;
    const bool isUnheard = IsRecording() && run.punch.IsEmpty() && extraDelay < 1 && mClipGate.GetCurrentGain() == 0.0f;
    content.Reset(false);
    bool hasContent = !isUnheard && ReadContent(content, lead + extraDelay);
    if (extraDelay > 0) {
        DelayContent(content, hasContent, inCount);
        hasContent = true;
    }

    RampGates(run.GetPosition(Render_GetBlock(), lead), inCount);
    const bool hasInput = input.GetDataSize() == inCount;
    mInputGate.Process(input.GetBufferPtr(), hasInput ? static_cast<std::int32_t>(input.GetChannelCount()) : 0,
                       inCount);
    if (!hasInput) input.Reset(false);
    mClipGate.Process(content.GetBufferPtr(), hasContent ? static_cast<std::int32_t>(content.GetChannelCount()) : 0,
                      inCount);
    if (hasContent && hasInput) input.MixInData(content.GetBufferPtr(), inCount, 0);
    if (hasInput) return;
    if (!hasContent) {
        content.SetDataSize(inCount);
        content.FillZero();
    }
    StartChainFromOutputBuffer();
}

void AudioRenderContentTrack::PrepMonitoredInput(AudioBuffer& ioInput, std::int64_t inCount) {
    if (ioInput.GetDataSize() != inCount) return;
    mInputGate.RampTo(
        0, kFadeDuration,
        GetMonitoringGain(GetRenderThreadInputMonitoringMode(), InputMonitoringMode::kState_MonitorInputOnly));
    mInputGate.Process(ioInput.GetBufferPtr(), static_cast<std::int32_t>(ioInput.GetChannelCount()), inCount);
}

bool AudioRenderContentTrack::ReadContent(AudioBuffer& outContent, std::int64_t inLead) {
    const Content& content = *mContent.Get();
    const TimelineBlock& block = Render_GetBlock();
    const bool hasClips = !content.clips->IsEmpty();
    if (!hasClips && !content.reader) return false;
    bool isHeard = false, isComplete = true;
    Render_GetRun().ForEachPiece(block, inLead, [&](std::int64_t inDone, const TimelineBlock& inPiece) {
        outContent.SetOffset(block.GetOffset(inDone, inPiece));
        if (hasClips) {
            isHeard |= ReadClips(outContent, inPiece);
            return;
        }
        float** const channels = outContent.GetBufferPtr();
        isComplete &=
            content.reader->ReadAudioData(channels, inPiece.position, inPiece.count, mReaderFlag) == inPiece.count;
        SilenceUtils::SilenceDamage(channels, outContent.GetChannelCount(), inPiece.count);
    });
    if (content.reader && content.reader->TakeFailure()) GetRenderingContext()->ReportReadFailure();
    outContent.SetOffset(0);
    outContent.SetDataSize(0);
    if (!isComplete || (hasClips && !isHeard)) return false;
    outContent.SetDataSize(block.count);
    if (block.isReverse) outContent.FlipData();
    if (!hasClips) outContent.FillNoise(true);
    return true;
}

/// Where no clip is heard, the block is silent.
bool AudioRenderContentTrack::ReadClips(AudioBuffer& outContent, const TimelineBlock& inPiece) {
    const Content& content = *mContent.Get();
    outContent.SetDataSize(0);
    content.clips->ForEachAt(Render_GetRun(), inPiece, [&](AudioClipRenderer& ioRenderer) {
        if (!ioRenderer.IsRendering()) return;
        ioRenderer.SetupBuffer(&content.clipBuffers->spare[0], &content.clipBuffers->spare[1]);
        ioRenderer.GetAudioData(&outContent, inPiece);
    });
    if (outContent.GetDataSize() != 0) return true;
    for (std::uint64_t c = 0; c < outContent.GetChannelCount(); ++c)
        vuridevideraz::utility::Zero(static_cast<std::size_t>(inPiece.count), outContent.GetBufferPtr()[c]);
    return false;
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
    const RenderRun::Range punch = Render_GetRun().punch;
    const auto ramp = [&](std::int64_t inOffset, float inInput, float inContent) {
        mInputGate.RampTo(inOffset, kFadeDuration, inInput);
        mClipGate.RampTo(inOffset, kFadeDuration, inContent);
    };
    if (!IsRecording()) return ramp(0, playing, 1.0f);
    if (punch.IsEmpty()) return ramp(0, GetMonitoringGain(mode, Mode::kState_Recording), 0.0f);
    const auto isInBlock = [=](std::int64_t inTime) { return inTime >= inPosition && inTime < inPosition + inCount; };
    if (!punch.Holds(inPosition)) ramp(0, playing, 1.0f);
    if (isInBlock(punch.start)) ramp(punch.start - inPosition, 1.0f, 0.0f);
    if (isInBlock(punch.end)) ramp(punch.end - inPosition, playing, 1.0f);
}

}  // namespace vtb
