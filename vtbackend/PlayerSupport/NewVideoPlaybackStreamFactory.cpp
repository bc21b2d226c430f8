#include "vtbackend/PlayerSupport/NewVideoPlaybackStreamFactory.h"

#include "vtbackend/multitrack/MultitrackSequence.h"
#include "vtbackend/multitrack/VideoClipTrack.h"
#include "vtbackend/multitrack/VideoPrefetchController.h"
#include "vtbackend/PlayerSupport/VideoClipTrackPrefetchSource.h"
#include "vtbackend/PlayerSupport/VideoPlaybackStream.h"

#include <memory>

namespace vtb::NewVideoPlaybackStreamFactory {

namespace {

StreamPtr MakeStream(std::unique_ptr<VideoPrefetchSource> inSource,
                     const VideoPrefetchSource::ControllerPtr& inController, std::int32_t inOverrideSampleRate,
                     std::int64_t inPositionOffset, const QueuePtr& inOuterQueue) {
    const VideoFormat::Rate rate = inController->GetVideoFormat().GetFrameRate();
    const StreamPtr stream(new VideoPlaybackStream(rate.numerator(), rate.denominator(), {inSource.release()},
                                                   inController, inPositionOffset, inOuterQueue));
    stream->SetOverridePlaybackSampleRate(inOverrideSampleRate);
    return stream;
}

}  // namespace

StreamPtr Create(const boost::intrusive_ptr<MultitrackSequence>& inDocument,
                 const boost::intrusive_ptr<VideoClipTrack>& inTrack, std::int32_t inOverrideSampleRate,
                 std::int64_t inPositionOffset, const QueuePtr& inOuterQueue) {
    if (!inTrack) return {};
    return MakeStream(std::make_unique<VideoClipTrackPrefetchSource>(inDocument, inTrack, inPositionOffset),
                      inTrack->GetPrefetchController(), inOverrideSampleRate, inPositionOffset, inOuterQueue);
}

StreamPtr Create(const boost::intrusive_ptr<VideoPrefetchController>& inController, std::int32_t inOverrideSampleRate,
                 std::int64_t inPositionOffset, const QueuePtr& inOuterQueue) {
    if (!inController) return {};
    return MakeStream(std::make_unique<VideoPrefetchSource>(inController, inPositionOffset), inController,
                      inOverrideSampleRate, inPositionOffset, inOuterQueue);
}

}  // namespace vtb::NewVideoPlaybackStreamFactory
