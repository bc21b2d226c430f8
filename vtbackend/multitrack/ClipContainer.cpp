/*
 * Keeps clips in a multimap by start time, and beside it the sorted ends and z-orders of the same
 * clips, so that the duration and the highest z-order are read off without a walk. AddClip and
 * RemoveClip change the map and both sets together, while OnExtentChanged swaps old values for new
 * ones when a clip in here changes. Since the start is the key, a move is a removal followed by an
 * addition. The mutex is recursive, so these methods can call one another while they hold it.
 */
#include "vtbackend/multitrack/ClipContainer.h"

#include "vtbackend/core/ThreadUtils.h"
#include "vtbackend/multitrack/Clip.h"

#include <boost/thread/lock_guard.hpp>
#include <boost/thread/lock_types.hpp>

#include <algorithm>
#include <functional>
#include <limits>
#include <queue>
#include <utility>

namespace vtb {
namespace {

using Lock = boost::lock_guard<boost::recursive_mutex>;

class SafeIteratorAccessToken_Impl : public ClipContainer::SafeIteratorAccessToken {
public:
    // Constructing the unique_lock takes the mutex, so this waits until no other thread holds it.
    SafeIteratorAccessToken_Impl(boost::intrusive_ptr<ClipContainer> inContainer, boost::recursive_mutex& ioLock)
        : mContainer(std::move(inContainer)), mLock(ioLock) {}

private:
    const boost::intrusive_ptr<ClipContainer> mContainer;  // outlives the lock, which is its own
    const boost::unique_lock<boost::recursive_mutex> mLock;
};

/// In the range of the clips that start when this one does.
template <class Map>
auto FindInMap(Map& ioClips, const ClipContainer::ClipPtr& inClip) {
    // The key is the start at the time of adding. A clip filed under 10 that now says 50 is looked
    // up under 50 and missed.
    const auto [first, last] = ioClips.equal_range(inClip->GetStartTime());
    // Compares pointers, so another clip with the same start does not match. Of a clip that is in
    // twice, the entry added first is found.
    const auto found = std::find_if(first, last, [&](const auto& inEntry) { return inEntry.second == inClip; });
    return found == last ? ioClips.end() : found;
}

}  // namespace

ClipContainer::ClipContainer() : mContainerLink(std::make_shared<WeakLink<ClipContainer>>(*this)) {}

// A copied track can end on the worker that rendered it.
ClipContainer::~ClipContainer() {
    // Comes before the clips are handed over, since each of them was given this link when it was
    // added.
    mContainerLink->Cut();
    ThreadUtils::ReleaseOnUIThread(mClips);
}

bool ClipContainer::AddClip(ClipPtr inClip) {
    const Lock lock(mLock);
    // A multimap puts a new entry behind those with an equal key, which gives the order of arrival
    // among equal starts.
    mClips.emplace(inClip->GetStartTime(), inClip);
    AddExtent(inClip->GetExtent());
    inClip->JoinContainer(mContainerLink);
    OnClipAdded(inClip);
    return true;
}

// The clip is taken by value: erasing the map entry gives up the map's reference, and the lines
// after it still need the clip.
bool ClipContainer::RemoveClip(ClipPtr inClip) {
    const Lock lock(mLock);
    const auto found = FindClipIter(inClip);
    if (found == mClips.end()) return false;
    mClips.erase(found);
    inClip->LeaveContainer(mContainerLink);
    RemoveExtent(inClip->GetExtent());
    OnClipRemoved(inClip);
    return true;
}

// The lock is held from the removal to the addition, so a reader with a token never finds the clip
// missing or filed under its old start. Both hooks run, and among clips with an equal start the
// moved one ends up last.
bool ClipContainer::MoveClip(const ClipPtr& inClip, std::int64_t inStart) {
    const Lock lock(mLock);
    if (!FindClip(inClip)) return true;
    const ClipPtr clip = inClip;  // the reference may be into the map
    RemoveClip(clip);
    clip->MoveTo(inStart);
    AddClip(clip);
    return true;
}

void ClipContainer::OnExtentChanged(const Clip::Extent& inOld, const Clip::Extent& inNew) {
    const Lock lock(mLock);
    RemoveExtent(inOld);
    AddExtent(inNew);
}

void ClipContainer::AddExtent(const Clip::Extent& inExtent) {
    mEnds.insert(inExtent.end);
    mZOrders.insert(inExtent.zOrder);
}

// Erases through an iterator to drop a single value. Erasing by value would drop all equal ones:
// with two clips ending at 100, removing one would lose the end of the other, and GetDuration
// would come out too short.
void ClipContainer::RemoveExtent(const Clip::Extent& inExtent) {
    if (const auto end = mEnds.find(inExtent.end); end != mEnds.end()) mEnds.erase(end);
    if (const auto zOrder = mZOrders.find(inExtent.zOrder); zOrder != mZOrders.end()) mZOrders.erase(zOrder);
}

void ClipContainer::OnClipAdded(ClipPtr) {}

void ClipContainer::OnClipRemoved(ClipPtr) {}

boost::intrusive_ptr<ClipContainer::SafeIteratorAccessToken> ClipContainer::GetSafeIteratorAccessToken() {
    return new SafeIteratorAccessToken_Impl(this, mLock);
}

// The iterator is good until its entry is erased, but the lock is let go on return. A thread that
// does not edit needs a token around the call and the use of the result.
ClipContainer::ClipMap::iterator ClipContainer::FindClipIter(ClipPtr inClip) {
    const Lock lock(mLock);
    return FindInMap(mClips, inClip);
}

ClipContainer::ClipMap::const_iterator ClipContainer::FindClipIter(ClipPtr inClip) const {
    const Lock lock(mLock);
    return FindInMap(mClips, inClip);
}

bool ClipContainer::FindClip(ClipPtr inClip) const {
    const Lock lock(mLock);
    return FindClipIter(inClip) != mClips.end();
}

std::uint64_t ClipContainer::Count() const {
    const Lock lock(mLock);
    return mClips.size();
}

bool ClipContainer::Empty() const {
    const Lock lock(mLock);
    return mClips.empty();
}

std::int64_t ClipContainer::GetDuration() const {
    const Lock lock(mLock);
    // The largest end is the last in the set. A lone clip from -100 to -10 gives 0, not -10.
    return mEnds.empty() ? 0 : std::max<std::int64_t>(*mEnds.rbegin(), 0);
}

// Copies the pointers, so the caller can walk the result without the lock while the container
// changes.
void ClipContainer::GetClips(ClipVector& outClips) const {
    const Lock lock(mLock);
    outClips.clear();
    outClips.reserve(mClips.size());
    for (const auto& [start, clip] : mClips) outClips.push_back(clip);
}

void ClipContainer::GetClipsBelow(const ClipPtr& inClip, ClipVector& outClips) const {
    const Lock lock(mLock);
    // Gathered on the side and swapped in last, so outClips stays whole during the walk even if
    // inClip refers to an element of it.
    ClipVector below;
    for (const auto& [start, clip] : mClips)
        if (clip->GetZOrder() < inClip->GetZOrder() &&
            clip->IsOverlappingRange(inClip->GetStartTime(), inClip->GetDuration()))
            below.push_back(clip);
    outClips.swap(below);
}

bool ClipContainer::HasNonEmptyClip() const {
    const Lock lock(mLock);
    return std::any_of(mClips.begin(), mClips.end(),
                       [](const auto& inEntry) { return inEntry.second->GetDuration() > 0; });
}

bool ClipContainer::HasEmptyRange(std::int64_t inStart, std::int64_t inDuration) const {
    return std::none_of(mClips.begin(), mClips.end(),
                        [=](const auto& inEntry) { return inEntry.second->IsOverlappingRange(inStart, inDuration); });
}

bool ClipContainer::IsClipInRange(const ClipPtr& inClip, std::int64_t inStart, std::int64_t inEnd) {
    const std::int64_t clipStart = inClip->GetStartTime();
    const std::int64_t clipEnd = inClip->GetEndTime();
    const auto isInClip = [=](std::int64_t inTime) { return clipStart <= inTime && inTime < clipEnd; };
    return isInClip(inStart) || isInClip(inEnd) || (clipStart <= inStart && inEnd <= clipEnd);
}

// ---- Stacking

std::int32_t ClipContainer::GetMaxZOrder() const {
    return mZOrders.empty() ? -1 : std::max(*mZOrders.rbegin(), -1);
}

bool ClipContainer::IsClipAtFront(const ClipPtr& inClip) const {
    return AreClipsAtFront({inClip}, false);
}

bool ClipContainer::AreClipsAtFront(const ClipSet& inClips, bool inOverlappingOnly) const {
    const Lock lock(mLock);
    if (inOverlappingOnly) return !IsAnyCovered(inClips);
    // With no clips given this stays at the maximum, nothing is higher, and the answer is true.
    std::int32_t lowest = std::numeric_limits<std::int32_t>::max();
    for (const ClipPtr& clip : inClips) lowest = std::min(lowest, clip->GetZOrder());
    return std::none_of(mClips.begin(), mClips.end(), [&](const auto& inEntry) {
        return inEntry.second->GetZOrder() > lowest && !inClips.contains(inEntry.second);
    });
}

/// Goes through all clips by their starts. Of those that have begun only the highest and the lowest matter, and once
/// one has ended it never counts again.
bool ClipContainer::IsAnyCovered(const ClipSet& inClips) const {
    using Begun = std::pair<std::int32_t, std::int64_t>;  // z-order and end
    // The highest z-order is on top here, and the lowest in the next queue. Each clip is tested
    // against the top of the opposite queue when it begins, so an overlapping pair is met when the
    // later of the two starts.
    std::priority_queue<Begun> others;
    std::priority_queue<Begun, std::vector<Begun>, std::greater<>> given;
    // Only the top is cleared. Ended clips further down do no harm, as they are dropped if they
    // surface. An end equal to the time counts as ended, so clips that merely touch do not
    // overlap.
    const auto dropEnded = [](auto& ioClips, std::int64_t inTime) {
        while (!ioClips.empty() && ioClips.top().second <= inTime) ioClips.pop();
    };
    const auto isCovered = [&](const Clip& inClip) {
        dropEnded(others, inClip.GetStartTime());
        given.emplace(inClip.GetZOrder(), inClip.GetEndTime());
        return !others.empty() && others.top().first > inClip.GetZOrder();
    };
    const auto covers = [&](const Clip& inClip) {
        dropEnded(given, inClip.GetStartTime());
        others.emplace(inClip.GetZOrder(), inClip.GetEndTime());
        return !given.empty() && given.top().first < inClip.GetZOrder();
    };
    ClipVector clips(inClips.begin(), inClips.end());
    // The set is ordered by pointer, so the clips have to be sorted by start before they can be
    // merged with the map.
    std::sort(clips.begin(), clips.end(), LessByStartTime);
    auto next = clips.begin();
    for (const auto& [start, clip] : mClips) {
        if (inClips.contains(clip)) continue;
        // Given clips with the same start go in first, so that covers() below still sees them.
        for (; next != clips.end() && (*next)->GetStartTime() <= start; ++next)
            if (isCovered(**next)) return true;
        if (covers(*clip)) return true;
    }
    // Given clips that start after the last other one can still lie under one that reaches over
    // them.
    return std::any_of(next, clips.end(), [&](const ClipPtr& inClip) { return isCovered(*inClip); });
}

ClipContainer::ClipSet ClipContainer::ExtractClips(ClipSet& ioClips) const {
    const Lock lock(mLock);
    ClipSet found;
    // Extracting a clip that is not in the set yields an empty node, and inserting that does
    // nothing.
    const auto take = [&](const ClipPtr& inClip) { found.insert(ioClips.extract(inClip)); };
    // Goes through the smaller side and looks up in the larger.
    if (ioClips.size() > mClips.size()) {
        for (const auto& [start, clip] : mClips) take(clip);
    } else {
        // Walks a copy, because take() removes elements from the set. Null entries are skipped and
        // stay in it, as FindClip would dereference them.
        for (const ClipPtr& clip : ClipVector(ioClips.begin(), ioClips.end()))
            if (clip && FindClip(clip)) take(clip);
    }
    return found;
}

// Works on a copy of the list. Ties are settled by ClipStackingLess; z-orders 0, 3, 4, 4 become 0,
// 1, 2, 3.
void ClipContainer::MakeZOrdersUnique() {
    ClipVector clips;
    GetClips(clips);
    std::sort(clips.begin(), clips.end(), ClipStackingLess);
    std::int32_t zOrder = 0;
    for (const ClipPtr& clip : clips) clip->SetZOrder(zOrder++);
}

}  // namespace vtb
