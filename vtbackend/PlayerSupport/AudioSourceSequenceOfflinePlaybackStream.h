#pragma once

#include "vtbackend/MixingEngine/meters/AudioLevelMeterComponent.h"
#include "vtbackend/MixingEngine/meters/AudioPhaseMeterComponent.h"
#include "vtbackend/MixingEngine/meters/FrequencyAnalysisComponent.h"
#include "vtbackend/MixingEngine/meters/PhaseScopeAnalysisComponent.h"
#include "vtbackend/PlayerSupport/MeteredPlaybackStream.h"

#include <boost/signals2/connection.hpp>
#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <cstdint>
#include <memory>
#include <vector>

namespace lumaudiofilterhost {
class AudioFilter;
}
namespace vtc {
class AudioOfflineComponent;
}

namespace vtb {

class AudioBuffer;
class AudioIOPortInfo;
class AudioSourceChannel;
class AudioSourceSequence;
class OfflineWriterImpl;
class RenderingContext;

/// Lets an offline effect be heard: such an effect works on a whole range at once, on a thread of its own.
///
///     document ── reader ── effect ── writer's ring ── device thread: mutes, meters, output port
///
/// Every pre-roll makes a new reader and writer and starts the effect anew, over what will be played, as the document
/// holds it then. Playback begins when the writer has enough. In a loop the effect begins its next pass as soon as it
/// has ended one, long before that is heard. When it fails, or an operation wants it, the player stops.
class AudioSourceSequenceOfflinePlaybackStream : public MeteredPlaybackStream {
public:
    using DocumentPtr = boost::intrusive_ptr<AudioSourceSequence>;

    /// The effect is a vtc::AudioOfflineComponent.
    AudioSourceSequenceOfflinePlaybackStream(DocumentPtr inDocument, bool inSpectral,
                                             boost::intrusive_ptr<lumaudiofilterhost::AudioFilter> inEffect,
                                             std::int64_t inSampleRate, std::int64_t inBlockSize, int inChannelCount);
    ~AudioSourceSequenceOfflinePlaybackStream() override;

    void Start() override;
    void Stop(bool inNotify) override;
    void StopScrubbing() override;
    void SetSpeed(float inSpeed) override;
    void SetPosition(std::int64_t inPosition) override;
    void Process() override;
    void PreRollMedia() override;
    void PreRollMediaSynchronous() override {}
    bool GetDoStopRestart() const override { return true; }

    bool GetMeterValues(std::int64_t inPosition, float* outValues, int inCount) override {
        return mLevelMeter->GetMeterValues(inPosition, outValues, inCount);
    }
    virtual float GetPhaseMeterValue(std::int64_t inPosition) { return mPhaseMeter->GetPhaseMeterValue(inPosition); }
    virtual void SetPhaseMeterChannelIndexes(int inFirst, int inSecond) {
        mPhaseMeter->SetPhaseMeterChannelIndexes(inFirst, inSecond);
    }
    virtual void SetPhaseMeterOn(bool inOn) { mPhaseMeter->SetEnabled(inOn); }
    virtual FrequencyAnalysisComponent* GetFrequencyAnalysisComponent() { return mFrequencyAnalysis.get(); }
    virtual PhaseScopeAnalysisComponent* GetPhaseScopeAnalysisComponent() { return mPhaseScope.get(); }

protected:
    void FollowOrder(const zedevirav::PlayOrder& inOrder) override;
    std::int64_t GetProcessDuration() const;  // of what the effect makes of the document
    void AdjustPlayRange();
    float GetDurationScalingFactor() const { return 1.0f; }
    bool GetAudioDataImpl(int inSource, std::int64_t inPosition, std::int64_t inCount, float*** outBuffers) override;

private:
    class Watch;

    void FollowMedia() override;
    void StartEffect();
    void StartAnew();      // while it plays: the effect's output no longer fits
    void ReleaseEffect();  // others may use it from then on
    void OnMediaReady();
    void StopPlayer();
    void SilenceMutedChannels(float* const* ioChannels, std::int64_t inCount) const;

    const DocumentPtr mDocument;
    DocumentPtr mPlayed;  // as it was at the last pre-roll, while it has the channels that the buffers are for
    const boost::intrusive_ptr<vtc::AudioOfflineComponent> mEffect;
    const std::int64_t mBlockSize;
    const bool mIsSpectral;
    const std::uint64_t mChannels;  // of the document
    const boost::intrusive_ptr<RenderingContext> mContext;
    const boost::intrusive_ptr<AudioLevelMeterComponent> mLevelMeter;
    const boost::intrusive_ptr<AudioPhaseMeterComponent> mPhaseMeter;
    const boost::intrusive_ptr<FrequencyAnalysisComponent> mFrequencyAnalysis;
    const boost::intrusive_ptr<PhaseScopeAnalysisComponent> mPhaseScope;
    const std::unique_ptr<AudioBuffer> mOutput;
    boost::intrusive_ptr<OfflineWriterImpl> mWriter;               // null before the first pre-roll
    boost::intrusive_ptr<AudioIOPortInfo> mOutputPort;             // null before the first start
    std::vector<boost::intrusive_ptr<AudioSourceChannel>> mMutes;  // the document's channels, as they are played
    boost::signals2::scoped_connection mMediaReady;
    std::int64_t mLoopBack = 0, mLoopEnd = 0;  // no loop when they are equal
    std::int64_t mEffectEnd = 0;               // of the range that the effect was started with
    bool mHasEffect = false;                   // from the pre-roll to the end of playback
    std::unique_ptr<Watch> mWatch;             // while the effect runs
};

}  // namespace vtb
