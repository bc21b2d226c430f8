/// The picture of one video frame.
#pragma once

#include "vtbackend/core/VideoFormat.h"
#include "vtbackend/layers/vtm/ImporterHost.h"
#include "vtbackend/layers/zedevirav/Frames.h"

#include <boost/shared_ptr.hpp>

#include <cstdint>

namespace vtb {

/// A recycled block of memory that starts with a header of 128 bytes; the pixels follow. One thread at a time.
class VideoFrameContent : public zedevirav::VideoFrameData, public vtm::RecycledMemoryVideoFrameInterface {
public:
    VideoFrameContent();  // room for the header only

    void* GetVideoFrameHeader() override { return mMemory->GetData(); }
    void* GetVideoFrameBaseAddress() override;  // of the pixels; null while there is no room for them
    boost::shared_ptr<vidavad::utility::RecycledMemory> GetVideoFrameMemory() override { return mMemory; }

    /// Makes room for a frame of this format and describes it in the header. The pixels are whatever was there.
    void ReserveBuffer(const VideoFormat& inFormat);
    void SetEffectiveSize(std::int32_t inWidth, std::int32_t inHeight);
    std::int32_t GetEffectiveBytesPerPixel() const { return mBytesPerPixel; }
    const VideoFormat& GetVideoFormat() const { return mFormat; }

    // A frame that is no picture: black, or nothing to show at all.
    bool IsBlackFrame() const { return mKind == Kind::kBlack; }
    bool IsNoOpFrame() const { return mKind == Kind::kNoOp; }
    void SetBlackFrame() { mKind = Kind::kBlack; }
    void SetNoOpFrame() { mKind = Kind::kNoOp; }

private:
    enum class Kind : std::int32_t { kNormal = 0, kBlack = 1, kNoOp = 2 };

    VideoFormat mFormat;
    boost::shared_ptr<vidavad::utility::RecycledMemory> mMemory;
    Kind mKind = Kind::kNormal;
    std::int32_t mBytesPerPixel = 0;
};

}  // namespace vtb
