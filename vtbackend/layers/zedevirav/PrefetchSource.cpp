/*
 * Keeps track of which frame of a source comes next and moves that position on by step, direction,
 * loop and play list; it also holds the ready state, the render timing and the cancelling of
 * pending renders. HandOut numbers an audio frame and calls UpdateFramePosition, which runs
 * TickFrameNumber for step and loop and then FollowPlayList for jumps between regions. A tick can
 * change both the next frame number and the current region, so it runs under mFramePositionLock.
 */
#include "vtbackend/layers/vidavad/System.h"
#include "vtbackend/layers/zedevirav/Prefetch.h"
#include "vtbackend/layers/zedevirav/RealtimeMessage.h"

#include <algorithm>
#include <limits>
#include <memory>

namespace zedevirav {

namespace {

using Time = vidavad::utility::HighPrecisionTime;

double SecondsSince(std::uint64_t inStamp) {
    return Time::ConvertNanosToSeconds(Time::AbsoluteHostDeltaToNanos(Time::GetCurrentTime() - inStamp));
}

}  // namespace

// ---- Range, loop and speed

template <class T>
void PrefetchSource<T>::SetSpeed(float inSpeed) {
    // A repeated value returns early, so mPreviousSpeed keeps the last speed that really differed.
    if (inSpeed == mSpeed) return;
    mPreviousSpeed = mSpeed;
    mSpeed = inSpeed;
}

/// Only a change of speed can reverse the direction: a repeated value must not send the source back to frames that are
/// already queued.
template <class T>
void PrefetchSource<T>::SetSpeed(float inSpeed, std::int64_t inFrame) {
    // Worked out before the call below, which overwrites mSpeed.
    const bool changes = inSpeed != mSpeed;
    SetSpeed(inSpeed);
    // The product is negative only when the signs differ; a change to or from zero leaves the next
    // frame alone.
    if (!changes || inSpeed * mPreviousSpeed >= 0.0f) return;
    const std::lock_guard lock(mFramePositionLock);
    // mSpeed is already the new one, so this steps in the new direction: at frame 10, going from 1
    // to -1 makes 8 the next frame.
    TickFrameNumber(inFrame, 2);
    mNextFrameNumber = inFrame;
}

// ---- State

template <class T>
void PrefetchSource<T>::SetPlaying(bool inPlaying) {
    mPlaying = inPlaying;
    // Stopping does this as well as starting.
    if (HasPlayListRegions()) MoveToStartRegion();
}

template <class T>
void PrefetchSource<T>::Start(std::int64_t inFrame, std::int64_t inStep) {
    mStarted = true;
    mAverageRenderTime = 0.0;
    mStartFrame = mCurrentFrame = mNextFrameNumber = mStepSizeChangedFrame = mCurrentPlaybackFrame = inFrame;
    mStepSize = inStep;
    mLastFrameRead = -1;
    mLastFrameQueued = -1;
    mReady = 0;
    mPreRollStartTimeStamp = Time::GetCurrentTime();
    mRenderedFrames = 0;
    mRenderTimerStart = 0;
}

template <class T>
void PrefetchSource<T>::Stop() {
    mStarted = false;
    mReady = 0;
}

// ---- Frames

template <class T>
void PrefetchSource<T>::SetStepSize(std::int64_t inStep) {
    // The next frame already includes the old step, so only the difference is added: playing
    // forward from 10 with step 1, next is 11, and a new step of 4 makes it 14.
    mNextFrameNumber += inStep - mStepSize;
    mStepSize = inStep;
    mStepSizeChangedFrame = mNextFrameNumber;
}

template <class T>
std::int64_t PrefetchSource<T>::GetDurationInFrames() const {
    if (mSamplesPerFrame == 0) return 0;
    // The added one counts the begun frame: 1000 samples at 480 per frame give 3.08, so 3. An
    // exact 960 also gives 3.
    const double frames = static_cast<double>(GetDuration()) / static_cast<double>(mSamplesPerFrame) + 1.0;
    constexpr double kMost = 9.0e18;  // beyond it there is no such integer
    return frames < kMost ? static_cast<std::int64_t>(frames) : std::numeric_limits<std::int64_t>::max();
}

template <class T>
void PrefetchSource<T>::UpdateFramePosition() {
    const std::lock_guard lock(mFramePositionLock);
    mCurrentFrame = mNextFrameNumber;
    TickFrameNumber(mNextFrameNumber, mStepSize);
}

// Takes no lock itself; the callers hold mFramePositionLock. A speed of zero counts as backwards.
template <class T>
void PrefetchSource<T>::TickFrameNumber(std::int64_t& ioFrame, std::int64_t inStep) {
    std::int64_t frame = ioFrame;
    if (mSpeed > 0.0f) {
        frame += inStep;
        // Keeps the overshoot: in a loop from 10 to 19, 18 plus 3 is 21 and becomes 11. Backwards,
        // 11 minus 3 is 8 and becomes 18.
        if (frame > GetEndFrame() && IsLooping()) frame += GetLoopBackFrame() - GetEndFrame() - 1;
    } else {
        frame -= inStep;
        if (frame < GetLoopBackFrame() && IsLooping())
            frame += 1 + GetEndFrame() - GetLoopBackFrame();
        else if (frame < 0)
            frame = 0;
    }
    ioFrame = FollowPlayList(frame);
}

// ---- Play list

template <class T>
std::int64_t PrefetchSource<T>::FollowPlayList(std::int64_t inFrame) {
    std::vector<PlayListRegion>& regions = mPlayListData.regions;
    if (mCurrentRegion >= regions.size()) return inFrame;
    PlayListRegion& region = regions[mCurrentRegion];
    // Region bounds are in samples, and the end frame still belongs to the region. With an end
    // frame of 200, frame 202 is 2 over and lands on the second frame of wherever playback goes
    // next.
    const std::int64_t over = inFrame - region.end / GetSamplesPerFrame();
    if (over <= 0) return inFrame;
    if (region.repeatCount > 1) {
        inFrame = region.start / GetSamplesPerFrame() - 1 + over;
        // With a repeatCount of 3, the first two passes return to the start and the third goes on
        // to the next region, with the count reset for another visit.
        if (++region.repeatsPlayed != region.repeatCount) return inFrame;
        region.repeatsPlayed = 0;
    }
    if (++mCurrentRegion == regions.size() && IsLooping() && mPlayListData.loopRegion >= 0)
        mCurrentRegion = static_cast<std::size_t>(mPlayListData.loopRegion);
    if (mCurrentRegion >= regions.size()) return inFrame;
    return regions[mCurrentRegion].start / GetSamplesPerFrame() - 1 + over;
}

template <class T>
void PrefetchSource<T>::MoveToStartRegion() {
    const std::int32_t start = mPlayListData.startRegion;
    // A negative start selects the index behind the last region, which FollowPlayList takes as no
    // region at all.
    mCurrentRegion = start < 0 ? mPlayListData.regions.size() : static_cast<std::size_t>(start);
}

template <class T>
void PrefetchSource<T>::SetPlayListData(const PlayListData& inData) {
    mPlayListData = inData;
    MoveToStartRegion();
}

template <class T>
void PrefetchSource<T>::ClearPlayListRegions() {
    mPlayListData = {};
    mCurrentRegion = 0;
}

// ---- Pre-roll and readiness

template <class T>
void PrefetchSource<T>::SetPreRollParameters(vidavad::threads::Gate* inGate, std::int64_t inFrames) {
    mPreRollGate = inGate;
    mPreRollFrames = inFrames;
}

/// The main thread may come to the posted function after the source is gone.
template <class T>
void PrefetchSource<T>::CallWhileAlive(boost::function<void()> inFunction) {
    MainThread::CallFunction([alive = std::weak_ptr<void>(mAlive), function = std::move(inFunction)] {
        if (alive.lock()) function();
    });
}

template <class T>
void PrefetchSource<T>::SendSourceReadySignal() {
    // Set at once on the calling thread, while the signal follows later on the main thread; Stop
    // may have cleared it by then.
    mReady = 1;
    CallWhileAlive([this] { mSourceReadySignal(this); });
}

// ---- Render timer

template <class T>
void PrefetchSource<T>::StartRenderTimer() {
    int frames;
    double seconds;
    // The results are dropped; the call is for mAverageRenderTime, which must be worked out before
    // the counters restart.
    TakeRenderTimerSnapShot(frames, seconds);
    mRenderedFrames = 0;
    mRenderTimerStart = Time::GetCurrentTime();
}

template <class T>
void PrefetchSource<T>::TakeRenderTimerSnapShot(int& outFrames, double& outSeconds) {
    outFrames = mRenderedFrames;
    outSeconds = SecondsSince(mRenderTimerStart);
    mAverageRenderTime = outFrames == 0 ? 0.0 : outSeconds / outFrames;
}

// ---- Cancelling

template <class T>
void PrefetchSource<T>::CancelFrames(bool inReset, T inFrames) {
    if (!mAsync) return;
    const std::lock_guard lock(mCancelLock);
    for (std::int32_t i = 0; i < mNumPrefetchBuffers; ++i) {
        const T frame = inFrames + i;
        // State 1 is what HandOut gives a delivered frame, so such a frame has no render to
        // cancel.
        if (frame->renderID != vidavad::utility::Guid{} && frame->state != 1) {
            CancelRender(frame->renderID);
            frame->cancelled = 1;
            frame->state = 0;
            mPendingCancels.insert(frame);
        }
        if (inReset) frame->Reset();
    }
    if (inReset)
        mPendingCancels.clear();
    else
        mPendingCancelGate.Close();
    // After a reset the set is empty, so the gate opens; otherwise it stays closed as long as the
    // set holds a frame.
    if (mPendingCancels.empty()) mPendingCancelGate.Open();
}

// ---- Audio

auto AudioPrefetchSource::TakeFrame(std::size_t inChannels) const -> FramePtr {
    return FramePtr(MemoryRecycler::GetAudioFrame(inChannels, static_cast<std::size_t>(mSamplesPerFrame)));
}

// Takes over the frame and passes its ownership on to the caller as a raw pointer. The number is
// read first because UpdateFramePosition moves mNextFrameNumber on.
std::int64_t AudioPrefetchSource::HandOut(FramePtr inFrame, AudioFrame** outFrame) {
    const std::int64_t number = mNextFrameNumber;
    UpdateFramePosition();
    inFrame->frameNumber = number;
    inFrame->state = 1;
    *outFrame = inFrame.release();
    return number;
}

// The template's members are defined in this source file, so other files can link only against the
// types instantiated here.
template class PrefetchSource<AudioFrame*>;
template class PrefetchSource<VideoFrame*>;

}  // namespace zedevirav
