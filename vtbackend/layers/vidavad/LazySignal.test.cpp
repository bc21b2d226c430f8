#include "vtbackend/layers/vidavad/LazySignal.h"

#include <gtest/gtest.h>

#include <atomic>
#include <memory>
#include <thread>
#include <vector>

namespace vidavad::utility {
namespace {

TEST(LazySignalTest, ASlotMayDestroyTheOwner) {
    auto owner = std::make_unique<LazySignal<void(int)>>();
    (*owner)(1);
    EXPECT_TRUE(owner->empty());
    int sum = 0;
    owner->connect([&](int inValue) {
        sum += inValue;
        owner.reset();
    });
    const auto second = (*owner).connect([&](int) { sum += 100; });
    (*owner)(2);
    EXPECT_EQ(sum, 2);
    EXPECT_FALSE(second.connected());
}

TEST(LazySignalThreadsTest, NoFirstConnectionIsLost) {
    for (int round = 0; round < 100; ++round) {
        LazySignal<void()> signal;
        std::atomic<int> calls{0};
        {
            std::vector<std::jthread> threads;
            for (int i = 0; i < 4; ++i)
                threads.emplace_back([&] {
                    signal();
                    signal.connect([&] { ++calls; });
                });
        }
        calls = 0;
        signal();
        EXPECT_EQ(calls, 4);
    }
}

}  // namespace
}  // namespace vidavad::utility
