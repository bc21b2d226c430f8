#pragma once

#include "vtbackend/layers/vidavad/RefCounting.h"
#include "vtbackend/multitrack/Track.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <cstdint>
#include <map>

namespace vtb {

/// The tracks of one kind in display order. They stand at 0, 1, 2 and so on without a gap, and each knows its place.
///
/// Some tracks are hidden. The operations on visible positions count the shown tracks only, or with inCountHidden also
/// those that the user has hidden; a hidden track that he cannot hide never counts.
///
/// Belongs to the thread that edits the document.
class TrackGroup : public vidavad::utility::RefCountedObject {
public:
    using TrackMap = std::map<std::int32_t, Track::Ptr>;

    TrackGroup() = default;
    TrackGroup(const TrackGroup& inOther) = default;  ///< holds the same tracks
    TrackGroup& operator=(const TrackGroup&) = delete;

    std::int32_t GetNumTracks() const { return static_cast<std::int32_t>(mTracks.size()); }
    Track::Ptr GetTrackAtIndex(std::int32_t inIndex) const;  ///< null when there is none, as for the next two
    Track::Ptr GetTrackAtVisibleIndex(std::int32_t inPosition, bool inCountHidden) const;
    Track::Ptr GetTrackFromID(std::int32_t inID) const;  ///< 0 names none
    TrackMap::const_iterator TrackBegin() const { return mTracks.begin(); }
    TrackMap::const_iterator TrackEnd() const { return mTracks.end(); }

    /// False for an index outside 0 to the count of tracks. The caller sees to it that the track is not in it yet.
    bool InsertTrack(const Track::Ptr& inTrack, std::int32_t inIndex);
    virtual bool RemoveTrack(std::int32_t inIndex);

    std::int32_t GetNumVisibleTracks(bool inCountHidden) const;
    /// Both give back what does not lead to a track that counts.
    std::int32_t RealIndexToVisibleIndex(std::int32_t inIndex, bool inCountHidden) const;
    std::int32_t VisibleIndexToRealIndex(std::int32_t inPosition, bool inCountHidden) const;

protected:
    /// Renumbers the tracks in their present order.
    void UpdateTrackIndices();
    TrackMap mTracks;
};

}  // namespace vtb
