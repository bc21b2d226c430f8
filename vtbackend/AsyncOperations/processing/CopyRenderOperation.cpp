#include "vtbackend/AsyncOperations/processing/CopyRenderOperation.h"

#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"

#include <utility>

namespace vtb {

CopyRenderOperation::CopyRenderOperation(const vidavad::UTF16String& inProgressDescription,
                                         const vidavad::UTF16String& inGeneralDescription,
                                         AudioSourceSequence::Ptr inDocument, const AudioSourceChannelGroup& inChannels,
                                         std::int64_t inStart, std::int64_t inLength, bool inIsSpectral)
    : AsyncSequenceRenderOperation(inProgressDescription, inGeneralDescription, std::move(inDocument), inChannels,
                                   inStart, inLength),
      mIsSpectral(inIsSpectral) {}

void CopyRenderOperation::DoProcess() {
    dsp::AudioBuffer buffer = CreateBlockBuffer();
    float* const* const channels = buffer.GetBuffersAsFloats();
    RenderBlocks([&](std::int64_t inPosition, std::int64_t inCount) {
        ReadChannels(inPosition, inCount, mIsSpectral, channels, nullptr);
        return channels;
    });
}

}  // namespace vtb
