/// A lock for the application that knows its owner and treats misuse as a contract violation.
#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <string>

namespace vtb::threads {

/// Not recursive: a second Lock by the owner returns false, is not counted, and leaves the mutex held once.
class Mutex {
public:
    class ScLocker;

    Mutex() = default;
    explicit Mutex(std::u16string inName) : mName(std::move(inName)) {}
    Mutex(const Mutex&) = delete;
    Mutex& operator=(const Mutex&) = delete;
    virtual ~Mutex() = default;

    virtual bool Lock();
    /// Does nothing unless the caller is the owner.
    virtual void Unlock();
    /// False when another thread holds the mutex. outAcquired tells whether this call took it; it stays false when
    /// the caller had it already.
    virtual bool Try(bool& outAcquired);
    virtual bool IsFree() const { return mOwner == 0; }
    virtual bool IsOwnedByCurrentThread() const;

protected:
    void Acquire(std::unique_lock<std::mutex>& ioState);  // waits; both are called under mState
    void Release();

    std::mutex mState;  // held for moments only, never by the owner's work

private:
    std::condition_variable mFreed;
    // Changes only under mState. Whoever finds its own id there may rely on that without it.
    std::atomic<std::uint32_t> mOwner{0};
    const std::u16string mName;  // for whoever looks at the object in a debugger
};

class Mutex::ScLocker {
public:
    explicit ScLocker(Mutex& ioMutex, bool inDeferLock = false)
        : mMutex(ioMutex), mHolds(!inDeferLock && ioMutex.Lock()) {}
    ~ScLocker() {
        if (mHolds) mMutex.Unlock();
    }
    ScLocker(const ScLocker&) = delete;
    ScLocker& operator=(const ScLocker&) = delete;

    /// True when the calling thread has the mutex now, be it through this guard or not.
    bool TryLock();
    /// The result of the last TryLock, false before any.
    bool HasLock() const { return mLastTry; }

private:
    Mutex& mMutex;
    bool mHolds;
    bool mLastTry = false;
};

}  // namespace vtb::threads
