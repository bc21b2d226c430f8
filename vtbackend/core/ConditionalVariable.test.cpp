/*
 * Tests the mutex, its guard and the conditional variable with real threads. Waiters starts
 * threads and returns from Add only once the new one sleeps, so a notification sent afterwards
 * finds it in the queue. Its destructor joins them, which makes a thread that was not woken show
 * up as a test that hangs. Elsewhere plays the part of a thread that does not own the mutex.
 */
#include "vtbackend/core/ConditionalVariable.h"
#include "support/ManualClock.h"
#include "vtbackend/layers/vidavad/Config.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>
#include <vector>

using vtb::threads::ConditionalVariable;
using vtb::threads::Mutex;
using namespace std::chrono_literals;

namespace {

/// Runs the function on another thread and waits for it.
template <class Function>
void Elsewhere(Function inFunction) {
    // The join puts the function's effects before the caller's next step and lets it capture
    // locals by reference.
    std::thread(inFunction).join();
}

/// Threads that wait in the variable, each from the moment on at which Add returned.
struct Waiters {
    explicit Waiters(ConditionalVariable& ioVariable) : variable(ioVariable) {}
    ~Waiters() {
        for (std::thread& thread : threads) thread.join();
    }
    template <class Wait>
    void Add(Wait inWait) {
        const int before = entered;
        threads.emplace_back([=, this] {
            variable.Lock();
            // Counted while the mutex is held: whoever sees the new count and then gets the lock
            // knows that the wait has given it up.
            ++entered;
            inWait(variable);
            ++woken;
            variable.Unlock();
        });
        while (entered == before) std::this_thread::yield();
        variable.Lock();  // to be had only once the thread sleeps
        variable.Unlock();
    }
    ConditionalVariable& variable;
    std::vector<std::thread> threads;
    std::atomic<int> entered = 0, woken = 0;
};

}  // namespace

TEST(MutexThreads, KnowsItsOwner) {
    Mutex mutex;
    EXPECT_TRUE(mutex.Lock());
    EXPECT_FALSE(mutex.Lock());  // not counted
    bool acquired = true;
    // The result says that the caller owns the mutex, acquired whether this call took it. Here the
    // thread had it before, so they differ.
    EXPECT_TRUE(mutex.Try(acquired));
    EXPECT_FALSE(acquired);
    Elsewhere([&] {
        mutex.Unlock();  // not its owner
        EXPECT_FALSE(mutex.Try(acquired));
        EXPECT_FALSE(mutex.IsOwnedByCurrentThread());
    });
    EXPECT_FALSE(acquired);
    // One Unlock is enough although Lock was called twice.
    mutex.Unlock();
    EXPECT_TRUE(mutex.IsFree());
}

TEST(MutexThreads, AGuardThatHoldsTheLockKeepsItThroughTryLock) {
    Mutex mutex;
    {
        Mutex::ScLocker guard(mutex);
        // HasLock is false although the guard took the mutex when it was made; it turns true with
        // TryLock.
        EXPECT_FALSE(guard.HasLock());
        EXPECT_TRUE(guard.TryLock());
        EXPECT_TRUE(guard.HasLock());
        EXPECT_FALSE(mutex.IsFree());
    }
    EXPECT_TRUE(mutex.IsFree());
    {
        Mutex::ScLocker deferred(mutex, true);
        EXPECT_TRUE(mutex.IsFree());
        // The thread ends without unlocking, so the mutex stays taken by an owner other than this
        // thread.
        Elsewhere([&] { mutex.Lock(); });
        EXPECT_FALSE(deferred.TryLock());
    }
    // The guard did not get the lock, so its destructor must not have released it.
    EXPECT_FALSE(mutex.IsFree());
}

TEST(ConditionalVariableThreads, NotifyAllWakesEveryoneWhoWaits) {
    ConditionalVariable variable;
    Waiters waiters(variable);
    for (int i = 0; i < 4; ++i) waiters.Add([](ConditionalVariable& v) { v.Wait(); });
    // There is no expectation here: the destructor of waiters returns only when all four threads
    // have woken.
    variable.NotifyAll();
}

TEST(ConditionalVariableThreads, ATimeOutLeavesTheNotificationToOthers) {
    test::ManualClock clock;
    ConditionalVariable variable;
    Waiters waiters(variable);
    // This one queues first and has a limit of one millisecond on the manual clock; the next has
    // no limit.
    waiters.Add([](ConditionalVariable& v) { EXPECT_TRUE(v.WaitFor(1'000'000)); });
    waiters.Add([](ConditionalVariable& v) { v.Wait(); });
    clock.Advance(1ms);
    while (waiters.woken == 0) std::this_thread::yield();
    // Had the timed-out waiter stayed at the front of the queue, this single notification would go
    // to it and the second thread would sleep on.
    variable.Notify();
}

TEST(ConditionalVariableThreads, LimitsAndRememberedNotifications) {
    ConditionalVariable variable;
    variable.Lock();
    EXPECT_TRUE(variable.WaitFor(999'999));  // less than a millisecond is none
    EXPECT_FALSE(variable.WaitUntil(1));     // long past
    // Two notifications leave one memory. Wait uses it up and returns, and WaitFor(0) then finds
    // nothing and times out.
    variable.Notify();
    variable.Notify();
    variable.Wait();
    EXPECT_TRUE(variable.WaitFor(0));
    variable.NotifyAll();
    // NotifyAll is remembered too when nobody waits, so even the longest limit returns at once.
    EXPECT_FALSE(variable.WaitFor(~std::uint64_t(0)));
    EXPECT_TRUE(variable.IsOwnedByCurrentThread());
    variable.Unlock();
    EXPECT_THROW(variable.Wait(), vidavad::utility::contract_violation);
}

TEST(ConditionalVariableThreads, AWaitThroughTheGuardLeavesTheLockToTheCaller) {
    ConditionalVariable variable;
    {
        ConditionalVariable::ScLocker guard(variable);
        // Sent ahead so that the wait returns at once; no other thread is there to wake this one.
        guard.Notify();
        guard.Wait();
    }
    // The guard is gone by now, yet the mutex is still held, so the test has to unlock it.
    EXPECT_TRUE(variable.IsOwnedByCurrentThread());
    variable.Unlock();
}
