#include "vtbackend/MixingEngine/components/AudioFaderComponent.h"

#include "vtbackend/core/AudioBuffer.h"
#include "vtbackend/layers/dsp/Samples.h"
#include "vtbackend/MixingEngine/automation/AudioParameterList.h"
#include "vtbackend/MixingEngine/components/AudioComponentFactory.h"
#include "vtbackend/MixingEngine/components/RenderingContext.h"

#include <algorithm>

namespace vtb {

namespace {
constexpr const char16_t* kComponentID = u"Velto.Fader";
const AudioComponentRegistrar sRegistrar(kComponentID, &CreateComponent<AudioFaderComponent>);
}  // namespace

AudioFaderComponent::AudioFaderComponent(const zodedezezuriz::AudioFormat& inFormat) : AudioInplaceComponent(inFormat) {
    static const boost::intrusive_ptr<AudioParameterNormalizer> sVolume(
        new AudioGainParameterNormalizerImp(-300.0f, 15.0f)),
        sStaticGain(new AudioGainParameterNormalizerImp(-300.0f, 96.0f));
    const boost::intrusive_ptr<AudioParameterList> parameters(new AudioParameterList);
    parameters->Init(2);
    parameters->SetParameterName(kVolume, u"volume");
    parameters->SetAutomation(kVolume, true);
    parameters->SetParameterNormalizer(kVolume, sVolume);
    parameters->SetParameterName(kStaticGain, u"static gain");
    parameters->SetParameterNormalizer(kStaticGain, sStaticGain);
    parameters->SetParameterValue(kVolume, 1.0f);
    parameters->SetParameterValue(kStaticGain, 1.0f);
    SetAudioParameterList(parameters);
}

void AudioFaderComponent::Copy(Ptr inOther) {
    AudioComponent::Copy(inOther);
    mLastGain = inOther->mLastGain.load();
    mAutomationBlockSize = inOther->mAutomationBlockSize.load();
}

vidavad::UTF16String AudioFaderComponent::GetCompID() const {
    return kComponentID;
}
vidavad::UTF16String AudioFaderComponent::GetDisplayName() const {
    return u"volume";
}

void AudioFaderComponent::AudioParameterListChanged() {
    AudioComponent::AudioParameterListChanged();
    mVolume = GetAudioParameterList()->GetAudioParameter(kVolume);
    mStaticGain = GetAudioParameterList()->GetAudioParameter(kStaticGain);
}

void AudioFaderComponent::Start(std::int64_t inStart, std::int64_t inEnd, std::int64_t inLoopBackTo,
                                bool inRenderAutomation, bool inOnlyWhenReading,
                                boost::intrusive_ptr<RenderingContext> inContext) {
    AudioComponent::Start(inStart, inEnd, inLoopBackTo, inRenderAutomation, inOnlyWhenReading, std::move(inContext));
    mLastGain = mStaticGain->GetParameterValue() * mVolume->GetParameterValue();
}

float AudioFaderComponent::GetLinearValueAt(std::uint32_t inIndex, std::int64_t inPosition) const {
    const AudioParameter* parameter = inIndex == kVolume ? mVolume : mStaticGain;
    return parameter->GetNormalizer()->GetOriginalValue(Render_GetParameterValueAt(inIndex, inPosition));
}

void AudioFaderComponent::Render_Resume(std::int64_t inPosition) {
    if (IsAutomationRendering()) SetOffset(inPosition, inPosition);
    mLastGain = GetLinearValueAt(kVolume, inPosition) * GetLinearValueAt(kStaticGain, inPosition);
}

void AudioFaderComponent::ProcessInplace(std::int64_t inPosition, AudioBuffer* ioBuffer, std::int64_t inCount,
                                         std::int64_t inSequencePosition) {
    if (IsBypassedOrFrozen() || ioBuffer->GetDataSize() == 0) return;
    const float staticGain = GetLinearValueAt(kStaticGain, inPosition);
    if (mAutomationBlockSize != 0 && ReadsVolumeKeyframes())
        return RampInSteps(inPosition, *ioBuffer, inCount, inSequencePosition, staticGain);

    if (IsAutomationRendering()) SetOffset(inPosition, inSequencePosition);
    const float gain = GetLinearValueAt(kVolume, inPosition) * staticGain;
    dsp::ApplyGainWithRamping(ioBuffer->GetBufferPtr(), static_cast<std::int32_t>(Render_GetChannelCountIn(*ioBuffer)),
                              inCount, mLastGain, gain);
    mLastGain = gain;
}

// Straight lines from keyframe value to keyframe value, each taken at the end of a step.
void AudioFaderComponent::RampInSteps(std::int64_t inPosition, AudioBuffer& ioBuffer, std::int64_t inCount,
                                      std::int64_t inSequencePosition, float inStaticGain) {
    const std::int64_t stepLength = std::min<std::int64_t>(inCount, mAutomationBlockSize);
    const auto channels = static_cast<std::int32_t>(Render_GetChannelCountIn(ioBuffer));
    SetOffset(inPosition + stepLength, inSequencePosition);
    float gain = mLastGain;
    for (std::int64_t done = 0; done < inCount; done += stepLength) {
        const std::int64_t end = std::min(done + stepLength, inCount);
        if (done == 0 || IsAutomationRendering()) gain = inStaticGain * GetLinearValueAt(kVolume, inPosition + end);
        dsp::ApplyGainWithRamping(ioBuffer.GetBufferPtr(), channels, done, end - done, mLastGain, gain);
        mLastGain = gain;
    }
}

}  // namespace vtb
