#pragma once

#include "vtbackend/core/VideoFormat.h"
#include "vtbackend/FerroHost/MediaReader.h"
#include "vtbackend/layers/vidavad/Locks.h"
#include "vtbackend/layers/vidavad/RefCounting.h"
#include "vtbackend/layers/vidavad/Text.h"
#include "vtbackend/layers/zodedezezuriz/Video.h"

#include <boost/function.hpp>
#include <boost/signals2.hpp>
#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <atomic>
#include <cstdint>
#include <deque>
#include <memory>
#include <set>
#include <vector>

namespace zedevirav {
class VideoFrame;
}

namespace vtb {

class DeferredReadWorkUnit;

/// Reads the pictures of one video track ahead of playback. The reader delivers them asynchronously when it can; else
/// they are queued and read one at a time on a thread for computing.
///
/// Prefetch threads ask for frames, the main thread follows the track's clips with the setters, and the control side
/// cancels. The lock is never held while a reader or a callback runs.
///
/// After CancelFrameReads the frames are the caller's again. A read that the disk holds up for longer then touches
/// neither frame nor callback any more, only the frame's content, to which it holds a reference.
class VideoPrefetchController : public vidavad::utility::RefCountedObject {
public:
    using Ptr = boost::intrusive_ptr<VideoPrefetchController>;
    using ReaderPtr = boost::intrusive_ptr<MediaReader>;
    /// 0, also for a picture that can't be read, which is black; or -1 when the frame has no place for one.
    using ReadCallback = boost::function<void(int, zedevirav::VideoFrame*)>;

    /// Bits of the flags that come with the requested format.
    enum RequestFlags : std::int32_t {
        kRequest_SizeMask = 0xF,          ///< a part of the frame's size; with any of them the set quality counts
        kRequest_FullWhenBest = 0x10000,  ///< no flags at the two best qualities
        kRequest_NoPictures = 0x20000     ///< nothing is read: each frame is a no-op frame
    };

    /// What the track's clips and the viewer ask for, as it stood at one moment.
    struct Settings {
        VideoFormat format;
        VideoFormat requestedFormat;
        double scale = 1.0;  ///< of the film's size, that a viewer has chosen
        std::int32_t requestFlags = 0;
        zodedezezuriz::RenderQuality quality{4};
        std::int64_t positionTimeScale = 0;                           ///< position units a second
        ReaderPtr reader;                                             ///< null while the track has no video clip
        std::int64_t startTime = 0, endTime = 0, contentInPoint = 0;  ///< in position units
    };

    /// The middle of the time in which a picture is shown that counts from the start at this rate. There the film has
    /// what fits it best, wherever its clip lies.
    static std::int64_t GetPositionOf(std::int64_t inPicture, const VideoFormat::Rate& inRate,
                                      std::int64_t inPositionTimeScale);

    VideoPrefetchController(const VideoFormat& inFormat, std::int64_t inPositionTimeScale);
    VideoPrefetchController(const VideoPrefetchController&) = delete;
    VideoPrefetchController& operator=(const VideoPrefetchController&) = delete;
    ~VideoPrefetchController() override;

    /// Fills the frame for a position on the track. The callback comes at most once, on any thread, perhaps before this
    /// returns. The frame brings its VideoFrameContent. The receiver is whoever may cancel it without the others.
    virtual void ReadFrameAsync(std::int64_t inFrameNumber, std::int64_t inPosition, zedevirav::VideoFrame* ioFrame,
                                const ReadCallback& inCallback, const void* inReceiver = nullptr);
    /// No callback comes for what has been asked for. Waits at most a second for a running read or callback.
    virtual void CancelFrameReads();
    /// The same for one receiver. Others still get theirs.
    void CancelReadsFor(const void* inReceiver);
    virtual std::int32_t PendingReadCount() const;
    virtual void WaitForPendingQueueLevel(std::int32_t inLevel);
    /// When more than so many reads are queued, answers all but the oldest with no-op frames.
    virtual void FlushQueueIfDepthTooGreat(std::int32_t inDepth);
    /// Whether a picture that is asked for now would have to wait for others. Not for one that the reader doesn't come
    /// back from: after a second the next ones are read without it.
    bool IsReadingQueue() const;
    /// Whether the reader still has pictures to deliver in its own time.
    bool HasAsyncReads() const;

    Settings GetSettings() const;
    VideoFormat GetVideoFormat() const { return GetSettings().format; }
    void SetVideoFormat(const VideoFormat& inFormat) { Set(&Settings::format, inFormat); }
    void SetRequestedVideoFormat(const VideoFormat& inFormat, std::int32_t inFlags);
    /// The same, as a part of the film's size, also when another film takes its place. All who look at it see it so.
    void SetScale(double inScale, std::int32_t inFlags);
    bool HasViewers() const { return !mOutOfDate->empty(); }
    zodedezezuriz::RenderQuality GetVideoQuality() const { return GetSettings().quality; }
    void SetVideoQuality(zodedezezuriz::RenderQuality inQuality) { Set(&Settings::quality, inQuality); }
    std::int64_t GetPositionTimeScale() const { return GetSettings().positionTimeScale; }
    void SetPositionTimeScale(std::int64_t inUnitsPerSecond) { Set(&Settings::positionTimeScale, inUnitsPerSecond); }
    ReaderPtr GetMediaReader() const { return GetSettings().reader; }
    void SetMediaReader(const ReaderPtr& inReader);
    /// The clip to read from, in one step.
    void SetSource(const ReaderPtr& inReader, const VideoFormat& inFormat, std::int64_t inStartTime,
                   std::int64_t inEndTime, std::int64_t inContentInPoint);
    using OutOfDateSignal = boost::signals2::signal<void(bool inOnlyMissing)>;
    /// For whoever looks at the film: what has been read ahead is out of date. There is another clip to read from, it
    /// lies elsewhere, or another size was chosen; or only what could not be read may be there by now. Any thread.
    boost::signals2::connection ConnectOutOfDate(const OutOfDateSignal::slot_type& inSlot);
    std::int64_t GetStartTime() const { return GetSettings().startTime; }
    void SetStartTime(std::int64_t inTime) { Set(&Settings::startTime, inTime); }
    std::int64_t GetEndTime() const { return GetSettings().endTime; }
    void SetEndTime(std::int64_t inTime) { Set(&Settings::endTime, inTime); }
    std::int64_t GetContentInPoint() const { return GetSettings().contentInPoint; }
    void SetContentInPoint(std::int64_t inTime) { Set(&Settings::contentInPoint, inTime); }
    std::int64_t GetDuration() const;

private:
    using UnitPtr = boost::intrusive_ptr<DeferredReadWorkUnit>;
    enum class Picture { kBlack, kNoOp };

    template <class Value>
    void Set(Value Settings::*inSetting, const Value& inValue) {
        const vidavad::threads::ScLock lock(mLock);
        mSettings.*inSetting = inValue;
    }
    static void AnswerAtOnce(const vidavad::utility::Guid& inRenderID, std::int64_t inFrameNumber, Picture inPicture,
                             zedevirav::VideoFrame* ioFrame, const ReadCallback& inCallback);
    void ChangeRequest(const boost::function<void(Settings&)>& inChange);
    void StartAsyncRead(const UnitPtr& inUnit);
    void TakeBackAsyncReads();
    void OnAsyncVideoFrameRendered(const UnitPtr& inUnit, bool inDelivered);
    void QueueVideoFrameRead(const UnitPtr& inUnit);
    void StartReadTaskIfNeeded();
    bool IsReadStuck() const VT_REQUIRES(mLock);
    void LeaveReadBehind() VT_REQUIRES(mLock);
    void ProcessDeferredReads(std::uint64_t inTask);
    UnitPtr BeginNextRead(std::uint64_t inTask);
    void Deliver(const UnitPtr& inUnit, bool inMeasure, bool inIsMissing);
    void TryMissingAgainLater();
    void Finish(const UnitPtr& inUnit);
    void WaitForDeferredExecutionDone();

    const std::shared_ptr<OutOfDateSignal> mOutOfDate = std::make_shared<OutOfDateSignal>();
    const std::shared_ptr<std::atomic<bool>> mTriesAgain = std::make_shared<std::atomic<bool>>(false);  ///< soon
    const bool mShowReadTimes;  ///< in the frames' headers, for looking into slow playback

    mutable vidavad::threads::CheckedMutex mLock;
    Settings mSettings VT_GUARDED_BY(mLock);
    /// In the order of the requests; the first one is read now or next.
    std::deque<UnitPtr> mDeferredReads VT_GUARDED_BY(mLock);
    std::set<UnitPtr> mAsyncReads VT_GUARDED_BY(mLock);         ///< with the readers
    std::set<ReaderPtr> mReadersInFlight VT_GUARDED_BY(mLock);  ///< were handed one since the last cancel
    int mTakingBack VT_GUARDED_BY(mLock) = 0;                   ///< so many let readers do that just now
    std::vector<UnitPtr> mHeldReads VT_GUARDED_BY(mLock);       ///< begin when they have
    std::set<UnitPtr> mRunning VT_GUARDED_BY(mLock);            ///< on some thread that reads or answers them
    UnitPtr mUnitBeingRead VT_GUARDED_BY(mLock);                ///< by the present read task
    std::uint64_t mReadingSince VT_GUARDED_BY(mLock) = 0;       ///< HighPrecisionTime
    /// Number of the present one; earlier ones end when their read returns.
    std::uint64_t mReadTask VT_GUARDED_BY(mLock) = 0;
    bool mReadTaskRuns VT_GUARDED_BY(mLock) = false;
    int mReadTasks VT_GUARDED_BY(mLock) = 0;  ///< with the earlier ones that still read

    vidavad::threads::Gate mCancelledUnitsDone{true};
    vidavad::threads::Gate mQueueLevelChanged{true};
};

}  // namespace vtb
