/*
 * Checks when the time stamp is renewed and which calls raise the signal, with a clock that moves
 * only by hand.
 */
#include "vtbackend/core/DirtyState.h"

#include "support/ManualClock.h"

#include <gtest/gtest.h>

using namespace std::chrono_literals;

TEST(DirtyState, RemembersSinceWhenItIsDirty) {
    test::ManualClock clock;
    std::vector<bool> heard;
    vtb::DirtyState state;
    state.ConnectChanged([&](bool dirty) { heard.push_back(dirty); });
    state.MakeDirty();
    const std::uint64_t since = state.GetDirtyTimeStamp();
    clock.Advance(1s);
    // Already dirty, so this returns before it takes a stamp or signals; the Set below does both.
    state.MakeDirty();
    EXPECT_EQ(state.GetDirtyTimeStamp(), since);
    state.Set(true);
    EXPECT_EQ(state.GetDirtyTimeStamp(), since + 1000000000);
    state.Set(false);
    state.Set(false);
    EXPECT_EQ(state.GetDirtyTimeStamp(), vtb::DirtyState::kClean);
    // One signal from the first MakeDirty and one from each of the three Set calls.
    EXPECT_EQ(heard, (std::vector<bool>{true, true, false, false}));

    state.SetSuspendChangedSignal(true);
    state.Set(true);
    state.SetSuspendChangedSignal(false);
    EXPECT_TRUE(state.Get());
    EXPECT_EQ(heard.size(), 4u);
}
