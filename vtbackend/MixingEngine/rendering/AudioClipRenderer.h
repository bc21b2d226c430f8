#pragma once

#include "vtbackend/layers/vidavad/RefCounting.h"
#include "vtbackend/layers/zedevirav/RealtimeMessage.h"
#include "vtbackend/layers/zodedezezuriz/Audio.h"
#include "vtbackend/MixingEngine/components/AudioComponent.h"
#include "vtbackend/MixingEngine/components/RenderSlot.h"
#include "vtbackend/MixingEngine/rendering/AudioContentReader.h"
#include "vtbackend/MixingEngine/rendering/PlayRange.h"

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
/// blocks. The components stay those of the clip; they belong to the renderer that started them last.
class AudioClipRenderer : public vidavad::utility::RefCountedObject {
public:
    using Ptr = boost::intrusive_ptr<AudioClipRenderer>;
    using MessagePtr = boost::intrusive_ptr<zedevirav::RealtimeMessage>;

    AudioClipRenderer(boost::intrusive_ptr<RenderingContext> inContext, AudioContentReader::Ptr inReader,
                      boost::intrusive_ptr<AudioClip> inClip);
    ~AudioClipRenderer() override;
    AudioClipRenderer(const AudioClipRenderer&) = delete;
    AudioClipRenderer& operator=(const AudioClipRenderer&) = delete;

    // One run, on the control side while the render side does not reach the renderer
    /// With inFillInitialDelay the effects get what the first block needs of the audio before it; the range must be set
    /// then.
    void PrepAudioData(std::int64_t inStart, std::int64_t inBlockSize, bool inRenderAutomation,
                       bool inFillInitialDelay);
    /// Components that another renderer has taken go on.
    void Reset();

    // Control side
    boost::intrusive_ptr<AudioClip> GetClip() const;
    bool IsRendering() const { return mRendering; }
    /// Samples by which the clip's effects are late.
    std::int64_t GetInitialDelay() const;
    void SetBypassEffectsDelayAndAllRendering(bool inBypass);
    /// The work buffers need as many channels.
    std::uint64_t GetChannelCount() const;
    /// The timeline over which the renderer has work: from where its effects get their first input to the clip's end.
    std::int64_t GetWorkStart() const;
    std::int64_t GetWorkEnd() const;
    /// Takes the clip as it is now; inTimesOnly: only where it lies. The track must hear of it in the same message, for
    /// it knows the clips by their places and has buffers for their channels.
    MessagePtr CreateUpdateClipInfoMessage(bool inTimesOnly);
    /// After a change of the clip's effects.
    MessagePtr CreateUpdateAudioComponentGroupMessage();

    // Render side
    /// Before each block, for all clips use the same work buffers in turn.
    void SetupBuffer(AudioBuffer* inInput, AudioBuffer* inOutput);
    void SetPlayRange(const PlayRange& inRange) { mRange = inRange; }
    /// Puts the clip's part of a block into the output, which is empty (data size 0) or holds the clips below. False
    /// when nothing of the clip is heard in it. A null output only keeps the effects going. A playback block must not
    /// reach beyond the end of the play range.
    bool GetAudioData(AudioBuffer* ioOutput, std::int64_t inPosition, std::int64_t inCount, bool inFillingInitialDelay);

private:
    class UpdateMessage;
    struct Chain;
    struct State;
    struct Block;

    // Control side
    boost::intrusive_ptr<Chain> CreateChain() const;
    void TakeTimes(State& ioState) const;
    /// Takes over all or only the effects as they are, and starts them while the renderer runs.
    void TakeChain(State& ioState) const;
    void TakeEffects(State& ioState) const;
    ComponentRun GetRun(const State& inState) const;
    void FillInitialDelay(std::int64_t inStart);

    // Render side
    bool HasWork(const State& inState, const Block& inBlock) const;
    void ReadInput(const State& inState, const Block& inBlock);
    void ReadContent(const State& inState, std::int64_t inPosition, std::int64_t inCount, bool inFillingInitialDelay);
    bool ReadClip(const State& inState, float** outChannels, std::size_t inChannelCount, std::int64_t inPosition,
                  std::int64_t inCount, bool inFillingInitialDelay);
    void RunChain(const State& inState, const Block& inBlock);
    void RunStage(AudioComponent& ioStage, std::int64_t inPosition, const State& inState, const Block& inBlock);
    void ApplyFades(Chain& ioChain, std::int64_t inPosition, std::int64_t inCount) const;
    void MixInto(AudioBuffer& ioOutput, const State& inState, const Block& inBlock) const;
    void RestMeters(const State& inState);

    const boost::intrusive_ptr<RenderingContext> mContext;
    const AudioContentReader::Ptr mReader;
    const boost::intrusive_ptr<AudioClip> mClip;

    // Control side
    std::int64_t mStart = 0, mBlockSize = 4;  ///< of the run
    bool mRenderAutomation = true;

    // Both sides
    RenderSlot<State> mState;  ///< never null
    std::atomic<bool> mRendering{false};

    // Render side
    AudioBuffer* mInput = nullptr;   ///< holds the clip's audio after each stage
    AudioBuffer* mOutput = nullptr;  ///< takes what the next stage makes of it, and they swap
    PlayRange mRange;
    bool mAreMetersActive = false;
};

}  // namespace vtb
