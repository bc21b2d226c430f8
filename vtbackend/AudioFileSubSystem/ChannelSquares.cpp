#include "vtbackend/AudioFileSubSystem/ChannelSquares.h"

// Vectors whose size nobody knows when this is compiled make no squares. Their processors all have others too.
#define HWY_DISABLED_TARGETS (HWY_SVE | HWY_SVE2 | HWY_SVE_256 | HWY_SVE2_128 | HWY_RVV)
#include <hwy/cache_control.h>

#include <algorithm>

// What stands before HWY_ONCE is compiled for every kind of processor; the best is chosen when the program runs.
#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "vtbackend/AudioFileSubSystem/ChannelSquares.cpp"
#include <hwy/foreach_target.h>
#include <hwy/highway.h>

HWY_BEFORE_NAMESPACE();
namespace vtb::afs::HWY_NAMESPACE {

#if HWY_TARGET == HWY_SCALAR

template <class Sample>
void Split(const Sample* inFile, std::size_t inStride, std::size_t inFrames, Sample* const* outChannels,
           std::size_t inCount) {
    for (std::size_t i = 0; i < inCount; ++i)
        for (std::size_t frame = 0; frame < inFrames; ++frame) outChannels[i][frame] = inFile[frame * inStride + i];
}

template <class Sample>
void Join(const Sample* const* inChannels, std::size_t inCount, std::size_t inFrames, Sample* outFile,
          std::size_t inStride) {
    for (std::size_t i = 0; i < inCount; ++i)
        for (std::size_t frame = 0; frame < inFrames; ++frame) outFile[frame * inStride + i] = inChannels[i][frame];
}

#else

namespace hn = hwy::HWY_NAMESPACE;

/// Every 16 bytes of a vector hold a square of their own; the squares of a vector follow each other in time.
template <class Tag>
using Squares = hn::Vec<Tag>[kSquare<hn::TFromD<Tag> >];

/// One row of each square.
template <class Tag, class Sample>
HWY_INLINE hn::Vec<Tag> LoadRows(Tag inTag, const Sample* inFile, std::size_t inStride) {
    if constexpr (hn::MaxLanes(Tag()) == kSquare<Sample>) {
        return hn::LoadU(inTag, inFile);
    } else {
        const hn::Half<Tag> half;
        const std::size_t upper = hn::MaxLanes(half) * inStride;
        return hn::Combine(inTag, LoadRows(half, inFile + upper, inStride), LoadRows(half, inFile, inStride));
    }
}

template <class Tag, class Sample>
HWY_INLINE void StoreRows(Tag inTag, hn::Vec<Tag> inRows, Sample* outFile, std::size_t inStride) {
    if constexpr (hn::MaxLanes(Tag()) == kSquare<Sample>) {
        hn::StoreU(inRows, inTag, outFile);
    } else {
        const hn::Half<Tag> half;
        StoreRows(half, hn::LowerHalf(half, inRows), outFile, inStride);
        StoreRows(half, hn::UpperHalf(half, inRows), outFile + hn::MaxLanes(half) * inStride, inStride);
    }
}

/// Rows become columns: each round interleaves the first half of the rows with the second.
template <class Tag, std::size_t Round = 1>
HWY_INLINE void Transpose(Squares<Tag>& ioRows) {
    constexpr std::size_t kRows = kSquare<hn::TFromD<Tag> >, kHalf = kRows / 2;
    if constexpr (Round < kRows) {
        Squares<Tag> rows;
        for (std::size_t i = 0; i < kHalf; ++i) {
            rows[2 * i] = hn::InterleaveLower(Tag(), ioRows[i], ioRows[i + kHalf]);
            rows[2 * i + 1] = hn::InterleaveUpper(Tag(), ioRows[i], ioRows[i + kHalf]);
        }
        Transpose<Tag, Round * 2>(rows);
        for (std::size_t i = 0; i < kRows; ++i) ioRows[i] = rows[i];
    }
}

template <class Sample>
void SplitPairs(const Sample* inFile, std::size_t inFrames, Sample* outLeft, Sample* outRight) {
    using Tag = hn::ScalableTag<Sample>;
    for (std::size_t frame = 0; frame < inFrames; frame += hn::MaxLanes(Tag())) {
        hn::Vec<Tag> left, right;
        hn::LoadInterleaved2(Tag(), inFile + 2 * frame, left, right);
        hn::StoreU(left, Tag(), outLeft + frame);
        hn::StoreU(right, Tag(), outRight + frame);
    }
}

template <class Sample>
void JoinPairs(const Sample* inLeft, const Sample* inRight, std::size_t inFrames, Sample* outFile) {
    using Tag = hn::ScalableTag<Sample>;
    for (std::size_t frame = 0; frame < inFrames; frame += hn::MaxLanes(Tag()))
        hn::StoreInterleaved2(hn::LoadU(Tag(), inLeft + frame), hn::LoadU(Tag(), inRight + frame), Tag(),
                              outFile + 2 * frame);
}

// With many channels the processor cannot foresee which memory comes next, so it is asked for ahead: that of the same
// channels in the next run of frames.

template <class Sample>
void Split(const Sample* inFile, std::size_t inStride, std::size_t inFrames, Sample* const* outChannels,
           std::size_t inCount) {
    if (inStride == 2) return SplitPairs(inFile, inFrames, outChannels[0], outChannels[1]);
    using Tag = hn::ScalableTag<Sample>;
    for (std::size_t frame = 0; frame < inFrames; frame += hn::MaxLanes(Tag())) {
        Squares<Tag> rows;
        for (std::size_t i = 0; i < kSquare<Sample>; ++i)
            rows[i] = LoadRows(Tag(), inFile + (frame + i) * inStride, inStride);
        Transpose<Tag>(rows);
        for (std::size_t i = 0; i < inCount; ++i) {
            hn::StoreU(rows[i], Tag(), outChannels[i] + frame);
            hwy::Prefetch(outChannels[i] + frame + inFrames);
        }
    }
}

template <class Tag, class Sample>
HWY_INLINE void JoinVectors(Tag, const Sample* const* inChannels, std::size_t inCount, std::size_t inFrames,
                            Sample* outFile, std::size_t inStride) {
    for (std::size_t frame = 0; frame < inFrames; frame += hn::MaxLanes(Tag())) {
        Squares<Tag> rows;
        for (std::size_t i = 0; i < kSquare<Sample>; ++i)
            rows[i] = hn::LoadU(Tag(), inChannels[std::min(i, inCount - 1)] + frame);
        for (std::size_t i = 0; i < inCount; ++i) hwy::Prefetch(inChannels[i] + frame + inFrames);
        Transpose<Tag>(rows);
        for (std::size_t i = 0; i < kSquare<Sample>; ++i)
            StoreRows(Tag(), rows[i], outFile + (frame + i) * inStride, inStride);
    }
}

template <class Sample>
void Join(const Sample* const* inChannels, std::size_t inCount, std::size_t inFrames, Sample* outFile,
          std::size_t inStride) {
    if (inStride == 2) return JoinPairs(inChannels[0], inChannels[1], inFrames, outFile);
    if (inStride < kSquare<Sample>) {
        // A row reaches into the next frames, which must therefore be written after it: one square at a time.
        JoinVectors(hn::FixedTag<Sample, kSquare<Sample> >(), inChannels, inCount, inFrames, outFile, inStride);
    } else {
        JoinVectors(hn::ScalableTag<Sample>(), inChannels, inCount, inFrames, outFile, inStride);
    }
}

#endif

/// The channels' samples go to their places in 16 bytes of frames at a time, of which the next ones cover what is no
/// whole frame. Stops before anything beyond the last frame would be touched.
std::size_t JoinInt24(const std::uint8_t* const* inChannels, std::size_t inCount, std::size_t inFrames,
                      std::uint8_t* outFile) {
#if HWY_TARGET == HWY_SCALAR
    return 0;
#else
    constexpr std::size_t kVector = 16, kSample = 3;
    const hn::FixedTag<std::uint8_t, kVector> bytes;
    const std::size_t frameSize = kSample * inCount, frames = kVector / frameSize;
    alignas(kVector) std::uint8_t places[kMostChannelsOfInt24][kVector];
    for (std::size_t i = 0; i < inCount * kVector; ++i) {
        const std::size_t channel = i / kVector, place = i % kVector;
        const bool isOfChannel = place < frames * frameSize && place % frameSize / kSample == channel;
        constexpr std::uint8_t kZero = 0x80;
        places[channel][place] =
            isOfChannel ? static_cast<std::uint8_t>(place / frameSize * kSample + place % kSample) : kZero;
    }
    std::size_t done = 0;
    for (; done + kVector / kSample < inFrames; done += frames) {
        auto joined = hn::Zero(bytes);
        for (std::size_t i = 0; i < inCount; ++i)
            joined = hn::Or(joined, hn::TableLookupBytesOr0(hn::LoadU(bytes, inChannels[i] + done * kSample),
                                                            hn::Load(bytes, places[i])));
        hn::StoreU(joined, bytes, outFile + done * frameSize);
    }
    return done;
#endif
}

void SplitUInt8(const std::uint8_t* f, std::size_t s, std::size_t n, std::uint8_t* const* c, std::size_t k) {
    Split(f, s, n, c, k);
}
void SplitInt16(const std::int16_t* f, std::size_t s, std::size_t n, std::int16_t* const* c, std::size_t k) {
    Split(f, s, n, c, k);
}
void SplitFloat(const float* f, std::size_t s, std::size_t n, float* const* c, std::size_t k) {
    Split(f, s, n, c, k);
}
void JoinUInt8(const std::uint8_t* const* c, std::size_t k, std::size_t n, std::uint8_t* f, std::size_t s) {
    Join(c, k, n, f, s);
}
void JoinInt16(const std::int16_t* const* c, std::size_t k, std::size_t n, std::int16_t* f, std::size_t s) {
    Join(c, k, n, f, s);
}
void JoinFloat(const float* const* c, std::size_t k, std::size_t n, float* f, std::size_t s) {
    Join(c, k, n, f, s);
}

}  // namespace vtb::afs::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace vtb::afs {

HWY_EXPORT(SplitUInt8);
HWY_EXPORT(SplitInt16);
HWY_EXPORT(SplitFloat);
HWY_EXPORT(JoinUInt8);
HWY_EXPORT(JoinInt16);
HWY_EXPORT(JoinFloat);
HWY_EXPORT(JoinInt24);

void SplitSquares(const std::uint8_t* inFile, std::size_t inStride, std::size_t inFrames,
                  std::uint8_t* const* outChannels, std::size_t inCount) {
    HWY_DYNAMIC_DISPATCH(SplitUInt8)(inFile, inStride, inFrames, outChannels, inCount);
}
void SplitSquares(const std::int16_t* inFile, std::size_t inStride, std::size_t inFrames,
                  std::int16_t* const* outChannels, std::size_t inCount) {
    HWY_DYNAMIC_DISPATCH(SplitInt16)(inFile, inStride, inFrames, outChannels, inCount);
}
void SplitSquares(const float* inFile, std::size_t inStride, std::size_t inFrames, float* const* outChannels,
                  std::size_t inCount) {
    HWY_DYNAMIC_DISPATCH(SplitFloat)(inFile, inStride, inFrames, outChannels, inCount);
}
void JoinSquares(const std::uint8_t* const* inChannels, std::size_t inCount, std::size_t inFrames,
                 std::uint8_t* outFile, std::size_t inStride) {
    HWY_DYNAMIC_DISPATCH(JoinUInt8)(inChannels, inCount, inFrames, outFile, inStride);
}
void JoinSquares(const std::int16_t* const* inChannels, std::size_t inCount, std::size_t inFrames,
                 std::int16_t* outFile, std::size_t inStride) {
    HWY_DYNAMIC_DISPATCH(JoinInt16)(inChannels, inCount, inFrames, outFile, inStride);
}
void JoinSquares(const float* const* inChannels, std::size_t inCount, std::size_t inFrames, float* outFile,
                 std::size_t inStride) {
    HWY_DYNAMIC_DISPATCH(JoinFloat)(inChannels, inCount, inFrames, outFile, inStride);
}

std::size_t JoinInt24(const std::uint8_t* const* inChannels, std::size_t inCount, std::size_t inFrames,
                      std::uint8_t* outFile) {
    return HWY_DYNAMIC_DISPATCH(JoinInt24)(inChannels, inCount, inFrames, outFile);
}

}  // namespace vtb::afs
#endif  // HWY_ONCE
