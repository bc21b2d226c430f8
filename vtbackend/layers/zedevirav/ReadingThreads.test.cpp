/*
 * Gives the shared ReadingThreads readers that block on a gate or throw std::bad_alloc, and checks
 * that other readers and the caller still get on. The test thread requests a reader, waits until
 * the flags and counters set in Serve and Close show how far it got, and removes it at the end.
 * Readers refer to a Disk on the test's stack, so the gate has to open and the last Close has to
 * come before that Disk goes.
 */
#include "vtbackend/layers/zedevirav/ReadingThreads.h"

#include "support/MainLoop.h"
#include "support/NoMemory.h"
#include "support/Patience.h"
#include "vtbackend/layers/vidavad/Locks.h"

#include <gtest/gtest.h>

#include <thread>
#include <vector>

namespace zedevirav {
namespace {

/// What the readers of one drive have in common: it answers when the test says so.
struct Disk {
    vidavad::threads::Gate answers{false};
    std::atomic<std::size_t> waiting{0}, closed{0};
    std::vector<std::int64_t> served;  ///< by one thread at a time
};

class DiskReader final : public ReadingThreads::Reader {
public:
    DiskReader(Disk& ioDisk, std::uint64_t inDrive, std::int64_t inUrgency = 0)
        : mDisk(ioDisk), mDrive(inDrive), mUrgency(inUrgency) {}

    Result Serve() override {
        // Raised before the gate and lowered behind it, so waiting is the number of threads that
        // are stuck in Serve at this moment.
        ++mDisk.waiting;
        mDisk.answers.PassThrough(-1);
        --mDisk.waiting;
        isServed = true;
        return kDone;
    }
    std::int64_t GetUrgency() const override { return mUrgency; }
    std::uint64_t GetDrive() const override { return mDrive; }
    bool IsBehind() const override { return true; }
    void Close() override { ++mDisk.closed; }

    std::atomic<bool> isServed{false};

private:
    Disk& mDisk;
    const std::uint64_t mDrive;
    const std::int64_t mUrgency;
};

using Readers = std::vector<std::shared_ptr<DiskReader>>;

TEST(ReadingThreadsThreads, ADriveThatHangsHoldsAFewOfThemAndNobodyElse) {
    constexpr std::size_t kReaders = 100;
    const test::Patience patience(std::chrono::seconds(1));
    test::MainLoop mainLoop;
    ReadingThreads& threads = ReadingThreads::Instance();
    Disk hanging, healthy;
    healthy.answers.Open();
    Readers silent, heard;
    for (std::size_t i = 0; i < kReaders; ++i) {
        silent.push_back(std::make_shared<DiskReader>(hanging, 1));
        heard.push_back(std::make_shared<DiskReader>(healthy, 2));
        // Drive 1 has its hundred requests before drive 2 gets one, so the healthy readers must
        // find their way past a drive that hangs already.
        threads.Request(silent.back());
    }
    for (const auto& reader : heard) threads.Request(reader);
    for (const auto& reader : heard) threads.WaitUntil([&] { return reader->isServed.load(); });
    // Nobody waits for it, neither those that it holds nor those behind them.
    for (const auto& reader : silent) threads.WaitUntil([&] { return reader->IsLate(); });
    const std::size_t held = hanging.waiting;
    EXPECT_LE(held, ReadingThreads::kMostThreadsPerDrive);

    // Whoever needs them no more doesn't wait either; what is still being read ends by itself.
    for (const auto& reader : silent) threads.Remove(*reader);
    // A reader that no thread holds is closed by the time Remove returns: if 4 hang in Serve, 96
    // are closed here, and the other 4 follow once the gate is open.
    EXPECT_EQ(hanging.closed, kReaders - hanging.waiting);
    hanging.answers.Open();
    mainLoop.PumpUntil([&] { return hanging.closed == kReaders; });
    for (const auto& reader : heard) threads.Remove(*reader);
    EXPECT_EQ(healthy.closed, kReaders);
}

TEST(ReadingThreadsThreads, WhoeverHasTimeGivesWay) {
    constexpr std::chrono::hours kLong{1};
    test::MainLoop mainLoop;
    ReadingThreads& threads = ReadingThreads::Instance();
    threads.GiveWay(kLong);  // to nobody
    Disk disk;
    const auto reader = std::make_shared<DiskReader>(disk, 1);
    threads.Request(reader);
    // This thread is about to sit in GiveWay, so another one has to open the gate.
    std::thread answer([&] { disk.answers.Open(); });
    threads.GiveWay(kLong);
    EXPECT_TRUE(reader->isServed);
    answer.join();
    threads.Remove(*reader);
}

TEST(ReadingThreadsThreads, ReadWithoutMemory) {
    struct FailingReader final : ReadingThreads::Reader {
        std::atomic<int> served{0};
        Result Serve() override {
            // Odd calls ask for more and even ones throw: 1 returns, 2 throws, 3 returns. So a
            // count of 3 shows that the reader was called again after a failure.
            if (++served % 2 == 0) throw std::bad_alloc();
            return kMore;
        }
        std::int64_t GetUrgency() const override { return 0; }
        bool IsBehind() const override { return true; }
        std::uint64_t GetDrive() const override { return 0; }
        void Close() override {}
    };
    const auto reader = std::make_shared<FailingReader>();
    ReadingThreads& threads = ReadingThreads::Instance();
    threads.Request(reader);
    threads.WaitUntil([&] { return reader->served >= 3; });  // all that is made once is there
    {
        const test::NoMemory elsewhere(test::NoMemory::kOtherThreads);
        // Ten more calls include five that throw, whether the count starts odd or even.
        const int served = reader->served;
        threads.WaitUntil([&] { return reader->served >= served + 10; });
    }
    threads.Remove(*reader);
}

}  // namespace
}  // namespace zedevirav
