#pragma once

#include "vtbackend/AsyncOperations/processing/RenderedAudio.h"
#include "vtbackend/AsyncOperations/processing/RenderOperation.h"
#include "vtbackend/AudioSourceSequence/ChannelSelection.h"
#include "vtbackend/layers/dsp/Samples.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <cstdint>
#include <functional>
#include <vector>

namespace vtb {

class AudioSourceSequence;

/// Turns a region of a waveform document into new audio. A class derived from it supplies the loop, DoProcess; this one
/// keeps the result and hands it out, for the application to put in the region's place. The region ends with the
/// document as it is when the operation begins.
///
/// Made on the main thread, for channels that are in the document. The result can be had as often as wanted once the
/// operation has ended, also cancelled or failed: it is then as long as what was written.
class AsyncSequenceRenderOperation : public RenderOperation {
public:
    AsyncSequenceRenderOperation(const vidavad::UTF16String& inProgressDescription,
                                 const vidavad::UTF16String& inGeneralDescription,
                                 boost::intrusive_ptr<AudioSourceSequence> inDocument,
                                 const AudioSourceChannelGroup& inChannels, std::int64_t inStart, std::int64_t inLength,
                                 bool inIsSpectral = false);
    /// All channels of the document.
    AsyncSequenceRenderOperation(const vidavad::UTF16String& inProgressDescription,
                                 const vidavad::UTF16String& inGeneralDescription,
                                 boost::intrusive_ptr<AudioSourceSequence> inDocument, std::int64_t inStart,
                                 std::int64_t inLength);
    ~AsyncSequenceRenderOperation() override;

    boost::intrusive_ptr<AudioSourceSequence> GetAudioSourceSequence() const;  // where the result belongs
    std::int64_t GetStart() const { return mStart; }
    std::int64_t GetLength() const { return mLength; }
    std::int64_t GetFinalLength() const { return mFinalLength; }  // as rendered, once the operation has completed
    /// By how much the result comes later than the region.
    std::int64_t GetStartAdjust() const { return mStartAdjust; }

    /// One entry for each channel of the document: 1 for those of the region, else 0.
    void GetChannelMask(std::vector<int>& outMask) const;
    /// Replaces the selection by the result, keyed by the channels of the document. It never begins before frame 0; the
    /// start adjustment then follows.
    virtual void GetAudioData(AudioSelection& outSelection);

protected:
    void TakeSnapshot() override;
    void ReleaseSnapshot() override;
    void Process() override;
    /// For what is not made of the region's audio: it may reach behind the document's end.
    virtual bool BringsNewAudio() const { return false; }
    /// Reads the region of the channels, in the group's order, and writes the result from its own frame 0 on.
    virtual void DoProcess() = 0;

    // While the operation runs, as they were when it began. None of the channels is null.
    const boost::intrusive_ptr<AudioSourceSequence>& GetDocument() const { return mDocument; }
    const AudioSourceChannelGroup& GetChannels() const { return mChannels; }
    bool IsSpectral() const { return mIsSpectral; }  // works on what the spectral selection holds
    RenderedAudio& GetResult() { return mResult; }
    void SetRegion(std::int64_t inStart, std::int64_t inLength);
    void SetStartAdjust(std::int64_t inFrames) { mStartAdjust = inFrames; }
    /// Lets the adjustment not lead before frame 0.
    void ClampStartAdjust();

    /// Goes through the region in processing blocks, and writes what inRender returns for each: one buffer a channel.
    using RenderFunction = std::function<float* const*(std::int64_t inPosition, std::int64_t inCount)>;
    void RenderBlocks(const RenderFunction& inRender, float inFromPercent = 0.0f);
    /// Room for one of these blocks in every channel.
    dsp::AudioBuffer CreateBlockBuffer() const;

    /// Fills a buffer for each channel. With inIsSpectral they get what the spectral selection holds, all of it without
    /// one, and the others, which may be null, the rest. Throws what cannot be read.
    void ReadChannels(std::int64_t inPosition, std::int64_t inCount, bool inIsSpectral, float* const* outSelected,
                      float* const* outRest) const;

private:
    const boost::intrusive_ptr<AudioSourceSequence> mLiveDocument;
    const AudioSourceChannelGroup mLiveChannels;
    boost::intrusive_ptr<AudioSourceSequence> mDocument;
    AudioSourceChannelGroup mChannels;
    std::int64_t mStartAdjust = 0;
    std::int64_t mStart;
    std::int64_t mLength;
    std::int64_t mFinalLength;
    const bool mIsSpectral;
    RenderedAudio mResult;
};

/// Adds audio to other audio, channel by channel.
void AddChannels(float* const* inSource, float* const* ioTarget, std::size_t inChannelCount, std::int64_t inCount);

}  // namespace vtb
