#include "vtbackend/core/PathUtils.h"

#include "support/TempFolder.h"
#include "support/TestVolume.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

using namespace vtb::pathutils;
using vidavad::filesupport::Dir;
using vidavad::filesupport::File;

TEST(PathUtils, OneSeparatorAtTheEndIsAddedOrRemoved) {
    EXPECT_EQ(AddTrailingSlashIfNeeded(u""), u"");
    EXPECT_EQ(AddTrailingSlashIfNeeded(u"/a"), u"/a/");
    EXPECT_EQ(AddTrailingSlashIfNeeded(u"/a/"), u"/a/");
    EXPECT_EQ(RemoveTrailingSlash(u"/a//"), u"/a/");
    EXPECT_EQ(RemoveTrailingSlash(u"/a"), u"/a");
    EXPECT_EQ(RemoveTrailingSlash(u""), u"");
}

TEST(PathUtils, FoldersAreMadeWithTheirParentsAndLeftWhenTheyHoldSomething) {
    test::TempFolder folder;
    const Dir inner(folder / "a/b/c");
    EXPECT_FALSE(CreateADirectory(inner, false));
    EXPECT_TRUE(CreateADirectory(inner, true) && CreateADirectory(inner, false));
    File(folder / "a/file").Create();
    EXPECT_FALSE(CreateADirectory(Dir(folder / "a/file/x"), true) || CreateADirectory(Dir(folder / "a/file"), true));
    EXPECT_FALSE(CreateADirectory(Dir(), true));
    EXPECT_FALSE(DeleteADirectory(Dir(folder / "a")));
    EXPECT_TRUE(DeleteADirectory(inner) && !inner.Exists());

    EXPECT_TRUE(IsDirectory(folder / "a"));
    EXPECT_FALSE(IsDirectory(u"") || IsDirectory(u".") || IsDirectory(folder / "a/file"));
}

TEST(PathUtils, AWritableFolderStaysEmptyWhenAsked) {
    test::TempFolder folder;
    for (const mode_t mask : {022, 0777}) {
        const mode_t before = ::umask(mask);
        EXPECT_TRUE(IsDirectoryWritable(folder.Path().u16string()));
        ::umask(before);
    }
    EXPECT_TRUE(Dir(folder.Path().u16string()).GetFiles().empty());
    EXPECT_FALSE(IsDirectoryWritable(folder / "missing") || IsDirectoryWritable(u"") || IsDirectoryWritable(u"/proc"));
}

TEST(PathUtils, AVolumeThatDoesNotAnswerHasNoFreeSpace) {
    test::TempFolder folder;
    test::TestVolume volume(folder.Path().u16string());
    volume.SetFree(77);
    volume.SetRemote(true);
    EXPECT_EQ(GetFreeSpaceFromPath(folder / "new/file"), 77u);
    EXPECT_EQ(GetRootPath(folder / "new/file"), AddTrailingSlashIfNeeded(folder.Path().u16string()));
    EXPECT_TRUE(IsNetworkDrive(Dir(folder / "new")));
    EXPECT_FALSE(IsNetworkDrive(Dir(u"/")));
    volume.SetMissing(true);
    EXPECT_EQ(GetFreeSpaceFromPath(folder / "new"), 0u);
    EXPECT_EQ(GetFreeSpaceFromPath(u""), 0u);
    EXPECT_EQ(GetRootPath(u""), u"");
    EXPECT_FALSE(IsNetworkDrive(Dir(folder / "new")));
}
