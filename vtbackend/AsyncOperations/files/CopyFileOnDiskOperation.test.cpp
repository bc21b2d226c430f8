/*
 * Runs CopyFileOnDiskOperation on files in a store and looks at its status, its error and what
 * lies in the folder afterwards. The tests that copy write a source first, call
 * ProcessStart(true), which must be over when it returns, and then compare the bytes of the
 * target. They also hold the operation to leaving an old target alone when it stops, to taking
 * metadata along in an .xmp file beside the song, and to not following links into other files.
 * Several expect an exact folder listing, so that a temporary file left behind makes them fail.
 */
#include "vtbackend/AsyncOperations/files/CopyFileOnDiskOperation.h"

#include "support/FullDisk.h"
#include "support/MediaStore.h"
#include "support/WaveFile.h"
#include "support/WorkingFolder.h"
#include "vtbackend/AsyncOperations/files/FileReplacement.h"
#include "vtbackend/metadata/XmpMetadata.h"

#include <gmock/gmock.h>

#include <filesystem>

using namespace vtb;
using test::Bytes;
using testing::ElementsAre;
using vidavad::filesupport::File;

namespace {

// GoogleTest builds a new fixture for each test. The two paths are made from the store, so it has
// to stay declared before them.
struct CopyFile : testing::Test {
    using Operation = boost::intrusive_ptr<CopyFileOnDiskOperation>;

    Operation Make(const boost::intrusive_ptr<XmpMetadata>& inMetadata = {}) const {
        return new CopyFileOnDiskOperation(u"", u"", File(source), File(target), inMetadata, 0);
    }

    const test::MediaStore store;
    const std::u16string source = store / "source.raw", target = store / "copy.raw";
};

// The expected percentages show that copying itself fills 99 percent and the finished replacement
// the rest. At 65537 bytes the first report comes after 65536 of them, at about 98.9985, and the
// single byte left over brings no report of its own.
TEST_F(CopyFile, EverySizeArrivesWhole) {
    const std::pair<std::size_t, std::vector<float>> cases[] = {
        {0, {100}}, {65536, {99, 100}}, {65537, {65536 * 99.0f / 65537, 100}}};
    for (const auto& [size, percents] : cases) {
        SCOPED_TRACE(size);
        Bytes bytes(size);
        // Neighbors mostly differ, as in 0, 0, 1, 2 for the first four bytes, so a lost or shifted
        // byte shows in the comparison.
        for (std::size_t i = 0; i < size; ++i) bytes[i] = static_cast<std::uint8_t>(i * 7 >> 3);
        test::WriteFile(source, bytes);
        const Operation operation = Make();
        // The index is that of the last report, the one of 100 percent: a cancel from there must
        // still end as Completed.
        const test::ProgressWatch watch(*operation,
                                        static_cast<int>(percents.size()) - 1);  // a cancel that is too late
        operation->ProcessStart(true);
        EXPECT_EQ(operation->GetOperationStatus(), AsyncOperation::Completed);
        EXPECT_THAT(watch.percents, testing::Pointwise(testing::FloatEq(), percents));
        EXPECT_TRUE(test::ReadFile(target) == bytes);
    }
}

TEST_F(CopyFile, WhatStopsItLeavesTheTarget) {
    test::WriteFile(source, Bytes(200000, 1));
    test::WriteFile(target, {1, 2, 3});
    // An empty reason stands for a cancel, with status Canceled and error code 0. Any other reason
    // must be part of the error text, with status Failed and code -1. HasSubstr accepts every text
    // for an empty reason.
    const auto check = [&](const Operation& inOperation, const char* inReason) {
        inOperation->ProcessStart(true);
        EXPECT_EQ(inOperation->GetOperationStatus(), *inReason ? AsyncOperation::Failed : AsyncOperation::Canceled);
        EXPECT_EQ(inOperation->GetOperationError().GetErrorCode(), *inReason ? -1 : 0);
        EXPECT_THAT(vidavad::utility::UTF16to8(inOperation->GetOperationError().GetErrorText()),
                    testing::HasSubstr(inReason));
    };
    {
        // The open stream lives to the end of the block, and so is closed again before the next
        // case.
        const vidavad::filesupport::IPlatformByteStream other{File(target)};
        check(Make(), "in use");
    }
    {
        // The source has twice as many bytes as are allowed here, so the copy breaks off midway.
        const test::FullDisk disk(100000);
        check(Make(), "File too large");
    }
    // The 200000 bytes make three blocks of 65536 and a rest of 3392, which gives the four calls,
    // 0 to 3.
    for (int call = 0; call < 4; ++call) {  // the last one comes when all is copied
        const Operation operation = Make();
        const test::ProgressWatch watch(*operation, call);
        check(operation, "");
    }
    // Six attempts have stopped by now: the three old bytes must still be there, and no temporary
    // file beside them.
    EXPECT_TRUE(test::ReadFile(target) == Bytes({1, 2, 3}));
    EXPECT_THAT(store.ListFiles(), ElementsAre("copy.raw", "source.raw"));
    check(new CopyFileOnDiskOperation(u"", u"", File(source), File(u"/missing/copy.raw")), "not writable");
    check(new CopyFileOnDiskOperation(u"", u"", File(store / "missing"), File(target)), "No such file");
}

// The source is replaced while it is being copied. The copy must still get the old bytes to the
// end, and the new ones must be in the source.
TEST_F(CopyFile, WhatIsCopiedMayBeSavedOver) {
    const Bytes before(200000, 1), after(70000, 2);
    const std::u16string newer = store / "newer.raw";
    test::WriteFile(source, before);
    test::WriteFile(newer, after);
    const Operation operation = Make();
    operation->ConnectToProgressChangedSignal([&](float, bool) {
        // The handler runs at every report, but the nested save is to happen once. Deleting the
        // newer file at its end is what makes later calls return here.
        if (!File(newer).Exists()) return;
        const Operation save(new CopyFileOnDiskOperation(u"", u"", File(newer), File(source)));
        save->ProcessStart(true);
        EXPECT_EQ(save->GetOperationError().GetErrorText(), u"");
        File(newer).Delete();
    });
    operation->ProcessStart(true);
    EXPECT_EQ(operation->GetOperationError().GetErrorText(), u"");
    EXPECT_TRUE(test::ReadFile(target) == before);
    EXPECT_TRUE(test::ReadFile(source) == after);
}

TEST_F(CopyFile, TwoAtATimeNeverWriteOneFile) {
    const std::filesystem::path folder = std::filesystem::path(source).parent_path();
    // The link leads to the folder it lies in, so both temporary paths below name one file in two
    // ways. Comparing paths as text would not notice.
    std::filesystem::create_directory_symlink(".", folder / "link");
    // Both must be alive at once: the first holds the wished name, and the second has to find
    // another.
    const FileReplacement first(File(target), {}, File(store / "copying.tmp")),
        second(File(store / "link/other.raw"), {}, File(store / "link/copying.tmp"));
    EXPECT_EQ(first.GetFile().GetName(), u"copying.tmp");
    EXPECT_NE(second.GetFile().GetName(), u"copying.tmp");
}

TEST_F(CopyFile, MayHaveABareName) {
    // Names without a folder are looked up in the working folder, which is the store here, so the
    // result can be read through the full path of the target.
    const test::WorkingFolder folder(std::filesystem::path(source).parent_path());
    test::WriteFile(u"source.raw", {1, 2, 3});
    const Operation operation(new CopyFileOnDiskOperation(u"", u"", File(u"source.raw"), File(u"copy.raw")));
    operation->ProcessStart(true);
    EXPECT_EQ(operation->GetOperationStatus(), AsyncOperation::Completed);
    EXPECT_TRUE(test::ReadFile(target) == Bytes({1, 2, 3}));
}

TEST_F(CopyFile, ItsMetadataGoAlong) {
    test::WriteFile(source, Bytes(100, 1));
    const boost::intrusive_ptr<XmpMetadata> metadata(new XmpMetadata);
    metadata->SetAudioTitle(u"Song");
    const Operation operation = Make(metadata);
    // Set after the operation was made, this title must not reach the file: the operation has to
    // keep a copy of the metadata, not the caller's object.
    metadata->SetAudioTitle(u"Later");
    operation->ProcessStart(true);
    EXPECT_EQ(operation->GetOperationStatus(), AsyncOperation::Completed);
    XmpMetadata copied;
    bool hasFailed = false;
    std::u16string title;
    EXPECT_TRUE(copied.ReadFromFile(target, hasFailed, true));
    copied.GetAudioTitle(title);
    EXPECT_EQ(title, u"Song");
    EXPECT_THAT(store.ListFiles(), ElementsAre("copy.raw", "copy.xmp", "source.raw"));
}

TEST_F(CopyFile, ALinkBesideItLeadsItsMetadataToNoOtherFile) {
    const std::filesystem::path letter = store / "letter", beside = store / "copy.xmp";
    test::WriteFile(letter.u16string(), {1, 2, 3});
    std::filesystem::create_symlink(letter, beside);
    test::WriteFile(source, Bytes(100, 1));
    const boost::intrusive_ptr<XmpMetadata> metadata(new XmpMetadata);
    metadata->SetAudioTitle(u"Song");
    Make(metadata)->ProcessStart(true);
    EXPECT_TRUE(test::ReadFile(letter.u16string()) == Bytes({1, 2, 3}));
    // The status of the path itself is asked for, since following a link would find the letter, a
    // regular file too.
    EXPECT_TRUE(std::filesystem::is_regular_file(std::filesystem::symlink_status(beside)));
}

TEST_F(CopyFile, ALinkThatCameWithTheSongHandsOnNoOtherFile) {
    test::WriteFile(store / "letter", {1, 2, 3});
    // The link is relative and the copy goes to the same folder, so a link copied along would also
    // lead to the letter, and exists below would find it.
    std::filesystem::create_symlink("letter", std::filesystem::path(store / "source.xmp"));
    test::WriteFile(source, Bytes(100, 1));
    const Operation copy = Make();
    copy->ProcessStart(true);
    EXPECT_EQ(copy->GetOperationStatus(), AsyncOperation::Completed);
    EXPECT_FALSE(std::filesystem::exists(store / "copy.xmp"));
}

TEST_F(CopyFile, HasNothingOfTheMetadataThatItsPlaceHadBefore) {
    // Gives an empty title when no metadata can be read.
    const auto getTitle = [&] {
        XmpMetadata copied;
        bool hasFailed = false;
        std::u16string title;
        if (copied.ReadFromFile(target, hasFailed, true)) copied.GetAudioTitle(title);
        return title;
    };
    const boost::intrusive_ptr<XmpMetadata> metadata(new XmpMetadata);
    metadata->SetAudioTitle(u"Old song");
    test::WriteFile(source, Bytes(100, 1));
    test::WriteFile(target, Bytes(100, 2));
    // Puts a copy.xmp beside the old target. It belongs to the song being replaced, so a copy
    // without metadata must remove it.
    ASSERT_TRUE(metadata->WriteToFile(target, 0, nullptr));
    Make()->ProcessStart(true);
    EXPECT_EQ(getTitle(), u"");
    EXPECT_THAT(store.ListFiles(), ElementsAre("copy.raw", "source.raw"));

    metadata->SetAudioTitle(u"New song");
    // Now the source has metadata beside it, and these must go along even though the operation was
    // given none.
    ASSERT_TRUE(metadata->WriteToFile(source, 0, nullptr));
    Make()->ProcessStart(true);
    EXPECT_EQ(getTitle(), u"New song");
    EXPECT_THAT(store.ListFiles(), ElementsAre("copy.raw", "copy.xmp", "source.raw", "source.xmp"));
}

}  // namespace
