#include "vtbackend/MixingEngine/meters/AudioMeterComponentBase.h"

#include "vtbackend/core/AudioBuffer.h"
#include "vtbackend/MixingEngine/components/RenderingContext.h"

namespace vtb {

AudioMeterComponentBase::AudioMeterComponentBase(const zodedezezuriz::AudioFormat& inFormat)
    : AudioInplaceComponent(inFormat) {}

float AudioMeterComponentBase::GetParam(std::uint32_t) const {
    return 0.0f;
}

void AudioMeterComponentBase::Start(std::int64_t inStart, std::int64_t inEnd, std::int64_t inLoopBackTo,
                                    bool inRenderAutomation, bool inOnlyWhenReading,
                                    boost::intrusive_ptr<RenderingContext> inContext) {
    PrepareHistory();
    AudioComponent::Start(inStart, inEnd, inLoopBackTo, inRenderAutomation, inOnlyWhenReading, std::move(inContext));
    Reset();
}

void AudioMeterComponentBase::Reset() {
    mSpeed = 1.0f;
}
void AudioMeterComponentBase::SetSpeed(float inSpeed) {
    mSpeed = inSpeed;
}

void AudioMeterComponentBase::ProcessInplace(std::int64_t inPosition, AudioBuffer* ioBuffer, std::int64_t inCount,
                                             std::int64_t) {
    // While formats change, the buffer may for a moment have fewer channels than the meter.
    const bool hasAll = Render_GetChannelCountIn(*ioBuffer) == Render_GetChannelCount();
    Process(inPosition, hasAll && ioBuffer->GetDataSize() != 0 ? ioBuffer->GetBufferPtr() : nullptr, inCount);
}

}  // namespace vtb
