/*
 * Stores what a plug-in says of its video streams and gives it back by stream number. Calls go
 * through At, which answers a number out of range with a spare stream, so getters and setters need
 * no range check of their own.
 */
#include "vtbackend/FerroHost/FerroVideoFormatHandler.h"

#include "vtbackend/FerroHost/FerroInterfaceValues.h"

namespace vtb {

FerroVideoFormatHandler::FerroVideoFormatHandler(const VideoFormat* inFormat) {
    if (inFormat) mStreams.push_back({*inFormat, {}, 0});
}

FerroVideoFormatHandler::Stream& FerroVideoFormatHandler::At(std::int32_t inStream) {
    if (inStream >= 0 && inStream < GetStreamCount()) return mStreams[static_cast<std::size_t>(inStream)];
    // Cleared at each such call, so what a setter wrote for a missing stream is never read back by
    // the next getter.
    mNone = {};
    mNone.format.SetPixelAspectRatio(zodedezezuriz::kPixelAspectRatio_Square);
    return mNone;
}

void FerroVideoFormatHandler::SetStreamCount(std::int32_t inCount) {
    // A negative count is ignored. A smaller one drops the last streams, a larger one appends
    // empty ones and keeps those that are there.
    if (inCount >= 0) mStreams.resize(static_cast<std::size_t>(inCount));
}

void FerroVideoFormatHandler::GetFrameRateRational(std::int32_t inStream, std::int64_t* outNumerator,
                                                   std::int64_t* outDenominator) {
    *outNumerator = FormatAt(inStream).GetFrameRateNumerator();
    *outDenominator = FormatAt(inStream).GetFrameRateDenominator();
}

const char16_t* FerroVideoFormatHandler::GetFormatDescription(std::int32_t inStream) {
    const Stream& stream = At(inStream);
    // The address tells a missing stream, which gives null, from one whose description is empty,
    // which gives an empty text.
    return &stream == &mNone ? nullptr : stream.description.c_str();
}

void FerroVideoFormatHandler::SetFormatDescription(std::int32_t inStream, const char16_t* inText) {
    At(inStream).description = TextOrEmpty(inText);
}

}  // namespace vtb
