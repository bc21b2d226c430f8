/*
 * Reads sample data of a waveform document for the analysis that the base class runs. The document
 * given at construction is swapped for a snapshot in TakeSnapshot, which also settles the length.
 * ValidateFormat and GetAudioData then work on that snapshot until ReleaseSnapshot drops it.
 * Without a document they leave the format alone and deliver nothing.
 */
#include "vtbackend/AsyncOperations/analysis/AnalyzeAudioSourceSequenceOperation.h"

#include <algorithm>
#include <utility>

namespace vtb {

AnalyzeAudioSourceSequenceOperation::AnalyzeAudioSourceSequenceOperation(
    const vidavad::UTF16String& inProgressDescription, const vidavad::UTF16String& inGeneralDescription,
    const DocumentPtr& inDocument, std::vector<std::uint64_t> inChannels, AudioAnalyzer::Ptr inAnalyzer)
    : AnalyzeAudioSourceSequenceOperation(inProgressDescription, inGeneralDescription, inDocument,
                                          std::move(inChannels), std::move(inAnalyzer), 0,
                                          inDocument ? inDocument->GetDuration() : 0) {
    // Set in the body, since a delegating constructor takes no other initializers. The length
    // passed above is provisional: TakeSnapshot measures again.
    mIsWholeDocument = true;
}

AnalyzeAudioSourceSequenceOperation::AnalyzeAudioSourceSequenceOperation(
    const vidavad::UTF16String& inProgressDescription, const vidavad::UTF16String& inGeneralDescription,
    const DocumentPtr& inDocument, std::vector<std::uint64_t> inChannels, AudioAnalyzer::Ptr inAnalyzer,
    std::int64_t inStart, std::int64_t inLength)
    : AnalyzeAudioSequenceOperation(inProgressDescription, inGeneralDescription, std::move(inChannels),
                                    std::move(inAnalyzer), inStart, inLength),
      mDocument(inDocument) {}

void AnalyzeAudioSourceSequenceOperation::TakeSnapshot() {
    mDocument = AudioSourceSequence::CreateSnapshot(mDocument);
    if (!mDocument) return;
    // Duration 1000, start 400 and length 900 leave 600 frames, so the length becomes 600; a
    // length of 300 would stay. A start of 1200 gives 0 instead of a negative length.
    const std::int64_t rest = std::max<std::int64_t>(mDocument->GetDuration() - GetStart(), 0);
    if (mIsWholeDocument || GetLength() > rest) SetLength(rest);
}

void AnalyzeAudioSourceSequenceOperation::ReleaseSnapshot() {
    mDocument.reset();
}

void AnalyzeAudioSourceSequenceOperation::ValidateFormat(zodedezezuriz::AudioFormat& ioFormat,
                                                         std::vector<std::uint64_t>& ioChannels) {
    if (mDocument) CompleteFormat(mDocument->GetAudioFormat(), ioFormat, ioChannels);
}

bool AnalyzeAudioSourceSequenceOperation::GetAudioData(std::int64_t inPosition, std::int64_t inCount,
                                                       const zodedezezuriz::AudioFormat&,
                                                       const std::vector<std::uint64_t>& inChannels,
                                                       dsp::AudioBuffer& outChunk) {
    if (!mDocument) return false;
    float* const* const buffers = outChunk.GetBuffersAsFloats();
    // Buffers follow the order of the list, not the channel numbers: for {2, 0}, buffer 0 gets
    // channel 2. A channel that the document lacks ends the call with false, while a failed read
    // throws.
    for (std::size_t i = 0; i < inChannels.size(); ++i) {
        const AudioSourceChannel::Ptr channel = mDocument->GetAudioSourceChannel(inChannels[i]);
        if (!channel) return false;
        if (!channel->GetAudioData(inPosition, inCount, buffers[i], false))
            throw AsyncOperationException(CreateAudioReadError());
    }
    // Set last, so a call that fails midway does not announce new frames.
    outChunk.SetFrameCount(static_cast<std::uint32_t>(inCount));
    return true;
}

}  // namespace vtb
