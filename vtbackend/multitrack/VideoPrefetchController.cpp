#include "vtbackend/multitrack/VideoPrefetchController.h"

#include "vtbackend/core/DebugFlags.h"
#include "vtbackend/core/ThreadUtils.h"
#include "vtbackend/FerroHost/VideoFrameContent.h"
#include "vtbackend/layers/vidavad/Debug.h"
#include "vtbackend/layers/vidavad/Failures.h"
#include "vtbackend/layers/vidavad/System.h"
#include "vtbackend/layers/zedevirav/Frames.h"

#include <boost/rational.hpp>
#include <boost/smart_ptr/shared_ptr.hpp>

#include <algorithm>

using vidavad::utility::Guid;
using vidavad::utility::HighPrecisionTime;
using zedevirav::VideoFrame;
using zodedezezuriz::RenderQuality;

namespace vtb {

namespace {

constexpr std::int32_t kLongestWaitForRead = 1000;  // milliseconds
constexpr int kMostReadTasks = 2;                   // each may keep a thread that others need
constexpr std::int32_t kQueueLevelPoll = 20;        // milliseconds
constexpr RenderQuality kBestQualities[] = {RenderQuality(4), RenderQuality(5)};
constexpr RenderQuality kDefaultQuality = kBestQualities[0];

std::int32_t GetFrameIndex(const VideoPrefetchController::Settings& inSettings, std::int64_t inPosition) {
    const std::int64_t time = inSettings.contentInPoint - inSettings.startTime + inPosition;
    const VideoFormat::Rate& rate = inSettings.format.GetFrameRate();
    return static_cast<std::int32_t>(time * rate.numerator() / (rate.denominator() * inSettings.positionTimeScale));
}

/// Tells the reader what the following reads are to deliver.
void PrepareReader(const VideoPrefetchController::Settings& inSettings) {
    const bool best =
        std::find(std::begin(kBestQualities), std::end(kBestQualities), inSettings.quality) != std::end(kBestQualities);
    const bool ignoreFlags = best && (inSettings.requestFlags & VideoPrefetchController::kRequest_FullWhenBest) != 0;
    const std::int32_t flags = ignoreFlags ? 0 : inSettings.requestFlags;
    const bool reduced = (flags & VideoPrefetchController::kRequest_SizeMask) != 0;
    inSettings.reader->SetVideoQuality(reduced ? inSettings.quality : kDefaultQuality);
    inSettings.reader->SetRequestedVideoFormat(inSettings.requestedFormat, flags);
}

double SecondsSince(std::uint64_t inTimeStamp) {
    return HighPrecisionTime::ConvertTimeStampToSeconds(HighPrecisionTime::GetCurrentTime() - inTimeStamp);
}

}  // namespace

/// One picture that was asked for and is not there yet. The controller's lock guards the flag; the frame is the
/// caller's, and gone once the flag is set.
class DeferredReadWorkUnit : public vidavad::utility::RefCountedObject {
public:
    VideoPrefetchController::ReaderPtr reader;
    VideoFormat format;
    std::int32_t frameIndex = 0;
    VideoFrame* frame = nullptr;
    boost::shared_ptr<VideoFrameContent> content;
    VideoPrefetchController::ReadCallback callback;
    const void* receiver = nullptr;
    VideoFrame target;  ///< for a reader that works asynchronously, and may draw after it has been cancelled
    bool cancelled = false;

    bool Read() const {
        try {
            content->ReserveBuffer(format);
            return reader->ReadVideoFrame(frameIndex, content.get());
        } catch (...) {  // there is no memory for it, or a format plug-in throws whatever it likes
            vidavad::debug::TraceFailure("A picture could not be read");
            return false;
        }
    }
};

std::int64_t VideoPrefetchController::GetPositionOf(std::int64_t inPicture, const VideoFormat::Rate& inRate,
                                                    std::int64_t inPositionTimeScale) {
    const std::int64_t rate = inRate.numerator();
    return rate == 0 ? 0 : inRate.denominator() * (2 * inPicture + 1) * inPositionTimeScale / (2 * rate);
}

VideoPrefetchController::VideoPrefetchController(const VideoFormat& inFormat, std::int64_t inPositionTimeScale)
    : mShowReadTimes(GetDebugDatabaseFlag(vidavad::debug::DebugDatabase::Instance(), "EnableDogEars", false)) {
    mSettings.format = inFormat;
    mSettings.requestedFormat = inFormat;
    mSettings.quality = kDefaultQuality;
    mSettings.positionTimeScale = inPositionTimeScale;
}

VideoPrefetchController::~VideoPrefetchController() {
    VideoPrefetchController::CancelFrameReads();
}

void VideoPrefetchController::ReadFrameAsync(std::int64_t inFrameNumber, std::int64_t inPosition, VideoFrame* ioFrame,
                                             const ReadCallback& inCallback, const void* inReceiver) {
    const auto content = ioFrame ? boost::dynamic_pointer_cast<VideoFrameContent>(ioFrame->data) : nullptr;
    if (!content) return inCallback(-1, ioFrame);

    const Settings settings = GetSettings();
    if (!settings.reader || inPosition < settings.startTime || inPosition >= settings.endTime ||
        settings.positionTimeScale == 0) {
        return AnswerAtOnce(Guid(), inFrameNumber, Picture::kBlack, ioFrame, inCallback);
    }
    const Guid renderID = Guid::CreateUnique();
    if ((settings.requestFlags & kRequest_NoPictures) != 0) {
        return AnswerAtOnce(renderID, inFrameNumber, Picture::kNoOp, ioFrame, inCallback);
    }
    PrepareReader(settings);

    const UnitPtr unit(new DeferredReadWorkUnit);
    unit->reader = settings.reader;
    unit->format = settings.requestedFormat;
    unit->frameIndex = GetFrameIndex(settings, inPosition);
    unit->frame = ioFrame;
    unit->content = content;
    unit->callback = inCallback;
    unit->receiver = inReceiver;
    unit->target.data = ioFrame->data;
    ioFrame->Reset();
    ioFrame->renderID = renderID;
    ioFrame->frameNumber = inFrameNumber;
    ioFrame->requestTimeStamp = HighPrecisionTime::GetCurrentTime();
    if (settings.reader->CanReadVideoAsync())
        StartAsyncRead(unit);
    else
        QueueVideoFrameRead(unit);
}

void VideoPrefetchController::AnswerAtOnce(const Guid& inRenderID, std::int64_t inFrameNumber, Picture inPicture,
                                           VideoFrame* ioFrame, const ReadCallback& inCallback) {
    auto& content = static_cast<VideoFrameContent&>(*ioFrame->data);
    if (inPicture == Picture::kNoOp) {
        content.SetNoOpFrame();
    } else {
        content.SetBlackFrame();
    }
    ioFrame->renderID = inRenderID;
    ioFrame->frameNumber = inFrameNumber;
    ioFrame->requestTimeStamp = HighPrecisionTime::GetCurrentTime();
    ioFrame->state = 1;
    inCallback(0, ioFrame);
}

/// What the reader doesn't take is queued.
void VideoPrefetchController::StartAsyncRead(const UnitPtr& inUnit) {
    {
        const vidavad::threads::ScLock lock(mLock);
        if (inUnit->cancelled) return;
        mAsyncReads.insert(inUnit);
        if (mTakingBack > 0) return mHeldReads.push_back(inUnit);
    }
    bool started = false, isCancelled = false;
    try {
        started = inUnit->reader->ReadVideoFrameAsync(
            inUnit->frameIndex, &inUnit->target, [self = Ptr(this), inUnit](int, VideoFrame* inDelivered) {
                self->OnAsyncVideoFrameRendered(inUnit, inDelivered != nullptr);
            });
    } catch (...) {  // whatever a reader throws
        vidavad::debug::TraceFailure("A picture can't be read beside others");
    }
    {
        const vidavad::threads::ScLock lock(mLock);
        isCancelled = inUnit->cancelled;
        if (started)
            mReadersInFlight.insert(inUnit->reader);
        else if (mAsyncReads.erase(inUnit) > 0)  // else the reader has answered all the same, or nobody waits any more
            mDeferredReads.push_back(inUnit);    // whoever cancels finds it in one place or the other
    }
    if (!started) return StartReadTaskIfNeeded();
    if (isCancelled) TakeBackAsyncReads();  // just before the reader knew of it
}

/// A reader can only take back all that it has. So it does when nobody waits for any of it, and what is asked for
/// meanwhile comes to it afterwards.
void VideoPrefetchController::TakeBackAsyncReads() {
    std::set<ReaderPtr> readers;
    {
        const vidavad::threads::ScLock lock(mLock);
        if (!mAsyncReads.empty()) return;
        readers.swap(mReadersInFlight);
        ++mTakingBack;
    }
    for (const auto& reader : readers) {
        try {
            reader->CancelPendingVideoReads();
        } catch (...) {  // what it then still delivers is for nobody
            vidavad::debug::TraceFailure("Pictures could not be taken back");
        }
    }
    std::vector<UnitPtr> held;
    {
        const vidavad::threads::ScLock lock(mLock);
        if (--mTakingBack == 0) held.swap(mHeldReads);
    }
    for (const UnitPtr& unit : held) StartAsyncRead(unit);
}

void VideoPrefetchController::OnAsyncVideoFrameRendered(const UnitPtr& inUnit, bool inDelivered) {
    {
        const vidavad::threads::ScLock lock(mLock);
        if (mAsyncReads.erase(inUnit) == 0) return;  // nobody waits for it, or not for this reader any more
        mRunning.insert(inUnit);
    }
    Deliver(inUnit, mShowReadTimes, !inDelivered);
    Finish(inUnit);
}

void VideoPrefetchController::QueueVideoFrameRead(const UnitPtr& inUnit) {
    {
        const vidavad::threads::ScLock lock(mLock);
        mDeferredReads.push_back(inUnit);
    }
    StartReadTaskIfNeeded();
}

void VideoPrefetchController::StartReadTaskIfNeeded() {
    std::uint64_t task = 0;
    {
        const vidavad::threads::ScLock lock(mLock);
        if (IsReadStuck()) LeaveReadBehind();
        if (mReadTaskRuns || mDeferredReads.empty() || mReadTasks == kMostReadTasks) return;
        mReadTaskRuns = true;
        ++mReadTasks;
        task = ++mReadTask;
    }
    ThreadUtils::CallAsynchronously([self = Ptr(this), task] { self->ProcessDeferredReads(task); });
}

bool VideoPrefetchController::IsReadStuck() const {
    return mUnitBeingRead && !mUnitBeingRead->cancelled && mReadTasks < kMostReadTasks &&
           SecondsSince(mReadingSince) * 1000 > kLongestWaitForRead;
}

/// Its task ends when the read returns.
void VideoPrefetchController::LeaveReadBehind() {
    std::erase(mDeferredReads, mUnitBeingRead);
    mUnitBeingRead.reset();
    ++mReadTask;
    mReadTaskRuns = false;
}

bool VideoPrefetchController::IsReadingQueue() const {
    const vidavad::threads::ScLock lock(mLock);
    return !mDeferredReads.empty() && !IsReadStuck();
}

bool VideoPrefetchController::HasAsyncReads() const {
    const vidavad::threads::ScLock lock(mLock);
    return !mAsyncReads.empty();
}

void VideoPrefetchController::ProcessDeferredReads(std::uint64_t inTask) {
    while (const UnitPtr unit = BeginNextRead(inTask)) {
        const bool isMissing = !unit->Read();
        Deliver(unit, true, isMissing);
        Finish(unit);
    }
    {
        const vidavad::threads::ScLock lock(mLock);
        --mReadTasks;
    }
    StartReadTaskIfNeeded();  // there may have been too many before
}

/// Null when the task has nothing more to do.
VideoPrefetchController::UnitPtr VideoPrefetchController::BeginNextRead(std::uint64_t inTask) {
    const vidavad::threads::ScLock lock(mLock);
    if (inTask != mReadTask) return nullptr;
    mReadTaskRuns = !mDeferredReads.empty();
    if (!mReadTaskRuns) return nullptr;
    mUnitBeingRead = mDeferredReads.front();
    mReadingSince = HighPrecisionTime::GetCurrentTime();
    mRunning.insert(mUnitBeingRead);
    return mUnitBeingRead;
}

/// Hands the frame back with its picture, unless it has been cancelled. What can't be read is black.
void VideoPrefetchController::Deliver(const UnitPtr& inUnit, bool inMeasure, bool inIsMissing) {
    if (inIsMissing) inUnit->content->SetBlackFrame();
    {
        const vidavad::threads::ScLock lock(mLock);
        if (inUnit->cancelled) return;
        VideoFrame& frame = *inUnit->frame;
        if (inMeasure) frame.readTime = SecondsSince(frame.requestTimeStamp);
        if (mShowReadTimes && frame.data) {
            auto& header = *static_cast<zodedezezuriz::VideoFrameHeader*>(frame.data->GetVideoFrameHeader());
            header.readTimeMilliseconds = static_cast<std::uint32_t>(frame.readTime * 1000);
        }
        frame.isMissing = inIsMissing;
        frame.state = 1;
    }
    if (inIsMissing) TryMissingAgainLater();
    try {
        inUnit->callback(0, inUnit->frame);
    } catch (...) {  // the next ones are for others, and the reader's thread knows nothing of it
        vidavad::debug::TraceFailure("A picture could not be shown");
    }
}

/// Whoever still looks at them then asks for them again.
void VideoPrefetchController::TryMissingAgainLater() {
    constexpr std::uint32_t kPause = 1000;  // milliseconds
    if (mTriesAgain->exchange(true)) return;
    const std::weak_ptr<OutOfDateSignal> perhapsGone = mOutOfDate;
    vidavad::threads::AsyncCallFromMainThread(
        [perhapsGone, triesAgain = mTriesAgain] {
            *triesAgain = false;  // first: what fails from now on is tried once more
            if (const auto outOfDate = perhapsGone.lock()) (*outOfDate)(true);
        },
        kPause);
}

void VideoPrefetchController::Finish(const UnitPtr& inUnit) {
    {
        const vidavad::threads::ScLock lock(mLock);
        mRunning.erase(inUnit);
        if (mUnitBeingRead == inUnit) mUnitBeingRead.reset();
        const auto queued = std::find(mDeferredReads.begin(), mDeferredReads.end(), inUnit);
        if (queued != mDeferredReads.end()) mDeferredReads.erase(queued);
        const bool waiting =
            std::any_of(mRunning.begin(), mRunning.end(), [](const UnitPtr& inOther) { return inOther->cancelled; });
        if (!waiting) mCancelledUnitsDone.Open();
    }
    mQueueLevelChanged.Open();
}

void VideoPrefetchController::CancelFrameReads() {
    CancelReadsFor(nullptr);
}

void VideoPrefetchController::CancelReadsFor(const void* inReceiver) {
    std::vector<UnitPtr> cancelled;  // they and their readers may end here, so outside the lock
    {
        const vidavad::threads::ScLock lock(mLock);
        const auto cancel = [&](const UnitPtr& inUnit) {
            if (inReceiver && inUnit->receiver != inReceiver) return false;
            inUnit->cancelled = true;
            cancelled.push_back(inUnit);
            return true;
        };
        std::erase_if(mDeferredReads, cancel);
        std::erase_if(mAsyncReads, cancel);
        if (std::count_if(mRunning.begin(), mRunning.end(), cancel) > 0) mCancelledUnitsDone.Close();
    }
    TakeBackAsyncReads();
    WaitForDeferredExecutionDone();
}

/// After the time-out nobody waits for the cancelled reads any longer, and what has been queued since gets a task of
/// its own.
void VideoPrefetchController::WaitForDeferredExecutionDone() {
    if (mCancelledUnitsDone.PassThrough(kLongestWaitForRead)) return;
    static vidavad::debug::TraceSite site("VtLog.Plug-in", 5);
    if (site.Enabled()) site.Write("DeferredReads exit timeout");
    {
        const vidavad::threads::ScLock lock(mLock);
        std::erase_if(mRunning, [](const UnitPtr& inUnit) { return inUnit->cancelled; });
        if (mUnitBeingRead && mUnitBeingRead->cancelled) LeaveReadBehind();
        mCancelledUnitsDone.Open();
    }
    StartReadTaskIfNeeded();
}

std::int32_t VideoPrefetchController::PendingReadCount() const {
    std::set<ReaderPtr> readers;
    std::uint64_t count = 0;
    {
        const vidavad::threads::ScLock lock(mLock);
        readers = mReadersInFlight;
        count = mDeferredReads.size() + mHeldReads.size();
    }
    for (const auto& reader : readers) count += reader->GetNumPendingVideoReads();
    return static_cast<std::int32_t>(count);
}

void VideoPrefetchController::WaitForPendingQueueLevel(std::int32_t inLevel) {
    while (PendingReadCount() > inLevel) {
        mQueueLevelChanged.Close();
        mQueueLevelChanged.PassThrough(kQueueLevelPoll);  // asynchronous reads end without opening it
    }
}

void VideoPrefetchController::FlushQueueIfDepthTooGreat(std::int32_t inDepth) {
    std::vector<UnitPtr> flushed;
    {
        const vidavad::threads::ScLock lock(mLock);
        if (mDeferredReads.size() < 2 || static_cast<std::int64_t>(mDeferredReads.size()) <= inDepth) return;
        flushed.assign(mDeferredReads.begin() + 1, mDeferredReads.end());
        mDeferredReads.resize(1);
        mRunning.insert(flushed.begin(), flushed.end());
    }
    for (const auto& unit : flushed) {
        unit->content->SetNoOpFrame();
        Deliver(unit, false, false);
        Finish(unit);
    }
}

VideoPrefetchController::Settings VideoPrefetchController::GetSettings() const {
    const vidavad::threads::ScLock lock(mLock);
    return mSettings;
}

void VideoPrefetchController::SetRequestedVideoFormat(const VideoFormat& inFormat, std::int32_t inFlags) {
    ChangeRequest([&](Settings& outSettings) {
        outSettings.requestedFormat = inFormat;
        outSettings.requestFlags = inFlags;
    });
}

void VideoPrefetchController::SetScale(double inScale, std::int32_t inFlags) {
    ChangeRequest([&](Settings& outSettings) {
        outSettings.scale = inScale;
        outSettings.requestedFormat = outSettings.format;
        outSettings.requestedFormat.Scale(inScale);
        outSettings.requestFlags = inFlags;
    });
}

void VideoPrefetchController::ChangeRequest(const boost::function<void(Settings&)>& inChange) {
    {
        const vidavad::threads::ScLock lock(mLock);
        const Settings before = mSettings;
        inChange(mSettings);
        if (before.requestedFormat == mSettings.requestedFormat && before.requestFlags == mSettings.requestFlags)
            return;
    }
    (*mOutOfDate)(false);
}

void VideoPrefetchController::SetMediaReader(const ReaderPtr& inReader) {
    ReaderPtr reader = inReader;  // the old one ends outside the lock
    {
        const vidavad::threads::ScLock lock(mLock);
        mSettings.reader.swap(reader);
    }
    (*mOutOfDate)(false);
}

void VideoPrefetchController::SetSource(const ReaderPtr& inReader, const VideoFormat& inFormat,
                                        std::int64_t inStartTime, std::int64_t inEndTime,
                                        std::int64_t inContentInPoint) {
    ReaderPtr reader = inReader;
    {
        const vidavad::threads::ScLock lock(mLock);
        mSettings.reader.swap(reader);
        if (!(mSettings.format == inFormat)) {
            mSettings.requestedFormat = inFormat;
            mSettings.requestedFormat.Scale(mSettings.scale);
        }
        mSettings.format = inFormat;
        mSettings.startTime = inStartTime;
        mSettings.endTime = inEndTime;
        mSettings.contentInPoint = inContentInPoint;
    }
    (*mOutOfDate)(false);
}

boost::signals2::connection VideoPrefetchController::ConnectOutOfDate(const OutOfDateSignal::slot_type& inSlot) {
    return mOutOfDate->connect(inSlot);
}

std::int64_t VideoPrefetchController::GetDuration() const {
    const Settings settings = GetSettings();
    return settings.endTime - settings.startTime;
}

}  // namespace vtb
