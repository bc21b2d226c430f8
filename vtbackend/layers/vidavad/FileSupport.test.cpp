#include "vtbackend/layers/vidavad/FileSupport.h"

#include "support/ChildProcess.h"
#include "support/Disk.h"
#include "support/FullDisk.h"
#include "support/PoorDrive.h"
#include "support/TempFolder.h"
#include "support/TestVolume.h"
#include "vtbackend/layers/vidavad/FileNames.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>
#include <atomic>
#include <cerrno>
#include <csignal>
#include <fstream>
#include <optional>
#include <sstream>
#include <thread>

using namespace vidavad;
using namespace vidavad::filesupport;
using utility::FileUtils;

namespace {

void Write(const File& inFile, const std::string& inText) {
    std::ofstream(std::filesystem::path(ToNativePath(inFile.FullPath())), std::ios::binary) << inText;
}

std::string Read(const File& inFile) {
    std::ostringstream text;
    text << std::ifstream(std::filesystem::path(ToNativePath(inFile.FullPath())), std::ios::binary).rdbuf();
    return text.str();
}

void Protect(const File& inFile) {
    std::filesystem::permissions(std::filesystem::path(ToNativePath(inFile.FullPath())), std::filesystem::perms(0444));
}

}  // namespace

TEST(FileSupport, PathsAreSplitAsTheyStand) {
    struct Case {
        UTF16String path, parent, name, title, extension;
    };
    for (const auto& [path, parent, name, title, extension] : std::vector<Case>{
             {u"/a/take.one.wav", u"/a", u"take.one.wav", u"take.one", u".wav"},
             {u"/take", u"/", u"take", u"take", u""},
             {u"/a//.hidden", u"/a", u".hidden", u".hidden", u""},
             {u"bare.wav", u"", u"bare.wav", u"bare", u".wav"},
             {u"", u"", u"", u"", u""},
             {u"C:\\odd", u"", u"C:\\odd", u"C:\\odd", u""},
         }) {
        const File file(path);
        EXPECT_EQ(file.FullPath(), path);
        EXPECT_EQ(file.Parent().FullPath(), parent);
        EXPECT_EQ(file.GetName(), name);
        EXPECT_EQ(file.GetTitle(), title);
        EXPECT_EQ(file.GetExtension(), extension);
    }
    EXPECT_EQ(Dir(u"/a/b//").FullPath(), u"/a/b");
    EXPECT_EQ(File(Dir(u"/"), u"x").FullPath(), u"/x");
    EXPECT_TRUE(Dir(u"/a").Parent().IsTopLevel());
    EXPECT_TRUE(Dir(u"a").Parent().IsTopLevel());
    EXPECT_FALSE(Dir(u"/a").IsTopLevel());
}

TEST(FileSupport, EveryNameOnDiskCanBeListedAndOpened) {
    test::TempFolder folder;
    // Latin-1, a cut sequence, an encoded surrogate, an overlong separator, beyond the last code point, and good UTF-8.
    const std::vector<UTF8String> names = {"caf\xE9",   "cut\xE2\x82",       "s\xED\xB2\x80",
                                           "o\xC0\xAF", "x\xF4\x90\x80\x80", "gr\xC3\xBC\xC3\x9F \xF0\x9F\x8E\xB5"};
    for (const auto& name : names) {
        EXPECT_EQ(ToNativePath(FromNativePath(name)), name);
        std::ofstream((folder.Path() / name).string()) << name;
    }
    const auto files = Dir(folder.Path().u16string()).GetFiles();
    ASSERT_EQ(files.size(), names.size());
    for (const auto& file : files) {
        EXPECT_EQ(Read(file), ToNativePath(file.GetName()));
        EXPECT_EQ(IPlatformByteStream(file).GetFile().FullPath(), file.FullPath());
    }
}

TEST(FileSupport, NoUnitTurnsIntoASeparatorOrCutsAPath) {
    EXPECT_EQ(ToNativePath({0xDC2F}).find('/'), UTF8String::npos);
    EXPECT_EQ(ToNativePath({0xDC00}).find('\0'), UTF8String::npos);
    test::TempFolder folder;
    File(folder / "victim").Create();
    File cut((folder / "victim") + UTF16String(1, u'\0') + u".tmp");
    EXPECT_FALSE(cut.Exists());
    EXPECT_THROW(cut.Delete(), file_exception);
    EXPECT_TRUE(File(folder / "victim").Exists());
}

TEST(FileSupport, NothingIsOverwrittenByARename) {
    test::TempFolder folder;
    File mine(folder / "mine"), theirs(folder / "theirs");
    Write(mine, "mine");
    Write(theirs, "theirs");
    EXPECT_THROW(mine.Rename(u"theirs"), file_exception);
    EXPECT_THROW(mine.Rename(u"../elsewhere"), file_exception);
    EXPECT_EQ(Read(theirs), "theirs");
    mine.Rename(u"free");
    EXPECT_EQ(mine.FullPath(), folder / "free");
    EXPECT_EQ(Read(mine), "mine");
}

TEST(FileSupport, ADriveThatCannotDoEverythingIsUsedAllTheSame) {
    test::TempFolder folder;
    const File target(folder / "take.wav");
    Write(target, "old");
    Write(File(folder / "taken"), "theirs");
    const std::vector<std::pair<unsigned, unsigned>> refusals{
        {SYS_fsync, EOPNOTSUPP}, {SYS_fchmod, EPERM}, {SYS_renameat2, EINVAL}, {SYS_link, EPERM}, {SYS_linkat, EPERM}};
    EXPECT_TRUE(test::RunOnPoorDrive(refusals, [&] {
        SafeSave save(target);
        Write(save.GetTempFile(), "new");
        EXPECT_NO_THROW(save.Commit());
        File file = target;
        EXPECT_THROW(file.Rename(u"taken"), file_exception);
        EXPECT_NO_THROW(file.Rename(u"free"));
    }));
    EXPECT_EQ(Read(File(folder / "free")), "new");
    EXPECT_EQ(Read(File(folder / "taken")), "theirs");
    EXPECT_EQ(Dir(folder.Path().u16string()).GetFiles().size(), 2u);
}

/// As some supervisors start programs. What these print would land in the file.
TEST(FileSupport, NoFileTakesThePlaceOfAStandardStream) {
    test::TempFolder folder;
    const File file(folder / "take");
    int kept[3];
    for (int stream = 0; stream < 3; ++stream) {
        kept[stream] = ::fcntl(stream, F_DUPFD_CLOEXEC, 3);
        ::close(stream);
    }
    File(file).Create();
    std::optional<OPlatformByteStream> writer(file);
    std::optional<IPlatformByteStream> reader(file);
    bool isFree = true;
    for (int stream = 0; stream < 3; ++stream) {
        isFree &= ::fcntl(stream, F_GETFD) < 0;
        ::dup2(kept[stream], stream);
        ::close(kept[stream]);
    }
    EXPECT_TRUE(isFree);
}

TEST(FileSupport, AProtectedFileIsLeftAlone) {
    test::TempFolder folder;
    File target(folder / "target"), source(folder / "source");
    Write(target, "precious");
    Write(source, "new");
    Protect(target);
    EXPECT_TRUE(target.IsReadOnly());
    EXPECT_THROW(target.Delete(), file_exception);
    EXPECT_THROW(target.Create(true), file_exception);
    EXPECT_THROW(source.Replace(target), file_exception);
    EXPECT_THROW(OPlatformByteStream{target}, file_exception);
    EXPECT_EQ(Read(target), "precious");
    EXPECT_EQ(Read(source), "new");
}

TEST(FileSupport, AStreamNeitherMakesNorEmptiesItsFile) {
    test::TempFolder folder;
    File file(folder / "take");
    EXPECT_THROW(OPlatformByteStream{file}, file_exception);
    EXPECT_THROW(IPlatformByteStream{file}, file_exception);
    EXPECT_THROW(IPlatformByteStream{File(folder.Path().u16string())}, file_exception);
    EXPECT_FALSE(file.Exists());
    Write(file, "0123456789");
    OPlatformByteStream out(file);
    out.CurPos(4);
    out.WriteBlock("xy", 2);
    out.Close();
    EXPECT_EQ(Read(file), "0123xy6789");

    IPlatformByteStream in(file);
    char bytes[8];
    in.CurPos(4);
    EXPECT_THROW(in.ReadBlock(bytes, 7), file_exception);  // one more than there are
    in.CurPos(4);
    in.ReadBlock(bytes, 6);
    EXPECT_EQ(std::string(bytes, 6), "xy6789");
}

TEST(FileSupport, AStreamWaitsForNoPipe) {
    test::TempFolder folder;
    ASSERT_EQ(::mkfifo((folder.Path() / "song.pkf").c_str(), 0600), 0);
    std::filesystem::create_symlink("/dev/zero", folder.Path() / "song.xmp");
    for (const char* name : {"song.pkf", "song.xmp"}) {
        EXPECT_THROW(IPlatformByteStream{File(folder / name)}, file_exception);
        EXPECT_THROW(OPlatformByteStream{File(folder / name)}, file_exception);
    }
}

TEST(FileSupport, ASaveUnderANameThatNobodyChoseLeavesAloneWhatALinkLeadsTo) {
    namespace fs = std::filesystem;
    test::TempFolder folder;
    const File letter(folder / "letter"), sidecar(folder / "song.xmp");
    Write(letter, "precious");
    Protect(letter);
    fs::create_symlink("letter", fs::path(sidecar.FullPath()));
    DeleteLink(sidecar);
    DeleteLink(letter);  // no link
    SafeSave save(sidecar);
    Write(save.GetTempFile(), "title");
    save.Commit();
    EXPECT_EQ(Read(letter), "precious");
    EXPECT_EQ(Read(sidecar), "title");
    EXPECT_FALSE(fs::is_symlink(fs::path(sidecar.FullPath())));
}

TEST(FileSupport, AnExclusiveWriterWaitsForNobodyAndSharesWithNobody) {
    test::TempFolder folder;
    File file(folder / "take");
    file.Create();
    {
        IPlatformByteStream reader(file);
        OPlatformByteStream writer(file);  // side by side
        EXPECT_THROW(OPlatformByteStream(file, kOpen_Exclusive), file_exception);
    }
    OPlatformByteStream exclusive(file, kOpen_Exclusive);
    EXPECT_THROW(IPlatformByteStream{file}, file_exception);
    exclusive.Close();
    EXPECT_NO_THROW(IPlatformByteStream{file});
}

TEST(FileSupport, ABufferedStreamWritesWhatWentIntoIt) {
    test::TempFolder folder;
    File file(folder / "data");
    file.Create();
    std::string expected;
    {
        OPlatformByteStream out(file);
        BufferedByteStream buffered(out, 10, 4);
        for (int piece = 0; piece < 20; ++piece) {
            const std::string text(static_cast<std::size_t>(piece), static_cast<char>('a' + piece));
            buffered.WriteBlock(text.data(), text.size());
            expected += text;
            EXPECT_EQ(buffered.CurPos(), static_cast<std::int64_t>(expected.size()));
        }
        buffered.CurPos(2);
        buffered.WriteBlock("##", 2);
    }
    expected.replace(2, 2, "##");
    EXPECT_EQ(Read(file), expected);
}

TEST(FileSupport, ABufferedStreamKeepsItsPlaceWhenTheDiskIsFull) {
    test::TempFolder folder;
    File file(folder / "data");
    file.Create();
    OPlatformByteStream out(file);
    BufferedByteStream buffered(out, 10, 1);
    {
        const test::FullDisk disk(3);
        buffered.WriteBlock("lost", 4);
        EXPECT_THROW(buffered.Flush(), file_exception);
        EXPECT_EQ(buffered.CurPos(), 0);
    }
    buffered.WriteBlock("again", 5);
    buffered.Flush();
    EXPECT_EQ(Read(file), "again");
}

TEST(FileSupport, ASafeSaveReplacesItsTargetOnlyWhenCommitted) {
    test::TempFolder folder;
    File target(folder / "take.wav");
    Write(target, "old");
    {
        SafeSave given(target);
        Write(given.GetTempFile(), "half");
    }
    EXPECT_EQ(Read(target), "old");
    SafeSave kept(target);
    EXPECT_THROW(kept.Commit(), file_exception);  // never written
    EXPECT_EQ(Read(target), "old");
    Write(kept.GetTempFile(), "new");
    kept.Commit();
    EXPECT_EQ(Read(target), "new");
    EXPECT_EQ(Dir(folder.Path().u16string()).GetFiles().size(), 1u);
}

/// After a crash its reader finds it by its name only.
TEST(FileSupport, AFileThatIsOpenedWhileTheDiskIsAtWorkIsNotReplaced) {
    struct ReaderMeanwhile : test::Disk {
        explicit ReaderMeanwhile(const File& inTarget) : target(inTarget) { Set(this); }
        ~ReaderMeanwhile() override { Set(nullptr); }
        int Sync(int inDescriptor) override {
            reader.emplace(target);
            return Disk::Sync(inDescriptor);
        }
        const File target;
        std::optional<IPlatformByteStream> reader;
    };
    test::TempFolder folder;
    const File target(folder / "take.wav");
    Write(target, "old");
    SafeSave save(target);
    Write(save.GetTempFile(), "new");
    {
        const ReaderMeanwhile disk(target);
        EXPECT_THROW(ReplaceUnlessOpen(save.GetTempFile(), target), file_exception);
    }
    EXPECT_EQ(Read(target), "old");
    ReplaceUnlessOpen(save.GetTempFile(), target);
    EXPECT_EQ(Read(target), "new");
}

TEST(FileSupportThreads, AFileOpensWhileOthersSaveOverIt) {
    test::TempFolder folder;
    const File target(folder / "take.wav"), next(folder / "next.wav");
    Write(target, "old");
    std::atomic<bool> isOver{false};
    std::thread others([&] {
        while (!isOver) {
            Write(next, "new");
            std::filesystem::rename(ToNativePath(next.FullPath()), ToNativePath(target.FullPath()));
        }
    });
    for (int i = 0; i < 3000; ++i) EXPECT_NO_THROW(IPlatformByteStream{target});
    isOver = true;
    others.join();
}

TEST(FileSupport, AFreeNameCountsUpBeforeTheExtension) {
    test::TempFolder folder;
    EXPECT_EQ(FileUtils::UniqueFileName(folder / "a.xml"), folder / "a.xml");
    File(folder / "a.xml").Create();
    Dir(folder / "a 2.xml").Create();
    EXPECT_EQ(FileUtils::UniqueFileName(folder / "a.xml"), folder / "a 3.xml");
}

TEST(FileSupport, FreeNamesAreOnesThatADiskTakes) {
    test::TempFolder folder;
    std::u16string chinese, emoji;
    for (int i = 0; i < 83; ++i) chinese += u"\u4E2D";
    for (int i = 0; i < 70; ++i) emoji += u"\U0001F3B5";
    for (const std::u16string& name :
         {chinese + u".wav", emoji, u"Dr. " + std::u16string(247, u'x'), std::u16string(300, u'a') + u".wav"}) {
        for (int i = 0; i < 3; ++i) {
            File take(FileUtils::UniqueFileName(Dir(folder.Path().u16string()).FullPath() + u"/" + name));
            EXPECT_FALSE(take.Exists());
            EXPECT_NO_THROW(take.Create());
            EXPECT_EQ(FromNativePath(ToNativePath(take.GetName())), take.GetName()) << "half a character";
            File temporary = SafeSave(take).GetTempFile();
            EXPECT_NO_THROW(temporary.Create());
            EXPECT_LE(ToNativePath(temporary.GetName()).size(), 143u) << "too long for encrypted folders";
        }
    }
    EXPECT_EQ(Dir(folder.Path().u16string()).GetFiles().size(), 24u);
}

TEST(FileSupport, WhatKilledSavesLeftIsDeletedAtTheNextSave) {
    test::TempFolder folder;
    const File target(folder / "take.wav"), other(folder / "take 2.wav");
    const auto leave = [](const File& inTarget) {
        SafeSave save(inTarget);
        File temporary = save.GetTempFile();
        temporary.Create();
        save.LeaveTempFile();
        return temporary;
    };
    SafeSave save(target);
    const File left = leave(target), leftBehindIt = leave(left), held = leave(target), ofOther = leave(other);
    const IPlatformByteStream holder(held);
    File(save.GetTempFile()).Create();
    DeleteLeftoversOfSaves(target);
    EXPECT_FALSE(left.Exists() || leftBehindIt.Exists());
    EXPECT_TRUE(save.GetTempFile().Exists() && held.Exists() && ofOther.Exists());
}

TEST(FileSupport, WhatASaveLeavesOnAStickThatIsPulledOutIsDeletedAtTheNextOne) {
    test::TempFolder folder;
    const std::filesystem::path stick = folder.Path() / "stick", away = folder.Path() / "away";
    std::filesystem::create_directory(stick);
    const File target(folder / "stick/take.wav");
    {
        const SafeSave save(target);
        Write(save.GetTempFile(), "half");
        std::filesystem::rename(stick, away);
    }
    std::filesystem::rename(away, stick);
    EXPECT_FALSE(std::filesystem::is_empty(stick));
    const SafeSave next(target);
    EXPECT_TRUE(std::filesystem::is_empty(stick));
}

/// Not all file systems know files without a name.
TEST(FileSupport, NothingStaysOfATrialWhateverTheFileSystemAndWhoeverIsKilled) {
    struct Drive : test::Disk {
        Drive() { Set(this); }
        ~Drive() override { Set(nullptr); }
        int CreateWithoutName(const char* inFolder) override {
            if (knowsNameless) return KillIfAsked(Disk::CreateWithoutName(inFolder));
            errno = EOPNOTSUPP;
            return -1;
        }
        int Create(const char* inPath, int inFlags, mode_t inRights) override {
            return KillIfAsked(Disk::Create(inPath, inFlags, inRights));
        }
        int KillIfAsked(int inDescriptor) const {
            if (kills) ::raise(SIGKILL);
            return inDescriptor;
        }
        bool knowsNameless = false, kills = false;
    };
    Drive drive;
    const auto tryIn = [&](const std::string& inKindAndFolder) {
        drive.knowsNameless = inKindAndFolder[0] == '1';
        return TryNewFile(Dir(FromNativePath(inKindAndFolder.substr(1))));
    };
    if (test::ChildProcess::IsInside()) {
        drive.kills = true;
        tryIn(test::ChildProcess::Argument());
    }
    const test::TempFolder folder;
    for (const char* const kind : {"0", "1"}) {
        const std::string argument = kind + folder.Path().string();
        EXPECT_FALSE(test::ChildProcess(argument).Succeeds());
        EXPECT_EQ(std::filesystem::is_empty(folder.Path()), *kind == '1');
        const NewFile made = tryIn(argument);
        EXPECT_EQ(made.error, 0);
        EXPECT_EQ(made.owner, ::geteuid());
        EXPECT_TRUE(std::filesystem::is_empty(folder.Path()));
    }
    EXPECT_EQ(TryNewFile(Dir(folder / "missing")).error, ENOENT);
}

TEST(FileSupport, AVolumeIsFoundForFilesThatAreStillToBeWritten) {
    test::TempFolder folder;
    const auto volume = FileUtils::GetVolume(folder / "new folder/new file");
    EXPECT_EQ(volume.root, FileUtils::GetVolume(folder.Path().u16string()).root);
    EXPECT_EQ(volume.root.back(), u'/');
    EXPECT_GT(volume.size, 0u);
    EXPECT_LE(volume.free, volume.size);
    EXPECT_FALSE(FileUtils::GetVolume(u"/proc/self").isRemote);
    EXPECT_EQ(FileUtils::GetVolume(u"/proc/self").root, u"/proc/");
    EXPECT_THROW(FileUtils::GetVolumeFreeSpace(u""), file_exception);

    test::TestVolume small(folder.Path().u16string(), 1000);
    small.SetFree(12);
    EXPECT_EQ(FileUtils::GetVolumeFreeSpace(folder / "x"), 12u);
    EXPECT_EQ(FileUtils::GetVolumeSize(folder / "x"), 1000u);
    EXPECT_EQ(FileUtils::GetVolume(u"/proc/self").root, u"/proc/");  // the others stay real
}

TEST(FileSupport, TheHostSaysWhereCommonFoldersAre) {
    test::TempFolder folder;
    EXPECT_TRUE(Dir::AppDir().Exists());
    const Dir mine(folder.Path().u16string());
    commondirs::Set(commondirs::kAppDir, mine);
    EXPECT_NE(commondirs::PluginsDir().Parent(), mine) << "the library's own stand in for those that are missing";
    Dir(mine, u"Plug-Ins").Create();
    EXPECT_EQ(commondirs::PluginsDir(), Dir(mine, u"Plug-Ins"));
    commondirs::Set(commondirs::kPluginsDir, mine);
    EXPECT_EQ(commondirs::PluginsDir(), mine);
    commondirs::Set(commondirs::kPluginsDir, {});
    commondirs::Set(commondirs::kAppDir, {});
    EXPECT_NE(Dir::AppDir(), mine);
}
