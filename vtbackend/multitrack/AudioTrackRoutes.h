#pragma once

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <cstddef>
#include <cstdint>
#include <map>
#include <vector>

namespace vtb {

class AudioTrack;

/// Who feeds whom among the tracks of a group, as it stood when this was made. Each question visits a track at most
/// once, however many ways lead to it, so sessions full of sends stay quick, and a loop ends.
class AudioTrackRoutes {
public:
    using Tracks = std::vector<boost::intrusive_ptr<AudioTrack>>;

    explicit AudioTrackRoutes(const Tracks& inTracks);

    /// Whether the first feeds the second; outSideChain: see AudioTrackGroup::IsUpStream.
    bool IsUpStream(const AudioTrack& inFrom, const AudioTrack& inTo, bool* outSideChain = nullptr) const;
    /// All that feed the track, and all that it feeds; in the order of the group.
    Tracks GetFeeders(const AudioTrack& inTrack) const;
    Tracks GetFed(const AudioTrack& inTrack) const;

private:
    struct Route {
        std::int32_t destination = 0;  ///< a track's id, not 0
        bool isSend = false;
        bool isSideChain = false;
    };
    using Routes = std::vector<Route>;
    using Marks = std::vector<bool>;  ///< one for each track

    static Routes GetRoutes(const AudioTrack& inTrack);
    bool Leads(const Routes& inRoutes, std::int32_t inTo, Marks& ioVisited, bool* outSideChain) const;
    Tracks GetReached(std::int32_t inFromID, const std::vector<std::vector<std::size_t>>& inSteps) const;

    const Tracks mTracks;
    std::map<std::int32_t, std::size_t> mPlaces;  ///< in mTracks, by id
    std::vector<Routes> mRoutes;
    std::vector<std::vector<std::size_t>> mFeeders;
    std::vector<std::vector<std::size_t>> mFed;
};

}  // namespace vtb
