#include "vtbackend/layers/vidavad/Locks.h"

#include "vtbackend/layers/vidavad/Clock.h"

#include <unistd.h>

namespace vidavad::threads {

void RecursiveMutex::Lock(const char* inName) {
    mMutex.lock();
    if (mDepth++ == 0) mHolder = inName;
}

bool RecursiveMutex::TryLock(const char* inName) {
    if (!mMutex.try_lock()) return false;
    if (mDepth++ == 0) mHolder = inName;
    return true;
}

void RecursiveMutex::Unlock() {
    if (--mDepth == 0) mHolder = nullptr;
    mMutex.unlock();
}

Gate::Gate(bool inOpen) : mOpen(inOpen) {}

void Gate::Open() {
    // Notified under the lock: the waiter may destroy the gate once it can take the lock.
    const std::lock_guard lock(mLock);
    mOpen = true;
    mOpened.notify_all();
}

void Gate::Close() {
    const std::lock_guard lock(mLock);
    mOpen = false;
}

bool Gate::PassThrough(std::int32_t inMilliseconds) {
    std::unique_lock lock(mLock);
    if (mOpen || inMilliseconds == 0) return mOpen;
    const Clock::Nanoseconds deadline =
        inMilliseconds < 0 ? Clock::kNever : Clock::After(std::uint32_t(inMilliseconds));
    while (!mOpen && Clock::WaitUntil(mOpened, lock, deadline)) {
    }
    return mOpen;
}

SyncPoint::SyncPoint(unsigned inParties) : mParties(inParties) {}

void SyncPoint::Wait() {
    std::unique_lock lock(mLock);
    if (++mArrived >= mParties) {
        mArrived = 0;
        ++mRound;
        mComplete.notify_all();
        return;
    }
    const std::uint64_t round = mRound;
    mComplete.wait(lock, [&] { return mRound != round; });
}

std::uint32_t GetCurrentThreadID() {
    return std::uint32_t(::gettid());
}

}  // namespace vidavad::threads
