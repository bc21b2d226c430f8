/*
 * Turns an effect id into a new effect by calling the maker registered for it. Register changes
 * the makers and the descriptor list under one lock, so an id is in both or in neither. The
 * factory's first use registers the built-in effects, also when it comes through the descriptor
 * manager.
 */
#include "vtbackend/layers/lumaudiofilterhost/AudioFilterFactory.h"

#include <algorithm>

namespace lumaudiofilterhost {

// Neither of the two is ever destroyed: effects may outlive the library's static objects.
AudioFilterFactory& AudioFilterFactory::GetInstance() {
    static AudioFilterFactory& instance = *new AudioFilterFactory;
    return instance;
}

AudioFilterFactory::AudioFilterFactory() {
    RegisterBuiltInEffects(*this);
}

boost::intrusive_ptr<AudioFilter> AudioFilterFactory::CreateAudioFilter(const vidavad::UTF16String& inID) {
    Maker maker;
    {
        // The maker is copied here and called after the lock is released, so it may use the
        // factory itself; a std::mutex must not be locked twice by one thread.
        std::lock_guard lock(mMutex);
        const auto found = mMakers.find(inID);
        if (found == mMakers.end()) return nullptr;
        maker = found->second;
    }
    return maker();
}

bool AudioFilterFactory::CanCreate(const vidavad::UTF16String& inID) {
    const std::lock_guard lock(mMutex);
    return mMakers.contains(inID);
}

void AudioFilterFactory::Register(const vidavad::UTF16String& inID, const vidavad::UTF16String& inName, Maker inMaker) {
    std::lock_guard lock(mMutex);
    // GetList rather than GetInstance: the factory's constructor may still be running, and
    // GetInstance would enter its unfinished static initialisation again.
    auto& descriptors = AudioFilterDescriptorManager::GetList().mDescriptors;
    std::erase_if(descriptors, [&](const auto& descriptor) { return descriptor->GetUniqueID() == inID; });
    mMakers.erase(inID);
    if (!inMaker) return;
    descriptors.emplace_back(new AudioFilterDescriptor(inName, inID));
    mMakers.emplace(inID, std::move(inMaker));
}

boost::intrusive_ptr<AudioFilter> utility::CreateAudioFilter(const vidavad::UTF16String& inID) {
    return AudioFilterFactory::GetInstance().CreateAudioFilter(inID);
}

AudioFilterDescriptorManager& AudioFilterDescriptorManager::GetInstance() {
    AudioFilterFactory::GetInstance();  // registers the built-in effects
    return GetList();
}

AudioFilterDescriptorManager& AudioFilterDescriptorManager::GetList() {
    static AudioFilterDescriptorManager& list = *new AudioFilterDescriptorManager;
    return list;
}

}  // namespace lumaudiofilterhost
