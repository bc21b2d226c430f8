#pragma once

#include "vtbackend/PlayerSupport/VideoPrefetchSource.h"

#include <boost/signals2.hpp>

namespace vtb {

class MultitrackSequence;
class VideoClipTrack;

/// The pictures of a session's video track, as long as the session.
class VideoClipTrackPrefetchSource final : public VideoPrefetchSource {
public:
    VideoClipTrackPrefetchSource(const boost::intrusive_ptr<MultitrackSequence>& inDocument,
                                 const boost::intrusive_ptr<VideoClipTrack>& inTrack, std::int64_t inPositionOffset);

    std::int64_t GetSampleDuration() const override;

private:
    const boost::intrusive_ptr<MultitrackSequence> mDocument;  ///< may be null
    boost::signals2::scoped_connection mAudioChanged;
};

}  // namespace vtb
