#include "vtbackend/MixingEngine/components/AudioMonoTapComponent.h"

#include "vtbackend/MixingEngine/automation/AudioParameterList.h"

namespace vtb {

AudioMonoTapComponent::AudioMonoTapComponent(const zodedezezuriz::AudioFormat& inFormat,
                                             const zodedezezuriz::AudioFormat& inDestinationFormat)
    : AudioComponent(inFormat) {
    mTrackOutput.SetAudioFormat(inDestinationFormat);
    mTrackOutput.RebuildDelayLine();
    SetSerial(false);
    const boost::intrusive_ptr<AudioParameterList> parameters(new AudioParameterList);
    parameters->Init(1);
    parameters->SetAutomation(0, true);
    parameters->SetParameterValue(0, 0.0f);
    SetAudioParameterList(parameters);
}

AudioTrackOutput* AudioMonoTapComponent::HasTrackOutput() {
    return &mTrackOutput;
}

}  // namespace vtb
