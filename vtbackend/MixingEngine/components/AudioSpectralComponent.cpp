#include "vtbackend/MixingEngine/components/AudioSpectralComponent.h"

#include "vtbackend/core/AudioBuffer.h"
#include "vtbackend/MixingEngine/automation/AudioParameterList.h"
#include "vtbackend/MixingEngine/components/RenderingContext.h"
#include "vtbackend/Spectral/BitMask.h"
#include "vtbackend/Spectral/SpecEdit.h"

#include <algorithm>
#include <vector>

namespace vtb {

/// One a channel. Exchanged as a whole, for a run begins anew with them.
struct AudioSpectralComponent::Editors : vidavad::utility::RefCountedObject {
    explicit Editors(std::size_t inChannelCount) : channels(inChannelCount) {}
    std::int64_t GetDelay() const { return channels.empty() ? 0 : channels.front().GetLatency() + primingLeft; }

    std::vector<spectral::SpecEdit> channels;
    std::int64_t primingLeft = 0;  // samples that they still take without giving any
};

AudioSpectralComponent::AudioSpectralComponent(const zodedezezuriz::AudioFormat& inFormat) : AudioComponent(inFormat) {
    const boost::intrusive_ptr<AudioParameterList> parameters(new AudioParameterList);
    parameters->Init(0);
    SetAudioParameterList(parameters);
    ReplaceEditors(0);
}

AudioSpectralComponent::~AudioSpectralComponent() = default;

boost::intrusive_ptr<AudioSpectralComponent::Editors> AudioSpectralComponent::CreateEditors(
    std::int64_t inStart) const {
    boost::intrusive_ptr<Editors> editors(new Editors(GetAudioFormat().GetChannelCount()));
    for (spectral::SpecEdit& editor : editors->channels) {
        editor.SetLogMode(0);
        editor.SetLogScale(1);
        editor.SetBitMask(nullptr);  // the band alone decides
        editor.SetSampleRate(GetAudioFormat().GetSampleRate());
        editor.SetFreqRange(mLowFrequency, mHighFrequency);
        if (mLength != 0) editor.SetNumSamples(mLength);
        editor.Initialize(inStart);
    }
    if (!editors->channels.empty()) editors->primingLeft = editors->channels.front().GetPreProcess();
    return editors;
}

void AudioSpectralComponent::ReplaceEditors(std::int64_t inStart) {
    const boost::intrusive_ptr<Editors> editors = CreateEditors(inStart);
    SetInitialDelay(editors->GetDelay());
    ReplaceForRenderSide(mEditors, editors);
}

void AudioSpectralComponent::SetAudioFormat(const zodedezezuriz::AudioFormat& inFormat) {
    if (inFormat == GetAudioFormat()) return;
    AudioComponent::SetAudioFormat(inFormat);
    ReplaceEditors(GetCurrentPosition());
}

void AudioSpectralComponent::SetRange(std::int64_t, std::int64_t inLength, double inLowFrequency,
                                      double inHighFrequency) {
    mLength = inLength;
    mLowFrequency = inLowFrequency;
    mHighFrequency = inHighFrequency;
    ReplaceEditors(GetCurrentPosition());
}

void AudioSpectralComponent::Start(std::int64_t inStart, std::int64_t inEnd, std::int64_t inLoopBackTo,
                                   bool inRenderAutomation, bool inOnlyWhenReading,
                                   boost::intrusive_ptr<RenderingContext> inContext) {
    ReplaceEditors(inStart);
    AudioComponent::Start(inStart, inEnd, inLoopBackTo, inRenderAutomation, inOnlyWhenReading, std::move(inContext));
}

void AudioSpectralComponent::Process(std::int64_t inPosition, AudioBuffer* inBuffer, AudioBuffer* outBuffer,
                                     std::int64_t inCount, std::int64_t) {
    SetCurrentPosition(inPosition);
    if (IsBypassedOrFrozen() || inBuffer->GetDataSize() == 0) return;
    Editors& editors = *mEditors.Get();
    const std::size_t channels =
        std::min({Render_GetChannelCountIn(*inBuffer), Render_GetChannelCountIn(*outBuffer), editors.channels.size()});
    const std::int64_t primed = std::min(editors.primingLeft, inCount), count = inCount - primed;
    float** const input = inBuffer->GetBufferPtr();
    float** const output = outBuffer->GetBufferPtr();
    for (std::size_t channel = 0; channel < channels; ++channel) {
        spectral::SpecEdit& editor = editors.channels[channel];
        editor.PreProcess(input[channel], static_cast<std::int32_t>(primed));
        editor.Process(input[channel] + primed, output[channel], static_cast<std::int32_t>(count));
    }
    editors.primingLeft -= primed;
}

}  // namespace vtb
