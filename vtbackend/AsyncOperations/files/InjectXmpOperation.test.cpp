/*
 * Runs the operation on real files in a MediaStore and checks what is in them afterwards, which
 * error text comes, and what becomes of others who use the same file meanwhile. ProcessStart(true)
 * has finished the work when it returns, so results are read right after it. The progress signal
 * is the way into the middle of an operation: tests read, cancel or try a second write from there.
 * The threaded test instead watches the disk to find the moment when a file is about to be
 * replaced.
 */
#include "vtbackend/AsyncOperations/files/InjectXmpOperation.h"

#include "support/Disk.h"
#include "support/MediaStore.h"
#include "support/WaveFile.h"
#include "vtbackend/AsyncOperations/files/CopyFileOnDiskOperation.h"
#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.h"
#include "vtbackend/metadata/XmpMetadata.h"

#include <gtest/gtest.h>

#include <atomic>
#include <filesystem>
#include <functional>
#include <string_view>
#include <thread>

using namespace vtb;
using test::operator+;
using test::ReadTitle;

namespace {

// Runs a whole operation that saves one title and returns it when it has ended, for its status or
// error. inMeanwhile is called at each progress change, thus at 33 percent before the write and at
// 66 and 100 after it.
boost::intrusive_ptr<InjectXmpOperation> Inject(
    const std::u16string& inPath, const std::u16string& inTitle, const std::function<void()>& inMeanwhile = [] {}) {
    const boost::intrusive_ptr<XmpMetadata> metadata(new XmpMetadata);
    metadata->SetAudioTitle(inTitle);
    const boost::intrusive_ptr<InjectXmpOperation> operation(new InjectXmpOperation(u"", u"", inPath, metadata, 0));
    operation->ConnectToProgressChangedSignal([&](float, bool) { inMeanwhile(); });
    operation->ProcessStart(true);
    return operation;
}

TEST(InjectXmp, DocumentsGoOnWithTheirAudioAndOverview) {
    test::MediaStore store;
    const std::u16string path = store / "take.wav";
    test::Bytes samples(1000000);
    // The multiplication scatters the values, 0, 227 and 198 for the first three, so that audio
    // read from a shifted position would not pass for the right one.
    for (std::size_t i = 0; i < samples.size(); ++i) samples[i] = static_cast<std::uint8_t>(i * 2654435761u >> 20);
    test::WriteFile(path, test::MakeWave(test::MakeFormatChunk(1, 1, 48000, 16) + test::MakeChunk("data", samples)));
    // The document and the engine's file are opened before the first title is written and stay
    // open through both, since readers that are already there are the ones at risk.
    const auto document = test::Open(store.host, path, true).document;
    const auto engineFile = afs::AudioFileSystem::AudioFileOpenWave(path, {}, true);
    // The overview must be complete before it is saved as a peak file, which the last lines of
    // this test need.
    store.store.PumpUntil([&] { return !document->IsGeneratingPeaks(); });
    ASSERT_TRUE(document->SavePeakFile(path));
    ASSERT_TRUE(document->PeakFileExists(path));
    const test::Channels audio = test::ReadAll(*document);

    // The long title comes second, so it is written over metadata that are already there and needs
    // far more room than they did.
    for (const std::u16string& title : {std::u16string(u"Song"), std::u16string(5000, u'x')}) {
        const auto readAll = [&] {
            EXPECT_TRUE(test::ReadAll(*document) == audio);
            test::Bytes read(samples.size());
            EXPECT_EQ(engineFile->SeekRead(0, static_cast<std::uint32_t>(read.size()), read.data()), read.size());
            EXPECT_TRUE(read == samples);
        };
        EXPECT_EQ(Inject(path, title, readAll)->GetOperationStatus(), AsyncOperation::Completed);
        EXPECT_EQ(ReadTitle(path), title);
    }
    // Saving a title changes the file the peaks were made from. They still count as current only
    // because WriteMetadataInPlace marks the peak file anew after the write; otherwise this
    // document would begin to generate them again.
    const auto again = test::Open(store.host, path, true).document;
    EXPECT_FALSE(again->IsGeneratingPeaks());
}

// Missing metadata and an empty path are refused at once, while the missing file gets as far as
// the write. All three give the general text, not the one for a file in work.
TEST(InjectXmp, SaysWhenItCannotBeDone) {
    test::MediaStore store;
    const boost::intrusive_ptr<InjectXmpOperation> operations[] = {
        new InjectXmpOperation(u"", u"", store / "take.wav", nullptr, 0),
        new InjectXmpOperation(u"", u"", u"", new XmpMetadata, 0),
        new InjectXmpOperation(u"", u"", store / "missing.wav", new XmpMetadata, 0x57415620)};
    for (const auto& operation : operations) {
        operation->ProcessStart(true);
        EXPECT_EQ(operation->GetOperationError().GetErrorCode(), -1);
        EXPECT_EQ(operation->GetOperationError().GetErrorText(), u"There was a problem saving the metadata.");
    }
    // A failed attempt must not create the missing file, nor leave a sidecar for it.
    EXPECT_TRUE(store.ListFiles().empty());
}

TEST(InjectXmp, CancelledInTimeItLeavesTheFileAsItIsAndLaterItHasCompleted) {
    test::MediaStore store;
    const std::u16string path = store / "take.wav";
    const test::Bytes wave = test::MakeWave(test::MakeFormatChunk(1, 1, 48000, 16) + test::MakeChunk("data", {1, 2}));
    const boost::intrusive_ptr<XmpMetadata> metadata(new XmpMetadata);
    metadata->SetAudioTitle(u"Song");
    for (const bool isInTime : {true, false}) {
        test::WriteFile(path, wave);
        const boost::intrusive_ptr<InjectXmpOperation> operation(new InjectXmpOperation(u"", u"", path, metadata, 0));
        // Cancels as soon as the state of the file fits the round. In the first the file still
        // equals wave at 33 percent, so Process returns before the write. In the second the cancel
        // comes at 66 percent, after IgnoreCancel, and changes nothing.
        operation->ConnectToProgressChangedSignal([&](float, bool) {
            const bool isWritten = test::ReadFile(path) != wave;
            if (isWritten != isInTime) operation->Cancel();
        });
        operation->ProcessStart(true);
        EXPECT_EQ(operation->GetOperationStatus(), isInTime ? AsyncOperation::Canceled : AsyncOperation::Completed);
        EXPECT_EQ(test::ReadFile(path) == wave, isInTime);
    }
}

/// They would go with the old file, or stand where the next samples belong.
TEST(InjectXmp, TitlesAreNotSavedIntoAFileInWork) {
    test::MediaStore store;
    const std::u16string path = store / "take.wav", link = store / "link.wav", other = store / "other.wav";
    const test::Bytes samples(400000, 7);
    const test::Bytes wave = test::MakeWave(test::MakeFormatChunk(1, 1, 48000, 16) + test::MakeChunk("data", samples));
    std::filesystem::create_symlink("take.wav", link);
    // Tries each name in two ways. WriteToFile is called directly as well, without the operation
    // around it, so the refusal has to come from the write itself and hold for every caller.
    const auto tryTitles = [&] {
        for (const std::u16string& name : {path, link}) {
            EXPECT_NE(Inject(name, u"Lost")->GetOperationError().GetErrorText(), u"");
            XmpMetadata metadata;
            metadata.SetAudioTitle(u"Lost");
            EXPECT_FALSE(metadata.WriteToFile(name, 0, nullptr));
        }
    };
    // Titles are tried once, at the first progress change, unless that is already the 100 percent.
    // The operation itself must end without an error, undisturbed by the attempts.
    const auto run = [&](const AsyncOperation::Ptr& inOperation) {
        bool isTried = false;
        inOperation->ConnectToProgressChangedSignal([&](float inPercent, bool) {
            if (std::exchange(isTried, true) || inPercent == 100.0f) return;
            tryTitles();
        });
        inOperation->ProcessStart(true);
        EXPECT_TRUE(isTried);
        EXPECT_EQ(inOperation->GetOperationError().GetErrorText(), u"");
    };
    using vidavad::filesupport::File;
    // The file is in work in four roles: as the target of a save from itself, as the target of a
    // copy, as the source of a copy, and as a recording.
    const std::pair<const char*, std::function<void()>> cases[] = {
        {"saved", [&] { run(test::MakeSave(store.host, test::Open(store.host, path), path)); }},
        {"replaced by a copy", [&] { run(new CopyFileOnDiskOperation(u"", u"", File(other), File(path))); }},
        {"copied",
         [&] {
             // Here path is only read, yet titles are refused for it too. The copy must carry the
             // title the source had at the beginning.
             run(new CopyFileOnDiskOperation(u"", u"", File(path), File(other)));
             EXPECT_EQ(ReadTitle(other), u"Song");
         }},
        {"recorded", [&] {
             // One channel of 16 bits, as in wave, so that the duration checked below is the same
             // for a recording. The titles are tried between its two halves of 200000 bytes.
             auto format = zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(1, 48000);
             format.SetSampleType(zodedezezuriz::kAudioSampleType_Int16);
             const auto take = afs::AudioFileSystem::AudioFileOpenWave(path, format, false);
             const auto half = static_cast<std::uint32_t>(samples.size() / 2);
             take->SeekWrite(0, half, samples.data(), true);
             tryTitles();
             take->SeekWrite(half, half, samples.data(), true);
             take->EndWrite(true);
         }}};
    for (const auto& [name, work] : cases) {
        SCOPED_TRACE(name);
        test::WriteFile(path, wave);
        test::WriteFile(other, wave);
        EXPECT_EQ(Inject(path, u"Song")->GetOperationError().GetErrorText(), u"");
        work();
        // Which title is left depends on the work, for one of the copies comes from a file without
        // any; so only the refused one is ruled out.
        EXPECT_NE(ReadTitle(path), u"Lost");
        // Once the work is over the file must be free again, and a title saved through the link
        // must arrive in the file it leads to.
        EXPECT_EQ(Inject(link, u"Song")->GetOperationError().GetErrorText(), u"");
        EXPECT_EQ(ReadTitle(path), u"Song");
        const auto document = test::Open(store.host, path).document;
        // 400000 bytes at 2 bytes a sample make 200000 samples: no audio was lost, and no metadata
        // were taken for audio.
        EXPECT_EQ(document->GetDuration(), 200000);
    }
    // The two files and the link; a sidecar or a temporary file left behind would be counted too.
    EXPECT_EQ(store.ListFiles().size(), 3u);
}

// Opening the link for writing puts a new file under its name and leaves the old one alone. So the
// name of the link is refused while the take is open, and the file it led to accepts a title,
// unlike above, where both names mean one file.
TEST(InjectXmp, ATakeThatReplacesALinkIsInWorkAndNotWhatTheLinkLedTo) {
    test::MediaStore store;
    const std::u16string path = store / "take.wav", link = store / "link.wav";
    const test::Bytes wave = test::MakeWave(test::MakeFormatChunk(1, 1, 48000, 16) + test::MakeChunk("data", {1, 2}));
    test::WriteFile(path, wave);
    std::filesystem::create_symlink("take.wav", link);
    const auto take = afs::AudioFileSystem::AudioFileOpenWave(link, {}, false);
    EXPECT_TRUE(test::ReadFile(path) == wave);
    EXPECT_NE(Inject(link, u"Lost")->GetOperationError().GetErrorText(), u"");
    EXPECT_EQ(Inject(path, u"Song")->GetOperationError().GetErrorText(), u"");
}

/// Tells when a file is about to take the place of another.
struct WatchedDisk : test::Disk {
    // Stands in for the disk as long as it lives, and hands each call on to the real one.
    WatchedDisk() { Set(this); }
    ~WatchedDisk() override { Set(nullptr); }
    int Create(const char* inPath, int inFlags, mode_t inRights) override {
        // Set before the file is created, so that the waiting thread can act while the replacement
        // is still being made.
        if (std::string_view(inPath).find("~$take") != std::string_view::npos) isReplacing = true;
        return Disk::Create(inPath, inFlags, inRights);
    }
    std::atomic<bool> isReplacing{false};
};

/// Where nothing can be added to a file, a new one takes its place, and must not take that of the recording.
TEST(InjectXmpThreads, ATakeUnderTheNameOfAFileWhoseTitleIsJustSavedIsKept) {
    WatchedDisk disk;  // before the store, whose threads write until it ends
    test::MediaStore store;
    const std::u16string path = store / "take.wav";
    const test::Bytes wave =
        test::MakeWave(test::MakeFormatChunk(1, 1, 48000, 16) + test::MakeChunk("data", test::Bytes(400000, 7)));
    // How the two threads meet differs from run to run, hence several rounds.
    for (int round = 0; round < 5; ++round) {
        test::WriteFile(path, wave);
        EXPECT_EQ(Inject(path, u"One")->GetOperationError().GetErrorText(), u"");
        // The bytes added behind the chunks keep the second title from being added in place. It
        // needs a new file, and the wait below ends only when that is created.
        test::WriteFile(path, test::ReadFile(path) + test::Bytes(1000, 9));
        // Has to stand after the preparation and before the thread starts: a flag left from the
        // round before would end the wait too soon.
        disk.isReplacing = false;
        std::thread title([&] {
            XmpMetadata metadata;
            metadata.SetAudioTitle(u"Two");
            EXPECT_TRUE(metadata.WriteToFile(path, 0, nullptr));
        });
        while (!disk.isReplacing) std::this_thread::yield();
        // Opened for writing while the other thread is still at its title; from then on the name
        // belongs to the recording.
        const auto take = afs::AudioFileSystem::AudioFileOpenWave(path, {}, false);
        title.join();
        take->SeekWrite(0, 1000, wave.data(), true);
        take->EndWrite(true);
        // The take holds 1000 bytes of audio and its headers, the old file more than 400000. A
        // size below 10000 shows that the title's new file did not replace the take.
        EXPECT_LT(test::ReadFile(path).size(), 10000u);
    }
}

/// Where a format's plug-in keeps the packet, or has to ask the user before it can tell, nobody would look for a title
/// beside the file.
TEST(InjectXmp, TitlesThatOnlyAPlugInCanWriteAreRefused) {
    test::MediaStore store;
    store.formats.AddAu();
    // This format answers the question before opening by asking for the user, so nobody can tell
    // without him whether it keeps a packet.
    store.formats.AddScripted("Asking").answers[ferro::kFerroInterfaceCommand_PreOpenForRead] = [](void*,
                                                                                                   void* inFile) {
        static_cast<ferro::FerroPreOpenInterface*>(inFile)->SetRequiresUserInteraction(true);
        return 0;
    };
    FerroHost::Instance().Initialize(nullptr, {}, {});
    // The length is given because the text contains zeros; without it the string would end after
    // the first 4 of its 26 bytes.
    const std::string header(".snd\0\0\0\x18\xFF\xFF\xFF\xFF\0\0\0\3\0\0\xBB\x80\0\0\0\1\0\0", 26);
    const boost::intrusive_ptr<XmpMetadata> metadata(new XmpMetadata);
    const boost::intrusive_ptr<FerroAudioFileSettings> settings(new FerroAudioFileSettings);
    settings->SetAudioFormat(zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(1, 48000));
    for (const std::string name : {"take.au", "take.scr"}) {
        SCOPED_TRACE(name);
        const std::u16string path = store / name, copy = store / "copy";
        test::WriteFile(path, test::Bytes(header.begin(), header.end()));
        EXPECT_EQ(Inject(path, u"Song")->GetOperationError().GetErrorText(),
                  u"The metadata of this file can only be changed by saving the file.");

        // A copy that is given metadata of its own fails when they cannot be stored.
        const vidavad::filesupport::File file(path), target(copy);
        const AsyncOperation::Ptr copying(new CopyFileOnDiskOperation(u"", u"", file, target, metadata, 0));
        copying->ProcessStart(true);
        EXPECT_EQ(copying->GetOperationError().GetErrorText(), u"XMP metadata could not be written to the file.");

        // A save, unlike the copy, completes and only warns, whether it goes to another file or
        // over its own source. The unchanged size shows that no packet was appended.
        for (const std::u16string& savedTo : {copy, path}) {
            const test::ExportPtr save = test::MakeOperation(
                store.host,
                {.settings = settings, .source = path, .target = savedTo, .metadata = metadata, .hasWriter = false});
            save->ProcessStart(true);
            EXPECT_TRUE(save->DidSaveComplete());
            EXPECT_NE(save->GetWarningText(), u"");
            EXPECT_EQ(test::ReadFile(savedTo).size(), header.size());
        }
        std::filesystem::remove(copy);
    }
    // No sidecar may lie beside either file.
    EXPECT_EQ(store.ListFiles(), (std::vector<std::string>{"take.au", "take.scr"}));
    // The host is one instance for the whole program, so it is ended here and not left running for
    // the next test.
    FerroHost::Instance().Terminate();
}

}  // namespace
