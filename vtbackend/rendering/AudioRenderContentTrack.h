#pragma once

#include "vtbackend/layers/dsp/Samples.h"
#include "vtbackend/MixingEngine/components/RenderSlot.h"
#include "vtbackend/MixingEngine/tracks/AudioContentReader.h"
#include "vtbackend/MixingEngine/tracks/AudioRenderTrack.h"
#include "vtbackend/rendering/ClipRendererList.h"
#include "vtbackend/rendering/ClipRendererPlaces.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <cstdint>
#include <memory>
#include <vector>

namespace vtb {

class Clip;

/// A track with audio of its own: that of its clips, or what a content reader gives.
///
/// Its chain gets the sum of two parts, each through a gate: the device input, while something is recorded or
/// monitored, and the content. A track that takes less time than the slowest one reads its content earlier by the
/// difference, the extra delay, and lets it wait in a line, so that all arrive together.
class AudioRenderContentTrack : public AudioRenderTrack {
public:
    using Ptr = boost::intrusive_ptr<AudioRenderContentTrack>;
    using ClipRenderers = std::vector<AudioClipRenderer::Ptr>;

    /// The flag goes to the reader with every block.
    AudioRenderContentTrack(const zodedezezuriz::AudioFormat& inFormat,
                            boost::intrusive_ptr<RenderingContext> inContext, AudioContentReader::Ptr inReader,
                            bool inReaderFlag);
    ~AudioRenderContentTrack() override;

    void PrepAudioData(std::int64_t inPosition) override;
    void Reset() override;
    /// Starts the clips that the run comes near. To be called every now and then while it goes on, and whenever it goes
    /// on elsewhere.
    void StartClips(std::int64_t inPosition);
    void SetBypassEffectsDelayAndAllRendering(bool inBypass) override;
    void AddToAudioInput(float** inChannels, std::int64_t inCount) override;

    /// Counts only while the track has no clips.
    MessagePtr CreateSetContentReaderMessage(AudioContentReader::Ptr inReader);
    /// Clips that join a running track run with it. What is removed ends its run, unless another track has taken it or
    /// inReset is false.
    MessagePtr CreateChangeAudioClipRenderersMessage(const ClipRenderers& inRemoved, const ClipRenderers& inAdded,
                                                     bool inReset);
    MessagePtr CreateAddAudioClipRendererMessage(AudioClipRenderer::Ptr inRenderer);
    MessagePtr CreateRemoveAudioClipRendererMessage(boost::intrusive_ptr<Clip> inClip, bool inReset);
    MessagePtr CreateClearAudioClipRenderersMessage();
    /// After a change of clips: of their places, z-orders, formats or effects.
    MessagePtr CreateUpdateAudioClipRenderersMessage(ClipRenderers inChanged);
    /// By so much it reads its content earlier, and lets it wait.
    MessagePtr CreateSetExtraDelayMessage(std::int64_t inSamples);

    // Control side
    ClipRenderers GetAudioClipRenderers() const { return mClips.GetAll(); }
    AudioClipRenderer::Ptr GetAudioClipRenderer(const boost::intrusive_ptr<Clip>& inClip) const;  ///< null: none
    std::int64_t GetExtraDelay() const;                                                           ///< as last posted
    /// How far the effects of the clips read ahead of the current position; a reader does not.
    virtual std::int64_t GetInitialClipDelay() const;
    void UpdateTrackInitialDelayForClips(std::int64_t inSamples);
    /// The latency of the clips that are heard from a position on.
    std::int64_t GetClipLatencyAt(std::int64_t inPosition) const;

protected:
    bool HasContent() override;
    bool IsContentTrack() const override { return true; }
    void SetBufferSize(std::int64_t inSamples) override;
    MessagePtr CreateWidenBuffersMessage(const zodedezezuriz::AudioFormat& inBufferFormat) override;
    void PrepInputData(std::int64_t inCount, bool inReverse) override;

private:
    class SetContentMessage;
    class ChangeClipRenderersMessage;

    /// All that the render side reads a block from. Exchanged whole; the line stays the same while its size does, and
    /// the buffers while they are wide enough.
    struct Content : vidavad::utility::RefCountedObject {
        AudioContentReader::Ptr reader;
        ClipRendererList::Ptr clips;               ///< never null
        std::shared_ptr<WorkBuffers> clipBuffers;  ///< those of the whole graph; null until there are clips
        std::int64_t extraDelay = 0;
        std::shared_ptr<AudioBufferCache> extraDelayLine;  ///< null without a delay
    };

    // Control side
    std::shared_ptr<AudioBufferCache> CreateExtraDelayLine(std::int64_t inBlockSize, std::int64_t inDelay,
                                                           const zodedezezuriz::AudioFormat& inFormat) const;
    /// After a change of the clips' places: finds buffers for them, and starts those that are heard soon while the
    /// track renders.
    void UpdateClips(Content& ioContent);
    void UpdateClipBuffers(Content& ioContent) const;
    /// Returns those that lie elsewhere than was known, or whose effects take another time.
    ClipRenderers StartClips(const Content& inContent);
    /// Only armed tracks are monitored.
    float GetMonitoringGain(InputMonitoringMode inMode, InputMonitoringMode::State inState) const;
    void PresetGates(std::int64_t inStart);

    // Render side
    void PrepMonitoredInput(AudioBuffer& ioInput, std::int64_t inCount);
    /// What is heard so many samples after the present block, in the order in which it is heard.
    bool ReadContent(AudioBuffer& outContent, std::int64_t inLead);
    bool ReadClips(AudioBuffer& outContent, const TimelineBlock& inPiece);
    void DelayContent(AudioBuffer& ioContent, bool inHasContent, std::int64_t inCount);
    void RampGates(std::int64_t inPosition, std::int64_t inCount);

    // A host may keep the main thread for minutes, and playback still has its clips. Few are started at once, so that
    // it begins soon, and from then on some more each time.
    static constexpr std::int64_t kFewestSecondsAhead = 30, kMostSecondsAhead = 600;

    // Control side
    ClipRendererPlaces mClips;
    ClipRenderers mStartedClips;                       ///< since the run began
    std::int64_t mStartPosition = 0;                   ///< where the run was when it last started some
    std::int64_t mSecondsAhead = kFewestSecondsAhead;  ///< clips that begin by then are started
    std::int64_t mTrackInitialDelay = 0;               ///< as the clips know it

    RenderSlot<Content> mContent;  ///< never null
    dsp::GainTransition mInputGate{3}, mClipGate{2};
    const bool mReaderFlag;
};

}  // namespace vtb
