/// The video stream of a media file or clip: size, pixels, frame rate and fields.
#pragma once

#include "vtbackend/layers/zodedezezuriz/Video.h"

#include <boost/rational.hpp>

#include <cstdint>

namespace ferro {
enum VideoPixelType : std::int32_t;
}

namespace vtb {

class VideoFormat {
public:
    using Rate = boost::rational<std::int64_t>;  // frames per second; 0 for none

    VideoFormat() = default;
    VideoFormat(const VideoFormat&) = default;
    VideoFormat& operator=(const VideoFormat&) = default;
    virtual ~VideoFormat() = default;

    bool operator==(const VideoFormat& inOther) const;  // the field type takes no part
    bool HasVideo() const;                              // differs from a format that nobody has filled

    std::int32_t GetWidth() const { return mWidth; }
    std::int32_t GetHeight() const { return mHeight; }
    std::int32_t GetAspectCorrectedWidth() const;  // in square pixels
    std::int32_t GetAspectCorrectedHeight() const { return mHeight; }
    const zodedezezuriz::PixelFormat& GetPixelType() const { return mPixelFormat; }
    ferro::VideoPixelType GetFerroPixelType() const;  // the plug-ins' number for it, 0 when they have none
    const zodedezezuriz::PixelAspectRatio& GetPixelAspectRatio() const { return mPixelAspectRatio; }
    const Rate& GetFrameRate() const { return mFrameRate; }
    std::int64_t GetFrameRateNumerator() const { return mFrameRate.numerator(); }
    std::int64_t GetFrameRateDenominator() const { return mFrameRate.denominator(); }
    zodedezezuriz::FieldType GetFieldType() const { return mFieldType; }

    void SetSize(std::int32_t inWidth, std::int32_t inHeight);
    void Scale(double inFactor);  // to even sides of at least 8, except for a factor of 1, which changes nothing
    void SetPixelType(const zodedezezuriz::PixelFormat& inFormat) { mPixelFormat = inFormat; }
    void SetPixelType(ferro::VideoPixelType inType);  // an unknown number changes nothing
    void SetPixelAspectRatio(const zodedezezuriz::PixelAspectRatio& inRatio) { mPixelAspectRatio = inRatio; }
    void SetFieldType(zodedezezuriz::FieldType inType) { mFieldType = inType; }
    void SetFrameRate(const Rate& inRate);  // to terms of up to a million
    void SetFrameRate(const zodedezezuriz::FrameRate& inRate);
    void SetFrameRate(std::int64_t inNumerator, std::int64_t inDenominator);  // no rate when the denominator is 0

    /// Plug-ins give these as plain numbers. One that equals a known rate or ratio becomes that one; any other is kept
    /// to thousandths, and what is no such number gives no rate or an unknown ratio.
    void SetFrameRateLegacy(double inFramesPerSecond);
    void SetPixelAspectRatioLegacy(double inRatio);

private:
    zodedezezuriz::PixelFormat mPixelFormat = zodedezezuriz::kPixelFormat_Invalid;
    std::int32_t mWidth = 0;
    std::int32_t mHeight = 0;
    zodedezezuriz::PixelAspectRatio mPixelAspectRatio = zodedezezuriz::kPixelAspectRatio_Unknown;
    Rate mFrameRate = 0;
    zodedezezuriz::FieldType mFieldType = zodedezezuriz::FieldType::kUnknown;
};

}  // namespace vtb
