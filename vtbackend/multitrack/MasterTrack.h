#pragma once

#include "vtbackend/multitrack/BusTrack.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

namespace vtb {

/// The bus that new tracks feed, and that plays to the first device port unless told otherwise. Each document has one.
class MasterTrack : public BusTrack {
public:
    using Ptr = boost::intrusive_ptr<MasterTrack>;

    explicit MasterTrack(const zodedezezuriz::AudioFormat& inFormat);
    bool IsHideable() const override { return false; }
    AudioTrack::Ptr Clone() override;
};

}  // namespace vtb
