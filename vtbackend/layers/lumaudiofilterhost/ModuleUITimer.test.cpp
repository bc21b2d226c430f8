/*
 * Drives the shared timer with a manual clock and a pumped main loop, and checks its period, a
 * slot that throws, and how ticking ends and begins again with its listeners.
 */
#include "vtbackend/layers/lumaudiofilterhost/ModuleUITimer.h"

#include "support/MainLoop.h"
#include "support/ManualClock.h"

#include <gtest/gtest.h>

#include <stdexcept>

using lumaudiofilterhost::ModuleUITimer;
using namespace std::chrono_literals;

TEST(ModuleUITimer, TicksOnTheMainThreadWhileSomeoneListens) {
    test::MainLoop mainLoop;
    test::ManualClock clock;
    const auto pass = [&](std::chrono::milliseconds inTime) {
        clock.Advance(inTime);
        mainLoop.Pump();
    };
    int ticks = 0;
    // Connected first, so that its exception comes before the counting slot has its turn.
    boost::signals2::scoped_connection faulty =
        ModuleUITimer::GetInstance().ConnectTick([] { throw std::runtime_error("a faulty slot"); });
    boost::signals2::scoped_connection counting = ModuleUITimer::GetInstance().ConnectTick([&] { ++ticks; });
    pass(29ms);
    EXPECT_EQ(ticks, 0);
    pass(1ms);
    pass(30ms);
    EXPECT_EQ(ticks, 2);

    counting.disconnect();
    faulty.disconnect();
    // The tick already on its way finds no slots and schedules no successor, which leaves the main
    // loop with nothing to wait for.
    pass(30ms);
    EXPECT_EQ(mainLoop.Executor().PeekNext(), vidavad::threads::EventLoopAdaptor::Next::kNone);
    counting = ModuleUITimer::GetInstance().ConnectTick([&] { ++ticks; });
    pass(30ms);
    EXPECT_EQ(ticks, 3);
}
