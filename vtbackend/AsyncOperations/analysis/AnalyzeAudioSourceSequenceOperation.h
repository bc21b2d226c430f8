/*
 * Declares the analysis that takes its samples straight from a waveform document, with no
 * rendering in between. Its overrides supply the base class with format and audio, and they share
 * one document pointer whose meaning changes over the run.
 */
#pragma once

#include "vtbackend/AsyncOperations/analysis/AnalyzeAudioSequenceOperation.h"
#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"

namespace vtb {

/// Analyses channels of a waveform document.
class AnalyzeAudioSourceSequenceOperation : public AnalyzeAudioSequenceOperation {
public:
    using DocumentPtr = boost::intrusive_ptr<AudioSourceSequence>;

    /// All of the document, however long it is when the operation starts.
    AnalyzeAudioSourceSequenceOperation(const vidavad::UTF16String& inProgressDescription,
                                        const vidavad::UTF16String& inGeneralDescription, const DocumentPtr& inDocument,
                                        std::vector<std::uint64_t> inChannels, AudioAnalyzer::Ptr inAnalyzer);
    // A region. Its length is cut at the start of the run if the document ends earlier.
    AnalyzeAudioSourceSequenceOperation(const vidavad::UTF16String& inProgressDescription,
                                        const vidavad::UTF16String& inGeneralDescription, const DocumentPtr& inDocument,
                                        std::vector<std::uint64_t> inChannels, AudioAnalyzer::Ptr inAnalyzer,
                                        std::int64_t inStart, std::int64_t inLength);

protected:
    void TakeSnapshot() override;
    void ReleaseSnapshot() override;
    void ValidateFormat(zodedezezuriz::AudioFormat& ioFormat, std::vector<std::uint64_t>& ioChannels) override;
    bool GetAudioData(std::int64_t inPosition, std::int64_t inCount, const zodedezezuriz::AudioFormat& inFormat,
                      const std::vector<std::uint64_t>& inChannels, dsp::AudioBuffer& outChunk) override;

private:
    // The caller's document until TakeSnapshot, then the snapshot, and null after ReleaseSnapshot.
    DocumentPtr mDocument;
    // Makes TakeSnapshot replace the length even when the document has grown, where a region could
    // just shrink.
    bool mIsWholeDocument = false;
};

}  // namespace vtb
