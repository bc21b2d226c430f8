/*
 * Sets up what the mono taps share: an output in the destination's format with its delay line, a
 * place outside the serial chain and one automatable parameter.
 */
#include "vtbackend/MixingEngine/components/AudioMonoTapComponent.h"

#include "vtbackend/MixingEngine/automation/AudioParameterList.h"

namespace vtb {

AudioMonoTapComponent::AudioMonoTapComponent(const zodedezezuriz::AudioFormat& inFormat,
                                             const zodedezezuriz::AudioFormat& inDestinationFormat)
    : AudioComponent(inFormat) {
    mTrackOutput.SetAudioFormat(inDestinationFormat);
    mTrackOutput.RebuildDelayLine();
    SetSerial(false);
    SetAudioParameterList(AudioParameterList::Create({{.isAutomatable = true}}));
}

}  // namespace vtb
