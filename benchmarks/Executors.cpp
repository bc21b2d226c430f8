/*
 * Times handing over 100,000 tiny increments and waiting until all have run, for the executor and
 * for a Boost pool with the same number of threads. The executor is kept across calls, while the
 * baseline starts and joins a pool in each.
 */
#include "Harness.h"

#include "vtbackend/layers/vidavad/Executors.h"

#include <boost/asio/post.hpp>
#include <boost/asio/thread_pool.hpp>

#include <atomic>

namespace {

constexpr int kFunctions = 100'000;

const benchmarks::Comparison kRate("Executors: 100,000 small functions to boost::asio::thread_pool", 2.0, [] {
    const std::shared_ptr executor = vidavad::threads::CreateCPUBoundExecutor();
    // The functions take a plain reference to the counter, so no reference count is touched for
    // each. That holds because both sides wait for their functions before they return, while the
    // side itself still owns the counter.
    const auto count = std::make_shared<std::atomic<int>>();
    return benchmarks::Pair{.subject =
                                [=] {
                                    for (int i = 0; i < kFunctions; ++i)
                                        executor->CallAsynchronously([&count = *count] { ++count; });
                                    // Without the wait, the time would cover little more than the
                                    // queueing.
                                    executor->WaitUntilDrained();
                                },
                            .baseline =
                                [=] {
                                    boost::asio::thread_pool pool(executor->GetThreadCount());
                                    for (int i = 0; i < kFunctions; ++i)
                                        boost::asio::post(pool, [&count = *count] { ++count; });
                                    pool.join();
                                }};
});

}  // namespace
