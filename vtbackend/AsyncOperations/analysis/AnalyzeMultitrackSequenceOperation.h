#pragma once

#include "vtbackend/AsyncOperations/analysis/AnalyzeAudioSequenceOperation.h"
#include "vtbackend/multitrack/MultitrackSequence.h"
#include "vtbackend/rendering/AudioSequenceRenderer.h"

#include <boost/function.hpp>

#include <cstdint>

namespace vtb {

/// Analyses what a multitrack document sounds like: it renders the document and feeds the mix to the analyzer, which
/// always gets the first channels of it. The document is rendered through its own components, so that while it may be
/// played or edited a copy is given.
class AnalyzeMultitrackSequenceOperation : public AnalyzeAudioSequenceOperation {
public:
    using DocumentPtr = boost::intrusive_ptr<MultitrackSequence>;
    using RendererPtr = boost::intrusive_ptr<AudioSequenceRenderer>;
    using RendererFactory = boost::function<RendererPtr()>;

    /// The factory runs on the worker. What it makes delivers this format.
    AnalyzeMultitrackSequenceOperation(const vidavad::UTF16String& inProgressDescription,
                                       const vidavad::UTF16String& inGeneralDescription, RendererFactory inFactory,
                                       const zodedezezuriz::AudioFormat& inFormat,
                                       std::vector<std::uint64_t> inChannels, AudioAnalyzer::Ptr inAnalyzer,
                                       std::int64_t inStart, std::int64_t inLength);
    // A document, in its own format or another one that has no more channels; a region, or all of it, however long it
    // is when the operation starts. It is always measured at its own sample rate.
    AnalyzeMultitrackSequenceOperation(const vidavad::UTF16String& inProgressDescription,
                                       const vidavad::UTF16String& inGeneralDescription, const DocumentPtr& inDocument,
                                       std::vector<std::uint64_t> inChannels, AudioAnalyzer::Ptr inAnalyzer);
    AnalyzeMultitrackSequenceOperation(const vidavad::UTF16String& inProgressDescription,
                                       const vidavad::UTF16String& inGeneralDescription, const DocumentPtr& inDocument,
                                       std::vector<std::uint64_t> inChannels, AudioAnalyzer::Ptr inAnalyzer,
                                       std::int64_t inStart, std::int64_t inLength);
    AnalyzeMultitrackSequenceOperation(const vidavad::UTF16String& inProgressDescription,
                                       const vidavad::UTF16String& inGeneralDescription, const DocumentPtr& inDocument,
                                       const zodedezezuriz::AudioFormat& inFormat,
                                       std::vector<std::uint64_t> inChannels, AudioAnalyzer::Ptr inAnalyzer);
    AnalyzeMultitrackSequenceOperation(const vidavad::UTF16String& inProgressDescription,
                                       const vidavad::UTF16String& inGeneralDescription, const DocumentPtr& inDocument,
                                       const zodedezezuriz::AudioFormat& inFormat,
                                       std::vector<std::uint64_t> inChannels, AudioAnalyzer::Ptr inAnalyzer,
                                       std::int64_t inStart, std::int64_t inLength);

protected:
    void TakeSnapshot() override;
    void ReleaseSnapshot() override;
    void Process() override;
    void ValidateFormat(zodedezezuriz::AudioFormat& ioFormat, std::vector<std::uint64_t>& ioChannels) override;
    bool GetAudioData(std::int64_t inPosition, std::int64_t inCount, const zodedezezuriz::AudioFormat& inFormat,
                      const std::vector<std::uint64_t>& inChannels, dsp::AudioBuffer& outChunk) override;

private:
    void StartRenderer(std::int64_t inPosition);

    DocumentPtr mWholeDocument;  // null for a region
    zodedezezuriz::AudioFormat mFormat;
    std::int32_t mOutputPort = -1;  // any
    RendererPtr mRenderer;
    RendererFactory mFactory;
    std::int64_t mBlockSize = 0;     // the most that the renderer gives at once
    std::int64_t mNextPosition = 0;  // where its last block ended
};

}  // namespace vtb
