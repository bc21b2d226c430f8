/// The video streams that a plug-in describes, or the format in which the host wants a frame.
#pragma once

#include "vtbackend/core/VideoFormat.h"
#include "vtbackend/layers/vidavad/Types.h"
#include "vtbackend/plugin/ferro.h"

#include <vector>

namespace vtb {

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

    std::int32_t GetStreamCount() override;
    void SetStreamCount(std::int32_t inCount) override;
    std::uint32_t GetFrameCount(std::int32_t inStream) override;
    void SetFrameCount(std::int32_t inStream, std::uint32_t inCount) override;
    ferro::VideoPixelType GetPixelType(std::int32_t inStream) override;
    void SetPixelType(std::int32_t inStream, ferro::VideoPixelType inType) override;
    double GetFrameRate(std::int32_t inStream) override;
    void GetFrameRateRational(std::int32_t inStream, std::int64_t* outNumerator, std::int64_t* outDenominator) override;
    void SetFrameRate(std::int32_t inStream, double inRate) override;
    void SetFrameRateRational(std::int32_t inStream, std::int64_t inNumerator, std::int64_t inDenominator) override;
    std::int32_t GetWidth(std::int32_t inStream) override;
    void SetWidth(std::int32_t inStream, std::int32_t inWidth) override;
    std::int32_t GetHeight(std::int32_t inStream) override;
    void SetHeight(std::int32_t inStream, std::int32_t inHeight) override;
    double GetPixelAspectRatio(std::int32_t inStream) override;
    void SetPixelAspectRatio(std::int32_t inStream, double inRatio) override;
    const char16_t* GetFormatDescription(std::int32_t inStream) override;
    void SetFormatDescription(std::int32_t inStream, const char16_t* inText) override;

private:
    Stream* Find(std::int32_t inStream);  // null when there is no such stream
    std::vector<Stream> mStreams;
};

}  // namespace vtb
