#include "vtbackend/AudioFileSubSystem/AudioFileSystem.h"
#include "support/AudioStore.h"
#include "support/Disk.h"
#include "vtbackend/AudioFileSubSystem/AudioFileCache.h"
#include "vtbackend/AudioFileSubSystem/AudioFileSource.h"
#include "vtbackend/AudioFileSubSystem/AudioFileTypes.h"
#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.h"
#include "vtbackend/core/PerformanceSettings.h"
#include "vtbackend/layers/vidavad/FileSupport.h"
#include "vtbackend/layers/vidavad/Locks.h"

#include <gtest/gtest.h>

#include <cerrno>
#include <filesystem>
#include <optional>
#include <set>
#include <thread>

namespace {

using namespace vtb::afs;

constexpr std::uint64_t kK = 1024, kMiB = kK * kK;
constexpr std::uint64_t kTempFile = 4000000 * kK;  // as much of a drive as one temporary file stands for

/// The drives of the temporary files in the order of their sources: "1", "2", "3".
std::string GetDrivesOfTempFiles() {
    std::string drives;
    for (SourceIndex i = 0; i < kMaxSources; ++i) {
        const std::uint32_t flags = AudioFileSystem::GetAudioFileSource(i)->GetFlags();
        if (flags & kSource_OnFirstDrive) drives += '1';
        if (flags & kSource_OnSecondDrive) drives += '2';
        if (flags & kSource_OnThirdDrive) drives += '3';
    }
    return drives;
}

std::size_t CountFiles(const std::u16string& inFolder) {
    const std::filesystem::path folder(inFolder);
    if (!std::filesystem::exists(folder)) return 0;
    return static_cast<std::size_t>(std::distance(std::filesystem::directory_iterator(folder), {}));
}

TEST(TempDirs, SpreadTemporaryFilesOverTheDrives) {
    const struct {
        const char* name;
        std::uint64_t first, second, third;  // sizes of the volumes; 0: none
        const char* secondFolder;
        std::string drives;
    } cases[] = {
        {"one large drive", 1000 * kTempFile, 0, 0, "", std::string(128, '1')},
        {"one small drive", 2 * kTempFile + kK, 0, 0, "", "111"},
        {"three drives", 2 * kTempFile, 3 * kTempFile, kTempFile, "b", "123122"},
        {"second folder on the first drive", 2 * kTempFile, 0, kTempFile, "a/below", "131"},
        {"one folder twice", kTempFile, 0, 0, "a", "1"},
        {"one that doesn't tell its size, as those of some clouds", 0, 0, 0, "", std::string(128, '1')},
    };
    for (const auto& drives : cases) {
        SCOPED_TRACE(drives.name);
        test::AudioStore store(test::AudioStore::Setup::kNone);
        const auto& folder = store.Folder();
        for (const char* name : {"a", "b", "c"}) std::filesystem::create_directory(folder.Path() / name);
        const test::TestVolume a(folder / "a", drives.first), b(folder / "b", drives.second),
            c(folder / "c", drives.third);
        const std::string second = drives.secondFolder;
        ASSERT_TRUE(AudioFileSystem::SetupTempDirs(folder / "a", second.empty() ? u"" : folder / second,
                                                   drives.third ? folder / "c" : u"", {}, false));
        EXPECT_EQ(GetDrivesOfTempFiles(), drives.drives);
        // Only the very first file is made at once.
        EXPECT_EQ(CountFiles(folder / "a"), 1u);
        EXPECT_EQ(CountFiles(folder / "b") + CountFiles(folder / "c"), 0u);
    }
}

TEST(TempDirs, GiveTheirFilesTheRoomThatIsLeft) {
    test::AudioStore store(test::AudioStore::Setup::kNone);
    std::filesystem::create_directory(store.Folder().Path() / "a");
    test::TestVolume volume(store.Folder() / "a", 3 * kTempFile);
    AudioFileSystem::SetupTempDirs(store.Folder() / "a", {}, {}, {}, false);
    const std::uint64_t untouched = 100 * kMiB + 2 * vtb::perf::GetAFSBlockSize();

    EXPECT_EQ(AudioFileSystem::GetAudioFileSystemFreeSpaceInK(),
              static_cast<std::int64_t>((3 * kTempFile - untouched) / kK));
    volume.SetFree(kTempFile + untouched + 5 * kMiB);
    EXPECT_EQ(AudioFileSystem::GetAudioFileSystemFreeSpaceInK(), 4000000 + 5 * 1024);
    EXPECT_EQ(AudioFileSystem::MaxSizeAllTempFiles(), 4000000 + 5 * 1024);
    EXPECT_EQ(AudioFileSystem::GetFreeTempSpace(store.Folder() / "a"), std::int64_t(kTempFile + untouched + 5 * kMiB));
    volume.SetFree(kMiB);
    EXPECT_EQ(AudioFileSystem::GetAudioFileSystemFreeSpaceInK(), 0);
}

TEST(TempDirs, UseAllRoomOfADriveWhateverItsSize) {
    for (const std::uint64_t size : {64 * kMiB, 2000 * kMiB, 128 * kTempFile, 256 * kTempFile, 5000 * kTempFile}) {
        SCOPED_TRACE(size);
        test::AudioStore store(test::AudioStore::Setup::kNone);
        std::filesystem::create_directory(store.Folder().Path() / "a");
        const test::TestVolume volume(store.Folder() / "a", size);
        AudioFileSystem::SetupTempDirs(store.Folder() / "a", {}, {}, {}, false);
        const std::uint64_t untouched = std::min(100 * kMiB, size / 20) + 2 * vtb::perf::GetAFSBlockSize();
        EXPECT_NEAR(static_cast<double>(AudioFileSystem::GetAudioFileSystemFreeSpaceInK()),
                    static_cast<double>((size - untouched) / kK), 1.0);
        EXPECT_NE(AudioFileSystem::AudioFileCreate(0, false)->GetBlockBegin(), kNoBlock);
    }
}

TEST(TempDirs, GetTheirRoomBackWhenALongFileCloses) {
    const std::int64_t block = vtb::perf::GetAFSBlockSize(), count = 1000;
    const std::vector<char> bytes(static_cast<std::size_t>(block), 1);
    test::AudioStore store;
    const auto getSizeOnDisk = [&] {
        std::int64_t size = 0;
        for (const auto& file : vidavad::filesupport::Dir(store.TempDir()).GetFiles()) size += file.SizeOnDisk();
        return size;
    };
    for (int i = 0; i < 3; ++i) {
        {
            const auto file = AudioFileSystem::AudioFileCreate(0, false),
                       rest = AudioFileSystem::AudioFileCreate(0, false);
            for (std::int64_t done = 0; done < count; ++done)
                ASSERT_EQ(file->SeekWrite(done * block, static_cast<std::uint32_t>(block), bytes.data(), false), block);
            ASSERT_EQ(rest->SeekWrite(0, 100, bytes.data(), false), 100u);
            file->FlushWrittenDataToDisk();
            EXPECT_GT(getSizeOnDisk(), count / 2 * block);
        }
        while (getSizeOnDisk() > count / 5 * block) std::this_thread::yield();
    }
}

/// Somebody opens and closes files all day.
TEST(TempDirs, NeedNoNewRecordForEachFile) {
    test::AudioStore store(test::AudioStore::Setup::kNone);
    ASSERT_TRUE(AudioFileSystem::SetupTempDirs(store.TempDir(), {}, {}, {}, false));
    std::set<BlockIndex> records;
    for (int i = 0; i < 100; ++i) records.insert(AudioFileSystem::AudioFileCreate(0, false)->GetBlockBegin());
    EXPECT_LT(records.size(), 10u);
}

TEST(TempDirs, WarnOnceUntilThereIsSpaceAgain) {
    test::AudioStore store(test::AudioStore::Setup::kNone);
    for (const char* name : {"a", "b"}) std::filesystem::create_directory(store.Folder().Path() / name);
    test::TestVolume first(store.Folder() / "a"), second(store.Folder() / "b");
    std::vector<std::pair<bool, bool>> warnings;
    const auto connection = AudioFileSystem::GetTempDirSpaceWarningSignal().connect(
        [&](AudioFileSystem*, bool inFirstLow, bool inSecondLow) { warnings.emplace_back(inFirstLow, inSecondLow); });
    const auto measure = [&](std::uint64_t inFirst, std::uint64_t inSecond) {
        first.SetFree(inFirst);
        second.SetFree(inSecond);
        AudioFileSystem::GetAudioFileSystemFreeSpaceInK();
        store.Pump();
        return std::exchange(warnings, {});
    };
    using Warnings = std::vector<std::pair<bool, bool>>;

    first.SetFree(400 * kMiB);
    AudioFileSystem::SetupTempDirs(store.Folder() / "a", store.Folder() / "b", {}, {}, false);
    store.Pump();
    EXPECT_EQ(std::exchange(warnings, {}), (Warnings{{true, false}}));
    EXPECT_EQ(measure(400 * kMiB, kMiB), Warnings{});
    EXPECT_EQ(measure(600 * kMiB, 600 * kMiB), Warnings{});
    EXPECT_EQ(measure(600 * kMiB, 400 * kMiB), (Warnings{{false, true}}));
}

TEST(TempDirs, ADriveThatHangsKeepsNobodyWaitingWhoUsesAnother) {
    using vidavad::utility::FileUtils;
    test::AudioStore store(test::AudioStore::Setup::kNone);
    for (const char* name : {"a", "b"}) std::filesystem::create_directory(store.Folder().Path() / name);
    const std::u16string first = store.Folder() / "a/", second = store.Folder() / "b/";
    vidavad::threads::Gate answers(true);
    FileUtils::SetVolumeQuery([&](const std::u16string& inPath) {
        const bool isSecond = (inPath + u"/").starts_with(second);
        if (isSecond) answers.PassThrough(-1);
        return FileUtils::Volume{isSecond ? second : first, kTempFile, kTempFile, false};
    });
    ASSERT_TRUE(AudioFileSystem::SetupTempDirs(first, second, {}, {}, false));
    answers.Close();
    const auto file = AudioFileSystem::AudioFileCreate(1, false);
    const std::vector<char> bytes(100 * vtb::perf::GetAFSBlockSize());  // the drives are asked meanwhile
    EXPECT_EQ(file->SeekWrite(0, static_cast<std::uint32_t>(bytes.size()), bytes.data(), false), bytes.size());
    answers.Open();
    AudioFileSystem::GetAudioFileSystemFreeSpaceInK();  // has all answers
    FileUtils::SetVolumeQuery(nullptr);
}

TEST(TempDirs, WorkOnceAMissingFolderIsThere) {
    test::AudioStore store(test::AudioStore::Setup::kNone);
    const auto folder = store.Folder() / "later";
    const test::TestVolume volume(folder, kTempFile);
    ASSERT_TRUE(AudioFileSystem::SetupTempDirs(folder, {}, {}, {}, false));
    EXPECT_EQ(GetDrivesOfTempFiles(), "1");
    EXPECT_EQ(AudioFileSystem::AudioFileCreate(0, false)->GetBlockBegin(), kNoBlock);
    std::filesystem::create_directory(std::filesystem::path(folder));
    const auto file = AudioFileSystem::AudioFileCreate(0, false);
    EXPECT_NE(file->GetBlockBegin(), kNoBlock);
    EXPECT_EQ(AudioFileSystem::GetAudioFileSystemUsedSpaceInK(), vtb::perf::GetAFSBlockSize() / 1024);
}

/// It would fill the disk that has the folder, and be out of sight once the drive is back.
TEST(TempDirs, NoAudioGoesIntoTheFolderOfADriveThatIsNotMounted) {
    test::AudioStore store(test::AudioStore::Setup::kNone);
    for (const char* name : {"a", "b"}) std::filesystem::create_directory(store.Folder().Path() / name);
    const test::TestVolume disk(store.Folder() / "b");
    std::optional<test::TestVolume> stick(std::in_place, store.Folder() / "a");
    ASSERT_TRUE(AudioFileSystem::SetupTempDirs(store.Folder() / "a", store.Folder() / "b", {}, {}, false));
    stick.reset();
    EXPECT_FALSE(AudioFileSystem::GetTempDrives()[0].isThere);
    const auto file = AudioFileSystem::AudioFileCreate(0, false);
    EXPECT_EQ(file->SeekWrite(0, 5, "audio", false), 5u);
    EXPECT_EQ(CountFiles(store.Folder() / "b"), 1u);
}

/// One that doesn't tell its size says so when it refuses a block.
class FullCloud : public test::Disk {
public:
    FullCloud(std::string inFolder, off_t inRoom) : mFolder(std::move(inFolder)), mRoom(inRoom) { Set(this); }
    ~FullCloud() override { Set(nullptr); }
    ssize_t Write(int inDescriptor, const void* inBytes, std::size_t inCount, off_t inPosition) override {
        const auto file = std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(inDescriptor));
        if (file.parent_path() != mFolder || inPosition < mRoom)
            return Disk::Write(inDescriptor, inBytes, inCount, inPosition);
        errno = ENOSPC;
        return -1;
    }

private:
    const std::string mFolder;
    const off_t mRoom;
};

TEST(TempDirs, AudioGoesToTheNextDriveOnceTheFirstIsFull) {
    const std::uint32_t block = vtb::perf::GetAFSBlockSize();
    for (const bool isTake : {false, true}) {  // one that has left the disk of its own file before
        SCOPED_TRACE(isTake);
        test::AudioStore store(test::AudioStore::Setup::kNone);
        for (const char* name : {"a", "b", "own"}) std::filesystem::create_directory(store.Folder().Path() / name);
        const test::TestVolume cloud(store.Folder() / "a", 0), disk(store.Folder() / "b");
        test::TestVolume own(store.Folder() / "own");
        own.SetFree(0);
        const FullCloud full(store.Folder().Path() / "a", 5 * off_t{block});
        ASSERT_TRUE(AudioFileSystem::SetupTempDirs(store.Folder() / "a", store.Folder() / "b", {}, {}, false));

        std::vector<char> audio(40 * std::size_t{block}), read(audio.size());
        for (std::size_t i = 0; i < audio.size(); ++i) audio[i] = static_cast<char>(i / 1000);
        const auto file = isTake ? AudioFileSystem::AudioFileOpenWave(store.Folder() / "own/take.wav", {}, false)
                                 : AudioFileSystem::AudioFileCreate(0, false);
        file->SetIsHighPriorityWrite(isTake);
        for (std::size_t done = 0; done < audio.size(); done += block)
            EXPECT_EQ(file->SeekWrite(static_cast<std::int64_t>(done), block, audio.data() + done, false), block);
        EXPECT_TRUE(file->FlushWrittenDataToDisk());
        file->GetAudioFileCache()->ReleaseAllBlocks(false);
        EXPECT_EQ(file->SeekRead(0, static_cast<std::uint32_t>(read.size()), read.data()), read.size());
        EXPECT_TRUE(read == audio);
        EXPECT_EQ(CountFiles(store.Folder() / "b"), 1u);
    }
}

}  // namespace
