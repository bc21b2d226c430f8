#include "vtbackend/MixingEngine/effects/AudioEQComponent.h"

#include "vtbackend/layers/lumaudiofilterhost/AudioFilterFactory.h"
#include "vtbackend/MixingEngine/components/AudioComponentFactory.h"

namespace vtb {

namespace {
const AudioComponentRegistrar sRegistrar(AudioEQComponent::kID, &CreateComponent<AudioEQComponent>);
}  // namespace

AudioEQComponent::AudioEQComponent(const zodedezezuriz::AudioFormat& inFormat) : AudioFilterComponent(inFormat) {
    SetVtComponent(lumaudiofilterhost::utility::CreateAudioFilter(lumaudiofilters::kParametricEQID));
    SetBypass(true);
}

}  // namespace vtb
