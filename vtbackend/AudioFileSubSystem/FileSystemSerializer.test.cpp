#include "vtbackend/AudioFileSubSystem/FileSystemSerializer.h"

#include "support/AudioStore.h"
#include "support/Disk.h"
#include "support/FullDisk.h"
#include "support/ManualClock.h"
#include "support/NoMemory.h"
#include "support/TempFolder.h"
#include "support/TestDrive.h"
#include "support/WaveFile.h"
#include "vtbackend/AudioFileSubSystem/BlockTable.h"
#include "vtbackend/AudioFileSubSystem/BlockTableRepair.h"
#include "vtbackend/AudioFileSubSystem/RecoveryFileReader.h"
#include "vtbackend/AudioFileSubSystem/RecoveryFileWriter.h"
#include "vtbackend/core/AppConstants.h"
#include "vtbackend/layers/vidavad/Debug.h"
#include "vtbackend/layers/vidavad/Text.h"

#include <gmock/gmock.h>

#include <csignal>
#include <functional>
#include <optional>
#include <thread>

#include <sys/resource.h>

using namespace vtb::afs;
using vidavad::filesupport::Dir;
using vidavad::filesupport::File;
using vidavad::proplist::PropList;

namespace {

std::u16string MakePath(const std::u16string& inFolder, const char16_t* inEnd) {
    using vtb::AppConstants;
    return inFolder + u"/" + AppConstants::GetAppName() +
           AppConstants::GetMajorVersion(AppConstants::kVersionType_Number) + inEnd;
}
std::u16string BlockTablePath(const std::u16string& inFolder) {
    return MakePath(inFolder, u"BlockRecovery");
}
std::u16string SettingsPath(const std::u16string& inFolder) {
    return MakePath(inFolder, u"SettingsRecovery.xml");
}

std::u16string GetPage() {
    vidavad::UTF16StringStream page;
    vidavad::debug::WriteDebugMonitorPage("vtb.FileSystemSerializer", page);
    return page.str();
}

std::vector<std::uint32_t> ReadWords(const std::u16string& inPath) {
    const test::Bytes bytes = test::ReadFile(inPath);
    std::vector<std::uint32_t> words(bytes.size() / 4);
    std::memcpy(words.data(), bytes.data(), words.size() * 4);
    return words;
}

}  // namespace

TEST(FileSystemSerializer, ManyChangesAreWrittenAtOnceAndInTheFilesOwnOrder) {
    test::TempFolder folder;
    test::ManualClock clock;
    FileSystemSerializer serializer;
    const std::u16string path = folder.Path().u16string();
    serializer.Initialize(path);
    const test::Bytes number = test::ReadFile(BlockTablePath(path));
    for (std::uint32_t i = 1; i <= 3; ++i) {
        VirtualAudioBlock block;
        block.byteCount = 10 + i;
        block.sourceBlock = 20 + i;
        block.sourceIndex = 30 + i;
        block.flags = kBlock_InUse;
        block.next = i + 1;
        serializer.UpdateBlock(i, block);
    }
    serializer.UpdateBlockListIndexes(7, 9);
    EXPECT_EQ(test::ReadFile(BlockTablePath(path)), number);
    EXPECT_TRUE(GetPage().starts_with(u"Is Set to Flush:  True\r\nFlush Executor Thread Count:  "));
    clock.Advance(std::chrono::seconds(1));
    while (GetPage().starts_with(u"Is Set to Flush:  True")) std::this_thread::yield();

    const auto words = ReadWords(BlockTablePath(path));
    ASSERT_EQ(words.size(), 2u + 4 * 5);
    EXPECT_THAT(std::vector(words.begin() + 7, words.begin() + 12), testing::ElementsAre(31, 21, 11, 4, 2));
    EXPECT_THAT(std::vector(words.begin(), words.begin() + 2), testing::ElementsAre(7, 9));

    auto bytes = test::ReadFile(BlockTablePath(path));
    EXPECT_TRUE(std::equal(number.begin() + 8, number.end(), bytes.begin() + 8));
    bytes.resize(bytes.size() + 7);
    test::WriteFile(BlockTablePath(path), bytes);
    EXPECT_EQ(serializer.GetRecoveredBlockCount(), 4u);

    serializer.Terminate();
    serializer.UpdateBlockListIndexes(1, 1);
    EXPECT_TRUE(FileSystemSerializer::GetRecoveryFilePaths(path).empty());
}

TEST(FileSystemSerializer, WritesWhileChangesKeepPouringIn) {
    test::TempFolder folder;
    test::ManualClock clock;
    FileSystemSerializer serializer;
    const std::u16string path = folder.Path().u16string();
    serializer.Initialize(path);
    for (BlockIndex next = 0; File(BlockTablePath(path)).Size() < 100; clock.Advance(std::chrono::seconds(1)))
        for (const BlockIndex end = next + 5000; next < end; ++next) serializer.UpdateBlock(next, VirtualAudioBlock());
}

TEST(FileSystemSerializer, WhatAFullDiskRefusedIsWrittenWithoutAnotherChange) {
    test::TempFolder folder;
    test::ManualClock clock;
    FileSystemSerializer serializer;
    serializer.Initialize(folder.Path().u16string());
    BlockTable table;
    ASSERT_TRUE(table.Grow());
    const std::uint32_t count = table.GetCount();
    serializer.UpdateBlocks(0, count, table);
    EXPECT_EQ(serializer.FlushBlockList(), Answer::kThere);
    {
        const test::FullDisk disk(0);
        EXPECT_FALSE(serializer.WriteFileListRecovery());
        EXPECT_FALSE(serializer.WriteSettingsRecovery());
        serializer.UpdateBlock(count, VirtualAudioBlock());
        EXPECT_EQ(serializer.FlushBlockList(), Answer::kRefused);
    }
    EXPECT_EQ(serializer.GetRecoveredBlockCount(), count);
    test::FlushRecoveryFiles(clock);
    EXPECT_EQ(serializer.GetRecoveredBlockCount(), count + 1);
    EXPECT_TRUE(FileSystemSerializer::HasRecoveryFiles(folder.Path().u16string()));
}

/// The block table tells of audio in files that only the list names.
/// The place of the new file may still be another one's in the list on the disk.
TEST(FileSystemSerializer, WhileTheDiskIsFullTheTableTellsNothingOfANewFileNorOfACopyInIt) {
    test::TempFolder folder;
    test::ManualClock clock;
    FileSystemSerializer serializer;
    const std::u16string path = folder.Path().u16string();
    serializer.Initialize(path);
    BlockTable table;
    ASSERT_TRUE(table.Grow());
    serializer.UpdateBlocks(0, table.GetCount(), table);
    ASSERT_EQ(serializer.FlushBlockList(), Answer::kThere);

    test::TestDrive disk(folder.Path());
    disk.SetFull(true);
    serializer.GetFileListRecoveryData()->SetValue("File_7", 1);
    serializer.WriteFileListRecoverySoon(7);
    VirtualAudioBlock block;
    block.flags = kBlock_InUse;
    block.byteCount = 10;
    block.sourceIndex = 7;
    serializer.AddCopy({7, 1}, {7, 1});
    for (const BlockIndex index : {1, 2}) {
        block.sourceBlock = index;
        serializer.UpdateBlock(index, block);
    }
    const auto getByteCounts = [&] {
        const auto words = ReadWords(BlockTablePath(path));
        return std::vector{words.at(9), words.at(14)};
    };
    EXPECT_EQ(serializer.FlushBlockList(), Answer::kRefused);
    EXPECT_THAT(getByteCounts(), testing::ElementsAre(0, 0));
    disk.SetFull(false);
    EXPECT_EQ(serializer.FlushBlockList(), Answer::kThere);
    EXPECT_THAT(getByteCounts(), testing::ElementsAre(10, 10));
}

/// Who records while nothing else is free gets the place of what was closed just now.
TEST(FileSystemSerializer, WhatTheDiskHasNotTakenYetIsAGapAndNotTheAudioOfTheLastOwner) {
    test::TempFolder folder;
    test::ManualClock clock;
    UnwrittenAudio unwritten;
    FileSystemSerializer serializer([&] { return unwritten; });
    serializer.Initialize(folder.Path().u16string());
    const auto record = [&](std::uint32_t inFlags, std::uint32_t inBytes) {
        VirtualAudioBlock block;
        block.flags = inFlags;
        block.byteCount = inBytes;
        serializer.UpdateBlock(1, block);
    };
    const auto getByteCount = [&] {
        serializer.FlushBlockList();
        return ReadWords(BlockTablePath(folder.Path().u16string())).at(9);
    };
    record(kBlock_InUse, 10);
    EXPECT_EQ(getByteCount(), 10u);
    unwritten.Add({{}, {{0, 0}}, Answer::kRefused});
    record(kBlock_InUse, 20);
    EXPECT_EQ(getByteCount(), 10u) << "its own, as far as it was written";
    record(0, 0);
    for (const std::uint32_t bytes : {20, 30}) {
        record(kBlock_InUse, bytes);
        EXPECT_EQ(getByteCount(), 0u);
    }
    unwritten = {};
    EXPECT_EQ(getByteCount(), 30u);
}

TEST(FileSystemSerializer, AListThatFoundNoMemoryIsStillWrittenBeforeTheTable) {
    test::TempFolder folder;
    test::ManualClock clock;
    FileSystemSerializer serializer;
    const std::u16string path = folder.Path().u16string();
    serializer.Initialize(path);
    bool wasRefused = true;
    for (std::int32_t blocks = 0; wasRefused; ++blocks) {
        SCOPED_TRACE(blocks);
        serializer.GetFileListRecoveryData()->SetValue("File", blocks);
        serializer.WriteFileListRecoverySoon();
        {
            const test::NoMemory here(test::NoMemory::kThisThread, blocks, 1);
            serializer.FlushBlockList();
            wasRefused = here.HasRefused();
        }
        ASSERT_EQ(serializer.FlushBlockList(), Answer::kThere);
        std::int32_t written = -1;
        const RecoveryFileReader reader{File(MakePath(path, u"FileRecovery.xml"))};
        const PropList* const list = reader.GetRecoveryPropList();
        ASSERT_TRUE(list && list->GetValue("File", written));
        ASSERT_EQ(written, blocks);
    }
}

/// Two programs in one folder would lose the audio of both in a crash, and so would one that thinks it can't use any.
TEST(FileSystemSerializer, ProgramsThatStartAtTheSameTimeHaveFoldersOfTheirOwn) {
    struct OtherProgram : test::Disk {
        OtherProgram(const std::function<void()>& inAct, int inSteps) : act(inAct), steps(inSteps) { Set(this); }
        ~OtherProgram() override { Set(nullptr); }
        int Create(const char* inPath, int inFlags, mode_t inRights) override {
            if (steps-- == 0) act();
            const int file = Disk::Create(inPath, inFlags, inRights);
            if (steps-- == 0) act();
            return file;
        }
        int Remove(const char* inPath) override {
            if (steps-- == 0) act();
            return Disk::Remove(inPath);
        }
        const std::function<void()> act;
        int steps;
    };
    const test::ManualClock clock;
    for (const bool isOtherEnding : {false, true}) {
        for (int steps = 0, stepsLeft = -1; stepsLeft < 0; ++steps) {
            SCOPED_TRACE(testing::Message() << (isOtherEnding ? "ends" : "starts") << " at step " << steps);
            const test::TempFolder folder;
            const std::u16string path = folder.Path().u16string();
            const auto start = [&](FileSystemSerializer& ioProgram) {
                return ioProgram.Initialize(path) ? ioProgram.AreOnDiskWithAudio(0) : std::optional<bool>();
            };
            FileSystemSerializer program, other;
            std::optional<bool> hasOther;
            if (isOtherEnding) start(other);
            const auto act = [&] { isOtherEnding ? other.Terminate() : void(hasOther = start(other)); };
            OtherProgram disk(act, steps);
            const std::optional<bool> has = start(program);
            stepsLeft = disk.steps;
            EXPECT_TRUE(has.value_or(true) && hasOther.value_or(true)) << "one would lose all";
            EXPECT_FALSE(has && hasOther) << "they share one";
        }
    }
}

TEST(RecoveryFile, OnlyOneWithItsTokenIsRead) {
    test::TempFolder folder;
    RecoveryFileWriter writer(Dir(folder.Path().u16string()), u"Notes");
    writer.GetRecoveryPropList(false)->SetValue("Answer", std::int32_t{42});
    ASSERT_TRUE(writer.WriteRecoveryDataToFile());
    const auto files = Dir(folder.Path().u16string()).GetFiles();
    ASSERT_EQ(files.size(), 1u);
    EXPECT_TRUE(RecoveryFileReader::IsRecoveryFile(files[0]));
    EXPECT_FALSE(RecoveryFileReader::IsRecoveryFile(File(SettingsPath(u"/"))));

    std::int32_t answer = 0;
    const RecoveryFileReader reader(files[0]);
    ASSERT_TRUE(reader.GetRecoveryPropList());
    EXPECT_TRUE(reader.GetRecoveryPropList()->GetValue("Answer", answer));
    EXPECT_EQ(reader.GetTypeIdentifier(), u"Notes");

    for (const char* token : {"77Token", "77Token77", ""}) {
        PropList list;
        vidavad::proplist::utils::LoadPropList(files[0], list);
        list.SetValue("RecoveryFileToken", token);
        const File damaged(folder / "damaged.xml");
        vidavad::proplist::utils::SavePropList(damaged, list);
        EXPECT_FALSE(RecoveryFileReader(damaged).GetRecoveryPropList());
    }
    for (const std::uint32_t version : {1, 2}) {
        PropList list;
        vidavad::proplist::utils::LoadPropList(files[0], list);
        list.SetValue("Version", version);
        vidavad::proplist::utils::SavePropList(files[0], list);
        EXPECT_EQ(RecoveryFileReader(files[0]).GetRecoveryPropList() != nullptr, version == 1);
    }
    writer.AllDone();
    EXPECT_FALSE(files[0].Exists());
}

TEST(RecoveryFile, OneThatCannotBeReplacedLeavesNothingBesideIt) {
    test::TempFolder folder;
    RecoveryFileWriter writer(File(folder / "notes.xml"), u"Notes");
    ASSERT_TRUE(writer.WriteRecoveryDataToFile());
    std::filesystem::permissions(folder.Path() / "notes.xml", std::filesystem::perms(0444));
    for (int i = 0; i < 2; ++i) EXPECT_FALSE(writer.WriteRecoveryDataToFile());
    EXPECT_EQ(Dir(folder.Path().u16string()).GetFiles().size(), 1u);
}

TEST(RecoveryFile, ACrashWhileItIsFirstWrittenLeavesNone) {
    test::TempFolder folder;
    RecoveryFileWriter writer(File(folder / "notes.xml"), u"Notes");
    writer.GetRecoveryPropList(false)->SetValue("Text", vidavad::UTF16String(100000, u'x'));
    const auto writeUntilKilled = [&] {
        const rlimit limit{10000, 10000};  // a file that grows beyond it ends the process
        std::signal(SIGXFSZ, SIG_DFL);
        setrlimit(RLIMIT_FSIZE, &limit);
        writer.WriteRecoveryDataToFile();
    };
    EXPECT_EXIT(writeUntilKilled(), testing::KilledBySignal(SIGXFSZ), "");
    EXPECT_FALSE(File(folder / "notes.xml").Exists());
}

/// Records from before and after the last change stand side by side when a process is killed while they are written.
TEST(BlockTableRepair, TheListsNeverOfferWhatAFileUses) {
    const auto getTempFileSize = [](SourceIndex inSource) {
        return inSource == 0 ? std::int64_t{4 * 61440} : kNoTempFile;
    };
    const auto set = [](BlockTable& ioTable, BlockIndex i, std::uint32_t flags, std::uint32_t place, BlockIndex next) {
        VirtualAudioBlock& block = ioTable.At(i);
        block.flags = flags;
        block.sourceBlock = place;
        block.byteCount = 1000000;
        block.next = next;
    };
    struct Case {
        const char* name;
        FreeListHeads heads;
        std::function<void(BlockTable&)> damage;
    };
    const Case cases[] = {
        {"an old head leads into a file", {4, 2}, [](BlockTable&) {}},
        {"a list in a circle", {4, 5}, [&](BlockTable& t) { set(t, 6, kBlock_Free, 0, 5); }},
        {"a position that is also in a file", {4, 5}, [&](BlockTable& t) { set(t, 4, 0, 1, 0); }},
        {"a list beyond the table", {4, 0xFFFFFFF0}, [](BlockTable&) {}},
        {"a list that goes on beyond the table", {4, 5}, [&](BlockTable& t) { set(t, 4, 0, 3, t.GetCount()); }},
        {"a block beyond any file", {4, 5}, [&](BlockTable& t) { set(t, 2, kBlock_InUse, 0xFFFFFFF0, 3); }},
        {"a free position beyond any file", {4, 5}, [&](BlockTable& t) { set(t, 4, 0, 0xFFFFFFF0, 0); }},
        {"free and in use at once", {4, 5}, [&](BlockTable& t) { set(t, 5, kBlock_Free | kBlock_InUse, 1, 6); }},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.name);
        BlockTable table;
        ASSERT_TRUE(table.Grow());
        set(table, 1, kBlock_InUse, 0, 2);
        set(table, 2, kBlock_InUse, 1, 3);
        set(table, 3, kBlock_InUse, 2, 0);
        set(table, 4, 0, 3, 0);
        for (BlockIndex i = 5; i < table.GetCount(); ++i)
            set(table, i, kBlock_Free, 0, i + 1 < table.GetCount() ? i + 1 : 0);
        c.damage(table);

        const FreeListHeads heads = RepairBlockTable(table, c.heads, 61440, getTempFileSize);
        std::uint32_t found = 0;
        for (const BlockIndex head : {heads.valid, heads.empty}) {
            for (BlockIndex i = head; i != kNoBlock && found < table.GetCount(); i = table.At(i).next, ++found) {
                ASSERT_GT(i, 3u);
                ASSERT_FALSE(table.At(i).Is(kBlock_InUse));
                ASSERT_LT(table.At(i).sourceBlock, 4u);
            }
        }
        EXPECT_EQ(found, table.GetCount() - 4);
        EXPECT_EQ(table.At(1).next, 2u);
        EXPECT_LT(table.At(2).sourceBlock, 4u);
        EXPECT_EQ(table.At(1).byteCount, 61440u);
    }
}
