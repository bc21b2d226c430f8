#include "support/MainLoop.h"
#include "vtbackend/layers/zedevirav/RealtimeMessage.h"

#include <gtest/gtest.h>

#include <thread>

using vidavad::threads::Gate;
using zedevirav::MainThread;

TEST(PlayerMainThreadThreads, ServesTheThreadForWhichItWaitsButNothingElse) {
    test::MainLoop mainLoop;
    bool other = false;
    mainLoop.Executor().CallAsynchronously([&] { other = true; });

    Gate ready(false);
    std::thread player([&] {
        Gate served(false);
        MainThread::CallFunction([&] { throw 1; });
        MainThread::CallFunction([&] { served.Open(); });
        MainThread::PassThrough(served);
        ready.Open();
    });
    MainThread::PassThrough(ready);
    player.join();
    EXPECT_FALSE(other);
    mainLoop.Pump();
    EXPECT_TRUE(other);
}

TEST(PlayerMainThreadThreads, RunsFunctionsAtOnceOnItselfAndInOrderFromElsewhere) {
    std::string order;
    {
        test::MainLoop mainLoop;
        MainThread::CallFunction([&] { order += "a"; });
        EXPECT_EQ(order, "a");
        std::thread([&] {
            MainThread::CallFunction([&] { order += "b"; });
            MainThread::CallFunction([&] { order += "c"; });
        }).join();
        EXPECT_EQ(order, "a");
        mainLoop.Pump();
    }
    std::thread([&] { MainThread::CallFunction([&] { order += "d"; }); }).join();  // nobody turns the loop any more
    EXPECT_EQ(order, "abcd");
}
