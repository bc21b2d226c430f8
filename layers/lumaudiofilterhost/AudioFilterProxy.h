/// Stands in for an effect that is not installed or not awake, and gives its state back to it.
#pragma once

#include "lumaudiofilterhost/AudioFilter.h"

namespace lumaudiofilterhost {

class AudioFilterProxy : public AudioFilter {
public:
    explicit AudioFilterProxy(const boost::intrusive_ptr<AudioFilter>& inEffect);
    AudioFilterProxy(const vidavad::UTF16String& inID, const vidavad::UTF16String& inDisplayName,
                     std::uint32_t inParameterCount, bool inHasChunk);
    boost::intrusive_ptr<AudioFilter> CreateAudioFilterFromZombieState();  // null: still not there
    bool IsProxy() const override;                                         // true
    vidavad::UTF16String GetID() const override;
    vidavad::UTF16String GetDisplayName() const override;
    void ProcessWithMapping(float* const*, float* const*, std::int32_t, std::uint64_t&) override;  // copies
};

}  // namespace lumaudiofilterhost
