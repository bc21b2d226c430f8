#include "MixingEngine/AudioComponentFactory.h"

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

AudioComponentRegistrar::AudioComponentRegistrar(const vidavad::UTF16String& inCompID,
                                                 AudioComponentFactory::FactoryFunction inFunction) {
    AudioComponentFactory::GetInstance().RegisterFactoryFunction(inCompID, std::move(inFunction));
}

}  // namespace vtb
