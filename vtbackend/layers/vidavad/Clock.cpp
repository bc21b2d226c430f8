#include "vtbackend/layers/vidavad/Clock.h"

#include <atomic>
#include <chrono>
#include <list>

namespace vidavad::threads {

namespace {

/// A thread in WaitUntil. It may not leave, and so may not destroy its lock, while a wake-up holds it.
struct Waiter {
    std::condition_variable& condition;
    std::mutex& lock;
    int holds = 0;
};

/// The time shown is the monotonic clock plus mShift, or mFrozen while that is not 0.
/// mLock guards the list of waiters and every change of the time; nothing else is locked under it.
class TimeSource {
public:
    static TimeSource& Instance() {
        static auto* const instance = new TimeSource;  // used until the very end of the process
        return *instance;
    }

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
        const auto waiter = Enter(ioCondition, *ioLock.mutex());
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

    std::list<Waiter>::iterator Enter(std::condition_variable& ioCondition, std::mutex& ioLock) {
        const std::lock_guard lock(mLock);
        return mWaiters.insert(mWaiters.end(), Waiter{ioCondition, ioLock});
    }

    void Leave(std::list<Waiter>::iterator inWaiter, std::unique_lock<std::mutex>& ioLock) {
        std::unique_lock lock(mLock);
        if (inWaiter->holds > 0) {
            // The wake-up wants the lock that this thread has, so let it through first.
            ioLock.unlock();
            mReleased.wait(lock, [&] { return inWaiter->holds == 0; });
            mWaiters.erase(inWaiter);
            lock.unlock();
            ioLock.lock();
            return;
        }
        mWaiters.erase(inWaiter);
    }

    /// Takes each waiter's lock before it notifies: the waiter has then either seen the new time or sleeps.
    void WakeAll() {
        std::list<Waiter*> held;
        {
            const std::lock_guard lock(mLock);
            for (Waiter& waiter : mWaiters) {
                ++waiter.holds;
                held.push_back(&waiter);
            }
        }
        for (Waiter* waiter : held) {
            {
                const std::lock_guard lock(waiter->lock);
                waiter->condition.notify_all();
            }
            const std::lock_guard lock(mLock);
            --waiter->holds;
            mReleased.notify_all();
        }
    }

    std::mutex mLock;
    std::condition_variable mReleased;
    std::list<Waiter> mWaiters;
    std::atomic<Clock::Nanoseconds> mFrozen{0};
    std::atomic<Clock::Nanoseconds> mShift{0};
};

}  // namespace

Clock::Nanoseconds Clock::Now() {
    return TimeSource::Instance().Now();
}

bool Clock::WaitUntil(std::condition_variable& ioCondition, std::unique_lock<std::mutex>& ioLock,
                      Nanoseconds inDeadline) {
    if (inDeadline == kNever) {
        ioCondition.wait(ioLock);
        return true;
    }
    TimeSource::Instance().Wait(ioCondition, ioLock, inDeadline);
    return Now() < inDeadline;
}

void Clock::SetManual(bool inManual) {
    TimeSource::Instance().SetManual(inManual);
}

void Clock::Advance(Nanoseconds inStep) {
    TimeSource::Instance().Advance(inStep);
}

}  // namespace vidavad::threads
