#include "vtbackend/multitrack/Clip.h"

#include <algorithm>

namespace vtb {
namespace {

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
    mDuration = inEnd - inStart;
    mContentInPoint = inContentInPoint;
}

void Clip::SetStartTime(std::int64_t inStart) {
    mDuration = GetEndTime() - inStart;
    mStartTime = inStart;
    OnPlaceChanged();
    Raise(*this, mClipStartTimeChanged);
    SetPreRenderDirty(true);
    SendClipChangedSignal(true);
}

void Clip::SetEndTime(std::int64_t inEnd) {
    mDuration = inEnd - GetStartTime();
    OnPlaceChanged();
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
    mStartTime = inStart;
    OnPlaceChanged();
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
    SetEndTime(GetEndTime() + inAmount);
    SendClipTrimmedSignal(false, inAmount);
}

bool LessByStartTime(const Clip::Ptr& inLeft, const Clip::Ptr& inRight) {
    return inLeft->GetStartTime() < inRight->GetStartTime();
}

// ---- Takes

void Clip::AddTake(std::int64_t inContentInPoint) {
    mTakes.push_back(inContentInPoint);
}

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
}

void Clip::SetMutedByTrack(bool inMuted) {
    if (inMuted == mMutedByTrack) return;
    mMutedByTrack = inMuted;
    SendClipChangedSignal(false);
}

void Clip::SetAlert(ClipAlertType inAlert) {
    mAlert = inAlert;
    Raise(*this, mClipAlertChanged);
}

void Clip::SetName(const vidavad::UTF16String& inName) {
    mName = inName;
    SendClipChangedSignal(false);
}

void Clip::SetHue(double inHue) {
    mHue = inHue;
    SendClipChangedSignal(false);
}

void Clip::SetLockedInTime(bool inLocked) {
    mLockedInTime = inLocked;
    SendClipChangedSignal(false);
}

// ---- Signals and observers

void Clip::SendClipChangedSignal(bool inTimeChanged) {
    if (!mSuspendClipChanged) Raise(*this, mClipChanged, inTimeChanged);
}

void Clip::SendClipTrimmedSignal(bool inAtStart, std::int64_t inAmount) {
    Raise(*this, mClipTrimmed, inAtStart, inAmount);
}

void Clip::NotifyPropertyChanged(const Key& inKey, const Paths& inPaths) {
    Raise(*this, mClipPropertyChanged, inKey, inPaths);
}

void Clip::ObserveClipCloning(const CloneObserver& inObserver) {
    GetCloneObservers().push_back(inObserver);
}

void Clip::PostClipCloned(const Ptr& inSource, const Ptr& inClone) {
    for (const CloneObserver& observer : GetCloneObservers()) observer(inSource, inClone);
}

}  // namespace vtb
