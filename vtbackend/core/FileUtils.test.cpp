/*
 * Runs the file helpers on real files in a temporary folder, since their answers depend on what
 * lies on disk. The naming test builds up state: the folder fills step by step, and each expected
 * name follows from what was made or handed out before. Another test pits the in-use check against
 * a thread that keeps opening the same file.
 */
#include "vtbackend/core/FileUtils.h"

#include "support/TempFolder.h"

#include <gtest/gtest.h>
#include <atomic>
#include <filesystem>
#include <thread>

using namespace vtb::fileutils;
using vidavad::UTF16String;
using vidavad::filesupport::File;

TEST(FileUtils, ACopyGetsTheFirstFreeName) {
    test::TempFolder folder;
    const File take(folder / "Take.wav");
    File name;
    EXPECT_TRUE(EnsureFilenameIsUnique(take, name));
    EXPECT_EQ(name, take);
    File(folder / "Take.wav").Create();
    std::filesystem::create_directory(folder.Path() / "Take Copy.wav");  // a folder takes a name as well
    EXPECT_TRUE(EnsureFilenameIsUnique(take, name));
    EXPECT_EQ(name.GetName(), u"Take Copy(1).wav");
    // Here the list alone rules out the first two names, so the third comes out without a look at
    // the disk.
    EXPECT_TRUE(EnsureFilenameIsUnique(take, name, {folder / "Take.wav", folder / "Take Copy.wav"}, false));
    EXPECT_EQ(name.GetName(), u"Take Copy(1).wav");
    EXPECT_TRUE(EnsureFilenameIsUnique(take, name, {}, false));
    EXPECT_EQ(name, take);

    UniqueFileCreator creator;
    // No file is made between the calls, so only the creator's memory moves the number on from 1
    // to 3.
    for (const UTF16String expected : {u"Take Copy(1).wav", u"Take Copy(2).wav", u"Take Copy(3).wav"}) {
        name = take;
        EXPECT_TRUE(creator.GetUnique(name, true));
        EXPECT_EQ(name.GetName(), expected);
    }
    // The name has 254 bytes, and " Copy" would take it past the 255 that common file systems
    // allow. Creating each file proves that the name found can be used.
    File longName(folder / (std::string(250, 'x') + ".wav"));
    for (int i = 0; i < 3; ++i) EXPECT_TRUE(EnsureFilenameIsUnique(longName, name) && CreateAFile(name)) << i;

    creator.Reset();
    name = take;
    EXPECT_TRUE(creator.GetUnique(name, false));
    EXPECT_EQ(name, take);
    // On many drives these are one file.
    for (const UTF16String other : {u"\u00DCben", u"\u00FCBEN"}) {
        name = File(take.Parent(), other);
        EXPECT_TRUE(creator.GetUnique(name, false));
    }
    // Case is ignored beyond ASCII too, yet the name keeps the spelling it came with.
    EXPECT_EQ(name.GetName(), u"\u00FCBEN Copy");
}

TEST(FileUtils, TroubleWithAFileIsAnAnswer) {
    test::TempFolder folder;
    const File file(folder / "a"), other(folder / "b"), missing(folder / "no/such");
    EXPECT_TRUE(CreateAFile(file) && CreateAFile(other));
    EXPECT_FALSE(CreateAFile(missing) || DeleteAFile(missing) || RenameFile(file, u"b"));
    EXPECT_TRUE(RenameFile(file, u"c") && !file.Exists());

    EXPECT_FALSE(IsFileReadOnlyOrLocked(missing) || IsFileReadOnlyOrLocked(other));
    {
        // The open stream alone makes the file count as in use; the block closes it before the
        // permissions are tested.
        const vidavad::filesupport::IPlatformByteStream reader(other);
        EXPECT_TRUE(IsFileReadOnlyOrLocked(other));
    }
    std::filesystem::permissions(folder.Path() / "b", std::filesystem::perms(0444));
    EXPECT_TRUE(IsFileReadOnlyOrLocked(other));
    // On POSIX systems the folder's permissions decide about deletion, so the refusal has to come
    // from the code itself.
    EXPECT_FALSE(DeleteAFile(other));
    EXPECT_TRUE(other.Exists());
}

TEST(FileUtilsThreads, AskingWhetherAFileIsInUseDisturbsNobody) {
    test::TempFolder folder;
    const File file(folder / "take");
    ASSERT_TRUE(CreateAFile(file));
    std::atomic<bool> isDone = false;
    std::thread asker([&] {
        while (!isDone) IsFileReadOnlyOrLocked(file);
    });
    // Each temporary stream opens and closes the file. If the check held the file even briefly in
    // a way that shuts others out, one of these would throw.
    for (int i = 0; i < 3000; ++i) EXPECT_NO_THROW(vidavad::filesupport::IPlatformByteStream{file});
    isDone = true;
    asker.join();
}

TEST(FileUtils, AWaveFileLacksItsPeakFileUntilThatIsThere) {
    test::TempFolder folder;
    EXPECT_TRUE(IsFileWavWithoutPkf(folder / "x.wav"));
    // The second path has the letters but no dot, hence no extension.
    EXPECT_FALSE(IsFileWavWithoutPkf(folder / "x.WAV") || IsFileWavWithoutPkf(folder / "wav"));
    CreateAFile(File(folder / "x.pkf"));
    EXPECT_FALSE(IsFileWavWithoutPkf(folder / "x.wav"));
}
