#include "vtbackend/MixingEngine/components/AudioSplitToMonoComponent.h"

#include "vtbackend/core/AudioBuffer.h"
#include "vtbackend/layers/vuridevideraz/Utility.h"

namespace vtb {

AudioSplitToMonoComponent::AudioSplitToMonoComponent(const zodedezezuriz::AudioFormat& inFormat,
                                                     const zodedezezuriz::AudioFormat& inDestinationFormat,
                                                     std::uint32_t inChannelIndex)
    : AudioMonoTapComponent(inFormat, inDestinationFormat), mChannelIndex(inChannelIndex) {}

void AudioSplitToMonoComponent::Process(std::int64_t, AudioBuffer* inBuffer, AudioBuffer* outBuffer,
                                        std::int64_t inCount, std::int64_t) {
    const bool hasData =
        inBuffer->GetDataSize() != 0 && mChannelIndex < Render_GetChannelCountIn(*inBuffer) && inCount > 0;
    outBuffer->SetDataSize(hasData ? inCount : 0);
    if (hasData)
        vuridevideraz::utility::Copy(static_cast<std::size_t>(inCount), inBuffer->GetBufferPtr()[mChannelIndex],
                                     outBuffer->GetBufferPtr()[0]);
}

}  // namespace vtb
