#include "vtbackend/FerroHost/FerroVideoFormatHandler.h"

#include "vtbackend/FerroHost/FerroInterfaceValues.h"

namespace vtb {

FerroVideoFormatHandler::FerroVideoFormatHandler(const VideoFormat* inFormat) {
    if (inFormat) mStreams.push_back({*inFormat, {}, 0});
}

FerroVideoFormatHandler::Stream* FerroVideoFormatHandler::Find(std::int32_t inStream) {
    const bool exists = inStream >= 0 && static_cast<std::size_t>(inStream) < mStreams.size();
    return exists ? &mStreams[static_cast<std::size_t>(inStream)] : nullptr;
}

std::int32_t FerroVideoFormatHandler::GetStreamCount() {
    return static_cast<std::int32_t>(mStreams.size());
}

void FerroVideoFormatHandler::SetStreamCount(std::int32_t inCount) {
    if (inCount >= 0) mStreams.resize(static_cast<std::size_t>(inCount));
}

std::uint32_t FerroVideoFormatHandler::GetFrameCount(std::int32_t inStream) {
    const Stream* stream = Find(inStream);
    return stream ? stream->frameCount : 0;
}

void FerroVideoFormatHandler::SetFrameCount(std::int32_t inStream, std::uint32_t inCount) {
    if (Stream* stream = Find(inStream)) stream->frameCount = inCount;
}

ferro::VideoPixelType FerroVideoFormatHandler::GetPixelType(std::int32_t inStream) {
    const Stream* stream = Find(inStream);
    return stream ? stream->format.GetFerroPixelType() : ferro::kVideoPixelType_Unknown;
}

void FerroVideoFormatHandler::SetPixelType(std::int32_t inStream, ferro::VideoPixelType inType) {
    if (Stream* stream = Find(inStream)) stream->format.SetPixelType(inType);
}

double FerroVideoFormatHandler::GetFrameRate(std::int32_t inStream) {
    const Stream* stream = Find(inStream);
    if (!stream) return 0.0;
    return static_cast<double>(stream->format.GetFrameRateNumerator()) /
           static_cast<double>(stream->format.GetFrameRateDenominator());
}

void FerroVideoFormatHandler::GetFrameRateRational(std::int32_t inStream, std::int64_t* outNumerator,
                                                   std::int64_t* outDenominator) {
    const Stream* stream = Find(inStream);
    *outNumerator = stream ? stream->format.GetFrameRateNumerator() : 0;
    *outDenominator = stream ? stream->format.GetFrameRateDenominator() : 1;
}

void FerroVideoFormatHandler::SetFrameRate(std::int32_t inStream, double inRate) {
    if (Stream* stream = Find(inStream)) stream->format.SetFrameRateLegacy(inRate);
}

void FerroVideoFormatHandler::SetFrameRateRational(std::int32_t inStream, std::int64_t inNumerator,
                                                   std::int64_t inDenominator) {
    if (Stream* stream = Find(inStream)) stream->format.SetFrameRate(inNumerator, inDenominator);
}

std::int32_t FerroVideoFormatHandler::GetWidth(std::int32_t inStream) {
    const Stream* stream = Find(inStream);
    return stream ? stream->format.GetWidth() : 0;
}

void FerroVideoFormatHandler::SetWidth(std::int32_t inStream, std::int32_t inWidth) {
    if (Stream* stream = Find(inStream)) stream->format.SetSize(inWidth, stream->format.GetHeight());
}

std::int32_t FerroVideoFormatHandler::GetHeight(std::int32_t inStream) {
    const Stream* stream = Find(inStream);
    return stream ? stream->format.GetHeight() : 0;
}

void FerroVideoFormatHandler::SetHeight(std::int32_t inStream, std::int32_t inHeight) {
    if (Stream* stream = Find(inStream)) stream->format.SetSize(stream->format.GetWidth(), inHeight);
}

double FerroVideoFormatHandler::GetPixelAspectRatio(std::int32_t inStream) {
    const Stream* stream = Find(inStream);
    return stream ? stream->format.GetPixelAspectRatio().ToDouble() : 1.0;
}

void FerroVideoFormatHandler::SetPixelAspectRatio(std::int32_t inStream, double inRatio) {
    if (Stream* stream = Find(inStream)) stream->format.SetPixelAspectRatioLegacy(inRatio);
}

const char16_t* FerroVideoFormatHandler::GetFormatDescription(std::int32_t inStream) {
    const Stream* stream = Find(inStream);
    return stream ? stream->description.c_str() : nullptr;
}

void FerroVideoFormatHandler::SetFormatDescription(std::int32_t inStream, const char16_t* inText) {
    if (Stream* stream = Find(inStream)) stream->description = TextOrEmpty(inText);
}

}  // namespace vtb
