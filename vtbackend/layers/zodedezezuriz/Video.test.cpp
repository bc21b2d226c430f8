/*
 * Checks that frame rates, tick times and picture sizes come out exactly. Rates and times are
 * compared as 64-bit rationals, so that a rounding error shows as an inequality. Other cases probe
 * the limits: zero rates, negative times, the largest integers and impossible rows.
 */
#include "vtbackend/layers/zodedezezuriz/Video.h"

#include <gtest/gtest.h>

using namespace zodedezezuriz;
using Ratio = boost::rational<std::int64_t>;

TEST(FrameRate, NamedRatesAreExact) {
    EXPECT_EQ(FrameRateToRatio(kFrameRate_VideoNTSC), Ratio(30000, 1001));
    EXPECT_EQ(FrameRateToRatio(kFrameRate_23976), Ratio(24000, 1001));
    EXPECT_EQ(FrameRateToRatio(kFrameRate_VideoPAL), Ratio(25));
    EXPECT_EQ(FrameRateToRatio(kFrameRate_Zero), Ratio(0));
    EXPECT_EQ(FrameRateToRatio(FrameRate(0)), Ratio(0));
}

TEST(TickTime, LongTimesKeepTheirTicks) {
    // A day and one sample at 48 kHz.
    const Ratio seconds(std::int64_t(86400) * 48000 + 1, 48000);
    const TickTime time = RatioTimeToTime(seconds);
    // The round trip below holds only because a second's ticks divide evenly by 48000.
    EXPECT_EQ(time.GetTicks(), 86400 * kTicksPerSecond + kTicksPerSecond / 48000);
    EXPECT_EQ(TimeToRatioTime(time), seconds);
    // So many seconds don't fit into ticks, and the result stops at the largest value instead of
    // wrapping.
    EXPECT_EQ(RatioTimeToTime(Ratio(std::numeric_limits<std::int64_t>::max())).GetTicks(),
              std::numeric_limits<std::int64_t>::max());
}

TEST(TickTime, FramesAreCutDownAndAlignedToTheNearest) {
    const std::int64_t frame = kFrameRate_VideoPAL.GetTicksPerFrame();
    EXPECT_EQ(TickTime(frame * 3 - 1).ToFrame64(kFrameRate_VideoPAL), 2);
    // Cutting goes downwards, not towards zero: the tick before 0 belongs to frame -1.
    EXPECT_EQ(TickTime(-1).ToFrame64(kFrameRate_VideoPAL), -1);
    EXPECT_EQ(TickTime(frame * 3 - 1).ToFrame64(kFrameRate_Zero), 0);
    EXPECT_EQ(TickTime(std::numeric_limits<std::int64_t>::max()).ToFrame32(FrameRate(1)),
              std::numeric_limits<std::int32_t>::max());
    EXPECT_EQ(TickTime(frame * 3 - 1).AlignToNearestFrame(kFrameRate_VideoPAL).GetTicks(), frame * 3);
    EXPECT_EQ(TickTime(frame * 3 + 1).AlignToNearestFrame(kFrameRate_VideoPAL).GetTicks(), frame * 3);
}

TEST(PixelFormat, SizesOfPictures) {
    // Two pixels share four bytes, so 721 pixels take the space of 722: 722 * 2 = 1444.
    EXPECT_EQ(UncompressedPixelFormatRowBytes(kPixelFormat_UYVY_422_8u, 721), 1444);
    EXPECT_EQ(PixelFormatSize(kPixelFormat_XRGB_4444_8u, 720, 576), 720u * 576 * 4);
    EXPECT_EQ(PixelFormatSize(kPixelFormat_XRGB_4444_8u, 1 << 30, 2), 0u);  // a row that no picture has
    EXPECT_EQ(PixelFormatSize(kPixelFormat_Invalid, 720, 576), 0u);
}
