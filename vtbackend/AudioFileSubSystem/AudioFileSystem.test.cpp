#include "vtbackend/AudioFileSubSystem/AudioFileSystem.h"

#include "support/AudioStore.h"
#include "support/WorkingFolder.h"
#include "vtbackend/AudioFileSubSystem/AudioFileSource.h"
#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.h"
#include "vtbackend/core/PerformanceSettings.h"
#include "vtbackend/layers/vidavad/Debug.h"

#include <gmock/gmock.h>

#include <fstream>

using namespace vtb::afs;

namespace {

constexpr std::uint64_t kPlenty = std::uint64_t{1} << 36;

/// Three drives, each a volume of its own.
class BlocksTest : public testing::Test {
protected:
    enum Drive { kFirst, kSecond, kThird };

    void SetUp() override {
        for (int i = 0; i < 3; ++i) {
            mFolders[i] = mStore.Folder() / ("drive" + std::to_string(i));
            std::filesystem::create_directory(mFolders[i]);
            mVolumes[i] = std::make_unique<test::TestVolume>(mFolders[i], kPlenty);
        }
    }
    void SetupDrives(int inCount) {
        AudioFileSystem::SetupTempDirs(mFolders[0], inCount > 1 ? mFolders[1] : u"", inCount > 2 ? mFolders[2] : u"",
                                       u"", false);
    }
    void SetFree(Drive inDrive, std::uint64_t inBytes) {
        mVolumes[inDrive]->SetFree(inBytes);
        AudioFileSystem::GetAudioFileSystemFreeSpaceInK();  // measures the drives
    }
    /// -1 when there is no block to be had.
    static int DriveOf(BlockIndex inBlock) {
        if (inBlock == kNoBlock) return -1;
        const auto source =
            AudioFileSystem::GetAudioFileSource(AudioFileSystem::GetBlockPtrFromIndex(inBlock)->sourceIndex);
        const std::uint32_t flags = source->GetFlags();
        return (flags & kSource_OnFirstDrive) ? kFirst : (flags & kSource_OnSecondDrive) ? kSecond : kThird;
    }
    static int TakeFrom(std::uint32_t inFlags) { return DriveOf(AudioFileSystem::GetAFreeBlockEx(inFlags, true)); }

    test::AudioStore mStore{test::AudioStore::Setup::kNone};
    std::array<std::u16string, 3> mFolders;
    std::array<std::unique_ptr<test::TestVolume>, 3> mVolumes;
};

}  // namespace

TEST_F(BlocksTest, RecordsStayWhereTheyAreAndZeroIsNone) {
    SetupDrives(1);
    EXPECT_EQ(AudioFileSystem::GetBlockPtrFromIndex(0), nullptr);
    const BlockIndex first = AudioFileSystem::GetAFreeBlockEx(3, true);
    EXPECT_EQ(first, 1u);
    const VirtualAudioBlock* record = AudioFileSystem::GetBlockPtrFromIndex(first);
    const std::uint32_t count = AudioFileSystem::GetNumAllocatedVABlocks();
    EXPECT_NE(AudioFileSystem::GetBlockPtrFromIndex(count), nullptr);  // one more chunk
    EXPECT_EQ(AudioFileSystem::GetNumAllocatedVABlocks(), 2 * count);
    EXPECT_EQ(AudioFileSystem::GetBlockPtrFromIndex(0xFFFFFFF0), nullptr);
    EXPECT_EQ(AudioFileSystem::GetBlockPtrFromIndex(first), record);
    EXPECT_EQ(AudioFileSystem::GetANullBlock(3, true), count);  // new records come before the old ones
}

TEST_F(BlocksTest, AShortDriveSendsTheNextRequestsToTheOther) {
    struct Case {
        std::uint32_t flags;
        Drive own, other;
    };
    SetupDrives(2);
    for (const Case& c : {Case{3, kFirst, kSecond}, {2, kSecond, kFirst}}) {
        SCOPED_TRACE(c.flags);
        EXPECT_EQ(TakeFrom(c.flags), c.own);
        SetFree(c.own, 0);
        EXPECT_EQ(TakeFrom(c.flags), c.other);
        SetFree(c.own, kPlenty);
        for (int i = 0; i < 511; ++i) ASSERT_EQ(TakeFrom(c.flags), c.other) << i;
        EXPECT_EQ(TakeFrom(c.flags), c.own);

        SetFree(c.own, 0);
        EXPECT_EQ(TakeFrom(c.flags), c.other);
        mVolumes[c.own]->SetFree(kPlenty);  // meanwhile, and nobody has measured it
        SetFree(c.other, 0);
        EXPECT_EQ(TakeFrom(c.flags), c.own);
        SetFree(c.other, kPlenty);
    }
}

TEST_F(BlocksTest, TheThirdDriveServesWhenTheOthersAreFull) {
    int signals = 0;
    SetupDrives(3);
    AudioFileSystem::GetNoEnoughTempDirSpaceSignal().connect([&](AudioFileSystem*) { ++signals; });
    SetFree(kFirst, 0);
    SetFree(kSecond, 0);
    auto file = AudioFileSystem::AudioFileCreate(0, false);
    const BlockIndex block = file->GetBlockBegin();
    const std::uint32_t position = AudioFileSystem::GetBlockPtrFromIndex(block)->sourceBlock;
    EXPECT_EQ(DriveOf(block), kThird);
    file.reset();
    SetFree(kThird, 0);
    const BlockIndex again = AudioFileSystem::GetAFreeBlockEx(3, true);  // the position that was given back
    EXPECT_EQ(DriveOf(again), kThird);
    EXPECT_EQ(AudioFileSystem::GetBlockPtrFromIndex(again)->sourceBlock, position);
    mStore.Pump();
    EXPECT_EQ(signals, 0);
    EXPECT_EQ(TakeFrom(3), -1);
    mStore.Pump();
    EXPECT_EQ(signals, 1);
    SetFree(kSecond, kPlenty);
    EXPECT_EQ(TakeFrom(3), kSecond);
}

TEST_F(BlocksTest, APositionIsUsedAgainWithoutAskingForSpace) {
    SetupDrives(2);
    const BlockIndex first = AudioFileSystem::GetAFreeBlockEx(1, true),
                     second = AudioFileSystem::GetAFreeBlockEx(2, true);
    const std::uint32_t position = AudioFileSystem::GetBlockPtrFromIndex(second)->sourceBlock;
    for (const BlockIndex block : {second, first}) {
        AudioFileSystem::GetBlockPtrFromIndex(block)->flags = 0;
        AudioFileSystem::ReturnBlockToListValid(block);
    }
    SetFree(kFirst, 0);
    SetFree(kSecond, 0);
    EXPECT_EQ(AudioFileSystem::GetAudioFileSystemFreeSpaceInK(), 2 * vtb::perf::GetAFSBlockSize() / 1024);
    EXPECT_EQ(AudioFileSystem::GetAFreeBlockEx(2, true), second);
    EXPECT_EQ(AudioFileSystem::GetBlockPtrFromIndex(second)->sourceBlock, position);
    EXPECT_EQ(TakeFrom(2), kFirst);
    EXPECT_EQ(TakeFrom(2), -1);
}

TEST_F(BlocksTest, AMissingFolderIsToldOnce) {
    int errors = 0, shortages = 0;
    AudioFileSystem::GetFileIOErrorSignal().connect([&](AudioFileSystem*) { ++errors; });
    AudioFileSystem::GetNoEnoughTempDirSpaceSignal().connect([&](AudioFileSystem*) { ++shortages; });
    std::filesystem::remove(mFolders[kFirst]);
    SetupDrives(1);
    EXPECT_EQ(TakeFrom(3), -1);
    mStore.Pump();
    EXPECT_EQ(errors, 1);
    EXPECT_EQ(shortages, 0);
}

TEST_F(BlocksTest, ADirectRequestWithoutATargetGetsTemporaryStorageOfItsOwn) {
    SetupDrives(1);
    const auto file = AudioFileSystem::AudioFileCreate(0, false), direct = AudioFileSystem::AudioFileCreate(0, true);
    ASSERT_EQ(file->SeekWrite(0, 5, "first", false), 5u);
    ASSERT_EQ(direct->SeekWrite(0, 5, "other", false), 5u);
    std::string read(5, ' ');
    file->SeekRead(0, 5, read.data());
    EXPECT_EQ(read, "first");
}

TEST_F(BlocksTest, AFileInPlaceStopsBeforeItsDriveIsFull) {
    SetupDrives(1);
    const std::uint64_t block = vtb::perf::GetAFSBlockSize();
    int low = 0;
    AudioFileSystem::GetDirectWriteLowSpaceSignal().connect([&](AudioFileSystem*) { ++low; });
    auto format = zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(1, 48000);
    const auto file = AudioFileSystem::AudioFileOpenWave(mFolders[kSecond] + u"/take.wav", format, false);
    const std::vector<char> bytes(block, 1);
    const auto write = [&] { return file->SeekWrite(file->GetLength(), block, bytes.data(), false) == block; };

    mVolumes[kSecond]->SetFree(50 << 20);
    for (int i = 0; i < 34; ++i) EXPECT_TRUE(write());
    mStore.Pump();
    EXPECT_EQ(low, 1 + (34 - 1) / 33);
    mVolumes[kSecond]->SetFree(block + (10 << 20) - 1);
    int written = 0;
    while (write()) ++written;
    EXPECT_LE(written, 33);
    mVolumes[kSecond]->SetFree(kPlenty);
    EXPECT_TRUE(write());
}

/// Band members record onto drives of their own.
TEST_F(BlocksTest, EachFileInPlaceStopsBeforeItsOwnDriveIsFull) {
    SetupDrives(3);
    const std::uint64_t block = vtb::perf::GetAFSBlockSize();
    const auto format = zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(1, 48000);
    std::vector<AudioFileSystem::FilePtr> files;
    for (const auto& folder : mFolders)
        files.push_back(AudioFileSystem::AudioFileOpenWave(folder + u"/take.wav", format, false));
    const std::vector<char> bytes(block, 1);
    for (std::size_t full = 0; full < files.size(); ++full) {
        mVolumes[full]->SetFree(10 << 20);
        for (int i = 0; i < 40; ++i)
            for (const auto& file : files) file->SeekWrite(file->GetLength(), block, bytes.data(), false);
        for (std::size_t i = 0; i < files.size(); ++i)
            EXPECT_EQ(files[i]->SeekWrite(files[i]->GetLength(), block, bytes.data(), false) == 0, i == full);
        mVolumes[full]->SetFree(kPlenty);
    }
}

/// As those of phones and some clouds.
TEST_F(BlocksTest, AFileInPlaceIsWrittenWhereTheDriveDoesNotTellItsSize) {
    SetupDrives(1);
    std::filesystem::create_directory(mStore.Folder().Path() / "phone");
    const test::TestVolume phone(mStore.Folder() / "phone", 0);
    const auto file = AudioFileSystem::AudioFileOpenWave(
        mStore.Folder() / "phone/take.wav", zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(1, 48000), false);
    const std::uint64_t length = 40 * vtb::perf::GetAFSBlockSize();
    const std::vector<char> bytes(length, 1);
    EXPECT_EQ(file->SeekWrite(0, length, bytes.data(), false), length);
}

TEST_F(BlocksTest, AFileInPlaceMayHaveABareName) {
    SetupDrives(1);
    const test::WorkingFolder folder(mFolders[kSecond]);
    const auto format = zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(1, 48000);
    const auto file = AudioFileSystem::AudioFileOpenWave(u"take.wav", format, false);
    const std::uint64_t length = 40 * vtb::perf::GetAFSBlockSize();  // enough for the drive to be looked at
    const std::vector<char> bytes(length, 1);
    EXPECT_EQ(file->SeekWrite(0, length, bytes.data(), false), length);
}

TEST_F(BlocksTest, ClosingAFileGivesEverythingBack) {
    SetupDrives(1);
    const std::int64_t used = AudioFileSystem::GetAudioFileSystemUsedSpaceInK();
    for (int i = 0; i < 3; ++i) {
        const auto file = AudioFileSystem::AudioFileCreate(0, false);
        const std::vector<char> bytes(300000, 1);
        ASSERT_EQ(file->SeekWrite(500000, 300000, bytes.data(), false), 300000u);
        EXPECT_GT(AudioFileSystem::GetAudioFileSystemUsedSpaceInK(), used);
    }
    EXPECT_EQ(AudioFileSystem::GetAudioFileSystemUsedSpaceInK(), used);
    const auto source = AudioFileSystem::GetAudioFileSource(0);
    EXPECT_LE(source->GetReferencedBlocks(), 800000 / vtb::perf::GetAFSBlockSize() + 2);  // the same positions again
}

TEST(AudioFileSystem, AListenerMayWaitForAudioInAnotherThread) {
    test::AudioStore store;
    const auto file = AudioFileSystem::AudioFileCreate(0, false);
    bool isHeard = false;
    AudioFileSystem::GetNoEnoughTempDirSpaceSignal().connect([&](AudioFileSystem*) {
        std::thread([&] {
            char byte;
            file->SeekRead(0, 1, &byte);
        }).join();
        isHeard = true;
    });
    store.SetFree(0);
    const std::vector<char> bytes(100000);
    EXPECT_LT(file->SeekWrite(0, 100000, bytes.data(), false), 100000u);
    store.Pump();
    EXPECT_TRUE(isHeard);
}

TEST(AudioFileSystem, StopDeletesItsFilesAndNothingElse) {
    test::TempFolder kept;
    {
        test::AudioStore store;
        for (const char* name : {"Vtdx1.tmp", "Vtdx1.txt", "aVtdx.tmp"})
            std::ofstream(store.Folder().Path() / "temp" / name);
        const auto file = AudioFileSystem::AudioFileCreate(0, false);
        file->SeekWrite(0, 4, "abcd", true);
        EXPECT_TRUE(AudioFileSystem::Terminate());
        std::set<std::string> names;
        for (const auto& entry : std::filesystem::recursive_directory_iterator(store.Folder().Path()))
            if (entry.is_regular_file()) names.insert(entry.path().filename());
        EXPECT_EQ(names, (std::set<std::string>{"Vtdx1.txt", "aVtdx.tmp"}));
    }
}

TEST(AudioFileSystem, AFileOutlivesItsSystemWithoutTouchingTheNext) {
    test::AudioStore store;
    auto old = AudioFileSystem::AudioFileCreate(0, false);
    old->SeekWrite(0, 4, "abcd", false);
    EXPECT_TRUE(AudioFileSystem::Terminate());
    EXPECT_FALSE(AudioFileSystem::AudioFileCreate(0, false));
    EXPECT_FALSE(AudioFileSystem::Terminate());
    EXPECT_EQ(old->SeekWrite(4, 4, "efgh", false), 0u);

    ASSERT_TRUE(AudioFileSystem::Initialize());
    EXPECT_FALSE(AudioFileSystem::QuietAudioFile(old.get()));
    ASSERT_TRUE(AudioFileSystem::SetupTempDirs(store.TempDir(), {}, {}, store.RecoveryDir(), false));
    const auto file = AudioFileSystem::AudioFileCreate(0, false);
    ASSERT_EQ(file->SeekWrite(0, 4, "1234", false), 4u);
    EXPECT_EQ(old->SeekWrite(0, 4, "efgh", false), 0u);
    old.reset();
    file->FlushWrittenDataToDisk();
    std::string read(4, ' ');
    EXPECT_EQ(file->SeekRead(0, 4, read.data()), 4u);
    EXPECT_EQ(read, "1234");
    EXPECT_NE(AudioFileSystem::GetAFreeBlockEx(3, true), file->GetBlockBegin());
}

TEST(AudioFileSystem, TheBlockSizeMayBeSetAfterTheStart) {
    test::AudioStore store(test::AudioStore::Setup::kNone);
    const std::uint32_t before = vtb::perf::GetAFSBlockSize();
    vtb::perf::InitializePerformanceSettings(2 * before, 65536, 8192, 65536);
    AudioFileSystem::SetupTempDirs(store.TempDir(), {}, {}, {}, false);
    {
        const auto file = AudioFileSystem::AudioFileCreateNormal(48000, zodedezezuriz::CreateMonoChannelLayout());
        std::vector<float> written(100000, 0.5f), read(100000);
        EXPECT_TRUE(file->WriteChannels(0, 100000, {written.data()}, 0, 0));
        EXPECT_TRUE(file->ReadChannels(0, 100000, {read.data()}, 0, 0));
        EXPECT_EQ(read, written);
    }
    AudioFileSystem::Terminate();
    vtb::perf::InitializePerformanceSettings(before, 65536, 8192, 65536);
}

TEST(AudioFileSystem, TheStatusPageShowsWhatIsStored) {
    test::AudioStore store;
    vidavad::UTF16StringStream page;
    ASSERT_TRUE(vidavad::debug::WriteDebugMonitorPage("vtb.AudioFileSystem", page));
    EXPECT_TRUE(page.str().starts_with(u"Disk block size:  60.00 KB\r\nAllocated disk blocks:  279621\r\n"));
}
