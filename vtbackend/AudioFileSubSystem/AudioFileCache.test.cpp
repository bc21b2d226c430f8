#include "vtbackend/AudioFileSubSystem/AudioFileCache.h"

#include "support/AudioStore.h"
#include "support/FullDisk.h"
#include "support/ManualClock.h"
#include "support/NoMemory.h"
#include "vtbackend/AudioFileSubSystem/AudioFileSource.h"
#include "vtbackend/AudioFileSubSystem/AudioFileSystem.h"
#include "vtbackend/AudioFileSubSystem/CacheManager.h"
#include "vtbackend/core/PerformanceSettings.h"

#include <gtest/gtest.h>

#include <thread>

using namespace vtb::afs;

namespace {

/// Caches over the first temporary file, which is source 0.
class AudioFileCacheTest : public testing::Test {
protected:
    using Cache = boost::intrusive_ptr<AudioFileCache>;

    Cache MakeCache() { return new AudioFileCache(AudioFileSystem::GetAudioFileSystem()); }

    static void Write(AudioFileCache& ioCache, std::uint32_t inBlock, unsigned char inValue, bool inThrough = false) {
        const auto accessor = ioCache.GetBlockAccessor({0, inBlock}, true, inThrough, true, false);
        ASSERT_TRUE(accessor);
        (*accessor)->FillData(inValue, 0, (*accessor)->GetSize());
        if (!inThrough) (*accessor)->SetDirty(true);
    }
    static int Read(AudioFileCache& ioCache, std::uint32_t inBlock) {
        const auto accessor = ioCache.GetBlockAccessor({0, inBlock}, false, false, false, false);
        unsigned char value = 0;
        if (accessor) (*accessor)->ReadData(&value, 100, 1);
        return accessor ? value : -1;
    }
    /// As the file on disk has it.
    static int OnDisk(std::uint32_t inBlock) {
        std::vector<unsigned char> bytes(vtb::perf::GetAFSBlockSize());
        return AudioFileSystem::GetAudioFileSource(0)->ReadBlock(inBlock, bytes.data()) ? bytes[100] : -1;
    }

    CacheManager& mManager = CacheManager::GetInstance();
    test::ManualClock mClock;  // the cache thread only comes when it is called
    test::AudioStore mStore;
};

}  // namespace

TEST_F(AudioFileCacheTest, ABlockIsLoadedOnceAndNeverWhenItIsReplaced) {
    const Cache cache = MakeCache();
    const int reads = mManager.GetNumReads(), unexpected = mManager.GetNumUnexpectedBlockReads();
    Write(*cache, 0, 1);
    EXPECT_EQ(Read(*cache, 0), 1);
    EXPECT_EQ(mManager.GetNumReads(), reads);
    EXPECT_TRUE(cache->FlushDirtyBlocks());
    cache->ReleaseAllBlocks(false);
    cache->GetBlockAccessor({0, 0}, false, false, true, false);  // a part of it will be written
    EXPECT_EQ(Read(*cache, 0), 1);
    EXPECT_EQ(mManager.GetNumReads(), reads + 1);
    EXPECT_EQ(mManager.GetNumUnexpectedBlockReads(), unexpected + 1);
}

TEST_F(AudioFileCacheTest, AWriterFarAheadOfTheDiskNeverWaitsForEver) {
    const Cache cache = MakeCache();
    for (std::uint32_t block = 0; block < 9; ++block) Write(*cache, block, 1);
    cache->FlushDirtyBlocks();
    Write(*cache, 0, 2);  // only the oldest block is dirty, and it counts as written lately
    for (std::uint32_t block = 9; block < 40; ++block) Write(*cache, block, 3);
    EXPECT_EQ(OnDisk(0), 2);
    EXPECT_EQ(OnDisk(20), 3);
    EXPECT_EQ(Read(*cache, 39), 3);

    int blocks = 0, free = 0;
    mManager.GetCacheBlockStatsData(blocks, free);
    EXPECT_LE(blocks - free, 12);
}

TEST_F(AudioFileCacheTest, TheCacheThreadWritesWhatIsNotNew) {
    AudioFileSystem::FlushSystemForRecover(nullptr, true);  // one that comes later would write all of them
    const Cache cache = MakeCache();
    for (std::uint32_t block = 0; block < 8; ++block) Write(*cache, block, 5);
    const int writes = mManager.GetNumWrites();
    while (mManager.GetNumWrites() < writes + 4) {
        mClock.Advance(std::chrono::milliseconds(500));
        std::this_thread::yield();
    }
    EXPECT_EQ(OnDisk(0), 5);
    EXPECT_EQ(mManager.GetNumWrites(), writes + 4);  // the newest four are still being worked on
}

TEST_F(AudioFileCacheTest, TheCacheThreadGoesOnOnceThereIsMemoryAgain) {
    const Cache cache = MakeCache();
    for (std::uint32_t block = 0; block < 8; ++block) Write(*cache, block, 5);
    for (int blocks = 0; OnDisk(0) != 5; ++blocks) {
        const test::NoMemory elsewhere(test::NoMemory::kOtherThreads, blocks);
        mManager.SetCacheRequest();
        while (!elsewhere.HasRefused() && OnDisk(0) != 5) std::this_thread::yield();
    }
}

TEST_F(AudioFileCacheTest, AFlushAlsoWritesWhatSomebodyIsReading) {
    const auto cache = MakeCache();
    Write(*cache, 0, 7);
    const auto reader = cache->GetBlockAccessor({0, 0}, false, false, false, false);
    EXPECT_TRUE(cache->FlushDirtyBlocks());
    EXPECT_EQ(OnDisk(0), 7);
}

TEST_F(AudioFileCacheTest, ADestroyedCacheWritesWhatItHolds) {
    Cache cache = MakeCache();
    Write(*cache, 0, 6);
    Write(*cache, 1, 7, true);
    EXPECT_EQ(OnDisk(1), 7);
    cache.reset();
    EXPECT_EQ(OnDisk(0), 6);
    int blocks = 0, free = 0;
    mManager.GetCacheBlockStatsData(blocks, free);
    EXPECT_EQ(blocks, free);
}

/// Its place may be another recording's by now.
TEST_F(AudioFileCacheTest, ABlockThatWasGivenUpIsNotMissingOnTheDisk) {
    const Cache cache = MakeCache();
    Write(*cache, 3, 1);
    {
        const test::FullDisk disk(0);
        EXPECT_FALSE(cache->FlushDirtyBlocks());
    }
    for (const bool isGivenUp : {false, true}) {
        if (isGivenUp) cache->MarkClean({0, 3});
        UnwrittenAudio unwritten;
        cache->CollectDirty(*Drive::OfTempFolder(1), unwritten);
        EXPECT_EQ(unwritten.IsEmpty(), isGivenUp);
    }
}

TEST_F(AudioFileCacheTest, ABlockThatCannotBeReadIsNotKept) {
    const Cache cache = MakeCache();
    Write(*cache, 3, 8);
    cache->FlushDirtyBlocks();
    cache->ReleaseAllBlocks(false);
    EXPECT_FALSE(cache->GetBlockAccessor({6000, 0}, false, false, false, false));  // no such file
    std::filesystem::path path =
        vidavad::filesupport::ToNativePath(AudioFileSystem::GetAudioFileSource(0)->GetFileName());
    std::filesystem::resize_file(path, 0);
    EXPECT_EQ(Read(*cache, 3), -1);
    EXPECT_EQ(Read(*cache, 3), -1);
}

TEST_F(AudioFileCacheTest, ThePoolGrowsPastItsCeilingOnlyWhenEveryBlockIsInUse) {
    int overloads = 0;
    const boost::signals2::scoped_connection connection =
        mManager.GetCacheOverloadSignal().connect([&] { ++overloads; });
    const int ceiling = static_cast<int>(268435456 / vtb::perf::GetAFSBlockSize());
    std::vector<boost::intrusive_ptr<CacheBlockAccessor>> held;
    int blocks = 0, free = 0;
    while (held.size() < static_cast<std::size_t>(ceiling)) {
        held.push_back(mManager.GetCacheBlockAccessor());
        ASSERT_TRUE(held.back());
    }
    mManager.GetCacheBlockStatsData(blocks, free);
    EXPECT_GT(blocks, ceiling);
    EXPECT_EQ(overloads, 0);  // not under the locks of whoever asked
    mStore.Pump();
    EXPECT_GT(overloads, 0);
    held.clear();
    mManager.GetCacheBlockStatsData(blocks, free);
    EXPECT_EQ(blocks, free);
}
