#include "vtbackend/layers/zedevirav/ServiceThread.h"

#include "support/NoMemory.h"

#include <gtest/gtest.h>

#include <thread>

namespace zedevirav {
namespace {

struct Client : ServiceThread::Client {
    std::atomic<bool> hasWork{true};

    bool HasWork() const override { return hasWork; }
    Result Serve() override {
        hasWork = false;
        return kDone;
    }
};

TEST(ServiceThreads, ServeEqualClientsInTurn) {
    struct Busy : ServiceThread::Client {
        bool HasWork() const override { return true; }
        Result Serve() override { return kMore; }
    };
    ServiceThread thread;
    struct {
        Busy before;
        Client client;
        Busy behind;
    } all;  // in the order of their addresses
    thread.Add(all.before);
    thread.Add(all.client);
    thread.Add(all.behind);
    thread.Wake();
    thread.WaitUntil([&] { return !all.client.hasWork; });
    thread.Remove(all.before);
    thread.Remove(all.client);
    thread.Remove(all.behind);
}

TEST(ServiceThreads, ServeWithoutMemory) {
    struct Failing : ServiceThread::Client {
        std::atomic<int> served{0};
        bool HasWork() const override { return served < 10; }
        Result Serve() override {
            if (++served % 2 == 0) throw std::bad_alloc();
            return kMore;
        }
    } client;
    ServiceThread thread;
    thread.Add(client);
    {
        const test::NoMemory elsewhere(test::NoMemory::kOtherThreads);
        thread.Wake();
        thread.WaitUntil([&] { return client.served >= 10; });
    }
    thread.Remove(client);
}

TEST(ServiceThreads, ServeAlsoThoseWhoComeWhileTheyEnd) {
    ServiceThread thread;
    std::atomic<bool> isDone{false};
    std::thread ending([&] {
        while (!isDone) thread.EndIfUnused();
    });
    for (int i = 0; i < 2000; ++i) {
        Client client;
        thread.Add(client);
        thread.Wake();
        thread.WaitUntil([&] { return !client.hasWork; });
        thread.Remove(client);
    }
    isDone = true;
    ending.join();
}

}  // namespace
}  // namespace zedevirav
