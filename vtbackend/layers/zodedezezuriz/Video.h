/// Pixel formats, frame rates, tick times and the video frame header.
#pragma once

#include <boost/rational.hpp>

#include <cstddef>
#include <cstdint>
#include <limits>

namespace zodedezezuriz {

struct PixelFormat {  // two words, compared word by word
    std::uint32_t code = 0, variant = 0;
    bool operator==(const PixelFormat&) const = default;
};
// Equal to a default PixelFormat, so one that was not set compares as invalid.
inline constexpr PixelFormat kPixelFormat_Invalid{};
inline constexpr PixelFormat kPixelFormat_XRGB_4444_8u{0x62677278, 0};
inline constexpr PixelFormat kPixelFormat_UYVY_422_8u{0x79767975, 0};

bool IsUncompressedPixelFormat(const PixelFormat&);
// Gives 1 for XRGB, 3 for UYVY and 0 for formats that are not uncompressed.
std::uint32_t GetPixelFormatProperties(const PixelFormat&);  // flags word of the frame header
// Gives 0 for a width of 0 or less, for other formats, and when the row would not fit 32 signed
// bits; PixelFormatSize is then 0 as well.
std::int32_t UncompressedPixelFormatRowBytes(const PixelFormat&, std::int32_t inWidth);
std::uint64_t PixelFormatSize(const PixelFormat&, std::int32_t inWidth, std::int32_t inHeight);  // row bytes x height

class PixelAspectRatio {
public:
    constexpr PixelAspectRatio() = default;  // 0/1, unknown
    constexpr PixelAspectRatio(std::uint32_t n, std::uint32_t d) : mNumerator(n), mDenominator(d) {}
    void SetValue(std::uint32_t inNumerator, std::uint32_t inDenominator);
    // A denominator of 0 gives 0.0, the same as the unknown ratio 0/1.
    constexpr double ToDouble() const { return mDenominator ? double(mNumerator) / mDenominator : 0.0; }
    constexpr std::uint32_t GetNumerator() const { return mNumerator; }
    constexpr std::uint32_t GetDenominator() const { return mDenominator; }
    // Compares the two numbers, not the ratio: 2/2 is not equal to 1/1.
    constexpr bool operator==(const PixelAspectRatio&) const = default;  // gives != too
private:
    std::uint32_t mNumerator = 0, mDenominator = 1;
};

inline constexpr PixelAspectRatio kPixelAspectRatio_Unknown{0, 1}, kPixelAspectRatio_Square{1, 1},
    kPixelAspectRatio_DVNTSC{10, 11}, kPixelAspectRatio_DVNTSCWide{40, 33}, kPixelAspectRatio_DVPAL{547, 500},
    kPixelAspectRatio_DVPALWide{729, 500}, kPixelAspectRatio_DVNTSC_Incorrect{9, 10},
    kPixelAspectRatio_DVNTSCWide_Incorrect{6, 5}, kPixelAspectRatio_DVPAL_Incorrect{16, 15},
    kPixelAspectRatio_DVPAL_TooPrecise{128, 117}, kPixelAspectRatio_DVPALWide_Incorrect{64, 45},
    kPixelAspectRatio_Anamorphic{2, 1}, kPixelAspectRatio_HDAnamorphic1080{4, 3}, kPixelAspectRatio_DVCProHD{3, 2};

// Divides evenly by common rates: 10584000000 ticks for a frame at 24 per second, 8475667200 at
// 30000/1001, and 5292000 for a sample at 48000 Hz. Frame lengths can therefore be whole numbers
// without drift.
inline constexpr std::int64_t kTicksPerSecond = 254016000000;
class FrameRate {  // ticks per frame
public:
    constexpr FrameRate() = default;  // no rate
    explicit constexpr FrameRate(std::int64_t inTicksPerFrame) : mTicks(inTicksPerFrame) {}
    constexpr std::int64_t GetTicksPerFrame() const { return mTicks; }
    constexpr bool operator==(const FrameRate&) const = default;

private:
    // The largest value stands for no rate. It is not 0, so code that needs a rate has to compare
    // with kFrameRate_Zero before dividing.
    std::int64_t mTicks = std::numeric_limits<std::int64_t>::max();
};
// Each value is the ticks per second divided by the rate, so faster rates have smaller numbers:
// 254016000000 / 25 = 10160640000 for PAL.
inline constexpr FrameRate kFrameRate_Zero{}, kFrameRate_Video10{25401600000}, kFrameRate_Video12{21168000000},
    kFrameRate_Video12_5{20321280000}, kFrameRate_Video15{16934400000}, kFrameRate_23976{10594584000},
    kFrameRate_Film24{10584000000}, kFrameRate_VideoPAL{10160640000}, kFrameRate_VideoNTSC{8475667200},
    kFrameRate_Video30{8467200000}, kFrameRate_VideoPAL_HD{5080320000}, kFrameRate_VideoNTSC_HD{4237833600},
    kFrameRate_Video60{4233600000}, kFrameRate_Video100{2540160000}, kFrameRate_Video1000{254016000};
boost::rational<std::int64_t> FrameRateToRatio(const FrameRate&);  // frames per second; 0/1 for no rate

// A signed count of ticks. 64 bits reach about 420 days in either direction.
class TickTime {
public:
    constexpr TickTime() = default;
    explicit constexpr TickTime(std::int64_t inTicks) : mTicks(inTicks) {}
    constexpr std::int64_t GetTicks() const { return mTicks; }
    // Times before zero round down too, so -1 tick lies in frame -1, not in frame 0.
    std::int64_t ToFrame64(const FrameRate&) const;  // rounded down; 0 for no rate
    std::int32_t ToFrame32(const FrameRate&) const;  // the same, clamped
    // A time exactly between two frames goes to the later one. Without a rate it is returned
    // unchanged.
    TickTime AlignToNearestFrame(const FrameRate&) const;

private:
    std::int64_t mTicks = 0;
};
boost::rational<std::int64_t> TimeToRatioTime(const TickTime&);  // seconds
// Times beyond the 64-bit range are clamped to its ends.
TickTime RatioTimeToTime(const boost::rational<std::int64_t>&);  // nearest tick

enum class FieldType : std::int32_t { kUnknown = -1, kProgressive = 0, kUpperFirst = 1, kLowerFirst = 2 };
// The fixed underlying type lets it hold any 32-bit number, though no value has a name here.
enum RenderQuality : std::int32_t {};  // values 1 to 5 pass through; 3 normal

// The order and sizes of the members are the format itself, so a new field has to come out of a
// reserved block. Most members have no initial value; whoever creates a header must fill or zero
// it.
struct VideoFrameHeader {                          // 128 bytes, written by plug-ins too
    std::uint32_t headerSize, version, totalSize;  // 128, 7, pixels + 128
    PixelFormat pixelFormat;
    std::uint32_t pixelFormatProperties;
    std::int32_t frameRect[4], dataRect[4];  // 0, 0, width, height
    std::uint32_t aspectNumerator, aspectDenominator;
    std::int32_t rowBytes;
    std::uint32_t colorSpace;
    std::uint32_t reserved1[4];
    std::uint32_t readTimeMilliseconds;  // word 22
    std::uint32_t reserved2[9];
};
// The words before the read time add up to 22: three sizes, two for the pixel format, one for its
// properties, eight for the rectangles, two for the aspect ratio, the row bytes, the colour space
// and four reserved. With it and the nine after it that makes 32 words, or 128 bytes.
static_assert(sizeof(VideoFrameHeader) == 128 && offsetof(VideoFrameHeader, readTimeMilliseconds) == 22 * 4);
std::uint32_t GetDefaultColorSpace();
void AddColorSpaceToCache(std::uint32_t inColorSpace);  // nothing to do

}  // namespace zodedezezuriz
