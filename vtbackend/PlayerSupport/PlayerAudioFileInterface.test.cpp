#include "vtbackend/PlayerSupport/PlayerAudioFileInterface.h"

#include "support/AudioStore.h"
#include "support/FullDisk.h"
#include "support/Patience.h"
#include "support/TestDrive.h"
#include "vtbackend/AudioFileSubSystem/AudioFileCache.h"
#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.h"
#include "vtbackend/layers/vidavad/NoDisk.h"
#include "vtbackend/layers/vidavad/PropList.h"

#include <gtest/gtest.h>
#include <boost/signals2/connection.hpp>

#include <atomic>
#include <filesystem>
#include <numeric>
#include <thread>
#include <utility>
#include <vector>

using namespace vtb;
using afs::AudioFileSystem;

namespace {

class TakeFileThreads : public testing::Test {
protected:
    using TakePtr = boost::intrusive_ptr<PlayerAudioFileInterface>;
    static constexpr std::int64_t kCount = 300'000, kHalf = kCount / 2;

    TakeFileThreads() : mSamples(kCount) { std::iota(mSamples.begin(), mSamples.end(), 0.0f); }

    TakePtr Begin(const std::string& inName) const {
        const TakePtr take(new PlayerAudioFileInterface(mDrive / inName, mFormat));
        take->Open();
        return take;
    }
    bool Write(const TakePtr& inTake, std::int64_t inStart, std::int64_t inCount) {
        return inTake->WriteChannels(inStart, inCount, {mSamples.data() + inStart});
    }
    bool IsWhole(const AudioFileSystem::FilePtr& inFile) const {
        std::vector<float> read(mSamples.size());
        return inFile && inFile->ReadChannels(0, kCount, {read.data()}, 0, 0) && read == mSamples;
    }
    bool IsWhole(const std::string& inName) const {
        return IsWhole(AudioFileSystem::AudioFileOpenWave(mDrive / inName, mFormat, true));
    }
    static void WaitForDisks() {
        while (!AudioFileSystem::FlushSystemForRecover(nullptr, false)) std::this_thread::yield();
    }

    const test::Patience mPatience{std::chrono::milliseconds(100)};
    const zodedezezuriz::AudioFormat mFormat = zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(1, 48000);
    test::AudioStore mStore;
    test::TestDrive mDrive;
    std::vector<float> mSamples;
};

TEST_F(TakeFileThreads, GoesOnWhileItsDriveSleepsAndIsWholeOnceThatIsAwake) {
    enum When { kNever, kBeforeItBegins, kMeanwhile, kBeforeItEnds, kWhenItIsClosed };
    const struct {
        When sleeps, wakes;
    } cases[] = {{kBeforeItBegins, kMeanwhile}, {kBeforeItBegins, kBeforeItEnds}, {kBeforeItBegins, kWhenItIsClosed},
                 {kMeanwhile, kBeforeItEnds},   {kMeanwhile, kWhenItIsClosed},    {kBeforeItEnds, kWhenItIsClosed}};
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << "sleeps " << c.sleeps << ", wakes " << c.wakes);
        const auto pass = [&](When inMoment) {
            if (c.sleeps == inMoment) mDrive.Sleep();
            if (c.wakes == inMoment) mDrive.Wake();
        };
        pass(kBeforeItBegins);
        TakePtr take = Begin("take.wav");
        ASSERT_TRUE(Write(take, 0, kHalf));
        pass(kMeanwhile);
        ASSERT_TRUE(Write(take, kHalf, kHalf));
        pass(kBeforeItEnds);
        take->EndWrite();
        vidavad::proplist::PropList stored;
        take->GetVirtualAudioFile()->SerializeOut(stored);  // nor does a document that is stored now
        take.reset();
        pass(kWhenItIsClosed);
        WaitForDisks();
        EXPECT_TRUE(IsWhole("take.wav"));
    }
}

/// All is on the disk when it falls asleep, and so not needed in memory, but for the block where the take goes on.
TEST_F(TakeFileThreads, NeverWaitsForWhatItWroteItself) {
    const TakePtr take = Begin("take.wav");
    ASSERT_TRUE(Write(take, 0, kHalf));
    WaitForDisks();
    take->GetVirtualAudioFile()->GetAudioFileCache()->ReleaseSomeBlocks(false);
    mDrive.Sleep();
    EXPECT_TRUE(Write(take, kHalf, kHalf));
    mDrive.Wake();
    take->EndWrite();
    WaitForDisks();
    EXPECT_TRUE(IsWhole("take.wav"));
}

TEST_F(TakeFileThreads, GoesOnElsewhereWhenItsDriveRefusedSomeOfItAndSleepsSince) {
    constexpr std::int64_t kFew = 1000;  // less than a block, so that no write comes after a refusal
    const TakePtr take = Begin("take.wav");
    {
        const test::FullDisk disk(0);
        ASSERT_TRUE(Write(take, 0, kFew));
        EXPECT_FALSE(take->GetVirtualAudioFile()->GetAudioFileCache()->FlushDirtyBlocks());
    }
    mDrive.Sleep();
    EXPECT_TRUE(Write(take, kFew, kCount - kFew));
    mDrive.Wake();
    take->EndWrite();
    WaitForDisks();
    EXPECT_TRUE(IsWhole(take->GetVirtualAudioFile()));
}

/// A player has a file for the next take at any time, also when a conversion is taken back while it plays.
TEST(TakeFile, IsReadyInAWindowThoughAFullDiskHasOnlyWhatOthersGaveUp) {
    const test::ManualClock clock;  // nothing is given free by itself
    test::AudioStore store;
    const auto format = zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(1, 48000);
    std::vector<float> samples(300'000);
    AudioFileSystem::AudioFileCreate(format)->WriteChannels(0, std::ssize(samples), {samples.data()}, 0, 0);
    store.SetFree(0);
    const vidavad::filesupport::NoDisk window(vidavad::filesupport::NoDisk::kMoment);
    const PlayerAudioFileInterface take(format);
    EXPECT_TRUE(take.GetVirtualAudioFile()->IsCurrentBlockValid());
}

TEST_F(TakeFileThreads, GoesToTemporaryStorageWhenItsFileCannotBeMadeInTheEnd) {
    int told = 0;
    const boost::signals2::scoped_connection connection =
        AudioFileSystem::GetDirectWriteOutOfSpaceSignal().connect([&](const auto&) { ++told; });
    for (const bool hasEnded : {false, true}) {
        SCOPED_TRACE(hasEnded);
        mDrive.Sleep();
        const TakePtr take = Begin("missing/take.wav");
        ASSERT_TRUE(Write(take, 0, kHalf));
        if (hasEnded) {
            ASSERT_TRUE(Write(take, kHalf, kHalf));
            take->EndWrite();
        }
        mDrive.Wake();
        WaitForDisks();
        if (!hasEnded) {
            ASSERT_TRUE(Write(take, kHalf, kHalf));
            take->EndWrite();
        }
        WaitForDisks();
        mStore.Pump();
        EXPECT_EQ(std::exchange(told, 0), 1);
        take->GetVirtualAudioFile()->GetAudioFileCache()->ReleaseAllBlocks(false);
        EXPECT_TRUE(IsWhole(take->GetVirtualAudioFile()));
    }
}

/// Both are needed: what the drive has taken, and what it hasn't.
TEST_F(TakeFileThreads, SurvivesACrashAfterItsEndWhileItsDriveSleeps) {
    for (const bool wasThere : {false, true}) {
        SCOPED_TRACE(wasThere);
        if (!wasThere) mDrive.Sleep();
        TakePtr take = Begin("take.wav");
        ASSERT_TRUE(Write(take, 0, kHalf));
        if (wasThere) take->GetVirtualAudioFile()->FlushWrittenDataToDisk();
        mDrive.Sleep();
        ASSERT_TRUE(Write(take, kHalf, kHalf));
        take->EndWrite();
        vidavad::proplist::PropList stored;
        take->GetVirtualAudioFile()->SerializeOut(stored);
        AudioFileSystem::FlushSystemForRecover(nullptr, false);
        {
            const test::TempFolder killed;
            const auto copy = [](const std::filesystem::path& inFrom, const std::filesystem::path& inTo) {
                constexpr auto kAll = std::filesystem::copy_options::recursive;
                std::filesystem::copy(inFrom, inTo, kAll | std::filesystem::copy_options::overwrite_existing);
            };
            copy(mStore.Folder().Path(), killed.Path());
            AudioFileSystem::Terminate();
            take.reset();
            copy(killed.Path(), mStore.Folder().Path());
        }
        mDrive.Wake();
        AudioFileSystem::Initialize();
        ASSERT_TRUE(mStore.Recover());
        EXPECT_TRUE(IsWhole(AudioFileSystem::AudioFileCreateFromSerialized(stored)));
    }
}

TEST_F(TakeFileThreads, IsBroughtToTheDiskOnceThereIsRoomAlsoWhenItNeverGotItsFile) {
    mDrive.Sleep();
    const TakePtr take = Begin("take.wav");
    ASSERT_TRUE(Write(take, 0, kCount));
    {
        const test::FullDisk disk(0);
        mDrive.Wake();
        take->EndWrite();
    }
    WaitForDisks();
    take->GetVirtualAudioFile()->GetAudioFileCache()->ReleaseAllBlocks(false);
    EXPECT_TRUE(IsWhole(take->GetVirtualAudioFile()));
}

TEST_F(TakeFileThreads, IsLeftToTheNextRunWhenTheEngineEndsWhileItsDriveSleeps) {
    for (const bool wasThere : {false, true}) {
        SCOPED_TRACE(wasThere);
        if (!wasThere) mDrive.Sleep();
        TakePtr take = Begin("take.wav");
        mDrive.Sleep();
        ASSERT_TRUE(Write(take, 0, kCount));
        take->EndWrite();
        vidavad::proplist::PropList stored;
        take->GetVirtualAudioFile()->SerializeOut(stored);
        EXPECT_TRUE(AudioFileSystem::Terminate());
        take.reset();
        mDrive.Wake();

        AudioFileSystem::Initialize();
        ASSERT_TRUE(mStore.Recover());
        EXPECT_TRUE(IsWhole(AudioFileSystem::AudioFileCreateFromSerialized(stored)));
    }
}

/// The old take closes behind the new one, which is to get its name.
TEST_F(TakeFileThreads, LetsGoOfItsFileWhileSomebodyAsksForItsAudioAndTheNextTakeForItsName) {
    TakePtr take = Begin("take.wav");
    ASSERT_TRUE(Write(take, 0, kCount));
    take->EndWrite();
    vidavad::proplist::PropList stored;
    take->GetVirtualAudioFile()->SerializeOut(stored);
    mDrive.Sleep();
    const TakePtr next = Begin("take.wav");
    take.reset();
    std::atomic<bool> asks = false;
    std::thread other([&] {
        asks = true;
        AudioFileSystem::AudioFileCreateFromSerialized(stored);
    });
    while (!asks) std::this_thread::yield();
    mDrive.Wake();
    other.join();
    ASSERT_TRUE(Write(next, 0, kCount));
    next->EndWrite();
    WaitForDisks();
    EXPECT_TRUE(IsWhole("take.wav"));
}

/// The engine waits for the first one to close, and so until nobody waits for the file of the second any more.
TEST_F(TakeFileThreads, GetsNoFileWhenItsDriveWakesAfterTheEngineHasEnded) {
    TakePtr first = Begin("first.wav"), second(new PlayerAudioFileInterface(mDrive / "second.wav", mFormat));
    second->Open([this](const auto& inPath) { return mDrive.Sleep(), inPath; });
    mDrive.WaitUntilAsked();
    first.reset();
    AudioFileSystem::Terminate();
    second.reset();
    AudioFileSystem::Initialize();
    AudioFileSystem::SetupTempDirs(mStore.TempDir(), {}, {}, mStore.RecoveryDir(), false);
    const TakePtr later = Begin("later.wav");
    ASSERT_TRUE(Write(later, 0, kCount));
    mDrive.Wake();
    later->EndWrite();
    WaitForDisks();
    EXPECT_TRUE(IsWhole("later.wav"));
    EXPECT_FALSE(std::filesystem::exists(mDrive.GetFolder() / "second.wav"));
}

}  // namespace
