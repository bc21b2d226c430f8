#include "vtbackend/multitrack/TrackGroup.h"

#include <algorithm>

namespace vtb {

namespace {

bool IsCounted(const Track& inTrack, bool inCountHidden) {
    return inTrack.GetVisible() || (inCountHidden && inTrack.IsHideable());
}

}  // namespace

Track::Ptr TrackGroup::GetTrackAtIndex(std::int32_t inIndex) const {
    const auto found = mTracks.find(inIndex);
    return found == mTracks.end() ? nullptr : found->second;
}

Track::Ptr TrackGroup::GetTrackAtVisibleIndex(std::int32_t inPosition, bool inCountHidden) const {
    return GetTrackAtIndex(VisibleIndexToRealIndex(inPosition, inCountHidden));
}

Track::Ptr TrackGroup::GetTrackFromID(std::int32_t inID) const {
    if (inID == 0) return nullptr;
    const auto found = std::find_if(mTracks.begin(), mTracks.end(),
                                    [inID](const auto& inEntry) { return inEntry.second->GetID() == inID; });
    return found == mTracks.end() ? nullptr : found->second;
}

bool TrackGroup::InsertTrack(const Track::Ptr& inTrack, std::int32_t inIndex) {
    if (!inTrack || inIndex < 0 || inIndex > GetNumTracks()) return false;
    Track::Ptr moving = inTrack;
    for (std::int32_t index = inIndex; moving; ++index) {
        moving->SetIndex(index);
        mTracks[index].swap(moving);  // the one that stood here moves one place back
    }
    return true;
}

bool TrackGroup::RemoveTrack(std::int32_t inIndex) {
    if (mTracks.erase(inIndex) == 0) return false;
    UpdateTrackIndices();
    return true;
}

void TrackGroup::UpdateTrackIndices() {
    TrackMap renumbered;
    for (auto& [index, track] : mTracks) {
        const auto newIndex = static_cast<std::int32_t>(renumbered.size());
        track->SetIndex(newIndex);
        renumbered.emplace_hint(renumbered.end(), newIndex, track);
    }
    mTracks.swap(renumbered);
}

std::int32_t TrackGroup::GetNumVisibleTracks(bool inCountHidden) const {
    return static_cast<std::int32_t>(
        std::count_if(mTracks.begin(), mTracks.end(),
                      [inCountHidden](const auto& inEntry) { return IsCounted(*inEntry.second, inCountHidden); }));
}

std::int32_t TrackGroup::RealIndexToVisibleIndex(std::int32_t inIndex, bool inCountHidden) const {
    std::int32_t position = 0;
    for (const auto& [index, track] : mTracks) {
        if (!IsCounted(*track, inCountHidden)) continue;
        if (index == inIndex) return position;
        ++position;
    }
    return inIndex;
}

std::int32_t TrackGroup::VisibleIndexToRealIndex(std::int32_t inPosition, bool inCountHidden) const {
    std::int32_t position = 0;
    for (const auto& [index, track] : mTracks) {
        if (!IsCounted(*track, inCountHidden)) continue;
        if (position == inPosition) return index;
        ++position;
    }
    return inPosition;
}

}  // namespace vtb
