#include "vtbackend/MixingEngine/components/AudioInputComponent.h"

#include "vtbackend/core/AudioBuffer.h"
#include "vtbackend/layers/vuridevideraz/Utility.h"
#include "vtbackend/MixingEngine/automation/AudioParameterList.h"
#include "vtbackend/MixingEngine/components/RenderingContext.h"

namespace vtb {

AudioInputComponent::AudioInputComponent(const zodedezezuriz::AudioFormat& inFormat) : AudioInplaceComponent(inFormat) {
    static const boost::intrusive_ptr<AudioParameterNormalizer> sGain(
        new AudioGainParameterNormalizerImp(-300.0f, 15.0f));
    const boost::intrusive_ptr<AudioParameterList> parameters(new AudioParameterList);
    parameters->Init(2);
    parameters->SetAutomation(kGain, true);
    parameters->SetParameterNormalizer(kGain, sGain);
    parameters->SetParameterValue(kGain, 1.0f);
    SetAudioParameterList(parameters);
}

void AudioInputComponent::Copy(Ptr inOther) {
    AudioComponent::Copy(inOther);
    mLastGain = inOther->mLastGain.load();
}

void AudioInputComponent::Start(std::int64_t inStart, std::int64_t inEnd, std::int64_t inLoopBackTo,
                                bool inRenderAutomation, bool inOnlyWhenReading,
                                boost::intrusive_ptr<RenderingContext> inContext) {
    AudioComponent::Start(inStart, inEnd, inLoopBackTo, inRenderAutomation, inOnlyWhenReading, std::move(inContext));
    mLastGain = GetParam(kGain);
}

void AudioInputComponent::ProcessInplace(std::int64_t inPosition, AudioBuffer* ioBuffer, std::int64_t inCount,
                                         std::int64_t inSequencePosition) {
    if (!Render_PrepareBlock(inPosition, *ioBuffer, inSequencePosition)) return;
    const AudioParameterList& parameters = *Render_GetAudioParameterList();
    const float gain = parameters.GetParameterValue(kGain);
    const float sign = parameters.GetParameterValue(kPolarity) == 1.0f ? -1.0f : 1.0f;
    float** channels = ioBuffer->GetBufferPtr();
    const std::size_t channelCount = Render_GetChannelCountIn(*ioBuffer);

    if (gain == mLastGain) {
        if (sign * gain == 1.0f) return;
        for (std::size_t c = 0; c < channelCount; ++c)
            vuridevideraz::utility::MulConstant_InPlace(static_cast<std::size_t>(inCount), channels[c], sign * gain);
        return;
    }
    const float step = sign * ((gain - mLastGain) / static_cast<float>(inCount));
    for (std::size_t c = 0; c < channelCount; ++c) {
        float factor = sign * mLastGain;
        for (std::int64_t i = 0; i < inCount; ++i, factor += step) channels[c][i] *= factor;
    }
    mLastGain = gain;
}

}  // namespace vtb
