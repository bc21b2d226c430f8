/// The video streams that a plug-in describes, or the format in which the host wants a frame.
#pragma once

#include "vtbackend/core/VideoFormat.h"
#include "vtbackend/layers/vidavad/Types.h"
#include "vtbackend/plugin/ferro.h"

#include <vector>

namespace vtb {

// Each call of the interface is turned into one on the VideoFormat of the stream with that number,
// which holds the values; only the description and the frame count are kept beside it. A plug-in
// has to set the stream count first: what it sets for a stream beyond the count is lost.
class FerroVideoFormatHandler final : public ferro::FerroVideoFormatInterface {
public:
    struct Stream {
        VideoFormat format;
        vidavad::UTF16String description;
        std::uint32_t frameCount = 0;
    };

    FerroVideoFormatHandler() = default;
    explicit FerroVideoFormatHandler(const VideoFormat* inFormat);  // one stream, or none for null
    const std::vector<Stream>& GetStreams() const { return mStreams; }

    // This is also the upper bound that At checks against.
    std::int32_t GetStreamCount() override { return static_cast<std::int32_t>(mStreams.size()); }
    void SetStreamCount(std::int32_t inCount) override;
    std::uint32_t GetFrameCount(std::int32_t inStream) override { return At(inStream).frameCount; }
    void SetFrameCount(std::int32_t inStream, std::uint32_t inCount) override { At(inStream).frameCount = inCount; }
    ferro::VideoPixelType GetPixelType(std::int32_t inStream) override {
        return FormatAt(inStream).GetFerroPixelType();
    }
    void SetPixelType(std::int32_t inStream, ferro::VideoPixelType inType) override {
        FormatAt(inStream).SetPixelType(inType);
    }
    double GetFrameRate(std::int32_t inStream) override {
        // The fraction is what is stored; this is its nearest double. GetFrameRateRational gives
        // both of its parts without rounding.
        return boost::rational_cast<double>(FormatAt(inStream).GetFrameRate());
    }
    void GetFrameRateRational(std::int32_t inStream, std::int64_t* outNumerator, std::int64_t* outDenominator) override;
    void SetFrameRate(std::int32_t inStream, double inRate) override { FormatAt(inStream).SetFrameRateLegacy(inRate); }
    void SetFrameRateRational(std::int32_t inStream, std::int64_t inNumerator, std::int64_t inDenominator) override {
        FormatAt(inStream).SetFrameRate(inNumerator, inDenominator);
    }
    std::int32_t GetWidth(std::int32_t inStream) override { return FormatAt(inStream).GetWidth(); }
    void SetWidth(std::int32_t inStream, std::int32_t inWidth) override {
        // SetSize takes both sides at once, so the height is read back and passed on unchanged.
        // Setting 1920 on a stream of 0 by 1080 gives 1920 by 1080, and width and height may be
        // set in either order.
        FormatAt(inStream).SetSize(inWidth, GetHeight(inStream));
    }
    std::int32_t GetHeight(std::int32_t inStream) override { return FormatAt(inStream).GetHeight(); }
    void SetHeight(std::int32_t inStream, std::int32_t inHeight) override {
        FormatAt(inStream).SetSize(GetWidth(inStream), inHeight);
    }
    double GetPixelAspectRatio(std::int32_t inStream) override {
        return FormatAt(inStream).GetPixelAspectRatio().ToDouble();
    }
    void SetPixelAspectRatio(std::int32_t inStream, double inRatio) override {
        FormatAt(inStream).SetPixelAspectRatioLegacy(inRatio);
    }
    const char16_t* GetFormatDescription(std::int32_t inStream) override;
    void SetFormatDescription(std::int32_t inStream, const char16_t* inText) override;

private:
    // With two streams, 0 and 1 give entries of mStreams, while -1 and 2 give mNone. The reference
    // must not be kept across SetStreamCount, which may move the streams, nor across another call
    // with a wrong number, which clears mNone.
    Stream& At(std::int32_t inStream);  // an empty one when there is no such stream
    VideoFormat& FormatAt(std::int32_t inStream) { return At(inStream).format; }

    std::vector<Stream> mStreams;
    // It is a member and not a shared constant because setters write into it.
    Stream mNone;  // given for those that do not exist
};

}  // namespace vtb
