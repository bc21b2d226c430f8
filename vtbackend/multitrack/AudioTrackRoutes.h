#pragma once

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <cstddef>
#include <cstdint>
#include <map>
#include <set>
#include <vector>

namespace vtb {

class AudioTrack;

/// Who feeds whom among the tracks of a group, as it stood when this was made. Each question visits a track at most
/// once, however many ways lead to it, so sessions full of sends stay quick, and a loop ends.
class AudioTrackRoutes {
public:
    using TrackPtr = boost::intrusive_ptr<AudioTrack>;
    using Tracks = std::vector<TrackPtr>;
    using TrackSet = std::set<TrackPtr>;

    explicit AudioTrackRoutes(const Tracks& inTracks);

    /// Whether the first feeds the second; outSideChain: see AudioTrackGroup::IsUpStream.
    bool IsUpStream(const AudioTrack& inFrom, const AudioTrack& inTo, bool* outSideChain = nullptr) const;
    /// These, with all that are heard through them, or that they are heard through. Nothing is heard through a side
    /// chain.
    TrackSet WithFeeders(const TrackSet& inTracks) const;
    TrackSet WithFed(const TrackSet& inTracks) const;

private:
    struct Route {
        std::int32_t destination = 0;  ///< a track's id, not 0
        bool isSend = false;
        bool isSideChain = false;
    };
    using Routes = std::vector<Route>;
    using Marks = std::vector<bool>;  ///< one for each track
    using Steps = std::map<TrackPtr, Tracks>;

    static Routes GetRoutes(const AudioTrack& inTrack);
    bool Leads(const Routes& inRoutes, std::int32_t inTo, Marks& ioVisited, bool* outSideChain) const;
    static TrackSet Follow(const Steps& inSteps, TrackSet inTracks);

    const Tracks mTracks;
    std::map<std::int32_t, std::size_t> mPlaces;  ///< in mTracks, by id
    std::vector<Routes> mRoutes;
    Steps mFeeders;
    Steps mFed;
};

}  // namespace vtb
