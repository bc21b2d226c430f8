/*
 * Plays a controller's pictures through the base stream, and adds single pictures on request and a
 * size that can change meanwhile. The playback calls switch the controller's quality around the
 * base class's work. For a single picture, a position becomes a picture number, a small private
 * ring gives a frame and the controller fills it asynchronously. Size changes travel as messages
 * to the controller, from which the getters read them back.
 */
#include "vtbackend/PlayerSupport/VideoPlaybackStream.h"

#include "vtbackend/core/VideoFormat.h"
#include "vtbackend/FerroHost/VideoFrameContent.h"
#include "vtbackend/layers/zedevirav/Frames.h"
#include "vtbackend/layers/zedevirav/RealtimeMessage.h"
#include "vtbackend/multitrack/VideoPrefetchController.h"

#include <boost/make_shared.hpp>

#include <utility>

using zedevirav::VideoFrame;
using zodedezezuriz::RenderQuality;

namespace vtb {

namespace {

constexpr RenderQuality kPlayingQuality{2}, kStoppedQuality{4};

}  // namespace

VideoPlaybackStream::VideoPlaybackStream(std::int64_t inTimeScale, std::int64_t inSampleSize,
                                         const zedevirav::PrefetchSourceVector<VideoFrame*>& inSources,
                                         const ControllerPtr& inController, std::int64_t inPositionOffset,
                                         const QueuePtr& inOuterQueue)
    : zedevirav::VideoPlaybackStream(inTimeScale, inSampleSize, inSources, inController->GetDuration()),
      mController(inController),
      mPositionOffset(inPositionOffset),
      mOuterQueue(inOuterQueue) {
    // The present viewers keep their size; scale and flags are reset just when there are none.
    if (!mController->HasViewers()) mController->SetScale(1.0, 0);
    mOutOfDate = mController->ConnectOutOfDate(GetFlush());
}

// RenderFrame's reads name this stream as their owner and are called off here.
VideoPlaybackStream::~VideoPlaybackStream() {
    mController->CancelReadsFor(this);
}

// ---- Playback

void VideoPlaybackStream::PreRollMedia() {
    mController->SetVideoQuality(kPlayingQuality);
    zedevirav::VideoPlaybackStream::PreRollMedia();
}

void VideoPlaybackStream::PreRollMediaSynchronous() {
    if (IsScrubbing()) mController->SetVideoQuality(kPlayingQuality);
    zedevirav::VideoPlaybackStream::PreRollMediaSynchronous();
}

void VideoPlaybackStream::StopSynchronous() {
    zedevirav::VideoPlaybackStream::StopSynchronous();
    mController->SetVideoQuality(kStoppedQuality);
}

double VideoPlaybackStream::GetFrameRate() const {
    // Integers would lose the fraction: 30000 / 1001 gives 29.97, not 29.
    return static_cast<double>(GetTimeScale()) / static_cast<double>(GetSampleSize());
}

// ---- Single pictures

bool VideoPlaybackStream::UpdateFrameOnStopped() {
    const std::int32_t flags = mController->GetSettings().requestFlags;
    return (flags & VideoPrefetchController::kRequest_SizeMask) != 0 &&
           (flags & VideoPrefetchController::kRequest_FullWhenBest) != 0;
}

std::int64_t VideoPlaybackStream::GetCurrentFrameForTimeScalePosition(std::int64_t inPosition,
                                                                      std::int64_t inTimeScale) const {
    // A denominator of 0 would throw. The product is exact and the cast drops its fraction:
    // position 90 in a time scale of 60 is 3/2 seconds, at 25 pictures a second 37.5, so picture
    // 37.
    if (inTimeScale == 0) return 0;
    return boost::rational_cast<std::int64_t>(Position(inPosition, inTimeScale) *
                                              mController->GetVideoFormat().GetFrameRate());
}

/// A frame that somebody reads into or shows is left to him.
boost::shared_ptr<VideoFrame> VideoPlaybackStream::TakeRenderFrame() {
    boost::shared_ptr<VideoFrame>& frame = mRenderFrames[mNextRenderFrame];
    mNextRenderFrame = (mNextRenderFrame + 1) % mRenderFrames.size();
    // A count of 1 means that just the ring holds it. A busy slot gets a new frame instead of
    // waiting, and the old one lives on with its holders.
    if (!frame || frame.use_count() > 1 || frame->data.use_count() > 1) {
        frame = boost::make_shared<VideoFrame>();
        frame->data = boost::make_shared<VideoFrameContent>();
    }
    frame->state = 0;
    return frame;
}

void VideoPlaybackStream::RenderFrame(const Position& inPosition, RenderCallback inCallback) {
    const VideoPrefetchController::Settings settings = mController->GetSettings();
    const std::int64_t picture = GetCurrentFrameForTimeScalePosition(inPosition.numerator(), inPosition.denominator());
    const std::int64_t position =
        VideoPrefetchController::GetPositionOf(picture, settings.format.GetFrameRate(), settings.positionTimeScale);
    const boost::shared_ptr<VideoFrame> frame = TakeRenderFrame();
    // The callback's copy of the pointer keeps the count above 1, so TakeRenderFrame can't hand
    // the frame out again during the read. Without a frame in the result the caller hears nothing.
    mController->ReadFrameAsync(
        picture, mPositionOffset + position, frame.get(),
        [frame, inPosition, callback = std::move(inCallback)](int, const VideoFrame* inFrame) {
            if (inFrame) callback(inFrame->data, inPosition);
        },
        this);
}

// ---- Size

void VideoPlaybackStream::ApplyVideoScalingFactor(double inFactor, std::int32_t inWidth, std::int32_t inHeight,
                                                  std::int32_t* outWidth, std::int32_t* outHeight) {
    if (!outWidth || !outHeight) return;
    VideoFormat format;
    format.SetSize(inWidth, inHeight);
    format.Scale(inFactor);
    *outWidth = format.GetWidth();
    *outHeight = format.GetHeight();
}

void VideoPlaybackStream::SetVideoScalingFactor(double inFactor, std::int32_t inFlags) {
    constexpr double kNearlyOne = 0.01;
    // 0, negative factors and those within a hundredth of 1 count as 1: 0.995 becomes 1.0, 0.5
    // stays.
    const bool isScaled = inFactor > 0.0 && (inFactor < 1.0 - kNearlyOne || inFactor > 1.0 + kNearlyOne);
    // The message holds its own reference to the controller, so it doesn't need this stream to
    // live until it runs.
    const boost::intrusive_ptr<zedevirav::RealtimeMessage> message(
        new zedevirav::DeferredFunctionMessage([controller = mController, scale = isScaled ? inFactor : 1.0, inFlags] {
            controller->SetScale(scale, inFlags);
        }));
    if (mOuterQueue)
        mOuterQueue->Post(new zedevirav::PostMessageToQueueMessage(message, GetMessageQueue()));
    else
        GetMessageQueue()->Post(message);
}

// SetVideoScalingFactor only posts a message, so just after it this may still return the former
// factor.
double VideoPlaybackStream::GetVideoScalingFactor(std::int32_t* outFlags) const {
    const VideoPrefetchController::Settings settings = mController->GetSettings();
    if (outFlags) *outFlags = settings.requestFlags;
    return settings.scale;
}

std::int32_t VideoPlaybackStream::GetScaledWidth() const {
    return mController->GetSettings().requestedFormat.GetWidth();
}
std::int32_t VideoPlaybackStream::GetScaledHeight() const {
    return mController->GetSettings().requestedFormat.GetHeight();
}

}  // namespace vtb
