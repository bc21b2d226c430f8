/*
 * Hands out frames of a fixed ring and lets the controller read pictures into them in the
 * background. GetNextFrame takes a free frame, starts its read and returns without waiting for the
 * picture; OnVideoFrameRendered counts the finished picture towards preroll and releases the frame
 * from the reader. RecycleBuffer releases it from the queue. Both flags have to be off before
 * TakeFrame gives the frame out again. Start, Stop and the destructor first cancel the reads,
 * since these hold plain pointers to the ring and to the source.
 */
#include "vtbackend/PlayerSupport/VideoPrefetchSource.h"

#include "vtbackend/FerroHost/VideoFrameContent.h"
#include "vtbackend/layers/zedevirav/Frames.h"
#include "vtbackend/multitrack/VideoPrefetchController.h"

#include <boost/make_shared.hpp>

#include <algorithm>
#include <cmath>

using zedevirav::VideoFrame;

namespace vtb {

namespace {

constexpr std::int32_t kFewestBuffers = 3;
constexpr std::int32_t kFramesForLateReads = 5;
constexpr double kPicturesOnScreen = 60.0;  // a second
constexpr double kMostBytes = 512 << 20;    // that are read ahead
constexpr int kBytesPerPixel = 4;

}  // namespace

struct VideoPrefetchSource::RingFrame : VideoFrame {
    std::atomic<bool> isQueued{false}, isBeingRead{false};
};

VideoPrefetchSource::VideoPrefetchSource(const ControllerPtr& inController, std::int64_t inPositionOffset)
    : mController(inController),
      mPositionOffset(inPositionOffset),
      mFrameRate(inController->GetVideoFormat().GetFrameRate()),
      mFormat(inController->GetVideoFormat()) {
    mAsync = true;
    mFramesPerEntry = 1;
    mSamplesPerFrame = mFrameRate.denominator();
    // The ring's size follows from the buffers set here, plus up to five frames for reads that end
    // late: 16 buffers make 21 frames, 3 make 6.
    SetNumBuffers(CountBuffers());
    mRingSize = static_cast<std::size_t>(mNumPrefetchBuffers + std::min(mNumPrefetchBuffers, kFramesForLateReads));
    mRing = std::make_unique<RingFrame[]>(mRingSize);
    // A derived class's GetSampleDuration isn't reached from this constructor, so such a class has
    // to call UpdateDuration itself.
    VideoPrefetchSource::UpdateDuration();
}

VideoPrefetchSource::~VideoPrefetchSource() {
    CancelReadFrames();
}

/// For the time that is read ahead, as long as the pictures are not too large for that.
std::int32_t VideoPrefetchSource::CountBuffers() const {
    const VideoFormat asked = mController->GetSettings().requestedFormat;
    const double rate =
        boost::rational_cast<double>(mFrameRate) / static_cast<double>(VideoPrefetchSource::GetFramesPerRead(1.0f));
    // The 1.0 keeps an empty size from dividing by 0. At 3840 x 2160 a picture takes 33177600
    // bytes, so at most 16 are read ahead; the minimum of 3 holds even beyond the byte limit.
    const double bytes = std::max(1.0, static_cast<double>(asked.GetWidth()) * asked.GetHeight() * kBytesPerPixel);
    return std::max(static_cast<std::int32_t>(std::min(rate * GetMaxPreRollTime(), kMostBytes / bytes)),
                    kFewestBuffers);
}

void VideoPrefetchSource::CancelReadFrames() {
    mController->CancelReadsFor(this);
    // isQueued stays as it is: those frames come back through RecycleBuffer.
    for (std::size_t i = 0; i < mRingSize; ++i) mRing[i].isBeingRead = false;
}

void VideoPrefetchSource::Start(std::int64_t inFrame, std::int64_t inStep) {
    CancelReadFrames();
    PrefetchSource::Start(inFrame, inStep);
    mFilledFrames = 0;
}

void VideoPrefetchSource::Stop() {
    CancelReadFrames();
    PrefetchSource::Stop();
    mFilledFrames = 0;
}

void VideoPrefetchSource::RecycleBuffer(VideoFrame* inFrame) {
    if (inFrame) static_cast<RingFrame*>(inFrame)->isQueued = false;
}

/// Null while all frames are queued or being read.
VideoPrefetchSource::RingFrame* VideoPrefetchSource::TakeFrame() {
    for (std::size_t tried = 0; tried < mRingSize; ++tried) {
        RingFrame& frame = mRing[mRingPosition];
        mRingPosition = (mRingPosition + 1) % mRingSize;
        if (frame.isQueued || frame.isBeingRead) continue;
        frame.Reset();
        if (!frame.data || frame.data.use_count() > 1) frame.data = boost::make_shared<VideoFrameContent>();
        frame.isQueued = frame.isBeingRead = true;
        return &frame;
    }
    return nullptr;
}

/// Pictures in the queue would be read in their turn, also when they have passed. So there is never more than one.
bool VideoPrefetchSource::IsBusy() const {
    return mController->IsReadingQueue();
}

bool VideoPrefetchSource::HasReadsToCancel() const {
    return mController->HasAsyncReads();
}

/// Files of variable rate state a thousand pictures a second, and whoever looks for a place lets as many pass by. All
/// that can be shown are read.
std::int64_t VideoPrefetchSource::GetFramesPerRead(float inSpeed) const {
    // Backwards counts like forwards. 1000 pictures a second give 16 at normal speed, 25 give 3 at
    // eightfold speed and, as 0 is raised, 1 at normal speed.
    const double passing = boost::rational_cast<double>(mFrameRate) * std::abs(static_cast<double>(inSpeed));
    return std::max(static_cast<std::int64_t>(passing / kPicturesOnScreen), std::int64_t(1));
}

std::int64_t VideoPrefetchSource::GetNextFrame(VideoFrame** outFrame) {
    const VideoPrefetchController::Settings settings = mController->GetSettings();
    SetVideoFormat(settings.format);
    if (IsReady()) mController->FlushQueueIfDepthTooGreat(GetNumPrefetchBuffers());
    RingFrame* const frame = TakeFrame();
    // The position has not advanced yet, so the same picture is still due at the next call;
    // outFrame stays unwritten.
    if (!frame) return -1;
    const std::int64_t number = GetNextFrameNumber();
    const std::int64_t position =
        VideoPrefetchController::GetPositionOf(number, mFrameRate, settings.positionTimeScale);
    try {
        mController->ReadFrameAsync(
            number, mPositionOffset + position, frame,
            [this](int inResult, VideoFrame* inFrame) { OnVideoFrameRendered(inResult, inFrame); }, this);
    } catch (...) {  // whatever a reader throws, the next picture has its frame again
        frame->isQueued = frame->isBeingRead = false;
        throw;
    }
    // Reached only when the read was accepted; after a throw the number is not used up.
    UpdateFramePosition();
    *outFrame = frame;
    return number;
}

void VideoPrefetchSource::OnVideoFrameRendered(std::int32_t inResult, VideoFrame* inFrame) {
    auto* const frame = static_cast<RingFrame*>(inFrame);
    if (inResult != 0) {
        SendAbortPlaybackSignal(inResult);
    } else {
        UpdateLastFrameQueued(frame->frameNumber);
        IncrementRenderedFramesCounter();
        if (!IsReady()) CheckPreRollNotify(++mFilledFrames);
    }
    // Must come last: from here on TakeFrame may reset the frame, whose number was needed above. A
    // failed read frees it as well.
    frame->isBeingRead = false;
}

/// Pictures may come out of order.
void VideoPrefetchSource::UpdateLastFrameQueued(std::int64_t inFrame) {
    std::int64_t last = mLastFrameQueued;
    // When another thread was faster, the failed exchange loads its value into last and the
    // comparison is made anew.
    while (mLastFrameRead == -1 || (mSpeed < 0.0f ? inFrame < last : inFrame > last))
        if (mLastFrameQueued.compare_exchange_weak(last, inFrame)) return;
}

std::int64_t VideoPrefetchSource::GetSampleDuration() const {
    return mController->GetDuration();
}

void VideoPrefetchSource::UpdateDuration() {
    const std::int64_t timeScale = mController->GetPositionTimeScale();
    // A rational can't have 0 below; the former duration stays. Otherwise 96000 units at 48000 a
    // second are 2 seconds, at 25 pictures a second 50.
    if (timeScale == 0) return;
    SetDuration(boost::rational_cast<std::int64_t>(VideoFormat::Rate(GetSampleDuration(), timeScale) * mFrameRate));
}

VideoFormat VideoPrefetchSource::GetVideoFormat() const {
    const std::lock_guard lock(mFormatLock);
    return mFormat;
}

void VideoPrefetchSource::SetVideoFormat(const VideoFormat& inFormat) {
    const std::lock_guard lock(mFormatLock);
    mFormat = inFormat;
}

}  // namespace vtb
