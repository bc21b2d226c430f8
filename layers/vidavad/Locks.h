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
};

class Gate {
public:
    explicit Gate(bool inOpen);
    void Open();
    void Close();
    bool PassThrough(std::int32_t inMilliseconds);  // true when open; -1 waits without limit, 0 only asks
};

class SyncPoint {  // rendezvous, reusable
public:
    explicit SyncPoint(unsigned inParties);
    void Wait();  // returns when all parties have come
};

std::uint32_t GetCurrentThreadID();  // never 0; gettid()

}  // namespace vidavad::threads
