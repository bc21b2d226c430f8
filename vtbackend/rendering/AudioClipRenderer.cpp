#include "vtbackend/rendering/AudioClipRenderer.h"

#include "vtbackend/core/AudioBuffer.h"
#include "vtbackend/core/SilenceUtils.h"
#include "vtbackend/layers/vidavad/Step.h"
#include "vtbackend/layers/vuridevideraz/Utility.h"
#include "vtbackend/MixingEngine/components/AudioChannelMapComponent.h"
#include "vtbackend/MixingEngine/components/AudioFadeComponent.h"
#include "vtbackend/MixingEngine/components/AudioFaderComponent.h"
#include "vtbackend/MixingEngine/components/AudioMuteComponent.h"
#include "vtbackend/MixingEngine/components/RenderingContext.h"
#include "vtbackend/MixingEngine/effects/AudioFilterComponentRack.h"
#include "vtbackend/MixingEngine/outputs/AudioOutputComponent.h"
#include "vtbackend/multitrack/AudioClip.h"
#include "vtbackend/rendering/StretchedClipReader.h"

#include <algorithm>
#include <array>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

namespace vtb {

namespace vectors = vuridevideraz::utility;
using zedevirav::RealtimeMessage;
using zodedezezuriz::AudioFormat;

namespace {

constexpr std::int64_t kVolumeStep = 512;  // samples over which automated volume is a straight line

}  // namespace

/// What the clip's audio goes through beside effects and fades. Null is what the clip lacks, and all of it at rest.
struct AudioClipRenderer::Chain : vidavad::utility::RefCountedObject {
    RunningComponent<AudioFaderComponent> volume;
    RunningComponent<AudioOutputComponent> output;
    RunningComponent<AudioMuteComponent> mute;
    RunningComponent<AudioChannelMapComponent> channelMap;  ///< where channels don't stay in their places
    /// For a clip that is stretched as it plays. A playback stream has stretched it already; offline that is done here.
    /// It takes much memory, so it is there only while the clip is read.
    std::unique_ptr<StretchedClipReader> stretched;
    std::uint64_t channelCount = 0;  ///< the most that a stage has
    bool fitsRate = true;            ///< else the clip is silent: it would play at the wrong speed
};

/// In the order in which they begin. A clip may have thousands, one for each that lies over it.
struct AudioClipRenderer::Fades : vidavad::utility::RefCountedObject {
    std::vector<RunningComponent<AudioFadeComponent>> components;
};

/// The clip as the render side knows it. Times are samples of the timeline.
struct AudioClipRenderer::State : vidavad::utility::RefCountedObject {
    std::int64_t start = 0, end = 0, contentInPoint = 0;
    std::int64_t latency = 0;
    RunningComponent<AudioComponentGroup> effects;  ///< null without any, and at rest
    boost::intrusive_ptr<Chain> chain;
    boost::intrusive_ptr<Fades> fades;

    std::int64_t ToContent(std::int64_t inPosition) const { return inPosition - start + contentInPoint; }
};

AudioClipRenderer::AudioClipRenderer(boost::intrusive_ptr<RenderingContext> inContext, AudioContentReader::Ptr inReader,
                                     boost::intrusive_ptr<AudioClip> inClip)
    : mContext(std::move(inContext)), mReader(std::move(inReader)), mClip(std::move(inClip)) {
    mState.Install(CreateState());
}

AudioClipRenderer::~AudioClipRenderer() = default;

boost::intrusive_ptr<AudioClip> AudioClipRenderer::GetClip() const {
    return mClip;
}
std::int64_t AudioClipRenderer::GetInitialDelay() const {
    return mState.GetLatest()->latency;
}
std::uint64_t AudioClipRenderer::GetChannelCount() const {
    return mState.GetLatest()->chain->channelCount;
}
std::int64_t AudioClipRenderer::GetStart() const {
    return mState.GetLatest()->start;
}
std::int64_t AudioClipRenderer::GetEnd() const {
    return mState.GetLatest()->end;
}

// ---- The clip as it is, control side

boost::intrusive_ptr<AudioClipRenderer::State> AudioClipRenderer::CreateState() const {
    const boost::intrusive_ptr<State> state(new State);
    TakeTimes(*state);
    TakeChain(*state);
    TakeFades(*state);
    return state;
}

void AudioClipRenderer::TakeTimes(State& ioState) const {
    ioState.start = mClip->GetStartTime();
    ioState.end = mClip->GetEndTime();
    ioState.contentInPoint = mClip->GetContentInPoint();
}

ComponentRun AudioClipRenderer::GetRun(const State& inState) const {
    // Positions come to the components as places in the content, which the renderer has wrapped: to them it has no end.
    const RenderingContext::RunPtr run = mContext->GetRun();
    return {std::max(inState.ToContent(mJoinPosition), inState.contentInPoint),
            RenderRun::kFarAway,
            -RenderRun::kFarAway,
            run->blockSize,
            true,
            false,
            run->bypassesEffects,
            mContext};
}

void AudioClipRenderer::TakeChain(State& ioState) const {
    const AudioFormat& own = mClip->GetAudioFormat();
    const AudioFormat& track = mClip->GetOutputAudioFormat();
    ioState.chain = new Chain;
    Chain& chain = *ioState.chain;
    chain.channelCount = std::max(own.GetChannelCount(), track.GetChannelCount());
    chain.fitsRate = own.GetSampleRate() == track.GetSampleRate();
    TakeEffects(ioState);
    if (!mIsInRun) return;  // the clip makes its components for a run
    ComponentRun run = GetRun(ioState);
    const AudioFaderComponent::Ptr volume = mClip->GetVolumeComponent();
    if (volume && !volume->IsBusy()) {
        volume->SetAutomationBlockSize(kVolumeStep);
        volume->SetAutomationModeOnAllParameters(kAutomationMode_Read);
    }
    chain.volume = JoinRun(volume, run);
    const AudioMuteComponent::Ptr mute = mClip->GetMuteComponent(false);
    if (mute && !mute->IsBusy()) mute->SetAutomationModeOnAllParameters(kAutomationMode_Read);
    chain.mute = JoinRun(mute, run);
    const AudioOutputComponent::Ptr output = mClip->GetOutputComponent();
    if (!output && !ChannelMix(own.GetChannelLayout(), track.GetChannelLayout()).IsStraight()) {
        const AudioChannelMapComponent::Ptr map(new AudioChannelMapComponent(own));
        map->SetOutputFormat(track);
        chain.channelMap = JoinRun(map, run);
    }
    run.rendersAutomation = mContext->GetRun()->rendersAutomation;
    chain.output = JoinRun(output, run);
}

void AudioClipRenderer::TakeFades(State& ioState) const {
    const boost::intrusive_ptr<Fades> fades(new Fades);
    ioState.fades = fades;
    if (!mIsInRun) return;
    std::vector<AudioFadeComponent::Ptr> components;
    mClip->GetFadeComponents(components, mClip->GetZOrder());
    std::stable_sort(components.begin(), components.end(), [](const auto& inLeft, const auto& inRight) {
        return inLeft->GetFadeParams().start < inRight->GetFadeParams().start;
    });
    const ComponentRun run = GetRun(ioState);
    for (const AudioFadeComponent::Ptr& component : components)
        if (auto fade = JoinRun(component, run)) fades->components.push_back(std::move(fade));
}

// Effects that come while the clip plays are nobody's yet: the group of an empty rack rests.
void AudioClipRenderer::TakeEffects(State& ioState) const {
    ioState.effects.reset();
    ioState.latency = 0;
    if (!mClip->HasRack()) return;
    const AudioComponentGroup::Ptr effects = mClip->GetAudioFilterComponentRack()->GetAudioComponentGroup();
    if (!effects->Empty()) {
        if (mIsInRun) {
            const bool isNew = !effects->IsBusy();
            ComponentRun run = GetRun(ioState);
            run.rendersAutomation = mContext->GetRun()->rendersAutomation;
            ioState.effects = JoinRun(effects, run);
            if (isNew) effects->InitMeters(static_cast<std::int32_t>(2 * effects->GetInitialDelay()));
        }
        ioState.latency = effects->GetInitialDelay();
    }
    mClip->UpdateInitialDelay();  // who reads ahead goes by it
}

// ---- One run

void AudioClipRenderer::PrepAudioData(std::int64_t inPosition) {
    if (mIsInRun) Reset();
    mJoinPosition = inPosition;
    mIsInRun = true;
    mState.Install(CreateState());
    mRendering = true;
}

void AudioClipRenderer::Reset() {
    const vidavad::threads::Step step;  // whoever hears of recorded automation may change the clip
    mRendering = false;
    mIsInRun = false;
    const boost::intrusive_ptr<State> state(new State(*mState.GetLatest()));  // lies where the track knows it to lie
    TakeChain(*state);
    TakeFades(*state);
    mState.Install(state);
}

// ---- Messages

class AudioClipRenderer::UpdateMessage : public RealtimeMessage {
public:
    using Take = boost::function<void(State& ioState)>;

    UpdateMessage(Ptr inRenderer, Take inTake) : mRenderer(std::move(inRenderer)), mTake(std::move(inTake)) {}

    Result ExecuteOnPost() override {
        const boost::intrusive_ptr<State> old = mRenderer->mState.GetLatest(), state(new State(*old));
        mTake(*state);
        mHasMoved =
            state->start != old->start || state->end != old->end || state->contentInPoint != old->contentInPoint;
        mExchange.emplace(mRenderer->mState, mRenderer, state);
        return kGoOn;
    }
    bool IsPostedInPart() const override { return mExchange.has_value(); }
    Result ExecuteOnRealtimeThread() override {
        mExchange->Run();
        if (mHasMoved && mRenderer->mRendering) mRenderer->mReader->Invalidate();
        return kFinished;
    }

private:
    const Ptr mRenderer;
    const Take mTake;
    bool mHasMoved = false;
    std::optional<RenderSlot<State>::Exchange> mExchange;
};

AudioClipRenderer::MessagePtr AudioClipRenderer::CreateUpdateClipInfoMessage(bool inTimesOnly) {
    return new UpdateMessage(this, [this, inTimesOnly](State& ioState) {
        TakeTimes(ioState);
        if (inTimesOnly) return;
        TakeChain(ioState);
        TakeFades(ioState);
    });
}

AudioClipRenderer::MessagePtr AudioClipRenderer::CreateUpdateFadesMessage() {
    return new UpdateMessage(this, [this](State& ioState) { TakeFades(ioState); });
}

AudioClipRenderer::MessagePtr AudioClipRenderer::CreateUpdateAudioComponentGroupMessage() {
    return new UpdateMessage(this, [this](State& ioState) { TakeEffects(ioState); });
}

void AudioClipRenderer::SetBypassEffectsDelayAndAllRendering(bool inBypass) {
    if (!mClip->HasRack()) return;
    const AudioComponentGroup::Ptr effects = mClip->GetAudioFilterComponentRack()->GetAudioComponentGroup();
    if (effects->GetBypassDelayAndAllRendering() == inBypass || effects->GetPlacement().IsBusyElsewhere(mContext.get()))
        return;
    effects->SetBypassDelayAndAllRendering(inBypass);
    if (effects->Empty()) return;
    const auto queue = mRendering ? mContext->GetMessageQueue() : nullptr;
    zedevirav::RealtimeMessageQueue::PostOrExecuteIfNull(queue, CreateUpdateAudioComponentGroupMessage(), true);
}

// ---- Render side

void AudioClipRenderer::SetupBuffer(AudioBuffer* inInput, AudioBuffer* inOutput) {
    mInput = inInput;
    mOutput = inOutput;
}

bool AudioClipRenderer::GetAudioData(AudioBuffer* ioOutput, const TimelineBlock& inBlock) {
    const State& state = *mState.Get();
    if (!HasWork(state, inBlock)) {
        RestMeters(state);
        return false;
    }
    mAreMetersActive = true;
    const std::int64_t start = inBlock.position, end = inBlock.GetEnd();
    if (std::exchange(mNextPosition, inBlock.isReverse ? start : end) != (inBlock.isReverse ? end : start))
        Resume(state, inBlock);
    ReadInput(state, inBlock);
    RunChain(state, inBlock);
    const bool isHeard = ioOutput && inBlock.Meets(state.start, state.end);
    if (isHeard) MixInto(*ioOutput, state, inBlock);
    if (end >= state.end) state.chain->stretched.reset();
    return isHeard;
}

/// The effects get their input earlier, and hold it until it is heard.
bool AudioClipRenderer::HasWork(const State& inState, const TimelineBlock& inBlock) const {
    if (inState.end <= inState.start) return false;
    bool hasWork = false;
    mContext->Render_GetRun().ForEachPlace(inBlock.Prolong(inState.latency), [&](const TimelineBlock& inPiece) {
        hasWork |= inPiece.Meets(inState.start, inState.end);
    });
    return hasWork;
}

void AudioClipRenderer::RestMeters(const State& inState) {
    if (std::exchange(mAreMetersActive, false) && inState.effects) inState.effects->ResetMeters();
}

/// The user may have turned the clip's controls, or moved it, since playback came near.
void AudioClipRenderer::Resume(const State& inState, const TimelineBlock& inBlock) {
    const auto toContent = [&](std::int64_t inPosition) {
        return inState.ToContent(std::max(inPosition, inState.start));
    };
    const std::int64_t read = mContext->Render_GetRun().GetPosition(inBlock, inState.latency);
    if (inState.chain->volume) inState.chain->volume->Render_Resume(toContent(read));
    if (inState.chain->output) inState.chain->output->Render_Resume(toContent(inBlock.position));
}

void AudioClipRenderer::ReadInput(const State& inState, const TimelineBlock& inBlock) {
    const bool slices = mContext->GetID() == kRenderingContext_Offline;
    mInput->SetDataSize(inBlock.count);
    mContext->Render_GetRun().ForEachPiece(
        inBlock, inState.latency, [&](std::int64_t inDone, const TimelineBlock& inPiece) {
            mInput->SetOffset(inBlock.GetOffset(inDone, inPiece));
            ReadContent(inState, inPiece.position, inPiece.count);
            const auto& volume = inState.chain->volume;
            if (!volume) return;
            const std::int64_t position = inState.ToContent(inPiece.position);
            if (inBlock.isReverse) volume->Render_Resume(position);  // what was heard last lies behind it
            volume->ProcessBlockInplace(position, mInput, inPiece.count, inBlock.position + inDone - inState.start,
                                        slices);
        });
    mInput->SetOffset(0);
    if (inBlock.isReverse) mInput->FlipData();
}

// The clip may have other channels by now than the state says: the message with wider buffers is on its way. The reader
// fills as many as there are, and what is too much goes into the spare buffer.
void AudioClipRenderer::ReadContent(const State& inState, std::int64_t inPosition, std::int64_t inCount) {
    float** const buffers = mInput->GetBufferPtr();
    const std::size_t bufferCount = std::min<std::size_t>(mInput->GetChannelCount(), zodedezezuriz::kMostChannels);
    const std::size_t clipChannels = mClip->GetAudioFormat().GetChannelCount();
    std::array<float*, zodedezezuriz::kMostChannels> channels;
    channels.fill(mOutput->GetBufferPtr()[0]);
    std::copy_n(buffers, bufferCount, channels.begin());
    const bool isRead = inState.chain->fitsRate && clipChannels <= channels.size() &&
                        ReadClip(inState, channels.data(), clipChannels, inPosition, inCount);
    const std::size_t readCount = isRead ? clipChannels : 0;
    SilenceUtils::SilenceDamage(channels.data(), readCount, inCount);
    const std::size_t neededCount = std::min<std::size_t>(inState.chain->channelCount, bufferCount);
    if (readCount < neededCount)
        SilenceUtils::FillBuffersWithNoise(buffers + readCount, neededCount - readCount, inCount, 0, false);
}

bool AudioClipRenderer::ReadClip(const State& inState, float** outChannels, std::size_t inChannelCount,
                                 std::int64_t inPosition, std::int64_t inCount) {
    std::unique_ptr<StretchedClipReader>& stretched = inState.chain->stretched;
    if (!stretched && mContext->GetID() == kRenderingContext_Offline)
        stretched = StretchedClipReader::CreateFor(*mClip, mContext->Render_GetRun().blockSize);
    if (stretched) {
        if (!stretched->Read(inPosition - inState.start, inCount, outChannels, inChannelCount))
            mContext->ReportReadFailure();
        return true;
    }
    const std::int64_t count = mReader->ReadAudioData(outChannels, inPosition, inCount, true);
    if (mReader->TakeFailure()) mContext->ReportReadFailure();
    return count == inCount;
}

// Only the effects and a pan that moves hear the block as it is played; the rest depends on where a sample lies.
void AudioClipRenderer::RunChain(const State& inState, const TimelineBlock& inBlock) {
    Chain& chain = *inState.chain;
    if (inState.effects && !inState.effects->CanDoInplace()) RunEffects(inState, inBlock);
    const auto turn = [&] {
        if (inBlock.isReverse) mInput->FlipData();
    };
    turn();
    const std::int64_t position = inState.ToContent(inBlock.position);
    const std::int64_t sequencePosition = inBlock.position - inState.start;
    ApplyFades(*inState.fades, sequencePosition, inBlock.count);
    if (chain.output) {
        turn();
        RunStage(*chain.output, position, inState, inBlock);
        turn();
    }
    if (chain.mute) chain.mute->ProcessInplace(position, mInput, inBlock.count, sequencePosition);
    if (chain.channelMap) RunStage(*chain.channelMap, position, inState, inBlock);
}

// They are ahead of what is heard, and so come to the turn of a loop within a block: each effect at its own time.
void AudioClipRenderer::RunEffects(const State& inState, const TimelineBlock& inBlock) {
    const RenderRun& run = mContext->Render_GetRun();
    AudioComponentGroup& effects = *inState.effects;
    const bool turns = run.Loops() && !inBlock.isReverse;
    effects.SetEndOffset(turns ? inState.ToContent(run.GetEnd()) : RenderRun::kFarAway);
    effects.SetLoopBackTo(turns ? inState.ToContent(run.GetLoopBackTo()) : -RenderRun::kFarAway);
    effects.SetMeterOffset(inState.contentInPoint);
    run.ForEachPiece(inBlock, inState.latency, [&](std::int64_t inDone, const TimelineBlock& inPiece) {
        mInput->SetOffset(inDone);
        mOutput->SetOffset(inDone);
        mOutput->SetDataSize(inPiece.count);
        effects.ProcessBlock(inState.ToContent(inPiece.position), mInput, mOutput, inPiece.count,
                             inBlock.position + inDone - inState.start, mContext->GetID() == kRenderingContext_Offline);
    });
    mInput->SetOffset(0);
    mOutput->SetOffset(0);
    mOutput->SetDataSize(inBlock.count);
    std::swap(mInput, mOutput);
}

void AudioClipRenderer::RunStage(AudioComponent& ioStage, std::int64_t inPosition, const State& inState,
                                 const TimelineBlock& inBlock) {
    const std::int64_t sequencePosition = inBlock.position - inState.start, count = inBlock.count;
    const bool slices = mContext->GetID() == kRenderingContext_Offline;
    if (ioStage.CanDoInplace()) return ioStage.ProcessBlockInplace(inPosition, mInput, count, sequencePosition, slices);
    mOutput->SetOffset(0);
    mOutput->SetDataSize(count);
    ioStage.ProcessBlock(inPosition, mInput, mOutput, count, sequencePosition, slices);
    std::swap(mInput, mOutput);
}

// No sample goes through two fades: of those that have begun, the one that began last counts.
void AudioClipRenderer::ApplyFades(const Fades& inFades, std::int64_t inPosition, std::int64_t inCount) const {
    const auto isBefore = [](const RunningComponent<AudioFadeComponent>& inFade, std::int64_t inTime) {
        return inFade->Render_GetFadeParams().start < inTime;
    };
    std::int64_t end = inPosition + inCount;
    const auto first = inFades.components.begin();
    auto next = std::lower_bound(first, inFades.components.end(), end, isBefore);
    while (next != first && end > inPosition) {
        AudioFadeComponent& fade = **--next;
        const FadeParameters& parameters = fade.Render_GetFadeParams();
        const std::int64_t start = std::max(parameters.start, inPosition);
        if (parameters.start == parameters.end || start >= end) continue;
        mInput->SetOffset(start - inPosition);
        fade.ProcessInplace(start, mInput, end - start, start);
        end = start;
    }
    mInput->SetOffset(0);
}

void AudioClipRenderer::MixInto(AudioBuffer& ioOutput, const State& inState, const TimelineBlock& inBlock) const {
    const std::int64_t count = inBlock.count;
    const std::int64_t clipStart = inState.start - inBlock.position, clipEnd = inState.end - inBlock.position;
    const std::int64_t start = std::max<std::int64_t>(clipStart, 0), end = std::min(clipEnd, count);
    const std::int64_t tailStart = std::min(mClip->GetTailCrossfadeStart(), inState.end - inState.start);
    const std::int64_t hidesFrom = std::clamp(clipStart + mClip->GetHeadCrossfadeEnd(), start, end);
    const std::int64_t hidesUntil = std::clamp(clipStart + tailStart, hidesFrom, end);
    const bool isFirst = ioOutput.GetDataSize() == 0;
    const auto length = [](std::int64_t inFrom, std::int64_t inTo) { return static_cast<std::size_t>(inTo - inFrom); };
    for (std::size_t c = 0; c < ioOutput.GetChannelCount(); ++c) {
        float* const target = ioOutput.GetBufferPtr()[c];
        const float* const source = c < mInput->GetChannelCount() ? mInput->GetBufferPtr()[c] : nullptr;
        if (!source) {
            if (isFirst) vectors::Zero(static_cast<std::size_t>(count), target);
        } else if (isFirst) {
            vectors::Zero(length(0, start), target);
            vectors::Copy(length(start, end), source + start, target + start);
            vectors::Zero(length(end, count), target + end);
        } else {
            vectors::Add_InPlace(length(start, hidesFrom), source + start, target + start);
            vectors::Copy(length(hidesFrom, hidesUntil), source + hidesFrom, target + hidesFrom);
            vectors::Add_InPlace(length(hidesUntil, end), source + hidesUntil, target + hidesUntil);
        }
    }
    if (isFirst) ioOutput.SetDataSize(count);
}

}  // namespace vtb
