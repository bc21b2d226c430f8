#include "vtbackend/layers/zedevirav/StreamReading.h"
#include "vtbackend/layers/zedevirav/Streams.h"

#include <chrono>

namespace zedevirav {

namespace {

using Clock = std::chrono::steady_clock;
constexpr std::chrono::milliseconds kLongestWaitForPictures{100};

bool HasWaitedSince(Clock::time_point inTime) {
    return Clock::now() - inTime > kLongestWaitForPictures;
}

}  // namespace

struct VideoPlaybackStream::Source {
    explicit Source(PrefetchSource<VideoFrame*>* inSource)
        : queue(std::make_shared<StreamPrefetchQueue<VideoFrame*>>(inSource)) {}

    const std::shared_ptr<StreamPrefetchQueue<VideoFrame*>> queue;
    VideoFrame shown;
    boost::signals2::scoped_connection aborted;  // the source may end later than its queue
};

VideoPlaybackStream::VideoPlaybackStream(std::int64_t inTimeScale, std::int64_t inSampleSize,
                                         const PrefetchSourceVector<VideoFrame*>& inSources, std::int64_t inDuration) {
    SetTimeScale(inTimeScale);
    SetSampleSize(inSampleSize);
    SetDuration(inDuration);
    StreamReading<VideoFrame*>::Readers readers;
    for (PrefetchSource<VideoFrame*>* source : inSources) {
        Source& added = *mSources.emplace_back(std::make_unique<Source>(source));
        added.aborted = source->GetAbortPlaybackSignal().connect(
            [this](PrefetchSource<VideoFrame*>*, int) { mAbortedSignal(this); });
        readers.push_back(added.queue->GetReader());
    }
    GetReading().Exchange({}, readers);
}

VideoPlaybackStream::~VideoPlaybackStream() = default;

void VideoPlaybackStream::StartPending() {
    mAwaitedSince = Clock::now();
    PlaybackStreamTemplate::StartPending();
}

void VideoPlaybackStream::StartScrubbing() {
    mAwaitedSince = Clock::now();
    PlaybackStreamTemplate::StartScrubbing();
}

bool VideoPlaybackStream::AreSourcesReady() const {
    return PlaybackStreamTemplate::AreSourcesReady() || HasWaitedSince(mAwaitedSince);
}

/// A source that stops may cancel whatever its file still reads: also the single picture that is asked for next.
void VideoPlaybackStream::StopSynchronous() {
    PlaybackStreamTemplate::StopSynchronous();
    const auto since = Clock::now();
    ReadingThreads::Instance().WaitUntil([=, this] { return GetReading().IsAtRest() || HasWaitedSince(since); });
}

boost::function<void(bool)> VideoPlaybackStream::GetFlush() const {
    return [plan = GetReading().SharePlan()](bool inOnlyMissing) { inOnlyMissing ? plan->TryAgain() : plan->Renew(); };
}

bool VideoPlaybackStream::GetFrameBuffer(int inSource, std::int64_t inFrame, VideoFrame** outFrame) {
    if (inSource < 0 || static_cast<std::size_t>(inSource) >= mSources.size()) return false;
    Source& source = *mSources[static_cast<std::size_t>(inSource)];
    const PrefetchReader<VideoFrame*>& reader = *source.queue->GetReader();
    const auto pin = reader.GetFrame(reader.GetReadFrame(inFrame));
    const VideoFrame* const frame = pin ? pin.GetFrame() : nullptr;
    if (!frame || frame->state != 1) return false;
    // Its place is free for the next picture, however long this one is shown.
    source.shown.data = frame->data;
    source.shown.frameNumber = frame->frameNumber;
    source.shown.renderID = frame->renderID;
    source.shown.requestTimeStamp = frame->requestTimeStamp;
    source.shown.readTime = frame->readTime;
    source.shown.state = 1;
    *outFrame = &source.shown;
    return true;
}

}  // namespace zedevirav
