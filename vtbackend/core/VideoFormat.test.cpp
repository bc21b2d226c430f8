/*
 * Checks what the setters of VideoFormat make of plain numbers, fractions and unknown values, as
 * the getters then show it. Two tests run through tables, with a fresh format for each row so that
 * no case affects the next; the others change one format step by step.
 */
#include "vtbackend/core/VideoFormat.h"

#include "vtbackend/plugin/ferro.h"

#include <gtest/gtest.h>

#include <cmath>

using namespace zodedezezuriz;
using vtb::VideoFormat;

TEST(VideoFormat, TheFieldTypeAloneIsNoVideo) {
    VideoFormat format;
    format.SetFieldType(FieldType::kUpperFirst);
    EXPECT_FALSE(format.HasVideo());
    EXPECT_TRUE(format == VideoFormat());
    format.SetSize(720, 576);
    EXPECT_TRUE(format.HasVideo());
}

TEST(VideoFormat, RatesFromPlugInsAreKnownOnesOrThousandths) {
    // 14.985 becomes 14985/1000, reduced to 2997/200, and 23.9764 rounds to 23976/1000, or
    // 2997/125. Infinities, NaN and 1e300 have no thousandths and end as 0/1, the normalised zero.
    struct {
        double value;
        std::int64_t numerator, denominator;
    } const cases[] = {{254016000000.0 / 8475667200.0, 30000, 1001},  // the double that NTSC has
                       {29.97, 2997, 100},
                       {25, 25, 1},
                       {14.985, 2997, 200},
                       {23.9764, 2997, 125},
                       {0, 0, 1},
                       {INFINITY, 0, 1},
                       {-INFINITY, 0, 1},
                       {NAN, 0, 1},
                       {1e300, 0, 1}};
    for (const auto& c : cases) {
        VideoFormat format;
        format.SetFrameRateLegacy(c.value);
        EXPECT_EQ(format.GetFrameRateNumerator(), c.numerator) << c.value;
        EXPECT_EQ(format.GetFrameRateDenominator(), c.denominator) << c.value;
    }
}

TEST(VideoFormat, RatesFromFractionsAreNormalised) {
    VideoFormat format;
    format.SetFrameRate(50, 2);
    EXPECT_EQ(format.GetFrameRate(), VideoFormat::Rate(25));
    format.SetFrameRate(50, 0);
    EXPECT_EQ(format.GetFrameRate(), VideoFormat::Rate(0));
    // The exact average of a telephone's film, of nearly three hours.
    constexpr std::int64_t kPictures = 300'007, kDuration = 900'921'931;
    // The numerator is about 27 thousand million, far above the limit, so this goes through the
    // continued fraction.
    format.SetFrameRate(kPictures * 90'000, kDuration);
    EXPECT_LT(format.GetFrameRateNumerator(), 1'000'001);
    EXPECT_LT(format.GetFrameRateDenominator(), 1'000'001);
    // Rate times seconds, at 90,000 units a second, must give back the number of pictures.
    EXPECT_NEAR(boost::rational_cast<double>(format.GetFrameRate()) * kDuration / 90'000, kPictures, 0.1);
    // Making this denominator positive would overflow, so it has to be turned away before a Rate
    // is made.
    format.SetFrameRate(1, std::numeric_limits<std::int64_t>::min());
    EXPECT_EQ(format.GetFrameRate(), VideoFormat::Rate(0));
}

TEST(VideoFormat, PixelAspectsFromPlugInsWidenThePicture) {
    // 0.1 is kept as 1/10 but is too small to correct the width. 4e6 makes 4,000,000,000
    // thousandths, which still fit 32 unsigned bits, while the width of 720 times that ratio
    // doesn't fit and is clamped.
    struct {
        double value;
        PixelAspectRatio ratio;
        std::int32_t width;
    } const cases[] = {{kPixelAspectRatio_DVPALWide.ToDouble(), kPixelAspectRatio_DVPALWide, 1050},
                       {1.25, {5, 4}, 900},
                       {0, kPixelAspectRatio_Unknown, 720},
                       {NAN, kPixelAspectRatio_Unknown, 720},
                       {-1, kPixelAspectRatio_Unknown, 720},
                       {1e300, kPixelAspectRatio_Unknown, 720},
                       {0.1, {1, 10}, 720},
                       {4e6, {4000000, 1}, std::numeric_limits<std::int32_t>::max()}};
    for (const auto& c : cases) {
        VideoFormat format;
        format.SetSize(720, 576);
        format.SetPixelAspectRatioLegacy(c.value);
        EXPECT_TRUE(format.GetPixelAspectRatio() == c.ratio) << c.value;
        EXPECT_EQ(format.GetAspectCorrectedWidth(), c.width) << c.value;
    }
}

TEST(VideoFormat, UnknownPixelTypesChangeNothing) {
    VideoFormat format;
    // Set beforehand, so that a change by an unknown number would show.
    format.SetPixelType(ferro::kVideoPixelType_UYVY_422_8u);
    for (const int unknown : {0, 3}) format.SetPixelType(static_cast<ferro::VideoPixelType>(unknown));
    EXPECT_TRUE(format.GetPixelType() == kPixelFormat_UYVY_422_8u);
    EXPECT_EQ(format.GetFerroPixelType(), ferro::kVideoPixelType_UYVY_422_8u);
}
