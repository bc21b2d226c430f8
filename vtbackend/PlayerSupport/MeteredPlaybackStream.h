#pragma once

#include "vtbackend/layers/zedevirav/Streams.h"

#include <cstdint>

namespace vtb {

/// A stream whose levels can be read.
class MeteredPlaybackStream : public zedevirav::AudioPlaybackStream {
public:
    using AudioPlaybackStream::AudioPlaybackStream;

    /// The highest peak of each channel, 1 for full scale, since the last call, up to a position;
    /// AudioLevelMeterComponent::kClipped for one that clipped. False when there are no values for it.
    virtual bool GetMeterValues(std::int64_t /*inPosition*/, float* /*outValues*/, int /*inCount*/) { return false; }
};

}  // namespace vtb
