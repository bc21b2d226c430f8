/// A delay ring for planar audio.
#pragma once

#include "vtbackend/layers/vidavad/RefCounting.h"

#include <cstddef>
#include <cstdint>
#include <vector>

namespace lumaudiofilterhost {

/// Written and read by one thread at a time; a change of size or a delay beyond the longest so far starts it over with
/// silence and allocates, so that belongs to the control side.
class DelayLine : public vidavad::utility::RefCountedObject {
public:
    DelayLine(std::int64_t inBufferSize, std::int64_t inDelay, std::uint32_t inChannels,
              bool inFlag = true);  // flag unused
    std::uint32_t GetChannelCount() const { return static_cast<std::uint32_t>(mOutput.size()); }
    void SetDelay(std::int64_t);
    std::int64_t GetDelay() const { return mDelay; }
    void SetBufferSize(std::int64_t);  // largest block
    std::int64_t GetBufferSize() const { return mBufferSize; }
    void WriteData(const float* const* inChannels, std::int64_t inCount);  // a longer block is ignored
    /// The inCount samples of each channel that end the delay before the newest one; valid until the next call.
    float** GetDelayedOutput(std::int64_t inCount);
    void Reset(bool inFlag);  // silence in either case

private:
    void Allocate();
    float* GetRing(std::size_t inChannel);

    std::int64_t mBufferSize;
    std::int64_t mDelay;
    std::int64_t mCapacity;        // longest delay without allocating
    std::int64_t mRingLength = 0;  // behind it there is room to make a wrapped block contiguous
    std::int64_t mWritePosition = 0;
    std::vector<float> mSamples;
    std::vector<float*> mOutput;
};

}  // namespace lumaudiofilterhost
