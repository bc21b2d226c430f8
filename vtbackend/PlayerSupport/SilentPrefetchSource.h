#pragma once

#include "vtbackend/layers/zedevirav/Prefetch.h"
#include "vtbackend/layers/zodedezezuriz/Audio.h"

#include <cstdint>

namespace vtb {

/// Gives silent frames without end.
class SilentPrefetchSource final : public zedevirav::AudioPrefetchSource {
public:
    SilentPrefetchSource(std::uint32_t inSampleRate, std::int64_t inDuration,
                         const zodedezezuriz::AudioChannelLayout& inChannelLayout);

    std::int64_t GetNextFrame(zedevirav::AudioFrame** outFrame) override;
};

}  // namespace vtb
