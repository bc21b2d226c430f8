/*
 * Keeps the markers sorted by start in mMarkers, while mPlaces remembers the map entry of each, so
 * that a marker can be found by identity even after its start has changed. Adding and removing
 * update both maps and the registration of mCallback together, then raise one signal for the whole
 * batch. A marker that is changed directly calls back into OnMarkerChanged, which moves its entry
 * before it raises mMarkerChanged. Traversals and bulk changes work on lists outside the map,
 * because entries may move or vanish on the way.
 */
#include "vtbackend/Markers/MarkerContainer.h"

#include "vtbackend/layers/vidavad/Config.h"

#include <boost/make_shared.hpp>

#include <algorithm>
#include <iterator>
#include <optional>

namespace vtb {

MarkerContainer::MarkerContainer()
    : mCallback(boost::make_shared<Marker::ChangedCallback>(
          [this](const Marker::Ptr& inMarker, std::int64_t inOldStart) { OnMarkerChanged(inMarker, inOldStart); })) {}

MarkerContainer::~MarkerContainer() {
    // The callback holds a plain pointer to this container, and markers may outlive it. Clear
    // unregisters the callback from each marker, and still raises the removal signal if there were
    // any.
    Clear();
}

void MarkerContainer::AddMarkers(const MarkerVector& inMarkers) {
    MarkerVector added;
    // The predicate does the adding, and what it accepts is what gets told. A marker that stands
    // twice in the list is added and reported once.
    std::copy_if(inMarkers.begin(), inMarkers.end(), std::back_inserter(added),
                 [this](const Marker::Ptr& inMarker) { return DoAddMarker(inMarker); });
    if (!added.empty()) mMarkersAdded(added);
}

void MarkerContainer::RemoveMarkers(const MarkerVector& inMarkers) {
    MarkerVector removed;
    std::copy_if(inMarkers.begin(), inMarkers.end(), std::back_inserter(removed),
                 [this](const Marker::Ptr& inMarker) { return DoRemoveMarker(inMarker); });
    if (!removed.empty()) mMarkersRemoved(removed);
}

bool MarkerContainer::DoAddMarker(const Marker::Ptr& inMarker) {
    if (HasMarker(inMarker)) return false;
    // The multimap puts a new entry behind those with the same start, which gives the order of
    // arrival. The marker must not be null.
    mPlaces[inMarker.get()] = mMarkers.emplace(inMarker->GetStart(), inMarker);
    inMarker->AddMarkerChangedCallback(mCallback);
    return true;
}

bool MarkerContainer::DoRemoveMarker(const Marker::Ptr& inMarker) {
    const auto found = MarkerFind(inMarker);
    if (found == mMarkers.end()) return false;
    mMarkers.erase(found);
    mPlaces.erase(inMarker.get());
    inMarker->RemoveMarkerChangedCallback(mCallback);
    return true;
}

// Looks up by pointer, not by start: while a change is being told, the key in mMarkers may still
// be the old start.
MarkerContainer::MarkerMap::iterator MarkerContainer::MarkerFind(const Marker::Ptr& inMarker) {
    const auto place = mPlaces.find(inMarker.get());
    return place == mPlaces.end() ? mMarkers.end() : place->second;
}

MarkerContainer::MarkerMap::const_iterator MarkerContainer::MarkerFindConst(const Marker::Ptr& inMarker) const {
    return const_cast<MarkerContainer*>(this)->MarkerFind(inMarker);
}

/// A callback before ours may have moved the marker again, or removed it: only an entry that is out of place is moved.
void MarkerContainer::OnMarkerChanged(const Marker::Ptr& inMarker, std::int64_t) {
    const auto place = mPlaces.find(inMarker.get());
    // Compares with the present start, not with the old one that was passed. If an earlier
    // callback moves a marker on from 250 to 300, the inner notification has already filed it
    // under 300, and the outer one finds nothing to move.
    if (place != mPlaces.end() && place->second->first != inMarker->GetStart()) {
        // Erasing invalidates only this entry's iterator, so the other places stay valid; this one
        // is replaced at once.
        mMarkers.erase(place->second);
        place->second = mMarkers.emplace(inMarker->GetStart(), inMarker);
    }
    mMarkerChanged(inMarker);
}

// Questions

MarkerContainer::MarkerVector MarkerContainer::GetAllMarkers() const {
    MarkerVector markers;
    for (const auto& [start, marker] : mMarkers) markers.push_back(marker);
    return markers;
}

MarkerContainer::MarkerVector MarkerContainer::FindMarkers(std::int64_t inStart) const {
    MarkerVector markers;
    const auto [begin, end] = mMarkers.equal_range(inStart);
    for (auto entry = begin; entry != end; ++entry) markers.push_back(entry->second);
    return markers;
}

MarkerContainer::MarkerVector MarkerContainer::FindMarkersThatStartInRange(std::int64_t inStart,
                                                                           std::int64_t inEnd) const {
    MarkerVector markers;
    // With a start beyond the end, the first iterator could lie behind the last, and the loop
    // would run past it.
    if (inStart >= inEnd) return markers;
    const auto end = mMarkers.lower_bound(inEnd);
    for (auto entry = mMarkers.lower_bound(inStart); entry != end; ++entry) markers.push_back(entry->second);
    return markers;
}

MarkerContainer::MarkerVector MarkerContainer::FindMarkersThatOverlapRange(std::int64_t inStart,
                                                                           std::int64_t inEnd) const {
    MarkerVector markers = FindMarkersThatStartInRange(inStart, inEnd);
    // Lengths are not indexed, so each earlier marker is looked at. For a range from 100, a marker
    // at 50 with length 50 ends at 100 and stays out; with length 51 it reaches in.
    const auto end = mMarkers.lower_bound(inStart);
    for (auto entry = mMarkers.begin(); entry != end; ++entry) {
        if (entry->second->GetStart() + entry->second->GetLength() > inStart) markers.push_back(entry->second);
    }
    return markers;
}

std::int64_t MarkerContainer::FindTimeOfNextMarker(std::int64_t inTime, std::int64_t inLimit, bool inIncludeEnds,
                                                   Marker::Ptr& outMarker) const {
    outMarker = nullptr;
    // No whole position lies between the time and the limit: with limit 100, time 98 can still
    // find 99, but time 99 can't.
    if (inTime >= inLimit - 1) return -1;
    std::int64_t nearest = inLimit;
    // Accepts only what is strictly nearer than the best so far, so of two boundaries at one
    // position the first offered wins. The starting value of nearest keeps out the limit itself.
    const auto offer = [&](std::int64_t inBoundary, const Marker::Ptr& inMarker) {
        if (inBoundary <= inTime || inBoundary >= nearest) return;
        nearest = inBoundary;
        outMarker = inMarker;
    };
    const auto next = mMarkers.upper_bound(inTime);
    if (next != mMarkers.end() && (!inIncludeEnds || next->first > 0)) offer(next->first, next->second);
    // Only ranges that have begun can end before the next start. From 100, with a range at 50 of
    // length 80 and a next start at 150, the result is 130 and the range's marker.
    for (auto entry = mMarkers.lower_bound(0); inIncludeEnds && entry != mMarkers.end() && entry->first <= inTime;
         ++entry)
        offer(entry->first + entry->second->GetLength(), entry->second);
    return outMarker ? nearest : -1;
}

std::int64_t MarkerContainer::FindTimeOfPreviousMarker(std::int64_t inTime, bool inIncludeEnds,
                                                       Marker::Ptr& outMarker) const {
    outMarker = nullptr;
    if (inTime <= 1) return -1;
    // Offers must be greater than this: 0 shuts out a boundary at 0 when ends count, -1 lets it in
    // otherwise.
    std::int64_t nearest = inIncludeEnds ? 0 : -1;
    const auto offer = [&](std::int64_t inBoundary, const Marker::Ptr& inMarker) {
        if (inBoundary >= inTime || inBoundary <= nearest) return;
        nearest = inBoundary;
        outMarker = inMarker;
    };
    const auto begin = mMarkers.lower_bound(0), here = mMarkers.lower_bound(inTime);
    // The entry before here has the latest start below the time. The comparison makes sure that
    // there is one, and that it isn't negative.
    if (begin != here) offer(std::prev(here)->first, std::prev(here)->second);
    // A later start doesn't mean a later end, so each range is offered. Before 200, a range at 50
    // of length 100 gives 150 and beats a start at 120; one that reaches 200 or beyond is refused
    // by offer.
    for (auto entry = begin; inIncludeEnds && entry != here; ++entry)
        offer(entry->first + entry->second->GetLength(), entry->second);
    return outMarker ? nearest : -1;
}

void MarkerContainer::Traverse(Visitor inVisitFunc, bool inSkipSameStart, bool inAlwaysMore) const {
    VIDAVAD_INPUT_CONTRACT(inVisitFunc != 0);
    const MarkerVector markers = GetAllMarkers();
    // Empty at first, so that no start value, not even a negative one, is taken for a repetition.
    std::optional<std::int64_t> previous;
    for (const Marker::Ptr& marker : markers) {
        // The copied list keeps the markers alive, but a visitor may have taken this one out of
        // the container.
        if (!HasMarker(marker)) continue;
        const std::int64_t start = marker->GetStart();
        if (!inSkipSameStart || start != previous) inVisitFunc(marker, inAlwaysMore || marker != markers.back());
        previous = start;
    }
}

void MarkerContainer::TraverseAtTime(Visitor inVisitFunc, std::int64_t inStart) const {
    VIDAVAD_INPUT_CONTRACT(inVisitFunc != 0);
    const MarkerVector markers = GetAllMarkers();
    for (const Marker::Ptr& marker : markers) {
        // The start is read when the marker's turn comes: one that a visitor has moved away is
        // passed over, and one moved here is visited if it is still ahead.
        if (marker->GetStart() == inStart && HasMarker(marker)) inVisitFunc(marker, marker != markers.back());
    }
}

// Changes

void MarkerContainer::Shift(const MarkerVector& inMarkers, std::int64_t inDistance) {
    for (const Marker::Ptr& marker : inMarkers) {
        // Each call comes back through OnMarkerChanged, which files the marker anew and raises
        // mMarkerChanged for it. Markers that this container doesn't hold are left alone.
        if (HasMarker(marker)) marker->SetStartAndLength(marker->GetStart() + inDistance, marker->GetLength(), false);
    }
}

bool MarkerContainer::EnforceMarkerTypeRulesIfNeeded(std::int32_t inSampleRate) {
    bool hasChanged = false;
    // Goes over a copy, since a marker that moves changes mMarkers during the loop. The |= calls
    // each marker, also after one has changed.
    for (const Marker::Ptr& marker : GetAllMarkers())
        hasChanged |= marker->EnforceMarkerTypeRulesIfNeeded(inSampleRate);
    return hasChanged;
}

void MarkerContainer::EndMarkerChanged(const Marker::Ptr& inMarker) {
    if (inMarker) mEndMarkerChanged(inMarker);
}

void MarkerContainer::PushExpectMoreChanges() {
    // The counter changes before the signal, so a slot that asks for the state gets the new one.
    if (++mExpectMoreChanges == 1) mExpectMoreChangesStateChanged(true);
}

void MarkerContainer::PopExpectMoreChanges() {
    // A pop without a push is ignored; the unsigned counter would otherwise wrap round and leave
    // the state on.
    if (mExpectMoreChanges && --mExpectMoreChanges == 0) mExpectMoreChangesStateChanged(false);
}

}  // namespace vtb
