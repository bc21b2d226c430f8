#include "vtbackend/multitrack/Clip.h"

#include "vtbackend/core/WeakLink.h"
#include "vtbackend/multitrack/ClipContainer.h"
#include "vtbackend/multitrack/ClipMusicRetargetParameters.h"

#include <algorithm>
#include <mutex>

namespace vtb {
namespace {

/// Guards the containers of all clips: a recording may lengthen one on a thread of its own.
std::mutex sContainersMutex;

/// Less than 0 when the end comes first.
std::int64_t GetLength(std::int64_t inStart, std::int64_t inEnd) {
    std::int64_t length = 0;
    if (!__builtin_sub_overflow(inEnd, inStart, &length)) return length;
    return inEnd < inStart ? std::numeric_limits<std::int64_t>::min() : std::numeric_limits<std::int64_t>::max();
}

std::vector<Clip::CloneObserver>& GetCloneObservers() {
    static std::vector<Clip::CloneObserver> observers;
    return observers;
}

}  // namespace

Clip::Clip() : mPreRenderDirtyState(new DirtyState) {}

Clip::~Clip() = default;

Clip::Ptr Clip::CloneClip(bool) {
    return new Clip;
}

// ---- Place

void Clip::InitializePlace(std::int64_t inStart, std::int64_t inEnd, std::int64_t inContentInPoint) {
    mStartTime = inStart;
    mDuration = GetLength(inStart, inEnd);
    mContentInPoint = inContentInPoint;
}

void Clip::SetPlace(std::int64_t inStart, std::int64_t inDuration) {
    const Extent old = GetExtent();
    mDuration = inDuration;
    mStartTime = inStart;
    TellContainers(old);
    OnPlaceChanged();
}

void Clip::SetStartTime(std::int64_t inStart) {
    SetPlace(inStart, GetLength(inStart, GetEnd(GetStartTime(), mDuration)));
    Raise(*this, mClipStartTimeChanged);
    SetPreRenderDirty(true);
    SendClipChangedSignal(true);
}

void Clip::SetEndTime(std::int64_t inEnd) {
    SetPlace(GetStartTime(), GetLength(GetStartTime(), inEnd));
    Raise(*this, mClipEndTimeChanged);
    SetPreRenderDirty(true);
    SendClipChangedSignal(true);
}

void Clip::SetContentInPoint(std::int64_t inPosition) {
    mContentInPoint = inPosition;
    SetPreRenderDirty(true);
    SendClipInPointChangedSignal();
    SendClipChangedSignal(false);
}

void Clip::SetStartTimeAndContentInPoint(std::int64_t inStart, std::int64_t inPosition) {
    SetStartTime(inStart);
    SetContentInPoint(inPosition);
    SendClipChangedSignal(true);
}

void Clip::MoveTo(std::int64_t inStart) {
    SetPlace(inStart, GetDuration());
    Raise(*this, mClipPositionChanged);
    SetPreRenderDirty(true);
    SendClipChangedSignal(true);
}

void Clip::TrimStart(std::int64_t inAmount) {
    SetStartTime(GetStartTime() + inAmount);
    SetContentInPoint(GetContentInPoint() + inAmount);
    SendClipTrimmedSignal(true, inAmount);
}

void Clip::TrimEnd(std::int64_t inAmount) {
    SetEndTime(std::max(GetEndTime() + inAmount, GetStartTime()));
    SendClipTrimmedSignal(false, inAmount);
}

void Clip::TrimTo(std::int64_t inStart, std::int64_t inEnd) {
    TrimStart(inStart - GetStartTime());
    TrimEnd(inEnd - GetEndTime());
}

bool LessByStartTime(const Clip::Ptr& inLeft, const Clip::Ptr& inRight) {
    return inLeft->GetStartTime() < inRight->GetStartTime();
}

bool ClipStackingLess(const Clip::Ptr& inLeft, const Clip::Ptr& inRight) {
    return inLeft->GetStacking() < inRight->GetStacking();
}

void Clip::SetZOrder(std::int32_t inZOrder) {
    const Extent old = GetExtent();
    mZOrder = inZOrder;
    TellContainers(old);
}

void Clip::JoinContainer(const Container& inContainer) {
    static std::atomic<std::uint64_t> sPlacements{0};
    mPlacement = ++sPlacements;
    const std::lock_guard lock(sContainersMutex);
    mContainers.push_back(inContainer);
}

void Clip::LeaveContainer(const Container& inContainer) {
    const std::lock_guard lock(sContainersMutex);
    const auto found = std::find(mContainers.begin(), mContainers.end(), inContainer);
    if (found != mContainers.end()) mContainers.erase(found);
}

void Clip::TellContainers(const Extent& inOld) {
    std::vector<Container> containers;
    {
        const std::lock_guard lock(sContainersMutex);
        containers = mContainers;
    }
    for (const Container& link : containers)
        if (const boost::intrusive_ptr<ClipContainer> container = link->Get())
            container->OnExtentChanged(inOld, GetExtent());
}

// ---- Takes

void Clip::SelectTake(std::int32_t inIndex) {
    SetContentInPoint(GetTake(inIndex));
}

std::int64_t Clip::GetTake(std::int32_t inIndex) const {
    return inIndex >= 0 && inIndex < GetTakeCount() ? mTakes[static_cast<std::size_t>(inIndex)] : 0;
}

std::int32_t Clip::GetTakeIndexForInPoint(std::int64_t inContentInPoint) const {
    const auto found = std::find(mTakes.begin(), mTakes.end(), inContentInPoint);
    return found == mTakes.end() ? -1 : static_cast<std::int32_t>(found - mTakes.begin());
}

// ---- States

void Clip::SetBusy(bool inBusy) {
    if (mBusy.exchange(inBusy) != inBusy) Raise(*this, mClipBusyStateChanged, inBusy);
}

void Clip::SetOffline(bool inOffline, bool inNotify) {
    if (mOffline.exchange(inOffline) == inOffline) return;
    if (inNotify) Raise(*this, mClipOfflineStatusChanged);
    SetPreRenderDirty(true);
    Raise(*this, mClipContentChanged, false);
}

void Clip::SetMutedByTrack(bool inMuted) {
    if (inMuted == mMutedByTrack) return;
    mMutedByTrack = inMuted;
    SendLookChangedSignal();
}

void Clip::SetAlert(ClipAlertType inAlert) {
    mAlert = inAlert;
    Raise(*this, mClipAlertChanged);
}

void Clip::SetName(const vidavad::UTF16String& inName) {
    mName = inName;
    SendLookChangedSignal();
}

void Clip::SetHue(double inHue) {
    mHue = inHue;
    SendLookChangedSignal();
}

void Clip::SetLockedInTime(bool inLocked) {
    mLockedInTime = inLocked;
    SendLookChangedSignal();
}

// ---- Signals and observers

void Clip::SendClipChangedSignal(bool inTimeChanged) {
    if (mSuspendClipChanged) return;
    Raise(*this, mClipContentChanged, inTimeChanged);
    Raise(*this, mClipChanged, inTimeChanged);
}

/// What it plays is the same.
void Clip::SendLookChangedSignal() {
    if (!mSuspendClipChanged) Raise(*this, mClipChanged, false);
}

void Clip::SendClipTrimmedSignal(bool inAtStart, std::int64_t inAmount) {
    Raise(*this, mClipTrimmed, inAtStart, inAmount);
}

void Clip::NotifyPropertyChanged(const Key& inKey, const Paths& inPaths) {
    mMusicAnalysis = ClipMusicRetargetParameters::HoldClipMusicRetargetData(*this);
    Raise(*this, mClipPropertyChanged, inKey, inPaths);
}

void Clip::ObserveClipCloning(const CloneObserver& inObserver) {
    GetCloneObservers().push_back(inObserver);
}

void Clip::PostClipCloned(const Ptr& inSource, const Ptr& inClone) {
    for (const CloneObserver& observer : GetCloneObservers()) observer(inSource, inClone);
}

}  // namespace vtb
