#include "vtbackend/multitrack/ClipContainer.h"

#include "vtbackend/core/ThreadUtils.h"
#include "vtbackend/multitrack/Clip.h"

#include <boost/thread/lock_guard.hpp>
#include <boost/thread/lock_types.hpp>

#include <algorithm>
#include <limits>
#include <tuple>

namespace vtb {
namespace {

using Lock = boost::lock_guard<boost::recursive_mutex>;

class SafeIteratorAccessToken_Impl : public ClipContainer::SafeIteratorAccessToken {
public:
    SafeIteratorAccessToken_Impl(boost::intrusive_ptr<ClipContainer> inContainer, boost::recursive_mutex& ioLock)
        : mContainer(std::move(inContainer)), mLock(ioLock) {}

private:
    const boost::intrusive_ptr<ClipContainer> mContainer;  // outlives the lock, which is its own
    const boost::unique_lock<boost::recursive_mutex> mLock;
};

/// From the back to the front.
bool ClipStackingLess(const ClipContainer::ClipPtr& inLeft, const ClipContainer::ClipPtr& inRight) {
    const auto key = [](const Clip& inClip) {
        return std::tuple(inClip.GetZOrder(), inClip.GetStartTime(), inClip.GetEndTime());
    };
    return key(*inLeft) < key(*inRight);
}

/// In the range of the clips that start when this one does.
template <class Map>
auto FindInMap(Map& ioClips, const ClipContainer::ClipPtr& inClip) {
    const auto [first, last] = ioClips.equal_range(inClip->GetStartTime());
    const auto found = std::find_if(first, last, [&](const auto& inEntry) { return inEntry.second == inClip; });
    return found == last ? ioClips.end() : found;
}

}  // namespace

ClipContainer::ClipContainer() = default;

// A copied track can end on the worker that rendered it.
ClipContainer::~ClipContainer() {
    ThreadUtils::ReleaseOnUIThread(mClips);
}

bool ClipContainer::AddClip(ClipPtr inClip) {
    const Lock lock(mLock);
    mClips.emplace(inClip->GetStartTime(), inClip);
    OnClipAdded(inClip);
    return true;
}

bool ClipContainer::RemoveClip(ClipPtr inClip) {
    const Lock lock(mLock);
    const auto found = FindClipIter(inClip);
    if (found == mClips.end()) return false;
    mClips.erase(found);
    OnClipRemoved(inClip);
    return true;
}

bool ClipContainer::MoveClip(const ClipPtr& inClip, std::int64_t inStart) {
    const Lock lock(mLock);
    if (!FindClip(inClip)) return true;
    const ClipPtr clip = inClip;  // the reference may be into the map
    RemoveClip(clip);
    clip->MoveTo(inStart);
    AddClip(clip);
    return true;
}

void ClipContainer::OnClipAdded(ClipPtr) {}

void ClipContainer::OnClipRemoved(ClipPtr) {}

boost::intrusive_ptr<ClipContainer::SafeIteratorAccessToken> ClipContainer::GetSafeIteratorAccessToken() {
    return new SafeIteratorAccessToken_Impl(this, mLock);
}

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
    std::int64_t end = 0;
    for (const auto& [start, clip] : mClips) end = std::max(end, clip->GetEndTime());
    return end;
}

void ClipContainer::GetClips(ClipVector& outClips) const {
    const Lock lock(mLock);
    outClips.clear();
    outClips.reserve(mClips.size());
    for (const auto& [start, clip] : mClips) outClips.push_back(clip);
}

void ClipContainer::GetClipsBelow(const ClipPtr& inClip, ClipVector& outClips) const {
    const Lock lock(mLock);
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
    std::int32_t highest = -1;
    for (const auto& [start, clip] : mClips) highest = std::max(highest, clip->GetZOrder());
    return highest;
}

bool ClipContainer::IsClipAtBack(const ClipPtr& inClip) const {
    return inClip->GetZOrder() == 0;
}

bool ClipContainer::IsClipAtFront(const ClipPtr& inClip) const {
    return AreClipsAtFront({inClip}, false);
}

bool ClipContainer::AreClipsAtFront(const ClipSet& inClips, bool inOverlappingOnly) const {
    std::int32_t lowest = std::numeric_limits<std::int32_t>::max();
    for (const ClipPtr& clip : inClips) lowest = std::min(lowest, clip->GetZOrder());

    const auto isAbove = [&](const Clip& inOther) {
        if (!inOverlappingOnly) return inOther.GetZOrder() > lowest;
        return std::any_of(inClips.begin(), inClips.end(), [&](const ClipPtr& inClip) {
            return inClip->GetZOrder() < inOther.GetZOrder() &&
                   inClip->IsOverlappingRange(inOther.GetStartTime(), inOther.GetDuration());
        });
    };
    const Lock lock(mLock);
    return std::none_of(mClips.begin(), mClips.end(), [&](const auto& inEntry) {
        return !inClips.contains(inEntry.second) && isAbove(*inEntry.second);
    });
}

void ClipContainer::MakeZOrdersUnique() {
    ClipVector clips;
    GetClips(clips);
    std::sort(clips.begin(), clips.end(), ClipStackingLess);
    std::int32_t zOrder = 0;
    for (const ClipPtr& clip : clips) clip->SetZOrder(zOrder++);
}

}  // namespace vtb
