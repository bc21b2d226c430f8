#include "vtbackend/AudioFileSubSystem/Drive.h"

#include "support/AudioStore.h"
#include "support/Patience.h"
#include "support/SlowDisk.h"
#include "support/StuckDisk.h"
#include "support/TestDrive.h"
#include "support/WaveFile.h"
#include "vtbackend/AudioFileSubSystem/AudioFileCache.h"
#include "vtbackend/AudioFileSubSystem/CacheManager.h"
#include "vtbackend/AudioFileSubSystem/LeftoverTempFiles.h"
#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.h"
#include "vtbackend/layers/vidavad/Locks.h"
#include "vtbackend/layers/vidavad/PropList.h"

#include <gtest/gtest.h>
#include <sched.h>

#include <algorithm>
#include <future>
#include <thread>

using namespace vtb::afs;
using zodedezezuriz::AudioFormat;

namespace {

/// Recordings on a drive of their own, beside the temporary folder's.
class DriveThreads : public testing::Test {
protected:
    /// Whatever a drive still has to do is done before its folder goes.
    ~DriveThreads() override {
        mDrive.Wake();
        AudioFileSystem::Terminate();
    }

    using FilePtr = AudioFileSystem::FilePtr;
    static constexpr std::int64_t kFrames = 300'000;  // mono: 20 blocks

    static FilePtr Record(const std::u16string& inPath) {
        return AudioFileSystem::AudioFileOpenWave(inPath, AudioFormat::CreateDefaultAudioFormat(1, 48000), false);
    }
    static FilePtr Create() {
        return AudioFileSystem::AudioFileCreate(AudioFormat::CreateDefaultAudioFormat(1, 48000));
    }
    static bool Write(const FilePtr& inFile, std::int64_t inStart = 0, std::int64_t inCount = kFrames) {
        std::vector<float> samples(static_cast<std::size_t>(inCount));
        for (std::int64_t i = 0; i < inCount; ++i) samples[i] = static_cast<float>(inStart + i);
        return inFile->WriteChannels(inStart, inCount, {samples.data()}, 0, 0);
    }
    static std::int64_t CountRight(const FilePtr& inFile, std::int64_t inCount = kFrames) {
        std::vector<float> samples(static_cast<std::size_t>(inCount), -1.0f);
        inFile->ReadChannels(0, inCount, {samples.data()}, 0, 0);
        std::int64_t right = 0;
        for (std::int64_t i = 0; i < inCount; ++i) right += samples[i] == static_cast<float>(i);
        return right;
    }
    static std::int64_t CountRight(const std::u16string& inPath) {
        const auto format = AudioFormat::CreateDefaultAudioFormat(1, 48000);
        const FilePtr file = AudioFileSystem::AudioFileOpenWave(inPath, format, true);
        return file ? CountRight(file) : -1;
    }

    /// It came back after a crash, and has closed.
    void LeaveSongOnDrive(const std::u16string& inSecondFolder, vidavad::proplist::PropList& outStored) {
        FilePtr song;
        for (const bool isRecovered : {false, true}) {
            AudioFileSystem::Terminate();
            AudioFileSystem::Initialize();
            ASSERT_TRUE(AudioFileSystem::SetupTempDirs(mDrive.GetFolder().u16string(), inSecondFolder, {},
                                                       mStore.RecoveryDir(), isRecovered));
            song = isRecovered ? AudioFileSystem::AudioFileCreateFromSerialized(outStored) : Create();
            ASSERT_TRUE(song && (isRecovered || Write(song)));
            song->SerializeOut(outStored);
            if (!isRecovered) AudioFileSystem::LeaveAudioToNextRun();
        }
    }

    void EndWhileItIsChanged(const FilePtr& inFile, const Drive::Ptr& inDrive) {
        mDrive.Sleep();
        std::thread operation([&] { Write(inFile, 100, 10); });
        while (!inDrive->IsSilent(Drive::kReading)) std::this_thread::yield();
        EXPECT_TRUE(AudioFileSystem::Terminate());
        mDrive.Wake();
        operation.join();
    }

    /// All that the drive's thread was asked for by now.
    static void Finish(const Drive::Ptr& inDrive, Drive::Lane inLane) {
        vidavad::threads::Gate isDone(false);
        inDrive->Post(inLane, [&] { isDone.Open(); });
        isDone.PassThrough(-1);
    }

    static constexpr std::chrono::milliseconds kPatience{200};
    const test::Patience mPatience{kPatience};
    test::AudioStore mStore;
    test::TestDrive mDrive;
};

TEST_F(DriveThreads, AFolderThatIsReachedThroughALinkLiesOnItsOwnDrive) {
    const std::filesystem::path link = mStore.Folder().Path() / "songs";
    std::filesystem::create_directory_symlink(mDrive.GetFolder(), link);
    const auto take = Record((link / "take.wav").u16string());
    EXPECT_EQ(Drive::Of((link / "next.wav").u16string()), Drive::Of(mDrive / "next.wav"));
    EXPECT_NE(Drive::Of(mStore.Folder() / "next.wav"), Drive::Of(mDrive / "next.wav"));
}

TEST_F(DriveThreads, ThatSleepHoldUpNobodyWhoUsesAnother) {
    FilePtr take = Record(mDrive / "take.wav"), other = Create();
    take->SetIsHighPriorityWrite(true);
    ASSERT_TRUE(Write(take) && Write(other));
    mDrive.Sleep();
    CacheManager::GetInstance().SetCacheRequest();
    mDrive.WaitUntilAsked();

    const FilePtr more = Record(mStore.Folder() / "more.wav");
    ASSERT_TRUE(more && Write(more));
    EXPECT_FALSE(AudioFileSystem::FlushSystemForRecover(nullptr, false)) << "the take isn't safe yet";
    EXPECT_EQ(CountRight(other), kFrames);
    other.reset();
    take.reset();  // its end goes on without us
    EXPECT_EQ(CountRight(more), kFrames);

    mDrive.Wake();
    while (!AudioFileSystem::FlushSystemForRecover(nullptr, false)) std::this_thread::yield();
    EXPECT_EQ(CountRight(mDrive / "take.wav"), kFrames);
}

TEST_F(DriveThreads, ThatSleepWhenTheEngineEndsLoseNothing) {
    vidavad::proplist::PropList stored;
    FilePtr take = Record(mDrive / "take.wav"), closed = Record(mDrive / "closed.wav");
    take->SetIsHighPriorityWrite(true);
    constexpr std::int64_t kTenBlocks = 153'600;
    ASSERT_TRUE(Write(take, 0, kTenBlocks));
    take->FlushWrittenDataToDisk();
    mDrive.Sleep();
    ASSERT_TRUE(Write(take, kTenBlocks, kFrames - kTenBlocks) && Write(closed, 0, 10));
    take->SerializeOut(stored);
    closed.reset();
    EXPECT_TRUE(AudioFileSystem::Terminate());
    take.reset();
    mDrive.Wake();

    ASSERT_TRUE(AudioFileSystem::DoesFolderHaveValidRecoveryData(mStore.RecoveryDir()));
    AudioFileSystem::Initialize();
    ASSERT_TRUE(mStore.Recover());
    take = AudioFileSystem::AudioFileCreateFromSerialized(stored);
    ASSERT_TRUE(take);
    EXPECT_EQ(CountRight(take), kFrames);
}

/// What is left behind on a drive may end as late as the process does, which the thread sanitizer takes for a leak.
using DrivesAtTheEnd = DriveThreads;

/// Whoever changes a part of a block reads the rest first.
TEST_F(DrivesAtTheEnd, KeepNobodyWhoChangesAFile) {
    const FilePtr song = Record(mDrive / "song.wav");
    ASSERT_TRUE(Write(song));
    song->EndWrite(true);
    song->GetAudioFileCache()->ReleaseAllBlocks(false);
    EndWhileItIsChanged(song, Drive::Of(mDrive / "song.wav"));
}

TEST_F(DriveThreads, ThatSleepWhenTheEngineStartsAreLeftOut) {
    AudioFileSystem::Terminate();
    AudioFileSystem::Initialize();
    mDrive.Sleep();
    const std::u16string first = mDrive.GetFolder().u16string();
    EXPECT_TRUE(AudioFileSystem::SetupTempDirs(first, mStore.TempDir(), {}, mStore.RecoveryDir(), false));
    const FilePtr take = Create();
    EXPECT_TRUE(Write(take) && take->FlushWrittenDataToDisk());
    EXPECT_EQ(CountRight(take), kFrames);
}

class FirstFolderThreads : public DriveThreads {
protected:
    FirstFolderThreads() {
        AudioFileSystem::Terminate();
        AudioFileSystem::Initialize();
        const std::u16string first = mDrive.GetFolder().u16string();
        EXPECT_TRUE(AudioFileSystem::SetupTempDirs(first, mStore.TempDir(), {}, mStore.RecoveryDir(), false));
    }
    const test::TestVolume mVolume{mDrive.GetFolder().u16string()};
};

using FirstFolderAtTheEnd = FirstFolderThreads;

TEST_F(FirstFolderAtTheEnd, KeepsNobodyWhoChangesAFile) {
    const FilePtr render = Create();
    ASSERT_TRUE(Write(render));
    render->GetAudioFileCache()->ReleaseAllBlocks(false);
    EndWhileItIsChanged(render, Drive::OfTempFolder(1));
}

TEST_F(FirstFolderThreads, OnASleepingDriveIsNotWaitedForByWhatIsNew) {
    const FilePtr before = Create();
    ASSERT_TRUE(Write(before));
    mDrive.Sleep();
    CacheManager::GetInstance().SetCacheRequest();
    while (!Drive::OfTempFolder(1)->IsSilent(Drive::kWriting)) std::this_thread::yield();
    const FilePtr after = Create();
    EXPECT_TRUE(Write(after));
    EXPECT_EQ(CountRight(after), kFrames);
    mDrive.Wake();
    EXPECT_EQ(CountRight(before), kFrames);
}

/// A take goes on in a block that is partly in its file, and then on another drive.
TEST_F(FirstFolderThreads, ThatSleepsWhenTheProgramIsKilledHasWhatWasSafe) {
    constexpr std::int64_t kSafe = 10'000, kBlock = 15'360;
    vidavad::proplist::PropList stored;
    FilePtr take = Create();
    take->SetIsHighPriorityWrite(true);
    ASSERT_TRUE(Write(take, 0, kSafe));
    take->SerializeOut(stored);
    ASSERT_TRUE(AudioFileSystem::FlushSystemForRecover(nullptr, false));
    const test::TempFolder killed;
    const auto copy = [](const std::filesystem::path& inFrom, const std::filesystem::path& inTo) {
        using std::filesystem::copy_options;
        std::filesystem::copy(inFrom, inTo, copy_options::recursive | copy_options::overwrite_existing);
    };
    mDrive.Sleep();
    ASSERT_TRUE(Write(take, kSafe, 10));
    EXPECT_FALSE(AudioFileSystem::FlushSystemForRecover(nullptr, false));
    ASSERT_TRUE(Write(take, kSafe + 10, kFrames - kSafe - 10));
    EXPECT_FALSE(AudioFileSystem::FlushSystemForRecover(nullptr, false));
    copy(mStore.RecoveryDir(), killed.Path());
    mDrive.Wake();
    AudioFileSystem::LeaveAudioToNextRun();
    AudioFileSystem::Terminate();
    take.reset();
    copy(killed.Path(), mStore.RecoveryDir());

    AudioFileSystem::Initialize();
    ASSERT_TRUE(AudioFileSystem::SetupTempDirs({}, {}, {}, mStore.RecoveryDir(), true));
    take = AudioFileSystem::AudioFileCreateFromSerialized(stored);
    ASSERT_TRUE(take);
    take->UpdateLengthToMaxAvailable();
    EXPECT_GE(CountRight(take), kFrames - kBlock + kSafe);
}

TEST_F(FirstFolderThreads, ThatWasAwayForAMomentHasAllItsAudio) {
    const FilePtr take = Create();
    ASSERT_TRUE(Write(take));
    take->GetAudioFileCache()->ReleaseAllBlocks(false);
    mDrive.PullOut();
    EXPECT_LT(CountRight(take), kFrames);
    mDrive.PlugIn();
    EXPECT_EQ(CountRight(take), kFrames);
    EXPECT_TRUE(Write(take, 0, 2 * kFrames));
    EXPECT_TRUE(take->FlushWrittenDataToDisk());
    EXPECT_EQ(CountRight(take, 2 * kFrames), 2 * kFrames);
}

TEST_F(FirstFolderThreads, ThatGoesDuringATakeLeavesTheRestToTheSecond) {
    const FilePtr take = Create();
    take->SetIsHighPriorityWrite(true);
    ASSERT_TRUE(Write(take));
    mDrive.PullOut();
    for (std::int64_t done = kFrames; done < 2 * kFrames;) {  // a recording tries again what was refused
        if (Write(take, done, 10'000)) done += 10'000;
        take->FlushWrittenDataToDisk();
    }
    take->EndWrite(true);
    EXPECT_TRUE(take->FlushWrittenDataToDisk());
    mDrive.PlugIn();
    EXPECT_EQ(CountRight(take, 2 * kFrames), 2 * kFrames);
}

TEST_F(DriveThreads, AreUsedAgainByDocumentsThatReadAFileInPlace) {
    const std::u16string path = mDrive / "song.wav";
    const FilePtr song = Record(path);
    ASSERT_TRUE(Write(song));
    song->EndWrite(true);
    song->GetAudioFileCache()->ReleaseAllBlocks(false);
    mDrive.PullOut();
    EXPECT_LT(CountRight(song), kFrames);
    mDrive.PlugIn();
    EXPECT_EQ(CountRight(song), kFrames);
    EXPECT_TRUE(Write(song, 0, 10)) << "an edit moves the audio into temporary storage";
}

TEST_F(DriveThreads, GoOnWithOtherFilesHoweverOftenSomebodyLooksIntoOneThatHangs) {
    constexpr std::int64_t kBlock = 15'360;
    const boost::intrusive_ptr<test::StuckDisk> disk(new test::StuckDisk(kBlock * 4));
    const auto open = [&](const std::u16string& inPath, const boost::intrusive_ptr<vtb::FileReader>& inReader) {
        test::WriteFile(inPath, {});
        const FilePtr file = AudioFileSystem::AudioFileOpen(inPath, kFrames * 4, 0, inReader);
        file->SetFormat(AudioFormat::CreateDefaultAudioFormat(1, 48000));
        return file;
    };
    const FilePtr stuck = open(mDrive / "stuck", disk),
                  other = open(mDrive / "other", new test::StuckDisk(kFrames * 4));
    const auto read = [](const FilePtr& inFile, std::int64_t inBlock) {
        const Patience patience;
        float sample = 0;
        return inFile->ReadChannels(inBlock * kBlock, 1, {&sample}, 0, 0) && !patience.GetSleeper();
    };
    for (std::int64_t block = 1; block < 19; ++block) {
        EXPECT_FALSE(read(stuck, block));
        while (!read(other, block)) std::this_thread::yield();
    }
    disk->Answer();
    while (!read(stuck, 1)) std::this_thread::yield();
}

/// The first of them was missing when the engine started.
TEST_F(DriveThreads, ThatSleepKeepNobodyFromOpeningADocumentOfAnother) {
    vidavad::proplist::PropList asleep, awake;
    FilePtr song = Record(mDrive / "song.wav"), other = Create();
    ASSERT_TRUE(Write(song) && Write(other));
    song->EndWrite(true);
    song->SerializeOut(asleep);
    other->SerializeOut(awake);
    AudioFileSystem::LeaveAudioToNextRun();
    AudioFileSystem::Terminate();
    AudioFileSystem::Initialize();
    mDrive.PullOut();
    ASSERT_TRUE(mStore.Recover());
    mDrive.PlugIn();

    mDrive.Sleep();
    std::thread opener([&] { song = AudioFileSystem::AudioFileCreateFromSerialized(asleep); });
    mDrive.WaitUntilAsked();
    other = AudioFileSystem::AudioFileCreateFromSerialized(awake);
    EXPECT_TRUE(other && CountRight(other) == kFrames);
    mDrive.Wake();
    opener.join();
    EXPECT_TRUE(song && CountRight(song) == kFrames);
}

TEST_F(DriveThreads, ThatAreAwayForAMomentKeepWhatOthersMayAskFor) {
    test::TestVolume volume(mDrive.GetFolder().u16string());
    vidavad::proplist::PropList stored;
    LeaveSongOnDrive({}, stored);
    mDrive.PullOut();
    volume.SetMissing(true);
    EXPECT_FALSE(Write(Create()));
    mDrive.PlugIn();
    volume.SetMissing(false);
    const FilePtr song = AudioFileSystem::AudioFileCreateFromSerialized(stored);
    EXPECT_TRUE(song && CountRight(song) == kFrames);
}

TEST_F(DriveThreads, ThatAreFullTakeWhatReplacesAudioThatNobodyNeeds) {
    test::TestVolume volume(mDrive.GetFolder().u16string());
    vidavad::proplist::PropList stored;
    LeaveSongOnDrive(mStore.TempDir(), stored);
    const FilePtr take = Create();
    mDrive.SetFull(true);
    ASSERT_TRUE(Write(take, 0, 10'000));
    volume.SetFree(0);
    mStore.SetFree(0);
    EXPECT_TRUE(take->FlushWrittenDataToDisk());
    EXPECT_EQ(CountRight(take, 10'000), 10'000);
}

/// A killed run may have left its recovery files on a share that is never there again.
TEST_F(DriveThreads, ThatSleepWithWhatAnotherRunLeftKeepNoTemporaryAudioWaiting) {
    AudioFileSystem::Terminate();
    AudioFileSystem::Initialize();
    NoteRecoveryFolder(mStore.TempDir(), AudioFileSystem::GetTempFileNamePrefix(), mDrive.GetFolder().u16string());
    mDrive.Sleep();
    ASSERT_TRUE(AudioFileSystem::SetupTempDirs(mStore.TempDir(), {}, {}, mStore.RecoveryDir(), false));
    const FilePtr take = Create();
    EXPECT_TRUE(Write(take) && take->FlushWrittenDataToDisk());
}

TEST_F(DriveThreads, ThatSleepWhileTheyGetRoomBackKeepNoTakeFromBeingBroughtToItsDisk) {
    AudioFileSystem::Terminate();
    AudioFileSystem::Initialize();
    const std::u16string second = mDrive.GetFolder().u16string();
    const test::TestVolume volume(second);
    ASSERT_TRUE(AudioFileSystem::SetupTempDirs(mStore.TempDir(), second, {}, mStore.RecoveryDir(), false));
    const FilePtr take = Create();
    FilePtr render = AudioFileSystem::AudioFileCreate(2, false);
    ASSERT_TRUE(Write(render, 0, 10 * kFrames) && render->FlushWrittenDataToDisk());
    mDrive.Sleep();
    render.reset();
    mDrive.WaitUntilAsked();
    for (int i = 0; i < 1000; ++i) Write(Create(), 0, 10);  // and so on, as people work
    vidavad::threads::Gate isDone(false);
    AudioFileSystem::BringToDisk(take, [&](bool) { isDone.Open(); });
    isDone.PassThrough(-1);
}

TEST_F(DriveThreads, ThatNeedLongToHaveAudioForGoodHaveRefusedNothing) {
    int errors = 0;
    AudioFileSystem::GetFileIOErrorSignal().connect([&](AudioFileSystem*) { ++errors; });
    const FilePtr take = Create();
    ASSERT_TRUE(Write(take));
    std::promise<bool> isThere;
    auto answer = isThere.get_future();
    {
        const test::SlowDisk disk(mStore.Folder().Path() / "temp");
        vidavad::proplist::PropList stored;
        take->SerializeOut(stored);
        EXPECT_TRUE(AudioFileSystem::BringStoredFilesToDisk()) << "no crash can take it any more";
        AudioFileSystem::BringToDisk(take, [&](bool inIsThere) { isThere.set_value(inIsThere); });
        EXPECT_EQ(answer.wait_for(2 * kPatience), std::future_status::timeout) << "a power failure can";
    }
    EXPECT_TRUE(answer.get());
    mStore.Pump();
    EXPECT_EQ(errors, 0);
}

TEST_F(DriveThreads, ThatAreStillToMakeTheNextTakeHaveTheLastOne) {
    const FilePtr take = Record(mDrive / "take.wav");
    ASSERT_TRUE(Write(take));
    take->EndWrite(true);
    const auto format = AudioFormat::CreateDefaultAudioFormat(1, 48000);
    const FilePtr next = AudioFileSystem::AudioFileBeginWave(mDrive / "next.wav", format);
    ASSERT_TRUE(Write(next));
    std::promise<bool> isThere;
    AudioFileSystem::BringToDisk(take, [&](bool inIsThere) { isThere.set_value(inIsThere); });
    EXPECT_TRUE(isThere.get_future().get());
}

TEST_F(DriveThreads, ThatNeedLongHaveAudioForGoodBeforeTheFileThatItComesFromIsReplaced) {
    const std::u16string path = mDrive / "song.wav";
    const FilePtr song = Record(path);
    ASSERT_TRUE(Write(song));
    song->EndWrite(true);
    std::future<bool> mayBeReplaced;
    {
        const test::SlowDisk disk(mStore.Folder().Path() / "temp");
        mayBeReplaced = std::async(std::launch::async, [&] { return AudioFileSystem::FlushByFilename(path); });
        EXPECT_EQ(mayBeReplaced.wait_for(5 * kPatience), std::future_status::timeout);
    }
    EXPECT_TRUE(mayBeReplaced.get());
}

TEST_F(DriveThreads, ThatSleepWithTheRecoveryFilesKeepNobodyFromSavingOnAnother) {
    const std::u16string path = mStore.Folder() / "song.wav";
    AudioFileSystem::Terminate();
    AudioFileSystem::Initialize();
    const std::u16string recovery = mDrive.GetFolder().u16string();
    ASSERT_TRUE(AudioFileSystem::SetupTempDirs(mStore.TempDir(), {}, {}, recovery, false));
    const FilePtr song = Record(path);
    ASSERT_TRUE(Write(song));
    song->EndWrite(true);
    mDrive.Sleep();
    EXPECT_TRUE(AudioFileSystem::FlushByFilename(path));
    std::filesystem::remove(path);
    EXPECT_EQ(CountRight(song), kFrames);
}

TEST_F(DriveThreads, ThatWriteForLongHaveAllThatIsLeftToTheNextRun) {
    constexpr std::chrono::milliseconds kOwnPatience{500};
    const test::Patience patience(kOwnPatience);
    FilePtr take = Create();
    take->SetIsHighPriorityWrite(true);
    std::promise<void> isOver;
    Drive::OfTempFolder(1)->Post(Drive::kWriting, [&] { isOver.get_future().wait_for(2 * kOwnPatience); });
    ASSERT_TRUE(Write(take));
    vidavad::proplist::PropList stored;
    take->SerializeOut(stored);
    AudioFileSystem::LeaveAudioToNextRun();
    AudioFileSystem::Terminate();
    isOver.set_value();
    take.reset();
    AudioFileSystem::Initialize();
    ASSERT_TRUE(AudioFileSystem::SetupTempDirs(mStore.TempDir(), {}, {}, mStore.RecoveryDir(), true));
    take = AudioFileSystem::AudioFileCreateFromSerialized(stored);
    EXPECT_TRUE(take && CountRight(take) == kFrames);
}

/// What is mounted again is another device to the system: who has a file open there keeps one that is dead.
TEST_F(DriveThreads, ThatArePulledOutDuringATakeHaveItsBeginningWhenTheyAreBack) {
    const std::filesystem::path path = mDrive / "take.wav", copy = mDrive / "copy";
    const FilePtr take = Record(path.u16string());
    take->SetIsHighPriorityWrite(true);
    ASSERT_TRUE(Write(take) && take->FlushWrittenDataToDisk());
    mDrive.PullOut();
    for (std::int64_t done = kFrames; done < 2 * kFrames;)  // a recording tries again what was refused
        if (Write(take, done, 10'000)) done += 10'000;
    take->EndWrite(true);
    take->GetAudioFileCache()->ReleaseAllBlocks(false);
    mDrive.PlugIn();
    const auto date = std::filesystem::last_write_time(path);
    std::filesystem::copy_file(path, copy);
    std::filesystem::last_write_time(copy, date);
    std::filesystem::resize_file(path, 0);
    std::filesystem::rename(copy, path);
    EXPECT_EQ(CountRight(take, 2 * kFrames), 2 * kFrames);
}

/// The end of the take belongs there, since its own drive is full.
TEST_F(FirstFolderThreads, OnASleepingDriveHoldsUpNobodyWhoStopsATakeOnAnother) {
    test::TestDrive stick;
    const FilePtr take = Record(stick / "take.wav");
    take->SetIsHighPriorityWrite(true);
    ASSERT_TRUE(Write(take, 0, 100'000) && take->FlushWrittenDataToDisk());
    stick.SetFull(true);
    ASSERT_TRUE(Write(take, 100'000, 20'000));
    mDrive.Sleep();
    EXPECT_TRUE(take->EndRecording());
    mDrive.Wake();
    Finish(Drive::Of(stick / "take.wav"), Drive::kClosing);
    EXPECT_EQ(CountRight(take, 120'000), 120'000);
}

/// A take leaves audio to a drive whose thread has other work: copies for the next run, or what its own file refused.
/// Nobody needs that any more when it is written.
TEST_F(DriveThreads, ThatWriteLateNeverHitTheAudioOfOthers) {
    for (const bool isOver : {true, false}) {
        SCOPED_TRACE(isOver);
        const std::u16string path = mDrive / (isOver ? "over.wav" : "take.wav");
        const FilePtr take = Record(path);
        take->SetIsHighPriorityWrite(true);
        if (isOver) mDrive.Sleep();
        mDrive.SetFull(true);
        ASSERT_TRUE(Write(take, 0, 100'000));
        if (!isOver) AudioFileSystem::FlushSystemForRecover(nullptr, false);
        vidavad::threads::Gate isFree(false);
        Drive::OfTempFolder(1)->Post(Drive::kWriting, [&] { isFree.PassThrough(-1); });
        {
            const Patience patience;
            EXPECT_EQ(isOver ? take->EndRecording() : Write(take, 100'000, 10), isOver);
        }
        mDrive.SetFull(false);
        mDrive.Wake();
        Finish(Drive::Of(path), Drive::kClosing);
        AudioFileSystem::FlushSystemForRecover(nullptr, false);  // from here on others may have the storage

        const FilePtr render = Create();
        std::vector<float> samples(kFrames, 0.5f), read(kFrames);
        EXPECT_TRUE(render->WriteChannels(0, kFrames, {samples.data()}, 0, 0));
        isFree.Open();
        Finish(Drive::OfTempFolder(1), Drive::kWriting);
        render->GetAudioFileCache()->ReleaseAllBlocks(false);
        render->ReadChannels(0, kFrames, {read.data()}, 0, 0);
        EXPECT_EQ(std::ranges::count(read, 0.5f), kFrames);
    }
}

/// On one processor, where the caller stands still as soon as another thread can run.
TEST_F(DriveThreads, TellThemselvesThatATakeIsThereHoweverSlowTheCallerIs) {
    const FilePtr take = Create();
    const auto isToldHere = [&] {
        std::promise<std::thread::id> teller;
        AudioFileSystem::BringToDisk(take, [&](bool) { teller.set_value(std::this_thread::get_id()); });
        return teller.get_future().get() == std::this_thread::get_id();
    };
    cpu_set_t all, one;
    CPU_ZERO(&one);
    CPU_SET(::sched_getcpu(), &one);
    ::sched_getaffinity(0, sizeof all, &all);
    ::sched_setaffinity(0, sizeof one, &one);
    EXPECT_FALSE(isToldHere());  // the engine's thread begins
    std::thread([&] {
        const sched_param none{};
        ::sched_setscheduler(0, SCHED_IDLE, &none);
        for (int i = 0; i < 10; ++i) EXPECT_FALSE(isToldHere());
    }).join();
    ::sched_setaffinity(0, sizeof all, &all);
}

TEST_F(DriveThreads, NeverWaitForAFileThatTheyLetGoOf) {
    FilePtr take = Record(mDrive / "take.wav");
    ASSERT_TRUE(Write(take));
    const Drive::Ptr drive = Drive::Of(mDrive / "take.wav");
    drive->Post(Drive::kWriting, [file = std::move(take)] {});
    const Patience patience;
    EXPECT_TRUE(drive->Ask(Drive::kWriting, false, [] { return true; }));
    EXPECT_TRUE(drive->Ask(Drive::kClosing, false, [] { return true; }));
    EXPECT_EQ(CountRight(mDrive / "take.wav"), kFrames);
}

}  // namespace
