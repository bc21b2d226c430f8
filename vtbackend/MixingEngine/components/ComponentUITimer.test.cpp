#include "vtbackend/MixingEngine/components/ComponentUITimer.h"

#include "support/MainLoop.h"
#include "support/ManualClock.h"

#include <gtest/gtest.h>

using namespace std::chrono_literals;

TEST(ComponentUITimer, TicksWhileSomebodyListens) {
    test::MainLoop loop;
    test::ManualClock clock;
    const auto tick = [&] {
        clock.Advance(30ms);
        loop.Pump();
    };
    int first = 0, second = 0;
    auto& timer = vtb::ComponentUITimer::Get();
    for (int round = 1; round <= 2; ++round) {
        boost::signals2::scoped_connection one = timer.Connect([&] { ++first; });
        boost::signals2::scoped_connection two = timer.Connect([&] { ++second; });
        tick();
        EXPECT_EQ(first, 2 * round - 1) << "two listeners, one tick";
        two.disconnect();
        tick();
        EXPECT_EQ(first, 2 * round);
        EXPECT_EQ(second, round);
        one.disconnect();
        tick();
        EXPECT_EQ(loop.Executor().PeekNext(), vidavad::threads::EventLoopAdaptor::Next::kNone);
    }
}
