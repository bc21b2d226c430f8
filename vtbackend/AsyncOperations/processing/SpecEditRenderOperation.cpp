#include "vtbackend/AsyncOperations/processing/SpecEditRenderOperation.h"

#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"

#include <utility>

namespace vtb {

SpecEditRenderOperation::SpecEditRenderOperation(const vidavad::UTF16String& inProgressDescription,
                                                 const vidavad::UTF16String& inGeneralDescription,
                                                 AudioSourceSequence::Ptr inDocument,
                                                 const AudioSourceChannelGroup& inChannels, std::int64_t inStart,
                                                 std::int64_t inLength)
    : AsyncSequenceRenderOperation(inProgressDescription, inGeneralDescription, std::move(inDocument), inChannels,
                                   inStart, inLength) {}

void SpecEditRenderOperation::Initialize(bool inGivesRest, bool) {
    mGivesRest = inGivesRest;
}

void SpecEditRenderOperation::DoProcess() {
    dsp::AudioBuffer selectedBuffer = CreateBlockBuffer(), restBuffer = CreateBlockBuffer();
    float* const* const selected = selectedBuffer.GetBuffersAsFloats();
    float* const* const rest = restBuffer.GetBuffersAsFloats();
    RenderBlocks([&](std::int64_t inPosition, std::int64_t inCount) {
        ReadChannels(inPosition, inCount, true, selected, rest);
        return mGivesRest ? rest : selected;
    });
}

}  // namespace vtb
