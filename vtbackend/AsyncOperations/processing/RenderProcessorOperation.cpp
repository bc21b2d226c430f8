/*
 * Runs a stretch of the document through a processor, block by block, and stores the output as the
 * operation's result. The constructor settles the widened range and makes the processor; DoProcess
 * then reads, processes, drops the latency and writes, and GetAudioData hands out the result
 * mapped to the channels. In spectral mode a second signal from ReadChannels bypasses the
 * processor and is added back, delayed by the same latency.
 */
#include "vtbackend/AsyncOperations/processing/RenderProcessorOperation.h"

#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"
#include "vtbackend/core/PerformanceSettings.h"
#include "vtbackend/layers/dsp/History.h"
#include "vtbackend/layers/vidavad/Config.h"
#include "vtbackend/layers/vtc/Offline.h"

#include <algorithm>
#include <utility>

namespace vtb {

namespace {

std::int64_t GetRenderEnd(const AudioSourceSequence::Ptr& inDocument, std::int64_t inEnd) {
    return inDocument ? std::min(inEnd, inDocument->GetDuration()) : inEnd;
}

}  // namespace

// With inStart 1000, inLength 500, lead-in 2000, lead-out 300 and a document of 1600 frames, the
// start becomes 0 and the length min(1800, 1600) - 0 = 1600. inDocument has been moved into the
// base by then, so the initializers ask GetDocument(). mRenderLength is computed from
// mRenderStart, which must stay declared before it.
RenderProcessorOperation::RenderProcessorOperation(const vidavad::UTF8String& inProcessorID,
                                                   const vidavad::UTF16String& inProgressDescription,
                                                   const vidavad::UTF16String& inGeneralDescription,
                                                   AudioSourceSequence::Ptr inDocument,
                                                   const AudioSourceChannelGroup& inChannels, std::int64_t inStart,
                                                   std::int64_t inLength, std::int64_t inLeadIn, std::int64_t inLeadOut,
                                                   bool inIsAutoCrossfadeAllowed, bool inIsSpectral)
    : AsyncSequenceRenderOperation(inProgressDescription, inGeneralDescription, std::move(inDocument), inChannels,
                                   inStart, inLength, inIsSpectral),
      mRenderStart(std::max<std::int64_t>(inStart - inLeadIn, 0)),
      mRenderLength(
          std::max<std::int64_t>(GetRenderEnd(GetDocument(), inStart + inLength + inLeadOut) - mRenderStart, 0)),
      mIsAutoCrossfadeAllowed(inIsAutoCrossfadeAllowed),
      mProcessor(vtc::DSPKernelFactory::CreateProcessor(
          inProcessorID, GetDocument() ? static_cast<float>(GetDocument()->GetSampleRate()) : 0.0f,
          static_cast<int>(GetChannels().size()))) {
    // Has to precede the first Write, which places the peaks relative to this start.
    GetResult().SetStart(mRenderStart);
}

void RenderProcessorOperation::GetAudioData(AudioSelection& outSelection) {
    outSelection = GetResult().GetSelection();
    MapSelectionToChannelGroup(GetChannels(), outSelection, false);
}

void RenderProcessorOperation::DoProcess() {
    if (!mProcessor)
        FailOperation(
            vidavad::ZString("$$$/VtBackEnd/AsyncOperation/ProcessorError=This kind of processing isn't installed."));
    // The document may have become shorter since construction; the range can shrink here but not
    // grow.
    mRenderLength = std::max<std::int64_t>(GetRenderEnd(GetDocument(), mRenderStart + mRenderLength) - mRenderStart, 0);
    const std::int64_t block = std::max(perf::GetProcessingBlockSize(), 1u);
    const std::size_t channelCount = GetChannels().size();
    mProcessor->Start(mRenderStart, mRenderLength);
    dsp::AudioBuffer inputBuffer(static_cast<std::uint32_t>(channelCount), static_cast<std::uint32_t>(block));
    dsp::AudioBuffer outputBuffer(inputBuffer), restBuffer(inputBuffer);
    mProcessor->Reset();

    // What comes out first is not signal yet; at the end the processor gets as much more to read.
    const std::int64_t latency = std::max(mProcessor->GetLatency(), 0);
    // With latency 700, block 512 and length 1000, 1700 frames go in: the first block is dropped
    // whole, the second loses 188 and writes 324, then 512 and 164 follow, 1000 in all.
    std::int64_t toSkip = latency, written = 0;
    // Reading starts up to latency frames before the block just appended, so latency + block
    // frames must be held.
    dsp::History rest(channelCount, latency + block);
    const bool isWhole = ForEachBlock(latency + mRenderLength, block, [&](std::int64_t inDone, std::int64_t inCount) {
        float* const* const input = inputBuffer.GetBuffersAsFloats();
        ReadChannels(mRenderStart + inDone, inCount, IsSpectral(), input, restBuffer.GetBuffersAsFloats());
        if (IsSpectral()) rest.Append(restBuffer.GetBuffersAsFloats(), inDone, inCount);
        mProcessor->Process(input, outputBuffer.GetBuffersAsFloats(), static_cast<std::uint32_t>(channelCount),
                            static_cast<int>(inCount));
        const std::int64_t skipped = std::min(toSkip, inCount), count = inCount - skipped;
        toSkip -= skipped;
        if (count < 1) return;
        float* const* const output = outputBuffer.GetBuffersAsFloats(skipped);
        if (IsSpectral()) {
            // Indexed by written, not inDone, so that it lines up with the delayed output.
            rest.Read(restBuffer.GetBuffersAsFloats(), written, count);
            AddChannels(restBuffer.GetBuffersAsFloats(), output, channelCount, count);
        }
        GetResult().Write(written, count, output);
        written += count;
    });
    if (isWhole) mProcessor->Finish();
}

}  // namespace vtb
