/// Locks, gates and meeting points.
#pragma once

#include <condition_variable>
#include <cstdint>
#include <mutex>

namespace vidavad::threads {

class RecursiveMutex {
public:
    void Lock(const char* inName = nullptr);  // inName: the locking function's full name; pointer kept only while held
    bool TryLock(const char* inName = nullptr);  // never waits
    void Unlock();
    void lock() { Lock(); }  // for std::lock_guard, std::unique_lock
    bool try_lock() { return TryLock(); }
    void unlock() { Unlock(); }
    class ScLocker {
    public:
        explicit ScLocker(RecursiveMutex& m, const char* inName = nullptr) : mMutex(m) { m.Lock(inName); }
        ~ScLocker() { mMutex.Unlock(); }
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
