#include "vtbackend/MixingEngine/effects/AudioEQComponent.h"

#include "vtbackend/layers/lumaudiofilterhost/AudioFilterFactory.h"
#include "vtbackend/MixingEngine/components/AudioComponentFactory.h"

namespace vtb {

namespace {
constexpr const char16_t* kComponentID = u"Velto.EQ";
const AudioComponentRegistrar sRegistrar(kComponentID, &CreateComponent<AudioEQComponent>);
}  // namespace

AudioEQComponent::AudioEQComponent(const zodedezezuriz::AudioFormat& inFormat) : AudioFilterComponent(inFormat) {
    SetVtComponent(lumaudiofilterhost::utility::CreateAudioFilter(lumaudiofilters::kParametricEQID));
    SetBypass(true);
}

vidavad::UTF16String AudioEQComponent::GetCompID() const {
    return kComponentID;
}
vidavad::UTF16String AudioEQComponent::GetDisplayName() const {
    return u"EQ";
}
void AudioEQComponent::Copy(Ptr inOther) {
    AudioFilterComponent::Copy(inOther);
}

}  // namespace vtb
