/*
 * Exercises the thread roles with real worker threads, while the test's own thread plays the
 * user-interface thread. Posted functions run there only when a test pumps or flushes the loop, or
 * when a shut-down or a sleep does so. Several tests hold a worker at a chosen point, by a gate or
 * by polling, so that the shut-down meets work in a known state; there a fault would often show as
 * a hang rather than as a failed check.
 */
#include "vtbackend/core/ThreadUtils.h"
#include "support/MainLoop.h"
#include "vtbackend/core/EventLoopSleep.h"
#include "vtbackend/layers/vidavad/Locks.h"

#include <gtest/gtest.h>

#include <atomic>
#include <stdexcept>
#include <thread>
#include <vector>

using namespace vtb;
using vidavad::threads::Gate;

namespace {

// The loop is a member, so it exists before the constructor's body calls Initialize and outlives
// the Terminate in the destructor. Tests that shut down themselves get a second Terminate here,
// which finds no executors to release.
struct ThreadUtilsThreads : testing::Test {
    ThreadUtilsThreads() { ThreadUtils::Initialize(); }
    ~ThreadUtilsThreads() override { ThreadUtils::Terminate(); }
    test::MainLoop loop;
};

}  // namespace

TEST_F(ThreadUtilsThreads, WorkComesBackToTheUserInterfaceThread) {
    EXPECT_TRUE(ThreadUtils::IsCallingThreadUIThread());
    EXPECT_TRUE(ThreadUtils::CurrentThreadIDIsMainThreadID());
    EXPECT_GT(ThreadUtils::GetCPUBoundExecutorThreadCount(), 0u);

    std::atomic<int> back = 0;
    const auto work = [&] {
        EXPECT_FALSE(ThreadUtils::IsCallingThreadUIThread());
        EXPECT_FALSE(ThreadUtils::CurrentThreadIDIsMainThreadID());
        ThreadUtils::CallFunctionOnUIThread([&] {
            EXPECT_TRUE(ThreadUtils::IsCallingThreadUIThread());
            ++back;
        });
    };
    ThreadUtils::CallAsynchronously(work);
    ThreadUtils::CallIOAsynchronously(work);
    // Both workers post their second half back to this thread, so it must pump. It may not leave
    // earlier either, as the functions refer to locals of this test.
    loop.PumpUntil([&] { return back == 2; });
}

TEST_F(ThreadUtilsThreads, TheCallerOnTheUserInterfaceThreadChoosesNowOrLater) {
    std::vector<std::string> order;
    ThreadUtils::CallFunctionOnUIThread([&] { order.push_back("posted"); }, true);
    // Already on the right thread, this one runs inside the call and overtakes the function posted
    // before it, which waits for the flush.
    ThreadUtils::CallFunctionOnUIThread([&] { order.push_back("at once"); });
    order.push_back("caller");
    ThreadUtils::FlushUIThreadExecutor();
    EXPECT_EQ(order, (std::vector<std::string>{"at once", "caller", "posted"}));
}

TEST_F(ThreadUtilsThreads, WithoutExecutorsCallsRunHereOrNowhere) {
    bool pending = false;
    ThreadUtils::CallFunctionOnUIThread([&] { pending = true; }, true);
    auto* const before = ThreadUtils::GetUIThreadExecutor();
    ThreadUtils::Terminate();
    EXPECT_TRUE(pending);  // run before the loop was closed

    bool here = false;
    // Each lambda below holds a copy, so a count of 1 at the end proves that the dropped functions
    // were destroyed and are not still queued somewhere.
    const auto kept = std::make_shared<int>();
    ThreadUtils::CallFunctionOnUIThread([&] { here = true; });
    ThreadUtils::CallFunctionOnUIThread([kept] { FAIL(); }, true);
    ThreadUtils::CallAsynchronously([kept] { FAIL(); });
    ThreadUtils::CallIOAsynchronously([kept] { FAIL(); });
    before->CallAsynchronously([kept] { FAIL(); });  // a pointer from before is still good
    loop.Pump();
    EXPECT_TRUE(here);
    EXPECT_EQ(kept.use_count(), 1);
    EXPECT_FALSE(ThreadUtils::IsCallingThreadUIThread());
    EXPECT_EQ(ThreadUtils::GetUIThreadExecutor(), nullptr);
    EXPECT_EQ(ThreadUtils::GetIOBoundExecutorThreadCount(), 0u);
}

TEST_F(ThreadUtilsThreads, WhatWasPostedHasEndedWhenTheShutDownGoesOn) {
    std::atomic<int> ended = 0;
    // The count falls to 0 only once Terminate has taken the executor away, so each function is
    // certainly still running when the shut-down begins to wait for it. Without that wait, the
    // check of ended could come too early.
    const auto workUntil = [&](std::uint32_t (*inCountThreads)()) {
        return [&ended, inCountThreads] {
            while (inCountThreads() > 0) std::this_thread::yield();
            for (int i = 0; i < 1000; ++i) std::this_thread::yield();  // and some more
            ++ended;
        };
    };
    ThreadUtils::CallAsynchronously(workUntil(&ThreadUtils::GetCPUBoundExecutorThreadCount));
    ThreadUtils::CallIOAsynchronously(workUntil(&ThreadUtils::GetIOBoundExecutorThreadCount));
    ThreadUtils::Terminate();
    EXPECT_EQ(ended, 2);
}

TEST_F(ThreadUtilsThreads, TheShutDownRunsWhatOthersWaitFor) {
    for (const auto post : {&ThreadUtils::CallAsynchronously, &ThreadUtils::CallIOAsynchronously}) {
        std::atomic<bool> isServed = false;
        // Posts to the main thread only after its executor is gone, then blocks until that is
        // served. Terminate is waiting for this very function, so both would hang if its wait did
        // not keep running the loop.
        post([&] {
            while (ThreadUtils::GetUIThreadExecutor()) std::this_thread::yield();  // the last turn of the loop is over
            Gate gate(false);
            vidavad::threads::AsyncCallFromMainThread([&] { gate.Open(); });
            gate.PassThrough(-1);
            isServed = true;
        });
        ThreadUtils::Terminate();
        EXPECT_TRUE(isServed);
        // Gives the next round, and at last the fixture's destructor, executors to shut down.
        ThreadUtils::Initialize();
    }
}

TEST_F(ThreadUtilsThreads, ACallRunsAlsoWhenTheLoopIsClosedOnItsWay) {
    using Next = vidavad::threads::EventLoopAdaptor::Next;
    auto* const executor = ThreadUtils::GetUIThreadExecutor();
    Gate before(false), after(false);
    std::thread worker([&] {
        ThreadUtils::CallFunctionOnUIThread([&] { before.Open(); });
        before.PassThrough(-1);
        ThreadUtils::CallFunctionOnUIThread([&] { after.Open(); });
        after.PassThrough(-1);
    });
    while (executor->PeekNext() == Next::kNone) std::this_thread::yield();
    // Closes the loop directly, without having run it, while ThreadUtils still hands out this
    // executor. The first call is waiting in it and the second is posted once the first has run;
    // the worker can be joined only if both run although the loop never gives them a turn.
    executor->Terminate();
    worker.join();
}

TEST_F(ThreadUtilsThreads, CallsMayMeetTheShutDown) {
    std::atomic<bool> stop = false;
    std::atomic<int> rounds = 0;
    std::vector<std::thread> callers;
    for (int i = 0; i < 3; ++i)
        callers.emplace_back([&] {
            for (; !stop; ++rounds) {
                ThreadUtils::CallFunctionOnUIThread([] {});
                ThreadUtils::CallAsynchronously([] {});
                // The pointer may be taken just before a Terminate and used after it, which must
                // merely drop the function.
                if (auto* const executor = ThreadUtils::GetUIThreadExecutor()) executor->CallAsynchronously([] {});
            }
        });
    for (int i = 0; i < 20; ++i) {
        const int seen = rounds;
        // Waits for at least one more finished round, so that the callers are really at work
        // between one shut-down and the next.
        loop.PumpUntil([&] { return rounds > seen; });
        ThreadUtils::Terminate();
        ThreadUtils::Initialize();
    }
    stop = true;
    for (std::thread& caller : callers) caller.join();
}

TEST_F(ThreadUtilsThreads, ASynchronousCallReturnsHoweverTheFunctionEnds) {
    const struct {
        const char* name;
        std::function<void()> function;
        bool isDropped;
    } cases[] = {{"runs", [] {}, false},
                 {"throws", [] { throw std::runtime_error("on purpose"); }, false},
                 {"is dropped", [] { FAIL(); }, true}};
    for (const auto& test : cases) {
        SCOPED_TRACE(test.name);
        std::atomic<bool> returned = false;
        auto* const executor = ThreadUtils::GetUIThreadExecutor();
        std::thread worker([&] {
            // Gate and function live on the worker's stack, so Execute may return only when the
            // loop no longer needs either.
            Gate gate(false);
            const ThreadUtils::Function function = test.function;
            ThreadUtils::SynchronousWrapper(function, gate).Execute(executor);
            returned = true;
        });
        // Waits until the function is queued, then closes the loop so that it is thrown away
        // unrun. This case has to come last, since the executor takes no more work afterwards.
        if (test.isDropped) {
            while (executor->PeekNext() == vidavad::threads::EventLoopAdaptor::Next::kNone) std::this_thread::yield();
            executor->Terminate();
        }
        loop.PumpUntil([&] { return returned.load(); });
        worker.join();
    }
    Gate gate(false);
    bool ran = false;
    const ThreadUtils::Function function = [&] { ran = true; };
    // Without an executor the function runs right here, and the gate is not used.
    ThreadUtils::SynchronousWrapper(function, gate).Execute(nullptr);
    EXPECT_TRUE(ran);
}

TEST_F(ThreadUtilsThreads, SleepKeepsTheLoopGoingAndEndsAtQuit) {
    int ran = 0;
    for (int i = 0; i < 3; ++i) ThreadUtils::CallFunctionOnUIThread([&] { ++ran; }, true);
    EventLoopSleep::Sleep(0);
    // A sleep of 0 gives the loop a single turn: one of the three functions has run.
    EXPECT_EQ(ran, 1);
    ThreadUtils::CallFunctionOnUIThread([&] { loop.Executor().PostQuit(); }, true);
    // Runs the two functions left and then the one that posts the quit, which must cut this long
    // sleep short. The quit is still next in the loop afterwards, so Sleep leaves it to whoever
    // runs the loop.
    EventLoopSleep::Sleep(3'600'000);
    EXPECT_EQ(ran, 3);
    EXPECT_EQ(loop.Executor().PeekNext(), vidavad::threads::EventLoopAdaptor::Next::kQuit);
    loop.Executor().RunNext();
}
