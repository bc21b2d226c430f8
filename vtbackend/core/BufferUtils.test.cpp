/*
 * Tests small helpers: shared buffers and their pointers, the check for finite samples, the
 * conversion of positions between sample rates, FFT sizes, and recycled memory blocks. Most cases
 * sit at an edge, such as a value that overflows or a rate of zero. The recycler test replaces an
 * allocator that is shared by the whole process and has to put it back before it ends.
 */
#include "vtbackend/core/BufferUtils.h"

#include "vtbackend/core/FFTSize.h"
#include "vtbackend/core/MemoryRecycler.h"
#include "vtbackend/core/Rescaling.h"
#include "vtbackend/layers/vidavad/System.h"

#include <gtest/gtest.h>
#include <cstdlib>
#include <limits>

using namespace vtb;

TEST(BufferUtils, PointersFollowTheSharedBuffers) {
    BufferUtils::FloatBuffers floats;
    BufferUtils::ByteBuffers bytes;
    BufferUtils::CreateFloatBuffers(8, 3, floats);
    // Creating again replaces the three channels instead of adding to them, so two pointers are
    // expected below.
    BufferUtils::CreateFloatBuffers(4, 2, floats);
    BufferUtils::CreateByteBuffers(4, 2, bytes);
    std::vector<float*> samples;
    std::vector<void*> blocks;
    BufferUtils::GetRawFloatBuffers(floats, samples);
    EXPECT_EQ(samples, (std::vector<float*>{floats[0].get(), floats[1].get()}));
    // The same pointer list is filled again, which also shows that old entries are dropped.
    BufferUtils::GetRawFloatBuffers(floats, samples, 3);
    EXPECT_EQ(samples, (std::vector<float*>{floats[0].get() + 3, floats[1].get() + 3}));
    BufferUtils::GetRawVoidBuffers(floats, blocks);
    EXPECT_EQ(blocks, (std::vector<void*>{floats[0].get(), floats[1].get()}));
    BufferUtils::GetRawVoidBuffers(bytes, blocks);
    EXPECT_EQ(blocks, (std::vector<void*>{bytes[0].get(), bytes[1].get()}));
}

TEST(BufferUtils, OneBadSampleMakesAllChannelsInvalid) {
    using Limits = std::numeric_limits<float>;
    // The smallest denormal and the largest finite value count as valid. The array named bad holds
    // only zeros until the loop spoils its last sample.
    float good[3] = {0, Limits::denorm_min(), -Limits::max()}, bad[3] = {0, 0, 0};
    const float* const channels[] = {good, bad};
    EXPECT_TRUE(BufferUtils::IsDataValid(channels, 2, 3) && BufferUtils::IsDataValid(good, 0));
    for (const float value : {Limits::quiet_NaN(), -Limits::infinity()}) {
        bad[2] = value;
        EXPECT_FALSE(BufferUtils::IsDataValid(channels, 2, 3) || BufferUtils::IsDataValid(bad, 3));
        // A count of 2 leaves out the bad sample at index 2.
        EXPECT_TRUE(BufferUtils::IsDataValid(channels, 2, 2));
    }
}

TEST(Rescaling, PositionsAreCutTowardZeroAfterAddingAHalf) {
    constexpr auto kMost = std::numeric_limits<std::int64_t>::max();
    struct Case {
        std::int64_t value, oldRate, newRate, rescaled;
    };
    // 1000 * 48000 / 44100 is 1088.4; with the half it is 1088.9 and is cut to 1088. For -1000 the
    // half gives -1087.9, which is cut to -1087. At equal rates -5 becomes -4.5 and then -4. A
    // rate of zero leaves the value alone, and results beyond 64 bits stop at the limits of the
    // type.
    for (const auto& [value, oldRate, newRate, rescaled] : std::vector<Case>{{1000, 44100, 48000, 1088},
                                                                             {441, 44100, 48000, 480},
                                                                             {-5, 48000, 48000, -4},
                                                                             {-1000, 44100, 48000, -1087},
                                                                             {7, 0, 48000, 7},
                                                                             {7, 48000, 0, 7},
                                                                             {kMost, 44100, 48000, kMost},
                                                                             {-kMost, 44100, 48000, -kMost - 1}}) {
        EXPECT_EQ(UpdateValueFromSampleRateChange(value, oldRate, newRate), rescaled);
        // This form returns the value untouched when the rates are equal, so -5 stays -5 where the
        // other gives -4.
        EXPECT_EQ(UpdateValueFromPossibleSampleRateChange(value, oldRate, newRate),
                  oldRate == newRate ? value : rescaled);
    }
    // The value is scaled by new over old ratio, 100 * 1.0 / 2.0; an old ratio of zero leaves it
    // as it is.
    EXPECT_EQ(UpdateValueFromStretchRatioChange(100, 2.0, 1.0), 50);
    EXPECT_EQ(UpdateValueFromStretchRatioChange(100, 0.0, 1.0), 100);
}

TEST(FFTSize, OnlyTheOfferedSizesHaveALength) {
    EXPECT_TRUE(GetFFTSizeFromEnum(kFFTSize_32) == 32 && GetFFTSizeFromEnum(kFFTSize_65536) == 65536);
    EXPECT_TRUE(GetDatatSetSizeFromFFTSize(kFFTSize_32) == 16 && GetDatatSetSizeFromFFTSize(kFFTSize_65536) == 32768);
    // 32 is a length on offer, but as an enum value it names no size.
    for (const int other : {-1, 12, 32}) EXPECT_EQ(GetFFTSizeFromEnum(static_cast<FFTSize>(other)), 0);
}

TEST(MemoryRecycler, SamplesStandBehindTheirPointersInOneBlock) {
    std::size_t bytes = 0;
    float** channels = MemoryRecycler::GetMultiChannelAudioBuffer(3, 5, bytes);
    // Three pointers and fifteen floats: at least 84 bytes where a pointer takes 8. The block may
    // be larger.
    EXPECT_GE(bytes, 3 * (5 * sizeof(float) + sizeof(float*)));
    EXPECT_EQ(static_cast<void*>(channels[0]), static_cast<void*>(channels + 3));
    // The channels follow each other without a gap, five floats apart.
    EXPECT_TRUE(channels[1] == channels[0] + 5 && channels[2] == channels[0] + 10);
    MemoryRecycler::RecycleMultiChannelAudioBuffer(channels, 3, bytes);
    // With pointers of 8 bytes, 2 * (count * 4 + 8) in 64 bits wraps to 8 for -1 and to 16 for
    // 2^62. Unchecked, such a request would succeed with a tiny block.
    for (const std::int64_t count : {std::int64_t{-1}, std::int64_t{1} << 62})  // their bytes wrap to a few
        EXPECT_THROW(MemoryRecycler::GetMultiChannelAudioBuffer(2, count, bytes), std::exception);

    using Recycler = vidavad::utility::MemoryRecycler;
    // This allocator gives half of what is asked for and says so. Both getters have to compare the
    // actual size with the one they need and throw.
    Recycler::SetAllocateForTest(
        [](std::size_t inSize, std::size_t& outActual) { return std::malloc(outActual = inSize / 2); });
    EXPECT_THROW(MemoryRecycler::GetVideoFrameBuffer(1000, bytes), std::exception);
    EXPECT_THROW(MemoryRecycler::GetMultiChannelAudioBuffer(2, 1000, bytes), std::exception);
    // The replacement is static state and would otherwise stay in force for later tests.
    Recycler::SetAllocateForTest(nullptr);
    MemoryRecycler::PurgeBytes(std::numeric_limits<std::size_t>::max());
}
