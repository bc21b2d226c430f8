/// Makes effects by their ids. The built-in ones are known from the first use.
#pragma once

#include "lumaudiofilterhost/AudioFilter.h"

namespace lumaudiofilterhost {

class AudioFilterFactory {
public:
    static AudioFilterFactory& GetInstance();
    boost::intrusive_ptr<AudioFilter> CreateAudioFilter(const vidavad::UTF16String& inID);  // null when unknown
    using Maker = boost::function<boost::intrusive_ptr<AudioFilter>()>;
    void Register(const vidavad::UTF16String& inID, const vidavad::UTF16String& inName, Maker);  // null maker removes
};
namespace utility {
boost::intrusive_ptr<AudioFilter> CreateAudioFilter(const vidavad::UTF16String& inID);
}

class AudioFilterDescriptor : public vidavad::utility::RefCountedObject {
public:
    const vidavad::UTF16String& GetName() const;
    const vidavad::UTF16String& GetUniqueID() const;
};
class AudioFilterDescriptorManager {  // what the factory knows, in order of registration
public:
    using Iterator = std::vector<boost::intrusive_ptr<AudioFilterDescriptor>>::const_iterator;
    static AudioFilterDescriptorManager& GetInstance();
    Iterator InfoBegin() const;
    Iterator InfoEnd() const;
};

}  // namespace lumaudiofilterhost
