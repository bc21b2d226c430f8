/*
 * Lets the owner of a mutex sleep until a notification or a deadline. The waits lead to Sleep,
 * which queues a waiter that lives on the sleeper's own stack; the notifiers take waiters off that
 * queue and wake them. The queue and the remembered flag are guarded by mState. Sleep releases the
 * mutex only while it holds mState, so no notification can slip in between the release and the
 * queueing.
 */
#include "vtbackend/core/ConditionalVariable.h"

#include "vtbackend/layers/vidavad/Clock.h"
#include "vtbackend/layers/vidavad/Config.h"

#include <algorithm>
#include <utility>

namespace vtb::threads {

using vidavad::threads::Clock;

namespace {
constexpr Clock::Nanoseconds kMillisecond = 1'000'000;
}

void ConditionalVariable::Wait() {
    Sleep(Clock::kNever);
}

bool ConditionalVariable::WaitFor(std::uint64_t inNanoseconds) {
    const Clock::Nanoseconds now = Clock::Now();
    // 1'999'999 becomes 1'000'000, and 999'999 becomes 0.
    const Clock::Nanoseconds limit = inNanoseconds / kMillisecond * kMillisecond;
    // Keeps the sum from passing kNever, so a huge limit cannot wrap to a deadline in the past.
    return Sleep(now + std::min(limit, Clock::kNever - now));
}

bool ConditionalVariable::WaitUntil(std::uint64_t inNanoseconds) {
    const Clock::Nanoseconds now = Clock::Now();
    // Without the comparison, the difference for a past moment would wrap to a very long wait.
    // Such a call neither gives up the mutex nor uses up a remembered notification.
    return inNanoseconds > now && WaitFor(inNanoseconds - now);
}

void ConditionalVariable::Notify() {
    const std::lock_guard state(mState);
    if (mWaiters.empty()) {
        // A flag, not a count: several notifications without a waiter let only one later wait
        // through.
        mRemembered = true;
        return;
    }
    Wake(*mWaiters.front());
    mWaiters.pop_front();
}

void ConditionalVariable::NotifyAll() {
    const std::lock_guard state(mState);
    mRemembered = mRemembered || mWaiters.empty();
    for (Waiter* waiter : std::exchange(mWaiters, {})) Wake(*waiter);
}

void ConditionalVariable::Wake(Waiter& ioWaiter) {
    ioWaiter.notified = true;
    // Called with mState held. The sleeper needs mState to return, so its waiter cannot vanish
    // from the stack before this call is done.
    ioWaiter.wake.notify_one();
}

bool ConditionalVariable::Sleep(std::uint64_t inDeadline) {
    if (!IsOwnedByCurrentThread())
        vidavad::utility::ReportContractViolation("::GetCurrentThreadId() == mOwner", __FILE__, __func__, __LINE__);

    std::unique_lock state(mState);
    Release();
    Waiter self;
    self.notified = std::exchange(mRemembered, false);
    if (!self.notified) {
        mWaiters.push_back(&self);
        // Wakes without a notification go round again; the loop ends once notified is set or the
        // deadline has passed.
        while (!self.notified && Clock::WaitUntil(self.wake, state, inDeadline)) {
        }
        // A notifier has already taken its waiter off the queue. After a time-out the sleeper has
        // to do so itself, or the queue would keep a pointer into a dead stack frame.
        if (!self.notified) std::erase(mWaiters, &self);
    }
    Acquire(state);
    return !self.notified;
}

}  // namespace vtb::threads
