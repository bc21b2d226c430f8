#include "vtbackend/AudioFileSubSystem/LeftoverTempFiles.h"

#include "support/AudioStore.h"
#include "support/ChildProcess.h"
#include "support/Disk.h"
#include "support/WaveFile.h"
#include "vtbackend/AudioFileSubSystem/AudioTempFileWriter.h"
#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.h"
#include "vtbackend/layers/vidavad/Config.h"
#include "vtbackend/layers/vidavad/PropList.h"
#include "vtbackend/layers/vidavad/Text.h"

#include <gtest/gtest.h>

#include <sys/stat.h>

using namespace vtb::afs;
using vidavad::filesupport::File;
using vidavad::proplist::PropList;
namespace fs = std::filesystem;

namespace {

std::u16string MakeName() {
    return AudioFileSystem::GetTempFileNamePrefix() + vidavad::utility::Guid::CreateUnique().AsString();
}

}  // namespace

TEST(LeftoverTempFiles, WhatOthersPutIntoTheFolderIsNeitherReadNorDeleted) {
    if (test::RunAsOrdinaryUser()) return;
    test::AudioStore store(test::AudioStore::Setup::kNone);
    const fs::path temp = store.TempDir(), song = store.Folder().Path() / "song.wav";
    const std::u16string prefix = AudioFileSystem::GetTempFileNamePrefix();
    test::WriteFile(song.u16string(), {1, 2, 3});
    const fs::path letter = temp / (prefix + u"late.txt"), pipe = temp / (MakeName() + u".recovery"),
                   link = temp / MakeName(), note = temp / (MakeName() + u".recovery"), old = temp / MakeName(),
                   unfinished = temp / (u"~$" + MakeName() + MakeName().replace(0, prefix.size(), u" ") + u".recovery");
    test::WriteFile(letter.u16string(), {});
    ASSERT_EQ(::mkfifo(pipe.c_str(), 0600), 0);
    fs::create_symlink(song, link);
    test::WriteFile(note.u16string(), {0, 0xFF, 0xED, 0xA0, 0x80, '/', 0, 0xC0});
    for (const fs::path& path : {old, unfinished}) test::WriteFile(path.u16string(), {1});

    ASSERT_TRUE(AudioFileSystem::SetupTempDirs(store.TempDir(), {}, {}, store.RecoveryDir(), false));
    AudioFileSystem::Terminate();
    for (const fs::path& path : {letter, pipe, link, song}) EXPECT_TRUE(fs::exists(path)) << path;
    for (const fs::path& path : {note, old, unfinished}) EXPECT_FALSE(fs::exists(path)) << path;
}

TEST(LeftoverTempFiles, ADamagedRecoveryFileNamesNothingThatIsNotOurs) {
    if (test::RunAsOrdinaryUser()) return;
    test::ManualClock clock;
    test::AudioStore store;
    const std::u16string song = store.Folder() / "song.wav";
    test::WriteFile(song, {1, 2, 3});
    std::vector<std::u16string> paths;
    AudioFileSystem::GetReferencedRecoveryFiles(store.RecoveryDir(), paths);
    store.Crash(clock);
    PropList settings;
    ASSERT_TRUE(vidavad::proplist::utils::LoadPropList(File(paths[1]), settings));
    settings.GetSubList("Data")->GetSubList("TempFile_0")->SetValue("Filename", song);
    vidavad::proplist::utils::SavePropList(File(paths[1]), settings);
    EXPECT_THROW(store.Recover(), vidavad::config::lum_exception);
    AudioFileSystem::Terminate();
    EXPECT_EQ(test::ReadFile(song).size(), 3u);
}

TEST(LeftoverTempFiles, AudioThatWaitsForItsRecoveryStaysWhateverTheFolderIsCalled) {
    if (test::RunAsOrdinaryUser()) return;
    test::ManualClock clock;
    test::AudioStore store;
    PropList list;
    {
        const auto file = AudioFileSystem::AudioFileCreate(0, false);
        ASSERT_EQ(file->SeekWrite(0, 5, "audio", true), 5u);
        file->SerializeOut(list);
        store.Crash(clock);
    }
    const fs::path link = store.Folder().Path() / "link", other = store.Folder().Path() / "other";
    fs::create_symlink(store.TempDir(), link);
    fs::create_directory(other);
    ASSERT_TRUE(AudioFileSystem::SetupTempDirs(link.u16string(), {}, {}, other.u16string(), false));
    AudioFileSystem::Terminate();
    AudioFileSystem::Initialize();
    ASSERT_TRUE(store.Recover());
    const auto file = AudioFileSystem::AudioFileCreateFromSerialized(list);
    ASSERT_TRUE(file);
    std::string read(5, ' ');
    EXPECT_EQ(file->SeekRead(0, 5, read.data()), 5u);
    EXPECT_EQ(read, "audio");
}

/// What is written into a file without a name is gone when the program is killed.
TEST(LeftoverTempFiles, WhoeverTidiesUpTakesNoFileFromAProgramThatJustStarts) {
    if (test::RunAsOrdinaryUser()) return;
    const test::TempFolder folder;
    const fs::path path = folder.Path() / MakeName();
    test::WriteFile(path.u16string(), {});
    struct OtherProgram : test::Disk {  // has just made the file
        explicit OtherProgram(fs::path inPath) : path(std::move(inPath)) { Set(this); }
        ~OtherProgram() override { Set(nullptr); }
        int Remove(const char* inPath) override {
            EXPECT_THROW(vtb::AudioTempFileWriter(File(path.u16string())), vidavad::filesupport::file_exception);
            return Disk::Remove(inPath);
        }
        const fs::path path;
    };
    {
        const OtherProgram program(path);
        DeleteLeftoverTempFiles(folder.Path().u16string(), AudioFileSystem::GetTempFileNamePrefix());
    }
    EXPECT_FALSE(fs::exists(path));
}

/// The recovery folder had one of an earlier run, which told of nothing any more.
TEST(LeftoverTempFiles, WhoeverTidiesUpTakesNoNoteFromAProgramThatJustStarts) {
    if (test::RunAsOrdinaryUser()) return;
    const test::TempFolder folder;
    const std::u16string temp = folder.Path().u16string(), prefix = AudioFileSystem::GetTempFileNamePrefix();
    const auto getNotes = [&] { return vidavad::filesupport::Dir(temp).GetFiles(); };
    NoteRecoveryFolder(temp, prefix, u"/recovery");
    const auto old = getNotes();
    NoteRecoveryFolder(temp, prefix, u"/recovery");
    const auto now = getNotes();
    ASSERT_EQ(old.size(), 1u);
    ASSERT_EQ(now.size(), 1u);
    EXPECT_FALSE(old[0] == now[0]);
}
