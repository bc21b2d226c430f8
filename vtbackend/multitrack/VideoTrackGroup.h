#pragma once

#include "vtbackend/multitrack/TrackGroup.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <cstdint>

namespace vtb {

class VideoClipTrack;

/// The video tracks of a multitrack document.
class VideoTrackGroup : public TrackGroup {
public:
    using Ptr = boost::intrusive_ptr<VideoTrackGroup>;

    bool InsertVideoClipTrack(const boost::intrusive_ptr<VideoClipTrack>& inTrack, std::int32_t inIndex);
    boost::intrusive_ptr<VideoClipTrack> GetVideoClipTrack(std::int32_t inIndex) const;  ///< null when there is none

    /// With copies of all tracks and their clips.
    virtual Ptr Clone() const;
};

}  // namespace vtb
