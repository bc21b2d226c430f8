#include "vtbackend/AsyncOperations/processing/InvertRenderOperation.h"

#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"

#include <bit>
#include <utility>

namespace vtb {

namespace {

/// A second time gives the same bits again, also of what is not a number.
void FlipSigns(float* ioSamples, std::int64_t inCount) {
    constexpr std::uint32_t kSign = 0x80000000;
    for (std::int64_t i = 0; i < inCount; ++i)
        ioSamples[i] = std::bit_cast<float>(std::bit_cast<std::uint32_t>(ioSamples[i]) ^ kSign);
}

}  // namespace

void InvertRenderOperation::DoProcess() {
    dsp::AudioBuffer selectedBuffer = CreateBlockBuffer(), restBuffer = CreateBlockBuffer();
    float* const* const selected = selectedBuffer.GetBuffersAsFloats();
    float* const* const rest = restBuffer.GetBuffersAsFloats();
    RenderBlocks([&](std::int64_t inPosition, std::int64_t inCount) {
        ReadChannels(inPosition, inCount, IsSpectral(), selected, rest);
        for (std::size_t i = 0; i < GetChannels().size(); ++i) FlipSigns(selected[i], inCount);
        if (IsSpectral()) AddChannels(rest, selected, GetChannels().size(), inCount);
        return selected;
    });
}

}  // namespace vtb
