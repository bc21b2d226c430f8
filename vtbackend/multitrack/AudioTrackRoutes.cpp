#include "vtbackend/multitrack/AudioTrackRoutes.h"

#include "vtbackend/MixingEngine/outputs/AudioSendComponent.h"
#include "vtbackend/multitrack/AudioTrack.h"

namespace vtb {

AudioTrackRoutes::AudioTrackRoutes(const Tracks& inTracks) : mTracks(inTracks) {
    for (std::size_t place = 0; place < mTracks.size(); ++place) {
        mPlaces.emplace(mTracks[place]->GetID(), place);  // of equal ids the first one counts
        mRoutes.push_back(GetRoutes(*mTracks[place]));
    }
    for (std::size_t place = 0; place < mTracks.size(); ++place) {
        for (const Route& route : mRoutes[place]) {
            const auto destination = mPlaces.find(route.destination);
            if (destination == mPlaces.end() || route.isSideChain) continue;
            mFeeders[mTracks[destination->second]].push_back(mTracks[place]);
            mFed[mTracks[place]].push_back(mTracks[destination->second]);
        }
    }
}

/// In the order in which they are followed: the sends, then the output.
AudioTrackRoutes::Routes AudioTrackRoutes::GetRoutes(const AudioTrack& inTrack) {
    Routes routes;
    for (std::int32_t i = 0; i < inTrack.GetMaxSends(); ++i) {
        const std::int32_t destination = inTrack.GetSendDestTrackID(i);
        if (destination == AudioTrack::kNoTrack) continue;
        routes.push_back({destination, true, inTrack.GetAudioSendComponent(i)->GetSideChainComponent() != nullptr});
    }
    if (inTrack.GetOutputTrackID() != AudioTrack::kNoTrack)
        routes.push_back({inTrack.GetOutputTrackID(), false, false});
    return routes;
}

bool AudioTrackRoutes::IsUpStream(const AudioTrack& inFrom, const AudioTrack& inTo, bool* outSideChain) const {
    if (outSideChain) *outSideChain = false;
    Marks visited(mTracks.size());
    return Leads(GetRoutes(inFrom), inTo.GetID(), visited, outSideChain);
}

/// Only a way along sends can end in a side chain, so what lies behind an output is asked without outSideChain.
bool AudioTrackRoutes::Leads(const Routes& inRoutes, std::int32_t inTo, Marks& ioVisited, bool* outSideChain) const {
    for (const Route& route : inRoutes) {
        bool* const sideChain = route.isSend ? outSideChain : nullptr;
        if (route.destination == inTo) {
            if (sideChain) *sideChain = route.isSideChain;
            return true;
        }
        const auto next = mPlaces.find(route.destination);
        if (next == mPlaces.end() || ioVisited[next->second]) continue;
        ioVisited[next->second] = true;
        if (Leads(mRoutes[next->second], inTo, ioVisited, sideChain)) return true;
    }
    return false;
}

AudioTrackRoutes::TrackSet AudioTrackRoutes::WithFeeders(const TrackSet& inTracks) const {
    return Follow(mFeeders, inTracks);
}

AudioTrackRoutes::TrackSet AudioTrackRoutes::WithFed(const TrackSet& inTracks) const {
    return Follow(mFed, inTracks);
}

AudioTrackRoutes::TrackSet AudioTrackRoutes::Follow(const Steps& inSteps, TrackSet inTracks) {
    Tracks open(inTracks.begin(), inTracks.end());
    while (!open.empty()) {
        const auto steps = inSteps.find(open.back());
        open.pop_back();
        if (steps == inSteps.end()) continue;
        for (const TrackPtr& next : steps->second)
            if (inTracks.insert(next).second) open.push_back(next);
    }
    return inTracks;
}

}  // namespace vtb
