#include "vtbackend/MixingEngine/components/AudioFaderComponent.h"

#include "vtbackend/core/AudioBuffer.h"
#include "vtbackend/layers/dsp/Samples.h"
#include "vtbackend/MixingEngine/automation/AudioParameterList.h"
#include "vtbackend/MixingEngine/components/AudioComponentFactory.h"

#include <algorithm>

namespace vtb {

namespace {
const AudioComponentRegistrar sRegistrar(AudioFaderComponent::kID, &CreateComponent<AudioFaderComponent>);
}  // namespace

AudioFaderComponent::AudioFaderComponent(const zodedezezuriz::AudioFormat& inFormat) : AudioInplaceComponent(inFormat) {
    static const boost::intrusive_ptr<AudioParameterNormalizer> sVolume(
        new AudioGainParameterNormalizerImp(-300.0f, 15.0f)),
        sStaticGain(new AudioGainParameterNormalizerImp(-300.0f, 96.0f));
    SetAudioParameterList(
        AudioParameterList::Create({{.name = u"volume", .normalizer = sVolume, .value = 1.0f, .isAutomatable = true},
                                    {.name = u"static gain", .normalizer = sStaticGain, .value = 1.0f}}));
}

void AudioFaderComponent::Copy(Ptr inOther) {
    AudioComponent::Copy(inOther);
    mLastGain = inOther->mLastGain.load();
    mAutomationBlockSize = inOther->mAutomationBlockSize.load();
}

void AudioFaderComponent::AudioParameterListChanged() {
    AudioComponent::AudioParameterListChanged();
    mVolume = GetAudioParameterList()->GetAudioParameter(kVolume);
    mStaticGain = GetAudioParameterList()->GetAudioParameter(kStaticGain);
}

void AudioFaderComponent::OnStarted(std::int64_t) {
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
