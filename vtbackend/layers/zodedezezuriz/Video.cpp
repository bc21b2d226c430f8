/*
 * Computes picture sizes for the two uncompressed formats and converts between ticks, frames and
 * fractions of a second. Time arithmetic is done in 128 bits and clamped to 64 only at the end, so
 * large times saturate instead of wrapping. Inputs that have no answer, such as another pixel
 * format or a missing rate, mostly give 0.
 */
#include "vtbackend/layers/zodedezezuriz/Video.h"

#include <algorithm>

namespace zodedezezuriz {

namespace {

__extension__ using Wide = __int128;  // ticks times a numerator do not fit 64 bits after some minutes

std::int64_t Clamp(Wide inValue) {
    return static_cast<std::int64_t>(
        std::clamp<Wide>(inValue, std::numeric_limits<std::int64_t>::min(), std::numeric_limits<std::int64_t>::max()));
}

/// inDivisor is above 0.
Wide DivideDown(Wide inValue, Wide inDivisor) {
    const Wide quotient = inValue / inDivisor;
    // Division in C++ cuts towards zero, so a negative remainder needs one less: -1 by 10 gives 0
    // with remainder -1, hence -1.
    return inValue % inDivisor < 0 ? quotient - 1 : quotient;
}

Wide DivideToNearest(Wide inValue, Wide inDivisor) {
    // Adds half a divisor before rounding down, doubled to stay in whole numbers. Halves go up: 5
    // by 10 gives 1, -5 by 10 gives 0.
    return DivideDown(2 * inValue + inDivisor, 2 * inDivisor);
}

bool HasRate(const FrameRate& inRate) {
    // Also guards the divisions below against zero and negative frame lengths.
    return inRate != kFrameRate_Zero && inRate.GetTicksPerFrame() > 0;
}

}  // namespace

bool IsUncompressedPixelFormat(const PixelFormat& inFormat) {
    return inFormat == kPixelFormat_XRGB_4444_8u || inFormat == kPixelFormat_UYVY_422_8u;
}

std::uint32_t GetPixelFormatProperties(const PixelFormat& inFormat) {
    constexpr std::uint32_t kUncompressed = 1, kSharedColors = 2;
    if (!IsUncompressedPixelFormat(inFormat)) return 0;
    return inFormat == kPixelFormat_UYVY_422_8u ? kUncompressed | kSharedColors : kUncompressed;
}

std::int32_t UncompressedPixelFormatRowBytes(const PixelFormat& inFormat, std::int32_t inWidth) {
    if (inWidth <= 0 || !IsUncompressedPixelFormat(inFormat)) return 0;
    const std::int64_t width = inWidth;
    // Two bytes per pixel, rounded up to whole groups of four bytes: a width of 3 needs 6 and gets
    // 8. In 64 bits the product can't overflow.
    const std::int64_t bytes = inFormat == kPixelFormat_UYVY_422_8u ? (width * 2 + 3) / 4 * 4 : width * 4;
    return bytes <= std::numeric_limits<std::int32_t>::max() ? static_cast<std::int32_t>(bytes) : 0;
}

std::uint64_t PixelFormatSize(const PixelFormat& inFormat, std::int32_t inWidth, std::int32_t inHeight) {
    const auto rowBytes = static_cast<std::uint64_t>(UncompressedPixelFormatRowBytes(inFormat, inWidth));
    return inHeight <= 0 ? 0 : rowBytes * static_cast<std::uint64_t>(inHeight);
}

void PixelAspectRatio::SetValue(std::uint32_t inNumerator, std::uint32_t inDenominator) {
    mNumerator = inNumerator;
    mDenominator = inDenominator;
}

boost::rational<std::int64_t> FrameRateToRatio(const FrameRate& inRate) {
    if (!HasRate(inRate)) return 0;
    // The fraction is reduced by boost: 8475667200 ticks per frame become 30000/1001.
    return {kTicksPerSecond, inRate.GetTicksPerFrame()};
}

std::int64_t TickTime::ToFrame64(const FrameRate& inRate) const {
    return HasRate(inRate) ? Clamp(DivideDown(mTicks, inRate.GetTicksPerFrame())) : 0;
}

std::int32_t TickTime::ToFrame32(const FrameRate& inRate) const {
    return static_cast<std::int32_t>(std::clamp<std::int64_t>(
        ToFrame64(inRate), std::numeric_limits<std::int32_t>::min(), std::numeric_limits<std::int32_t>::max()));
}

TickTime TickTime::AlignToNearestFrame(const FrameRate& inRate) const {
    // Without a rate there are no frames to align to, so the time stays as it is.
    if (!HasRate(inRate)) return *this;
    const Wide ticksPerFrame = inRate.GetTicksPerFrame();
    return TickTime(Clamp(DivideToNearest(mTicks, ticksPerFrame) * ticksPerFrame));
}

boost::rational<std::int64_t> TimeToRatioTime(const TickTime& inTime) {
    return {inTime.GetTicks(), kTicksPerSecond};
}

TickTime RatioTimeToTime(const boost::rational<std::int64_t>& inTime) {
    // The denominator of a boost rational is kept above 0, as the division requires.
    return TickTime(Clamp(DivideToNearest(Wide(inTime.numerator()) * kTicksPerSecond, inTime.denominator())));
}

std::uint32_t GetDefaultColorSpace() {
    return 0;
}
void AddColorSpaceToCache(std::uint32_t inColorSpace) {}

}  // namespace zodedezezuriz
