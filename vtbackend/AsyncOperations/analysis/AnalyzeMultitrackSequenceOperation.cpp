/*
 * Renders a multitrack document, or whatever a factory's renderer delivers, and hands the result
 * to the base class block by block. A document gets its renderer at construction, while a factory
 * is asked in Process. Process fixes the block size and starts the renderer before the base class
 * begins to pull audio through GetAudioData. The position where the last block ended decides
 * whether the renderer can run on or has to be restarted. ReleaseSnapshot lets go of renderer,
 * factory and document.
 */
#include "vtbackend/AsyncOperations/analysis/AnalyzeMultitrackSequenceOperation.h"

#include "vtbackend/core/PerformanceSettings.h"
#include "vtbackend/layers/vuridevideraz/Utility.h"
#include "vtbackend/multitrack/AudioTrackGroup.h"
#include "vtbackend/multitrack/MasterTrack.h"
#include "vtbackend/queues/EndOfRun.h"
#include "vtbackend/rendering/MultitrackSequenceRenderer.h"

#include <algorithm>
#include <utility>

namespace vtb {

using zodedezezuriz::AudioFormat;

// The output port keeps its default and there is no whole document, so the length given here
// stands.
AnalyzeMultitrackSequenceOperation::AnalyzeMultitrackSequenceOperation(
    const vidavad::UTF16String& inProgressDescription, const vidavad::UTF16String& inGeneralDescription,
    RendererFactory inFactory, const AudioFormat& inFormat, std::vector<std::uint64_t> inChannels,
    AudioAnalyzer::Ptr inAnalyzer, std::int64_t inStart, std::int64_t inLength)
    : AnalyzeAudioSequenceOperation(inProgressDescription, inGeneralDescription, std::move(inChannels),
                                    std::move(inAnalyzer), inStart, inLength),
      mFormat(inFormat),
      mFactory(std::move(inFactory)) {}

AnalyzeMultitrackSequenceOperation::AnalyzeMultitrackSequenceOperation(
    const vidavad::UTF16String& inProgressDescription, const vidavad::UTF16String& inGeneralDescription,
    const DocumentPtr& inDocument, std::vector<std::uint64_t> inChannels, AudioAnalyzer::Ptr inAnalyzer)
    : AnalyzeMultitrackSequenceOperation(inProgressDescription, inGeneralDescription, inDocument,
                                         inDocument->GetAudioFormat(), std::move(inChannels), std::move(inAnalyzer)) {}

AnalyzeMultitrackSequenceOperation::AnalyzeMultitrackSequenceOperation(
    const vidavad::UTF16String& inProgressDescription, const vidavad::UTF16String& inGeneralDescription,
    const DocumentPtr& inDocument, std::vector<std::uint64_t> inChannels, AudioAnalyzer::Ptr inAnalyzer,
    std::int64_t inStart, std::int64_t inLength)
    : AnalyzeMultitrackSequenceOperation(inProgressDescription, inGeneralDescription, inDocument,
                                         inDocument->GetAudioFormat(), std::move(inChannels), std::move(inAnalyzer),
                                         inStart, inLength) {}

AnalyzeMultitrackSequenceOperation::AnalyzeMultitrackSequenceOperation(
    const vidavad::UTF16String& inProgressDescription, const vidavad::UTF16String& inGeneralDescription,
    const DocumentPtr& inDocument, const AudioFormat& inFormat, std::vector<std::uint64_t> inChannels,
    AudioAnalyzer::Ptr inAnalyzer)
    : AnalyzeMultitrackSequenceOperation(inProgressDescription, inGeneralDescription, inDocument, inFormat,
                                         std::move(inChannels), std::move(inAnalyzer), 0, inDocument->GetDuration()) {
    // Marks the run as covering everything. TakeSnapshot then replaces the duration read above,
    // which may be out of date by the time the operation starts.
    mWholeDocument = inDocument;
}

// The document must not be null, as it is dereferenced in the initializers. The renderer is made
// here, on the thread that builds the operation, so Process has no need of a factory.
AnalyzeMultitrackSequenceOperation::AnalyzeMultitrackSequenceOperation(
    const vidavad::UTF16String& inProgressDescription, const vidavad::UTF16String& inGeneralDescription,
    const DocumentPtr& inDocument, const AudioFormat& inFormat, std::vector<std::uint64_t> inChannels,
    AudioAnalyzer::Ptr inAnalyzer, std::int64_t inStart, std::int64_t inLength)
    : AnalyzeAudioSequenceOperation(inProgressDescription, inGeneralDescription, std::move(inChannels),
                                    std::move(inAnalyzer), inStart, inLength),
      mFormat(inFormat),
      mOutputPort(inDocument->GetAudioTrackGroup()->GetMasterTrack()->GetOutputPortID()),
      mRenderer(MultitrackSequenceRenderer::Create(inDocument, kRenderingContext_Offline)) {
    // Rendered frames are copied one to one, with no resampling: a format of 48000 Hz for a
    // document at 44100 Hz becomes 44100 Hz here.
    mFormat.SetSampleRate(inDocument->GetSampleRate());
}

// No copy of the document is made, just its current length is taken. A region keeps the length it
// was given.
void AnalyzeMultitrackSequenceOperation::TakeSnapshot() {
    if (mWholeDocument) SetLength(mWholeDocument->GetDuration());
}

// The operation may outlive its run, and a factory can own a document through its captures, so
// nothing is held longer than needed.
void AnalyzeMultitrackSequenceOperation::ReleaseSnapshot() {
    mFactory.clear();
    mRenderer.reset();
    mWholeDocument.reset();
}

void AnalyzeMultitrackSequenceOperation::Process() {
    if (!mRenderer && mFactory) mRenderer = mFactory();
    // No renderer is not an error: the base class's Process is skipped and no analysis takes
    // place.
    if (!mRenderer) return;
    // A length of 100000 with a setting of 4096 gives 4096, a length of 1000 gives 1000, and a
    // length of 0 gives 1. The inner max keeps the upper bound from falling below the lower one,
    // which std::clamp does not allow.
    mBlockSize = std::clamp<std::int64_t>(GetLength(), 1, std::max(1u, perf::GetSequenceRendererBlockSize()));
    const EndOfRun stopper([&] { mRenderer->Stop(); });
    // Needs the block size from above. It also sets mNextPosition, so a first read at the start of
    // the region goes on without a restart.
    StartRenderer(GetStart());
    AnalyzeAudioSequenceOperation::Process();
}

// The end stays that of the whole region wherever rendering begins: for a region from 500 to 1500,
// a restart at 700 still ends at 1500.
void AnalyzeMultitrackSequenceOperation::StartRenderer(std::int64_t inPosition) {
    mRenderer->Start(inPosition, GetStart() + GetLength(), 0, static_cast<std::int32_t>(mBlockSize), true, false);
    mNextPosition = inPosition;
}

void AnalyzeMultitrackSequenceOperation::ValidateFormat(AudioFormat& ioFormat, std::vector<std::uint64_t>& ioChannels) {
    CompleteFormat(mFormat, ioFormat, ioChannels);
}

bool AnalyzeMultitrackSequenceOperation::GetAudioData(std::int64_t inPosition, std::int64_t inCount,
                                                      const AudioFormat& inFormat, const std::vector<std::uint64_t>&,
                                                      dsp::AudioBuffer& outChunk) {
    if (!mRenderer || outChunk.GetChannelCount() != inFormat.GetChannelCount() || outChunk.GetCapacity() < inCount)
        return false;
    // After one pass over 500 to 1500 the next position is 1500. A second pass asks for 500, so
    // the renderer is stopped and started afresh there.
    if (inPosition != mNextPosition) {  // effects still hold what came before
        mRenderer->Stop();
        StartRenderer(inPosition);
    }
    // With a block size of 4096, a request for 10000 frames is rendered as 4096, 4096 and 1808.
    // The block size is at least 1, so the loop always advances.
    for (std::int64_t done = 0; done < inCount;) {
        const std::int64_t count = std::min(mBlockSize, inCount - done);
        float** rendered = nullptr;
        if (!mRenderer->GetAudioData(inPosition + done, count, &rendered, mOutputPort, false, false, false) ||
            !rendered)
            throw AsyncOperationException(CreateAudioReadError());
        float* const* const target = outChunk.GetBuffersAsFloats(done);
        const auto available = static_cast<std::uint32_t>(mRenderer->GetOutputChannelCount());
        for (std::uint32_t channel = 0; channel < outChunk.GetChannelCount(); ++channel) {
            // Channels match by index. If the renderer gives one channel and the chunk has two,
            // the second is filled with silence, as it would otherwise keep old samples.
            if (channel < available)
                vuridevideraz::utility::Copy(static_cast<std::size_t>(count), rendered[channel], target[channel]);
            else
                vuridevideraz::utility::Zero(static_cast<std::size_t>(count), target[channel]);
        }
        done += count;
    }
    // Updated after the whole request has been rendered, so that the next consecutive call
    // continues from here.
    mNextPosition = inPosition + inCount;
    outChunk.SetFrameCount(static_cast<std::uint32_t>(inCount));
    return true;
}

}  // namespace vtb
