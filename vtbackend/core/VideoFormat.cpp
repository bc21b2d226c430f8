/*
 * Brings descriptions of a video stream into forms that compare exactly and are fit for
 * calculation. Frame rates end up as normalised fractions in mFrameRate: fractions pass through
 * ToUsualTerms, which limits their terms, while plain numbers are looked up among the known rates
 * first and otherwise rounded to thousandths. Pixel aspect ratios given as plain numbers take the
 * same two steps. Scale and GetAspectCorrectedWidth work on the size stored at that moment, so
 * SetSize has to come before them.
 */
#include "vtbackend/core/VideoFormat.h"

#include "vtbackend/plugin/ferro.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>
#include <optional>
#include <utility>

namespace vtb {

using namespace zodedezezuriz;

namespace {

std::optional<VideoFormat::Rate> FindKnownFrameRate(double inFramesPerSecond) {
    if (inFramesPerSecond == 0.0) return FrameRateToRatio(kFrameRate_Zero);
    // Equality is exact, so only a double with the very same quotient matches: 29.97 written out
    // is not the NTSC rate and finds nothing here, nor does NaN.
    for (const FrameRate& rate :
         {kFrameRate_Video10, kFrameRate_Video12, kFrameRate_Video12_5, kFrameRate_Video15, kFrameRate_23976,
          kFrameRate_Film24, kFrameRate_VideoPAL, kFrameRate_VideoNTSC, kFrameRate_Video30, kFrameRate_VideoPAL_HD,
          kFrameRate_VideoNTSC_HD, kFrameRate_Video60, kFrameRate_Video100, kFrameRate_Video1000})
        if (double(kTicksPerSecond) / double(rate.GetTicksPerFrame()) == inFramesPerSecond)
            return FrameRateToRatio(rate);
    return {};
}

std::optional<PixelAspectRatio> FindKnownPixelAspectRatio(double inRatio) {
    for (const PixelAspectRatio& ratio :
         {kPixelAspectRatio_Square, kPixelAspectRatio_DVNTSC, kPixelAspectRatio_DVNTSCWide, kPixelAspectRatio_DVPAL,
          kPixelAspectRatio_DVPALWide, kPixelAspectRatio_DVNTSC_Incorrect, kPixelAspectRatio_DVNTSCWide_Incorrect,
          kPixelAspectRatio_DVPAL_Incorrect, kPixelAspectRatio_DVPAL_TooPrecise, kPixelAspectRatio_DVPALWide_Incorrect,
          kPixelAspectRatio_Anamorphic, kPixelAspectRatio_HDAnamorphic1080, kPixelAspectRatio_DVCProHD})
        if (ratio.ToDouble() == inRatio) return ratio;
    return {};
}

/// The number in thousandths, rounded; nothing when it is NaN or T cannot hold it.
template <class T>
std::optional<T> ToThousandths(double inValue) {
    const double thousandths = 1000 * inValue + 0.5;
    // A power of two is exact as a double, whereas the largest 64-bit integer would round up to
    // 2^63 and let that value through to the cast.
    const double limit = std::ldexp(1.0, std::numeric_limits<T>::digits);
    const double lowest = std::is_signed_v<T> ? -limit : 0;
    // Written so that NaN fails too; casting a value that T cannot hold would be undefined.
    if (!(thousandths >= lowest && thousandths < limit)) return std::nullopt;
    return static_cast<T>(thousandths);
}

/// The nearest rate that can be multiplied by positions and counts of days. Files give the exact average of all their
/// pictures; after a million of them the nearest one is still less than a picture off.
VideoFormat::Rate ToUsualTerms(const VideoFormat::Rate& inRate) {
    constexpr std::int64_t kMost = 1'000'000;
    std::int64_t numerator = inRate.numerator(), denominator = inRate.denominator();
    if (numerator <= kMost && denominator <= kMost) return inRate;
    // Stays 0 when the whole part alone exceeds a million.
    VideoFormat::Rate nearest(0);
    // Each whole part of the continued fraction leads to a nearer one, with larger terms.
    for (std::int64_t terms[] = {1, 0, 0, 1}; denominator != 0;) {
        const std::int64_t whole = numerator / denominator;
        // Checked before multiplying: with both factors at most a million, the products stay far
        // within 64 bits.
        if (whole > kMost) break;
        // For 1000001/2 the first round gives 500000/1; the second would give 2 * 500000 + 1 =
        // 1000001 above, which is too much, so 500000 remains.
        const std::int64_t above = whole * terms[0] + terms[2], below = whole * terms[1] + terms[3];
        if (above > kMost || below > kMost) break;
        terms[2] = std::exchange(terms[0], above);
        terms[3] = std::exchange(terms[1], below);
        nearest.assign(above, below);
        numerator = std::exchange(denominator, numerator % denominator);
    }
    return nearest;
}

}  // namespace

bool VideoFormat::operator==(const VideoFormat& inOther) const {
    return mPixelFormat == inOther.mPixelFormat && mWidth == inOther.mWidth && mHeight == inOther.mHeight &&
           mPixelAspectRatio == inOther.mPixelAspectRatio && mFrameRate == inOther.mFrameRate;
}

bool VideoFormat::HasVideo() const {
    return *this != VideoFormat();
}

std::int32_t VideoFormat::GetAspectCorrectedWidth() const {
    constexpr double kSmallestRatio = 0.1;  // below it stands an unknown one
    const double ratio = mPixelAspectRatio.ToDouble();
    // NaN fails this comparison too and leaves the width as it is, like a ratio of exactly 0.1.
    if (!(ratio > kSmallestRatio)) return mWidth;
    constexpr double kLowest = std::numeric_limits<std::int32_t>::min(),
                     kHighest = std::numeric_limits<std::int32_t>::max();
    // Clamped before the cast, which is undefined for a double out of range; 5/4 of 720 gives
    // 900.5, cut to 900.
    return static_cast<std::int32_t>(std::clamp(ratio * mWidth + 0.5, kLowest, kHighest));
}

ferro::VideoPixelType VideoFormat::GetFerroPixelType() const {
    if (mPixelFormat == kPixelFormat_XRGB_4444_8u) return ferro::kVideoPixelType_XRGB_4444_8u;
    if (mPixelFormat == kPixelFormat_UYVY_422_8u) return ferro::kVideoPixelType_UYVY_422_8u;
    return ferro::kVideoPixelType_Unknown;
}

void VideoFormat::SetSize(std::int32_t inWidth, std::int32_t inHeight) {
    mWidth = inWidth;
    mHeight = inHeight;
}

void VideoFormat::Scale(double inFactor) {
    if (inFactor == 1.0) return;
    for (std::int32_t* const side : {&mWidth, &mHeight}) {
        // Clearing the lowest bit rounds down to even: 720 * 0.26 + 0.5 is 187.7, so 187 and then
        // 186. A side of 0 comes out as 8.
        constexpr std::int32_t kShortest = 8;
        *side = std::max(static_cast<std::int32_t>(*side * inFactor + 0.5) & ~1, kShortest);
    }
}

void VideoFormat::SetPixelType(ferro::VideoPixelType inType) {
    if (inType == ferro::kVideoPixelType_XRGB_4444_8u) mPixelFormat = kPixelFormat_XRGB_4444_8u;
    if (inType == ferro::kVideoPixelType_UYVY_422_8u) mPixelFormat = kPixelFormat_UYVY_422_8u;
}

void VideoFormat::SetFrameRate(const Rate& inRate) {
    mFrameRate = ToUsualTerms(inRate);
}

void VideoFormat::SetFrameRate(const FrameRate& inRate) {
    mFrameRate = FrameRateToRatio(inRate);
}

void VideoFormat::SetFrameRate(std::int64_t inNumerator, std::int64_t inDenominator) {
    // The smallest integer has no positive counterpart, which normalising may need.
    constexpr std::int64_t kUnusable = std::numeric_limits<std::int64_t>::min();
    // boost::rational throws on a denominator of 0, so such input must not reach it.
    const bool isRate = inDenominator != 0 && inNumerator != kUnusable && inDenominator != kUnusable;
    SetFrameRate(isRate ? Rate(inNumerator, inDenominator) : Rate(0));
}

void VideoFormat::SetFrameRateLegacy(double inFramesPerSecond) {
    // 29.97 gives 29970, and Rate reduces 29970/1000 to 2997/100; NaN, infinity and what does not
    // fit give 0.
    const auto thousandths = ToThousandths<std::int64_t>(inFramesPerSecond).value_or(0);
    mFrameRate = FindKnownFrameRate(inFramesPerSecond).value_or(Rate(thousandths, 1000));
}

void VideoFormat::SetPixelAspectRatioLegacy(double inRatio) {
    const auto known = FindKnownPixelAspectRatio(inRatio);
    const std::uint32_t thousandths = ToThousandths<std::uint32_t>(inRatio).value_or(0);
    if (known) {
        mPixelAspectRatio = *known;
    } else if (thousandths == 0) {
        // Reached by NaN, negative numbers, those whose thousandths exceed 32 bits and those below
        // half a thousandth.
        mPixelAspectRatio = kPixelAspectRatio_Unknown;
    } else {
        // Never 0, as 1000 isn't. 1.25 gives 1250, a divisor of 250 and thus 5/4.
        const std::uint32_t divisor = std::gcd(thousandths, 1000u);
        mPixelAspectRatio.SetValue(thousandths / divisor, 1000 / divisor);
    }
}

}  // namespace vtb
