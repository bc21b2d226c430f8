#pragma once

#include "vtbackend/core/VideoFormat.h"
#include "vtbackend/layers/zedevirav/Prefetch.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <mutex>

namespace vtb {

class VideoPrefetchController;

/// Lets a controller fill frames ahead of playback. Frames are handed out before their pictures are there; each one's
/// state turns to 1 on the thread that completes it.
///
/// The frames belong to a ring. One comes round again when the queue has given it back and nobody reads into it any
/// more; when somebody still shows its picture, that stays and the frame gets another. Frame numbers count pictures at
/// the rate that the controller had in the beginning, for the stream's clock keeps that rate.
class VideoPrefetchSource : public zedevirav::PrefetchSource<zedevirav::VideoFrame*> {
public:
    using ControllerPtr = boost::intrusive_ptr<VideoPrefetchController>;

    /// The offset, in the controller's units, is added to every position.
    VideoPrefetchSource(const ControllerPtr& inController, std::int64_t inPositionOffset);
    ~VideoPrefetchSource() override;

    void Start(std::int64_t inFrame, std::int64_t inStep) override;
    void Stop() override;
    void RecycleBuffer(zedevirav::VideoFrame* inFrame) override;
    std::int64_t GetNextFrame(zedevirav::VideoFrame** outFrame) override;
    bool IsBusy() const override;
    bool HasReadsToCancel() const override;
    std::int64_t GetFramesPerRead(float inSpeed) const override;
    virtual std::int64_t GetSampleDuration() const;  ///< in the controller's units

    void CancelReadFrames();
    void UpdateDuration();  ///< in pictures, after GetSampleDuration has changed; any thread
    VideoFormat GetVideoFormat() const;
    void SetVideoFormat(const VideoFormat& inFormat);  ///< until the next frame brings the controller's
    /// Any thread. Another result than 0 ends playback.
    void OnVideoFrameRendered(std::int32_t inResult, zedevirav::VideoFrame* inFrame);

protected:
    const ControllerPtr& GetController() const { return mController; }

private:
    struct RingFrame;

    std::int32_t CountBuffers() const;
    RingFrame* TakeFrame();
    void UpdateLastFrameQueued(std::int64_t inFrame);

    const ControllerPtr mController;
    const std::int64_t mPositionOffset;
    const VideoFormat::Rate mFrameRate;
    mutable std::mutex mFormatLock;
    VideoFormat mFormat;
    std::atomic<std::int32_t> mFilledFrames{0};  ///< since the last start
    std::size_t mRingSize = 0, mRingPosition = 0;
    std::unique_ptr<RingFrame[]> mRing;
};

}  // namespace vtb
