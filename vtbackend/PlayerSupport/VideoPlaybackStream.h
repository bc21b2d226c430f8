#pragma once

#include "vtbackend/layers/zedevirav/Streams.h"

#include <boost/shared_ptr.hpp>
#include <boost/signals2/connection.hpp>
#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>

namespace vtb {

class VideoPrefetchController;

/// Shows the pictures of one controller beside the sound, in a size that suits the viewer, and single ones while
/// nothing plays.
///
/// The control thread drives it. A new size takes effect in the order of the outer queue's messages; where there is
/// none, in that of the stream's own. It is the controller's: all who look at one film see it in the size that was
/// chosen last, and whoever comes first in its own.
class VideoPlaybackStream : public zedevirav::VideoPlaybackStream {
public:
    using ControllerPtr = boost::intrusive_ptr<VideoPrefetchController>;
    using QueuePtr = boost::intrusive_ptr<zedevirav::RealtimeMessageQueueControlInterface>;
    using Position = boost::rational<std::int64_t>;  ///< seconds

    VideoPlaybackStream(std::int64_t inTimeScale, std::int64_t inSampleSize,
                        const zedevirav::PrefetchSourceVector<zedevirav::VideoFrame*>& inSources,
                        const ControllerPtr& inController, std::int64_t inPositionOffset, const QueuePtr& inOuterQueue);
    ~VideoPlaybackStream() override;

    void PreRollMedia() override;
    void PreRollMediaSynchronous() override;
    void StopSynchronous() override;
    bool UpdateFrameOnStopped() override;
    /// The callback gets the picture and its position, on the thread that has read it.
    void RenderFrame(const Position& inPosition, RenderCallback inCallback) override;

    /// Even sides of at least 8, except for a factor of 1, which changes nothing.
    static void ApplyVideoScalingFactor(double inFactor, std::int32_t inWidth, std::int32_t inHeight,
                                        std::int32_t* outWidth, std::int32_t* outHeight);
    /// The flags are those of VideoPrefetchController::RequestFlags.
    void SetVideoScalingFactor(double inFactor, std::int32_t inFlags);
    double GetVideoScalingFactor(std::int32_t* outFlags) const;  ///< outFlags: may be null
    std::int32_t GetScaledWidth() const;
    std::int32_t GetScaledHeight() const;

    double GetFrameRate() const;
    std::int64_t GetCurrentFrameForTimeScalePosition(std::int64_t inPosition, std::int64_t inTimeScale) const;
    /// Of the device, where it can't play the session's own; 0 for none. Positions of pictures don't depend on it.
    std::int32_t GetOverridePlaybackSampleRate() const { return mOverrideRate; }
    void SetOverridePlaybackSampleRate(std::int32_t inRate) { mOverrideRate = inRate; }

private:
    boost::shared_ptr<zedevirav::VideoFrame> TakeRenderFrame();

    const ControllerPtr mController;
    const std::int64_t mPositionOffset;
    const QueuePtr mOuterQueue;
    std::atomic<std::int32_t> mOverrideRate{0};
    std::array<boost::shared_ptr<zedevirav::VideoFrame>, 3> mRenderFrames;
    std::size_t mNextRenderFrame = 0;
    boost::signals2::scoped_connection mOutOfDate;
};

}  // namespace vtb
