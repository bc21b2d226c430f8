#include "vtbackend/FerroHost/VideoFrameContent.h"

#include "vtbackend/layers/vidavad/System.h"
#include "vtbackend/plugin/ferro.h"

#include <cstring>

using namespace zodedezezuriz;
using vidavad::utility::RecycledMemory;

namespace vtb {

namespace {

constexpr std::size_t kHeaderSize = sizeof(VideoFrameHeader);
constexpr std::uint32_t kHeaderVersion = 7;

/// Frames come in two pixel formats.
PixelFormat EffectivePixelFormat(const VideoFormat& inFormat) {
    return inFormat.GetFerroPixelType() == ferro::kVideoPixelType_UYVY_422_8u ? kPixelFormat_UYVY_422_8u
                                                                              : kPixelFormat_XRGB_4444_8u;
}

std::size_t BlockSize(const VideoFormat& inFormat) {
    return PixelFormatSize(EffectivePixelFormat(inFormat), inFormat.GetWidth(), inFormat.GetHeight()) + kHeaderSize;
}

VideoFrameHeader MakeHeader(const VideoFormat& inFormat) {
    const PixelFormat pixels = EffectivePixelFormat(inFormat);
    const std::int32_t width = inFormat.GetWidth(), height = inFormat.GetHeight();
    VideoFrameHeader header{};
    header.headerSize = kHeaderSize;
    header.version = kHeaderVersion;
    header.totalSize = static_cast<std::uint32_t>(BlockSize(inFormat));
    header.pixelFormat = pixels;
    header.pixelFormatProperties = GetPixelFormatProperties(pixels);
    header.frameRect[2] = header.dataRect[2] = width;
    header.frameRect[3] = header.dataRect[3] = height;
    header.aspectNumerator = inFormat.GetPixelAspectRatio().GetNumerator();
    header.aspectDenominator = inFormat.GetPixelAspectRatio().GetDenominator();
    header.rowBytes = UncompressedPixelFormatRowBytes(pixels, width);
    header.colorSpace = GetDefaultColorSpace();
    return header;
}

}  // namespace

VideoFrameContent::VideoFrameContent() : mMemory(RecycledMemory::Create(kHeaderSize)) {}

void* VideoFrameContent::GetVideoFrameBaseAddress() {
    return mMemory->GetSize() > kHeaderSize ? static_cast<std::byte*>(mMemory->GetData()) + kHeaderSize : nullptr;
}

void VideoFrameContent::SetEffectiveSize(std::int32_t inWidth, std::int32_t inHeight) {
    mFormat.SetSize(inWidth, inHeight);
    mBytesPerPixel = EffectivePixelFormat(mFormat) == kPixelFormat_UYVY_422_8u ? 2 : 4;
    const VideoFrameHeader header = MakeHeader(mFormat);
    AddColorSpaceToCache(header.colorSpace);
    std::memcpy(mMemory->GetData(), &header, kHeaderSize);
}

/// Without memory for it the frame stays as it was.
void VideoFrameContent::ReserveBuffer(const VideoFormat& inFormat) {
    const std::size_t needed = BlockSize(inFormat);
    if (mMemory->GetSize() < needed)
        mMemory = RecycledMemory::Create(needed);
    else if (mMemory->GetSize() > needed)
        mMemory = RecycledMemory::CreateView(mMemory, needed);
    mFormat = inFormat;
    SetEffectiveSize(inFormat.GetWidth(), inFormat.GetHeight());
    mKind = Kind::kNormal;
}

}  // namespace vtb
