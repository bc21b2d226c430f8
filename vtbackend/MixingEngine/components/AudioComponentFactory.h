#pragma once

#include "vtbackend/layers/vidavad/Types.h"
#include "vtbackend/layers/zodedezezuriz/Audio.h"
#include "vtbackend/MixingEngine/components/AudioComponent.h"

#include <boost/function.hpp>
#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <cstdint>
#include <map>

namespace vtb {

/// Makes components by their ids, such as "Velto.EQ", and the output stage of a track by channel counts.
/// Registrations happen while the library loads; afterwards any thread may ask.
class AudioComponentFactory {
public:
    using FactoryFunction = boost::function<AudioComponent::Ptr(zodedezezuriz::AudioFormat)>;

    static AudioComponentFactory& GetInstance();
    /// The first registration of an id wins.
    void RegisterFactoryFunction(const vidavad::UTF16String& inCompID, FactoryFunction inFunction);
    AudioComponent::Ptr CreateAudioComp(const vidavad::UTF16String& inCompID,
                                        const zodedezezuriz::AudioFormat& inFormat) const;  ///< null when unknown
    AudioComponent::Ptr CreatePannerComp(std::uint64_t inSourceChannels, std::uint64_t inDestinationChannels,
                                         const zodedezezuriz::AudioFormat& inFormat) const;

private:
    AudioComponentFactory() = default;

    std::map<vidavad::UTF16String, FactoryFunction> mFunctions;
};

/// A static object of this class registers one component class.
class AudioComponentRegistrar {
public:
    AudioComponentRegistrar(const vidavad::UTF16String& inCompID, AudioComponentFactory::FactoryFunction inFunction);
};

/// The usual factory function.
template <class Component>
AudioComponent::Ptr CreateComponent(zodedezezuriz::AudioFormat inFormat) {
    return AudioComponent::Ptr(new Component(inFormat));
}

}  // namespace vtb
