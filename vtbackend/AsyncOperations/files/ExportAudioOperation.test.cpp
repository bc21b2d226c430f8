/*
 * Runs exports to their end on files in a folder made for the test and compares the bytes of the
 * target, the status, error and warnings of the operation and the list of files left in the
 * folder. A test opens or makes a document, fills a request with the parts it cares about, has an
 * operation made of it, may then change document, settings or disk, and calls ProcessStart. What
 * was saved is opened again and compared with the audio held in memory. A second fixture answers
 * the commands of a format from lambdas; the tests at the end run saves in worker threads while
 * their own thread pumps.
 */
#include "vtbackend/AsyncOperations/files/ExportAudioOperation.h"

#include "support/FullDisk.h"
#include "support/MediaStore.h"
#include "support/TestVolume.h"
#include "support/WaveFile.h"
#include "support/WorkingFolder.h"
#include "vtbackend/AsyncOperations/processing/CopyRenderOperation.h"
#include "vtbackend/AudioFileSubSystem/AudioFileSystem.h"
#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.h"
#include "vtbackend/core/PerformanceSettings.h"
#include "vtbackend/FerroHost/FerroAudioWriter.h"
#include "vtbackend/FerroHost/FerroFileWrapper.h"
#include "vtbackend/FerroHost/MediaReader.h"
#include "vtbackend/FerroHost/MedioraMediaReader.h"
#include "vtbackend/metadata/RiffMarkers.h"
#include "vtbackend/metadata/XmpMetadata.h"
#include "vtbackend/plugin/ferro.h"

#include <gmock/gmock.h>

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <optional>
#include <random>
#include <thread>

using namespace vtb;
using namespace zodedezezuriz;
using test::Bytes;
using test::operator+;
using test::ReadTitle;
using testing::ElementsAre;

namespace {

// The bit-for-bit test passes this and names no source, so that its audio goes through the writer.
// A copied file would have the same samples without proving anything of the encoding.
constexpr std::uint32_t kEncode = ExportConstants::kOptions_NoSavingOptimization;

// Google Test makes a new fixture for each test, so every test starts with its own store and with
// the generator at seed 1. The samples are therefore the same in every run, while two calls of
// MakeWave within one test give different ones, on which the tests about files changed by others
// rely.
struct ExportTest : testing::Test {
    /// A WAVE file with random samples.
    Bytes MakeWave(int inTag, int inChannels, int inRate, int inBits, std::size_t inFrames,
                   const Bytes& inChunks = {}) {
        // A frame takes channels * bits / 8 bytes: 2 channels of 24 bits make 6, so 200000 frames
        // become 1200000 bytes. With one channel of 8 bits and 70001 frames the count is odd,
        // which a RIFF chunk has to pad.
        Bytes samples(inFrames * static_cast<std::size_t>(inChannels * inBits / 8));
        for (std::uint8_t& byte : samples) byte = static_cast<std::uint8_t>(mRandom());
        // The further chunks come behind the samples. The first test counts back from the end of
        // the file to find its samples, so another order here would make it change the wrong
        // bytes.
        return test::MakeWave(test::MakeFormatChunk(inTag, inChannels, inRate, inBits) +
                              test::MakeChunk("data", samples) + inChunks);
    }
    // Takes the samples out by hand, without the reader of the application, so that a mistake made
    // alike in writing and reading can't hide. Gives an empty list when there is no data chunk.
    static Bytes GetSamples(const std::u16string& inPath) {
        const Bytes bytes = test::ReadFile(inPath);
        const std::string id = "data";
        // The first place with these four letters counts, whatever chunk it lies in. A test that
        // puts texts before the samples must keep the word out of them.
        const auto chunk = std::search(bytes.begin(), bytes.end(), id.begin(), id.end());
        // The id and the size take 8 bytes. When nothing was found the distance is 0, so this one
        // test covers both a file without the chunk and one that ends within its head.
        if (bytes.end() - chunk < 8) return {};
        // The size is little-endian: the bytes 0, 0, 4, 0 give 4 << 16 = 262144. The top byte is
        // widened before its shift, since a value from 128 up would not fit into an int once moved
        // by 24 bits.
        const std::int64_t size = chunk[4] | chunk[5] << 8 | chunk[6] << 16 | std::int64_t{chunk[7]} << 24;
        // A size larger than the rest of the file is cut to that rest, so that the end never lies
        // behind the last byte.
        return {chunk + 8, chunk + 8 + std::min<std::int64_t>(size, bytes.end() - chunk - 8)};
    }
    static boost::intrusive_ptr<XmpMetadata> MakeMetadata(const std::u16string& inTitle) {
        const boost::intrusive_ptr<XmpMetadata> metadata(new XmpMetadata);
        metadata->SetAudioTitle(inTitle);
        return metadata;
    }

    test::MediaStore store;
    std::mt19937 mRandom{1};
};

// Each case is saved over the very file that it was opened from, under the same name as the case
// before. The samples, a chunk of an unknown kind, a new marker and a new title all have to be
// found in the result.
TEST_F(ExportTest, WhatWasOpenedIsSavedBitForBitWithEverythingInIt) {
    const std::u16string path = store / "take.wav";
    // Tag 1 stands for integer samples and tag 3 for floats. The cases go to the edges: an odd
    // number of bytes, 32 channels, a rate of ten million, and a single frame.
    const struct {
        int tag, channels, rate, bits;
        std::size_t frames;
        bool isInPlace;
    } cases[] = {
        {1, 1, 8000, 8, 70001, false},   {1, 2, 44100, 16, 65536, true},  {1, 2, 48000, 24, 200000, true},
        {1, 6, 96000, 24, 1000, false},  {1, 32, 192000, 16, 500, false}, {3, 2, 88200, 32, 131072, false},
        {3, 1, 10000000, 32, 10, false}, {1, 2, 48000, 16, 1, true},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.channels << " channels of " << c.bits << " bits at " << c.rate);
        Bytes file = MakeWave(c.tag, c.channels, c.rate, c.bits, c.frames, test::MakeChunk("abcd", {'x', 'y', 'z'}));
        // The chunk behind the samples takes 12 bytes: 8 for its head, 3 letters and 1 to pad. The
        // samples thus begin 12 + 4 * frames * channels before the end, and + 3 leads to the top
        // byte of the first little-endian float. With 0x3E there each value lies from 0.125 up to
        // just below 0.5, whatever the other bytes are, so none is infinite, no number at all or
        // too loud.
        if (c.tag == 3)  // no floats that would change on their way
            for (std::size_t i = file.size() - 12 - 4 * c.frames * static_cast<std::size_t>(c.channels) + 3;
                 i < file.size() - 12; i += 4)
                file[i] = 0x3E;
        test::WriteFile(path, file);
        const Bytes samples = GetSamples(path);
        test::OpenedMedia take = test::Open(store.host, path, c.isInPlace);

        // The chunks are taken from the settings, given the marker and put back, so that the
        // unknown chunk of the file and the marker travel in one list. The marker stands at frame
        // 1 with length 0, which for the case of a single frame is the very end of the audio.
        FerroAudioFileSettings::MetadataList chunks;
        take.settings->GetMetadata(chunks);
        const Marker::Ptr marker(new Marker(u"Here", kMarkerType_Cue, 1, 0, u""));
        InsertMarkersIntoRiffData(chunks, {marker}, {});
        take.settings->SetMetadata(chunks);

        const test::ExportPtr save = test::MakeOperation(store.host, {.document = take.document,
                                                                      .settings = take.settings,
                                                                      .openedFrom = path,
                                                                      .target = path,
                                                                      .metadata = MakeMetadata(u"Song"),
                                                                      .options = kEncode,
                                                                      .type = ExportConstants::kExportType_Save});
        save->ProcessStart(true);
        EXPECT_EQ(save->GetOperationStatus(), AsyncOperation::Completed);
        EXPECT_EQ(save->GetOperationError().GetErrorText(), u"");
        EXPECT_EQ(save->GetWarningText(), u"");
        EXPECT_TRUE(save->DidSaveComplete());
        // Compared as whole lists within EXPECT_TRUE: a difference is told as a plain failure,
        // without printing a million bytes.
        EXPECT_TRUE(GetSamples(path) == samples);
        EXPECT_EQ(ReadTitle(path), u"Song");

        const test::OpenedMedia again = test::Open(store.host, path);
        EXPECT_EQ(again.settings->GetAudioFormat(), take.settings->GetAudioFormat());
        // The wrapper has to live until the last ReadBytes below. The file is opened by the WAVE
        // handler named here, and so its chunks come as that handler gives them.
        FerroFileWrapper opened;  // the chunks are read from the open file
        ASSERT_TRUE(store.host.OpenFile(path, FerroHost::GetNativeHandlerID(FerroHost::kNativePlugin_Wave), opened));
        boost::intrusive_ptr<FerroAudioFileSettings> settings;
        opened.GetSettings(settings);
        settings->GetMetadata(chunks);
        std::vector<Marker::Ptr> markers;
        std::vector<PlayListItem::Ptr> items;
        ExtractMarkersFromRiffData(chunks, markers, items);
        ASSERT_EQ(markers.size(), 1u);
        EXPECT_EQ(markers[0]->GetName(), u"Here");
        // The unknown chunk must be there once: 0 would mean that it was lost, 2 that it was
        // written both from the settings and from the old file. Its 11 bytes are the id, the size
        // 3 in four bytes and the three letters; the length is given because the text has zeros in
        // it.
        EXPECT_EQ(std::count_if(chunks.begin(), chunks.end(),
                                [](const auto& inChunk) {
                                    std::string bytes(inChunk->GetSize(), ' ');
                                    inChunk->ReadBytes(0, static_cast<std::int64_t>(bytes.size()), bytes.data());
                                    return bytes == std::string("abcd\3\0\0\0xyz", 11);
                                }),
                  1);
    }
    // Checked after all cases, so that neither a file used for the writing nor a sidecar of any of
    // them may remain.
    EXPECT_THAT(store.ListFiles(), ElementsAre("take.wav"));
}

/// Each leaves the file as it was, and nothing beside it.
TEST_F(ExportTest, WhatCannotBeSavedIsRefusedWithTheReason) {
    const std::u16string path = store / "take.wav";
    const Bytes before = MakeWave(1, 2, 48000, 16, 100000);
    // Cuts the 8 characters of "take.wav" and puts another name into the same folder; the folder
    // case in the table cuts 9, with the slash, and is left with the folder itself. Being static,
    // this can be called from the lambdas of the table without a capture, and only lambdas without
    // captures turn into the plain function pointers that the table holds.
    static constexpr auto saveElsewhere = [](test::Export& ioExport) {
        ioExport.type = ExportConstants::kExportType_Copy;
        ioExport.target = ioExport.target.substr(0, ioExport.target.size() - 8) + u"other.wav";
    };
    // One row for each refusal. The code tells at which stage it came, the reason is a part of the
    // expected text, and spoil changes a request that would succeed otherwise. The room decides
    // how far the writing gets: 20 bytes don't even hold the head of a WAVE file, 300000 hold that
    // but not the 100000 * 4 = 400000 bytes of samples, hence code 6 for the one and 7 for the
    // other.
    const struct {
        const char* name;
        int code;
        const char16_t* reason;
        void (*spoil)(test::Export&);
        // All bits set means no limit: ~room is 0 for this value alone, and the loop then makes no
        // FullDisk.
        std::uint64_t room = ~std::uint64_t{0};
    } cases[] = {
        {"no channels", 1, u"No audio channels", [](test::Export& e) { e.settings->SetAudioFormat({}); }},
        {"no document", 1, u"No WaveAsset", [](test::Export& e) { e.document = nullptr; }},
        {"no writer", 3, u"Could not get a file writer", [](test::Export& e) { e.hasWriter = false; }},
        {"no room for the audio that leaves the file", 2, u"flush the original audio file", [](test::Export&) {}, 1000},
        {"no such folder", 4, u"not writable", [](test::Export& e) { e.target = u"/missing/take.wav"; }},
        {"a format that the file cannot hold", 6, u"WAVE files cannot hold",
         [](test::Export& e) {
             // One channel more than a file may have, with ten samples in each. The settings still
             // speak of two channels, so the refusal shows that the channels of the document are
             // what counts.
             e.document = test::MakeDocument(test::Channels(ferro::kMostChannelsOfFile + 1, test::MakeNoise(10)));
         }},
        {"no room for the file", 6, u"could not be written", saveElsewhere, 20},
        {"room for a part of it", 7, u"could not be written", saveElsewhere, 300000},
        {"a folder has the name", 4, u"cannot be overwritten",
         [](test::Export& e) { e.target = e.target.substr(0, e.target.size() - 9); }},
        {"a document reads it", 4, u"in use", [](test::Export& e) { e.type = ExportConstants::kExportType_Copy; }},
        {"no room for a copy", 7, u"may be full",
         [](test::Export& e) {
             // The order matters: the source takes the old name before saveElsewhere changes the
             // target. The metadata are needed too, because without them the export writes the
             // audio anew and the row would test something else.
             e.source = e.target;
             saveElsewhere(e);
             e.metadata = new XmpMetadata;
         },
         300000},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        test::WriteFile(path, before);
        // The audio is read before the attempt and again after it. A save over the opened file
        // first moves the audio into temporary storage, and a failure in the midst of that must
        // leave the document with the same samples.
        const test::OpenedMedia take = test::Open(store.host, path, true);
        const test::Channels audio = test::ReadAll(*take.document);
        test::Export request{.document = take.document,
                             .settings = take.settings,
                             .openedFrom = path,
                             .target = path,
                             .type = ExportConstants::kExportType_Save};
        // Spoils the request before the operation is made from it, since the operation takes
        // names, type and source in its constructor.
        c.spoil(request);
        const test::ExportPtr operation = test::MakeOperation(store.host, request);
        {
            // The full disk lasts for the export alone. It has to be gone before the checks below,
            // which read files and audio again.
            std::optional<test::FullDisk> disk;
            if (~c.room) disk.emplace(c.room);
            operation->ProcessStart(true);
        }
        EXPECT_EQ(operation->GetOperationStatus(), AsyncOperation::Failed);
        EXPECT_EQ(operation->GetOperationError().GetErrorCode(), c.code);
        const std::string text = vidavad::utility::UTF16to8(operation->GetOperationError().GetErrorText());
        EXPECT_THAT(text, testing::HasSubstr(vidavad::utility::UTF16to8(c.reason)));
        EXPECT_THAT(text, testing::Not(testing::HasSubstr("~$"))) << "a file that nobody asked for";
        EXPECT_FALSE(operation->DidSaveComplete());
        // The old file must be there byte for byte, and the next line wants nothing beside it.
        // Together they hold the promise that a failed export leaves no trace on the disk.
        EXPECT_TRUE(test::ReadFile(path) == before);
        EXPECT_THAT(store.ListFiles(), ElementsAre("take.wav"));
        EXPECT_TRUE(test::ReadAll(*take.document) == audio);
    }
}

// Three saves of one document: refused while another holds the file, refused while it is
// write-protected, and done once both are over. That the third succeeds shows that the refusals
// have harmed neither the document nor the file.
TEST_F(ExportTest, AFileThatAnotherHoldsOrProtectsStays) {
    const std::u16string path = store / "take.wav";
    const Bytes before = MakeWave(1, 2, 48000, 16, 1000);
    test::WriteFile(path, before);
    const test::OpenedMedia take = test::Open(store.host, path);
    {
        // Holds the file until the end of the block. Were it still held below, the second refusal
        // would come from this and not from the permissions.
        const vidavad::filesupport::IPlatformByteStream other{vidavad::filesupport::File(path)};
        const test::ExportPtr save = test::Save(store.host, take, path);
        EXPECT_EQ(save->GetOperationError().GetErrorCode(), 4);
        EXPECT_EQ(save->GetOperationError().GetErrorText(),
                  u"The file is in use by another application and cannot be overwritten.");
    }
    // Takes all rights but reading. On POSIX a file can be renamed over a protected one when the
    // folder allows it, so this refusal doesn't come by itself from the replacing.
    std::filesystem::permissions(path, std::filesystem::perms::owner_read);
    const test::ExportPtr save = test::Save(store.host, take, path);
    EXPECT_EQ(save->GetOperationError().GetErrorCode(), 4);
    EXPECT_THAT(vidavad::utility::UTF16to8(save->GetOperationError().GetErrorText()),
                testing::HasSubstr("cannot be overwritten. ("));
    EXPECT_TRUE(test::ReadFile(path) == before);
    // The rights are given back so that the last save can go through, and the store is left with a
    // file like any other.
    std::filesystem::permissions(path, std::filesystem::perms::owner_all);
    EXPECT_EQ(test::Save(store.host, take, path)->GetOperationStatus(), AsyncOperation::Completed);
    EXPECT_THAT(store.ListFiles(), ElementsAre("take.wav"));
}

/// A program with many files has most of them closed until it reads them.
TEST_F(ExportTest, AFileThatIsReadNowAndThenStaysWhicheverNameItWasOpenedBy) {
    // The link holds a bare name, which is looked up in the folder of the link and thus leads to
    // the same file.
    const std::u16string path = store / "take.wav", link = store / "link.wav";
    test::WriteFile(path, MakeWave(1, 2, 48000, 16, 1000));
    std::filesystem::create_symlink("take.wav", link);
    const test::OpenedMedia take = test::Open(store.host, path);
    // A new operation for each attempt, as one runs just once here. The result is the error code:
    // 4 for a target in use, 0 for none.
    const auto save = [&] {
        const test::ExportPtr operation =
            test::MakeOperation(store.host, {.document = take.document, .settings = take.settings, .target = path});
        operation->ProcessStart(true);
        return operation->GetOperationError().GetErrorCode();
    };
    // In each round a reader is opened by one of the two names and goes at the end of the round.
    // After Quiet it still exists as a reader, and that alone must keep the target from being
    // replaced, also when it knows the file by the link while the save uses the real name.
    for (const std::u16string& name : {path, link}) {
        const auto reader = afs::AudioFileSystem::AudioFileOpenWave(name, {}, true);
        reader->Quiet();
        EXPECT_EQ(save(), 4);
    }
    // Both readers are gone, so the same request now succeeds. The document in take is alive all
    // the while and stands in nobody's way.
    EXPECT_EQ(save(), 0);
}

// Instead of guessing at critical moments, this repeats the export and moves the cancelling on by
// one progress call each time: call 0, then 1, then 2. The loop ends with the first export that
// replaces the target in spite of it. It runs once for audio written anew and once for a copy of
// the source.
TEST_F(ExportTest, CancelledAtAnyMomentItLeavesTheFileOrHasReplacedIt) {
    const std::u16string path = store / "take.wav", source = store / "source.wav";
    // Ten frames, against 500000 * 6 = 3000000 bytes of samples in the source, so that the old
    // file can't be taken for the new one or a part of it.
    const Bytes before = MakeWave(1, 1, 48000, 16, 10);
    test::WriteFile(source, MakeWave(1, 2, 48000, 24, 500000));
    for (const bool isCopy : {false, true}) {
        const test::OpenedMedia take = test::Open(store.host, source, true);
        bool wasReplaced = false;
        for (int call = 0; !wasReplaced; ++call) {
            SCOPED_TRACE(testing::Message() << (isCopy ? "copy" : "written anew") << ", cancelled at call " << call);
            test::WriteFile(path, before);
            const test::ExportPtr operation = test::MakeOperation(store.host, {.document = take.document,
                                                                               .settings = take.settings,
                                                                               .source = isCopy ? source : u"",
                                                                               .target = path,
                                                                               .metadata = MakeMetadata(u"Song")});
            // Made before the start, so that no progress call is missed, and kept until the round
            // ends.
            const test::ProgressWatch watch(*operation, call);
            operation->ProcessStart(true);
            wasReplaced = operation->DidSaveComplete();
            // Status, flag and bytes must agree: either it is completed and the file is another
            // one, or it is not and the file has its old bytes. A mixture, such as a replaced file
            // reported as cancelled, fails in one of these lines.
            EXPECT_EQ(operation->GetOperationStatus() == AsyncOperation::Completed, wasReplaced);
            EXPECT_EQ(test::ReadFile(path) == before, !wasReplaced);
            EXPECT_THAT(store.ListFiles(), ElementsAre("source.wav", "take.wav"));
            // Ends the test when no export ever comes through; without it such a mistake would
            // make the loop run forever.
            ASSERT_LT(call, 100);
        }
        // The last round is the one that replaced the file, and it must have left the whole of the
        // audio and the title, although its cancelling came too late.
        EXPECT_TRUE(GetSamples(path) == GetSamples(source));
        EXPECT_EQ(ReadTitle(path), u"Song");
    }
}

// Starts from a request that may be copied and changes one thing in each variant. Whether it was
// copied is seen from IsNewMediaFile, which is false for a copy.
TEST_F(ExportTest, OnlyAWholeDocumentIsSavedByCopyingItsSource) {
    const std::u16string source = store / "source.wav", path = store / "take.wav";
    test::WriteFile(source, MakeWave(1, 2, 48000, 16, 1000, test::MakeChunk("abcd", Bytes(100))));
    const test::OpenedMedia take = test::Open(store.host, source);
    const test::Export whole{.document = take.document,
                             .settings = take.settings,
                             .source = source,
                             .target = path,
                             .metadata = MakeMetadata(u"Song")};
    test::Export noMetadata = whole, option3 = whole, option6 = whole, ranged = whole, spectral = whole,
                 missing = whole, inPlace = whole;
    // Each variant but the last two takes away one condition for a copy: metadata, the options,
    // the whole length, the plain audio. A source that doesn't exist leads to writing anew without
    // a warning, and a target equal to the source is still a copy.
    noMetadata.metadata = nullptr;
    option3.options = 1 << 3;
    option6.options = 1 << 6;
    // Start and length keep their defaults, and the size check below wants as many bytes of
    // samples as the whole has. It is thus the flag, not the extent of the range, that rules out
    // the copy.
    ranged.isRanged = true;
    spectral.readSpectralAudio = true;
    missing.source = store / "missing.wav";
    inPlace.target = source;
    const std::pair<test::Export, bool> cases[] = {{whole, true},    {noMetadata, false}, {option3, false},
                                                   {option6, false}, {ranged, false},     {spectral, false},
                                                   {missing, false}, {inPlace, true}};
    const Bytes samples = GetSamples(source);
    for (int number = 0; const auto& [request, isCopy] : cases) {
        SCOPED_TRACE(number++);
        // The target of the round before must go, or a file that was never written in this round
        // could pass the checks.
        std::filesystem::remove(path);
        const test::ExportPtr operation = test::MakeOperation(store.host, request);
        operation->ProcessStart(true);
        EXPECT_EQ(operation->GetOperationStatus(), AsyncOperation::Completed);
        EXPECT_EQ(operation->GetWarningText(), u"");
        EXPECT_EQ(operation->IsNewMediaFile(), !isCopy);
        EXPECT_EQ(GetSamples(request.target).size(), samples.size());
        EXPECT_EQ(ReadTitle(request.target), request.metadata ? u"Song" : u"");
        // Source and target make two files; the variant that is saved over its own source leaves
        // one.
        EXPECT_EQ(store.ListFiles().size(), request.target == path ? 2u : 1u);
    }
    // The last variant has written its title into the source itself, and the samples there must
    // not have changed by it.
    EXPECT_TRUE(GetSamples(source) == samples);
}

TEST_F(ExportTest, AFileMayHaveABareNameOrOneThatIsNoText) {
    const std::u16string path = store / "take.wav";
    test::WriteFile(path, MakeWave(1, 2, 48000, 16, 1000));
    // The byte E9 followed by a dot is not valid UTF-8, so this name can't be converted as a text.
    // It has to survive the way to UTF-16 and back, for the list at the end expects the same
    // bytes.
    const std::u16string noText = vidavad::filesupport::FromNativePath("caf\xE9.wav");
    const Bytes samples = GetSamples(path);
    // Makes the folder of the store the working folder while this lives, so that the bare name
    // "take.wav" leads to the file at path. Such a name has no folder part from which a place
    // beside the target could be taken.
    const test::WorkingFolder folder(std::filesystem::path(path).parent_path());
    const test::OpenedMedia take = test::Open(store.host, u"take.wav", true);
    EXPECT_TRUE(test::Save(store.host, take, u"take.wav")->DidSaveComplete());
    EXPECT_TRUE(GetSamples(path) == samples);
    // Twice, because the first save makes the file and the second has to replace an existing one.
    for (int i = 0; i < 2; ++i) EXPECT_TRUE(test::Save(store.host, take, noText)->DidSaveComplete());
    EXPECT_THAT(store.ListFiles(), ElementsAre("caf\xE9.wav", "take.wav"));
}

TEST_F(ExportTest, LinksThatLeadToThemselvesHinderNobody) {
    const std::u16string source = store / "source.wav";
    test::WriteFile(source, MakeWave(1, 2, 48000, 16, 1000));
    // Two links that point to themselves: one lies where the sidecar of take.wav would be, the
    // other is a target itself. Asking for the file behind either fails with an error instead of a
    // plain answer that there is none.
    for (const char* name : {"take.xmp", "circle.wav"})
        std::filesystem::create_symlink(name, std::filesystem::path(store / name));
    const test::OpenedMedia take = test::Open(store.host, source);
    // The link in the place of the sidecar must not stop a save whose metadata fit into the file.
    // The target that is such a link is refused instead, with the system's own words about
    // symbolic links.
    EXPECT_TRUE(test::Save(store.host, take, store / "take.wav")->DidSaveComplete());
    const AsyncOperationError error = test::Save(store.host, take, store / "circle.wav")->GetOperationError();
    EXPECT_EQ(error.GetErrorCode(), 4);
    EXPECT_THAT(vidavad::utility::UTF16to8(error.GetErrorText()), testing::HasSubstr("symbolic links"));
}

// Raw samples have no head and no chunks, so the title goes into take.xmp, the name of the target
// with another extension. No document is given: the source is copied as it is, and the settings
// supply the channels and the rate.
TEST_F(ExportTest, MetadataThatTheFileCannotHoldLieBesideIt) {
    const std::u16string source = store / "source.raw", path = store / "take.raw";
    test::WriteFile(source, Bytes(3000, 1));
    const boost::intrusive_ptr<FerroAudioFileSettings> settings(new FerroAudioFileSettings);
    settings->SetAudioFormat(AudioFormat::CreateDefaultAudioFormat(2, 48000));
    // The second title meets a target and a sidecar that are there already. Both have to be
    // replaced without a warning, and no third file may show up.
    for (const char16_t* title : {u"First", u"Second"}) {
        const test::ExportPtr operation = test::MakeOperation(
            store.host, {.settings = settings, .source = source, .target = path, .metadata = MakeMetadata(title)});
        operation->ProcessStart(true);
        EXPECT_EQ(operation->GetOperationStatus(), AsyncOperation::Completed);
        EXPECT_EQ(operation->GetWarningText(), u"");
        EXPECT_EQ(ReadTitle(path), title);
        EXPECT_THAT(store.ListFiles(), ElementsAre("source.raw", "take.raw", "take.xmp"));
    }
}

// The name proposed for the writing is merely a wish. Here it belongs to the source, or its
// sidecar would have the name of the target's sidecar, and neither may be overwritten or cleared
// away afterwards.
TEST_F(ExportTest, WhatLiesUnderTheNameProposedForTheWritingStays) {
    const std::u16string source = store / "source.raw", path = store / "take.raw";
    const Bytes bytes(3000, 1);
    test::WriteFile(source, bytes);
    const boost::intrusive_ptr<FerroAudioFileSettings> settings(new FerroAudioFileSettings);
    // With 0 channels the export is refused before it writes, and still must not delete what has
    // the proposed name. For take.tmp the sidecar would be take.xmp, just as for take.raw, so
    // clearing up after the writing could take the title of the finished file with it.
    const struct {
        const char* name;
        std::u16string proposal;
        std::uint64_t channels;
    } cases[] = {
        {"refused", source, 0}, {"a copy of that file", source, 2}, {"the same sidecar", store / "take.tmp", 2}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        settings->SetAudioFormat(AudioFormat::CreateDefaultAudioFormat(c.channels, 48000));
        const test::ExportPtr operation = test::MakeOperation(store.host, {.settings = settings,
                                                                           .source = source,
                                                                           .target = path,
                                                                           .temporary = c.proposal,
                                                                           .metadata = MakeMetadata(u"Song")});
        operation->ProcessStart(true);
        EXPECT_EQ(operation->DidSaveComplete(), c.channels > 0);
        EXPECT_TRUE(test::ReadFile(source) == bytes);
        // The refused case comes first, when there is no target yet, so there is nothing more to
        // compare.
        if (c.channels == 0) continue;
        EXPECT_TRUE(test::ReadFile(path) == bytes);
        EXPECT_EQ(ReadTitle(path), u"Song");
    }
    EXPECT_THAT(store.ListFiles(), ElementsAre("source.raw", "take.raw", "take.xmp"));
}

TEST_F(ExportTest, WhatTakesThatNameOnceTheFileIsInPlaceStays) {
    const std::u16string source = store / "source.wav", proposal = store / "saving.tmp";
    test::WriteFile(source, MakeWave(1, 1, 48000, 16, 1000));
    const test::OpenedMedia take = test::Open(store.host, source);
    const test::ExportPtr operation = test::MakeOperation(
        store.host,
        {.document = take.document, .settings = take.settings, .target = store / "take.wav", .temporary = proposal});
    // Writes a foreign file under the proposed name as soon as the progress says 100. By then the
    // finished file has left that name, and the operation must not remove whatever has it now. If
    // 100 were never told, the file would not exist and the check below would fail.
    operation->ConnectToProgressChangedSignal([&](float inPercent, bool) {
        if (inPercent == 100.0f) test::WriteFile(proposal, {1, 2, 3});
    });
    operation->ProcessStart(true);
    EXPECT_TRUE(test::ReadFile(proposal) == Bytes({1, 2, 3}));
}

// The title is changed after the operation was made and before it starts, as happens while it
// waits in a queue. It must be read at the start, not in the constructor, for "New" to get into
// the file.
TEST_F(ExportTest, ATitleThatIsGivenWhileItWaitsForItsTurnGoesAlong) {
    const std::u16string path = store / "take.wav";
    test::WriteFile(path, MakeWave(1, 1, 48000, 16, 1000));
    const test::OpenedMedia take = test::Open(store.host, path);
    const auto metadata = MakeMetadata(u"Old");
    const test::ExportPtr operation = test::MakeOperation(
        store.host, {.document = take.document, .settings = take.settings, .target = path, .metadata = metadata});
    metadata->SetAudioTitle(u"New");
    // The new title is also written into the target itself. This changes the file between the
    // making and the start of the operation, and the save has to go through all the same.
    EXPECT_TRUE(metadata->WriteToFile(path, 0, nullptr));
    operation->ProcessStart(true);
    EXPECT_EQ(ReadTitle(path), u"New");
}

// The settings claim 44100 Hz and 1, 2 or 4 channels for a document of 48000 Hz and 2 channels.
// The document has to win in all three rounds; with 2 channels the rate alone is wrong.
TEST_F(ExportTest, TheFileHasTheRateAndChannelsOfTheDocumentWhateverItWasOpenedWith) {
    const std::u16string path = store / "take.wav";
    const test::Channels audio{test::MakeNoise(70000, 1), test::MakeNoise(70000, 2)};
    const auto document = test::MakeDocument(audio);
    for (const std::uint64_t channels : {1, 2, 4}) {
        SCOPED_TRACE(channels);
        const boost::intrusive_ptr<FerroAudioFileSettings> settings(new FerroAudioFileSettings);
        AudioFormat format = AudioFormat::CreateDefaultAudioFormat(channels, 44100);
        // With float samples the saved audio can be compared for equality; integer samples would
        // round it.
        format.SetSampleType(kAudioSampleType_Float32);
        settings->SetAudioFormat(format);
        test::MakeOperation(store.host, {.document = document, .settings = settings, .target = path})
            ->ProcessStart(true);
        const test::OpenedMedia saved = test::Open(store.host, path);
        EXPECT_EQ(saved.document->GetSampleRate(), 48000);
        EXPECT_TRUE(test::ReadAll(*saved.document) == audio);
    }
}

// Places are counted in samples, so they must change with the rate: from 48000 to 96000 Hz the
// start 10000 becomes 20000, the length 2000 becomes 4000 and the time offset 48000 becomes 96000.
// Each of these is the same moment in seconds as before.
TEST_F(ExportTest, MarkersStayWithTheirSoundWhenTheDocumentIsConvertedBeforeItsTurn) {
    const std::u16string path = store / "take.wav";
    const auto document = test::MakeDocument({test::MakeNoise(48000)});
    for (const bool isRenewed : {false, true}) {
        SCOPED_TRACE(isRenewed);
        AudioFormat format = AudioFormat::CreateDefaultAudioFormat(1, 48000);
        // Sets the document to 48000 Hz at the start of each round, since the first round leaves
        // it at 96000.
        AudioSelection audio;
        document->CopyAllBlocksInTimeRange(audio, 0, document->GetDuration());
        ASSERT_TRUE(document->SetNewFormat(format, audio));
        const boost::intrusive_ptr<FerroAudioFileSettings> settings(new FerroAudioFileSettings);
        settings->SetAudioFormat(format);
        const auto mark = [&](std::int64_t inStart, std::int64_t inLength) {
            FerroAudioFileSettings::MetadataList chunks;
            InsertMarkersIntoRiffData(chunks, {new Marker(u"", kMarkerType_Cue, inStart, inLength, u"")}, {});
            settings->SetMetadata(chunks);
        };
        mark(10000, 2000);
        const auto metadata = MakeMetadata(u"Title");
        metadata->SetBwfTimeOffset(48000);
        const test::ExportPtr save = test::MakeOperation(
            store.host, {.document = document, .settings = settings, .target = path, .metadata = metadata});
        // The document is converted after the operation was made with places counted at 48000 Hz.
        // From here on the rate of the document and that of the handed places differ.
        format.SetSampleRate(96000);
        ASSERT_TRUE(document->SetNewFormat(format, audio));
        // In the second round the caller has already brought marker and offset to the new rate.
        // The export must see that and leave them: doubled once more, the start would be 40000
        // instead of 20000.
        if (isRenewed) mark(20000, 4000);
        if (isRenewed) metadata->SetBwfTimeOffset(96000);
        save->ProcessStart(true);

        FerroAudioFileSettings::MetadataList chunks;
        test::Open(store.host, path).settings->GetMetadata(chunks);
        std::vector<Marker::Ptr> markers;
        std::vector<PlayListItem::Ptr> playList;
        ExtractMarkersFromRiffData(chunks, markers, playList);
        ASSERT_EQ(markers.size(), 1u);
        EXPECT_EQ(markers[0]->GetStart(), 20000);
        EXPECT_EQ(markers[0]->GetLength(), 4000);
        XmpMetadata saved;
        bool hasFailed = false;
        std::int64_t timecode = 0;
        // The file is read first and the offset taken only if that went well; the order within the
        // condition is needed.
        EXPECT_TRUE(saved.ReadFromFile(path, hasFailed, true) && saved.GetBwfTimeOffset(timecode));
        EXPECT_EQ(timecode, 96000);
    }
}

// A save over a file that has changed since it was opened would destroy the work of somebody else,
// so it is refused with code 4. Saving to another name loses nothing there and goes through with a
// warning.
TEST_F(ExportTest, WhatAnotherProgramHasWrittenMeanwhileStays) {
    const std::u16string path = store / "take.wav", other = store / "other.wav";
    test::WriteFile(path, MakeWave(1, 2, 48000, 16, 1000));
    const test::OpenedMedia take = test::Open(store.host, path, true);
    const Bytes theirs = MakeWave(1, 2, 48000, 16, 1000);
    // Same format and same number of frames, hence the same size. The date is moved on by a
    // second, so that the change can be seen from it even where the file system counts time
    // coarsely.
    test::WriteFile(path, theirs);
    std::filesystem::last_write_time(path, std::filesystem::last_write_time(path) + std::chrono::seconds(1));
    // Somebody opens the newer version in the meantime. What is known of the file through this
    // document must not make the older one in take seem up to date.
    const test::OpenedMedia later = test::Open(store.host, path, true);
    const test::ExportPtr save = test::Save(store.host, take, path);
    EXPECT_EQ(save->GetOperationError().GetErrorCode(), 4);
    EXPECT_THAT(vidavad::utility::UTF16to8(save->GetOperationError().GetErrorText()),
                testing::HasSubstr("Another program"));
    EXPECT_TRUE(test::ReadFile(path) == theirs);
    for (const auto type : {ExportConstants::kExportType_Copy, ExportConstants::kExportType_SaveAs}) {
        const test::ExportPtr elsewhere = test::MakeOperation(
            store.host,
            {.document = take.document, .settings = take.settings, .openedFrom = path, .target = other, .type = type});
        elsewhere->ProcessStart(true);
        EXPECT_TRUE(elsewhere->DidSaveComplete());
        EXPECT_THAT(vidavad::utility::UTF16to8(elsewhere->GetWarningText()), testing::HasSubstr("Another program"));
    }
}

// A title written by the application itself changes the file too. Alone it must not block the
// save, and after a change by another program it must not make that change look like its own: the
// expected codes are 0 and 4.
TEST_F(ExportTest, ATitleThatIsSavedBetweenNeitherCountsAsTheWorkOfOthersNorHidesIt) {
    const std::u16string path = store / "take.wav";
    for (const bool isChanged : {false, true}) {
        SCOPED_TRACE(isChanged);
        test::WriteFile(path, MakeWave(1, 2, 48000, 16, 1000));
        // Puts the date five seconds back before the file is opened, so that each later writing
        // gives a different one without any waiting.
        std::filesystem::last_write_time(path, std::filesystem::last_write_time(path) - std::chrono::seconds(5));
        const test::OpenedMedia take = test::Open(store.host, path, true);
        if (isChanged) test::WriteFile(path, MakeWave(1, 2, 48000, 16, 1000));
        ASSERT_TRUE(MakeMetadata(u"Song")->WriteToFile(path, 0, nullptr));
        EXPECT_EQ(test::Save(store.host, take, path)->GetOperationError().GetErrorCode(), isChanged ? 4 : 0);
    }
}

TEST_F(ExportTest, ASidecarStaysForTheOthersThatShareItAlsoBesideABareName) {
    // The target is given as a bare name below, so the search for other files that share the
    // sidecar has to look in the working folder, which is the one of the store.
    const test::WorkingFolder folder(store.store.Folder().Path());
    const std::u16string path = store / "take.wav", raw = store / "take.raw";
    test::WriteFile(path, MakeWave(1, 1, 48000, 16, 1000));
    test::WriteFile(raw, Bytes(10));
    // For take.raw the title goes into take.xmp, which is also the name of the sidecar of
    // take.wav. The export of take.wav without metadata has no use for it, but must leave it as
    // long as take.raw is there.
    ASSERT_TRUE(MakeMetadata(u"Old")->WriteToFile(raw, 0, nullptr));
    const test::OpenedMedia take = test::Open(store.host, path);
    test::MakeOperation(store.host, {.document = take.document, .settings = take.settings, .target = u"take.wav"})
        ->ProcessStart(true);
    EXPECT_EQ(ReadTitle(raw), u"Old");
}

TEST_F(ExportTest, ATitleThatIsSavedWhileTheFileIsOpenCostsNoTextsOfOthers) {
    const std::u16string path = store / "take.wav";
    // A LIST chunk with two texts, the engineer "Ann" and the name "Old": 4 bytes for INFO and
    // twice 8 + 4, which makes 28. The length is given because the text has zeros in it.
    const std::string texts("INFOIENG\4\0\0\0Ann\0INAM\4\0\0\0Old\0", 28);
    test::WriteFile(path, MakeWave(1, 1, 48000, 16, 1000, test::MakeChunk("LIST", {texts.begin(), texts.end()})));
    test::OpenedMedia take;
    {
        // The document is put together by hand from the reader of this wrapper, and the settings
        // come from it as well. Both may thus refer to places in the file as it was when it was
        // opened.
        FerroFileWrapper file;
        ASSERT_TRUE(store.host.OpenFile(path, file));
        file.GetSettings(take.settings);
        const auto audio = CreateVirtualAudioFileFromMediaReader(path, file.GetMediaReader());
        take.document = AudioSourceSequence::Create(u"Take", audio, u"");
    }
    // Writes the title while the document is open, which may move the chunks within the file. The
    // save that follows must still bring the engineer's text along, although it may now lie
    // elsewhere than when the settings were read.
    ASSERT_TRUE(MakeMetadata(u"Song")->WriteToFile(path, 0, nullptr));
    ASSERT_TRUE(test::Save(store.host, take, path)->DidSaveComplete());
    const Bytes saved = test::ReadFile(path);
    EXPECT_THAT(std::string(saved.begin(), saved.end()), testing::HasSubstr("Ann"));
}

TEST_F(ExportTest, WithoutMetadataNothingIsReadOfTheSongThatHadTheName) {
    const std::u16string path = store / "take.wav", raw = store / "take.raw";
    test::WriteFile(path, MakeWave(1, 1, 48000, 16, 1000));
    test::WriteFile(raw, Bytes(10));
    ASSERT_TRUE(MakeMetadata(u"Old")->WriteToFile(raw, 0, nullptr));
    // Leaves a take.xmp whose owner is gone. Beside take.wav it now looks like the sidecar of that
    // file, although its title belongs to another song.
    std::filesystem::remove(raw);
    const test::OpenedMedia take = test::Open(store.host, path);
    EXPECT_TRUE(test::Save(store.host, take, path)->DidSaveComplete());
    EXPECT_EQ(ReadTitle(path), u"Old");  // it is the same song
    // This request has neither metadata nor a name it was opened from, so it makes a new song
    // under an old name. The title must be empty, and the sidecar left behind must be gone, or it
    // would lend the new file its title.
    test::MakeOperation(store.host, {.document = take.document, .settings = take.settings, .target = path})
        ->ProcessStart(true);
    EXPECT_EQ(ReadTitle(path), u"");
    EXPECT_THAT(store.ListFiles(), ElementsAre("take.wav"));
}

// The samples take 1000 * 2 = 2000 bytes. With 1999 free the save must fail with code 7 and name
// the target, while 3000 leave enough for the head and the metadata as well.
TEST_F(ExportTest, ADriveWithoutRoomIsToldBeforeTheWork) {
    const std::u16string source = store / "source.wav", path = store / "take.wav";
    test::WriteFile(source, MakeWave(1, 1, 48000, 16, 1000));
    const test::OpenedMedia take = test::Open(store.host, source);
    test::TestVolume volume(store.store.Folder().Path().u16string(), 10000);
    volume.SetFree(1999);
    const test::ExportPtr save = test::Save(store.host, take, path);
    EXPECT_EQ(save->GetOperationError().GetErrorCode(), 7);
    EXPECT_NE(save->GetOperationError().GetErrorText().find(path), std::u16string::npos);
    volume.SetFree(3000);
    EXPECT_TRUE(test::Save(store.host, take, path)->DidSaveComplete());
}

// Settings and document are changed while the export runs. The file must show them as they were at
// its start: all 200000 frames and three channels.
TEST_F(ExportTest, TheFileHoldsTheDocumentOfOneMomentWithEachChannelInItsPlace) {
    const std::u16string path = store / "take.wav";
    test::Channels audio{test::MakeNoise(200000, 1), test::MakeNoise(200000, 2), test::MakeNoise(200000, 3)};
    const auto document = test::MakeDocument(audio);
    const boost::intrusive_ptr<FerroAudioFileSettings> settings(new FerroAudioFileSettings);
    settings->SetAudioFormat(document->GetAudioFormat());
    // Removes the middle one of three channels after the settings were taken. The file must keep
    // silence in its place, so that the third channel isn't moved into the second.
    document->RemoveAudioSourceChannel(1);
    const test::ExportPtr save =
        test::MakeOperation(store.host, {.document = document, .settings = settings, .target = path});
    // Once the processing has started, the settings of the host say one channel at 44100 Hz.
    // Nothing of this may reach the file.
    save->ConnectToProcessingStartedSignal(
        [&](const auto&) { settings->SetAudioFormat(AudioFormat::CreateDefaultAudioFormat(1, 44100)); }, 0);
    // Each progress call cuts another 10000 frames from the document. The check of its duration
    // afterwards proves that at least one cut took place during the export; otherwise the
    // comparison with the whole audio would say nothing.
    save->ConnectToProgressChangedSignal([&](float, bool) { document->RemoveAudio(0, 10000, true); });
    save->ProcessStart(true);
    EXPECT_LT(document->GetDuration(), 200000);
    audio[1].assign(200000, 0.0f);
    EXPECT_TRUE(test::ReadAll(*test::Open(store.host, path).document) == audio);
}

TEST_F(ExportTest, ARangeBeginsAnewAtTheEndAndHasNoOverviewOfTheWhole) {
    const std::u16string path = store / "take.wav";
    constexpr std::int64_t kLength = 300000;  // short documents have no peak file
    const test::Channels audio{test::MakeNoise(kLength)};
    const auto document = test::MakeDocument(audio);
    const boost::intrusive_ptr<FerroAudioFileSettings> settings(new FerroAudioFileSettings);
    AudioFormat format = document->GetAudioFormat();
    format.SetSampleType(kAudioSampleType_Float32);
    settings->SetAudioFormat(format);
    // The range starts at 1000 and is as long as the whole document. It therefore takes 299000
    // frames up to the end and then the first 1000, which is what std::rotate makes of the
    // expected samples.
    test::Export request{.document = document,
                         .settings = settings,
                         .target = path,
                         .savePeakFile = true,
                         .rangeStart = 1000,
                         .rangeLength = kLength,
                         .isRanged = true};
    test::MakeOperation(store.host, request)->ProcessStart(true);
    // A peak file was asked for, but none may be written: its overview would be that of the
    // document from the start and would not fit the rotated audio.
    EXPECT_THAT(store.ListFiles(), ElementsAre("take.wav"));
    test::Channels rotated = audio;
    std::rotate(rotated[0].begin(), rotated[0].begin() + 1000, rotated[0].end());
    EXPECT_TRUE(test::ReadAll(*test::Open(store.host, path).document) == rotated);

    // The same request without the range does write take.pkf. That the document opened from it is
    // not generating peaks shows that they were read from there, and the last check that they fit
    // the audio.
    request.isRanged = false;
    test::MakeOperation(store.host, request)->ProcessStart(true);
    EXPECT_THAT(store.ListFiles(), ElementsAre("take.pkf", "take.wav"));
    const auto again = test::Open(store.host, path, true).document;
    EXPECT_FALSE(again->IsGeneratingPeaks());
    EXPECT_TRUE(test::HasPeaksOf(*again->GetAudioSourceChannel(std::uint64_t{0}), audio[0]));
}

TEST_F(ExportTest, AudioThatIsGoneIsNotReplacedBySilence) {
    const std::u16string path = store / "take.wav";
    test::WriteFile(path, MakeWave(1, 2, 48000, 16, 300000));
    const test::OpenedMedia take = test::Open(store.host, path, true);
    // Cuts the file from over 1200000 bytes to 500000 while the document still reads from it. More
    // than half of the audio can't be read any more, and an export that filled it with silence
    // would look like a success.
    std::filesystem::resize_file(path, 500000);  // by another program
    const Bytes before = test::ReadFile(path);
    EXPECT_EQ(test::Save(store.host, take, path)->GetOperationStatus(), AsyncOperation::Failed);
    // Saving under another name has to fail as well, and must leave no copy.py half filled: the
    // list at the end has take.wav alone.
    const test::ExportPtr copy = test::MakeOperation(
        store.host, {.document = take.document, .settings = take.settings, .target = store / "copy.wav"});
    copy->ProcessStart(true);
    EXPECT_EQ(copy->GetOperationStatus(), AsyncOperation::Failed);
    EXPECT_TRUE(test::ReadFile(path) == before);
    EXPECT_THAT(store.ListFiles(), ElementsAre("take.wav"));
}

// An operation that is done may be kept for its result. If it still held on to the audio it was
// made from, the file would count as in use and could not be saved over.
TEST_F(ExportTest, AnOperationThatIsKeptForItsResultKeepsNoFileInUse) {
    const std::u16string path = store / "take.wav";
    test::WriteFile(path, MakeWave(1, 2, 48000, 16, 300000));
    const test::OpenedMedia take = test::Open(store.host, path, true);
    AudioSourceChannelGroup channels;
    take.document->GetAudioSourceChannelGroup(std::vector<bool>{true, true}, channels);
    const boost::intrusive_ptr<CopyRenderOperation> render(
        new CopyRenderOperation(u"", u"", take.document, channels, 0, 300000, false));
    render->ProcessStart(true);
    AudioSelection selection;
    render->GetAudioData(selection);
    // The document now has the rendered audio in place of what it read from the file. The peaks
    // are awaited before the check, because their generation goes on after this call.
    ASSERT_TRUE(take.document->ReplaceAudio(selection));
    store.store.PumpUntil([&] { return !take.document->IsGeneratingPeaks(); });
    // The operation and the document are both alive here, and still nothing may hold the file any
    // longer.
    EXPECT_FALSE(afs::AudioFileSystem::FindVirtualAudioFileFromFilename(path));
}

/// Writes through the scripted plug-in.
struct ScriptedExportTest : ExportTest {
    // The members below are made before this body runs, so the scripted format is already added
    // when the host is initialised. The answer to WriteStart makes an empty file under the name it
    // is given, adds a warning and notes the announced length; a test may put another answer in
    // its place.
    ScriptedExportTest() {
        store.host.Initialize(nullptr, {}, {});
        settings->SetAudioFormat(document->GetAudioFormat());
        script.answers[ferro::kFerroInterfaceCommand_WriteStart] = [this](void*, void* inInterface) {
            auto& file = *static_cast<ferro::FerroWriteStartInterface*>(inInterface);
            test::WriteFile(file.GetFilePath(), {});
            file.GetErrorInterface()->AddWarning(u"No room for markers.");
            toldSampleCount = file.GetFormatInterface()->GetSampleCount();
            return 0;
        };
    }
    // Tells whether the plug-in was ever asked to begin writing, which shows that a refusal came
    // before the work.
    bool HasStarted() const {
        return testing::Value(script.GetCommands(), testing::Contains(ferro::kFerroInterfaceCommand_WriteStart));
    }

    // The order of the members counts: the request at the end is built from the script, the
    // document and the settings, so they have to be declared before it.
    test::FerroScript& script = store.formats.AddScripted("Scripted");
    const AudioSourceSequence::Ptr document = test::MakeDocument({test::MakeNoise(200000)});
    const boost::intrusive_ptr<FerroAudioFileSettings> settings{new FerroAudioFileSettings};
    std::int64_t toldSampleCount = 0;
    test::Export request{.document = document,
                         .settings = settings,
                         .target = store / "take.scr",
                         .format = vidavad::utility::Guid::StringToGUID(script.id)};
};

// The warning from the start and the one from the writing are joined in the order in which they
// came, with two spaces between them. The second is given again at each call for samples, and must
// be in the text once.
TEST_F(ScriptedExportTest, TellsOnceWhatTheFormatWarnsOf) {
    script.answers[ferro::kFerroInterfaceCommand_WriteSamples] = [](void*, void* inInterface) {
        static_cast<ferro::FerroWriteSamplesInterface*>(inInterface)->GetErrorInterface()->AddWarning(u"Too loud.");
        return 0;
    };
    const test::ExportPtr operation = test::MakeOperation(store.host, request);
    operation->ProcessStart(true);
    EXPECT_TRUE(operation->DidSaveComplete());
    EXPECT_EQ(operation->GetWarningText(), u"No room for markers.  Too loud.");
    EXPECT_EQ(operation->GetOperationError().GetWarningText(0), operation->GetWarningText());
    // The plug-in learns the length at the start, before any samples come. For the whole document
    // that is 200000, and for the range further down its 5000 frames rather than the length of the
    // document.
    EXPECT_EQ(toldSampleCount, 200000);

    request.isRanged = true;
    request.rangeLength = 5000;
    test::MakeOperation(store.host, request)->ProcessStart(true);
    EXPECT_EQ(toldSampleCount, 5000);
}

// This format wants its metadata right after the start, when some sound is already in the file.
// The title has to go in without overwriting that sound or getting between it and what is written
// next.
TEST_F(ScriptedExportTest, ASongWhoseTagComesFirstHasItsSoundBehindIt) {
    const test::Bytes sound{0xFF, 0xFB, 0x90, 0, 1, 2, 3, 4, 5, 6, 7, 8, 9};
    // One descriptor shared by the three answers: opened at the start, used for the samples and
    // closed at the finish. They capture it by reference, so it must live until the export has
    // ended.
    int file = -1;
    const auto write = [&](void*, void*) { return ::write(file, sound.data(), sound.size()) > 0 ? 0 : -1; };
    script.answers[ferro::kFerroInterfaceCommand_WriteStart] = [&](void*, void* inInterface) {
        auto& song = *static_cast<ferro::FerroWriteStartInterface*>(inInterface);
        song.SetFormatFlags(ferro::kFormatFlag_WriteXmpAfterStart);
        // Opened without O_CREAT, so the file must already exist when the plug-in is asked to
        // start. If it didn't, the write that follows would fail and the start be refused.
        file = ::open(song.GetFilePathUTF8(), O_WRONLY);
        return write(nullptr, nullptr);
    };
    script.answers[ferro::kFerroInterfaceCommand_WriteSamples] = write;
    script.answers[ferro::kFerroInterfaceCommand_WriteFinish] = [&](void*, void*) { return ::close(file); };
    request.target = store / "song.mp3";
    request.metadata = new XmpMetadata;
    request.metadata->SetAudioTitle(u"Morning");
    test::MakeOperation(store.host, request)->ProcessStart(true);
    EXPECT_EQ(test::ReadTitle(request.target), u"Morning");
    // The start wrote the 13 bytes once and the first call for samples once more. Finding the 26
    // bytes in one piece shows that no tag lies between them and that neither run was damaged.
    const test::Bytes saved = test::ReadFile(request.target), both = sound + sound;
    EXPECT_NE(std::search(saved.begin(), saved.end(), both.begin(), both.end()), saved.end());
}

TEST_F(ScriptedExportTest, TheSoundOfAFilmTakesNotThePlaceOfItsPictures) {
    // This host is shared and outlives the test, so the last line terminates it. An ASSERT in
    // between would leave the test early and skip that, which is why the checks here go on after a
    // failure.
    FerroHost::Instance().Initialize(nullptr, {}, {});
    // The answer below reads this by reference. The test can thus turn the film into a song with a
    // cover without a new script: 100 pictures are refused, a single one is not.
    int pictures = 100;
    script.answers[ferro::kFerroInterfaceCommand_GetVideoFormat] = [&](void*, void* inInterface) {
        auto& format = *static_cast<ferro::FerroFormatInterface*>(inInterface);
        format.SetSampleRate(48000);
        format.SetChannelCount(1);
        format.GetVideoFormatInterface()->SetStreamCount(1);
        format.GetVideoFormatInterface()->SetFrameCount(0, pictures);
        return 0;
    };
    test::WriteFile(request.target, {1, 2, 3});
    // The target is the file that was opened, and saved over: the pictures would be lost with it,
    // as the export writes sound alone.
    request.openedFrom = request.target;
    request.type = ExportConstants::kExportType_Save;
    const test::ExportPtr operation = test::MakeOperation(store.host, request);
    operation->ProcessStart(true);
    EXPECT_THAT(vidavad::utility::UTF16to8(operation->GetOperationError().GetErrorText()),
                testing::HasSubstr("pictures"));
    EXPECT_EQ(test::ReadFile(request.target), (Bytes{1, 2, 3}));

    pictures = 1;  // the cover of a song
    const test::ExportPtr song = test::MakeOperation(store.host, request);
    song->ProcessStart(true);
    EXPECT_TRUE(song->DidSaveComplete());
    FerroHost::Instance().Terminate();
}

TEST_F(ScriptedExportTest, WhatCannotBeSavedIsToldBeforeItBegins) {
    test::WriteFile(request.target, {1, 2, 3});
    {
        // Holds the target until the end of the block. The plug-in must not have been started for
        // this attempt either, which HasStarted checks further down for both refusals.
        const vidavad::filesupport::IPlatformByteStream other{vidavad::filesupport::File(request.target)};
        const test::ExportPtr operation = test::MakeOperation(store.host, request);
        operation->ProcessStart(true);
        EXPECT_EQ(operation->GetOperationError().GetErrorCode(), 4);
    }
    bool changesRate = true;
    // The plug-in answers that it has adjusted the settings. Whether that matters depends on what
    // it changed: another sample rate would alter the audio, so the export is refused with the
    // plug-in's own text; with the format as it was, the export goes on.
    script.answers[ferro::kFerroInterfaceCommand_GetExportSettingsInfo] = [&](void*, void* inInterface) {
        auto& info = *static_cast<ferro::FerroGetExportSettingsInfoInterface*>(inInterface);
        info.GetErrorInterface()->SetErrorText(u"Only 8000 Hz.");
        if (changesRate) info.GetFormatInterface()->SetSampleRate(8000);
        return std::int32_t{ferro::kFerroInterfaceReturnCode_SettingsAdjusted};
    };
    const test::ExportPtr refused = test::MakeOperation(store.host, request);
    refused->ProcessStart(true);
    EXPECT_EQ(refused->GetOperationError().GetErrorText(), u"Only 8000 Hz.");
    EXPECT_FALSE(HasStarted());
    EXPECT_EQ(test::ReadFile(request.target), (Bytes{1, 2, 3}));

    changesRate = false;  // but perhaps its own settings
    const test::ExportPtr operation = test::MakeOperation(store.host, request);
    operation->ProcessStart(true);
    EXPECT_TRUE(operation->DidSaveComplete());
    // A plug-in that doesn't know the question has not objected, so the export goes on as well.
    script.answers[ferro::kFerroInterfaceCommand_GetExportSettingsInfo] = [](void*, void*) {
        return std::int32_t{ferro::kFerroInterfaceReturnCode_UnsupportedCommand};
    };
    const test::ExportPtr unanswered = test::MakeOperation(store.host, request);
    unanswered->ProcessStart(true);
    EXPECT_TRUE(unanswered->DidSaveComplete());
}

/// As the plug-in among the examples does.
TEST_F(ExportTest, TitlesReachFilesWhosePacketOnlyThePlugInFinds) {
    // The format is added after the fixture was made, so the host is initialised once more to find
    // it.
    store.formats.AddAu();
    store.host.Initialize(nullptr, {}, {});
    // Reads the title through the plug-in, out of the items that it finds in the file. Each must
    // be a complete packet, and there must be just one: a second would mean that the new title was
    // added beside the old one.
    const auto readTitle = [&](const std::u16string& inPath) {
        FerroAudioFileSettings::MetadataList items;
        test::Open(store.host, inPath).settings->GetMetadata(items);
        std::u16string title;
        for (const auto& item : items) {
            std::string packet(item->GetSize(), ' ');
            EXPECT_TRUE(item->ReadBytes(0, static_cast<std::int64_t>(packet.size()), packet.data()));
            XmpMetadata metadata;
            EXPECT_TRUE(metadata.Initialize(packet));
            metadata.GetAudioTitle(title);
        }
        EXPECT_EQ(items.size(), 1u);
        return title;
    };
    const std::u16string path = store / "take.au", copy = store / "copy.au";
    const auto document = test::MakeDocument({test::MakeNoise(1000)});
    const boost::intrusive_ptr<FerroAudioFileSettings> settings(new FerroAudioFileSettings);
    AudioFormat format = document->GetAudioFormat();
    format.SetSampleType(kAudioSampleType_Int16);
    settings->SetAudioFormat(format);
    test::Export request{.document = document,
                         .settings = settings,
                         .target = path,
                         .metadata = MakeMetadata(u"One"),
                         .format = vidavad::utility::Guid::StringToGUID(u"C3A7E0D4-6B1F-4D52-9E08-3F5B7A2C1D90")};
    test::MakeOperation(store.host, request)->ProcessStart(true);
    EXPECT_EQ(readTitle(path), u"One");

    // Only the title changes.
    const test::OpenedMedia take = test::Open(store.host, path);
    const test::Channels audio = test::ReadAll(*take.document);
    // From here on the request has a source, so the file is copied and its packet replaced. The
    // title grows from 3 to 13 characters, which a place cut exactly to the old one could not
    // hold.
    request.document = take.document;
    request.settings = take.settings;
    request.source = path;
    request.metadata = MakeMetadata(u"Another title");
    // First beside the source, then over it. The second round reads from the same file that it
    // replaces, and the audio must be the same after both.
    for (const std::u16string& target : {copy, path}) {
        request.target = target;
        const test::ExportPtr operation = test::MakeOperation(store.host, request);
        operation->ProcessStart(true);
        EXPECT_EQ(operation->GetOperationError().GetErrorText(), u"");
        EXPECT_EQ(operation->GetWarningText(), u"");
        EXPECT_EQ(readTitle(target), u"Another title");
        EXPECT_TRUE(test::ReadAll(*test::Open(store.host, target).document) == audio);
    }
    EXPECT_THAT(store.ListFiles(), ElementsAre("copy.au", "take.au"));

    // For which a lossy format encodes its audio once more.
    request.settings = request.settings->Clone();
    // Set on a clone, so that the settings in take keep their handler. Source and target are still
    // the same file; with this lossy format the title can't be changed without encoding the audio
    // again, and the user has to be told.
    request.settings->SetHandlerID({request.format, u"MU-LAW"});
    const test::ExportPtr operation = test::MakeOperation(store.host, request);
    operation->ProcessStart(true);
    EXPECT_THAT(vidavad::utility::UTF16to8(operation->GetWarningText()), testing::HasSubstr("encoded anew"));
}

// Four exports with different audio share the target and even the name proposed for the writing.
// All must succeed, and the file must hold one version from beginning to end; which one is left
// open.
TEST(ExportThreads, ManySavesOfOneFileGiveTheWholeAudioOfOne) {
    test::MediaStore store;
    const std::u16string path = store / "take.wav";
    std::vector<test::ExportPtr> saves;
    std::vector<test::Channels> versions;
    for (unsigned i = 0; i < 4; ++i) {
        // The seeds 1 to 4 give four different versions, so that a file mixed from two of them
        // equals none.
        versions.push_back({test::MakeNoise(200000, i + 1)});
        const auto document = test::MakeDocument(versions.back());
        const boost::intrusive_ptr<FerroAudioFileSettings> settings(new FerroAudioFileSettings);
        AudioFormat format = document->GetAudioFormat();
        format.SetSampleType(kAudioSampleType_Float32);
        settings->SetAudioFormat(format);
        // All four operations are made before the first one starts, so each of them has the same
        // target in view while the others run.
        saves.push_back(test::MakeOperation(
            store.host,
            {.document = document, .settings = settings, .target = path, .temporary = store / "saving.tmp"}));
    }
    std::vector<std::thread> workers;
    for (const test::ExportPtr& save : saves) workers.emplace_back([save] { save->ProcessStart(false); });
    // This thread pumps until every status is past Processing, which relies on the final states
    // being ordered behind it. Joining first would block the thread and end the pumping that the
    // workers may wait for.
    store.store.PumpUntil([&] {
        return std::all_of(saves.begin(), saves.end(), [](const auto& inSave) {
            return inSave->GetOperationStatus() > AsyncOperation::Processing;
        });
    });
    for (std::thread& worker : workers) worker.join();
    for (const test::ExportPtr& save : saves) EXPECT_TRUE(save->DidSaveComplete());
    EXPECT_THAT(store.ListFiles(), ElementsAre("take.wav"));
    EXPECT_THAT(versions, testing::Contains(test::ReadAll(*test::Open(store.host, path).document)));
}

/// Only the title has changed, and goes into the file as it is.
TEST(ExportThreads, WhoSavesTwiceQuicklyGetsNoWarning) {
    test::MediaStore store;
    const std::u16string path = store / "take.wav";
    test::WriteFile(path,
                    test::MakeWave(test::MakeFormatChunk(1, 1, 48000, 16) + test::MakeChunk("data", Bytes(2000, 7))));
    const test::OpenedMedia take = test::Open(store.host, path);
    // Two saves with the same title run at once, and both read from the file that they replace.
    // One may thus find the file changed by the other, and must not warn of it. Twenty rounds give
    // the threads many chances to meet at an unlucky moment.
    for (int round = 0; round < 20; ++round) {
        const boost::intrusive_ptr<XmpMetadata> metadata(new XmpMetadata);
        // The title grows by a character with each round, so its length, 1 + round, tells this
        // round's title from the one before.
        metadata->SetAudioTitle(std::u16string(1 + round, u't'));
        std::vector<test::ExportPtr> saves;
        std::vector<std::thread> workers;
        for (int i = 0; i < 2; ++i) {
            saves.push_back(test::MakeOperation(store.host, {.document = take.document,
                                                             .settings = take.settings,
                                                             .source = path,
                                                             .target = path,
                                                             .metadata = metadata}));
            // The thread gets its own copy of the pointer. A reference to the element would be
            // lost when the next push_back moves the vector's contents.
            workers.emplace_back([save = saves.back()] { save->ProcessStart(false); });
        }
        for (const test::ExportPtr& save : saves)
            store.store.PumpUntil([&] { return save->GetOperationStatus() > AsyncOperation::Processing; });
        for (std::thread& worker : workers) worker.join();
        for (const test::ExportPtr& save : saves) EXPECT_EQ(save->GetWarningText(), u"");
        EXPECT_EQ(ReadTitle(path).size(), 1u + round);
    }
}

/// As by a window that lists the files of a folder.
TEST(ExportThreads, AFileThatIsLookedIntoMeanwhileIsSaved) {
    test::MediaStore store;
    const std::u16string path = store / "take.wav", others[] = {store / "1.wav", store / "2.wav", store / "3.wav"};
    const Bytes wave = test::MakeWave(test::MakeFormatChunk(1, 1, 48000, 16) + test::MakeChunk("data", Bytes(2000, 7)));
    test::WriteFile(path, wave);
    for (const std::u16string& other : others) test::WriteFile(other, wave);
    const test::OpenedMedia take = test::Open(store.host, path);
    std::atomic<bool> isDone{false};
    // Opens and closes the target and three other files without a pause while it is saved fifty
    // times. A reader that just looks in must at most delay a save, not make it fail.
    std::thread browser([&] {
        const auto look = [&](const std::u16string& inPath) {
            FerroFileWrapper file;
            // The answer is ignored, since at some moments the file may not be open to others.
            // What counts is whether the saves succeed.
            store.host.OpenFile(inPath, file);
        };
        while (!isDone) {
            look(path);
            for (const std::u16string& other : others) look(other);
        }
    });
    for (int i = 0; i < 50; ++i) EXPECT_TRUE(test::Save(store.host, take, path)->DidSaveComplete());
    // Has to come before the join, as the other thread ends only when it sees this.
    isDone = true;
    browser.join();
}

TEST(ExportThreads, ATitleThatIsSavedMeanwhileHarmsNoAudio) {
    test::MediaStore store;
    const std::u16string path = store / "take.wav";
    // The audio grows by 1000 frames with each round, so that the two threads meet at different
    // moments of the export.
    for (unsigned round = 0; round < 30; ++round) {
        const test::Channels audio{test::MakeNoise(20000 + round * 1000, round)};
        const auto document = test::MakeDocument(audio);
        const boost::intrusive_ptr<FerroAudioFileSettings> settings(new FerroAudioFileSettings);
        AudioFormat format = document->GetAudioFormat();
        format.SetSampleType(kAudioSampleType_Float32);
        settings->SetAudioFormat(format);
        const test::ExportPtr save =
            test::MakeOperation(store.host, {.document = document, .settings = settings, .target = path});
        std::thread worker([&] { save->ProcessStart(false); });
        // Writes titles of 5, 6000 and 5 characters into the file that is being replaced. The long
        // one needs more room than the short ones, so parts of the file may have to move. Whether
        // a writing succeeds is not asked, for in the first round there may be no file yet.
        std::thread other([&] {
            XmpMetadata metadata;
            for (const std::size_t length : {5, 6000, 5}) {
                metadata.SetAudioTitle(std::u16string(length, u't'));
                metadata.WriteToFile(path, 0, nullptr);
                std::this_thread::yield();
            }
        });
        // Pumps until the export has ended and joins both threads before the round ends, because
        // they use its locals by reference.
        store.store.PumpUntil([&] { return save->GetOperationStatus() > AsyncOperation::Processing; });
        worker.join();
        other.join();
        EXPECT_TRUE(save->DidSaveComplete());
        // The samples must be equal in full: a title written at the wrong moment could otherwise
        // land in the middle of them.
        EXPECT_TRUE(test::ReadAll(*test::Open(store.host, path).document) == audio);
    }
}

/// The disk had refused a block of it when the program was killed.
TEST(ExportRecoveryTest, ARecordingWithAGapIsSavedLikeAnyOther) {
    test::ManualClock clock;
    test::MediaStore store;
    const std::u16string path = store / "take.wav";
    // Blocks are measured in bytes and hold floats, so a block has a quarter as many samples.
    // Three of them and 10 samples more make four blocks, the last one hardly filled, which gives
    // the gap a full block on both sides.
    const std::int64_t block = perf::GetAFSBlockSize() / sizeof(float), frames = 3 * block + 10;
    test::Samples samples(static_cast<std::size_t>(frames), 0.5f);
    vidavad::proplist::PropList stored;
    afs::BlockIndex gap = afs::kNoBlock;
    {
        const auto file =
            afs::AudioFileSystem::AudioFileOpenWave(path, AudioFormat::CreateDefaultAudioFormat(1, 48000), false);
        ASSERT_TRUE(file->WriteChannels(0, frames, {samples.data()}, 0, 0));
        // The block behind the first, so the gap covers the samples from block up to 2 * block -
        // 1.
        gap = afs::AudioFileSystem::GetBlockPtrFromIndex(file->GetBlockBegin())->next;
        file->EndWrite(true);
        // The document is stored before the crash, since it is made again from this list
        // afterwards. Its audio has to come from what the recovery finds.
        AudioSourceSequence::Create(path, file, u"Take")->SerializeOut(stored);
        store.store.Crash(clock);
    }
    std::vector<std::u16string> recoveryFiles;
    afs::AudioFileSystem::GetReferencedRecoveryFiles(store.store.RecoveryDir(), recoveryFiles);
    Bytes table = test::ReadFile(recoveryFiles[0]);
    // The code counts 8 bytes for the head of the table and 20 for each entry, with the count 8
    // bytes into the entry. For an index of 1 that is 8 + 20 + 8 = 36, so the bytes 36 to 39
    // become zero, and the block then holds nothing.
    std::fill_n(table.begin() + 8 + 20 * gap + 8, 4, std::uint8_t{0});  // the count of its bytes
    test::WriteFile(recoveryFiles[0], table);
    // Emptied before the recovery, so that it works from the changed table alone.
    test::WriteFile(recoveryFiles[3], {});  // the log
    ASSERT_TRUE(store.store.Recover());

    // The settings come from the file, while the document is replaced by the recovered one with
    // the gap. The save thus takes the audio from the recovered blocks.
    test::OpenedMedia take = test::Open(store.host, path);
    take.document = AudioSourceSequence::CreateFromSerialized(stored);
    ASSERT_TRUE(take.document);
    const auto save = test::Save(store.host, take, path);
    EXPECT_EQ(save->GetOperationStatus(), AsyncOperation::Completed);
    EXPECT_EQ(save->GetOperationError().GetErrorText(), u"");
    const test::Samples saved = test::ReadAll(*test::Open(store.host, path).document)[0];
    // The gap keeps its length: without it the sound behind would move forward by a block. The
    // three checks below look at the first sample of the blocks before, in and behind the gap, and
    // allow the silence a small deviation from zero.
    ASSERT_EQ(std::ssize(saved), frames);
    EXPECT_EQ(saved[0], 0.5f);
    EXPECT_NEAR(saved[static_cast<std::size_t>(block)], 0.0f, 1e-3f);
    EXPECT_EQ(saved[static_cast<std::size_t>(2 * block)], 0.5f);
}

}  // namespace
