// What the solo of one track does to the others.
//
// Solo follows the signal: with a track, all that feed it and all that it feeds are soloed, so it is heard the way it
// sounds in the mix. Whatever is neither soloed nor safe from solo is silenced.
#include "vtbackend/multitrack/AudioTrackGroup.h"
#include "vtbackend/multitrack/AudioClipTrack.h"
#include "vtbackend/multitrack/AudioTrackRoutes.h"
#include "vtbackend/multitrack/MasterTrack.h"

#include <algorithm>
#include <utility>

namespace vtb {

namespace {

bool IsSoloed(const AudioTrack::Ptr& inTrack) {
    return inTrack->IsSolo();
}

/// With all that it feeds.
void SetBusSolo(const AudioTrack::Ptr& inTrack, const AudioTrackRoutes& inRoutes) {
    if (inTrack->IsSolo()) return;
    inTrack->SetSolo(true);
    if (!inTrack->IsMute() && inTrack->IsMuting()) inTrack->SetMuting(false);
    for (const auto& fed : inRoutes.GetFed(*inTrack)) SetBusSolo(fed, inRoutes);
}

/// Releases a bus whose feeders are all unsoloed by now. One that nothing feeds was soloed for itself and stays so.
bool TryUnSoloBus(const AudioTrack::Ptr& inBus, const std::vector<AudioTrack::Ptr>& inFeeders) {
    if (!inBus->IsSolo() || inFeeders.empty() || std::any_of(inFeeders.begin(), inFeeders.end(), IsSoloed))
        return false;
    inBus->SetSolo(false);
    return true;
}

}  // namespace

std::int32_t AudioTrackGroup::GetNumSoloTracks() const {
    const auto tracks = GetAudioTracks();
    return static_cast<std::int32_t>(std::count_if(tracks.begin(), tracks.end(), IsSoloed));
}

std::int32_t AudioTrackGroup::GetNumSoloTracksExcluding(const AudioTrackPtr& inTrack) const {
    const auto tracks = GetAudioTracks();
    const AudioTrackRoutes routes(tracks);
    return static_cast<std::int32_t>(std::count_if(tracks.begin(), tracks.end(), [&](const AudioTrackPtr& inOther) {
        return inOther->IsSolo() && inOther != inTrack &&
               !(inTrack && (routes.IsUpStream(*inOther, *inTrack) || routes.IsUpStream(*inTrack, *inOther)));
    }));
}

void AudioTrackGroup::CarrySoloAlong(const AudioTrackPtr& inTrack, const AudioTrackPtr& inDestination) {
    if (!inDestination) return;
    if (inTrack->IsSolo()) {
        SetBusSolo(inDestination, AudioTrackRoutes(GetAudioTracks()));
    } else if (inDestination->IsSolo()) {
        SetTrackSolo(inTrack, true, false, false);
    }
}

void AudioTrackGroup::SetTrackSolo(const AudioTrackPtr& inTrack, bool inSolo, bool inExclusive, bool inAllTracks) {
    if (inAllTracks) {
        for (const auto& track : GetAudioTracks()) {
            if (track->IsSolo() != inSolo) track->SetSolo(inSolo);
            track->SetMuting(false);
        }
        return;
    }
    if (!inTrack) return;
    // While unrelated tracks are soloed too, an exclusive request always means this one.
    const bool solo = inSolo || (inExclusive && (!inTrack->IsSolo() || GetNumSoloTracksExcluding(inTrack) > 0));
    const AudioTrackRoutes routes(GetAudioTracks());
    if (!(solo ? SoloTrack(inTrack, inExclusive, routes) : UnSoloTrack(inTrack, routes))) return;
    ReleaseUnfedBuses(routes);
    MuteUnsoloedTracks();
}

/// False when it was soloed already.
bool AudioTrackGroup::SoloTrack(const AudioTrackPtr& inTrack, bool inExclusive,
                                const AudioTrackRoutes& inRoutes) const {
    const bool wasSolo = inTrack->IsSolo();
    if (!wasSolo || !inExclusive) inTrack->SetSolo(true);
    if (wasSolo && !inExclusive) return false;
    for (const auto& other : GetAudioTracks()) {
        if (other == inTrack) continue;
        bool sideChain = false;
        const bool related =
            inRoutes.IsUpStream(*inTrack, *other, &sideChain) || inRoutes.IsUpStream(*other, *inTrack, &sideChain);
        if (related && !other->IsSolo() && !sideChain) other->SetSolo(true);
        if (!related && other->IsSolo() && inExclusive) other->SetSolo(false);
    }
    return true;
}

/// False when it was not soloed.
bool AudioTrackGroup::UnSoloTrack(const AudioTrackPtr& inTrack, const AudioTrackRoutes& inRoutes) const {
    const bool wasSolo = inTrack->IsSolo();
    inTrack->SetSolo(false);
    if (!wasSolo) return false;
    for (const auto& feeder : inRoutes.GetFeeders(*inTrack)) {
        if (feeder != inTrack && feeder->IsSolo()) feeder->SetSolo(false);
    }
    return true;
}

void AudioTrackGroup::ReleaseUnfedBuses(const AudioTrackRoutes& inRoutes) const {
    std::vector<std::pair<AudioTrackPtr, std::vector<AudioTrackPtr>>> buses;
    for (const auto& track : GetAudioTracks()) {
        if (!track->IsSolo() || dynamic_cast<const AudioClipTrack*>(track.get())) continue;
        buses.emplace_back(track, inRoutes.GetFeeders(*track));
    }
    // In a chain of buses each one that goes can release the next.
    bool released = true;
    while (released) {
        released = false;
        for (const auto& [bus, feeders] : buses) released |= TryUnSoloBus(bus, feeders);
    }
}

void AudioTrackGroup::MuteUnsoloedTracks() const {
    const bool anySolo = GetNumSoloTracks() > 0;
    for (const auto& track : GetAudioTracks()) {
        const bool muting = anySolo && !track->IsSoloSafe() && !track->IsSolo();
        if (!anySolo || track->IsMuting() != muting) track->SetMuting(muting);
    }
}

void AudioTrackGroup::UpdateForSoloStates() {
    const std::int32_t soloCount = GetNumSoloTracks();
    const bool anySolo = soloCount > 1 || (soloCount == 1 && !mMasterTrack->IsSolo());
    for (const auto& track : GetAudioTracks()) {
        if (!anySolo) track->SetSolo(false);
        if (!anySolo || track != mMasterTrack) {
            track->SetMuting(anySolo && !track->IsSolo() && !track->IsSoloSafe());
        }
    }
}

}  // namespace vtb
