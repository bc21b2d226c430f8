#include "vtbackend/MixingEngine/meters/AudioMeterComponentBase.h"

#include "vtbackend/core/AudioBuffer.h"

namespace vtb {

void AudioMeterComponentBase::ProcessInplace(std::int64_t inPosition, AudioBuffer* ioBuffer, std::int64_t inCount,
                                             std::int64_t) {
    // While formats change, the buffer may for a moment have fewer channels than the meter.
    const bool hasAll = Render_GetChannelCountIn(*ioBuffer) == Render_GetChannelCount();
    Process(inPosition, hasAll && ioBuffer->GetDataSize() != 0 ? ioBuffer->GetBufferPtr() : nullptr, inCount);
}

}  // namespace vtb
