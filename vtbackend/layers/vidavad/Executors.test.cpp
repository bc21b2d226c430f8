#include "vtbackend/layers/vidavad/Executors.h"

#include "support/NoMemory.h"
#include "vtbackend/layers/vidavad/Clock.h"
#include "vtbackend/layers/vidavad/Debug.h"
#include "vtbackend/layers/vidavad/Locks.h"

#include <gtest/gtest.h>
#include <poll.h>
#include <pthread.h>

#include <atomic>
#include <new>
#include <numeric>
#include <stdexcept>
#include <system_error>
#include <thread>
#include <utility>
#include <vector>

using namespace vidavad::threads;

namespace {

/// Opens a gate when the last copy is gone, run or not: what a waiter leans on.
std::shared_ptr<void> OpenAtEnd(Gate& ioGate) {
    return {nullptr, [&ioGate](void*) { ioGate.Open(); }};
}

struct ManualClock {
    ManualClock() { Clock::SetManual(true); }
    ~ManualClock() { Clock::SetManual(false); }
    static void Milliseconds(std::uint64_t inStep) { Clock::Advance(inStep * 1'000'000); }
};

/// While it lives no thread can be started: there is no room for its stack.
class NoNewThreads {
public:
    NoNewThreads() {
        pthread_getattr_default_np(&mBefore);
        pthread_attr_t attributes;
        pthread_attr_init(&attributes);
        pthread_attr_setstacksize(&attributes, std::size_t{1} << 48);
        pthread_setattr_default_np(&attributes);
        pthread_attr_destroy(&attributes);
    }
    ~NoNewThreads() {
        pthread_setattr_default_np(&mBefore);
        pthread_attr_destroy(&mBefore);
    }
    NoNewThreads(const NoNewThreads&) = delete;
    NoNewThreads& operator=(const NoNewThreads&) = delete;

private:
    pthread_attr_t mBefore;
};

std::vector<int> CountTo(int inEnd) {
    std::vector<int> numbers(inEnd);
    std::iota(numbers.begin(), numbers.end(), 0);
    return numbers;
}

}  // namespace

TEST(ExecutorThreads, ASubExecutorOfOneThreadRunsInOrderAndNeverTwoAtOnce) {
    const auto serial = CreateSubExecutor(CreateCPUBoundExecutor(), 1);
    std::vector<int> seen;  // unguarded on purpose
    for (int i = 0; i < 2000; ++i) serial->CallAsynchronously([&seen, i] { seen.push_back(i); });
    serial->WaitUntilDrained();
    EXPECT_EQ(seen, CountTo(2000));
}

TEST(ExecutorThreads, EveryExecutorHasThreadsOfItsOwn) {
    // Services keep a thread for good: they must starve neither their own executor nor another.
    const auto busy = CreateIOBoundExecutor();
    Gate stop(false), reached(false);
    for (unsigned i = 0; i + 1 < busy->GetThreadCount(); ++i) busy->CallAsynchronously([&] { stop.PassThrough(-1); });
    busy->CallAsynchronously([&] { reached.Open(); });
    reached.PassThrough(-1);
    busy->CallAsynchronously([&] { stop.PassThrough(-1); });

    reached.Close();
    const auto other = CreateIOBoundExecutor();
    other->CallAsynchronously([&] { reached.Open(); });
    reached.PassThrough(-1);
    stop.Open();
    busy->WaitUntilDrained();
}

TEST(ExecutorThreads, TerminateDropsWhatHasNotStartedAndOpensItsWaitersGates) {
    for (const bool sub : {false, true}) {
        const std::shared_ptr<AsyncExecutor> pool = CreateCPUBoundExecutor();
        const std::shared_ptr<AsyncExecutor> executor = sub ? CreateSubExecutor(pool, pool->GetThreadCount()) : pool;
        Gate stop(false), dropped(false), late(false);
        SyncPoint started(executor->GetThreadCount() + 1);
        for (unsigned i = 0; i < executor->GetThreadCount(); ++i)
            executor->CallAsynchronously([&] {
                started.Wait();
                stop.PassThrough(-1);
            });
        started.Wait();
        std::atomic<bool> ran = false;
        executor->CallAsynchronously([&ran, open = OpenAtEnd(dropped)] { ran = true; });
        executor->Terminate();
        EXPECT_TRUE(dropped.PassThrough(0));
        executor->CallAsynchronously([&ran, open = OpenAtEnd(late)] { ran = true; });
        EXPECT_TRUE(late.PassThrough(0));
        EXPECT_TRUE(executor->IsTerminated());
        stop.Open();
        executor->WaitUntilDrained();
        EXPECT_FALSE(ran);
    }
}

TEST(ExecutorThreads, ATerminatedParentLeavesNoWaiterOfItsSubExecutors) {
    const auto parent = CreateIOBoundExecutor();
    const auto sub = CreateSubExecutor(parent, 1);
    Gate waiting(false), after(false);
    sub->CallAsynchronously([open = OpenAtEnd(waiting)] { FAIL(); }, 3'600'000);
    parent->Terminate();
    EXPECT_TRUE(waiting.PassThrough(0));
    sub->CallAsynchronously([open = OpenAtEnd(after)] { FAIL(); });
    EXPECT_TRUE(after.PassThrough(0));
}

TEST(ExecutorThreads, AReleasedExecutorStillRunsWhatIsDueAndForgetsTheRest) {
    Gate go(false);
    std::atomic<int> ran = 0;
    std::shared_ptr<AsyncExecutor> executor = CreateSubExecutor(CreateIOBoundExecutor(), 1);
    executor->CallAsynchronously([&] { go.PassThrough(-1); });
    for (int i = 0; i < 10; ++i) executor->CallAsynchronously([&ran] { ++ran; });
    executor->CallAsynchronously([] { FAIL(); }, 3'600'000);
    executor.reset();
    go.Open();
    WaitForReleasedExecutors();
    EXPECT_EQ(ran, 10);
}

TEST(ExecutorThreads, TheLastReferenceMayEndInsideOneOfItsOwnFunctions) {
    for (int i = 0; i < 100; ++i) {
        Gate gone(false);
        std::shared_ptr<AsyncExecutor> executor = CreateSubExecutor(CreateIOBoundExecutor(), 1);
        executor->CallAsynchronously([open = OpenAtEnd(gone), own = executor] {});
        executor.reset();
        gone.PassThrough(-1);
    }
    WaitForReleasedExecutors();
}

TEST(ExecutorThreads, DelayedFunctionsRunWhenTheClockComesToThem) {
    const ManualClock clock;
    for (const bool sub : {false, true}) {
        std::shared_ptr<AsyncExecutor> executor = CreateIOBoundExecutor();
        if (sub) executor = CreateSubExecutor(executor, 1);
        Gate early(false), late(false);
        std::atomic<int> order = 0, earlyAt = 0, lateAt = 0;
        executor->CallAsynchronously([&] { lateAt = ++order, late.Open(); }, 2000);
        executor->CallAsynchronously([&] { earlyAt = ++order, early.Open(); }, 1000);
        ManualClock::Milliseconds(999);
        executor->WaitUntilDrained();
        EXPECT_EQ(order, 0);
        ManualClock::Milliseconds(1);
        early.PassThrough(-1);
        executor->WaitUntilDrained();
        EXPECT_EQ(order, 1);
        ManualClock::Milliseconds(1000);
        late.PassThrough(-1);
        EXPECT_EQ(earlyAt, 1);
        EXPECT_EQ(lateAt, 2);
        executor->WaitUntilDrained();
    }
}

TEST(ExecutorThreads, ADelayedFunctionRunsAlsoWhenItsCallerIsHeldUp) {
    struct SlowToPostTo : AsyncExecutor {
        void CallAsynchronously(Function inFunction, std::uint32_t inDelay) override {
            threads->CallAsynchronously(std::move(inFunction), inDelay);
            ManualClock::Milliseconds(1);
        }
        std::uint32_t GetThreadCount() const override { return threads->GetThreadCount(); }
        bool IsCallingThread() const override { return threads->IsCallingThread(); }
        bool IsTerminated() const override { return threads->IsTerminated(); }
        void Terminate() override { threads->Terminate(); }
        void WaitUntilDrained() override { threads->WaitUntilDrained(); }
        const std::shared_ptr<AsyncExecutor> threads = CreateIOBoundExecutor();
    };
    const ManualClock clock;
    const auto parent = std::make_shared<SlowToPostTo>();
    const auto sub = CreateSubExecutor(parent, 1);
    std::atomic<bool> ran = false;
    sub->CallAsynchronously([&] { ran = true; }, 1000);
    for (const int step : {999, 1}) {
        ManualClock::Milliseconds(step);
        parent->WaitUntilDrained();
    }
    EXPECT_TRUE(ran);
}

TEST(ExecutorThreads, AThrowingFunctionCostsNoThread) {
    const auto executor = CreateSubExecutor(CreateCPUBoundExecutor(), 1);
    Gate after(false);
    executor->CallAsynchronously([] { throw std::runtime_error("on purpose"); });
    executor->CallAsynchronously([] { throw 1; });
    executor->CallAsynchronously([&] { after.Open(); });
    after.PassThrough(-1);
    executor->WaitUntilDrained();
}

TEST(ExecutorThreads, TheirThreadsNeedNoMemoryAndReportFailuresWithoutIt) {
    vidavad::debug::SetTraceLevel("VtLog.Error", 5);
    const auto threads = CreateIOBoundExecutor();
    for (const std::shared_ptr<AsyncExecutor>& executor :
         {std::shared_ptr<AsyncExecutor>(CreateSubExecutor(threads, 1)), std::shared_ptr<AsyncExecutor>(threads)}) {
        Gate all(false), last(false);
        const test::NoMemory elsewhere(test::NoMemory::kOtherThreads);
        executor->CallAsynchronously([&] {
            all.PassThrough(-1);
            throw std::bad_alloc();
        });
        executor->CallAsynchronously([] { throw std::bad_alloc(); });
        executor->CallAsynchronously([&] { last.Open(); }, 10);
        all.Open();
        last.PassThrough(-1);
        executor->WaitUntilDrained();
        EXPECT_TRUE(elsewhere.HasRefused());
    }
    vidavad::debug::SetTraceLevel("VtLog.Error", 0);
}

TEST(ExecutorThreads, WhatCouldNotGetAThreadIsDroppedAndTheNextRuns) {
    for (const bool sub : {false, true}) {
        SCOPED_TRACE(sub);
        std::shared_ptr<AsyncExecutor> executor = CreateIOBoundExecutor();
        if (sub) executor = CreateSubExecutor(executor, 1);
        Gate refused(false), after(false);
        {
            const NoNewThreads none;
            EXPECT_THROW(executor->CallAsynchronously([open = OpenAtEnd(refused)] { FAIL(); }), std::system_error);
        }
        EXPECT_TRUE(refused.PassThrough(0));
        EXPECT_FALSE(executor->IsTerminated());
        executor->CallAsynchronously([&] { after.Open(); });
        after.PassThrough(-1);
    }
}

TEST(ExecutorThreads, ATaskRunsOnAllProcessorsEvenFromABusyExecutor) {
    const auto executor = CreateCPUBoundExecutor();
    std::atomic<int> runs = 0;
    for (unsigned i = 0; i < 2 * executor->GetThreadCount(); ++i)
        executor->CallAsynchronously([&] { ExecuteCPUBoundTaskOnAllProcessors([&] { ++runs; }, 100); });
    executor->WaitUntilDrained();
    EXPECT_EQ(runs, 200 * int(executor->GetThreadCount()));
    ExecuteCPUBoundTaskOnAllProcessors([] { FAIL(); }, 0);
    EXPECT_THROW(ExecuteCPUBoundTaskOnAllProcessors([] { throw std::bad_alloc(); }, 100), std::bad_alloc);

    WaitForReleasedExecutors();  // the helpers' threads end
    const NoNewThreads none;
    ExecuteCPUBoundTaskOnAllProcessors([&] { ++runs; }, 3);
    EXPECT_EQ(runs, 200 * int(executor->GetThreadCount()) + 3);
}

TEST(EventLoopThreads, RunsWhatOtherThreadsPostAndWakesItsHost) {
    const auto loop = AdaptCurrentEventLoopAsExecutor(true);
    EXPECT_TRUE(CurrentThreadIsMainThread());
    std::vector<int> seen;
    std::thread poster([&] {
        EXPECT_FALSE(loop->IsCallingThread());
        for (int i = 0; i < 100; ++i) loop->CallAsynchronously([&seen, i] { seen.push_back(i); });
        loop->WaitUntilDrained();
    });
    while (seen.size() < 100) {
        pollfd wake{loop->GetWakeDescriptor(), POLLIN, 0};
        ASSERT_EQ(::poll(&wake, 1, -1), 1);
        loop->RunPending();
    }
    poster.join();
    EXPECT_EQ(seen, CountTo(100));
    pollfd wake{loop->GetWakeDescriptor(), POLLIN, 0};
    EXPECT_EQ(::poll(&wake, 1, 0), 0);
}

TEST(EventLoopThreads, OneTurnEndsHoweverFastFunctionsArePosted) {
    const auto loop = AdaptCurrentEventLoopAsExecutor(true);
    int turns = 0;
    std::function<void()> idle = [&] {
        ++turns;
        loop->CallAsynchronously(idle);
    };
    idle();
    loop->RunPending();
    EXPECT_EQ(turns, 2);
    pollfd wake{loop->GetWakeDescriptor(), POLLIN, 0};
    EXPECT_EQ(::poll(&wake, 1, 0), 1);  // the host comes again
    loop->Terminate();
}

TEST(EventLoopThreads, TerminateClosesOneAdaptorAndLeavesTheProcessItsLoop) {
    const auto first = AdaptCurrentEventLoopAsExecutor(true);
    const auto second = AdaptCurrentEventLoopAsExecutor(true);
    std::vector<std::string> ran;
    Gate dropped(false);
    first->CallAsynchronously([&ran, open = OpenAtEnd(dropped)] { ran.push_back("first"); });
    second->CallAsynchronously([&] { ran.push_back("second"); });
    AsyncCallFromMainThread([&] { ran.push_back("process"); });
    first->Terminate();
    EXPECT_TRUE(dropped.PassThrough(0));
    EXPECT_TRUE(first->IsTerminated());
    EXPECT_FALSE(second->IsTerminated());
    second->RunPending();
    EXPECT_EQ(ran, (std::vector<std::string>{"second", "process"}));
}

TEST(EventLoopThreads, QuitComesAfterTheFunctionsAndIsTakenOnce) {
    using Next = EventLoopAdaptor::Next;
    const auto loop = AdaptCurrentEventLoopAsExecutor(true);
    bool ran = false;
    loop->PostQuit();
    loop->CallAsynchronously([&] { ran = true; });
    EXPECT_EQ(loop->PeekNext(), Next::kFunction);
    loop->RunPending();
    EXPECT_TRUE(ran);
    EXPECT_EQ(loop->PeekNext(), Next::kQuit);
    loop->RunNext();
    EXPECT_EQ(loop->PeekNext(), Next::kNone);
}

TEST(GateThreads, ATimedWaitFollowsTheClock) {
    const ManualClock clock;
    Gate gate(false);
    EXPECT_FALSE(gate.PassThrough(0));
    std::atomic<bool> passed = true;
    std::thread waiter([&] { passed = gate.PassThrough(60'000); });
    // Whether the thread waits already or comes later, the steps add up to more than it waits for.
    while (passed) ManualClock::Milliseconds(1000);
    waiter.join();
}

TEST(GateThreads, TheWaiterMayDestroyTheGateAsSoonAsItIsThrough) {
    const auto executor = CreateIOBoundExecutor();
    for (int i = 0; i < 2000; ++i) {
        auto gate = std::make_unique<Gate>(false);
        executor->CallAsynchronously([&gate = *gate] { gate.Open(); });
        gate->PassThrough(-1);
    }
}
