/*
 * Gives typed access to the tracks that the base class keeps by index, and copies a group track by
 * track.
 */
#include "vtbackend/multitrack/VideoTrackGroup.h"

#include "vtbackend/multitrack/VideoClipTrack.h"

namespace vtb {

bool VideoTrackGroup::InsertVideoClipTrack(const VideoClipTrack::Ptr& inTrack, std::int32_t inIndex) {
    return InsertTrack(inTrack, inIndex);
}

VideoClipTrack::Ptr VideoTrackGroup::GetVideoClipTrack(std::int32_t inIndex) const {
    // A track of another type gives null too, through the cast.
    return boost::dynamic_pointer_cast<VideoClipTrack>(GetTrackAtIndex(inIndex));
}

VideoTrackGroup::Ptr VideoTrackGroup::Clone() const {
    const Ptr clone(new VideoTrackGroup);
    for (const auto& [index, track] : mTracks) {
        if (const auto* const video = dynamic_cast<const VideoClipTrack*>(track.get())) {
            // Passes the track's own index, not a running count: tracks 0 and 3 go in as 0 and 3.
            clone->InsertVideoClipTrack(video->Clone(), index);
        }
    }
    return clone;
}

}  // namespace vtb
