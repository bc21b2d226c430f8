#pragma once

#include "vtbackend/layers/dsp/Samples.h"
#include "vtbackend/MixingEngine/components/RenderSlot.h"
#include "vtbackend/MixingEngine/rendering/AudioContentReader.h"
#include "vtbackend/MixingEngine/rendering/AudioRenderTrack.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <cstdint>
#include <memory>

namespace vtb {

/// A track with audio of its own, which it reads through a content reader.
///
/// Its chain gets the sum of two parts, each through a gate: the device input, while something is recorded or
/// monitored, and the content. A track that takes less time than the slowest one reads its content earlier by the
/// difference, the extra delay, and lets it wait in a line, so that all arrive together.
class AudioRenderContentTrack : public AudioRenderTrack {
public:
    using Ptr = boost::intrusive_ptr<AudioRenderContentTrack>;

    /// The flag goes to the reader with every block.
    AudioRenderContentTrack(const zodedezezuriz::AudioFormat& inFormat,
                            boost::intrusive_ptr<RenderingContext> inContext, AudioContentReader::Ptr inReader,
                            bool inReaderFlag);
    ~AudioRenderContentTrack() override;

    void PrepAudioData(std::int64_t inStart, std::int64_t inEndOffset, std::int64_t inLoopBackTo,
                       std::int64_t inBlockSize, bool inRenderAutomation, bool inOnlyWhenReading) override;
    void AddToAudioInput(float** inChannels, std::int64_t inCount, std::int64_t inOffset) override;

    MessagePtr CreateSetContentReaderMessage(AudioContentReader::Ptr inReader);
    std::int64_t GetExtraDelay() const;  ///< as last posted
    /// How far clips read ahead of the current position; a reader does not.
    virtual std::int64_t GetInitialClipDelay() const;

protected:
    bool HasContent() override;
    bool IsContentTrack() const override;
    void SetBufferSize(std::int64_t inSamples) override;
    MessagePtr CreateWidenBuffersMessage(const zodedezezuriz::AudioFormat& inBufferFormat) override;
    void PrepInputData(std::int64_t inCount, bool inReverse) override;

private:
    friend class SetExtraDelayHelper;
    class SetContentMessage;

    /// All that the render side reads a block from. Exchanged whole; the line stays the same while its size does.
    struct Content : vidavad::utility::RefCountedObject {
        AudioContentReader::Ptr reader;
        std::int64_t extraDelay = 0;
        std::shared_ptr<AudioBufferCache> extraDelayLine;
    };

    // Control side
    std::shared_ptr<AudioBufferCache> CreateExtraDelayLine(std::int64_t inBlockSize, std::int64_t inDelay,
                                                           const zodedezezuriz::AudioFormat& inFormat) const;
    static float GetMonitoringGain(InputMonitoringMode inMode, InputMonitoringMode::State inState);
    void PresetGates(std::int64_t inStart);

    // Render side
    void PrepMonitoredInput(AudioBuffer& ioInput, std::int64_t inCount);
    bool Loops() const;
    /// Where the graph is at a position behind the end.
    std::int64_t WrapIntoRun(std::int64_t inPosition) const;
    bool ReadContent(AudioBuffer& outContent, std::int64_t inPosition, std::int64_t inCount);
    void DelayContent(AudioBuffer& ioContent, bool inHasContent, std::int64_t inCount);
    void RampGates(std::int64_t inPosition, std::int64_t inCount);

    RenderSlot<Content> mContent;  ///< never null
    dsp::GainTransition mInputGate{3}, mClipGate{2};
    const bool mReaderFlag;
};

}  // namespace vtb
