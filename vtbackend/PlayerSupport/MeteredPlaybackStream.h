#pragma once

#include "vtbackend/layers/zedevirav/Streams.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <cstdint>

namespace vtb {

/// A stream whose levels can be read.
class MeteredPlaybackStream : public zedevirav::AudioPlaybackStream {
public:
    explicit MeteredPlaybackStream(boost::intrusive_ptr<zedevirav::AudioPlaybackStream> inPrefetchStream);

    /// False when there are no values for the position.
    virtual bool GetMeterValues(std::int64_t inPosition, float* outValues, int inCount);
};

}  // namespace vtb
