/*
 * Audio is read in blocks from the end of mInput towards its start, and each block is turned round
 * in memory before it goes to mOutput, which fills from the start. A read or write that fails ends
 * the run with an exception. Process and TakeSnapshot use the interfaces unchecked, so both have
 * to come before ReleaseSnapshot, which drops them.
 */
#include "vtbackend/AsyncOperations/processing/ReverseRenderOperation.h"

#include "vtbackend/core/PerformanceSettings.h"
#include "vtbackend/layers/dsp/Samples.h"
#include "vtbackend/layers/vidavad/Config.h"
#include "vtbackend/layers/vuridevideraz/Utility.h"

#include <algorithm>
#include <utility>

namespace vtb {

using vidavad::config::Localizer;

ReverseRenderOperation::ReverseRenderOperation(boost::intrusive_ptr<BasicIAudioInterface> inInput,
                                               boost::intrusive_ptr<BasicOAudioInterface> inOutput,
                                               std::int64_t inLength)
    : RenderOperation(Localizer::Get("$$$/vtb/ReverseRenderOperation/Progress=Reversing..."),
                      Localizer::Get("$$$/vtb/ReverseRenderOperation/Description=Reverse")),
      mInput(std::move(inInput)),
      mOutput(std::move(inOutput)),
      mLength(inLength) {}

/// What is written to may read the document too.
void ReverseRenderOperation::ReleaseSnapshot() {
    mInput.reset();
    mOutput.reset();
}

void ReverseRenderOperation::Process() {
    const std::uint64_t channelCount = mInput->GetChannelCount();
    if (channelCount == 0 || mOutput->GetChannelCount() != channelCount) return;
    // std::clamp needs a lower bound that is not above the upper one, hence the max with 1 for an
    // mLength of 0. Audio shorter than a block gets a buffer of its own length.
    const std::int64_t block =
        std::clamp<std::int64_t>(perf::GetProcessingBlockSize(), 1, std::max(mLength, INT64_C(1)));
    dsp::AudioBuffer buffer(static_cast<std::uint32_t>(channelCount), static_cast<std::uint32_t>(block));
    float** const channels = buffer.GetBuffersAsFloats();
    ForEachBlock(mLength, block, [&](std::int64_t inDone, std::int64_t inCount) {
        // With 10 samples in blocks of 4, samples 6 to 9, 2 to 5 and 0 to 1 are read in turn, and
        // go to positions 0, 4 and 8.
        if (!mInput->GetAudio(channels, channelCount, mLength - inDone - inCount, inCount))
            throw AsyncOperationException(CreateAudioReadError());
        for (std::uint64_t i = 0; i < channelCount; ++i)
            vuridevideraz::utility::Reverse_InPlace(static_cast<std::size_t>(inCount), channels[i]);
        if (!mOutput->PutAudio_Optimized(channels, channelCount, inDone, inCount))
            throw AsyncOperationException(CreateTempFileWriteError());
    });
}

}  // namespace vtb
