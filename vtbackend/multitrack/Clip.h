#pragma once

#include "vtbackend/core/DirtyState.h"
#include "vtbackend/core/PropertyList.h"
#include "vtbackend/core/ThreadUtils.h"
#include "vtbackend/layers/vidavad/CallEach.h"
#include "vtbackend/layers/vidavad/LazySignal.h"
#include "vtbackend/layers/vidavad/Text.h"
#include "vtbackend/layers/vidavad/Types.h"

#include <boost/function.hpp>
#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <limits>
#include <memory>
#include <tuple>
#include <vector>

namespace vtb {

class ClipContainer;
template <class T>
class WeakLink;

enum ClipAlertType : std::int32_t {
    kClipAlert_None = 0,
    kClipAlert_SourceLengthChanged = 1,  ///< the document that the clip plays became longer or shorter
};

/// An item on the timeline of a multitrack document: where it lies, what it is called, and what the editor shows of it.
///
/// Times are sample frames; a clip covers [start, end) and plays its content from the content in-point on. It never
/// ends before it starts: one that is cut down to less is empty. Application data hangs on it as properties, which its
/// copies take along.
///
/// Belongs to the main thread, which also hears its signals: a change made elsewhere is posted there. Times, z-order,
/// busy and offline may be read on any thread.
class Clip : public PropertyList {
public:
    using Ptr = boost::intrusive_ptr<Clip>;
    /// Whatever a listener throws, a change is made whole: meanwhile the clip may be out of its track.
    template <class Signature>
    using ClipSignal = vidavad::utility::LazySignal<Signature, vidavad::utility::CallEach>;
    using Signal = ClipSignal<void(Ptr)>;
    /// The flag tells whether the clip's place or length changed.
    using ClipChangedSignal = ClipSignal<void(Ptr, bool inTimeChanged)>;
    using ClipTrimmedSignal = ClipSignal<void(Ptr, bool inAtStart, std::int64_t inAmount)>;
    using ClipPropertyChangedSignal = ClipSignal<void(Ptr, const Key&, const Paths&)>;
    using ClipBusyStateChangedSignal = ClipSignal<void(Ptr, bool inBusy)>;
    using CloneObserver = boost::function<void(const Ptr& inSource, const Ptr& inClone)>;

    Clip();
    ~Clip() override;
    Clip(const Clip&) = delete;
    Clip& operator=(const Clip&) = delete;

    /// A copy in the kinds of clips that have content; here an empty clip. inProxies: its effects sleep until needed.
    virtual Ptr CloneClip(bool inProxies);
    /// Wakes the effects of such a copy.
    virtual void AwakeFromZombieState() {}

    // Place
    std::int64_t GetStartTime() const { return mStartTime.load(std::memory_order_relaxed); }
    std::int64_t GetEndTime() const { return GetEnd(GetStartTime(), GetDuration()); }
    std::int64_t GetDuration() const { return std::max<std::int64_t>(mDuration.load(std::memory_order_relaxed), 0); }
    std::int64_t GetContentInPoint() const { return mContentInPoint.load(std::memory_order_relaxed); }
    bool IsOverlappingRange(std::int64_t inStart, std::int64_t inLength) const {
        return GetStartTime() < inStart + inLength && GetEndTime() > inStart;
    }
    // The other end stays where it was put; it need not lie on the right side yet.
    virtual void SetStartTime(std::int64_t inStart);
    virtual void SetEndTime(std::int64_t inEnd);
    void SetContentInPoint(std::int64_t inPosition);
    void SetStartTimeAndContentInPoint(std::int64_t inStart, std::int64_t inPosition);
    void MoveTo(std::int64_t inStart);  ///< keeps the length
    /// Positive amounts shorten the head, whatever remains stays where it is, and lengthen the end.
    virtual void TrimStart(std::int64_t inAmount);
    virtual void TrimEnd(std::int64_t inAmount);
    virtual void TrimTo(std::int64_t inStart, std::int64_t inEnd);  ///< both ends, wherever they are now
    virtual std::int64_t GetContentDuration() const { return 0; }
    /// Among overlapping clips of a track the higher one is in front.
    std::int32_t GetZOrder() const { return mZOrder.load(std::memory_order_relaxed); }
    void SetZOrder(std::int32_t inZOrder);
    /// Where it was put on a track last, among all clips. Decides between clips that nothing else tells apart.
    std::uint64_t GetPlacement() const { return mPlacement.load(std::memory_order_relaxed); }
    using Stacking = std::tuple<std::int32_t, std::int64_t, std::int64_t, std::uint64_t>;
    /// What lies in front, for all who ask, has the higher one: by z-order, then start, end and placement.
    Stacking GetStacking() const { return {GetZOrder(), GetStartTime(), GetEndTime(), GetPlacement()}; }

    // For the containers that hold the clip, which hear of each new end and z-order.
    using Container = std::shared_ptr<WeakLink<ClipContainer>>;
    struct Extent {
        std::int64_t end;
        std::int32_t zOrder;
    };
    Extent GetExtent() const { return {GetEndTime(), GetZOrder()}; }
    void JoinContainer(const Container& inContainer);
    void LeaveContainer(const Container& inContainer);  ///< once, where it has joined twice

    // Takes: in-points into one content, of which one is heard
    virtual void AddTake(std::int64_t inContentInPoint) { mTakes.push_back(inContentInPoint); }
    virtual void SelectTake(std::int32_t inIndex);  ///< one that does not exist starts the content at 0
    virtual std::int64_t GetTake(std::int32_t inIndex) const;
    virtual void SetTakes(const std::vector<std::int64_t>& inTakes) { mTakes = inTakes; }
    virtual std::vector<std::int64_t> GetTakes() const { return mTakes; }
    virtual std::int32_t GetTakeIndexForInPoint(std::int64_t inContentInPoint) const;  ///< -1: none
    virtual std::int32_t GetTakeCount() const { return static_cast<std::int32_t>(mTakes.size()); }

    // What kind of clip it is
    virtual bool CanSplit() const { return false; }
    virtual bool HasEffects() const { return false; }
    virtual bool IsLooped() const { return false; }
    virtual bool IsStretchEnabled() const { return false; }
    virtual double GetStretchRatio() const { return 1.0; }  ///< 2.0: twice as long
    virtual double GetInteractiveStretchRatio() const { return 1.0; }
    double GetEffectiveStretchRatio() const { return IsStretchEnabled() ? GetStretchRatio() : 1.0; }
    virtual bool HasAudio() const { return false; }
    virtual bool HasVideo() const { return false; }
    virtual bool CanEdit() const { return false; }

    // States
    /// While an operation works on the content. A flag, not a count: whoever clears it ends it.
    bool IsBusy() const { return mBusy.load(); }
    virtual void SetBusy(bool inBusy);
    bool IsOffline() const { return mOffline.load(); }
    virtual void SetOffline(bool inOffline, bool inNotify);
    /// The document that the clip played before it went offline.
    vidavad::utility::Guid GetOfflineContentID() const { return mOfflineContentID; }
    void SetOfflineContentID(const vidavad::utility::Guid& inID) { mOfflineContentID = inID; }
    /// The track of the clip is not heard; the clip's own mute is another matter.
    virtual bool IsMutedByTrack() const { return mMutedByTrack; }
    virtual void SetMutedByTrack(bool inMuted);
    ClipAlertType GetAlert() const { return mAlert; }
    void SetAlert(ClipAlertType inAlert);
    /// Whether audio that was rendered from this clip is out of date.
    bool IsPreRenderDirty() const { return mPreRenderDirtyState->Get(); }
    void SetPreRenderDirty(bool inDirty) { mPreRenderDirtyState->Set(inDirty); }
    boost::intrusive_ptr<DirtyState> GetPreRenderDirtyState() const { return mPreRenderDirtyState; }

    // What the editor shows
    const vidavad::utility::Guid& GetUID() const { return mUID; }  ///< null until the owner sets one
    void SetUID(const vidavad::utility::Guid& inID) { mUID = inID; }
    vidavad::UTF16String GetName() const { return mName; }
    void SetName(const vidavad::UTF16String& inName);
    double GetHue() const { return mHue; }  ///< -1: none chosen
    void SetHue(double inHue);
    bool IsSelected() const { return mSelected; }
    void Select(bool inSelected) { mSelected = inSelected; }
    bool IsLockedInTime() const { return mLockedInTime; }
    void SetLockedInTime(bool inLocked);

    // Signals
    ClipChangedSignal& GetClipChangedSignal() { return mClipChanged; }
    /// When the clip goes offline or comes back, and just before each ClipChanged, except when only name, colour, lock
    /// or the track's muting have changed: a solo says that of thousands of clips, and who follows what they play and
    /// where they lie must not be woken by it.
    ClipChangedSignal& GetClipContentChangedSignal() { return mClipContentChanged; }
    ClipTrimmedSignal& GetClipTrimmedSignal() { return mClipTrimmed; }
    Signal& GetClipInPointChangedSignal() { return mClipInPointChanged; }
    Signal& GetClipStartTimeChangedSignal() { return mClipStartTimeChanged; }
    Signal& GetClipEndTimeChangedSignal() { return mClipEndTimeChanged; }
    Signal& GetClipPositionChangedSignal() { return mClipPositionChanged; }
    Signal& GetClipOfflineStatusChangedSignal() { return mClipOfflineStatusChanged; }
    Signal& GetClipAlertChangedSignal() { return mClipAlertChanged; }
    ClipPropertyChangedSignal& GetClipPropertyChangedSignal() { return mClipPropertyChanged; }
    ClipBusyStateChangedSignal& GetClipBusyStateChangedSignal() { return mClipBusyStateChanged; }
    /// While suspended, ClipChanged is not raised, and not made up for later.
    void SuspendClipChangedSignal(bool inSuspend) { mSuspendClipChanged = inSuspend; }

    /// Tells the observer of every whole copy of a clip, for the rest of the process. Not while clips are copied.
    static void ObserveClipCloning(const CloneObserver& inObserver);

protected:
    static void PostClipCloned(const Ptr& inSource, const Ptr& inClone);

    /// Raises a signal of a clip on the main thread, and keeps the clip until it has been heard. Not in a constructor.
    template <class ClipType, class... Args, class... Values>
    static void Raise(ClipType& inClip, const ClipSignal<void(boost::intrusive_ptr<ClipType>, Args...)>& inSignal,
                      const Values&... inValues) {
        if (inSignal.empty()) return;
        ThreadUtils::CallFunctionOnUIThread(
            [clip = boost::intrusive_ptr<ClipType>(&inClip), &inSignal, inValues...] { inSignal(clip, inValues...); });
    }
    void SendClipChangedSignal(bool inTimeChanged);
    void SendClipInPointChangedSignal() { Raise(*this, mClipInPointChanged); }
    void SendClipTrimmedSignal(bool inAtStart, std::int64_t inAmount);
    void NotifyPropertyChanged(const Key& inKey, const Paths& inPaths) override;

    /// Start or length have changed; before the signals.
    virtual void OnPlaceChanged() {}
    /// Before anybody knows the clip: raises nothing.
    void InitializePlace(std::int64_t inStart, std::int64_t inEnd, std::int64_t inContentInPoint);

private:
    static std::int64_t GetEnd(std::int64_t inStart, std::int64_t inDuration) {
        using Limits = std::numeric_limits<std::int64_t>;
        std::int64_t end = 0;
        if (!__builtin_add_overflow(inStart, inDuration, &end)) return end;
        return inDuration < 0 ? Limits::min() : Limits::max();
    }
    void SetPlace(std::int64_t inStart, std::int64_t inDuration);
    void SendLookChangedSignal();
    void TellContainers(const Extent& inOld);

    const boost::intrusive_ptr<DirtyState> mPreRenderDirtyState;
    // The length, not the end: a move then changes one number, and no other thread sees a clip of a wrong length. Less
    // than 0 while an end has been put before the start, or a start behind the end, and the other is still to follow.
    std::atomic<std::int64_t> mStartTime{0};
    std::atomic<std::int64_t> mDuration{0};
    std::atomic<std::int64_t> mContentInPoint{0};
    std::atomic<std::int32_t> mZOrder{0};
    std::atomic<std::uint64_t> mPlacement{0};
    std::vector<Container> mContainers;
    std::atomic<bool> mBusy{false};
    std::atomic<bool> mOffline{false};
    bool mSuspendClipChanged = false;
    bool mMutedByTrack = false;
    bool mLockedInTime = false;
    bool mSelected = false;
    ClipAlertType mAlert = kClipAlert_None;
    double mHue = -1.0;
    vidavad::UTF16String mName;
    vidavad::utility::Guid mUID;
    vidavad::utility::Guid mOfflineContentID;
    std::vector<std::int64_t> mTakes;
    std::shared_ptr<const void> mMusicAnalysis;  ///< the one that its properties name stays in memory

    ClipChangedSignal mClipChanged;
    ClipChangedSignal mClipContentChanged;
    ClipTrimmedSignal mClipTrimmed;
    Signal mClipInPointChanged;
    Signal mClipStartTimeChanged;
    Signal mClipEndTimeChanged;
    Signal mClipPositionChanged;
    Signal mClipOfflineStatusChanged;
    Signal mClipAlertChanged;
    ClipPropertyChangedSignal mClipPropertyChanged;
    ClipBusyStateChangedSignal mClipBusyStateChanged;
};

bool LessByStartTime(const Clip::Ptr& inLeft, const Clip::Ptr& inRight);
/// From the back to the front.
bool ClipStackingLess(const Clip::Ptr& inLeft, const Clip::Ptr& inRight);

}  // namespace vtb
