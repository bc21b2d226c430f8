#include "vtbackend/start/Initializer.h"

#include "support/ChildProcess.h"
#include "support/DocumentPlayer.h"
#include "support/MainLoop.h"
#include "vtbackend/core/SilenceUtils.h"
#include "vtbackend/core/ThreadUtils.h"
#include "vtbackend/layers/lumaudiodevice/AudioDevice.h"
#include "vtbackend/layers/vidavad/Debug.h"
#include "vtbackend/layers/vidavad/System.h"
#include "vtbackend/layers/zedevirav/ServiceThread.h"

#include <gtest/gtest.h>

#include <atomic>
#include <cstdlib>
#include <cstring>
#include <thread>

using namespace vtb;

TEST(InitializerThreads, TheLibraryStartsAndStopsWithoutTheApplicationsOwnQueues) {
    test::MainLoop loop;
    Initializer initializer;
    for (int run = 0; run < 2; ++run) {
        initializer.Initialize();
        EXPECT_NE(SilenceUtils::GetNoiseBuffer(100), nullptr);
        EXPECT_TRUE(ThreadUtils::IsCallingThreadUIThread());
        std::atomic<bool> done = false;
        ThreadUtils::CallAsynchronously([&] { done = true; });
        loop.PumpUntil([&] { return done.load(); });
        initializer.Terminate();
        EXPECT_EQ(ThreadUtils::GetCPUBoundExecutorThreadCount(), 0u);
        EXPECT_TRUE(lumaudiodevice::GetDeviceClassList().empty());
    }
}

TEST(InitializerThreads, OfTwoPartsOfAProgramTheLastStopsTheLibrary) {
    test::MainLoop loop;
    Initializer first, second;
    first.Initialize();
    second.Initialize();
    Initializer copy = first;
    first.Terminate();
    copy.Terminate();
    std::atomic<bool> done = false;
    ThreadUtils::CallAsynchronously([&] { done = true; });
    loop.PumpUntil([&] { return done.load(); });
    second.Terminate();
    EXPECT_EQ(ThreadUtils::GetCPUBoundExecutorThreadCount(), 0u);
}

TEST(InitializerThreads, AProgramThatGoesOnGetsBackTheMemoryOfThePlayers) {
    using vidavad::utility::MemoryRecycler;
    constexpr std::size_t kSize = 64 << 20;  // so much comes from the system each time, and not with old contents
    constexpr int kMark = 0x5EED;
    test::MainLoop loop;
    Initializer initializer;
    initializer.Initialize();
    std::size_t size = 0;
    void* block = MemoryRecycler::Allocate(kSize, size);
    std::memcpy(block, &kMark, sizeof(kMark));
    MemoryRecycler::Recycle(block, size);
    initializer.Terminate();
    block = MemoryRecycler::Allocate(kSize, size);
    EXPECT_NE(std::memcmp(block, &kMark, sizeof(kMark)), 0);
    MemoryRecycler::Recycle(block, size);
    MemoryRecycler::PurgeBytes(size);
}

TEST(InitializerThreads, AProgramThatForgetsToStopTheLibraryStillEnds) {
    if (test::ChildProcess::IsInside()) {
        Initializer().Initialize();
        for (int i = 0; i < 10000; ++i) std::this_thread::yield();  // until the workers wait for work
        std::exit(0);
    }
    test::ChildProcess child("");
    EXPECT_FALSE(child.HearStep());  // returns when the child has ended
}

struct StartedLibrary {
    StartedLibrary() { initializer.Initialize(); }
    Initializer initializer;
};

class ClosingThreads : protected StartedLibrary, public test::DocumentPlayer {};

/// However often the playback thread looks after the recording meanwhile.
TEST_F(ClosingThreads, ARecordingThatGoesOnEndsWithItsLastSamples) {
    struct Rounds final : zedevirav::ServiceThread::Client {
        bool HasWork() const override { return left > 0; }
        Result Serve() override { return --left > 0 ? kLater : kDone; }
        std::atomic<int> left{0};
    } rounds;
    auto& playbackThread = zedevirav::ServiceThread::ForPlayback();
    playbackThread.Add(rounds);
    std::atomic<bool> isAllIn = false, hasEnded = false;
    const boost::signals2::scoped_connection added(document->ConnectRecordingDataAdded([&](auto&&...) {
        rounds.left = 5;
        playbackThread.Wake();
        playbackThread.WaitUntil([&] { return rounds.left == 0; });
        isAllIn = true;
    }));
    const boost::signals2::scoped_connection ready(Stream().ConnectRecordingSourceBlockSelectionReady([&](auto&&...) {
        EXPECT_TRUE(isAllIn);
        hasEnded = true;
    }));
    player->Record();
    Run(5000, 1000, {test::MakeNoise(5000, 5), test::MakeNoise(5000, 6)});
    initializer.Terminate();
    EXPECT_TRUE(hasEnded);
    playbackThread.Remove(rounds);
}

TEST(Initializer, InputStartsWithTheDeviceUnlessTheSettingSaysOtherwise) {
    auto& settings = vidavad::debug::DebugDatabase::Instance();
    const char* const key = "AudioIO.StartInputOnDeviceCreation";
    const struct {
        const char* text;  // null: no entry
        bool starts;
    } cases[] = {{nullptr, true}, {"true", true}, {"false", false}, {"True", false}, {"", false}};
    for (const auto& test : cases) {
        if (test.text) settings.SetEntry(key, test.text);
        Initializer initializer;
        initializer.Initialize();
        const auto ids = lumaudiodevice::GetDeviceClassList();
        ASSERT_FALSE(ids.empty());
        for (const std::uint32_t id : ids)
            EXPECT_EQ(lumaudiodevice::GetDeviceClass(id)->GetStartInputOnDeviceCreation(), test.starts)
                << (test.text ? test.text : "no entry");
        initializer.Terminate();
        settings.RemoveEntry(key);
    }
}
