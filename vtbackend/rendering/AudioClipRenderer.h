#pragma once

#include "vtbackend/layers/vidavad/RefCounting.h"
#include "vtbackend/layers/zedevirav/RealtimeMessage.h"
#include "vtbackend/layers/zodedezezuriz/Audio.h"
#include "vtbackend/MixingEngine/components/AudioComponent.h"
#include "vtbackend/MixingEngine/components/RenderRun.h"
#include "vtbackend/MixingEngine/components/RenderSlot.h"
#include "vtbackend/MixingEngine/tracks/AudioContentReader.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <atomic>
#include <cstddef>
#include <cstdint>

namespace vtb {

class AudioBuffer;
class AudioClip;
class RenderingContext;

/// Renders one clip for its content track: reads its audio, runs its volume, effects, fades, panner and mute, and puts
/// the result into the track's block, where it hides what the clips below it wrote, except in crossfades.
///
/// The effects get their input earlier by the time that they take, so that what comes out stands where the clip lies.
///
/// The control side changes the clip by messages. Each brings a new state, which the render side takes over between two
/// blocks. The components stay those of the clip. What another graph runs of them is left out.
///
/// A session has tens of thousands of clips, of which a run starts those that it comes near. The others rest, and the
/// render side passes over them.
class AudioClipRenderer : public vidavad::utility::RefCountedObject {
public:
    using Ptr = boost::intrusive_ptr<AudioClipRenderer>;
    using MessagePtr = boost::intrusive_ptr<zedevirav::RealtimeMessage>;

    AudioClipRenderer(boost::intrusive_ptr<RenderingContext> inContext, AudioContentReader::Ptr inReader,
                      boost::intrusive_ptr<AudioClip> inClip);
    ~AudioClipRenderer() override;
    AudioClipRenderer(const AudioClipRenderer&) = delete;
    AudioClipRenderer& operator=(const AudioClipRenderer&) = delete;

    // Control side
    /// Joins the run of the context, which is at this position; the render side may already be playing others.
    void PrepAudioData(std::int64_t inPosition);
    /// While the render side does not reach the renderer.
    void Reset();

    boost::intrusive_ptr<AudioClip> GetClip() const;
    bool IsRendering() const { return mRendering; }  ///< either side
    /// Samples by which the clip's effects are late.
    std::int64_t GetInitialDelay() const;
    void SetBypassEffectsDelayAndAllRendering(bool inBypass);
    /// The work buffers need as many channels.
    std::uint64_t GetChannelCount() const;
    // Where the clip lies, as last posted
    std::int64_t GetStart() const;
    std::int64_t GetEnd() const;
    /// Takes the clip as it is now; inTimesOnly: only where it lies. The track must hear of it in the same message, for
    /// it knows the clips by their places and has buffers for their channels.
    MessagePtr CreateUpdateClipInfoMessage(bool inTimesOnly);
    /// After a change of the clip's effects.
    MessagePtr CreateUpdateAudioComponentGroupMessage();
    /// After a change of any of the clip's fades.
    MessagePtr CreateUpdateFadesMessage();

    // Render side
    /// Before each block, for all clips use the same work buffers in turn.
    void SetupBuffer(AudioBuffer* inInput, AudioBuffer* inOutput);
    /// Puts the clip's part of a block into the output, which is empty (data size 0) or holds the clips below. False
    /// when nothing of the clip is heard in it. A null output only keeps the effects going. Backwards, the effects hear
    /// the last sample first, but the block comes as it lies. It must not reach beyond where playback turns.
    bool GetAudioData(AudioBuffer* ioOutput, const TimelineBlock& inBlock);

private:
    class UpdateMessage;
    struct Chain;
    struct Fades;
    struct State;

    // Control side
    /// Of the clip as it is.
    boost::intrusive_ptr<State> CreateState() const;
    void TakeTimes(State& ioState) const;
    /// Take over all or only a part of the clip's components as they are, and start them while the renderer runs.
    void TakeChain(State& ioState) const;
    void TakeEffects(State& ioState) const;
    void TakeFades(State& ioState) const;
    ComponentRun GetRun(const State& inState) const;

    // Render side
    bool HasWork(const State& inState, const TimelineBlock& inBlock) const;
    void ReadInput(const State& inState, const TimelineBlock& inBlock);
    void ReadContent(const State& inState, std::int64_t inPosition, std::int64_t inCount);
    bool ReadClip(const State& inState, float** outChannels, std::size_t inChannelCount, std::int64_t inPosition,
                  std::int64_t inCount);
    void RunChain(const State& inState, const TimelineBlock& inBlock);
    void RunEffects(const State& inState, const TimelineBlock& inBlock);
    void RunStage(AudioComponent& ioStage, std::int64_t inPosition, const State& inState, const TimelineBlock& inBlock);
    void ApplyFades(const Fades& inFades, std::int64_t inPosition, std::int64_t inCount) const;
    void MixInto(AudioBuffer& ioOutput, const State& inState, const TimelineBlock& inBlock) const;
    void Resume(const State& inState, const TimelineBlock& inBlock);
    void RestMeters(const State& inState);

    const boost::intrusive_ptr<RenderingContext> mContext;
    const AudioContentReader::Ptr mReader;
    const boost::intrusive_ptr<AudioClip> mClip;

    // Control side
    std::int64_t mJoinPosition = 0;  ///< where the run was then
    bool mIsInRun = false;

    // Both sides
    RenderSlot<State> mState;             ///< never null
    std::atomic<bool> mRendering{false};  ///< everything has been started

    // Render side
    AudioBuffer* mInput = nullptr;   ///< holds the clip's audio after each stage
    AudioBuffer* mOutput = nullptr;  ///< takes what the next stage makes of it, and they swap
    bool mAreMetersActive = false;
    std::int64_t mNextPosition = -1;  ///< where a block goes on from the last one
};

}  // namespace vtb
