#include "vtbackend/core/PreRenderState.h"

#include "vtbackend/core/ThreadUtils.h"

#include <gtest/gtest.h>

#include <thread>

using vtb::PreRenderState;

TEST(PreRenderStateThreads, AChangeIsHeardOnTheUserInterfaceThread) {
    vtb::ThreadUtils::Initialize();
    std::vector<bool> heard;
    boost::intrusive_ptr<PreRenderState> state(new PreRenderState);
    state->ConnectRequestModeChange([&](bool mode) { state->SetMode(mode); });
    state->ConnectModeChanged([&](bool mode) {
        EXPECT_TRUE(vtb::ThreadUtils::IsCallingThreadUIThread());
        heard.push_back(mode);
    });
    state->RequestSetMode(true);  // heard at once
    EXPECT_EQ(heard, (std::vector<bool>{true}));
    std::thread([&] {
        state->SetMode(false);
        state->SetMode(true);
        state->SetMode(true);  // no change
    }).join();
    EXPECT_EQ(heard.size(), 1u);
    vtb::ThreadUtils::FlushUIThreadExecutor();
    EXPECT_EQ(heard, (std::vector<bool>{true, true, true}));  // the mode when it is heard
    vtb::ThreadUtils::Terminate();
}
