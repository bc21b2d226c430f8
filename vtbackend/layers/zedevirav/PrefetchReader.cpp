#include "vtbackend/layers/zedevirav/PrefetchReader.h"

#include "vtbackend/layers/vidavad/Failures.h"

#include <algorithm>
#include <thread>

namespace zedevirav {

template <class T>
PrefetchReader<T>::PrefetchReader(std::unique_ptr<PrefetchSource<T>> inSource)
    : mSource(std::move(inSource)), mSamplesPerFrame(std::max<std::int64_t>(mSource->GetSamplesPerFrame(), 1)) {
    for (int i = 0; i < mSource->GetNumPrefetchBuffers(); ++i) mSlots.push_back(std::make_unique<Slot>());
}

template <class T>
PrefetchReader<T>::~PrefetchReader() {
    Close();
}

template <class T>
void PrefetchReader<T>::SetPlan(const std::shared_ptr<ReadingPlan>& inPlan) {
    if (!mPlan) mPlan = inPlan;
}

template <class T>
void PrefetchReader<T>::SetSpan(std::int64_t inStart, std::int64_t inEnd) {
    mSpanStart = inStart;
    mSpanEnd = inEnd;
}

template <class T>
void PrefetchReader<T>::Retire() {
    mIsRetired = true;
    ReadingThreads::Instance().Remove(*this);
}

template <class T>
void PrefetchReader<T>::Close() {
    if (!mSource) return;
    StopSource();
    for (const auto& slot : mSlots) {
        for (; slot->users >= 0; std::this_thread::yield()) Release(*slot);  // a block is being copied from it
    }
    mSource.reset();
}

// ---- The render side

template <class T>
bool PrefetchReader<T>::TryPin(Slot& ioSlot, std::int64_t inNumber, Pin& outPin) {
    std::int32_t users = ioSlot.users.load(std::memory_order_relaxed);
    while (users >= 0) {
        if (!ioSlot.users.compare_exchange_weak(users, users + 1, std::memory_order_acquire)) continue;
        Pin pin(ioSlot);
        if (ioSlot.number != inNumber) return false;
        outPin = std::move(pin);
        return true;
    }
    return false;
}

template <class T>
auto PrefetchReader<T>::GetFrame(std::int64_t inNumber) const -> Pin {
    Pin pin;
    if (mPlan && mPlan->GetRun() != mSeenRun) return pin;
    // The new one comes before the old one goes: whoever has missed both in between finds the new one.
    constexpr int kTries = 3;
    for (int i = 0; i < kTries && !pin; ++i) {
        Slot* newest = nullptr;
        for (const auto& slot : mSlots)
            if (slot->number == inNumber && slot->users >= 0 && (!newest || slot->revision > newest->revision))
                newest = slot.get();
        if (newest) TryPin(*newest, inNumber, pin);
    }
    return pin;
}

template <class T>
bool PrefetchReader<T>::HasFrame(std::int64_t inNumber) const {
    const Slot* const slot = Find(inNumber, true);
    return (slot && slot->users >= 0) || mSlots.empty() || IsLate();
}

template <class T>
bool PrefetchReader<T>::HasMedia(const PlayOrder& inOrder, const PlayOrder::Place& inPlace,
                                 std::int64_t inCount) const {
    const bool hasOnlyMovedOn = mIsStarted && mPlan->GetChanges() == mSeenChanges;  // then what is held still tells
    if (HasNews() && !hasOnlyMovedOn) return IsLate();
    if (!mIsStarted) return true;
    bool isThere = true;
    const PlayOrder::Place needed = inOrder.Move(inPlace, GetLead());
    inOrder.ForEachFrame(needed, inCount, mSamplesPerFrame,
                         [&](std::int64_t inNumber) { return isThere = HasFrame(inNumber); });
    return isThere;
}

template <class T>
bool PrefetchReader<T>::IsReady() const {
    return (!HasNews() && mIsReady) || IsLate();
}

template <class T>
bool PrefetchReader<T>::HasNews() const {
    return mPlan && !mIsRetired && (mPlan->GetChanges() != mSeenChanges || GetPlaybackFrame() != mSeenFrame);
}

template <class T>
void PrefetchReader<T>::Renew() {
    ++mRevision;
    if (mPlan) mPlan->Touch();
}

// ---- The reading threads

template <class T>
auto PrefetchReader<T>::Serve() -> Result {
    for (const auto& slot : mSlots)
        if (slot->number == kNone && slot->users >= 0) Release(*slot);  // somebody used it until now
    if (MustLook())
        Look();
    else if (mMissing < mWanted.size() && (mSource->IsBusy() || !Read(mWanted[mMissing])))
        return kLater;
    FindMissing();
    mIsReady = !mIsStarted || IsSourceReady();
    if (mMissing < mWanted.size()) return kMore;
    return mIsReady ? kDone : kLater;
}

template <class T>
bool PrefetchReader<T>::MustLook() const {
    const ReadingPlan::Planned planned = mPlan->GetPlanned();
    return planned.changes != mSeenChanges || ToFrame(planned.place.position, mSamplesPerFrame) != mSeenFrame;
}

template <class T>
std::int64_t PrefetchReader<T>::GetUrgency() const {
    constexpr std::int64_t kUnknown = -1;  // to look takes no time
    return MustLook() ? kUnknown : static_cast<std::int64_t>(mMissing);
}

template <class T>
std::uint64_t PrefetchReader<T>::GetDrive() const {
    const auto* const source = dynamic_cast<const AudioPrefetchSource*>(mSource.get());
    return source ? source->GetDrive() : 0;
}

template <class T>
void PrefetchReader<T>::Look() {
    const auto [place, changes] = mPlan->GetPlanned();  // first: what changes meanwhile is news again
    const std::uint64_t run = mPlan->GetRun();
    const ReadingPlan::Orders orders = *mPlan->Read();
    mSourceLead = mSource->GetNumSamplesAheadOfPlayback() - GetFrameCount() * mSamplesPerFrame;
    mFramesPerRead = mSource->GetFramesPerRead(orders.order.speed);
    const std::vector<std::int64_t> wantedBefore =
        std::exchange(mWanted, orders.isRunning ? GetWanted(orders.order, place) : std::vector<std::int64_t>());
    const bool isNear = std::any_of(mWanted.begin(), mWanted.end(), [this](std::int64_t inFrame) {
        return inFrame * mSamplesPerFrame < mSpanEnd && (inFrame + 1) * mSamplesPerFrame > mSpanStart;
    });
    if (!isNear) mWanted.clear();
    if (!isNear || mSeenRun != run) StopSource();
    if (isNear) {
        GiveRange(orders);
        CountPassed(wantedBefore);
        ReleaseUnwanted();
        if (!mIsStarted || DropOldPictures()) StartSource();
    }
    mSeenRun = run;
    mSeenFrame = ToFrame(place.position, mSamplesPerFrame);
    mSeenChanges = changes;
}

/// It begins where playback stands, not where the audio is needed first: so there is something at hand when less
/// latency is to be made up for, and when more. Only what takes longer than half of all that moves it.
template <class T>
std::vector<std::int64_t> PrefetchReader<T>::GetWanted(const PlayOrder& inOrder,
                                                       const PlayOrder::Place& inPlace) const {
    const std::int64_t most = GetFrameCount() * mSamplesPerFrame / 2, length = mSamplesPerFrame * mFramesPerRead;
    const PlayOrder::Place first = inOrder.Move(inPlace, std::max<std::int64_t>(GetLead() - most, 0));
    std::vector<std::int64_t> frames = mSource->IsAsync() ? inOrder.GetSeenFrames(first, length, mSlots.size())
                                                          : inOrder.GetFrames(first, length, mSlots.size());
    for (std::int64_t& frame : frames) frame *= mFramesPerRead;
    return frames;
}

template <class T>
void PrefetchReader<T>::CountPassed(const std::vector<std::int64_t>& inWantedBefore) {
    if (!mSource->IsAsync()) return;
    const auto first = std::find(inWantedBefore.begin(), inWantedBefore.end(), mWanted.front());
    mPassed = first == inWantedBefore.end() ? 0 : mPassed + static_cast<std::size_t>(first - inWantedBefore.begin());
}

// ---- The source

/// Reading asks for each frame by its number. Sources may still want to know what is played.
template <class T>
void PrefetchReader<T>::GiveRange(const ReadingPlan::Orders& inOrders) {
    const PlayOrder& order = inOrders.order;
    const std::int64_t end = order.Loops() ? order.loopEnd : order.end;
    mSource->SetStartTime(inOrders.startTime);
    mSource->SetActualStartTime(inOrders.startTime);
    mSource->SetStartFrame(ToFrame(inOrders.startTime, mSamplesPerFrame));
    mSource->SetEndTime(end);
    mSource->SetEndFrame(ToFrame(std::max(end, order.loopBack + 1) - 1, mSamplesPerFrame));
    mSource->SetLoopBackTime(order.loopBack);
    mSource->SetLoopBackFrame(ToFrame(order.loopBack, mSamplesPerFrame));
    mSource->SetLooping(order.Loops());
    mSource->SetSpeed(order.speed, mWanted.front());
    mSource->SetPlaying(!inOrders.isScrubbing);
    mSource->SetScrubbing(inOrders.isScrubbing);
}

template <class T>
void PrefetchReader<T>::StartSource() {
    mSource->Start(mWanted.front(), 1);
    mIsStarted = true;
}

template <class T>
void PrefetchReader<T>::StopSource() {
    if (mIsStarted.exchange(false)) mSource->Stop();
    for (const auto& slot : mSlots) Release(*slot);
}

/// Pictures come later than they are asked for. When nobody wants any of them now, a source that starts anew cancels
/// them.
template <class T>
bool PrefetchReader<T>::DropOldPictures() {
    if (!mSource->HasReadsToCancel()) return false;
    if (std::any_of(mWanted.begin(), mWanted.end(), [this](std::int64_t n) { return Find(n, true); })) return false;
    for (const auto& slot : mSlots)
        if (slot->frame && slot->frame->state != 1) Release(*slot);
    return true;
}

template <class T>
bool PrefetchReader<T>::IsSourceReady() {
    const int needed = mSource->GetBuffersToFillBeforeReady();
    if (needed <= 0 || mSource->IsReady()) return true;
    const auto filled = std::count_if(mWanted.begin(), mWanted.end(), [this](std::int64_t inNumber) {
        const Slot* const slot = Find(inNumber, true);
        return slot && (!slot->frame || slot->frame->state == 1);
    });
    if (filled < std::min<std::ptrdiff_t>(needed, std::ssize(mWanted))) return false;
    mSource->SendSourceReadySignal();
    return true;
}

// ---- Frames

template <class T>
auto PrefetchReader<T>::Find(std::int64_t inNumber, bool inIsCurrent) const -> Slot* {
    const auto found = std::find_if(mSlots.begin(), mSlots.end(), [&](const auto& inSlot) {
        return inSlot->number == inNumber && (inSlot->revision == GetRevision()) == inIsCurrent;
    });
    return found == mSlots.end() ? nullptr : found->get();
}

/// The nearest one; of pictures the nearest that won't pass while it is read, if that takes as long as the last time.
template <class T>
void PrefetchReader<T>::FindMissing() {
    const std::size_t count = mWanted.size(), first = std::min(mPassed, count);
    for (std::size_t i = 0; i < count; ++i) {
        mMissing = (first + i) % count;
        if (!Find(mWanted[mMissing], true)) return;
    }
    mMissing = count;
}

/// False: there is no room, for somebody still uses frames that nobody wants, or still reads such pictures.
template <class T>
bool PrefetchReader<T>::Read(std::int64_t inNumber) {
    Slot* const slot = FindRoom();
    if (!slot) return false;
    slot->attempt = mPlan->GetAttempt();
    const std::uint64_t revision = GetRevision();  // first: what changes while it is read makes it an old one
    T frame{};
    std::int64_t number = -1;
    mPassed = 0;
    mSource->SetCurrentPlaybackFrame(mSeenFrame);
    mSource->SetNextFrameNumber(inNumber);
    const auto isRefused = [&] { return number == -1 && mSource->GetNextFrameNumber() == inNumber; };
    try {
        number = mSource->GetNextFrame(&frame);
        if (mSource->IsAsync() && isRefused()) return false;
    } catch (...) {  // whatever a format plug-in throws
        vidavad::debug::TraceFailure("Nothing could be read for playback");
    }
    // What it has passed over is silent, and what it refuses is so for now.
    slot->wasRefused = isRefused();
    slot->frame = number == -1 ? T{} : frame;
    slot->revision = revision;
    slot->number = inNumber;
    slot->users.store(0, std::memory_order_release);
    for (const auto& other : mSlots)
        if (other.get() != slot && other->number == inNumber) Release(*other);
    return true;
}

/// When all that is here has become old, what is heard last makes room, and the rest stays until it has been read anew.
template <class T>
auto PrefetchReader<T>::FindRoom() -> Slot* {
    const auto free = std::find_if(mSlots.begin(), mSlots.end(), [](const auto& inSlot) { return inSlot->users < 0; });
    if (free != mSlots.end()) return free->get();
    for (auto number = mWanted.rbegin(); number != mWanted.rend(); ++number) {
        Slot* const old = Find(*number, false);
        if (!old) continue;
        Release(*old);
        return old->users < 0 ? old : nullptr;
    }
    return nullptr;
}

/// Whoever uses it just now keeps it, but nobody else finds it.
template <class T>
void PrefetchReader<T>::Release(Slot& ioSlot) {
    ioSlot.number = kNone;
    std::int32_t users = 0;
    if (!ioSlot.users.compare_exchange_strong(users, kClosed, std::memory_order_acquire)) return;
    if (ioSlot.frame) mSource->RecycleBuffer(std::exchange(ioSlot.frame, T{}));
}

template <class T>
void PrefetchReader<T>::ReleaseUnwanted() {
    for (const auto& slot : mSlots) {
        if (std::find(mWanted.begin(), mWanted.end(), slot->number) == mWanted.end()) Release(*slot);
        const bool isMissing = slot->frame && slot->frame->state == 1 && slot->frame->isMissing;
        if (slot->wasRefused || (isMissing && slot->attempt != mPlan->GetAttempt()))
            slot->revision = 0;  // it is asked for again
    }
}

template class PrefetchReader<AudioFrame*>;
template class PrefetchReader<VideoFrame*>;

}  // namespace zedevirav
