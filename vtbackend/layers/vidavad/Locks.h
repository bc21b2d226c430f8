/// Locks, gates and meeting points.
#pragma once

#include "vtbackend/layers/vidavad/LockChecks.h"

#include <condition_variable>
#include <cstdint>
#include <mutex>

namespace vidavad::threads {

/// std::mutex for classes that let clang check who holds it.
class VT_LOCK CheckedMutex {
public:
    void lock() VT_ACQUIRES() { mMutex.lock(); }
    bool try_lock() VT_TRIES() { return mMutex.try_lock(); }
    void unlock() VT_RELEASES() { mMutex.unlock(); }

private:
    std::mutex mMutex;
};

class VT_LOCK RecursiveMutex {
public:
    // inName: the locking function's full name; pointer kept only while held
    void Lock(const char* inName = nullptr) VT_ACQUIRES();
    bool TryLock(const char* inName = nullptr) VT_TRIES();  // never waits
    void Unlock() VT_RELEASES();
    void lock() VT_ACQUIRES() { Lock(); }  // for std::lock_guard, std::unique_lock
    bool try_lock() VT_TRIES() { return TryLock(); }
    void unlock() VT_RELEASES() { Unlock(); }
    class VT_SCOPED_LOCK ScLocker {
    public:
        explicit ScLocker(RecursiveMutex& m, const char* inName = nullptr) VT_ACQUIRES(m) : mMutex(m) {
            m.Lock(inName);
        }
        ~ScLocker() VT_RELEASES() { mMutex.Unlock(); }
        ScLocker(const ScLocker&) = delete;
        ScLocker& operator=(const ScLocker&) = delete;

    private:
        RecursiveMutex& mMutex;
    };

private:
    std::recursive_mutex mMutex;
    const char* mHolder = nullptr;  // for whoever looks at a stuck program in a debugger
    int mDepth = 0;
};

/// std::lock_guard for those locks that clang follows.
template <class Mutex>
class VT_SCOPED_LOCK ScLock {
public:
    explicit ScLock(Mutex& ioMutex) VT_ACQUIRES(ioMutex) : mMutex(ioMutex) { mMutex.lock(); }
    ScLock(Mutex& ioMutex, std::adopt_lock_t) VT_REQUIRES(ioMutex) : mMutex(ioMutex) {}
    ~ScLock() VT_RELEASES() { mMutex.unlock(); }
    ScLock(const ScLock&) = delete;
    ScLock& operator=(const ScLock&) = delete;

private:
    Mutex& mMutex;
};

/// std::shared_lock for them.
template <class Mutex>
class VT_SCOPED_LOCK ScSharedLock {
public:
    explicit ScSharedLock(Mutex& ioMutex) VT_ACQUIRES_SHARED(ioMutex) : mMutex(ioMutex) { mMutex.lock_shared(); }
    ~ScSharedLock() VT_RELEASES() { mMutex.unlock_shared(); }
    ScSharedLock(const ScSharedLock&) = delete;
    ScSharedLock& operator=(const ScSharedLock&) = delete;

private:
    Mutex& mMutex;
};

/// A flag to wait for. It stays open after a pass, and every waiter passes.
/// A waiter may destroy it as soon as it is through.
class Gate {
public:
    explicit Gate(bool inOpen);
    void Open();
    void Close();
    bool PassThrough(std::int32_t inMilliseconds);  // true when open; -1 waits without limit, 0 only asks

private:
    std::mutex mLock;
    std::condition_variable mOpened;
    bool mOpen;
};

class SyncPoint {  // rendezvous, reusable
public:
    explicit SyncPoint(unsigned inParties);
    void Wait();  // returns when all parties have come

private:
    std::mutex mLock;
    std::condition_variable mComplete;
    const unsigned mParties;
    unsigned mArrived = 0;
    std::uint64_t mRound = 0;
};

std::uint32_t GetCurrentThreadID();  // never 0; gettid()

}  // namespace vidavad::threads
