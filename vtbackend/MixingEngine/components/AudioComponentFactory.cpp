#include "vtbackend/MixingEngine/components/AudioComponentFactory.h"

#include "vtbackend/MixingEngine/outputs/AudioMonoTo51PannerComponent.h"
#include "vtbackend/MixingEngine/outputs/AudioStereoPannerComponent.h"
#include "vtbackend/MixingEngine/outputs/AudioStereoTo51PannerComponent.h"

namespace vtb {

AudioComponentFactory& AudioComponentFactory::GetInstance() {
    static AudioComponentFactory instance;
    return instance;
}

void AudioComponentFactory::RegisterFactoryFunction(const vidavad::UTF16String& inCompID, FactoryFunction inFunction) {
    mFunctions.emplace(inCompID, std::move(inFunction));
}

AudioComponent::Ptr AudioComponentFactory::CreateAudioComp(const vidavad::UTF16String& inCompID,
                                                           const zodedezezuriz::AudioFormat& inFormat) const {
    const auto found = mFunctions.find(inCompID);
    return found == mFunctions.end() ? nullptr : found->second(inFormat);
}

AudioComponent::Ptr AudioComponentFactory::CreatePannerComp(std::uint64_t inSourceChannels,
                                                            std::uint64_t inDestinationChannels,
                                                            const zodedezezuriz::AudioFormat& inFormat) const {
    const bool goesToStereo = inSourceChannels <= 2 && inDestinationChannels == 2;
    const bool foldsStereo = inSourceChannels == 2 && inDestinationChannels == 1;
    if (goesToStereo || foldsStereo) return CreateComponent<AudioStereoPannerComponent>(inFormat);
    if (inDestinationChannels == 6) {
        if (inSourceChannels == 2) return CreateComponent<AudioStereoTo51PannerComponent>(inFormat);
        if (inSourceChannels == 1) return CreateComponent<AudioMonoTo51PannerComponent>(inFormat);
    }
    return CreateComponent<AudioOutputComponent>(inFormat);
}

AudioComponentRegistrar::AudioComponentRegistrar(const vidavad::UTF16String& inCompID,
                                                 AudioComponentFactory::FactoryFunction inFunction) {
    AudioComponentFactory::GetInstance().RegisterFactoryFunction(inCompID, std::move(inFunction));
}

}  // namespace vtb
