/// A mutex whose owner can wait in it for a notification.
#pragma once

#include "vtbackend/core/Mutex.h"

#include <deque>

namespace vtb::threads {

/// A notification without a waiter is remembered: the next wait returns at once. Callers check their condition again
/// in a loop.
class ConditionalVariable : public Mutex {
public:
    class ScLocker;

    using Mutex::Mutex;

    /// The waits give the mutex up meanwhile and have it again on return, in every case. Only its owner may wait;
    /// anybody else violates the contract. Those with a limit return true when the time ran out.
    virtual void Wait();
    virtual bool WaitFor(std::uint64_t inNanoseconds);    // whole milliseconds count
    virtual bool WaitUntil(std::uint64_t inNanoseconds);  // a moment that has passed: false at once
    /// Wakes one of those who wait.
    virtual void Notify();
    /// Wakes all who wait at this moment.
    virtual void NotifyAll();

private:
    struct Waiter {
        std::condition_variable wake;
        bool notified = false;
    };

    bool Sleep(std::uint64_t inDeadline);  // true when the time ran out
    static void Wake(Waiter& ioWaiter);

    std::deque<Waiter*> mWaiters;  // in order of arrival; whoever is notified leaves at once
    bool mRemembered = false;
};

/// A wait through the guard ends its care for good: the caller then releases the lock with Unlock.
class ConditionalVariable::ScLocker {
public:
    explicit ScLocker(ConditionalVariable& ioVariable) : mVariable(ioVariable), mHolds(ioVariable.Lock()) {}
    ~ScLocker() {
        if (mHolds) mVariable.Unlock();
    }
    ScLocker(const ScLocker&) = delete;
    ScLocker& operator=(const ScLocker&) = delete;

    void Wait() { mHolds = false, mVariable.Wait(); }
    bool WaitFor(std::uint64_t inNanoseconds) { return mHolds = false, mVariable.WaitFor(inNanoseconds); }
    bool WaitUntil(std::uint64_t inNanoseconds) { return mHolds = false, mVariable.WaitUntil(inNanoseconds); }
    void Notify() { mVariable.Notify(); }
    void NotifyAll() { mVariable.NotifyAll(); }

private:
    ConditionalVariable& mVariable;
    bool mHolds;
};

}  // namespace vtb::threads
