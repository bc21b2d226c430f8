/// What the executors and the main loop are made of: functions in the order in which they are due, and the call of
/// one of them.
#pragma once

#include "vtbackend/layers/vidavad/Clock.h"
#include "vtbackend/layers/vidavad/Executors.h"

#include <map>
#include <utility>

namespace vidavad::threads {

/// Functions by due time, then posting order. The owner's lock guards it. Whatever is taken out must be run or
/// destroyed after that lock is released, since destroying a function can run anybody's code.
///
/// Only Push takes memory: whoever runs or drops functions needs none.
class WorkQueue {
public:
    using Owner = std::uint64_t;  // 0: nobody's
    struct Work {
        Function function;
        Owner owner;
    };

    using Place = std::pair<Clock::Nanoseconds, std::uint64_t>;  // due time and number
    using Works = std::map<Place, Work>;

    /// The function stays with the caller when there is no memory for its place.
    void Push(Function& ioFunction, std::uint32_t inDelay, Owner inOwner = 0);

    bool IsEmpty() const { return mWorks.empty(); }
    Clock::Nanoseconds NextDue() const { return IsEmpty() ? Clock::kNever : mWorks.begin()->first.first; }
    bool HasDue() const { return !IsEmpty() && NextDue() <= Clock::Now(); }
    bool HasDue(Owner inOwner) const;
    /// The end of what is due now, and whether something is left before such an end.
    Place GetEndOfDue() const { return {Clock::Now(), mCount}; }
    bool HasUpTo(const Place& inEnd) const { return !IsEmpty() && mWorks.begin()->first <= inEnd; }

    Work TakeNext() { return std::move(mWorks.extract(mWorks.begin()).mapped()); }  // there must be one
    [[nodiscard]] Works TakeAll() { return std::exchange(mWorks, {}); }
    [[nodiscard]] Works TakeLater();  // those not yet due
    [[nodiscard]] Works TakeOwned(Owner inOwner);

private:
    Works mWorks;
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

/// The reference that callers hold. Its end lets the queue finish by itself.
template <class Interface, class Queue>
class ExecutorOver : public Interface {
public:
    template <class... Arguments>
    explicit ExecutorOver(Arguments&&... inArguments)
        : mQueue(std::make_shared<Queue>(std::forward<Arguments>(inArguments)...)) {}
    ~ExecutorOver() override { mQueue->Release(); }

    void CallAsynchronously(Function inFunction, std::uint32_t inDelay) override { mQueue->Post(inFunction, inDelay); }
    std::uint32_t GetThreadCount() const override { return mQueue->GetThreadCount(); }
    bool IsCallingThread() const override { return Run::IsInside(mQueue.get()); }
    bool IsTerminated() const override { return mQueue->IsTerminated(); }
    void Terminate() override { mQueue->Terminate(); }
    void WaitUntilDrained() override { mQueue->WaitUntilDrained(); }

private:
    const std::shared_ptr<Queue> mQueue;
};

}  // namespace vidavad::threads
