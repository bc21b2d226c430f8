/*
 * Keeps the recent past of each channel in a ring and hands out the block that lies mDelay samples
 * behind the write position. A block is written first and then read with the same count, since the
 * read position is counted back from the end of what was written. Behind each ring there is room
 * for one more block, so that a read across the ring's end still comes out as one contiguous
 * pointer.
 */
#include "vtbackend/layers/lumaudiofilterhost/DelayLine.h"

#include <algorithm>

namespace lumaudiofilterhost {

DelayLine::DelayLine(std::int64_t inBufferSize, std::int64_t inDelay, std::uint32_t inChannels, bool)
    : mBufferSize(inBufferSize), mDelay(inDelay), mCapacity(inDelay), mOutput(inChannels) {
    Allocate();
}

void DelayLine::Allocate() {
    mRingLength = mCapacity + mBufferSize;
    mSamples.assign(static_cast<std::size_t>(mRingLength + mBufferSize) * mOutput.size(), 0.0f);
    mWritePosition = 0;
}

float* DelayLine::GetRing(std::size_t inChannel) {
    return mSamples.data() + inChannel * static_cast<std::size_t>(mRingLength + mBufferSize);
}

void DelayLine::SetDelay(std::int64_t inDelay) {
    mDelay = inDelay;
    // A delay within the capacity just moves the read position, so the audio in the ring stays.
    if (inDelay <= mCapacity) return;
    mCapacity = inDelay;
    Allocate();
}

void DelayLine::SetBufferSize(std::int64_t inBufferSize) {
    if (inBufferSize == mBufferSize) return;
    mBufferSize = inBufferSize;
    Allocate();
}

void DelayLine::WriteData(const float* const* inChannels, std::int64_t inCount) {
    if (inCount > mBufferSize) return;
    // With delay 7 and block size 5 the ring holds 12 samples: 5 samples written at position 10
    // leave 2 at the end and 3 at the start.
    const std::int64_t first = std::min(inCount, mRingLength - mWritePosition);
    for (std::size_t c = 0; c < mOutput.size(); ++c) {
        std::copy_n(inChannels[c], first, GetRing(c) + mWritePosition);
        std::copy_n(inChannels[c] + first, inCount - first, GetRing(c));
    }
    // The 1 keeps the modulo from dividing by zero when block size and delay are both 0.
    mWritePosition = (mWritePosition + inCount) % std::max<std::int64_t>(mRingLength, 1);
}

float** DelayLine::GetDelayedOutput(std::int64_t inCount) {
    // In that ring, write position 10 and count 5 give -2, which becomes 10; wrapped is then 3, so
    // the ring's first 3 samples are repeated behind its end.
    std::int64_t start = mWritePosition - std::min(inCount, mBufferSize) - mDelay;
    if (start < 0) start += mRingLength;
    const std::int64_t wrapped = start + std::min(inCount, mBufferSize) - mRingLength;
    for (std::size_t c = 0; c < mOutput.size(); ++c) {
        if (wrapped > 0) std::copy_n(GetRing(c), wrapped, GetRing(c) + mRingLength);
        mOutput[c] = GetRing(c) + start;
    }
    return mOutput.data();
}

void DelayLine::Reset(bool) {
    std::fill(mSamples.begin(), mSamples.end(), 0.0f);
    mWritePosition = 0;
}

}  // namespace lumaudiofilterhost
