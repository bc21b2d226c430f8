#pragma once

#include <pthread.h>

namespace vtb {

/// A shared mutex that gives a waiting writer the next turn. Others let a reader that comes again at once, as a scan
/// does after each block, pass the writer time and again.
///
/// Never to be taken twice on one thread, not even to read: a writer may wait between.
class FairSharedMutex {
public:
    FairSharedMutex() = default;
    ~FairSharedMutex() { pthread_rwlock_destroy(&mLock); }
    FairSharedMutex(const FairSharedMutex&) = delete;
    FairSharedMutex& operator=(const FairSharedMutex&) = delete;

    void lock() { pthread_rwlock_wrlock(&mLock); }
    bool try_lock() { return pthread_rwlock_trywrlock(&mLock) == 0; }
    void unlock() { pthread_rwlock_unlock(&mLock); }
    void lock_shared() { pthread_rwlock_rdlock(&mLock); }
    bool try_lock_shared() { return pthread_rwlock_tryrdlock(&mLock) == 0; }
    void unlock_shared() { pthread_rwlock_unlock(&mLock); }

private:
    pthread_rwlock_t mLock = PTHREAD_RWLOCK_WRITER_NONRECURSIVE_INITIALIZER_NP;
};

}  // namespace vtb
