// After a crash, media files that a document read in place are opened again by the format plug-ins.
#include "support/AudioStore.h"
#include "support/FormatFolder.h"
#include "support/WaveFile.h"
#include "vtbackend/AsyncOperations/files/FileReplacement.h"
#include "vtbackend/AudioFileSubSystem/AudioFileSystem.h"
#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.h"
#include "vtbackend/FerroHost/FerroFileWrapper.h"
#include "vtbackend/FerroHost/FerroHost.h"
#include "vtbackend/FerroHost/FerroReaderOpenOptions.h"
#include "vtbackend/FerroHost/MediaReader.h"
#include "vtbackend/FerroHost/MedioraMediaReader.h"
#include "vtbackend/layers/vidavad/PropList.h"
#include "vtbackend/metadata/XmpMetadata.h"
#include "vtbackend/queues/AsyncOperationError.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <numeric>
#include <thread>
#include <vector>

using namespace vtb;
using afs::AudioFileSystem;
using test::Bytes;
using test::operator+;
using vidavad::proplist::PropList;
using vidavad::utility::Guid;

namespace {

// Fixture for files read in place through the host's plug-ins. Where a test goes through a crash,
// it writes the state of an open file into a PropList, lets the store crash and recover, and
// builds the file again from that list alone.
struct MediaRecovery : testing::Test {
    // The body of a destructor runs before the members go, so the host shuts down while the
    // formats and the store still exist.
    ~MediaRecovery() override { host.Terminate(); }

    // Returns null when the host opens the file but its reader can't be used in place; the tests
    // for refusals rely on that. The wrapper ends with this call, so the result has to live
    // without it.
    AudioFileSystem::FilePtr OpenInPlace(const std::u16string& inPath, const Guid& inHandler,
                                         const std::u16string& inPrivateSettings = {}) {
        FerroFileWrapper file;
        FerroReaderOpenOptions options;
        options.privateSettings = inPrivateSettings;
        EXPECT_TRUE(host.OpenFileWithOptions(inPath, inHandler, file, options));
        return CreateVirtualAudioFileFromMediaReader(inPath, file.GetMediaReader());
    }

    // The order matters: members are destroyed from the last to the first, so the host goes before
    // the formats and the store it worked with.
    test::ManualClock clock;
    test::AudioStore store;
    test::FormatFolder formats;
    FerroHost host;
};

// Asks for the whole length in one read from position 0. A short read fails the test, but the
// buffer still comes back at full size, with zeros where nothing arrived.
Bytes ReadAll(afs::VirtualAudioFile& inFile) {
    Bytes bytes(static_cast<std::size_t>(inFile.GetLength()));
    EXPECT_EQ(inFile.SeekRead(0, static_cast<std::uint32_t>(bytes.size()), bytes.data()), bytes.size());
    return bytes;
}

TEST_F(MediaRecovery, FilesThatWereReadThroughPlugInsComeBackThroughThem) {
    formats.AddWave();
    test::FerroScript& script = formats.AddScripted("Other");
    // Without this flag the file would not be read in place, and OpenInPlace would return null.
    script.formatFlags = ferro::kFormatFlag_RawSamples;
    host.Initialize(nullptr, {}, {});

    // The samples do not begin where the file does, and fill more than one block.
    Bytes samples(300000);
    // The bytes count 1, 2, ... 255, 0, 1 and so on, so a read that starts a few bytes off gives a
    // different result.
    std::iota(samples.begin(), samples.end(), std::uint8_t{1});
    const std::u16string wavePath = store.Folder() / "take.wav", otherPath = store.Folder() / "take.scr";
    test::WriteFile(wavePath,
                    test::MakeWave(test::MakeChunk("bext", Bytes(1001)) + test::MakeFormatChunk(1, 2, 48000, 24) +
                                   test::MakeChunk("data", samples)));
    // Seven bytes that are no audio: the 40000 bytes read from this file below can only come from
    // the plug-in.
    test::WriteFile(otherPath, {'n', 'o', ' ', 'W', 'A', 'V', 'E'});

    PropList wave, other;
    Bytes otherSamples;
    {
        const auto waveFile = OpenInPlace(wavePath, FerroHost::GetNativeHandlerID(FerroHost::kNativePlugin_Wave));
        const auto otherFile = OpenInPlace(otherPath, Guid::StringToGUID(script.id), u"chosen");
        EXPECT_EQ(waveFile->GetFormat().GetSampleType(), zodedezezuriz::kAudioSampleType_Int24);
        EXPECT_TRUE(ReadAll(*waveFile) == samples);
        otherSamples = ReadAll(*otherFile);
        EXPECT_EQ(otherSamples.size(), 40000u);
        waveFile->SerializeOut(wave);
        otherFile->SerializeOut(other);
        // Crashes while both files are still open; their destructors run only after it, at the end
        // of the block.
        store.Crash(clock);
    }
    std::u16string settings;
    // Set after the crash, so it sees only the opening done for recovery. It replaces the script's
    // own answer and therefore has to pass on the session data and the raw samples flag itself.
    script.answers[5] = [&](void*, void* inInterface) {
        auto& open = *static_cast<ferro::FerroOpenInterface*>(inInterface);
        settings = open.GetFormatInterface()->GetPrivateSettings();
        open.SetSessionData(&script);
        open.SetFormatFlags(script.formatFlags);
        return 0;
    };
    ASSERT_TRUE(store.Recover());
    // From here on only the two lists link the new files to the old ones.
    const auto waveFile = AudioFileSystem::AudioFileCreateFromSerialized(wave);
    const auto otherFile = AudioFileSystem::AudioFileCreateFromSerialized(other);
    ASSERT_TRUE(waveFile && otherFile);
    EXPECT_TRUE(ReadAll(*waveFile) == samples);
    EXPECT_TRUE(ReadAll(*otherFile) == otherSamples);
    // Nothing after the crash passes these settings in, so they must have travelled in the
    // serialized list.
    EXPECT_EQ(settings, u"chosen");
    EXPECT_EQ(test::ReadFile(otherPath).size(), 7u);  // never written to
}

TEST_F(MediaRecovery, AFileThatItsPlugInRefusesIsNotTakenForSamples) {
    test::FerroScript& script = formats.AddScripted("Other");
    script.formatFlags = ferro::kFormatFlag_RawSamples;
    host.Initialize(nullptr, {}, {});
    const std::u16string path = store.Folder() / "take.scr";
    // The file holds 100000 readable bytes while the plug-in gives 40000. Falling back to the
    // bytes on disk would therefore yield a file, where null is wanted.
    test::WriteFile(path, Bytes(100000, 77));
    PropList saved;
    {
        const auto file = OpenInPlace(path, Guid::StringToGUID(script.id));
        EXPECT_EQ(ReadAll(*file).size(), 40000u);
        file->SerializeOut(saved);
        store.Crash(clock);
    }
    script.answers[5] = [](void*, void*) { return -4; };
    ASSERT_TRUE(store.Recover());
    EXPECT_FALSE(AudioFileSystem::AudioFileCreateFromSerialized(saved));
    // With the refusal gone, the same list opens the file: a failed attempt does not use it up.
    script.answers.clear();
    EXPECT_TRUE(AudioFileSystem::AudioFileCreateFromSerialized(saved));
}

/// A link, or a folder under another name, leads there too.
TEST_F(MediaRecovery, AFileThatCameBackIsNotSavedOverUnderAnotherOfItsNames) {
    formats.AddWave();
    host.Initialize(nullptr, {}, {});
    const std::u16string path = store.Folder() / "take.wav", link = store.Folder() / "link.wav";
    test::WriteFile(
        path, test::MakeWave(test::MakeFormatChunk(1, 1, 48000, 16) + test::MakeChunk("data", Bytes(200000, 77))));
    // The target is relative and is resolved from the link's own folder, so it leads to the file
    // at path.
    std::filesystem::create_symlink("take.wav", link);
    PropList held, waiting;
    {
        const Guid wave = FerroHost::GetNativeHandlerID(FerroHost::kNativePlugin_Wave);
        // Two files on one path give two lists: one is reopened before the save, the other only
        // after the path has been overwritten.
        const auto first = OpenInPlace(path, wave), second = OpenInPlace(path, wave);
        first->SerializeOut(held);
        second->SerializeOut(waiting);
        store.Crash(clock);
    }
    ASSERT_TRUE(store.Recover());
    // Asks under the link's name but writes to the real one. When the check throws, the write is
    // not reached and the samples stay as they were.
    const auto save = [&] {
        FileReplacement(vidavad::filesupport::File(link), {1, "", ""}).CheckIsFree();
        test::WriteFile(path, Bytes(200000, 9));
    };
    {
        const auto file = AudioFileSystem::AudioFileCreateFromSerialized(held);
        ASSERT_TRUE(file);
        file->Quiet();  // as one of too many files to keep them all open
        EXPECT_THROW(save(), AsyncOperationException);
    }
    // The reopened file was released at the end of the block, so the same save now goes through.
    save();
    const auto file = AudioFileSystem::AudioFileCreateFromSerialized(waiting);
    ASSERT_TRUE(file);
    // The path now holds only nines, yet the file that was still waiting gets its old samples of
    // 77.
    EXPECT_TRUE(ReadAll(*file) == Bytes(200000, 77));
}

TEST_F(MediaRecovery, AFileThatTookTheNameOfALostOneIsSavedOverAndTheLostOneIsNot) {
    formats.AddWave();
    host.Initialize(nullptr, {}, {});
    const std::u16string path = store.Folder() / "take.wav", away = store.Folder() / "away.wav";
    test::WriteFile(
        path, test::MakeWave(test::MakeFormatChunk(1, 1, 48000, 16) + test::MakeChunk("data", Bytes(200000, 77))));
    PropList saved;
    {
        const auto file = OpenInPlace(path, FerroHost::GetNativeHandlerID(FerroHost::kNativePlugin_Wave));
        file->SerializeOut(saved);
        store.Crash(clock);
    }
    // Recovery now finds nothing under the name that the list was saved with.
    std::filesystem::rename(path, away);
    ASSERT_TRUE(store.Recover());
    const auto save = [&] {
        FileReplacement(vidavad::filesupport::File(path), {1, "", ""}).CheckIsFree();
        // Removing first makes the write create a new file instead of emptying the old one. In the
        // first round there is nothing to remove, which is no error.
        std::filesystem::remove(path);
        test::WriteFile(path, Bytes(1000, 9));
    };
    // The first round finds the name unused, the second finds the 1000 bytes left by the first.
    for (int i = 0; i < 2; ++i) EXPECT_NO_THROW(save());
    std::filesystem::rename(away, path);  // while no document has asked for it
    // The lost file is back under its own name, and this save takes that name from it. Its samples
    // must still be there for the list below.
    EXPECT_NO_THROW(save());
    const auto file = AudioFileSystem::AudioFileCreateFromSerialized(saved);
    ASSERT_TRUE(file);
    EXPECT_TRUE(ReadAll(*file) == Bytes(200000, 77));
}

/// Where nothing can be added to a file, a new one takes its place.
TEST_F(MediaRecovery, AFileWhoseTitleWasSavedComesBackWhicheverNameItWasSavedBy) {
    formats.AddWave();
    host.Initialize(nullptr, {}, {});
    const std::u16string path = store.Folder() / "take.wav", link = store.Folder() / "link.wav";
    Bytes wave = test::MakeWave(test::MakeFormatChunk(1, 1, 48000, 16) + test::MakeChunk("data", Bytes(200000, 77)));
    std::filesystem::create_symlink("take.wav", link);
    XmpMetadata metadata;
    // The file is opened and saved by its own name, then saved through the link, then opened
    // through the link.
    for (const auto& [openedBy, savedBy] : {std::pair(path, path), std::pair(path, link), std::pair(link, path)}) {
        test::WriteFile(path, wave);
        metadata.SetAudioTitle(u"One");
        ASSERT_TRUE(metadata.WriteToFile(path, 0, nullptr));
        // With bytes after the first title, saving the second one has to replace the file; the
        // comparison of identities below makes sure that it did.
        test::WriteFile(path, test::ReadFile(path) + Bytes(1000, 9));
        PropList saved;
        {
            const auto file = OpenInPlace(openedBy, FerroHost::GetNativeHandlerID(FerroHost::kNativePlugin_Wave));
            file->SerializeOut(saved);
            const auto before = vidavad::filesupport::File(path).GetIdentity();
            metadata.SetAudioTitle(u"Two");
            ASSERT_TRUE(metadata.WriteToFile(savedBy, 0, nullptr));
            ASSERT_NE(vidavad::filesupport::File(path).GetIdentity(), before);
            // The open file began with the earlier identity, yet the new file under this name must
            // count as in use too.
            EXPECT_THROW(FileReplacement(vidavad::filesupport::File(path), {1, "", ""}).CheckIsFree(),
                         AsyncOperationException);
            store.Crash(clock);
        }
        ASSERT_TRUE(store.Recover());
        const auto file = AudioFileSystem::AudioFileCreateFromSerialized(saved);
        ASSERT_TRUE(file);
        EXPECT_TRUE(ReadAll(*file) == Bytes(200000, 77));
    }
}

using MediaRecoveryThreads = MediaRecovery;

TEST_F(MediaRecoveryThreads, AFileWhoseTitleWasSavedSeveralTimesAtOnceComesBack) {
    const std::u16string path = store.Folder() / "take.wav";
    test::WriteFile(
        path, test::MakeWave(test::MakeFormatChunk(1, 1, 48000, 16) + test::MakeChunk("data", Bytes(200000, 77))));
    // Each call has its own metadata, so the threads share nothing but the path, which outlives
    // them.
    const auto saveTitle = [&path](const char16_t* inTitle) {
        XmpMetadata metadata;
        metadata.SetAudioTitle(inTitle);
        EXPECT_TRUE(metadata.WriteToFile(path, 0, nullptr));
    };
    saveTitle(u"Old");
    test::WriteFile(path, test::ReadFile(path) + Bytes(1000, 9));  // each title now takes a new file
    PropList saved;
    {
        const auto file = AudioFileSystem::AudioFileOpenWave(path, {}, true);
        file->SerializeOut(saved);
        std::vector<std::thread> workers;
        for (const char16_t* title : {u"One", u"Two", u"Six", u"Ten"}) workers.emplace_back(saveTitle, title);
        // All four replacements are finished before the crash, in whatever order they came, and
        // recovery has to find the samples after the last of them.
        for (std::thread& worker : workers) worker.join();
        store.Crash(clock);
    }
    ASSERT_TRUE(store.Recover());
    const auto file = AudioFileSystem::AudioFileCreateFromSerialized(saved);
    ASSERT_TRUE(file);
    EXPECT_TRUE(ReadAll(*file) == Bytes(200000, 77));
}

TEST_F(MediaRecovery, OnlyRawSamplesOfAKnownTypeAreReadInPlace) {
    test::FerroScript& script = formats.AddScripted("Other");
    host.Initialize(nullptr, {}, {});
    // The host does open the file, as OpenInPlace expects; it is the missing flag that makes the
    // result null.
    EXPECT_FALSE(OpenInPlace(u"take.scr", Guid::StringToGUID(script.id)));
    script.formatFlags = ferro::kFormatFlag_RawSamples;
    // The flag is set now, so only the unknown sample type is left as a reason to refuse.
    script.sampleType = static_cast<ferro::AudioSampleType>(31);
    EXPECT_FALSE(OpenInPlace(u"take.scr", Guid::StringToGUID(script.id)));
}

TEST_F(MediaRecovery, AFileTooManyIsRefusedAndNotEmpty) {
    test::FerroScript& script = formats.AddScripted("Other");
    script.formatFlags = ferro::kFormatFlag_RawSamples;
    host.Initialize(nullptr, {}, {});
    std::vector<AudioFileSystem::FilePtr> files;
    // Opens take0.scr, take1.scr and so on until null comes back. The vector keeps each file open,
    // so they add up to the limit.
    while (const auto file =
               OpenInPlace(u"take" + vidavad::utility::AsciiToUTF16(std::to_string(files.size())) + u".scr",
                           Guid::StringToGUID(script.id))) {
        // An empty file in place of null would keep the loop going, so it ends the test here.
        ASSERT_GT(file->GetLength(), 0) << files.size();
        files.push_back(file);
    }
    EXPECT_GT(files.size(), 5000u);
    // Closing one file makes room for exactly the next one. That one is a temporary, gone at the
    // end of its statement, which leaves the place free for the last opening.
    files.pop_back();
    EXPECT_TRUE(OpenInPlace(u"take.scr", Guid::StringToGUID(script.id)));
    script.sampleCount = 0;
    // No samples is a valid answer and gives a file of length 0, unlike the null of a refusal.
    EXPECT_EQ(OpenInPlace(u"take.scr", Guid::StringToGUID(script.id))->GetLength(), 0);
}

/// After a crash only its name tells which one it was.
TEST_F(MediaRecovery, AFileThatOthersReplaceWhileItIsOpenedIsReadUnderItsNameOrCopied) {
    formats.AddWave();
    host.Initialize(nullptr, {}, {});
    const std::u16string path = store.Folder() / "take.wav", next = store.Folder() / "next.wav";
    const auto write = [](const std::u16string& inPath, const Bytes& inSamples) {
        test::WriteFile(inPath,
                        test::MakeWave(test::MakeFormatChunk(1, 1, 48000, 16) + test::MakeChunk("data", inSamples)));
    };
    write(path, {1, 2});
    FerroFileWrapper file;
    ASSERT_TRUE(host.OpenFile(path, file));
    write(next, {3, 4});
    // The name now leads to the new file while the reader still has the old one open. Both hold
    // two bytes of samples, and the result reads those under the name: 3, 4.
    std::filesystem::rename(next, path);
    const auto audio = CreateVirtualAudioFileFromMediaReader(path, file.GetMediaReader());
    ASSERT_TRUE(audio);
    EXPECT_EQ(ReadAll(*audio), Bytes({3, 4}));

    ASSERT_TRUE(host.OpenFile(path, file));
    write(next, {5, 6, 7, 8});
    std::filesystem::rename(next, path);
    // This time the newcomer has four bytes of samples where the reader knows of two, so it can't
    // stand in and the result is null.
    EXPECT_FALSE(CreateVirtualAudioFileFromMediaReader(path, file.GetMediaReader()));
    Bytes bytes(2);
    // The reader still delivers the file it opened, so its samples can be copied instead.
    EXPECT_TRUE(file.GetMediaReader()->ReadRawSampleBytes(0, 2, bytes.data()));
    EXPECT_EQ(bytes, Bytes({3, 4}));
}

// A missing reader is not a refusal: the result is a usable file of length 0, not null.
TEST_F(MediaRecovery, WithoutAReaderTheFileIsEmpty) {
    const auto file = CreateVirtualAudioFileFromMediaReader(u"anything", nullptr);
    ASSERT_TRUE(file);
    EXPECT_EQ(file->GetLength(), 0);
}

}  // namespace
