/// The engine's only source of time. Time stamps, delayed posts and timed waits all follow it, so a test can
/// hold it still and move it by hand.
#pragma once

#include <condition_variable>
#include <cstdint>
#include <mutex>

namespace vidavad::threads {

struct Clock {
    using Nanoseconds = std::uint64_t;
    static constexpr Nanoseconds kNever = ~Nanoseconds(0);

    /// Nanoseconds of the monotonic clock, or of the manual one. Never 0 and never kNever.
    static Nanoseconds Now();

    /// Waits until notified (or spuriously woken) or until Now() reaches inDeadline. True while the deadline has not
    /// passed. Every timed wait goes through here: a manual clock wakes it when it is moved.
    static bool WaitUntil(std::condition_variable& ioCondition, std::unique_lock<std::mutex>& ioLock,
                          Nanoseconds inDeadline);

    /// The moment that is so many milliseconds from now.
    static Nanoseconds After(std::uint32_t inMilliseconds) { return Now() + Nanoseconds(inMilliseconds) * 1'000'000; }

    /// For tests: stops the clock at its present time; false lets real time go on from there.
    static void SetManual(bool inManual);
    /// For tests: moves the manual clock and wakes every timed wait.
    static void Advance(Nanoseconds inStep);
};

}  // namespace vidavad::threads
