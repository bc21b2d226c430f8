/*
 * Renders one clip block by block and mixes it into the output of its track. The control side
 * gathers the clip's times and processing components in a State and installs it in mState; the
 * render side only reads the current one, and later changes reach it as an UpdateMessage that
 * exchanges the whole state. PrepAudioData has to start the components, and SetupBuffer has to
 * provide two working buffers, before GetAudioData can run. A block is read ahead by the delay of
 * the effects, then passes volume, effects, fades, output, mute and channel map. After each stage
 * mInput holds the result, whichever of the two buffers that is.
 */
#include "vtbackend/MixingEngine/rendering/AudioClipRenderer.h"

#include "vtbackend/core/AudioBuffer.h"
#include "vtbackend/core/SilenceUtils.h"
#include "vtbackend/layers/vuridevideraz/Utility.h"
#include "vtbackend/MixingEngine/components/AudioChannelMapComponent.h"
#include "vtbackend/MixingEngine/components/AudioFadeComponent.h"
#include "vtbackend/MixingEngine/components/AudioFaderComponent.h"
#include "vtbackend/MixingEngine/components/AudioMuteComponent.h"
#include "vtbackend/MixingEngine/components/LeavingComponents.h"
#include "vtbackend/MixingEngine/components/PaddedChannels.h"
#include "vtbackend/MixingEngine/components/RenderingContext.h"
#include "vtbackend/MixingEngine/effects/AudioFilterComponentRack.h"
#include "vtbackend/MixingEngine/outputs/AudioOutputComponent.h"
#include "vtbackend/MixingEngine/outputs/SpeakerLayout.h"
#include "vtbackend/multitrack/AudioClip.h"
#include "vtbackend/PlayerSupport/StretchedClipReader.h"

#include <algorithm>
#include <array>
#include <memory>
#include <numeric>
#include <optional>
#include <utility>
#include <vector>

namespace vtb {

namespace vectors = vuridevideraz::utility;
using zedevirav::RealtimeMessage;
using zodedezezuriz::AudioFormat;

namespace {

constexpr std::int64_t kVolumeStep = 512;  // samples over which automated volume is a straight line
// When the effects need their input further ahead than this many samples, GetAudioData has every
// block read in the way that is otherwise used for filling delay lines.
constexpr std::int64_t kLongestPrefetchedDelay = 8192;

/// For each channel of the track the one that the clip gives it: by speaker in 5.1, else by position.
std::vector<std::size_t> PairChannels(const AudioFormat& inClip, const AudioFormat& inTrack) {
    std::vector<std::size_t> sources(inTrack.GetChannelCount());
    std::iota(sources.begin(), sources.end(), std::size_t{0});
    if (inClip.GetChannelCount() != kSpeakerCount || inTrack.GetChannelCount() != kSpeakerCount) return sources;
    // kSpeakerCount marks a channel without a source, and MixInto would skip it. Example: a clip
    // in the order L R C LFE Ls Rs on a track in the order L C R Ls Rs LFE gives {0, 2, 1, 4, 5,
    // 3}.
    std::vector<std::size_t> bySpeaker(kSpeakerCount, kSpeakerCount);
    for (int speaker = 0; speaker < kSpeakerCount; ++speaker) {
        const std::uint64_t source = inClip.GetChannelIndex(GetSpeakerLabelByIndex(speaker));
        const std::uint64_t target = inTrack.GetChannelIndex(GetSpeakerLabelByIndex(speaker));
        // One speaker missing on either side makes the pairing by speaker incomplete, so all
        // channels fall back to their positions rather than a part of them.
        if (source >= kSpeakerCount || target >= kSpeakerCount) return sources;
        bySpeaker[target] = source;
    }
    return bySpeaker;
}

}  // namespace

/// What the clip's audio goes through. All but the fades are null when the clip has none.
struct AudioClipRenderer::Chain : vidavad::utility::RefCountedObject {
    // The components that are there, for starting and stopping them. The fades come first, so this
    // is not the order in which RunChain uses them.
    std::vector<AudioComponent::Ptr> GetComponents() const;

    AudioFaderComponent::Ptr volume;
    AudioComponentGroup::Ptr effects;
    std::vector<AudioFadeComponent::Ptr> fades;
    AudioOutputComponent::Ptr output;
    AudioMuteComponent::Ptr mute;
    AudioChannelMapComponent::Ptr channelMap;  ///< where the output has other channels than the clip
    /// For a clip that is stretched as it plays. A playback stream has stretched it already; here that is left to do
    /// offline, and for what fills delay lines.
    std::unique_ptr<StretchedClipReader> stretched;
    std::uint64_t channelCount = 0;           ///< the most that a stage has
    std::vector<std::size_t> sourceChannels;  ///< for each of the track's channels the one that it gets

    std::vector<AudioFadeComponent*> fadesByStart;  ///< render side: it alone knows where they begin just now
};

/// The clip as the render side knows it. Times are samples of the timeline.
struct AudioClipRenderer::State : vidavad::utility::RefCountedObject {
    std::int64_t start = 0, end = 0, contentInPoint = 0;
    // How many samples ahead of the output the effects need their input; 0 without effects.
    std::int64_t initialDelay = 0;
    bool runsEffects = false;  ///< they have been started
    boost::intrusive_ptr<Chain> chain;

    // Example: with a start of 1000 and an in-point of 300, position 1200 of the timeline is 500
    // in the content. Positions before the start give places before the in-point.
    std::int64_t ToContent(std::int64_t inPosition) const { return inPosition - start + contentInPoint; }
};

struct AudioClipRenderer::Block {
    std::int64_t position, count;
    // Also set in ordinary blocks when the delay exceeds kLongestPrefetchedDelay.
    bool isFillingInitialDelay;

    std::int64_t GetEnd() const { return position + count; }
};

std::vector<AudioComponent::Ptr> AudioClipRenderer::Chain::GetComponents() const {
    std::vector<AudioComponent::Ptr> components(fades.begin(), fades.end());
    components.insert(components.end(), {volume, effects, output, mute, channelMap});
    // Stages that the clip lacks were inserted as null; callers dereference what they get without
    // checking.
    std::erase(components, nullptr);
    return components;
}

AudioClipRenderer::AudioClipRenderer(boost::intrusive_ptr<RenderingContext> inContext, AudioContentReader::Ptr inReader,
                                     boost::intrusive_ptr<AudioClip> inClip)
    : mContext(std::move(inContext)), mReader(std::move(inReader)), mClip(std::move(inClip)) {
    // The getters dereference the latest state unchecked, so one has to be installed before the
    // first run.
    const boost::intrusive_ptr<State> state(new State);
    TakeTimes(*state);
    TakeChain(*state);
    mState.Install(state);
}

AudioClipRenderer::~AudioClipRenderer() {
    Reset();
}

boost::intrusive_ptr<AudioClip> AudioClipRenderer::GetClip() const {
    return mClip;
}
std::int64_t AudioClipRenderer::GetInitialDelay() const {
    return mState.GetLatest()->initialDelay;
}
std::uint64_t AudioClipRenderer::GetChannelCount() const {
    return mState.GetLatest()->chain->channelCount;
}
// Work begins before the clip is heard, because the effects must be fed first: a clip at 48000
// with a delay of 1024 needs its first block at 46976.
std::int64_t AudioClipRenderer::GetWorkStart() const {
    return mState.GetLatest()->start - GetInitialDelay();
}
std::int64_t AudioClipRenderer::GetWorkEnd() const {
    return mState.GetLatest()->end;
}

// ---- The clip as it is, control side

void AudioClipRenderer::TakeTimes(State& ioState) const {
    ioState.start = mClip->GetStartTime();
    ioState.end = mClip->GetEndTime();
    ioState.contentInPoint = mClip->GetContentInPoint();
}

boost::intrusive_ptr<AudioClipRenderer::Chain> AudioClipRenderer::CreateChain() const {
    const AudioFormat& own = mClip->GetAudioFormat();
    const AudioFormat& track = mClip->GetOutputAudioFormat();
    const boost::intrusive_ptr<Chain> chain(new Chain);
    chain->volume = mClip->GetVolumeComponent();
    // The group is taken even if the rack is empty, so a group that is there does not mean that
    // there are effects; TakeEffects asks for that separately.
    if (const auto rack = mClip->GetAudioFilterComponentRack()) chain->effects = rack->GetAudioComponentGroup();
    chain->output = mClip->GetOutputComponent();
    chain->mute = mClip->GetMuteComponent(false);
    mClip->GetFadeComponents(chain->fades, mClip->GetZOrder());
    for (const auto& fade : chain->fades) chain->fadesByStart.push_back(fade.get());
    // The map is only for a clip without an output component; with one, that stage is what
    // delivers the track's channels.
    if (!chain->output && own.GetChannelCount() != track.GetChannelCount()) {
        chain->channelMap = new AudioChannelMapComponent(own);
        chain->channelMap->SetOutputFormat(track);
    }
    // The same two buffers carry the clip's channels before the output stage and the track's after
    // it, so they need room for the larger number.
    chain->channelCount = std::max(own.GetChannelCount(), track.GetChannelCount());
    chain->sourceChannels = PairChannels(own, track);
    return chain;
}

ComponentRun AudioClipRenderer::GetRun(const State& inState) const {
    // Positions come to the components as places in the content, which the renderer has wrapped: to them it has no end.
    constexpr std::int64_t kFarAway = std::int64_t{1} << 61;
    // A run that starts before the clip begins at the in-point: with mStart 0, a clip at 1000 and
    // an in-point of 300, ToContent gives -700 and 300 is used.
    return {std::max(inState.ToContent(mStart), inState.contentInPoint),
            kFarAway,
            -kFarAway,
            mBlockSize,
            true,
            false,
            mContext};
}

// Outside a run this only gathers the components and the delay. In a run it also starts them, for
// which mStart, mBlockSize and mRenderAutomation must be set already.
void AudioClipRenderer::TakeChain(State& ioState) const {
    ioState.chain = CreateChain();
    TakeEffects(ioState);
    if (!mRendering) return;
    Chain& chain = *ioState.chain;
    chain.stretched = StretchedClipReader::CreateFor(*mClip, mBlockSize);
    ComponentRun run = GetRun(ioState);
    // A component that is already busy keeps its automation settings, so an update during playback
    // does not change them under the render side.
    if (chain.volume && !chain.volume->IsBusy()) {
        chain.volume->SetAutomationBlockSize(kVolumeStep);
        chain.volume->SetAutomationModeOnAllParameters(kAutomationMode_Read);
    }
    if (chain.mute && !chain.mute->IsBusy()) chain.mute->SetAutomationModeOnAllParameters(kAutomationMode_Read);
    for (const AudioComponent::Ptr& component : chain.GetComponents()) {
        // Fades, volume and mute follow their automation in any case; only for the output, and for
        // the effects in TakeEffects, does the caller of PrepAudioData decide.
        run.rendersAutomation = component != chain.output || mRenderAutomation;
        if (component != chain.effects) component->GetPlacement().Start(this, run);
    }
}

// Effects that come while the clip plays are nobody's yet: the group of an empty rack rests.
void AudioClipRenderer::TakeEffects(State& ioState) const {
    AudioComponentGroup* const effects = ioState.chain->effects.get();
    // The state is usually a copy of an earlier one, so the old answer has to be cleared first.
    ioState.runsEffects = false;
    const bool hasEffects = effects && !effects->Empty();
    if (hasEffects && mRendering) {
        // Asked before Start takes the group into use. An update that finds it running must not
        // set up its meters anew.
        const bool isNew = !effects->IsBusy();
        ComponentRun run = GetRun(ioState);
        run.rendersAutomation = mRenderAutomation;
        ioState.runsEffects = effects->GetPlacement().Start(this, run);
        if (isNew) effects->InitMeters(static_cast<std::int32_t>(2 * effects->GetInitialDelay()));
        effects->SetMeterOffset(ioState.contentInPoint);
    }
    // Taken outside a run as well, so that GetWorkStart reaches back far enough before
    // PrepAudioData is called.
    ioState.initialDelay = hasEffects ? effects->GetInitialDelay() : 0;
}

// ---- One run

void AudioClipRenderer::PrepAudioData(std::int64_t inStart, std::int64_t inBlockSize, bool inRenderAutomation,
                                      bool inFillInitialDelay) {
    // Ends the earlier run first, so that its components are stopped before they are started with
    // the new position and block size.
    if (mRendering) Reset();
    mStart = inStart;
    mBlockSize = inBlockSize;
    mRenderAutomation = inRenderAutomation;
    mRendering = true;
    const boost::intrusive_ptr<State> state(new State(*mState.GetLatest()));
    TakeTimes(*state);
    TakeChain(*state);
    mState.Install(state);
    // Needed only if the effects should already hold audio of the clip when the run starts. With a
    // delay of 1000 and a clip at 5000, a run from 4500 needs it (5000 < 5500), one from 3900 does
    // not. The state must be installed by now, since GetAudioData reads it.
    if (inFillInitialDelay && state->start < inStart + state->initialDelay && inStart < state->end)
        FillInitialDelay(inStart);
}

// In buffers of its own: other tracks may be playing meanwhile, in those that all share.
void AudioClipRenderer::FillInitialDelay(std::int64_t inStart) {
    if (GetInitialDelay() == 0) return;
    const AudioFormat format =
        AudioFormat::CreateDefaultAudioFormat(GetChannelCount(), mClip->GetAudioFormat().GetSampleRate());
    AudioBuffer input(mBlockSize, format), output(mBlockSize, format);
    SetupBuffer(&input, &output);
    // Runs the blocks just before the start without an output, so the effects take in their input
    // and the result is dropped. A delay of 1000 with blocks of 512 makes one block of 512 and one
    // of 488.
    for (std::int64_t position = inStart - GetInitialDelay(); position < inStart; position += mBlockSize)
        GetAudioData(nullptr, position, std::min(mBlockSize, inStart - position), true);
    // The two buffers end with this function, so the members must not keep pointing at them. The
    // caller has to set up its own before it renders.
    SetupBuffer(nullptr, nullptr);
}

// The state stays installed, so the getters go on working. With mRendering off, later updates
// gather components without starting them.
void AudioClipRenderer::Reset() {
    mRendering = false;
    for (const AudioComponent::Ptr& component : mState.GetLatest()->chain->GetComponents())
        component->GetPlacement().Stop(this);
}

// ---- Messages

class AudioClipRenderer::UpdateMessage : public RealtimeMessage {
public:
    using Take = boost::function<void(State& ioState)>;

    UpdateMessage(Ptr inRenderer, Take inTake) : mRenderer(std::move(inRenderer)), mTake(std::move(inTake)) {}

    Result ExecuteOnPost() override {
        // Changes go into a copy, since the render side may be reading the old state until the
        // exchange runs. The copy shares the chain unless mTake replaces it.
        const boost::intrusive_ptr<State> old = mRenderer->mState.GetLatest(), state(new State(*old));
        mTake(*state);
        mHasMoved =
            state->start != old->start || state->end != old->end || state->contentInPoint != old->contentInPoint;
        if (state->chain != old->chain) LetGo(old->chain->GetComponents(), state->chain->GetComponents());
        mExchange.emplace(mRenderer->mState, mRenderer, state);
        return kGoOn;
    }
    bool IsPostedInPart() const override { return mExchange.has_value(); }
    Result ExecuteOnRealtimeThread() override {
        mExchange->Run();
        // What the reader has prepared belongs to the old places of the clip, so it is given up
        // when a time has changed. A change of components alone leaves it as it is.
        if (mHasMoved && mRenderer->mRendering) mRenderer->mReader->Invalidate();
        return kGoOn;
    }
    Result ExecuteOnControlThread() override {
        // Components that dropped out are stopped only here, after the exchange on the realtime
        // thread: until then the render side could still be processing with them.
        mLeaving.Stop();
        return kFinished;
    }

private:
    void LetGo(const std::vector<AudioComponent::Ptr>& inOld, const std::vector<AudioComponent::Ptr>& inNew) {
        // Components that both chains contain keep running and must not be stopped; the comparison
        // is by object.
        for (const AudioComponent::Ptr& component : inOld)
            if (std::find(inNew.begin(), inNew.end(), component) == inNew.end())
                mLeaving.Add(component, mRenderer.get());
    }

    // Keeps the renderer alive while the message is under way, which the callbacks rely on: they
    // capture it as a bare pointer.
    const Ptr mRenderer;
    const Take mTake;
    bool mHasMoved = false;
    LeavingComponents mLeaving;
    std::optional<RenderSlot<State>::Exchange> mExchange;
};

AudioClipRenderer::MessagePtr AudioClipRenderer::CreateUpdateClipInfoMessage(bool inTimesOnly) {
    return new UpdateMessage(this, [this, inTimesOnly](State& ioState) {
        // With times only, the old and the new state share one chain, so no component is started
        // or let go.
        TakeTimes(ioState);
        if (!inTimesOnly) TakeChain(ioState);
    });
}

AudioClipRenderer::MessagePtr AudioClipRenderer::CreateUpdateAudioComponentGroupMessage() {
    return new UpdateMessage(this, [this](State& ioState) { TakeEffects(ioState); });
}

void AudioClipRenderer::SetBypassEffectsDelayAndAllRendering(bool inBypass) {
    AudioComponentGroup* const effects = mState.GetLatest()->chain->effects.get();
    if (!effects || effects->GetBypassDelayAndAllRendering() == inBypass) return;
    effects->SetBypassDelayAndAllRendering(inBypass);
    // The bypass can change the delay, which the state holds as a copy, so the state has to be
    // renewed. An empty group contributes no delay, and nothing needs to follow.
    if (effects->Empty()) return;
    const auto queue = mRendering ? mContext->GetMessageQueue() : nullptr;
    zedevirav::RealtimeMessageQueue::PostOrExecuteIfNull(queue, CreateUpdateAudioComponentGroupMessage(), true);
}

// ---- Render side

void AudioClipRenderer::SetupBuffer(AudioBuffer* inInput, AudioBuffer* inOutput) {
    mInput = inInput;
    mOutput = inOutput;
}

// Returns whether the block was mixed into ioOutput. False does not mean that nothing ran: blocks
// that only feed the effects ahead of the clip's start go through the chain too.
bool AudioClipRenderer::GetAudioData(AudioBuffer* ioOutput, std::int64_t inPosition, std::int64_t inCount,
                                     bool inFillingInitialDelay) {
    const State& state = *mState.Get();
    const Block block = {inPosition, inCount, inFillingInitialDelay || state.initialDelay > kLongestPrefetchedDelay};
    if (!HasWork(state, block)) {
        RestMeters(state);
        return false;
    }
    mAreMetersActive = true;
    ReadInput(state, block);
    RunChain(state, block);
    const bool isHeard = ioOutput && inPosition < state.end && block.GetEnd() > state.start;
    if (isHeard) MixInto(*ioOutput, state, block);
    return isHeard;
}

bool AudioClipRenderer::HasWork(const State& inState, const Block& inBlock) const {
    if (inState.end <= inState.start) return false;
    const std::int64_t workStart = inState.start - inState.initialDelay;
    const auto hasWork = [&](std::int64_t inStart, std::int64_t inEnd) {
        // Ranges exclude their ends, so a block that merely touches the clip has no work. The
        // first comparison also rejects a range that the loop calculation below has left empty.
        return inStart < inEnd && inStart < inState.end && inEnd > workStart;
    };
    if (hasWork(inBlock.position, inBlock.GetEnd())) return true;
    if (!mRange.Loops() || inBlock.position < mRange.loopBackTo || inState.end <= mRange.loopBackTo) return false;
    // Before the end of a loop the effects already get its beginning.
    const std::int64_t length = mRange.GetLoopLength();
    // Example: a loop from 1000 to 5000, a clip from 1000 to 2000, a delay of 600. Block 4200 to
    // 4712 is taken from 4400 on, where reading ahead crosses the loop's end, and moved back by
    // 4000: 400 to 712 overlaps the work range that starts at 400. Block 3800 to 4312 gives 400 to
    // 312, which is empty.
    return hasWork(std::max(inBlock.position, mRange.end - inState.initialDelay) - length, inBlock.GetEnd() - length);
}

void AudioClipRenderer::RestMeters(const State& inState) {
    // The exchange lets the meters be reset once, in the first idle block after a working one,
    // instead of in each idle block.
    if (std::exchange(mAreMetersActive, false) && inState.chain->effects) inState.chain->effects->ResetMeters();
}

void AudioClipRenderer::ReadInput(const State& inState, const Block& inBlock) {
    const bool slices = mContext->GetID() == kRenderingContext_Offline;
    std::int64_t position = mRange.Wrap(inBlock.position + inState.initialDelay);
    mInput->SetDataSize(inBlock.count);
    for (std::int64_t done = 0; done < inBlock.count;) {
        // A block that crosses the loop's end is read in pieces: in a loop from 1000 to 5000, 512
        // samples from 4900 become 100 there and 412 from 1000.
        const std::int64_t count = mRange.CutBlock(position, inBlock.count - done);
        mInput->SetOffset(done);
        ReadContent(inState, position, count, inBlock.isFillingInitialDelay);
        // Volume is applied to each piece, ahead of the effects, because its place in the content
        // jumps where the loop wraps. The position in the sequence counts on without a jump.
        if (AudioFaderComponent* const volume = inState.chain->volume.get())
            volume->ProcessBlockInplace(inState.ToContent(position), mInput, count,
                                        inBlock.position + done - inState.start, slices);
        done += count;
        position = mRange.Wrap(position + count);
    }
    mInput->SetOffset(0);
}

// The clip may have other channels by now than the state says: the message with wider buffers is on its way. The reader
// fills as many as there are, and what is too much goes into the spare buffer.
void AudioClipRenderer::ReadContent(const State& inState, std::int64_t inPosition, std::int64_t inCount,
                                    bool inFillingInitialDelay) {
    float** const buffers = mInput->GetBufferPtr();
    const std::size_t bufferCount = std::min<std::size_t>(mInput->GetChannelCount(), PaddedChannels::kMostChannels);
    const std::size_t clipChannels = mClip->GetAudioFormat().GetChannelCount();
    std::array<float*, PaddedChannels::kMostChannels> channels;
    // Every pointer first leads to the spare buffer, then the real ones replace as many as exist.
    // What lands in mOutput does no harm, as a stage writes it only later.
    channels.fill(mOutput->GetBufferPtr()[0]);
    std::copy_n(buffers, bufferCount, channels.begin());
    const bool isRead = clipChannels <= channels.size() &&
                        ReadClip(inState, channels.data(), clipChannels, inPosition, inCount, inFillingInitialDelay);
    // An incomplete read counts as no channel at all, so everything the chain needs is filled in
    // below. A mono clip on a stereo track has one channel read and one filled.
    const std::size_t readCount = isRead ? clipChannels : 0;
    const std::size_t neededCount = std::min<std::size_t>(inState.chain->channelCount, bufferCount);
    if (readCount < neededCount)
        SilenceUtils::FillBuffersWithNoise(buffers + readCount, neededCount - readCount, inCount, 0, false);
}

bool AudioClipRenderer::ReadClip(const State& inState, float** outChannels, std::size_t inChannelCount,
                                 std::int64_t inPosition, std::int64_t inCount, bool inFillingInitialDelay) {
    const bool comesStretched = mContext->GetID() == kRenderingContext_Playback && !inFillingInitialDelay;
    if (StretchedClipReader* const reader = comesStretched ? nullptr : inState.chain->stretched.get()) {
        // The stretched reader counts from the clip's start rather than along the timeline. A
        // failure is reported, yet its buffers still count as read.
        if (!reader->Read(inPosition - inState.start, inCount, outChannels, inChannelCount))
            mContext->ReportReadFailure();
        return true;
    }
    const std::int64_t count = mReader->ReadAudioData(outChannels, inPosition, inCount, true, inFillingInitialDelay);
    if (mReader->TakeFailure()) mContext->ReportReadFailure();
    return count == inCount;
}

void AudioClipRenderer::RunChain(const State& inState, const Block& inBlock) {
    Chain& chain = *inState.chain;
    if (inState.runsEffects && !chain.effects->CanDoInplace())
        RunStage(*chain.effects, inState.ToContent(mRange.Wrap(inBlock.position + inState.initialDelay)), inState,
                 inBlock);
    // The effects were given the place they read ahead, but what they deliver belongs to the block
    // itself. With a delay of 1024, block 48000 was read at 49024, and from here on counts as
    // 48000.
    const std::int64_t position = inState.ToContent(inBlock.position);
    ApplyFades(chain, inBlock.position - inState.start, inBlock.count);
    if (chain.output) RunStage(*chain.output, position, inState, inBlock);
    if (chain.mute) chain.mute->ProcessInplace(position, mInput, inBlock.count, inBlock.position - inState.start);
    if (chain.channelMap) RunStage(*chain.channelMap, position, inState, inBlock);
}

void AudioClipRenderer::RunStage(AudioComponent& ioStage, std::int64_t inPosition, const State& inState,
                                 const Block& inBlock) {
    const std::int64_t sequencePosition = inBlock.position - inState.start;
    const bool slices = mContext->GetID() == kRenderingContext_Offline;
    // A stage that works in place leaves its result in mInput. The others write to mOutput, and
    // the swap makes that the input of the next stage, so both buffers must be large enough for
    // either role.
    if (ioStage.CanDoInplace())
        return ioStage.ProcessBlockInplace(inPosition, mInput, inBlock.count, sequencePosition, slices);
    mOutput->SetOffset(0);
    mOutput->SetDataSize(inBlock.count);
    ioStage.ProcessBlock(inPosition, mInput, mOutput, inBlock.count, sequencePosition, slices);
    std::swap(mInput, mOutput);
}

// No sample goes through two fades: of those that have begun, the one that began last counts.
void AudioClipRenderer::ApplyFades(Chain& ioChain, std::int64_t inPosition, std::int64_t inCount) const {
    std::vector<AudioFadeComponent*>& fades = ioChain.fadesByStart;
    const auto getStart = [&](std::size_t inIndex) { return fades[inIndex]->Render_GetFadeParams().start; };
    // Sorts in place by insertion, since fades can be moved during playback. Usually they are in
    // order already, and then this is a single pass of comparisons; equal starts keep their order.
    for (std::size_t i = 1; i < fades.size(); ++i)
        for (std::size_t k = i; k > 0 && getStart(k) < getStart(k - 1); --k) std::swap(fades[k], fades[k - 1]);

    std::int64_t end = inPosition + inCount;
    // Goes from the last start to the first, and each fade takes what is left from its start on.
    // In a block from 0 to 512, fades at 0 and 300 get 0 to 300 and 300 to 512. A fade keeps its
    // part even past its own end.
    for (std::size_t i = fades.size(); i-- > 0 && end > inPosition;) {
        const FadeParameters& fade = fades[i]->Render_GetFadeParams();
        const std::int64_t start = std::max(fade.start, inPosition);
        if (fade.start == fade.end || start >= end) continue;
        mInput->SetOffset(start - inPosition);
        fades[i]->ProcessInplace(start, mInput, end - start, start);
        end = start;
    }
    mInput->SetOffset(0);
}

void AudioClipRenderer::MixInto(AudioBuffer& ioOutput, const State& inState, const Block& inBlock) const {
    const std::int64_t clipStart = inState.start - inBlock.position, clipEnd = inState.end - inBlock.position;
    // The audible part, counted from the block's start: in a block of 512 at 1000, a clip from
    // 1100 to 1400 has 100 to 400. GetAudioData calls this only when they overlap; clamp below
    // needs start not to exceed end.
    const std::int64_t start = std::max<std::int64_t>(clipStart, 0), end = std::min(clipEnd, inBlock.count);
    const std::int64_t tailStart = std::min(mClip->GetTailCrossfadeStart(), inState.end - inState.start);
    // Between its crossfades the clip replaces what lies beneath, within them it is added. If the
    // head crossfade ends at 50 and the tail's starts at 250 in that example, 100 to 150 is added,
    // 150 to 350 copied and 350 to 400 added. Crossfades that overlap leave nothing to copy.
    const std::int64_t hidesFrom = std::clamp(clipStart + mClip->GetHeadCrossfadeEnd(), start, end);
    const std::int64_t hidesUntil = std::clamp(clipStart + tailStart, hidesFrom, end);
    // A data size of 0 says that nothing has been written for this block yet. The buffer may hold
    // old samples, so the first clip also writes silence around itself.
    const bool isFirst = ioOutput.GetDataSize() == 0;
    const std::vector<std::size_t>& sources = inState.chain->sourceChannels;
    const auto length = [](std::int64_t inFrom, std::int64_t inTo) { return static_cast<std::size_t>(inTo - inFrom); };
    for (std::size_t c = 0; c < ioOutput.GetChannelCount(); ++c) {
        float* const target = ioOutput.GetBufferPtr()[c];
        const bool hasSource = c < sources.size() && sources[c] < mInput->GetChannelCount();
        const float* const source = hasSource ? mInput->GetBufferPtr()[sources[c]] : nullptr;
        if (!source) {
            if (isFirst) vectors::Zero(static_cast<std::size_t>(inBlock.count), target);
        } else if (isFirst) {
            vectors::Zero(length(0, start), target);
            vectors::Copy(length(start, end), source + start, target + start);
            vectors::Zero(length(end, inBlock.count), target + end);
        } else {
            vectors::Add_InPlace(length(start, hidesFrom), source + start, target + start);
            vectors::Copy(length(hidesFrom, hidesUntil), source + hidesFrom, target + hidesFrom);
            vectors::Add_InPlace(length(hidesUntil, end), source + hidesUntil, target + hidesUntil);
        }
    }
    // Set after all channels are done, so that the next clip mixes with this one instead of
    // overwriting it. The caller has to put it back to 0 for a new block.
    if (isFirst) ioOutput.SetDataSize(inBlock.count);
}

}  // namespace vtb
