#include "vtbackend/FerroHost/VideoFrameContent.h"

#include "vtbackend/plugin/ferro.h"

#include <gtest/gtest.h>

using namespace vtb;
using namespace zodedezezuriz;

namespace {

VideoFormat MakeFormat(const PixelFormat& inPixels, std::int32_t inWidth, std::int32_t inHeight) {
    VideoFormat format;
    format.SetPixelType(inPixels);
    format.SetSize(inWidth, inHeight);
    return format;
}

TEST(VideoFrameContent, MakesRoomForThePixelsAndDescribesThem) {
    struct Case {
        PixelFormat pixels;
        std::int32_t width, height, rowBytes, bytesPerPixel;
    };
    VideoFrameContent frame;
    EXPECT_EQ(frame.GetVideoFrameMemory()->GetSize(), 128u);
    EXPECT_EQ(frame.GetVideoFrameBaseAddress(), nullptr);
    for (const Case& c :
         {Case{kPixelFormat_XRGB_4444_8u, 1920, 1080, 7680, 4}, Case{kPixelFormat_UYVY_422_8u, 1918, 100, 3836, 2},
          Case{kPixelFormat_UYVY_422_8u, 1917, 200, 3836, 2}}) {
        frame.SetBlackFrame();
        frame.ReserveBuffer(MakeFormat(c.pixels, c.width, c.height));
        const auto& header = *static_cast<VideoFrameHeader*>(frame.GetVideoFrameHeader());
        EXPECT_EQ(frame.GetVideoFrameMemory()->GetSize(), static_cast<std::size_t>(c.rowBytes * c.height + 128));
        EXPECT_EQ(header.totalSize, frame.GetVideoFrameMemory()->GetSize());
        EXPECT_EQ(header.rowBytes, c.rowBytes);
        EXPECT_EQ(header.frameRect[2], c.width);
        EXPECT_EQ(header.pixelFormat, c.pixels);
        EXPECT_EQ(frame.GetEffectiveBytesPerPixel(), c.bytesPerPixel);
        EXPECT_NE(frame.GetVideoFrameBaseAddress(), nullptr);
        EXPECT_FALSE(frame.IsBlackFrame());
    }
}

}  // namespace
