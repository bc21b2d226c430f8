#include "vtbackend/layers/vidavad/Clock.h"

#include "vtbackend/layers/vidavad/ProcessWide.h"

#include <atomic>
#include <chrono>

namespace vidavad::threads {

namespace {

/// A thread in WaitUntil, on its stack: waiting takes no memory. It may not leave, and so may not destroy its lock,
/// while a wake-up holds it.
struct Waiter {
    std::condition_variable& condition;
    std::mutex& lock;
    int holds = 0;
    Waiter* newer = nullptr;
    Waiter* older = nullptr;
};

/// The time shown is the monotonic clock plus mShift, or mFrozen while that is not 0.
/// mLock guards the list of waiters and every change of the time; nothing else is locked under it.
class TimeSource {
public:
    Clock::Nanoseconds Now() const {
        const Clock::Nanoseconds frozen = mFrozen.load(std::memory_order_acquire);
        return frozen ? frozen : Monotonic() + mShift.load(std::memory_order_relaxed);
    }

    void SetManual(bool inManual) {
        {
            const std::lock_guard lock(mLock);
            const Clock::Nanoseconds now = Now();
            mShift.store(now - Monotonic(), std::memory_order_relaxed);
            mFrozen.store(inManual ? now : 0, std::memory_order_release);
        }
        WakeAll();
    }

    void Advance(Clock::Nanoseconds inStep) {
        {
            const std::lock_guard lock(mLock);
            if (mFrozen.load(std::memory_order_relaxed)) mFrozen.fetch_add(inStep, std::memory_order_release);
        }
        WakeAll();
    }

    void Wait(std::condition_variable& ioCondition, std::unique_lock<std::mutex>& ioLock,
              Clock::Nanoseconds inDeadline) {
        Waiter waiter{ioCondition, *ioLock.mutex()};
        Enter(waiter);
        // Entered first, looked second: a step of the clock from here on finds this thread in the list.
        const Clock::Nanoseconds now = Now();
        if (now < inDeadline) {
            if (mFrozen.load(std::memory_order_acquire))
                ioCondition.wait(ioLock);
            else
                ioCondition.wait_for(ioLock, std::chrono::nanoseconds(std::min(inDeadline - now, kLongestWait)));
        }
        Leave(waiter, ioLock);
    }

private:
    // Keeps the sum with the system's clock in range; who waits longer than a day is woken and waits again.
    static constexpr Clock::Nanoseconds kLongestWait = 86'400'000'000'000;

    static Clock::Nanoseconds Monotonic() {
        const auto now = std::chrono::steady_clock::now().time_since_epoch();
        return Clock::Nanoseconds(std::chrono::duration_cast<std::chrono::nanoseconds>(now).count()) + 1;
    }

    void Enter(Waiter& ioWaiter) {
        const std::lock_guard lock(mLock);
        ioWaiter.older = mNewest;
        if (mNewest) mNewest->newer = &ioWaiter;
        mNewest = &ioWaiter;
    }

    void Leave(Waiter& ioWaiter, std::unique_lock<std::mutex>& ioLock) {
        std::unique_lock lock(mLock);
        const bool isHeld = ioWaiter.holds > 0;
        if (isHeld) {
            // The wake-up wants the lock that this thread has, so let it through first.
            ioLock.unlock();
            mReleased.wait(lock, [&] { return ioWaiter.holds == 0; });
        }
        (ioWaiter.newer ? ioWaiter.newer->older : mNewest) = ioWaiter.older;
        if (ioWaiter.older) ioWaiter.older->newer = ioWaiter.newer;
        lock.unlock();
        if (isHeld) ioLock.lock();
    }

    /// Takes each waiter's lock before it notifies: the waiter has then either seen the new time or sleeps. Those who
    /// come meanwhile, in front of the others, have seen it too.
    void WakeAll() {
        std::unique_lock lock(mLock);
        for (Waiter* waiter = mNewest; waiter;) {
            ++waiter->holds;
            lock.unlock();
            {
                const std::lock_guard waiting(waiter->lock);
                waiter->condition.notify_all();
            }
            lock.lock();
            Waiter* const next = waiter->older;
            --waiter->holds;
            mReleased.notify_all();
            waiter = next;
        }
    }

    std::mutex mLock;
    std::condition_variable mReleased;
    Waiter* mNewest = nullptr;
    std::atomic<Clock::Nanoseconds> mFrozen{0};
    std::atomic<Clock::Nanoseconds> mShift{0};
};

}  // namespace

Clock::Nanoseconds Clock::Now() {
    return utility::TheOne<TimeSource>().Now();
}

bool Clock::WaitUntil(std::condition_variable& ioCondition, std::unique_lock<std::mutex>& ioLock,
                      Nanoseconds inDeadline) {
    if (inDeadline == kNever) {
        ioCondition.wait(ioLock);
        return true;
    }
    utility::TheOne<TimeSource>().Wait(ioCondition, ioLock, inDeadline);
    return Now() < inDeadline;
}

void Clock::SetManual(bool inManual) {
    utility::TheOne<TimeSource>().SetManual(inManual);
}

void Clock::Advance(Nanoseconds inStep) {
    utility::TheOne<TimeSource>().Advance(inStep);
}

}  // namespace vidavad::threads
