#include "vtbackend/MixingEngine/components/AudioSpectralComponent.h"

#include "vtbackend/core/AudioBuffer.h"
#include "vtbackend/MixingEngine/automation/AudioParameterList.h"
#include "vtbackend/MixingEngine/components/RenderingContext.h"
#include "vtbackend/Spectral/BitMask.h"

#include <algorithm>

namespace vtb {

AudioSpectralComponent::AudioSpectralComponent(const zodedezezuriz::AudioFormat& inFormat)
    : AudioComponent(inFormat), mEditors(Render_GetChannelCount()) {
    const boost::intrusive_ptr<AudioParameterList> parameters(new AudioParameterList);
    parameters->Init(0);
    SetAudioParameterList(parameters);
    for (spectral::SpecEdit& editor : mEditors) {
        editor.SetLogMode(0);
        editor.SetLogScale(1);
        editor.SetBitMask(nullptr);  // the band alone decides
        editor.SetSampleRate(inFormat.GetSampleRate());
    }
    PrepareRun();
}

void AudioSpectralComponent::SetRange(std::int64_t, std::int64_t inLength, double inLowFrequency,
                                      double inHighFrequency) {
    for (spectral::SpecEdit& editor : mEditors) {
        editor.SetFreqRange(inLowFrequency, inHighFrequency);
        editor.SetNumSamples(inLength);
    }
    PrepareRun();
}

void AudioSpectralComponent::Start(std::int64_t inStart, std::int64_t inEnd, std::int64_t inLoopBackTo,
                                   bool inRenderAutomation, bool inOnlyWhenReading,
                                   boost::intrusive_ptr<RenderingContext> inContext) {
    for (spectral::SpecEdit& editor : mEditors) {
        editor.Deinitialize();  // forgets the run before
        editor.Initialize(inStart);
    }
    PrepareRun();
    AudioComponent::Start(inStart, inEnd, inLoopBackTo, inRenderAutomation, inOnlyWhenReading, std::move(inContext));
}

void AudioSpectralComponent::PrepareRun() {
    if (mEditors.empty()) return;
    mPrimingLeft = mEditors.front().GetPreProcess();
    SetInitialDelay(mEditors.front().GetLatency() + mPrimingLeft);
}

void AudioSpectralComponent::Process(std::int64_t, AudioBuffer* inBuffer, AudioBuffer* outBuffer, std::int64_t inCount,
                                     std::int64_t) {
    if (IsBypassedOrFrozen() || inBuffer->GetDataSize() == 0) return;
    const std::size_t channels = std::min(Render_GetChannelCountIn(*inBuffer), Render_GetChannelCountIn(*outBuffer));
    const std::int64_t primed = std::min(mPrimingLeft, inCount), count = inCount - primed;
    float** const input = inBuffer->GetBufferPtr();
    float** const output = outBuffer->GetBufferPtr();
    for (std::size_t channel = 0; channel < channels; ++channel) {
        spectral::SpecEdit& editor = mEditors[channel];
        editor.PreProcess(input[channel], static_cast<std::int32_t>(primed));
        editor.Process(input[channel] + primed, output[channel], static_cast<std::int32_t>(count));
    }
    mPrimingLeft -= primed;
}

}  // namespace vtb
