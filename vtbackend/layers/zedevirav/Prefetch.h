/// Prefetch sources and the queues that read ahead from them.
#pragma once

#include "vtbackend/layers/vidavad/Locks.h"
#include "vtbackend/layers/vidavad/Text.h"
#include "vtbackend/layers/zedevirav/Frames.h"
#include "vtbackend/layers/zodedezezuriz/Audio.h"

#include <boost/function.hpp>
#include <boost/signals2.hpp>

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <memory>
#include <mutex>
#include <set>
#include <utility>
#include <vector>

namespace zedevirav {

/// Where a stream reads from: gives frames one after another, ahead of playback, in playing order.
///
/// A queue owns it and calls it on the reading threads, one at a time; so a start, a new range or speed never meets a
/// running GetNextFrame. Signals are raised on the main thread.
template <class T>
class PrefetchSource {
public:
    using ReadySignal = boost::signals2::signal<void(PrefetchSource*)>;
    using AbortSignal = boost::signals2::signal<void(PrefetchSource*, int)>;
    virtual ~PrefetchSource() = default;
    virtual void SetStartTime(std::int64_t inTime) { mStartTime = inTime; }
    virtual void SetActualStartTime(std::int64_t inTime) { mActualStartTime = inTime; }
    virtual void SetStartFrame(std::int64_t inFrame) { mStartFrame = inFrame; }
    virtual std::int64_t GetStartFrame() const { return mStartFrame; }
    virtual void SetEndTime(std::int64_t inTime) { mEndTime = inTime; }
    virtual void SetEndFrame(std::int64_t inFrame) { mEndFrame = inFrame; }
    virtual std::int64_t GetEndFrame() const { return mEndFrame; }
    virtual void SetLoopBackTime(std::int64_t inTime) { mLoopBackTime = inTime; }
    virtual void SetLoopBackFrame(std::int64_t inFrame) { mLoopBackFrame = inFrame; }
    virtual std::int64_t GetLoopBackFrame() const { return mLoopBackFrame; }
    virtual void SetSpeed(float inSpeed, std::int64_t inFrame);
    virtual void SetSpeed(float inSpeed);
    virtual void TickFrameNumber(std::int64_t& ioFrame, std::int64_t inStep);
    virtual int GetSpeedChangeFudgeFactor() const { return 2; }
    virtual void SetLooping(bool inLooping) { mLooping = inLooping; }
    virtual bool IsLooping() const { return mLooping; }
    virtual void SetPlaying(bool);
    virtual bool IsScrubbing() const { return mScrubbing; }
    virtual void SetScrubbing(bool inScrubbing) { mScrubbing = inScrubbing; }
    virtual bool IsPlaying() const { return mPlaying; }
    virtual void SetLastFrameRead(std::int64_t inFrame) { mLastFrameRead = inFrame; }
    virtual std::int64_t GetSamplesPerFrame() const { return mSamplesPerFrame; }
    virtual std::int64_t GetStepSize() const { return mStepSize; }
    virtual void SetStepSize(std::int64_t);
    virtual std::int64_t GetStepSizeChangedFrame() const { return mStepSizeChangedFrame; }
    virtual void SetDuration(std::int64_t inDuration) { mDuration = inDuration; }
    virtual std::int64_t GetDuration() const { return mDuration; }
    virtual std::int64_t GetDurationInFrames() const;
    virtual std::int64_t GetPlayRangeInFrames() const {
        return std::abs(GetEndFrame() - (IsLooping() ? GetLoopBackFrame() : GetStartFrame()));
    }
    virtual void Start(std::int64_t inFrame, std::int64_t inStep);
    virtual void Stop();
    virtual void CancelRender(const vidavad::utility::Guid&) {}
    virtual void CancelFrames(bool inReset, T inFrames);
    virtual std::int64_t GetNumSamplesAheadOfPlayback() const { return mNumPrefetchBuffers * mSamplesPerFrame; }
    virtual void ReAllocate(int, int) {}
    virtual void RecycleBuffer(T inFrame) = 0;
    /// The frame's number. -1: nothing now; when the next frame number has moved on all the same, that frame is silent.
    virtual std::int64_t GetNextFrame(T* outFrame) = 0;
    /// Whether the next frame would only wait for those that it reads already.
    virtual bool IsBusy() const { return false; }
    /// Whether frames that nobody wants any more may hold up others, until it starts anew.
    virtual bool HasReadsToCancel() const { return false; }
    /// Of so many frames one is enough, when they pass by at this speed.
    virtual std::int64_t GetFramesPerRead(float) const { return 1; }

    bool IsAsync() const { return mAsync; }
    bool IsReady() const { return mReady == 1; }
    std::int64_t GetNextFrameNumber() const { return mNextFrameNumber; }
    void SetNextFrameNumber(std::int64_t inFrame) { mNextFrameNumber = inFrame; }
    std::int64_t GetLastFrameQueued() const { return mLastFrameQueued; }
    void SetCurrentPlaybackFrame(std::int64_t inFrame) { mCurrentPlaybackFrame = inFrame; }
    std::int64_t GetFramesPerEntry() const { return mFramesPerEntry; }
    int GetNumPrefetchBuffers() const { return mNumPrefetchBuffers; }
    void SetNumBuffers(int inCount) { mNumPrefetchBuffers = mBuffersToFillBeforeReady = inCount; }
    int GetBuffersToFillBeforeReady() const { return mBuffersToFillBeforeReady; }
    void SetBuffersToFillBeforeReady(int inCount) {
        mBuffersToFillBeforeReady = inCount > 0 ? inCount : mNumPrefetchBuffers;
    }
    double GetMaxPreRollTime() const { return mMaxPreRollTime; }
    void SetMaxPreRollTime(double inSeconds) { mMaxPreRollTime = inSeconds; }
    std::uint64_t GetPreRollStartTimeStamp() const { return mPreRollStartTimeStamp; }
    void SetPreRollParameters(vidavad::threads::Gate*, std::int64_t inFrames);
    void CheckPreRollNotify(int inFrames) {
        if (mPreRollGate && inFrames >= mPreRollFrames) mPreRollGate->Open();
    }
    double GetAverageRenderTime() const { return mAverageRenderTime; }
    void IncrementRenderedFramesCounter() { ++mRenderedFrames; }
    void StartRenderTimer();
    void TakeRenderTimerSnapShot(int& outFrames, double& outSeconds);
    const PlayListData& GetPlayListData() const { return mPlayListData; }
    void SetPlayListData(const PlayListData&);
    bool HasPlayListRegions() const { return !mPlayListData.regions.empty(); }
    void ClearPlayListRegions();
    const PlayListRegion* GetCurrentPlayListRegion() const {  // null when none
        return mCurrentRegion < mPlayListData.regions.size() ? &mPlayListData.regions[mCurrentRegion] : nullptr;
    }
    void UpdateFramePosition();
    void SendSourceReadySignal();
    void SendAbortPlaybackSignal(int inCode) {
        CallWhileAlive([this, inCode] { mAbortPlaybackSignal(this, inCode); });
    }
    ReadySignal& GetSourceReadySignal() { return mSourceReadySignal; }
    AbortSignal& GetAbortPlaybackSignal() { return mAbortPlaybackSignal; }

protected:
    bool mAsync = false;
    std::int64_t mStartTime = 0, mActualStartTime = 0, mEndTime = 0, mLoopBackTime = 0;
    std::int64_t mStartFrame = 0, mEndFrame = 0, mLoopBackFrame = 0;
    bool mStarted = false, mPlaying = false, mScrubbing = false, mLooping = false;
    float mPreviousSpeed = 1.0f;
    std::atomic<float> mSpeed{1.0f};  // what is atomic here, other threads need when they complete a frame
    std::int64_t mCurrentFrame = 0, mNextFrameNumber = 0;
    std::atomic<std::int64_t> mLastFrameRead{-1}, mLastFrameQueued{-1};
    std::int64_t mStepSize = 1, mStepSizeChangedFrame = -1;
    std::int64_t mSamplesPerFrame = 0, mCurrentPlaybackFrame = 0;
    std::atomic<std::int64_t> mDuration{0};  // may follow a document on the main thread
    std::mutex mFramePositionLock;
    std::int32_t mNumPrefetchBuffers = 0, mBuffersToFillBeforeReady = 0;
    std::int64_t mFramesPerEntry = 0;
    PlayListData mPlayListData;
    std::size_t mCurrentRegion = 0;  // index; regions.size() when none
    ReadySignal mSourceReadySignal;
    AbortSignal mAbortPlaybackSignal;
    std::atomic<std::int32_t> mReady{0};
    double mMaxPreRollTime = 1.5;
    std::uint64_t mPreRollStartTimeStamp = 0;
    double mAverageRenderTime = 0.0;
    std::atomic<std::int32_t> mRenderedFrames{0};
    std::uint64_t mRenderTimerStart = 0;
    vidavad::threads::Gate* mPreRollGate = nullptr;
    std::int64_t mPreRollFrames = 0;
    vidavad::threads::Gate mPendingCancelGate{true};
    std::recursive_mutex mCancelLock;
    std::set<T> mPendingCancels;

private:
    std::int64_t FollowPlayList(std::int64_t inFrame);
    void MoveToStartRegion();
    void CallWhileAlive(boost::function<void()> inFunction);

    const std::shared_ptr<void> mAlive = std::make_shared<char>();
};

class AudioPrefetchSource : public PrefetchSource<AudioFrame*> {
public:
    const zodedezezuriz::AudioChannelLayout& GetChannelLayout() const { return mChannelLayout; }  // may be empty
    /// The same number for all who read from one drive; 0: nobody else does. Any thread; it must not ask the drive.
    virtual std::uint64_t GetDrive() const { return 0; }
    void RecycleBuffer(AudioFrame* inFrame) override { MemoryRecycler::RecycleAudioFrame(inFrame); }

protected:
    struct Recycler {
        void operator()(AudioFrame* inFrame) const { MemoryRecycler::RecycleAudioFrame(inFrame); }
    };
    using FramePtr = std::unique_ptr<AudioFrame, Recycler>;
    /// One for GetNextFrame to fill: the buffers hold anything.
    FramePtr TakeFrame(std::size_t inChannels) const;
    /// Fills in number and state, and moves on to the next number.
    std::int64_t HandOut(FramePtr inFrame, AudioFrame** outFrame);

    zodedezezuriz::AudioChannelLayout mChannelLayout;
};

template <class T>
using PrefetchSourceVector = std::vector<PrefetchSource<T>*>;  // the stream takes ownership

template <class T>
class PrefetchReader;

/// Holds the frames that one source has read ahead. The frames are read by threads of their own; the stream that the
/// queue belongs to says where playback stands.
///
/// RecycleAllBuffers, Flush and Clear all say that the media has changed. What has been read is heard until it has been
/// read anew.
template <class T>
class StreamPrefetchQueue {
public:
    explicit StreamPrefetchQueue(PrefetchSource<T>* inSource /* owned */);
    /// Ends reading and gives all frames back. When the source is in the middle of a long read, it ends after that.
    virtual ~StreamPrefetchQueue();
    StreamPrefetchQueue(const StreamPrefetchQueue&) = delete;
    StreamPrefetchQueue& operator=(const StreamPrefetchQueue&) = delete;

    std::int64_t GetSamplesPerFrame() const;
    std::int64_t GetNumFrames() const;  // frames it can hold
    PrefetchSource<T>* GetSource() const;
    /// Where on the timeline the media lies; everywhere at first. Only near it anything is asked of the source. Before
    /// a stream reads from it, which then has to know.
    void SetSpan(std::int64_t inStart, std::int64_t inEnd);
    void RecycleAllBuffers(bool) { Flush(); }
    void Flush();
    void Clear() { Flush(); }
    bool HasPlayListRegions() const;
    const PlayListData& GetPlayListData() const;

    const std::shared_ptr<PrefetchReader<T>>& GetReader() const { return mReader; }  // for the player library

private:
    const std::shared_ptr<PrefetchReader<T>> mReader;  // a thread may hold it for longer
};

class AudioStreamPrefetchQueue : public StreamPrefetchQueue<AudioFrame*> {
public:
    // The duration is the entry's, not the source's, which reading goes by; it and the flag are not looked at.
    AudioStreamPrefetchQueue(PrefetchSource<AudioFrame*>* inSource /* owned */, const zodedezezuriz::AudioFormat&,
                             std::int64_t inDuration, bool inFlag);

    std::size_t GetChannelCount() const { return mChannelCount; }  // that its frames may have

private:
    const std::size_t mChannelCount;
};

/// One entry of a stream. Deleting it ends reading.
template <class T, class Queue>
class PrefetchQueue {
public:
    explicit PrefetchQueue(std::shared_ptr<Queue> inQueue) : mQueue(std::move(inQueue)) {}
    const std::shared_ptr<Queue>& GetStreamQueue() const { return mQueue; }

private:
    const std::shared_ptr<Queue> mQueue;
};

class ScopedAudioBuffer {
public:
    ScopedAudioBuffer(std::size_t inChannels, std::size_t inSamples);
    ~ScopedAudioBuffer();
    ScopedAudioBuffer(const ScopedAudioBuffer&) = delete;
    ScopedAudioBuffer& operator=(const ScopedAudioBuffer&) = delete;
    float** GetBuffers() const { return mBuffers; }

private:
    std::size_t mAllocation = 0;
    float** const mBuffers;
};

}  // namespace zedevirav
