/*
 * Builds an owner-aware lock from a standard mutex, held only briefly, and a condition on which
 * waiting threads sleep until the owner is zero.
 */
#include "vtbackend/core/Mutex.h"

#include "vtbackend/layers/vidavad/Locks.h"

namespace vtb::threads {

using vidavad::threads::GetCurrentThreadID;

bool Mutex::Lock() {
    if (IsOwnedByCurrentThread()) return false;
    std::unique_lock state(mState);
    Acquire(state);
    return true;
}

void Mutex::Unlock() {
    if (!IsOwnedByCurrentThread()) return;
    const std::lock_guard state(mState);
    Release();
}

bool Mutex::Try(bool& outAcquired) {
    outAcquired = false;
    // Success without acquiring: a guard must not unlock what an outer one holds.
    if (IsOwnedByCurrentThread()) return true;
    const std::lock_guard state(mState);
    if (mOwner != 0) return false;
    mOwner = GetCurrentThreadID();
    return outAcquired = true;
}

bool Mutex::IsOwnedByCurrentThread() const {
    return mOwner == GetCurrentThreadID();
}

void Mutex::Acquire(std::unique_lock<std::mutex>& ioState) {
    // The wait lets go of the state while it sleeps, so the owner can get in to release.
    mFreed.wait(ioState, [&] { return mOwner == 0; });
    mOwner = GetCurrentThreadID();
}

void Mutex::Release() {
    mOwner = 0;
    mFreed.notify_one();
}

bool Mutex::ScLocker::TryLock() {
    bool acquired;
    mLastTry = mMutex.Try(acquired);
    mHolds = mHolds || acquired;  // a guard that has the lock keeps it
    return mLastTry;
}

}  // namespace vtb::threads
