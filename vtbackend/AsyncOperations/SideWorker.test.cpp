#include "vtbackend/AsyncOperations/SideWorker.h"

#include "support/NoMemory.h"

#include <gtest/gtest.h>

#include <new>

TEST(SideWorkerThreads, EachPieceIsDoneOnceWhereverMemoryRunsOut) {
    for (const auto threads : {test::NoMemory::kThisThread, test::NoMemory::kOtherThreads}) {
        bool wasRefused = true;
        for (int blocks = 0; wasRefused; ++blocks) {
            int runs = 0;
            vtb::SideWorker worker;
            const test::NoMemory none(threads, blocks);
            worker.Start([&] { ++runs; });
            worker.Finish();
            EXPECT_EQ(runs, 1);
            worker.Start([] { throw std::bad_alloc(); });
            EXPECT_THROW(worker.Finish(), std::bad_alloc);
            wasRefused = none.HasRefused();
        }
    }
}
