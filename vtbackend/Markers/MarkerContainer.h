#pragma once

#include "vtbackend/Markers/Marker.h"

#include <boost/signals2.hpp>

#include <map>
#include <unordered_map>

namespace vtb {

/// The markers of a document, in the order of their starts; those with one start in the order in which they came there.
/// A marker that is changed directly finds its new place by itself.
///
/// Belongs to the main thread. Signals are raised synchronously.
class MarkerContainer : public vidavad::utility::RefCountedObject {
public:
    using Ptr = boost::intrusive_ptr<MarkerContainer>;
    using MarkerVector = std::vector<Marker::Ptr>;
    using MarkerMap = std::multimap<std::int64_t, Marker::Ptr>;
    using MarkersSignal = boost::signals2::signal<void(const MarkerVector&)>;
    using MarkerSignal = boost::signals2::signal<void(Marker::Ptr)>;
    using StateSignal = boost::signals2::signal<void(bool)>;
    /// inHasMore: further markers follow.
    using Visitor = boost::function<void(Marker::Ptr, bool inHasMore)>;

    MarkerContainer();
    ~MarkerContainer() override;
    MarkerContainer(const MarkerContainer&) = delete;

    // A marker is held once. What changes nothing is not told.
    void AddMarker(const Marker::Ptr& inMarker) { AddMarkers({inMarker}); }
    void AddMarkers(const MarkerVector& inMarkers);
    void RemoveMarker(const Marker::Ptr& inMarker) { RemoveMarkers({inMarker}); }
    void RemoveMarkers(const MarkerVector& inMarkers);
    void Clear() { RemoveMarkers(GetAllMarkers()); }

    bool Empty() const { return mMarkers.empty(); }
    bool HasMarker(const Marker::Ptr& inMarker) const { return MarkerFindConst(inMarker) != mMarkers.end(); }
    MarkerVector GetAllMarkers() const;
    MarkerVector FindMarkers(std::int64_t inStart) const;
    MarkerVector FindMarkersThatStartInRange(std::int64_t inStart, std::int64_t inEnd) const;  // [start, end)
    /// Those that start in the range, then those that reach into it.
    MarkerVector FindMarkersThatOverlapRange(std::int64_t inStart, std::int64_t inEnd) const;
    /// The nearest boundary after a time and below the limit, or before it; -1 without one. With ends, those of ranges
    /// count too, and a boundary at 0 is none.
    std::int64_t FindTimeOfNextMarker(std::int64_t inTime, std::int64_t inLimit, bool inIncludeEnds,
                                      Marker::Ptr& outMarker) const;
    std::int64_t FindTimeOfPreviousMarker(std::int64_t inTime, bool inIncludeEnds, Marker::Ptr& outMarker) const;

    /// Visitors may remove and change markers. inSkipSameStart: only the first marker of each start.
    void Traverse(Visitor inVisitFunc, bool inSkipSameStart, bool inAlwaysMore) const;
    void TraverseAtTime(Visitor inVisitFunc, std::int64_t inStart) const;
    MarkerMap::const_iterator MarkerBegin() const { return mMarkers.begin(); }
    MarkerMap::const_iterator MarkerEnd() const { return mMarkers.end(); }
    MarkerMap::const_reverse_iterator MarkerRBegin() const { return mMarkers.rbegin(); }
    MarkerMap::const_reverse_iterator MarkerREnd() const { return mMarkers.rend(); }

    // Starts may become negative.
    void ShiftMarkersLeft(const MarkerVector& inMarkers, std::int64_t inDistance) { Shift(inMarkers, -inDistance); }
    void ShiftMarkersRight(const MarkerVector& inMarkers, std::int64_t inDistance) { Shift(inMarkers, inDistance); }
    bool EnforceMarkerTypeRulesIfNeeded(std::int32_t inSampleRate);  // true when a marker moved

    /// Tells that somebody has ended a change that went in steps, such as a drag.
    void EndMarkerChanged(const Marker::Ptr& inMarker);
    // Whoever makes many changes says so. They nest, and only the outermost pair is told.
    void PushExpectMoreChanges();
    void PopExpectMoreChanges();
    bool GetExpectMoreChangesState() const { return mExpectMoreChanges > 0; }

    boost::signals2::connection ConnectMarkersAdded(const MarkersSignal::slot_type& inSlot) {
        return mMarkersAdded.connect(inSlot);
    }
    boost::signals2::connection ConnectMarkersRemoved(const MarkersSignal::slot_type& inSlot) {
        return mMarkersRemoved.connect(inSlot);
    }
    boost::signals2::connection ConnectMarkerChanged(const MarkerSignal::slot_type& inSlot) {
        return mMarkerChanged.connect(inSlot);
    }
    boost::signals2::connection ConnectEndMarkerChanged(const MarkerSignal::slot_type& inSlot) {
        return mEndMarkerChanged.connect(inSlot);
    }
    boost::signals2::connection ConnectExpectMoreChangesStateChanged(const StateSignal::slot_type& inSlot) {
        return mExpectMoreChangesStateChanged.connect(inSlot);
    }

protected:
    bool DoAddMarker(const Marker::Ptr& inMarker);
    bool DoRemoveMarker(const Marker::Ptr& inMarker);
    MarkerMap::iterator MarkerFind(const Marker::Ptr& inMarker);
    MarkerMap::const_iterator MarkerFindConst(const Marker::Ptr& inMarker) const;
    void OnMarkerChanged(const Marker::Ptr& inMarker, std::int64_t inOldStart);

private:
    void Shift(const MarkerVector& inMarkers, std::int64_t inDistance);

    MarkersSignal mMarkersAdded, mMarkersRemoved;
    MarkerSignal mMarkerChanged, mEndMarkerChanged;
    StateSignal mExpectMoreChangesStateChanged;
    MarkerMap mMarkers;                                              // by start
    std::unordered_map<const Marker*, MarkerMap::iterator> mPlaces;  // of every marker, also while one moves
    std::uint32_t mExpectMoreChanges = 0;
    const Marker::ChangedCallbackPtr mCallback;  // registered with every marker that is held, and with no other
};

}  // namespace vtb
