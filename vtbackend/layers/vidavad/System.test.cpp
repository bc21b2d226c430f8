#include "vtbackend/layers/vidavad/System.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <thread>

using namespace vidavad::utility;

TEST(System, AViewKeepsItsOwnersBytes) {
    auto owner = RecycledMemory::Create(1000);
    EXPECT_EQ(owner->GetSize(), 1000u);
    std::memset(owner->GetData(), 7, owner->GetSize());
    const auto view = RecycledMemory::CreateView(owner, 5000);
    owner.reset();
    ASSERT_EQ(view->GetSize(), 1000u);
    EXPECT_EQ(static_cast<const char*>(view->GetData())[999], 7);
}

TEST(System, BlocksGivenBackAreUsedAgainUntilPurged) {
    std::size_t actual = 0, again = 0;
    void* const block = MemoryRecycler::Allocate(100000, actual);
    ASSERT_GE(actual, 100000u);
    std::memset(block, 1, actual);
    MemoryRecycler::Recycle(block, actual);
    EXPECT_EQ(MemoryRecycler::Allocate(actual - 1, again), block);
    EXPECT_EQ(again, actual);
    MemoryRecycler::Recycle(block, again);
    MemoryRecycler::PurgeBytes(~std::size_t(0));
    EXPECT_THROW(MemoryRecycler::Allocate(~std::size_t(0), actual), std::bad_alloc);
}

TEST(SystemThreads, RandomNumbersAreTheSameForTheSameSeed) {
    const auto draw = [] {
        SeedRand(51560);
        std::vector<int> numbers(1000);
        for (int& number : numbers) number = Rand();
        return numbers;
    };
    const std::vector<int> expected = draw();
    EXPECT_GE(*std::min_element(expected.begin(), expected.end()), 0);
    EXPECT_LE(*std::max_element(expected.begin(), expected.end()), 32767);
    std::vector<int> elsewhere;
    std::thread([&] { elsewhere = draw(); }).join();
    EXPECT_EQ(elsewhere, expected);
}
