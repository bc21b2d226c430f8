/*
 * Runs whole saves against real files in a temporary folder: each test writes the side file, ends
 * or abandons the save, and then checks what is left on the disk. Besides success, the cases cover
 * failed commits, leftovers, exceptions, two saves of one target at once, and targets that are
 * links or lead to a pipe.
 */
#include "vtbackend/core/SafeSaveHelper.h"

#include "support/TempFolder.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <filesystem>
#include <fstream>
#include <iterator>

using vidavad::filesupport::File;
using vtb::utility::SafeSaveHelper;

namespace {

// The stream is a temporary, so the file is closed, and its text written out, before the next
// statement.
void Write(const File& inFile, const char* inText) {
    std::ofstream(std::filesystem::path(inFile.FullPath())) << inText;
}

std::string Read(const File& inFile) {
    std::ifstream file{std::filesystem::path(inFile.FullPath())};
    return {std::istreambuf_iterator<char>(file), {}};
}

class SafeSave : public testing::Test {
protected:
    test::TempFolder mFolder;
    const File mTarget{mFolder / "session.xml"};
};

}  // namespace

TEST_F(SafeSave, AWholeFileTakesTheTargetsPlace) {
    Write(mTarget, "old");
    SafeSaveHelper save(mTarget);
    EXPECT_TRUE(save.GetWriteFile().GetName().starts_with(u"~$session "));
    EXPECT_EQ(save.GetWriteFile().GetExtension(), u".xml");
    Write(save.GetWriteFile(), "new");
    EXPECT_EQ(Read(mTarget), "old");
    EXPECT_TRUE(save.AllDone(true));
    EXPECT_TRUE(save.AllDone(true));
    EXPECT_FALSE(save.AllDone(false));  // too late to take it back
    EXPECT_EQ(Read(mTarget), "new");
    EXPECT_FALSE(save.GetWriteFile().Exists());
}

TEST_F(SafeSave, ATargetThatCannotBeReplacedStaysAndSoDoesTheSideFile) {
    Write(mTarget, "old");
    SafeSaveHelper save(mTarget);
    // There is no side file to move yet, so the commit fails, but the same helper can still be
    // used below.
    EXPECT_FALSE(save.AllDone(true));  // never written
    EXPECT_EQ(Read(mTarget), "old");
    Write(save.GetWriteFile(), "new");
    std::filesystem::permissions(mTarget.FullPath(), std::filesystem::perms(0444));
    EXPECT_FALSE(save.AllDone(true));
    EXPECT_EQ(Read(mTarget), "old");
    EXPECT_EQ(Read(save.GetWriteFile()), "new");
    EXPECT_TRUE(save.AllDone(false));
    EXPECT_FALSE(save.GetWriteFile().Exists());
}

TEST_F(SafeSave, WhatAnEarlierOneLeftIsGoneWithTheNext) {
    File left;
    {
        SafeSaveHelper save(mTarget);
        left = save.GetWriteFile();
        Write(left, "new");
        // A folder under the target's name makes the commit fail, which leaves the side file
        // behind.
        std::filesystem::create_directory(mTarget.FullPath());
        EXPECT_FALSE(save.AllDone(true));
        // A save begun while the first still lives must leave its side file alone.
        SafeSaveHelper other(mTarget);
        EXPECT_EQ(Read(left), "new");
    }
    EXPECT_TRUE(left.Exists());
    SafeSaveHelper next(mTarget);
    EXPECT_FALSE(left.Exists());
}

TEST_F(SafeSave, OnlyFilesAreReplaced) {
    EXPECT_FALSE(File(u"/dev/full").IsFreeToWrite());
    ASSERT_EQ(::mkfifo((mFolder.Path() / "pipe").c_str(), 0600), 0);
    std::filesystem::create_symlink("pipe", mFolder.Path() / "session.xml");
    SafeSaveHelper save(mTarget);
    // Only the side file is opened here; opening the pipe itself for writing would wait for a
    // reader.
    Write(save.GetWriteFile(), "new");
    EXPECT_FALSE(save.AllDone(true));
    EXPECT_TRUE(std::filesystem::is_fifo(mFolder.Path() / "pipe"));
}

TEST_F(SafeSave, WhatAnExceptionCutShortIsRemoved) {
    for (const bool isNew : {true, false}) {
        if (!isNew) Write(mTarget, "old");
        try {
            SafeSaveHelper save(mTarget);
            Write(save.GetWriteFile(), "hal");
            throw 1;
        } catch (int) {
        }
        EXPECT_EQ(mTarget.Exists(), !isNew);
        // Counts everything in the folder, so a forgotten side file would show: nothing for a new
        // target, just the old file otherwise.
        EXPECT_EQ(std::distance(std::filesystem::directory_iterator(mFolder.Path()), {}), isNew ? 0 : 1);
    }
    EXPECT_EQ(Read(mTarget), "old");
}

TEST_F(SafeSave, TwoAtATimeNeverMixAndEachDeletesOnlyItsOwn) {
    for (const bool isNew : {true, false}) {
        SCOPED_TRACE(isNew);
        // Each gets its own side file, so quick can finish while slow is half written.
        SafeSaveHelper slow(mTarget), quick(mTarget);
        Write(slow.GetWriteFile(), "hal");
        Write(quick.GetWriteFile(), "quick");
        EXPECT_TRUE(quick.AllDone(true));
        EXPECT_EQ(Read(mTarget), "quick");
        if (isNew) {
            EXPECT_TRUE(slow.AllDone(false));
            EXPECT_EQ(Read(mTarget), "quick");
        } else {
            // Opening the stream again empties the file first, so nothing of "hal" remains.
            Write(slow.GetWriteFile(), "half and half");
            EXPECT_TRUE(slow.AllDone(true));
            EXPECT_EQ(Read(mTarget), "half and half");
        }
    }
}

TEST_F(SafeSave, ALinkStaysAndWhatItLeadsToKeepsItsRights) {
    namespace fs = std::filesystem;
    fs::create_directory(mFolder.Path() / "real");
    const File real(mFolder / "real/private.xml");
    fs::create_symlink("real/private.xml", mFolder.Path() / "session.xml");
    for (const char* text : {"first", "second"}) {  // at first the link leads to nothing
        SafeSaveHelper save(mTarget);
        Write(save.GetWriteFile(), text);
        EXPECT_TRUE(save.AllDone(true));
        EXPECT_TRUE(fs::is_symlink(mFolder.Path() / "session.xml"));
        EXPECT_EQ(Read(real), text);
        const bool isFirst = text == std::string("first");
        // A new file is not expected to have 0600 by itself; the line below sets it, and the
        // second save must then keep it.
        EXPECT_EQ(fs::status(real.FullPath()).permissions() == fs::perms(0600), !isFirst);
        fs::permissions(real.FullPath(), fs::perms(0600));
    }
    // A link to itself leads to no file, so the constructor throws.
    fs::create_symlink("circle", mFolder.Path() / "circle");
    EXPECT_THROW(SafeSaveHelper(File(mFolder / "circle")), vidavad::filesupport::file_exception);
}
