#pragma once

#include "vtbackend/multitrack/AudioTrack.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

namespace vtb {

/// Mixes what other tracks send it. Solo never silences it.
class BusTrack : public AudioTrack {
public:
    using Ptr = boost::intrusive_ptr<BusTrack>;

    BusTrack(const zodedezezuriz::AudioFormat& inFormat, const vidavad::UTF16String& inName);
    AudioTrack::Ptr Clone() override;
};

}  // namespace vtb
