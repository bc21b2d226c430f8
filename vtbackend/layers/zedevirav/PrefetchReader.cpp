#include "vtbackend/layers/zedevirav/PrefetchReader.h"

#include "vtbackend/layers/vidavad/Debug.h"

#include <algorithm>
#include <exception>
#include <iterator>
#include <string>
#include <thread>

namespace zedevirav {

template <class T>
PrefetchReader<T>::PrefetchReader(StreamPrefetchQueue<T>& inQueue, PrefetchSource<T>& ioSource)
    : mQueue(inQueue), mSource(ioSource), mSamplesPerFrame(std::max<std::int64_t>(ioSource.GetSamplesPerFrame(), 1)) {
    for (int i = 0; i < ioSource.GetNumPrefetchBuffers(); ++i) mSlots.push_back(std::make_unique<Slot>());
    ServiceThreads::ForReading().Add(*this);
}

template <class T>
PrefetchReader<T>::~PrefetchReader() {
    ServiceThreads::ForReading().Remove(*this);
    StopSource();
    while (!mLeaving.empty()) {  // a block that is being copied
        std::this_thread::yield();
        Release(mLeaving);
    }
}

// ---- The render side

template <class T>
void PrefetchReader<T>::SetPlan(PrefetchPlan<T>* inPlan) {
    mPlan = inPlan;
    ServiceThreads::ForReading().Wake();
}

template <class T>
std::int64_t PrefetchReader<T>::ToFrame(std::int64_t inPosition) const {
    const std::int64_t frame = inPosition / mSamplesPerFrame;
    return inPosition % mSamplesPerFrame < 0 ? frame - 1 : frame;
}

template <class T>
auto PrefetchReader<T>::TryPin(Slot& ioSlot, std::int64_t inNumber) -> Pin {
    std::int32_t users = ioSlot.users.load(std::memory_order_relaxed);
    while (users >= 0) {
        if (!ioSlot.users.compare_exchange_weak(users, users + 1, std::memory_order_acquire)) continue;
        Pin pin(ioSlot);
        return ioSlot.number == inNumber ? std::move(pin) : Pin();
    }
    return {};
}

template <class T>
auto PrefetchReader<T>::GetFrame(std::int64_t inNumber) -> Pin {
    const PrefetchPlan<T>* const plan = mPlan;
    if (plan && plan->run != mFollowedRun) return {};
    for (const bool stale : {false, true}) {
        for (const auto& slot : mSlots) {
            if (slot->number != inNumber || slot->isStale != stale) continue;
            if (Pin pin = TryPin(*slot, inNumber)) {
                WithdrawMiss(inNumber);
                return pin;
            }
        }
    }
    return {};
}

template <class T>
void PrefetchReader<T>::SetReadingFrame(std::int64_t inNumber) {
    const PrefetchPlan<T>* const plan = mPlan;
    if (plan) mReadingPosition = plan->position.load();
    if (mReadingFrame.exchange(inNumber) != inNumber) ServiceThreads::ForReading().Wake();
}

template <class T>
void PrefetchReader<T>::ReportMiss(std::int64_t inNumber) {
    if (mMissed.exchange(inNumber) != inNumber) ServiceThreads::ForReading().Wake();
}

/// It has come meanwhile. Looked into only after playback has left that place, the report would lead back there.
template <class T>
void PrefetchReader<T>::WithdrawMiss(std::int64_t inNumber) {
    if (mMissed == inNumber) mMissed.compare_exchange_strong(inNumber, kNone);
}

template <class T>
bool PrefetchReader<T>::HasFrame(std::int64_t inNumber) {
    if (mSlots.empty()) return true;
    const PrefetchPlan<T>* const plan = mPlan;
    if (!plan || mFollowedVersion != plan->GetVersion() || mRestarts != mServedRestarts || mMustReread) return false;
    const bool isIdle = IsIdle();  // first: what it has read by then is here
    for (const auto& slot : mSlots) {
        if (slot->number != inNumber || slot->isStale || slot->users < 0) continue;
        WithdrawMiss(inNumber);
        return true;
    }
    if (isIdle && mAsked.Has(inNumber) && IsIdle())
        return true;  // nobody has begun to look for it: it is not to be had
    ReportMiss(inNumber);
    return false;
}

template <class T>
void PrefetchReader<T>::Restart() {
    ++mRestarts;
    ServiceThreads::ForReading().Wake();
}

template <class T>
void PrefetchReader<T>::Reread() {
    mMustReread = true;
    ServiceThreads::ForReading().Wake();
}

template <class T>
void PrefetchReader<T>::Clear() {
    mMustClear = true;
    ServiceThreads::ForReading().Wake();
}

template <class T>
bool PrefetchReader<T>::IsReady() const {
    return mSource.GetBuffersToFillBeforeReady() <= 0 || mSource.IsReady() || IsIdle();
}

// ---- The reading threads

template <class T>
bool PrefetchReader<T>::HasWork() const {
    const PrefetchPlan<T>* const plan = mPlan;
    if (!plan) return false;
    return mFollowedVersion != plan->GetVersion() || mRestarts != mServedRestarts || mMustReread || mMustClear ||
           mMissed != kNone || mReadingFrame != mServedFrame || ToFrame(plan->position) != mServedPlayback;
}

template <class T>
auto PrefetchReader<T>::Serve() -> Result {
    mIsIdle = false;
    const Result result = ServeOnce();
    mIsIdle = result == kDone;
    ServiceThreads::ForPlayback().Wake();  // it may have waited for this frame
    return result;
}

template <class T>
auto PrefetchReader<T>::ServeOnce() -> Result {
    PrefetchPlan<T>* const plan = mPlan;
    if (!plan) return kDone;
    const std::int64_t playback = ToFrame(plan->position), read = mReadingFrame;
    const bool hasMoved = mServedPlayback != playback || mServedFrame != read;
    mServedPlayback = playback;
    mServedFrame = read;
    if (hasMoved) mAsked.Clear();
    Release(mLeaving);
    Follow(*plan);
    if (!mIsStarted) {
        mServedRestarts = mRestarts.load();
        mMustReread = mMustClear = false;
        mMissed = kNone;
        return kDone;
    }
    if (hasMoved) {
        mSource.SetLooping(FollowsLoop());
        // No owner: the queue would end here, in the middle of its own work, if its stream let go of it meanwhile.
        plan->CallRecycle({std::shared_ptr<void>(), &mQueue});
    }
    if (const std::uint32_t restarts = mRestarts; restarts != mServedRestarts) {
        ReleaseAll();
        GiveRange(mOrders);
        mSource.SetNextFrameNumber(GetReadingFrame());
        mServedRestarts = restarts;  // only now: until then nobody takes the old frames for those that are awaited
    }
    if (mMustReread) {
        RereadFrom(GetReadingFrame());
        mMustReread = false;
    }
    if (mMustClear.exchange(false)) ReleaseAll();
    if (const std::int64_t missed = mMissed.exchange(kNone); missed != kNone) CatchUp(missed);
    DropPassed(GetReadingFrame());
    mSource.SetCurrentPlaybackFrame(playback);
    return ReadNext();
}

template <class T>
void PrefetchReader<T>::Follow(PrefetchPlan<T>& ioPlan) {
    if (mFollowedVersion == ioPlan.GetVersion()) return;
    std::uint32_t version;
    const std::int64_t next = ioPlan.position + GetLead(), nextBefore = GetLoopedFrame(next);
    const Orders before = std::exchange(mOrders, ioPlan.GetOrders(version));
    mAsked.Clear();
    if (GetLoopedFrame(next) != nextBefore) mReadingFrame = kNone;  // it was a place in another loop
    if (!mOrders.isRunning || !mIsStarted || mOrders.run != before.run) {
        StopSource();
        if (mOrders.isRunning) StartSource();
    } else {
        GiveRange(before);
        if (mOrders.revision != before.revision)
            RereadFrom(GetReadingFrame());
        else
            ContinueFrom(GetReadingFrame());
    }
    mFollowedRun = mOrders.run;
    mFollowedVersion = version;
}

template <class T>
void PrefetchReader<T>::GiveRange(const Orders& inBefore) {
    const std::int64_t lastFrame = ToFrame(std::max(mOrders.endTime, mOrders.loopBackTime + 1) - 1);
    mSource.SetStartTime(mOrders.startTime);
    mSource.SetActualStartTime(mOrders.startTime);
    mSource.SetStartFrame(ToFrame(mOrders.startTime));
    mSource.SetEndTime(mOrders.endTime);
    mSource.SetEndFrame(lastFrame);
    mSource.SetLoopBackTime(mOrders.loopBackTime);
    mSource.SetLoopBackFrame(ToFrame(mOrders.loopBackTime));
    mSource.SetLooping(FollowsLoop());
    mSource.SetSpeed(mOrders.speed, GetReadingFrame());
    if (!mIsStarted || inBefore.isScrubbing != mOrders.isScrubbing) {
        mSource.SetPlaying(!mOrders.isScrubbing);
        mSource.SetScrubbing(mOrders.isScrubbing);
    }
}

template <class T>
void PrefetchReader<T>::StartSource() {
    PrefetchPlan<T>& plan = *mPlan;
    mReadingFrame = mServedFrame = kNone;
    GiveRange(mOrders);
    // A source that delays by itself adds that to the frame.
    mSource.Start(GetLoopedFrame(plan.position + mInitialDelay), 1);
    mSourceLead = mSource.GetNumSamplesAheadOfPlayback() - GetFrameCount() * mSamplesPerFrame;
    mIsStarted = true;
}

template <class T>
void PrefetchReader<T>::StopSource() {
    if (mIsStarted) mSource.Stop();
    mIsStarted = false;
    ReleaseAll();
}

/// Where reading stands: what was read last, as long as playback has not left that place. A queue that nobody reads
/// from follows playback, one frame behind what it would need, for its lead is known to a frame only.
template <class T>
std::int64_t PrefetchReader<T>::GetReadingFrame() const {
    const std::int64_t position = mPlan.load()->position;
    const std::int64_t readingPosition = mReadingPosition, reading = mReadingFrame;
    if (reading != kNone && ToFrame(readingPosition) == ToFrame(position)) return reading;
    const std::int64_t needed = GetLoopedFrame(position + GetLead());
    return reading == kNone ? needed : GetFrameBefore(needed);
}

template <class T>
std::int64_t PrefetchReader<T>::GetFrameBefore(std::int64_t inNumber) const {
    const std::int64_t first = ToFrame(mOrders.loopBackTime), last = ToFrame(mOrders.endTime - 1);
    if (mOrders.speed < 0.0f) return mOrders.isLooping && inNumber == last ? first : inNumber + 1;
    return mOrders.isLooping && inNumber == first ? last : inNumber - 1;
}

template <class T>
std::int64_t PrefetchReader<T>::GetLoopedFrame(std::int64_t inPosition) const {
    const std::int64_t length = mOrders.endTime - mOrders.loopBackTime;
    if (mOrders.isLooping && length > 0 && inPosition >= mOrders.endTime)
        inPosition = mOrders.loopBackTime + (inPosition - mOrders.endTime) % length;
    return ToFrame(inPosition);
}

template <class T>
auto PrefetchReader<T>::Find(std::int64_t inNumber, bool inStale) const -> Slot* {
    const Slots& slots = inStale ? mStale : mFresh;
    const auto found = std::find_if(slots.begin(), slots.end(), [=](const Slot* s) { return s->number == inNumber; });
    return found == slots.end() ? nullptr : *found;
}

template <class T>
void PrefetchReader<T>::CatchUp(std::int64_t inMissed) {
    mAsked.Add(inMissed);
    if (Find(inMissed, false)) return;
    if (mSource.GetNextFrameNumber() != inMissed) return ContinueFrom(inMissed);
    if (!HasRoom()) DropPassed(GetReadingFrame());
    if (HasRoom() || mFresh.empty()) return;
    // All that is here has been played, but for the frame in which the present block may begin.
    Slots kept = TakeAsked();
    if (!mFresh.empty()) {
        kept.push_back(mFresh.back());
        mFresh.pop_back();
    }
    Release(mFresh);
    mFresh = std::move(kept);
}

/// Playback may wait for two frames at once, of which the source would give one or the other.
template <class T>
auto PrefetchReader<T>::TakeAsked() -> Slots {
    const auto asked = std::stable_partition(mFresh.begin(), mFresh.end(),
                                             [this](const Slot* inSlot) { return !mAsked.Has(inSlot->number); });
    Slots taken(asked, mFresh.end());
    mFresh.erase(asked, mFresh.end());
    return taken;
}

/// After a change of range or direction, or a jump: keeps what is still next, and goes on behind it.
template <class T>
void PrefetchReader<T>::ContinueFrom(std::int64_t inNumber) {
    if (mSource.HasPlayListRegions()) return;  // its order is the source's own
    Slots kept;
    std::int64_t next = inNumber;
    while (Slot* const slot = Find(next, false)) {
        kept.push_back(slot);
        std::erase(mFresh, slot);
        mSource.TickFrameNumber(next, mSource.GetStepSize());
    }
    Slots asked = TakeAsked();
    kept.insert(kept.begin(), asked.begin(), asked.end());
    Release(mFresh);
    mFresh = std::move(kept);
    mSource.SetNextFrameNumber(next);
}

/// What playback needs at once stays until it has been read anew.
template <class T>
void PrefetchReader<T>::RereadFrom(std::int64_t inNumber) {
    constexpr std::size_t kNeededAtOnce = 2, kEnoughSlots = 4;
    Release(mStale);
    if (mSource.HasPlayListRegions()) return;
    ContinueFrom(inNumber);
    if (mSlots.size() >= kEnoughSlots) {
        const std::size_t count = std::min(kNeededAtOnce, mFresh.size());
        mStale.assign(mFresh.begin(), mFresh.begin() + static_cast<std::ptrdiff_t>(count));
        mFresh.erase(mFresh.begin(), mFresh.begin() + static_cast<std::ptrdiff_t>(count));
        for (Slot* slot : mStale) slot->isStale = true;
    }
    Release(mFresh);
    mSource.SetNextFrameNumber(inNumber);
}

/// Backwards, playback comes to the document's start when it begins before the loop.
template <class T>
bool PrefetchReader<T>::FollowsLoop() const {
    return mOrders.isLooping && (mOrders.speed > 0.0f || GetReadingFrame() >= ToFrame(mOrders.loopBackTime));
}

template <class T>
bool PrefetchReader<T>::HoldsWholeLoop() const {
    if (!mOrders.isLooping || mSource.HasPlayListRegions()) return false;
    return mSource.GetEndFrame() - mSource.GetLoopBackFrame() < GetFrameCount();
}

/// What playback had to ask for was read before its turn.
template <class T>
bool PrefetchReader<T>::IsAhead(std::int64_t inNumber, std::int64_t inReading) const {
    if (mSource.HasPlayListRegions()) return false;  // its order is the source's own
    std::int64_t next = inReading;
    for (std::int64_t i = 1; i < GetFrameCount() && next != inNumber; ++i)
        mSource.TickFrameNumber(next, mSource.GetStepSize());
    return next == inNumber;
}

template <class T>
void PrefetchReader<T>::DropPassed(std::int64_t inReading) {
    const bool isWholeLoop = HoldsWholeLoop(), isReverse = mOrders.speed < 0.0f;
    const bool isInOrder = !mOrders.isLooping && !mSource.HasPlayListRegions();
    const auto reading =
        std::find_if(mFresh.begin(), mFresh.end(), [=](const Slot* s) { return s->number == inReading; });
    Slots passed;
    for (auto i = mFresh.begin(); i != mFresh.end(); ++i) {
        const std::int64_t number = (*i)->number;
        if (mAsked.Has(number)) continue;
        if (isWholeLoop && mSource.GetLoopBackFrame() <= number && number <= mSource.GetEndFrame()) continue;
        const bool isBehind = isInOrder && (isReverse ? number > inReading : number < inReading);
        const bool wasReadBefore = reading != mFresh.end() && i < reading;
        if (isBehind || (wasReadBefore && !IsAhead(number, inReading))) passed.push_back(*i);
    }
    for (const Slot* slot : passed) std::erase(mFresh, slot);
    Release(passed);
}

/// What playback has asked for out of turn is not read again. Only of a whole loop nothing is left to read.
template <class T>
void PrefetchReader<T>::PassHeld() {
    if (mSource.HasPlayListRegions()) return;
    std::int64_t next = mSource.GetNextFrameNumber();
    for (std::size_t i = 0; i < mFresh.size() && Find(next, false); ++i)
        mSource.TickFrameNumber(next, mSource.GetStepSize());
    if (!Find(next, false)) mSource.SetNextFrameNumber(next);
}

template <class T>
auto PrefetchReader<T>::ReadNext() -> Result {
    mFramesAhead = static_cast<std::int64_t>(mFresh.size());
    PassHeld();
    const std::int64_t before = mSource.GetNextFrameNumber();
    const bool holdsNext = !mSource.HasPlayListRegions() && Find(before, false);
    if (holdsNext || !HasRoom()) {
        TellReady(holdsNext ? mFramesAhead.load() : GetFrameCount());
        return mSource.IsAsync() && !mSource.IsReady() ? kLater : kDone;
    }
    T frame{};
    std::int64_t number = -1;
    try {
        number = mSource.GetNextFrame(&frame);
    } catch (const std::exception& error) {
        vidavad::debug::Trace(std::string("Nothing could be read for playback: ") + error.what() + "\r\n");
    }
    if (number == -1) {
        const std::int64_t after = mSource.GetNextFrameNumber();
        if (after == before) return kDone;  // until playback has moved on
        if (!HasPassedOver(before, after)) return kMore;
        number = before;
        frame = {};
    }
    Keep(number, frame);
    TellReady(GetFrameCount());
    return kMore;
}

/// The source may also have gone back, for its delay has changed.
template <class T>
bool PrefetchReader<T>::HasPassedOver(std::int64_t inBefore, std::int64_t inAfter) const {
    if (mSource.IsLooping() || mSource.HasPlayListRegions()) return true;
    return mOrders.speed < 0.0f ? inAfter < inBefore : inAfter > inBefore;
}

template <class T>
void PrefetchReader<T>::Keep(std::int64_t inNumber, T inFrame) {
    const auto slot = std::find_if(mSlots.begin(), mSlots.end(), [](const auto& s) { return s->users < 0; });
    (*slot)->frame = inFrame;
    (*slot)->isStale = false;
    (*slot)->number = inNumber;
    (*slot)->users.store(0, std::memory_order_release);
    mFresh.push_back(slot->get());
    if (mFresh.size() >= 2) {
        Release(mStale);
    } else if (Slot* const stale = Find(inNumber, true)) {
        std::erase(mStale, stale);
        Slots replaced{stale};
        Release(replaced);
    }
}

/// A short loop has fewer frames than there is room for.
template <class T>
void PrefetchReader<T>::TellReady(std::int64_t inMostFrames) {
    const int needed = mSource.GetBuffersToFillBeforeReady();
    if (needed <= 0 || mSource.IsReady()) return;
    const auto filled = std::count_if(mFresh.begin(), mFresh.end(),
                                      [](const Slot* inSlot) { return !inSlot->frame || inSlot->frame->state == 1; });
    if (filled >= std::min<std::int64_t>(needed, inMostFrames)) mSource.SendSourceReadySignal();
}

template <class T>
bool PrefetchReader<T>::TryRelease(Slot& ioSlot) {
    std::int32_t users = 0;
    if (!ioSlot.users.compare_exchange_strong(users, kClosed, std::memory_order_acquire)) return false;
    ioSlot.number = kNone;
    if (ioSlot.frame) mSource.RecycleBuffer(std::exchange(ioSlot.frame, T{}));
    return true;
}

template <class T>
void PrefetchReader<T>::Release(Slots& ioSlots) {
    Slots used;
    for (Slot* const slot : std::exchange(ioSlots, {}))
        if (!TryRelease(*slot)) used.push_back(slot);
    for (Slot* const slot : used) {
        slot->number = kNone;  // nobody else finds it
        mLeaving.push_back(slot);
    }
}

template <class T>
void PrefetchReader<T>::ReleaseAll() {
    mAsked.Clear();
    Release(mStale);
    Release(mFresh);
}

template class PrefetchReader<AudioFrame*>;
template class PrefetchReader<VideoFrame*>;

}  // namespace zedevirav
