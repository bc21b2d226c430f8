#include "vtbackend/PlayerSupport/VideoClipTrackPrefetchSource.h"

#include "vtbackend/multitrack/MultitrackSequence.h"
#include "vtbackend/multitrack/VideoClipTrack.h"
#include "vtbackend/multitrack/VideoPrefetchController.h"

namespace vtb {

VideoClipTrackPrefetchSource::VideoClipTrackPrefetchSource(const boost::intrusive_ptr<MultitrackSequence>& inDocument,
                                                           const boost::intrusive_ptr<VideoClipTrack>& inTrack,
                                                           std::int64_t inPositionOffset)
    : VideoPrefetchSource(inTrack->GetPrefetchController(), inPositionOffset), mDocument(inDocument) {
    if (mDocument) {
        mAudioChanged = mDocument->ConnectAudioChanged(
            [this](const AudioSequence::Ptr& inChanged, std::int64_t, std::int64_t, std::int64_t) {
                if (inChanged) UpdateDuration();
            });
    }
    UpdateDuration();
}

/// The document counts samples, the video track units of its own.
std::int64_t VideoClipTrackPrefetchSource::GetSampleDuration() const {
    const std::int64_t rate = mDocument ? mDocument->GetSampleRate() : 0;
    if (rate == 0) return 0;
    const std::int64_t duration = mDocument->GetDuration(), timeScale = GetController()->GetPositionTimeScale();
    return duration / rate * timeScale + duration % rate * timeScale / rate;
}

}  // namespace vtb
