#include "vtbackend/core/SafeSaveHelper.h"

#include "support/TempFolder.h"

#include <gtest/gtest.h>
#include <filesystem>
#include <fstream>
#include <iterator>

using vidavad::filesupport::File;
using vtb::utility::SafeSaveHelper;

namespace {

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
    EXPECT_EQ(save.GetWriteFile().GetName(), u"~$session.xml");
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
        EXPECT_EQ(std::distance(std::filesystem::directory_iterator(mFolder.Path()), {}), isNew ? 0 : 1);
    }
    EXPECT_EQ(Read(mTarget), "old");
}

TEST_F(SafeSave, ANewTargetIsWrittenUnderItsName) {
    SafeSaveHelper save(mTarget);
    EXPECT_EQ(save.GetWriteFile(), mTarget);
    Write(mTarget, "part");
    EXPECT_TRUE(save.AllDone(false));
    EXPECT_FALSE(mTarget.Exists());
}
