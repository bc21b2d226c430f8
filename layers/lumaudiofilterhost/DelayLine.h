/// A delay ring for planar audio.
#pragma once

#include "vidavad/RefCounting.h"

#include <cstdint>

namespace lumaudiofilterhost {

class DelayLine : public vidavad::utility::RefCountedObject {
public:
    DelayLine(std::int64_t inBufferSize, std::int64_t inDelay, std::uint32_t inChannels,
              bool inFlag = true);  // flag unused
    void SetDelay(std::int64_t);
    std::int64_t GetDelay() const;
    void SetBufferSize(std::int64_t);  // largest block
    void WriteData(const float* const* inChannels, std::int64_t inCount);
    float** GetDelayedOutput(std::int64_t inCount);
    void Reset(bool inFlag);  // silence in either case
};

}  // namespace lumaudiofilterhost
