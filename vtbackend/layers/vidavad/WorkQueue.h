/// What the executors and the main loop are made of: functions in the order in which they are due, and the call of
/// one of them.
#pragma once

#include "vtbackend/layers/vidavad/Clock.h"
#include "vtbackend/layers/vidavad/Executors.h"

#include <deque>
#include <map>
#include <utility>
#include <vector>

namespace vidavad::threads {

/// Functions by due time, then posting order. The owner's lock guards it. Whatever is taken out must be run or
/// destroyed after that lock is released, since destroying a function can run anybody's code.
class WorkQueue {
public:
    using Owner = std::uint64_t;  // 0: nobody's
    struct Work {
        Function function;
        Owner owner;
    };

    void Push(Function inFunction, std::uint32_t inDelay, Owner inOwner = 0);

    using Place = std::pair<Clock::Nanoseconds, std::uint64_t>;  // due time and number

    bool IsEmpty() const { return mPrompt.empty() && mDelayed.empty(); }
    Clock::Nanoseconds NextDue() const { return Front().first; }  // kNever when empty
    bool HasDue() const { return !IsEmpty() && NextDue() <= Clock::Now(); }
    bool HasDue(Owner inOwner) const;
    /// The end of what is due now, and whether something is left before such an end.
    Place GetEndOfDue() const { return {Clock::Now(), mCount}; }
    bool HasUpTo(const Place& inEnd) const { return !IsEmpty() && Front() <= inEnd; }

    Work TakeNext();  // there must be one
    [[nodiscard]] std::vector<Work> TakeAll();
    [[nodiscard]] std::vector<Work> TakeLater();  // those not yet due
    [[nodiscard]] std::vector<Work> TakeOwned(Owner inOwner);

private:
    Place Front() const;
    template <class Condition>
    std::vector<Work> TakeIf(Condition inCondition);  // called with (due time, work)

    std::deque<std::pair<Place, Work>> mPrompt;  // posted without delay, and so in order
    std::map<Place, Work> mDelayed;
    std::uint64_t mCount = 0;
};

/// Runs posted functions and knows for whom the calling thread does so.
class Run {
public:
    /// Calls and destroys the function. What it throws is traced and goes no further.
    static void Call(Function inFunction, const void* inExecutor);
    /// Whether the calling thread is inside a function of this executor.
    static bool IsInside(const void* inExecutor);

private:
    Run(const void* inExecutor) : mExecutor(inExecutor), mOuter(std::exchange(tInnermost, this)) {}
    ~Run() { tInnermost = mOuter; }

    const void* const mExecutor;
    const Run* const mOuter;
    static thread_local const Run* tInnermost;
};

}  // namespace vidavad::threads
