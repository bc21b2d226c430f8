#include "vtbackend/layers/zedevirav/StreamReading.h"
#include "vtbackend/layers/zedevirav/Streams.h"

#include <algorithm>
#include <utility>

namespace zedevirav {

struct VideoPlaybackStream::Source {
    explicit Source(PrefetchSource<VideoFrame*>* inSource)
        : queue(std::make_shared<StreamPrefetchQueue<VideoFrame*>>(inSource)) {}

    const std::shared_ptr<StreamPrefetchQueue<VideoFrame*>> queue;
    PrefetchReader<VideoFrame*>::Pin shown;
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
    GetReading().SetReaders(std::move(readers));
}

VideoPlaybackStream::~VideoPlaybackStream() = default;

/// A source that stops may cancel whatever its file still reads: also the single picture that is asked for next.
void VideoPlaybackStream::StopSynchronous() {
    PlaybackStreamTemplate::StopSynchronous();
    ReadingThreads::Instance().WaitUntil([this] { return GetReading().IsAtRest(); });
}

bool VideoPlaybackStream::GetFrameBuffer(int inSource, std::int64_t inFrame, VideoFrame** outFrame) {
    if (inSource < 0 || static_cast<std::size_t>(inSource) >= mSources.size()) return false;
    Source& source = *mSources[static_cast<std::size_t>(inSource)];
    auto frame = source.queue->GetReader()->GetFrame(inFrame);
    if (!frame || !frame.GetFrame() || frame.GetFrame()->state != 1) return false;
    source.shown = std::move(frame);
    *outFrame = source.shown.GetFrame();
    return true;
}

bool VideoPlaybackStream::UpdateFrameOnStopped() {
    return false;
}

void VideoPlaybackStream::RenderFrame(const boost::rational<std::int64_t>&, RenderCallback) {}

}  // namespace zedevirav
