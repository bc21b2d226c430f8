/*
 * Negates the samples of a block in place, with no parameters and nothing kept from one block to
 * the next.
 */
#include "vtbackend/MixingEngine/components/AudioInvertComponent.h"

#include "vtbackend/core/AudioBuffer.h"
#include "vtbackend/MixingEngine/automation/AudioParameterList.h"

namespace vtb {

AudioInvertComponent::AudioInvertComponent(const zodedezezuriz::AudioFormat& inFormat)
    : AudioInplaceComponent(inFormat) {
    SetAudioParameterList(AudioParameterList::Create({}));
}

void AudioInvertComponent::ProcessInplace(std::int64_t, AudioBuffer* ioBuffer, std::int64_t inCount, std::int64_t) {
    // A bypassed or frozen component leaves the block as it is, and an empty block has no samples
    // to touch.
    if (IsBypassedOrFrozen() || ioBuffer->GetDataSize() == 0) return;
    float** channels = ioBuffer->GetBufferPtr();
    for (std::size_t c = 0; c < Render_GetChannelCountIn(*ioBuffer); ++c)
        for (std::int64_t i = 0; i < inCount; ++i) channels[c][i] = -channels[c][i];
}

}  // namespace vtb
