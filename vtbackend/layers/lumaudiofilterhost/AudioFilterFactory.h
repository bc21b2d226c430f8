/// Makes effects by their ids. The built-in ones are known from the first use.
#pragma once

#include "vtbackend/layers/lumaudiofilterhost/AudioFilter.h"

#include <map>
#include <mutex>
#include <utility>
#include <vector>

namespace lumaudiofilterhost {

class AudioFilterFactory {  // any thread
public:
    static AudioFilterFactory& GetInstance();
    boost::intrusive_ptr<AudioFilter> CreateAudioFilter(const vidavad::UTF16String& inID);  // null when unknown
    bool CanCreate(const vidavad::UTF16String& inID);
    using Maker = boost::function<boost::intrusive_ptr<AudioFilter>()>;
    void Register(const vidavad::UTF16String& inID, const vidavad::UTF16String& inName, Maker);  // null maker removes

private:
    AudioFilterFactory();

    std::mutex mMutex;
    std::map<vidavad::UTF16String, Maker> mMakers;
};
namespace utility {
boost::intrusive_ptr<AudioFilter> CreateAudioFilter(const vidavad::UTF16String& inID);
}
void RegisterBuiltInEffects(AudioFilterFactory&);  // defined with the built-in effects

class AudioFilterDescriptor : public vidavad::utility::RefCountedObject {
public:
    AudioFilterDescriptor(vidavad::UTF16String inName, vidavad::UTF16String inID)
        : mName(std::move(inName)), mID(std::move(inID)) {}
    const vidavad::UTF16String& GetName() const { return mName; }
    const vidavad::UTF16String& GetUniqueID() const { return mID; }

private:
    vidavad::UTF16String mName, mID;
};
class AudioFilterDescriptorManager {  // what the factory knows, in order of registration; changes with it
public:
    using Iterator = std::vector<boost::intrusive_ptr<AudioFilterDescriptor>>::const_iterator;
    static AudioFilterDescriptorManager& GetInstance();
    Iterator InfoBegin() const { return mDescriptors.begin(); }
    Iterator InfoEnd() const { return mDescriptors.end(); }

private:
    friend class AudioFilterFactory;
    static AudioFilterDescriptorManager& GetList();
    std::vector<boost::intrusive_ptr<AudioFilterDescriptor>> mDescriptors;
};

}  // namespace lumaudiofilterhost
