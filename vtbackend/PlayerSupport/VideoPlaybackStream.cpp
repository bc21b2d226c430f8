#include "vtbackend/PlayerSupport/VideoPlaybackStream.h"

#include "vtbackend/FerroHost/VideoFrameContent.h"
#include "vtbackend/layers/zedevirav/Frames.h"
#include "vtbackend/layers/zedevirav/RealtimeMessage.h"
#include "vtbackend/multitrack/VideoPrefetchController.h"
#include "vtbackend/PlayerSupport/VideoPrefetchSource.h"

#include <boost/make_shared.hpp>

#include <algorithm>
#include <utility>

using zedevirav::VideoFrame;
using zodedezezuriz::RenderQuality;

namespace vtb {

namespace {

constexpr RenderQuality kPlayingQuality{2}, kStoppedQuality{4};

std::int32_t ScaleSide(std::int32_t inLength, double inFactor) {
    constexpr std::int32_t kShortest = 8;
    return std::max(static_cast<std::int32_t>(inLength * inFactor + 0.5) & ~1, kShortest);
}

}  // namespace

VideoPlaybackStream::VideoPlaybackStream(std::int64_t inTimeScale, std::int64_t inSampleSize,
                                         const zedevirav::PrefetchSourceVector<VideoFrame*>& inSources,
                                         const ControllerPtr& inController, std::int64_t inPositionOffset,
                                         const QueuePtr& inOuterQueue)
    : zedevirav::VideoPlaybackStream(inTimeScale, inSampleSize, inSources, inController->GetDuration()),
      mController(inController),
      mPositionOffset(inPositionOffset),
      mOuterQueue(inOuterQueue) {
    mSourceChanged = mController->ConnectSourceChanged([this] { FollowSource(); });
    const auto* const source =
        inSources.empty() ? nullptr : dynamic_cast<const VideoPrefetchSource*>(inSources.front());
    if (source) InitWithFormat(source->GetVideoFormat());
}

VideoPlaybackStream::~VideoPlaybackStream() {
    mController->CancelReadsFor(this);
}

/// Another film may have another size, which the viewer sees as he saw the last one.
void VideoPlaybackStream::FollowSource() {
    const VideoFormat format = mController->GetVideoFormat();
    if (!(format == GetView().format)) ChangeView([&](View& outView) { outView.format = format; });
    Flush();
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
    return static_cast<double>(GetTimeScale()) / static_cast<double>(GetSampleSize());
}

// ---- Single pictures

bool VideoPlaybackStream::UpdateFrameOnStopped() {
    const std::int32_t flags = GetView().scalingFlags;
    return (flags & VideoPrefetchController::kRequest_SizeMask) != 0 &&
           (flags & VideoPrefetchController::kRequest_FullWhenBest) != 0;
}

std::int64_t VideoPlaybackStream::GetCurrentFrameForTimeScalePosition(std::int64_t inPosition,
                                                                      std::int64_t inTimeScale) const {
    if (inTimeScale == 0) return 0;
    return boost::rational_cast<std::int64_t>(Position(inPosition, inTimeScale) * GetView().format.GetFrameRate());
}

/// A frame that somebody reads into or shows is left to him.
boost::shared_ptr<VideoFrame> VideoPlaybackStream::TakeRenderFrame() {
    boost::shared_ptr<VideoFrame>& frame = mRenderFrames[mNextRenderFrame];
    mNextRenderFrame = (mNextRenderFrame + 1) % mRenderFrames.size();
    if (!frame || frame.use_count() > 1 || frame->data.use_count() > 1) {
        frame = boost::make_shared<VideoFrame>();
        frame->data = boost::make_shared<VideoFrameContent>();
    }
    frame->state = 0;
    return frame;
}

void VideoPlaybackStream::RenderFrame(const Position& inPosition, RenderCallback inCallback) {
    const VideoPrefetchController::Settings settings = mController->GetSettings();
    {
        const std::lock_guard lock(mViewLock);
        mView.format = settings.format;
    }
    const std::int64_t picture = GetCurrentFrameForTimeScalePosition(inPosition.numerator(), inPosition.denominator());
    const std::int64_t position =
        VideoPrefetchController::GetPositionOf(picture, settings.format.GetFrameRate(), settings.positionTimeScale);
    const boost::shared_ptr<VideoFrame> frame = TakeRenderFrame();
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
    *outWidth = inFactor == 1.0 ? inWidth : ScaleSide(inWidth, inFactor);
    *outHeight = inFactor == 1.0 ? inHeight : ScaleSide(inHeight, inFactor);
}

void VideoPlaybackStream::SetVideoScalingFactor(double inFactor, std::int32_t inFlags) {
    constexpr double kNearlyOne = 0.01;
    const bool isScaled = inFactor > 0.0 && (inFactor < 1.0 - kNearlyOne || inFactor > 1.0 + kNearlyOne);
    const auto scale = [factor = isScaled ? inFactor : 1.0, inFlags](View& outView) {
        outView.scalingFactor = factor;
        outView.scalingFlags = inFlags;
    };
    const boost::intrusive_ptr<zedevirav::RealtimeMessage> message(new zedevirav::DeferredFunctionMessage(
        [stream = boost::intrusive_ptr<VideoPlaybackStream>(this), scale] { stream->ChangeView(scale); }));
    if (mOuterQueue)
        mOuterQueue->Post(new zedevirav::PostMessageToQueueMessage(message, GetMessageQueue()));
    else
        GetMessageQueue()->Post(message);
}

/// In one step: the viewer may choose another size just when another film comes.
void VideoPlaybackStream::ChangeView(const boost::function<void(View&)>& inChange) {
    bool isAnotherSize = false;
    {
        const std::lock_guard lock(mViewLock);
        inChange(mView);
        ApplyVideoScalingFactor(mView.scalingFactor, mView.format.GetWidth(), mView.format.GetHeight(), &mView.width,
                                &mView.height);
        VideoFormat requested = mController->GetVideoFormat();
        requested.SetSize(mView.width, mView.height);
        isAnotherSize = mController->SetRequestedVideoFormat(requested, mView.scalingFlags);
    }
    if (isAnotherSize) Flush();
}

VideoPlaybackStream::View VideoPlaybackStream::GetView() const {
    const std::lock_guard lock(mViewLock);
    return mView;
}

double VideoPlaybackStream::GetVideoScalingFactor(std::int32_t* outFlags) const {
    const View view = GetView();
    if (outFlags) *outFlags = view.scalingFlags;
    return view.scalingFactor;
}

}  // namespace vtb
