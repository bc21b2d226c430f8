#pragma once

#include "vtbackend/layers/zedevirav/Prefetch.h"
#include "vtbackend/layers/zodedezezuriz/Audio.h"

#include <cstdint>

namespace vtb {

/// Gives empty frames without end, for a stream whose audio comes from elsewhere: they set its pace.
class BasicPrefetchSource : public zedevirav::AudioPrefetchSource {
public:
    explicit BasicPrefetchSource(const zodedezezuriz::AudioFormat& inFormat);

    std::int64_t GetNextFrame(zedevirav::AudioFrame** outFrame) override;
};

}  // namespace vtb
