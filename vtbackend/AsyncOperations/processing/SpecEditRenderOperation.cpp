/*
 * Each block of the region is split into its selected part and the rest, and mGivesRest decides
 * which of the two becomes the result, so Initialize has to come before the run.
 */
#include "vtbackend/AsyncOperations/processing/SpecEditRenderOperation.h"

#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"

namespace vtb {

void SpecEditRenderOperation::Initialize(bool inGivesRest, bool) {
    mGivesRest = inGivesRest;
}

void SpecEditRenderOperation::DoProcess() {
    dsp::AudioBuffer selectedBuffer = CreateBlockBuffer(), restBuffer = CreateBlockBuffer();
    float* const* const selected = selectedBuffer.GetBuffersAsFloats();
    float* const* const rest = restBuffer.GetBuffersAsFloats();
    RenderBlocks([&](std::int64_t inPosition, std::int64_t inCount) {
        // One call fills both buffers; the pointer returned tells RenderBlocks which of them to
        // take.
        ReadChannels(inPosition, inCount, true, selected, rest);
        return mGivesRest ? rest : selected;
    });
}

}  // namespace vtb
