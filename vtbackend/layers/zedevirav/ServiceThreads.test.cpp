#include "vtbackend/layers/zedevirav/ServiceThreads.h"

#include "support/NoMemory.h"

#include <gtest/gtest.h>

#include <thread>

namespace zedevirav {
namespace {

struct Client : ServiceThreads::Client {
    std::atomic<bool> hasWork{true};

    bool HasWork() const override { return hasWork; }
    Result Serve() override {
        hasWork = false;
        return kDone;
    }
};

TEST(ServiceThreadsThreads, ServeEqualClientsInTurn) {
    struct Busy : ServiceThreads::Client {
        bool HasWork() const override { return true; }
        Result Serve() override { return kMore; }
    };
    ServiceThreads threads;
    struct {
        Busy before;
        Client client;
        Busy behind;
    } all;  // in the order of their addresses
    threads.Add(all.before);
    threads.Add(all.client);
    threads.Add(all.behind);
    threads.Wake();
    threads.WaitUntil([&] { return !all.client.hasWork; });
    threads.Remove(all.before);
    threads.Remove(all.client);
    threads.Remove(all.behind);
}

TEST(ServiceThreadsThreads, ServeWithoutMemory) {
    struct Failing : ServiceThreads::Client {
        std::atomic<int> served{0};
        bool HasWork() const override { return served < 10; }
        Result Serve() override {
            if (++served % 2 == 0) throw std::bad_alloc();
            return kMore;
        }
    } client;
    ServiceThreads threads;
    threads.Add(client);
    {
        const test::NoMemory elsewhere(test::NoMemory::kOtherThreads);
        threads.Wake();
        threads.WaitUntil([&] { return client.served >= 10; });
    }
    threads.Remove(client);
}

TEST(ServiceThreadsThreads, ServeAlsoThoseWhoComeWhileTheyEnd) {
    ServiceThreads threads;
    std::atomic<bool> isDone{false};
    std::thread ending([&] {
        while (!isDone) threads.EndIfUnused();
    });
    for (int i = 0; i < 2000; ++i) {
        Client client;
        threads.Add(client);
        threads.Wake();
        threads.WaitUntil([&] { return !client.hasWork; });
        threads.Remove(client);
    }
    isDone = true;
    ending.join();
}

}  // namespace
}  // namespace zedevirav
