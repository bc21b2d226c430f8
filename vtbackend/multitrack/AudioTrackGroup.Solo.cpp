// Whom one hears alone.
//
// Kept is only which tracks the user has soloed himself. Who else shows a solo, and who is silenced, is worked out from
// that and from the routes as they are, anew after each change. So what is taken back leaves no trace.
#include "vtbackend/multitrack/AudioTrackGroup.h"
#include "vtbackend/multitrack/AudioClipTrack.h"
#include "vtbackend/multitrack/AudioTrackRoutes.h"
#include "vtbackend/multitrack/MasterTrack.h"
#include "vtbackend/multitrack/MetronomeTrack.h"

#include <algorithm>

namespace vtb {

/// With a bus all that feeds it is soloed, and with any track the buses through which it is heard. The metronome, which
/// is heard anyway, has no solo but its own: it is often hidden, and nobody would find what silences the others.
std::set<AudioTrack::Ptr> AudioTrackGroup::GetSoloedWith(const std::set<AudioTrackPtr>& inTracks) const {
    const AudioTrackRoutes routes(GetAudioTracks());
    auto heard = routes.WithFeeders(inTracks);
    if (!inTracks.contains(mMetronomeTrack)) heard.erase(mMetronomeTrack);
    return routes.WithFed(heard);
}

void AudioTrackGroup::FollowSolo() {
    const std::uint64_t run = ++mSoloRuns;
    const auto tracks = GetAudioTracks();
    std::set<AudioTrackPtr> soloed;
    for (const auto& track : tracks)
        if (track->HasOwnSolo()) soloed.insert(track);
    if (!soloed.empty()) soloed = GetSoloedWith(soloed);
    for (const auto& track : tracks) {
        const bool isSolo = soloed.contains(track);
        const bool isMuting = !soloed.empty() && !isSolo && !track->IsSoloSafe();
        if (track->IsMuting() != isMuting) track->SetMuting(isMuting);
        if (track->IsSolo() != isSolo) track->SetSolo(isSolo);
        if (mSoloRuns != run) return;  // who heard of it has changed something, and all has followed that
    }
}

std::int32_t AudioTrackGroup::GetNumSoloTracks() const {
    const auto tracks = GetAudioTracks();
    return static_cast<std::int32_t>(
        std::count_if(tracks.begin(), tracks.end(), [](const auto& inTrack) { return inTrack->IsSolo(); }));
}

std::int32_t AudioTrackGroup::GetNumSoloTracksExcluding(const AudioTrackPtr& inTrack) const {
    const auto tracks = GetAudioTracks();
    const auto related = inTrack ? GetSoloedWith({inTrack}) : std::set<AudioTrackPtr>();
    return static_cast<std::int32_t>(std::count_if(tracks.begin(), tracks.end(), [&](const auto& inOther) {
        return inOther->IsSolo() && !related.contains(inOther);
    }));
}

void AudioTrackGroup::SetTrackSolo(const AudioTrackPtr& inTrack, bool inSolo, bool inExclusive, bool inAllTracks) {
    if (inAllTracks) {
        for (const auto& track : GetAudioTracks()) track->SetOwnSolo(inSolo && track != mMetronomeTrack);
        return FollowSolo();
    }
    if (!inTrack) return;
    // While unrelated tracks are soloed too, an exclusive request always means this one.
    const bool solo = inSolo || (inExclusive && (!inTrack->IsSolo() || GetNumSoloTracksExcluding(inTrack) > 0));
    if (!inExclusive && inTrack->IsSolo() == solo) return inTrack->SetSolo(solo);  // who listens is told all the same
    if (solo) {
        if (inExclusive) {
            for (const auto& track : GetAudioTracks()) track->SetOwnSolo(false);
        }
        inTrack->SetOwnSolo(true);
    } else {
        UnSoloTrack(inTrack);
    }
    FollowSolo();
}

/// With all that feed it.
void AudioTrackGroup::UnSoloTrack(const AudioTrackPtr& inTrack) const {
    const AudioTrackRoutes routes(GetAudioTracks());
    const auto unsoloed = routes.WithFeeders({inTrack});
    // Who takes a track out of a bus that he has soloed goes on hearing the others in it.
    for (const auto& bus : routes.WithFed(unsoloed)) {
        if (!bus->HasOwnSolo()) continue;
        bus->SetOwnSolo(false);
        for (const auto& track : routes.WithFeeders({bus}))
            if (dynamic_cast<const AudioClipTrack*>(track.get())) track->SetOwnSolo(true);
    }
    for (const auto& track : unsoloed) track->SetOwnSolo(false);
}

/// Of a stored session only is known who showed a solo. The user's are those that no other one explains.
void AudioTrackGroup::UpdateForSoloStates() {
    const auto tracks = GetAudioTracks();
    const AudioTrackRoutes routes(tracks);
    std::set<AudioTrackPtr> explained{mMasterTrack};
    for (const auto& track : tracks) {
        if (!track->IsSolo()) continue;
        auto fed = routes.WithFed({track});
        fed.erase(track);
        explained.merge(fed);
    }
    for (const auto& track : tracks) track->SetOwnSolo(track->IsSolo() && !explained.contains(track));
    FollowSolo();
}

}  // namespace vtb
