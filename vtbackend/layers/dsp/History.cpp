/*
 * Keeps the latest unbroken run of frames in one ring per channel. Append and Read both leave the
 * split at the ring's end to ForEachPiece, and mStart and mEnd tell which positions can still be
 * read.
 */
#include "vtbackend/layers/dsp/History.h"

#include <algorithm>

namespace dsp {

/// Calls inFunction(place in the ring, offset, count) for the parts that lie in one piece. A frame lies at its
/// position, modulo the capacity.
template <class Function>
void History::ForEachPiece(std::int64_t inPosition, std::int64_t inCount, const Function& inFunction) const {
    for (std::int64_t done = 0; done < inCount;) {
        // The second modulo is for negative positions: with a capacity of 10, position -3 lies at
        // place 7.
        const std::int64_t place = ((inPosition + done) % mCapacity + mCapacity) % mCapacity;
        // With a capacity of 10, five frames from position 8 are two pieces: two at place 8, then
        // three at place 0.
        const std::int64_t count = std::min(inCount - done, mCapacity - place);
        inFunction(place, done, count);
        done += count;
    }
}

void History::Append(const float* const* inChannels, std::int64_t inPosition, std::int64_t inCount) {
    if (inPosition != mEnd) mStart = inPosition;
    // Of more frames than the ring holds, only the last ones are copied, as the others would be
    // overwritten at once.
    const std::int64_t skipped = std::max<std::int64_t>(inCount - mCapacity, 0);
    for (std::vector<float>& ring : mRings) {
        ring.resize(static_cast<std::size_t>(mCapacity));
        const float* const samples = *inChannels++ + skipped;
        ForEachPiece(inPosition + skipped, inCount - skipped,
                     [&](std::int64_t inPlace, std::int64_t inOffset, std::int64_t inPart) {
                         std::copy_n(samples + inOffset, inPart, ring.begin() + inPlace);
                     });
    }
    mEnd = inPosition + inCount;
    // With a capacity of 10, a run from 0 to 8 and five more frames, the run becomes 3 to 13.
    mStart = std::max(mStart, mEnd - mCapacity);
}

bool History::Read(float* const* outChannels, std::int64_t inPosition, std::int64_t inCount) const {
    if (inPosition < mStart || inPosition + inCount > mEnd) return false;
    for (const std::vector<float>& ring : mRings) {
        float* const samples = *outChannels++;
        ForEachPiece(inPosition, inCount, [&](std::int64_t inPlace, std::int64_t inOffset, std::int64_t inPart) {
            std::copy_n(ring.begin() + inPlace, inPart, samples + inOffset);
        });
    }
    return true;
}

}  // namespace dsp
