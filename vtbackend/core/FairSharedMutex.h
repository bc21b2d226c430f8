#pragma once

#include "vtbackend/layers/vidavad/LockChecks.h"

#include <pthread.h>

namespace vtb {

/// A shared mutex that gives a waiting writer the next turn. Others let a reader that comes again at once, as a scan
/// does after each block, pass the writer time and again.
///
/// Never to be taken twice on one thread, not even to read: a writer may wait between.
class VT_LOCK FairSharedMutex {
public:
    FairSharedMutex() = default;
    ~FairSharedMutex() { pthread_rwlock_destroy(&mLock); }
    FairSharedMutex(const FairSharedMutex&) = delete;
    FairSharedMutex& operator=(const FairSharedMutex&) = delete;

    void lock() VT_ACQUIRES() { pthread_rwlock_wrlock(&mLock); }
    bool try_lock() VT_TRIES() { return pthread_rwlock_trywrlock(&mLock) == 0; }
    void unlock() VT_RELEASES() { pthread_rwlock_unlock(&mLock); }
    void lock_shared() VT_ACQUIRES_SHARED() { pthread_rwlock_rdlock(&mLock); }
    bool try_lock_shared() VT_TRIES_SHARED() { return pthread_rwlock_tryrdlock(&mLock) == 0; }
    void unlock_shared() VT_RELEASES_SHARED() { pthread_rwlock_unlock(&mLock); }

private:
    pthread_rwlock_t mLock = PTHREAD_RWLOCK_WRITER_NONRECURSIVE_INITIALIZER_NP;
};

}  // namespace vtb
