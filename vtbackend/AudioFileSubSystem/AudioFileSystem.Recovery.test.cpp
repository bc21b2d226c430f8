#include "vtbackend/AudioFileSubSystem/AudioFileSystem.h"
#include "support/AudioStore.h"
#include "support/ChildProcess.h"
#include "support/Disk.h"
#include "support/NoMemory.h"
#include "support/OrdinaryUser.h"
#include "support/TestDrive.h"
#include "support/WaveFile.h"
#include "vtbackend/AudioFileSubSystem/AudioFileSource.h"
#include "vtbackend/AudioFileSubSystem/FileMark.h"
#include "vtbackend/AudioFileSubSystem/LeftoverTempFiles.h"
#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.h"
#include "vtbackend/core/PerformanceSettings.h"
#include "vtbackend/layers/vidavad/Config.h"
#include "vtbackend/layers/vidavad/FileNames.h"
#include "vtbackend/layers/vidavad/FileSupport.h"
#include "vtbackend/layers/vidavad/PropList.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <functional>

using namespace vtb::afs;
using vidavad::filesupport::File;
using vidavad::proplist::PropList;

namespace {

class Recovery : public testing::Test {
protected:
    enum RecoveryFile { kBlockTable, kSettings, kFileList };

    std::u16string GetPath(RecoveryFile inFile) const {
        std::vector<std::u16string> paths;
        AudioFileSystem::GetReferencedRecoveryFiles(mStore.RecoveryDir(), paths);
        return paths.at(inFile);
    }
    template <class Change>
    void ChangeData(RecoveryFile inFile, Change inChange) {
        PropList list;
        ASSERT_TRUE(vidavad::proplist::utils::LoadPropList(File(GetPath(inFile)), list));
        inChange(*list.GetSubList("Data"));
        vidavad::proplist::utils::SavePropList(File(GetPath(inFile)), list);
    }

    AudioFileSystem::FilePtr MakeFile(bool inInPlace, unsigned char inValue) {
        auto format = zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(1, 48000);
        format.SetSampleType(zodedezezuriz::kAudioSampleType_UInt8);
        const auto file = inInPlace ? AudioFileSystem::AudioFileOpenWave(GetWavePath(), format, false)
                                    : AudioFileSystem::AudioFileCreate(0, false);
        file->SetFormat(format);
        const test::Bytes bytes(kBytes, inValue);
        EXPECT_EQ(file->SeekWrite(0, kBytes, bytes.data(), false), kBytes);
        file->FlushWrittenDataToDisk();
        return file;
    }
    static bool Holds(const AudioFileSystem::FilePtr& inFile, unsigned char inValue) {
        test::Bytes bytes(kBytes);
        return inFile && inFile->SeekRead(0, kBytes, bytes.data()) == kBytes && bytes == test::Bytes(kBytes, inValue);
    }
    static void EndInOrder() {
        AudioFileSystem::Terminate();
        AudioFileSystem::Initialize();
    }
    std::u16string GetTempFile() const {
        for (const auto& file : vidavad::filesupport::Dir(mStore.TempDir()).GetFiles())
            if (file.GetExtension().empty()) return file.FullPath();
        return {};
    }
    std::u16string GetWavePath() const { return mStore.Folder() / "take.wav"; }

    /// As a kill leaves them now. One that is just being replaced is looked for again.
    void KeepRecoveryFiles() {
        std::error_code error;
        do std::filesystem::copy(mStore.RecoveryDir(), mKept.Path(), kWithAllFiles, error);
        while (error == std::errc::no_such_file_or_directory);
        EXPECT_FALSE(error) << error.message();
    }
    bool RecoverKept() {
        std::filesystem::copy(mKept.Path(), mStore.RecoveryDir(), kWithAllFiles);
        return mStore.Recover();
    }

    static constexpr auto kWithAllFiles =
        std::filesystem::copy_options::recursive | std::filesystem::copy_options::overwrite_existing;
    static constexpr std::uint32_t kBytes = 100000;  // more than a block
    test::ManualClock mClock;
    const test::TempFolder mKept;
    test::AudioStore mStore;
};

}  // namespace

TEST_F(Recovery, AFolderTellsWhatACrashLeftInIt) {
    const std::u16string folder = mStore.RecoveryDir();
    const auto inPlace = MakeFile(true, 1);
    EXPECT_TRUE(AudioFileSystem::DoesFolderHaveValidRecoveryData(folder));
    std::vector<std::u16string> paths;
    AudioFileSystem::GetReferencedRecoveryFiles(folder, paths);
    ASSERT_GT(paths.size(), 3u);
    for (std::size_t i = 0; i < paths.size(); ++i)  // no file of the user
        EXPECT_TRUE(paths[i].starts_with(i < 4 ? folder : mStore.TempDir()));
    File(paths[kSettings]).Delete();
    EXPECT_FALSE(AudioFileSystem::DoesFolderHaveValidRecoveryData(folder));
}

TEST_F(Recovery, WhatIsWholeComesBackAndDamageStaysBounded) {
    struct Case {
        const char* name;
        bool keepsInPlace;
        std::function<void()> damage;
    };
    const Case cases[] = {
        {"nothing is damaged", true, [] {}},
        {"the temporary file is missing in the list", true,
         [&] { ChangeData(kFileList, [](PropList& ioFiles) { ioFiles.RemoveValue("File_0"); }); }},
        {"sources that cannot be", true,
         [&] {
             ChangeData(kFileList, [](PropList& ioFiles) {
                 *ioFiles.NewSubList("File_6144") = *ioFiles.GetSubList("File_0");
                 *ioFiles.NewSubList("File_none") = *ioFiles.GetSubList("File_0");
             });
         }},
        {"the WAVE file is none any more", false,
         [&] {
             test::WriteFile(GetWavePath(), {'R', 'I', 'F', 'F', 1, 2, 3, 4});
         }},
        {"the last record is torn", true,
         [&] {
             auto bytes = test::ReadFile(GetPath(kBlockTable));
             bytes.resize(bytes.size() - 13);
             test::WriteFile(GetPath(kBlockTable), bytes);
         }},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.name);
        PropList temporary, inPlace;
        {
            const auto first = MakeFile(false, 3), second = MakeFile(true, 4);
            first->SerializeOut(temporary);
            second->SerializeOut(inPlace);
            mStore.Crash(mClock);
        }
        c.damage();
        ASSERT_TRUE(mStore.Recover());
        const auto written = MakeFile(false, 9);
        const auto first = AudioFileSystem::AudioFileCreateFromSerialized(temporary);
        EXPECT_TRUE(Holds(first, 3));
        EXPECT_EQ(Holds(AudioFileSystem::AudioFileCreateFromSerialized(inPlace), 4), c.keepsInPlace);
        EXPECT_TRUE(Holds(written, 9));
        EXPECT_EQ(AudioFileSystem::AudioFileCreateFromSerialized(temporary), first);  // not a second one over it
    }
}

TEST_F(Recovery, AudioOfAMissingFileIsKeptUntilTheFileIsBack) {
    namespace fs = std::filesystem;
    for (const bool isInPlace : {false, true}) {
        SCOPED_TRACE(isInPlace);
        PropList list;
        const fs::path away = mStore.Folder().Path() / "away";
        {
            const auto file = MakeFile(isInPlace, 3);
            file->SerializeOut(list);
            mStore.Crash(mClock);
        }
        const fs::path path = isInPlace ? GetWavePath() : GetTempFile();
        fs::rename(path, away);
        ASSERT_TRUE(mStore.Recover());
        int errors = 0;
        AudioFileSystem::GetFileIOErrorSignal().connect([&](AudioFileSystem*) { ++errors; });
        EXPECT_FALSE(AudioFileSystem::AudioFileCreateFromSerialized(list));
        mStore.Pump();
        EXPECT_EQ(errors, 1);
        {
            const auto other = AudioFileSystem::AudioFileCreate(0, false);
            const test::Bytes bytes(10 * kBytes, 9);
            EXPECT_EQ(other->SeekWrite(0, 10 * kBytes, bytes.data(), true), 10 * kBytes);
        }
        EndInOrder();
        ASSERT_TRUE(mStore.Recover());
        EXPECT_FALSE(AudioFileSystem::AudioFileCreateFromSerialized(list));

        fs::rename(away, path);
        EXPECT_TRUE(Holds(AudioFileSystem::AudioFileCreateFromSerialized(list), 3));
        EndInOrder();
        AudioFileSystem::SetupTempDirs(mStore.TempDir(), {}, {}, mStore.RecoveryDir(), false);
    }
}

TEST_F(Recovery, AudioOfAMissingFileIsKeptAsLongAsSomebodyAsksForIt) {
    PropList list;
    {
        const auto file = MakeFile(true, 3);
        file->SerializeOut(list);
        mStore.Crash(mClock);
    }
    std::filesystem::remove(GetWavePath());
    for (const bool isAskedFor : {true, true, false}) {
        ASSERT_TRUE(mStore.Recover());
        EXPECT_FALSE(isAskedFor && AudioFileSystem::AudioFileCreateFromSerialized(list));
        EndInOrder();
    }
    EXPECT_FALSE(AudioFileSystem::DoesFolderHaveValidRecoveryData(mStore.RecoveryDir()));
}

TEST_F(Recovery, NewAudioHasRoomWhileTheFolderOfTheCrashedRunIsAway) {
    const std::filesystem::path away = mStore.Folder().Path() / "away", other = mStore.Folder().Path() / "other";
    std::filesystem::create_directory(other);
    PropList before, meanwhile;
    const auto makeFileAndCrash = [&](unsigned char inValue, PropList& outList) {
        const auto file = MakeFile(false, inValue);
        EXPECT_TRUE(Holds(file, inValue));
        file->SerializeOut(outList);
        mStore.Crash(mClock);
    };
    const auto recover = [&] {
        return AudioFileSystem::SetupTempDirs(other.u16string(), {}, {}, mStore.RecoveryDir(), true);
    };
    makeFileAndCrash(1, before);
    std::filesystem::rename(mStore.TempDir(), away);
    ASSERT_TRUE(recover());
    makeFileAndCrash(2, meanwhile);
    std::filesystem::rename(away, mStore.TempDir());
    ASSERT_TRUE(recover());
    EXPECT_TRUE(Holds(AudioFileSystem::AudioFileCreateFromSerialized(before), 1));
    EXPECT_TRUE(Holds(AudioFileSystem::AudioFileCreateFromSerialized(meanwhile), 2));
}

/// The audio of a document that was read in place is in one file, whatever lies under its name by now.
TEST_F(Recovery, AFileThatTookTheNameOfAnotherIsNotTakenForIt) {
    namespace fs = std::filesystem;
    const fs::path path = GetWavePath(), away = mStore.Folder().Path() / "away";
    MakeFile(true, 9)->EndWrite(true);
    const test::Bytes another = test::ReadFile(GetWavePath());
    const auto writeAnother = [&] {
        do {
            fs::remove(path);
            test::WriteFile(GetWavePath(), another);
        } while (FileMark::Of(GetWavePath()).Fits(FileMark::Of(away.u16string())));  // made in the same moment
    };
    for (const bool isReplacedBefore : {true, false}) {
        SCOPED_TRACE(isReplacedBefore);
        PropList list;
        {
            const auto file = MakeFile(true, 3);
            file->EndWrite(true);
            file->SerializeOut(list);
            mStore.Crash(mClock);
        }
        fs::rename(path, away);
        if (isReplacedBefore) writeAnother();
        ASSERT_TRUE(mStore.Recover());
        if (!isReplacedBefore) writeAnother();
        EXPECT_FALSE(AudioFileSystem::AudioFileCreateFromSerialized(list));
        EXPECT_TRUE(File(GetWavePath()).IsFreeToWrite());

        fs::rename(away, path);
        EXPECT_TRUE(Holds(AudioFileSystem::AudioFileCreateFromSerialized(list), 3));
    }
}

/// A person may give the next take the name of the last one, which a document still plays.
TEST_F(Recovery, ANewFileTakesTheNameOfAnotherButNotItsAudio) {
    PropList first, second;
    {
        const auto before = MakeFile(true, 3);
        before->EndWrite(true);
        before->SerializeOut(first);
        const auto after = MakeFile(true, 4);
        after->EndWrite(true);
        after->SerializeOut(second);
        EXPECT_TRUE(Holds(before, 3));
        mStore.Crash(mClock);
    }
    ASSERT_TRUE(mStore.Recover());
    EXPECT_TRUE(Holds(AudioFileSystem::AudioFileCreateFromSerialized(first), 3));
    EXPECT_TRUE(Holds(AudioFileSystem::AudioFileCreateFromSerialized(second), 4));
}

/// The recovery files hear of such changes about a second later.
TEST_F(Recovery, ANewFileDoesNotTakeTheNameBeforeItIsKnownThatADocumentHasLetGoOfTheOldOne) {
    PropList list;
    {
        const auto before = MakeFile(true, 3);
        before->SerializeOut(list);
        before->Quiet();
        before->UnQuiet();
        test::FlushRecoveryFiles(mClock);
        const test::Bytes bytes(kBytes, 5);
        ASSERT_EQ(before->SeekWrite(0, kBytes, bytes.data(), true), kBytes);  // moves all of its audio
        const auto after = MakeFile(true, 4);
        KeepRecoveryFiles();  // killed now
        mStore.Crash(mClock);
    }
    ASSERT_TRUE(RecoverKept());
    EXPECT_TRUE(Holds(AudioFileSystem::AudioFileCreateFromSerialized(list), 5));
}

/// What documents read then is in temporary storage, of which the recovery files know from the beginning.
TEST_F(Recovery, AFileMayBeSavedOverWhileThereIsNoRoomForAListOfTheFilesOpenedSince) {
    PropList list;
    {
        const auto document = MakeFile(true, 3);
        document->EndWrite(true);
        document->SerializeOut(list);
        ASSERT_TRUE(AudioFileSystem::BringStoredFilesToDisk());
        test::TestDrive disk(mStore.RecoveryDir());
        disk.SetFull(true);
        std::filesystem::copy(GetWavePath(), mStore.Folder().Path() / "other.wav");
        const auto other = AudioFileSystem::AudioFileOpenWave(mStore.Folder() / "other.wav", {}, true);
        ASSERT_TRUE(other && AudioFileSystem::FlushByFilename(GetWavePath()));
        EXPECT_FALSE(AudioFileSystem::FlushSystemForRecover(nullptr, true));
        KeepRecoveryFiles();  // killed now
        disk.SetFull(false);
        std::filesystem::remove(GetWavePath());
        mStore.Crash(mClock);
    }
    ASSERT_TRUE(RecoverKept());
    EXPECT_TRUE(Holds(AudioFileSystem::AudioFileCreateFromSerialized(list), 3));
}

/// On a disk that is away, for example, when the application lets go of the file for a moment.
TEST_F(Recovery, AFileThatWasMissingForAMomentIsStillKnown) {
    const std::filesystem::path path = GetWavePath(), away = mStore.Folder().Path() / "away";
    MakeFile(true, 9)->EndWrite(true);
    const test::Bytes another = test::ReadFile(GetWavePath());
    PropList list;
    {
        const auto file = MakeFile(true, 3);
        file->EndWrite(true);
        file->SerializeOut(list);
        ASSERT_TRUE(AudioFileSystem::BringStoredFilesToDisk());
        std::filesystem::rename(path, away);
        file->Quiet();
        file->UnQuiet();
        mStore.Crash(mClock);
    }
    test::WriteFile(GetWavePath(), another);
    ASSERT_TRUE(mStore.Recover());
    EXPECT_FALSE(AudioFileSystem::AudioFileCreateFromSerialized(list));
    std::filesystem::rename(away, path);
    EXPECT_TRUE(Holds(AudioFileSystem::AudioFileCreateFromSerialized(list), 3));
}

/// As some formats do when their title is saved.
TEST_F(Recovery, AFileThatWasReplacedByItsLikeComesBack) {
    PropList list;
    {
        const auto file = MakeFile(true, 3);
        file->EndWrite(true);
        file->SerializeOut(list);
        ASSERT_TRUE(AudioFileSystem::BringStoredFilesToDisk());
        AudioFileSystem::ReplaceKeepingAudio(GetWavePath(), [&] {
            vidavad::filesupport::ReplaceFile(File(GetWavePath()), [&](const File& inNew) {
                test::Bytes bytes = test::ReadFile(GetWavePath());
                bytes.push_back(0);
                test::WriteFile(inNew.FullPath(), bytes);
            });
        });
        KeepRecoveryFiles();  // killed now
        mStore.Crash(mClock);
    }
    ASSERT_TRUE(RecoverKept());
    EXPECT_TRUE(Holds(AudioFileSystem::AudioFileCreateFromSerialized(list), 3));
}

/// The user knows of no document that reads it.
TEST_F(Recovery, AFileThatNobodyHasAskedForYetMayBeReplaced) {
    PropList list;
    {
        const auto file = MakeFile(true, 3);
        file->SerializeOut(list);
        mStore.Crash(mClock);
    }
    ASSERT_TRUE(mStore.Recover());
    const vidavad::filesupport::File path(GetWavePath());
    EXPECT_FALSE(path.IsFreeToWrite());
    EXPECT_TRUE(AudioFileSystem::FlushRestoredAudio(GetWavePath()));
    EXPECT_TRUE(path.IsFreeToWrite());
    test::WriteFile(GetWavePath(), test::Bytes(100 * kBytes, 9));
    EXPECT_TRUE(Holds(AudioFileSystem::AudioFileCreateFromSerialized(list), 3));
}

/// One document closes before another that shares its audio is restored.
TEST_F(Recovery, AudioIsThereForTheNextWhoAsksWhenAFileHasClosed) {
    for (const bool isInPlace : {false, true}) {
        SCOPED_TRACE(isInPlace);
        PropList list;
        {
            const auto file = MakeFile(isInPlace, 3);
            file->EndWrite(true);
            file->SerializeOut(list);
            mStore.Crash(mClock);
        }
        ASSERT_TRUE(mStore.Recover());
        for (int i = 0; i < 2; ++i) {
            EXPECT_TRUE(Holds(AudioFileSystem::AudioFileCreateFromSerialized(list), 3));
            EXPECT_TRUE(Holds(MakeFile(false, 9), 9));
        }
        if (isInPlace) {
            EXPECT_TRUE(File(GetWavePath()).IsFreeToWrite());
            EXPECT_TRUE(AudioFileSystem::FlushRestoredAudio(GetWavePath()));
            test::WriteFile(GetWavePath(), test::Bytes(100 * kBytes, 9));
        }
        EXPECT_TRUE(Holds(AudioFileSystem::AudioFileCreateFromSerialized(list), 3));
    }
}

/// It is killed each time: nobody ever stops it in order.
TEST_F(Recovery, AudioOfAClosedFileOutlivesAnotherCrashAndThenMakesRoom) {
    PropList list;
    {
        const auto file = MakeFile(false, 3);
        file->SerializeOut(list);
        mStore.Crash(mClock);
    }
    for (int i = 0; i < 2; ++i) {
        ASSERT_TRUE(mStore.Recover());
        EXPECT_TRUE(Holds(AudioFileSystem::AudioFileCreateFromSerialized(list), 3));
        mStore.Crash(mClock);
    }
    ASSERT_TRUE(mStore.Recover());
    for (int i = 0; i < 50; ++i) EXPECT_TRUE(Holds(MakeFile(false, 9), 9));  // the host may ask for a document late
    EXPECT_TRUE(Holds(AudioFileSystem::AudioFileCreateFromSerialized(list), 3));
    mStore.SetFree(0);
    std::vector<AudioFileSystem::FilePtr> files;
    while (files.size() < 100 && AudioFileSystem::GetAudioFileSystemFreeSpaceInK() > 0)
        files.push_back(MakeFile(false, 9));
    EXPECT_FALSE(AudioFileSystem::AudioFileCreateFromSerialized(list));
}

TEST_F(Recovery, AudioOfAClosedFileMakesRoomWhenThereIsNoOther) {
    PropList closed, open;
    {
        const auto first = MakeFile(false, 3), second = MakeFile(false, 5);
        first->SerializeOut(closed);
        second->SerializeOut(open);
        mStore.Crash(mClock);
    }
    ASSERT_TRUE(mStore.Recover());
    const std::int64_t used = AudioFileSystem::GetAudioFileSystemUsedSpaceInK();
    EXPECT_TRUE(Holds(AudioFileSystem::AudioFileCreateFromSerialized(closed), 3));
    mStore.SetFree(0);
    EXPECT_EQ(AudioFileSystem::GetAudioFileSystemFreeSpaceInK(), used / 2);
    EXPECT_EQ(AudioFileSystem::GetAudioFileSystemUsedSpaceInK(), used / 2);
    const auto file = MakeFile(false, 9);
    EXPECT_EQ(AudioFileSystem::GetAudioFileSystemFreeSpaceInK(), 0);
    EXPECT_FALSE(AudioFileSystem::AudioFileCreateFromSerialized(closed));
    EXPECT_TRUE(Holds(AudioFileSystem::AudioFileCreateFromSerialized(open), 5));
    EXPECT_TRUE(Holds(file, 9));
}

TEST_F(Recovery, WhatCannotBeReadNowIsLeftToAnotherRun) {
    PropList list;
    {
        const auto file = MakeFile(false, 3);
        file->SerializeOut(list);
        mStore.Crash(mClock);
    }
    const std::u16string settings = GetPath(kSettings);
    const test::Bytes bytes = test::ReadFile(settings);
    test::WriteFile(settings, {});
    EXPECT_THROW(mStore.Recover(), vidavad::config::lum_exception);
    AudioFileSystem::Terminate();

    test::WriteFile(settings, bytes);
    AudioFileSystem::Initialize();
    ASSERT_TRUE(mStore.Recover());
    EXPECT_TRUE(Holds(AudioFileSystem::AudioFileCreateFromSerialized(list), 3));
}

/// A host may start first and ask its user then.
TEST_F(Recovery, IsRefusedOnceTheSystemWorks) {
    PropList list;
    {
        const auto file = MakeFile(false, 3);
        file->SerializeOut(list);
        mStore.Crash(mClock);
    }
    const test::TempFolder other;
    ASSERT_TRUE(AudioFileSystem::SetupTempDirs(other.Path().u16string(), {}, {}, {}, false));
    EXPECT_THROW(mStore.Recover(), vidavad::config::lum_exception);
    EXPECT_TRUE(Holds(MakeFile(false, 5), 5));
    AudioFileSystem::Terminate();
    AudioFileSystem::Initialize();
    ASSERT_TRUE(mStore.Recover());
    EXPECT_TRUE(Holds(AudioFileSystem::AudioFileCreateFromSerialized(list), 3));
}

TEST_F(Recovery, WhoeverCountsOnItHearsThatItsFolderIsMissing) {
    for (const bool isNamed : {true, false}) {
        AudioFileSystem::Terminate();
        AudioFileSystem::Initialize();
        const std::u16string recovery = isNamed ? mStore.Folder() / "missing" : std::u16string();
        ASSERT_TRUE(AudioFileSystem::SetupTempDirs(mStore.TempDir(), {}, {}, recovery, false));
        PropList list;
        MakeFile(false, 3)->SerializeOut(list);
        for (int i = 0; i < 2; ++i) EXPECT_EQ(AudioFileSystem::BringStoredFilesToDisk(), !isNamed);
    }
}

/// Such as one that was made on another system, and some of those that others share.
TEST_F(Recovery, WorksOnADriveThatGivesAllFilesToAnotherUser) {
    if (geteuid() != 0) GTEST_SKIP() << "only the administrator can stand in for such a drive";
    class MappingDisk final : public test::Disk {
        int Create(const char* inPath, int inFlags, mode_t inRights) override {
            return GiveAway(Disk::Create(inPath, inFlags, inRights));
        }
        int CreateWithoutName(const char* inFolder) override { return GiveAway(Disk::CreateWithoutName(inFolder)); }
        static int GiveAway(int inDescriptor) {
            EXPECT_TRUE(inDescriptor < 0 || ::fchown(inDescriptor, test::kOrdinaryUser, test::kOrdinaryUser) == 0);
            return inDescriptor;
        }
    } disk;
    test::Disk::Set(&disk);
    AudioFileSystem::Terminate();
    AudioFileSystem::Initialize();
    ASSERT_TRUE(AudioFileSystem::SetupTempDirs(mStore.TempDir(), {}, {}, mStore.RecoveryDir(), false));
    PropList list;
    {
        const auto file = MakeFile(false, 3);
        file->SerializeOut(list);
        mStore.Crash(mClock);
    }
    for (const auto& entry : std::filesystem::recursive_directory_iterator(mStore.Folder().Path()))
        ASSERT_EQ(::chown(entry.path().c_str(), test::kOrdinaryUser, test::kOrdinaryUser), 0);
    ASSERT_TRUE(mStore.Recover());
    EXPECT_TRUE(Holds(AudioFileSystem::AudioFileCreateFromSerialized(list), 3));
    AudioFileSystem::Terminate();
    EXPECT_TRUE(std::filesystem::is_empty(mStore.TempDir()));
    test::Disk::Set(nullptr);
}

TEST_F(Recovery, NoAudioThatWaitsIsLostInAMomentWithoutMemory) {
    PropList list;
    {
        const auto file = MakeFile(true, 3);
        file->SerializeOut(list);
        mStore.Crash(mClock);
    }
    ASSERT_TRUE(mStore.Recover());
    bool wasRefused = true;
    for (int blocks = 0; wasRefused; ++blocks) {
        SCOPED_TRACE(blocks);
        {
            const test::NoMemory here(test::NoMemory::kThisThread, blocks, 1);
            try {
                AudioFileSystem::FlushByFilename(GetWavePath());
                AudioFileSystem::AudioFileCreateFromSerialized(list);
            } catch (const std::bad_alloc&) {
            }
            wasRefused = here.HasRefused();
        }
        ASSERT_TRUE(Holds(AudioFileSystem::AudioFileCreateFromSerialized(list), 3));
    }
}

TEST_F(Recovery, WhatThereIsNoMemoryForIsLeftToAnotherRun) {
    PropList list;
    {
        const auto file = MakeFile(false, 3);
        file->SerializeOut(list);
        mStore.Crash(mClock);
    }
    bool wasRefused = true;
    for (int blocks = 100; wasRefused; blocks += blocks / 4) {
        SCOPED_TRACE(blocks);
        bool isRecovered = false;
        {
            const test::NoMemory here(test::NoMemory::kThisThread, blocks, 1);
            try {
                isRecovered = mStore.Recover();
            } catch (const std::exception&) {
            }
            wasRefused = here.HasRefused();
        }
        if (isRecovered) AudioFileSystem::LeaveAudioToNextRun();
        AudioFileSystem::Terminate();
        AudioFileSystem::Initialize();
    }
    ASSERT_TRUE(mStore.Recover());
    EXPECT_TRUE(Holds(AudioFileSystem::AudioFileCreateFromSerialized(list), 3));
}

TEST_F(Recovery, WhoeverHasTheLaterFormOfARecordingGetsAllOfIt) {
    PropList early, late;
    {
        const auto file = MakeFile(false, 3);
        file->SerializeOut(early);
        const test::Bytes more(kBytes, 3);
        ASSERT_EQ(file->SeekWrite(kBytes, kBytes, more.data(), true), kBytes);
        file->SerializeOut(late);
        mStore.Crash(mClock);
    }
    ASSERT_TRUE(mStore.Recover());
    const auto file = AudioFileSystem::AudioFileCreateFromSerialized(early);
    ASSERT_EQ(file->GetLength(), kBytes);
    EXPECT_EQ(AudioFileSystem::AudioFileCreateFromSerialized(late), file);
    EXPECT_EQ(file->GetLength(), 2 * kBytes);
}

TEST_F(Recovery, AFileInPlaceThatEndedWithoutAudioMayGoOnElsewhere) {
    PropList list;
    {
        const auto file = AudioFileSystem::AudioFileOpenWave(GetWavePath(), {}, false);
        file->EndWrite(false);
        const test::Bytes bytes(kBytes, 3);
        ASSERT_EQ(file->SeekWrite(0, kBytes, bytes.data(), true), kBytes);
        file->SerializeOut(list);
        mStore.Crash(mClock);
    }
    ASSERT_TRUE(mStore.Recover());
    EXPECT_TRUE(Holds(AudioFileSystem::AudioFileCreateFromSerialized(list), 3));
}

TEST_F(Recovery, AFileInPlaceClosesWithItsLastBlockThere) {
    PropList list;
    {
        const auto file = MakeFile(true, 3);
        file->EndWrite(true);
        const test::Bytes change{3};
        ASSERT_EQ(file->SeekWrite(0, 1, change.data(), true), 1u);  // moves the first block to temporary storage
        file->SerializeOut(list);
        mStore.Crash(mClock);
    }
    ASSERT_TRUE(mStore.Recover());
    const auto isOpen = [&] {
        for (SourceIndex i = 0; const auto source = AudioFileSystem::GetAudioFileSource(i); ++i)
            if (source->GetFileName() == GetWavePath()) return true;
        return false;
    };
    EXPECT_TRUE(Holds(AudioFileSystem::AudioFileCreateFromSerialized(list), 3));
    EXPECT_TRUE(AudioFileSystem::FlushRestoredAudio(GetWavePath()));  // moves the others
    EXPECT_FALSE(isOpen());
}

TEST_F(Recovery, ANewRecordingGoesOnWhenOneThatHadItsPlaceComesBack) {
    PropList list;
    {
        const auto file = MakeFile(true, 3);
        file->SerializeOut(list);
        ASSERT_TRUE(AudioFileSystem::FlushByFilename(GetWavePath()));  // it moves to temporary storage
        mStore.Crash(mClock);
    }
    ASSERT_TRUE(mStore.Recover());
    const auto recording = MakeFile(true, 5);
    EXPECT_TRUE(Holds(AudioFileSystem::AudioFileCreateFromSerialized(list), 3));
    const test::Bytes more(kBytes, 5);
    EXPECT_EQ(recording->SeekWrite(kBytes, kBytes, more.data(), false), kBytes);
    recording->EndWrite(true);
    EXPECT_TRUE(Holds(recording, 5));
    EXPECT_GT(test::ReadFile(GetWavePath()).size(), 2 * kBytes);
}

TEST_F(Recovery, AWaveFileThatWasBeingRecordedEndsWithItsAudio) {
    const auto file = MakeFile(true, 3);
    mStore.Crash(mClock);
    const auto bytes = test::ReadFile(GetWavePath());
    ASSERT_GT(bytes.size(), kBytes);
    EXPECT_LT(bytes.size(), kBytes + 100);
    EXPECT_EQ(bytes.back(), 3);
}

/// Two instances of an application share a temp folder, each with recovery data of its own.
TEST_F(Recovery, AudioOfAKilledRunGoesWhenNobodyCanWantItAnyMore) {
    namespace fs = std::filesystem;
    const auto count = [&] { return std::distance(fs::directory_iterator(mStore.TempDir()), {}); };
    MakeFile(false, 3);
    mStore.Crash(mClock);
    const auto killed = count();
    const std::u16string other = mStore.Folder() / "other";
    fs::create_directory(other);
    ASSERT_TRUE(AudioFileSystem::SetupTempDirs(mStore.TempDir(), {}, {}, other, false));
    EXPECT_EQ(count(), 2 * killed);
    AudioFileSystem::Terminate();
    AudioFileSystem::Initialize();
    EXPECT_EQ(count(), killed);

    ASSERT_TRUE(AudioFileSystem::SetupTempDirs(mStore.TempDir(), {}, {}, mStore.RecoveryDir(), false));
    EXPECT_EQ(count(), killed);  // what was left has made room
    const auto file = MakeFile(false, 5);
    DeleteLeftoverTempFiles(mStore.TempDir(), AudioFileSystem::GetTempFileNamePrefix());
    EXPECT_TRUE(Holds(file, 5));
    EXPECT_EQ(count(), killed);
    AudioFileSystem::Terminate();
    EXPECT_EQ(count(), 0);
}

TEST_F(Recovery, DamagedSettingsAreRefusedAndTheSystemStartsAfresh) {
    struct Case {
        const char* list;
        const char* key;
        std::int32_t value;
    };
    for (const Case& c : {Case{"", "FirstTemp2file", 0},
                          {"", "ReRouteDrive", 0},
                          {"TempDrive_0", "KeepFree", 0},
                          {"TempFile_0", "DriveSpace", 77},
                          {"TempFile_0", "AudioSourceIdx", 0}}) {
        SCOPED_TRACE(c.key);
        mStore.Crash(mClock);
        ChangeData(kSettings, [&](PropList& ioSettings) {
            PropList& list = *c.list ? *ioSettings.GetSubList(c.list) : ioSettings;
            list.RemoveValue(c.key);
            if (c.value) list.SetValue(c.key, c.value);
        });
        EXPECT_THROW(mStore.Recover(), vidavad::config::lum_exception);
        ASSERT_TRUE(AudioFileSystem::SetupTempDirs(mStore.TempDir(), {}, {}, mStore.RecoveryDir(), false));
        EXPECT_TRUE(Holds(MakeFile(false, 5), 5));
    }
}

TEST_F(Recovery, OneProcessAtATimeUsesTheFolder) {
    if (test::ChildProcess::IsInside()) {
        const std::u16string folder = vidavad::filesupport::FromNativePath(test::ChildProcess::Argument()),
                             temp = folder + u"/temp", recovery = folder + u"/recovery";
        AudioFileSystem::Terminate();
        AudioFileSystem::Initialize();
        EXPECT_THROW(AudioFileSystem::SetupTempDirs(temp, {}, {}, recovery, true), vidavad::config::lum_exception);
        EXPECT_FALSE(AudioFileSystem::SetupTempDirs(temp, {}, {}, recovery, false));
        EXPECT_TRUE(AudioFileSystem::SetupTempDirs(temp, {}, {}, mStore.RecoveryDir(), false));
        EXPECT_TRUE(Holds(MakeFile(false, 5), 5));
        return;
    }
    PropList list;
    {
        const auto file = MakeFile(false, 3);
        file->SerializeOut(list);
        EXPECT_TRUE(test::ChildProcess(mStore.Folder().Path()).Succeeds());
        EXPECT_TRUE(Holds(file, 3));
        mStore.Crash(mClock);
    }
    ASSERT_TRUE(mStore.Recover());
    EXPECT_TRUE(Holds(AudioFileSystem::AudioFileCreateFromSerialized(list), 3));
}

TEST_F(Recovery, AudioComesBackInBlocksOfItsOwnSize) {
    using namespace vtb::perf;
    const std::uint32_t size = GetAFSBlockSize();
    PropList list;
    {
        const auto file = MakeFile(false, 3);
        file->SerializeOut(list);
        mStore.Crash(mClock);
    }
    InitializePerformanceSettings(size / 2, GetProcessingBlockSize(), GetSequenceRendererBlockSize(),
                                  GetConformBlockSize());
    ASSERT_TRUE(mStore.Recover());
    EXPECT_TRUE(Holds(AudioFileSystem::AudioFileCreateFromSerialized(list), 3));
    EXPECT_EQ(GetAFSBlockSize(), size);
}

/// A document was closed without a word to the session that names it, and others were made since.
TEST_F(Recovery, AStoredFormOfAClosedFileFindsNothingElse) {
    PropList closed, open;
    {
        MakeFile(false, 3)->SerializeOut(closed);
        AudioFileSystem::FlushSystemForRecover(nullptr, true);
        const auto file = MakeFile(false, 5);
        file->SerializeOut(open);
        mStore.Crash(mClock);
    }
    ASSERT_TRUE(mStore.Recover());
    const auto other = MakeFile(false, 7);
    EXPECT_FALSE(AudioFileSystem::AudioFileCreateFromSerialized(closed));
    EXPECT_TRUE(Holds(AudioFileSystem::AudioFileCreateFromSerialized(open), 5));
    EXPECT_TRUE(Holds(other, 7));
}

TEST_F(Recovery, NobodyElseReadsWhatIsEdited) {
    const auto file = MakeFile(false, 3);
    AudioFileSystem::FlushSystemForRecover(nullptr, true);
    int files = 0;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(mStore.Folder().Path())) {
        if (!entry.is_regular_file()) continue;
        EXPECT_EQ(entry.status().permissions(), std::filesystem::perms(0600)) << entry.path();
        ++files;
    }
    EXPECT_EQ(files, 6);
}

/// A folder may take files and not be listed.
TEST(RecoveryInStrictFolders, KeepsTheAudioThatIsStored) {
    if (test::RunAsOrdinaryUser()) return;
    using std::filesystem::perms;
    const test::AudioStore store(test::AudioStore::Setup::kNone);
    const std::filesystem::path folders[] = {store.TempDir(), store.RecoveryDir()};
    for (const auto& folder : folders) std::filesystem::permissions(folder, perms::owner_write | perms::owner_exec);
    ASSERT_TRUE(AudioFileSystem::SetupTempDirs(store.TempDir(), {}, {}, store.RecoveryDir(), false));
    const auto file = AudioFileSystem::AudioFileCreate(0, false);
    EXPECT_EQ(file->SeekWrite(0, 5, "audio", false), 5u);
    PropList list;
    file->SerializeOut(list);
    EXPECT_TRUE(AudioFileSystem::BringStoredFilesToDisk());
    EXPECT_TRUE(AudioFileSystem::DoesFolderHaveValidRecoveryData(store.RecoveryDir()));
    for (const auto& folder : folders) std::filesystem::permissions(folder, perms::owner_all);
}
