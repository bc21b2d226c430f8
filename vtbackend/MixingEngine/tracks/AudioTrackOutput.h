#pragma once

#include "vtbackend/core/AudioBufferCache.h"
#include "vtbackend/layers/dsp/Samples.h"
#include "vtbackend/layers/vidavad/RefCounting.h"
#include "vtbackend/layers/zedevirav/RealtimeMessage.h"
#include "vtbackend/layers/zodedezezuriz/Audio.h"
#include "vtbackend/MixingEngine/components/RenderSlot.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <atomic>
#include <cstdint>
#include <memory>

namespace vtb {

class AudioComponent;
class AudioRenderTrack;

/// One connection from a render track to another: its main output, a send or a side-chain feed, with the delay line
/// that makes all ways into a destination arrive together.
///
/// Owned by the component that routes the audio. The control side sets destination, format and delays; the render side
/// has its own copy of the destination and gets complete delay lines by messages. Destinations are plain pointers: the
/// renderer that owns the tracks clears them before a track goes.
class AudioTrackOutput {
public:
    using Owner = boost::intrusive_ptr<const vidavad::utility::RefCountedInterface>;
    class DelayLine : public vidavad::utility::RefCountedObject, public AudioBufferCache {
    public:
        DelayLine(std::int64_t inBufferSize, std::int64_t inDelay, const zodedezezuriz::AudioFormat& inFormat,
                  bool inIsUsed)
            : AudioBufferCache(inBufferSize, inDelay, inFormat), isUsed(inIsUsed) {}

        const bool isUsed;  ///< else blocks go past it, and it has no room for one
    };
    using DelayLinePtr = boost::intrusive_ptr<DelayLine>;
    using DelayLineExchange = RenderSlot<DelayLine>::Exchange;

    AudioTrackOutput();
    ~AudioTrackOutput();
    AudioTrackOutput(const AudioTrackOutput&) = delete;
    AudioTrackOutput& operator=(const AudioTrackOutput&) = delete;

    // Control side. The delay settings count when a delay line is made from them.
    void SetAudioFormat(const zodedezezuriz::AudioFormat& inFormat) { mFormat = inFormat; }
    const zodedezezuriz::AudioFormat& GetAudioFormat() const { return mFormat; }
    std::uint64_t GetDelayLineChannelCount() const { return mFormat.GetChannelCount(); }
    /// Both copies at once: only where the render side does not reach this output.
    void SetDestTrack(AudioRenderTrack* inTrack);
    AudioRenderTrack* GetDestTrack_Control() const { return mDestTrackControl; }
    AudioRenderTrack* GetDestTrack_Render() const { return mDestTrackRender; }
    void SetOutputPrePost(bool inPreFader) { mPreFader = inPreFader; }
    bool GetOutputPrePost() const { return mPreFader; }
    void SetDelay(std::int64_t inSamples) { mDelay = inSamples; }
    std::int64_t GetDelay() const { return mDelay; }
    void SetDelayCapacity(std::int64_t inSamples) { mDelayCapacity = inSamples; }
    std::int64_t GetDelayCapacity() const { return mDelayCapacity; }
    void SetDelayLineBufferSize(std::int64_t inSamples) { mDelayLineBufferSize = inSamples; }
    void SetSumDelayChannels(bool inSum) { mSumDelayChannels = inSum; }
    DelayLinePtr CreateDelayLineForCurrentSettings() const;
    /// A line for the current settings on its way to the render side; null while the newest line already has them. An
    /// exchange that runs after a later SwapDelayLine changes nothing.
    std::unique_ptr<DelayLineExchange> RenewDelayLine(Owner inOwner);
    /// Installs a line at once and returns the previous one; only where the render side does not reach this output.
    DelayLinePtr SwapDelayLine(DelayLinePtr inLine);
    /// Starts over with a line for blocks of 4 samples; only where the render side does not reach this output.
    void RebuildDelayLine();
    void SetSideChainComponent(boost::intrusive_ptr<AudioComponent> inComponent);
    boost::intrusive_ptr<AudioComponent> GetSideChainComponent() const;
    /// inOwner, the component that embeds this output, lives as long as the message; it may be null where the caller
    /// sees to that.
    boost::intrusive_ptr<zedevirav::RealtimeMessage> CreateSetAudioFormatMessage(
        const zodedezezuriz::AudioFormat& inFormat, bool inRebuildDelayLine, Owner inOwner = {});
    boost::intrusive_ptr<zedevirav::RealtimeMessage> CreateSetDestTrackMessage(AudioRenderTrack* inTrack,
                                                                               Owner inOwner = {});

    // Render side
    /// Takes a block, and gives the one that leaves now: the same where the destination gets it as it comes. Its
    /// channels are outChannelCount; null: nothing leaves.
    float** PassOn(AudioBuffer& inBlock, std::int64_t inCount, std::uint64_t& outChannelCount);
    void WriteDataToDelayLine(AudioBuffer* inBuffer) { mDelayLine.Get()->WriteData(inBuffer); }
    float** GetDelayedOutput(std::int64_t inCount) { return mDelayLine.Get()->GetDelayedOutput(inCount); }
    void SetDelay_Render(std::int64_t inSamples) { mDelayLine.Get()->SetDelay(inSamples); }
    void ResetDelayLine(bool inClear) { mDelayLine.Get()->Reset(inClear); }
    void AssignDelayLine(AudioBufferCache** outLine) const { *outLine = mDelayLine.Get(); }
    /// Fades this output where its track starts or stops being heard.
    dsp::GainTransition& GetGate() { return mGate; }

private:
    class SetAudioFormatMessage;
    class SetDestTrackMessage;

    /// A track takes the block at once. All others read it from the line, when this track is through with its buffers.
    bool NeedsDelayLine() const;

    zodedezezuriz::AudioFormat mFormat;
    AudioRenderTrack* mDestTrackControl = nullptr;
    std::int64_t mDelayLineBufferSize = 4;
    std::int64_t mDelay = 0;
    std::int64_t mDelayCapacity = 0;
    bool mSumDelayChannels = false;
    std::atomic<bool> mPreFader{false};
    std::atomic<AudioRenderTrack*> mDestTrackRender{nullptr};
    RenderSlot<DelayLine> mDelayLine;  ///< never null
    dsp::GainTransition mGate;
    boost::intrusive_ptr<AudioComponent> mSideChainComponent;
};

}  // namespace vtb
