#include "vtbackend/AsyncOperations/processing/CopyRenderOperation.h"

#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"

#include <utility>

namespace vtb {

void CopyRenderOperation::DoProcess() {
    dsp::AudioBuffer buffer = CreateBlockBuffer();
    float* const* const channels = buffer.GetBuffersAsFloats();
    RenderBlocks([&](std::int64_t inPosition, std::int64_t inCount) {
        ReadChannels(inPosition, inCount, IsSpectral(), channels, nullptr);
        return channels;
    });
}

}  // namespace vtb
