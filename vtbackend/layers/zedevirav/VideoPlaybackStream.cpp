#include "vtbackend/layers/zedevirav/PrefetchReader.h"
#include "vtbackend/layers/zedevirav/Streams.h"

#include <algorithm>
#include <utility>

namespace zedevirav {

struct VideoPlaybackStream::Source {
    explicit Source(PrefetchSource<VideoFrame*>* inSource)
        : queue(std::make_shared<StreamPrefetchQueue<VideoFrame*>>(inSource)) {}

    const std::shared_ptr<StreamPrefetchQueue<VideoFrame*>> queue;
    PrefetchReader<VideoFrame*>::Pin shown;
};

VideoPlaybackStream::VideoPlaybackStream(std::int64_t inTimeScale, std::int64_t inSampleSize,
                                         const PrefetchSourceVector<VideoFrame*>& inSources, std::int64_t inDuration) {
    SetTimeScale(inTimeScale);
    SetSampleSize(inSampleSize);
    SetDuration(inDuration);
    for (PrefetchSource<VideoFrame*>* source : inSources) {
        source->GetAbortPlaybackSignal().connect([this](PrefetchSource<VideoFrame*>*, int) { mAbortedSignal(this); });
        mSources.push_back(std::make_unique<Source>(source));
        mSources.back()->queue->GetReader().SetPlan(&GetPlan());
    }
}

VideoPlaybackStream::~VideoPlaybackStream() = default;

bool VideoPlaybackStream::AreSourcesReady() const {
    return std::all_of(mSources.begin(), mSources.end(),
                       [](const auto& inSource) { return inSource->queue->GetReader().IsReady(); });
}

/// A source that stops may cancel whatever its file still reads: also the single picture that is asked for next.
void VideoPlaybackStream::StopSynchronous() {
    PlaybackStreamTemplate::StopSynchronous();
    ServiceThreads::ForReading().WaitUntil([this] {
        return std::none_of(mSources.begin(), mSources.end(),
                            [](const auto& inSource) { return inSource->queue->GetReader().HasWork(); });
    });
}

/// A picture that is late is left out, unless every one is wanted: then reading does not jump ahead.
bool VideoPlaybackStream::GetFrameBuffer(int inSource, std::int64_t inFrame, VideoFrame** outFrame) {
    if (inSource < 0 || static_cast<std::size_t>(inSource) >= mSources.size()) return false;
    Source& source = *mSources[static_cast<std::size_t>(inSource)];
    PrefetchReader<VideoFrame*>& reader = source.queue->GetReader();
    auto frame = reader.GetFrame(inFrame);
    reader.SetReadingFrame(inFrame);
    if (!frame) {
        if (mCorrects) reader.ReportMiss(inFrame);
        return false;
    }
    if (!frame.GetFrame() || frame.GetFrame()->state != 1) return false;
    source.shown = std::move(frame);
    *outFrame = source.shown.GetFrame();
    return true;
}

bool VideoPlaybackStream::UpdateFrameOnStopped() {
    return false;
}

void VideoPlaybackStream::RenderFrame(const boost::rational<std::int64_t>&, RenderCallback) {}

}  // namespace zedevirav
