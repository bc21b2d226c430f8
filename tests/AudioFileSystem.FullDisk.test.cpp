/*
 * Checks that audio survives when the disk takes no more, and that work goes on once there is
 * room. In most tests a FullDisk in an inner scope limits how long any one file may grow, and the
 * end of that scope lifts the limit. Audio is written before or under the limit and read back
 * afterwards, from the same object or by opening the path again. Where retries depend on time, a
 * ManualClock is advanced by hand; two tests put their own Disk in place, to count writes or to
 * catch a rename.
 */
#include "vtbackend/AudioFileSubSystem/AudioFileSystem.h"
#include "support/AudioStore.h"
#include "support/Disk.h"
#include "support/FullDisk.h"
#include "support/WaveFile.h"
#include "vtbackend/AudioFileSubSystem/AudioFileCache.h"
#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.h"
#include "vtbackend/core/PerformanceSettings.h"
#include "vtbackend/layers/vidavad/PropList.h"
#include "vtbackend/layers/vidavad/WorkMark.h"

#include <gtest/gtest.h>

#include <atomic>
#include <cerrno>
#include <functional>
#include <string>
#include <thread>

namespace {

using namespace vtb::afs;
using test::operator+;

/// Mono audio, one block at a time.
class Recording {
public:
    // Block n is filled with the value n + 1, so silence in place of lost audio is not taken for
    // block 0.
    bool Write(int inBlock, std::uint32_t inFlags) {
        std::vector<float> samples(mFrames, static_cast<float>(inBlock + 1));
        return mFile->WriteChannels(inBlock * mFrames, mFrames, {samples.data()}, inFlags, 0);
    }
    float Read(int inBlock) {
        std::vector<float> samples(mFrames);
        const bool isRead = mFile->ReadChannels(inBlock * mFrames, mFrames, {samples.data()}, 0, 0);
        // -1 stands for a failed read and for a block whose first and last samples differ, as
        // after a write that was done in part.
        return isRead && samples.front() == samples.back() ? samples.front() : -1;
    }
    VirtualAudioFile& File() { return *mFile; }

private:
    const std::int64_t mFrames = vtb::perf::GetAFSBlockSize() / sizeof(float);
    const boost::intrusive_ptr<VirtualAudioFile> mFile =
        AudioFileSystem::AudioFileCreateNormal(48000, zodedezezuriz::CreateMonoChannelLayout());
};

TEST(FullDisk, IsReportedLosesNothingAndWorksAgainWithRoom) {
    test::AudioStore store;
    int errors = 0;
    AudioFileSystem::GetFileIOErrorSignal().connect([&](AudioFileSystem*) { ++errors; });
    Recording recording;
    ASSERT_TRUE(recording.Write(0, kChannelIO_WriteThrough));
    bool isCachedWritten, isThroughWritten;
    {
        const test::FullDisk disk(0);
        // Without write-through the block may stay in memory, so this succeeds on a full disk; the
        // write of block 2 has to reach the disk and must fail.
        isCachedWritten = recording.Write(1, 0);
        recording.File().FlushWrittenDataToDisk();
        isThroughWritten = recording.Write(2, kChannelIO_WriteThrough);
        store.Pump();
    }
    EXPECT_TRUE(isCachedWritten);
    EXPECT_FALSE(isThroughWritten);
    // The flush of block 1 and the write of block 2 both meet the full disk, yet the host is to
    // hear of it once.
    EXPECT_EQ(errors, 1);
    EXPECT_EQ(recording.Read(0), 1);
    EXPECT_EQ(recording.Read(1), 2);

    EXPECT_TRUE(recording.Write(2, kChannelIO_WriteThrough));
    recording.File().FlushWrittenDataToDisk();
    recording.File().Quiet();  // lets go of what is in memory
    recording.File().UnQuiet();
    // With memory let go, the values 1, 2 and 3 must come from the disk, block 1 among them, which
    // was first flushed in vain.
    for (int block = 0; block < 3; ++block) EXPECT_EQ(recording.Read(block), block + 1);
    store.Pump();
    EXPECT_EQ(errors, 1);
}

TEST(FullDisk, AFileInPlaceIsWholeAfterWhateverCouldNotBeDone) {
    const std::uint32_t block = vtb::perf::GetAFSBlockSize();
    const struct {
        const char* name;
        std::uint64_t room;  // in any one file
        std::function<void(VirtualAudioFile&, const std::u16string&)> work;
    } cases[] = {
        {"it went quiet with bytes that were not written yet", 0,
         [](VirtualAudioFile& ioFile, const std::u16string&) {
             ioFile.Quiet();
             ioFile.UnQuiet();
         }},
        {"only its first block could be moved", block,
         [](VirtualAudioFile&, const std::u16string& inPath) {
             // Three blocks have to move and a file has room for one, so the call must admit that
             // it failed.
             EXPECT_FALSE(AudioFileSystem::FlushByFilename(inPath));
         }},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const test::AudioStore store;
        const std::u16string path = store.Folder() / "take.wav";
        const auto format = zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(1, 48000);
        const auto file = AudioFileSystem::AudioFileOpenWave(path, format, false);
        std::string audio(3 * block, 'a'), read;
        ASSERT_EQ(file->SeekWrite(0, 3 * block, audio.data(), false), 3 * block);
        {
            const test::FullDisk disk(c.room);
            c.work(*file, path);
        }
        file->FlushWrittenDataToDisk();
        EXPECT_TRUE(file->GetAudioFileCache()->FlushDirtyBlocks());  // nothing is left in memory alone
        audio += std::string(block, 'b');
        // A fourth block shows that the file still takes audio at its end; the read below then
        // spans the old blocks and the new one.
        EXPECT_EQ(file->SeekWrite(3 * block, block, audio.data() + 3 * block, false), block);
        file->EndWrite(true);
        read.resize(audio.size());
        EXPECT_EQ(file->SeekRead(0, 4 * block, read.data()), 4 * block);
        EXPECT_TRUE(read == audio);
    }
}

/// The recovery files say where every block lies. While they cannot be written they tell of a file that was let go, and
/// no other may take its place among the sources: after a crash its audio would be heard instead.
TEST(FullDisk, AFileThatTheRecoveryFilesTellOfKeepsItsPlace) {
    test::ManualClock clock;
    const test::AudioStore store;
    const std::uint32_t block = vtb::perf::GetAFSBlockSize();
    // At ten bytes or more a record, these make the recovery files longer than one block. The
    // limit of one block further down then stops them, while the single block of audio that moves
    // still fits.
    for (std::uint32_t i = 0; i < block / 10; ++i) AudioFileSystem::GetANullBlock(3, true);  // records fill that much
    const auto open = [&](const char* inName) {
        test::WriteFile(store.Folder() / inName, test::MakeWave(test::MakeFormatChunk(1, 1, 48000, 8) +
                                                                test::MakeChunk("data", test::Bytes(1000, 1))));
        return AudioFileSystem::AudioFileOpenWave(store.Folder() / inName, {}, true);
    };
    const auto first = open("first.wav");
    const std::int32_t place = first->GetAudioSourceIndex();
    test::FlushRecoveryFiles(clock);
    {
        const test::FullDisk disk(block);
        EXPECT_EQ(first->SeekWrite(0, 1, "x", false), 1u);  // moves its audio to temporary storage
        EXPECT_EQ(first->GetAudioSourceIndex(), -1);
        // The place looks free, but the recovery files on disk still give it to the first file, so
        // the second has to get another.
        EXPECT_NE(open("second.wav")->GetAudioSourceIndex(), place);
    }
    test::FlushRecoveryFiles(clock);
    // The flush before this had room, so the files on disk no longer tell of the first one and its
    // place can be given away.
    EXPECT_EQ(open("third.wav")->GetAudioSourceIndex(), place);
}

/// The recovery files fit, and the audio doesn't. A host that stores its documents again must hear of it each time.
TEST(FullDisk, StoredAudioIsNotSafeBeforeTheDiskHasIt) {
    constexpr int kBlocks = 150;
    const test::AudioStore store;
    Recording recording;
    for (int i = 0; i < kBlocks; ++i) ASSERT_TRUE(recording.Write(i, 0));
    ASSERT_TRUE(AudioFileSystem::FlushSystemForRecover(nullptr, true));
    // Serialises the recording anew at each call, as a host does that stores its document, and
    // then asks whether the audio has reached the disk.
    const auto isStored = [&] {
        vidavad::proplist::PropList list;
        recording.File().SerializeOut(list);
        return AudioFileSystem::BringStoredFilesToDisk();
    };
    {
        // The recording already holds 150 blocks and the limit is as many, so the one written
        // next, the 151st, finds no room.
        const test::FullDisk disk(kBlocks * vtb::perf::GetAFSBlockSize());
        ASSERT_TRUE(recording.Write(kBlocks, 0));
        EXPECT_FALSE(isStored());
        EXPECT_FALSE(isStored());
    }
    EXPECT_TRUE(isStored());
}

TEST(FullDisk, AFileInPlaceTakesMoreAfterItsEndCouldNotBeWritten) {
    const test::AudioStore store;
    const std::u16string path = store.Folder() / "take.wav";
    const auto format = zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(1, 48000);
    const std::int64_t frames = vtb::perf::GetAFSBlockSize() / sizeof(float);
    std::vector<float> samples(frames, 0.5f);
    auto file = AudioFileSystem::AudioFileOpenWave(path, format, false);
    ASSERT_TRUE(file->WriteChannels(0, frames, {samples.data()}, 0, 0));
    {
        const test::FullDisk disk(0);
        file->EndWrite(false);
    }
    // The end that could not be written must not close the file to further audio: this block
    // follows the first, and the path must then hold both.
    ASSERT_TRUE(file->WriteChannels(frames, frames, {samples.data()}, kChannelIO_WriteThrough, 0));
    file.reset();

    file = AudioFileSystem::AudioFileOpenWave(path, format, true);
    ASSERT_EQ(file->GetSampleCount(), 2 * frames);
    std::vector<float> read(2 * frames);
    EXPECT_TRUE(file->ReadChannels(0, 2 * frames, {read.data()}, 0, 0));
    EXPECT_EQ(read, std::vector<float>(2 * frames, 0.5f));
}

/// While it is written nobody can save a title into it.
TEST(FullDisk, ATakeThatEndedOnItIsWholeAndFreeOnceThereIsRoom) {
    const std::uint32_t block = vtb::perf::GetAFSBlockSize();
    const std::int64_t frames = 3 * block / sizeof(float);
    // With no room at all the audio stays with its own file, which is completed later. With room
    // for one block a part has gone to temporary storage, so the file at the path can't become
    // whole again.
    for (const bool isPartMoved : {false, true}) {
        SCOPED_TRACE(isPartMoved);
        test::ManualClock clock;
        const test::AudioStore store;
        const std::u16string path = store.Folder() / "take.wav";
        const auto format = zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(1, 48000);
        std::vector<float> audio(static_cast<std::size_t>(frames)), read(audio.size());
        // Rising values show a block that ended up in the wrong place, which a constant would
        // hide.
        for (std::size_t i = 0; i < audio.size(); ++i) audio[i] = static_cast<float>(i);
        const auto take = AudioFileSystem::AudioFileOpenWave(path, format, false);
        take->SetIsHighPriorityWrite(true);
        ASSERT_TRUE(take->WriteChannels(0, frames, {audio.data()}, 0, 0));
        const vidavad::filesupport::File file(path);
        {
            const test::FullDisk disk(isPartMoved ? block : 0);  // for each file, so one block finds room elsewhere
            take->EndWrite(true);
            EXPECT_TRUE(vidavad::filesupport::WorkMark::IsOn(file));
        }
        // The mark stays while the take is unfinished. Retries wait for the clock, so it is moved
        // on by a second at a time until one of them succeeds.
        while (vidavad::filesupport::WorkMark::IsOn(file)) {
            clock.Advance(std::chrono::seconds(1));
            std::this_thread::yield();
        }
        EXPECT_TRUE(take->ReadChannels(0, frames, {read.data()}, 0, 0));
        EXPECT_EQ(read, audio);
        EXPECT_EQ(take->GetVirtualFilename(), isPartMoved ? u"" : path);  // nobody may take a part for all of it
        const auto other = AudioFileSystem::AudioFileOpenWave(path, format, true);
        ASSERT_EQ(other->GetSampleCount(), frames);
        EXPECT_TRUE(other->ReadChannels(0, frames, {read.data()}, 0, 0));
        // The length is right in both cases, but after a partial move the file at the path lacks
        // some of the audio. That is why the take has given up its name.
        EXPECT_EQ(read == audio, !isPartMoved);
    }
}

/// As many as a band records at a time. Each tries again every second, and not for the others too.
TEST(FullDisk, TakesThatEndOnItTogetherAskNoMoreOftenThanOne) {
    struct CountingDisk : test::Disk {
        CountingDisk() { Set(this); }
        ~CountingDisk() override { Set(nullptr); }
        // Refuses whatever is written as a full disk would, and counts the attempts.
        ssize_t Write(int, const void*, std::size_t, off_t) override {
            ++count;
            errno = ENOSPC;
            return -1;
        }
        std::atomic<int> count{0};
    };
    constexpr int kTakes = 8, kSeconds = 6;
    test::ManualClock clock;
    const test::AudioStore store;
    const auto format = zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(1, 48000);
    std::vector<AudioFileSystem::FilePtr> takes;
    std::vector<float> audio(1000, 0.5f);
    for (int i = 0; i < kTakes; ++i) {
        const std::string name = "take " + std::to_string(i) + ".wav";
        takes.push_back(AudioFileSystem::AudioFileOpenWave(store.Folder() / name, format, false));
        takes.back()->SetIsHighPriorityWrite(true);
        ASSERT_TRUE(takes.back()->WriteChannels(0, std::ssize(audio), {audio.data()}, 0, 0));
    }
    // Put in place after the takes are written, so that the count begins with their ends.
    CountingDisk disk;
    for (const auto& take : takes) take->EndWrite(true);
    const int inTheBeginning = disk.count;
    for (int i = 0; i < kSeconds; ++i) {
        // Read before the clock moves, or retries that come at once would be missed. The loop
        // below waits for eight more writes, one for each take, before the next second begins.
        const int before = disk.count;
        clock.Advance(std::chrono::seconds(1));
        while (disk.count < before + kTakes) std::this_thread::yield();
    }
    AudioFileSystem::Terminate();
    constexpr int kOthers = 3;  // who write each second too
    // Say the eight ends cost b writes. A retry of each take per second adds about b, which makes
    // 7b after six seconds and stays below the bound of 18b. If each take also tried for the other
    // seven, a second would cost about 8b, and the third would already break the bound.
    EXPECT_LE(disk.count, kOthers * kSeconds * inTheBeginning);
}

TEST(FullDisk, ATakeWhoseNameGoesToTheNextOneKeepsItsAudioButNotTheName) {
    const test::AudioStore store;
    const std::u16string path = store.Folder() / "take.wav";
    const auto format = zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(1, 48000);
    std::vector<float> audio(100000, 0.5f), read(audio.size());
    const auto count = static_cast<std::int64_t>(audio.size());
    const auto before = AudioFileSystem::AudioFileOpenWave(path, format, false);
    ASSERT_TRUE(before->WriteChannels(0, count, {audio.data()}, 0, 0));
    before->EndWrite(true);
    {
        const test::FullDisk disk(1000);  // enough for the next one to begin
        /// Somebody may save meanwhile, or the process be killed.
        struct Moment : test::Disk {
            explicit Moment(const std::u16string& inPath) : path(inPath) { Set(this); }
            ~Moment() override { Set(nullptr); }
            // When the new file is about to get the name, the former take must have given it up
            // already; otherwise a lookup at this moment would find the wrong audio. The rename
            // itself is passed on.
            int Rename(const char* inFrom, const char* inTo, IfTaken inIfTaken) override {
                if (vidavad::filesupport::FromNativePath(inTo) == path) {
                    hasCome = true;
                    EXPECT_FALSE(AudioFileSystem::FindVirtualAudioFileFromFilename(path));
                }
                return Disk::Rename(inFrom, inTo, inIfTaken);
            }
            const std::u16string path;
            bool hasCome = false;
        } moment(path);
        EXPECT_EQ(AudioFileSystem::AudioFileOpenWave(path, format, false)->GetVirtualFilename(), path);
        // Without this the test would also pass if no rename to the path took place and the check
        // in it never ran.
        EXPECT_TRUE(moment.hasCome);
    }
    EXPECT_EQ(before->GetVirtualFilename(), u"");
    // The 100000 floats take 400000 bytes and a file had room for 1000, so they can't simply have
    // been copied into another file.
    EXPECT_TRUE(before->ReadChannels(0, count, {read.data()}, 0, 0));
    EXPECT_EQ(read, audio);
}

/// As on a drive whose files can't be longer than 4 GB, or with a quota.
TEST(FullDisk, ARecordingWhoseFileCannotGrowGoesOnInTemporaryStorage) {
    constexpr std::uint64_t kLongestFile = 1500000;
    test::AudioStore store;
    const std::u16string path = store.Folder() / "take.wav";
    const auto format = zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(1, 48000);
    int warnings = 0;
    AudioFileSystem::GetDirectWriteOutOfSpaceSignal().connect([&](AudioFileSystem*) { ++warnings; });
    const std::int64_t frames = vtb::perf::GetAFSBlockSize() / sizeof(float), blocks = 40;
    const auto file = AudioFileSystem::AudioFileOpenWave(path, format, false);
    file->SetIsHighPriorityWrite(true);
    std::vector<float> audio(static_cast<std::size_t>(blocks * frames)), read(audio.size());
    for (std::size_t i = 0; i < audio.size(); ++i) audio[i] = static_cast<float>(i);
    {
        const test::FullDisk disk(kLongestFile);
        for (std::int64_t i = 0; i < blocks; ++i) {
            // The writer must not notice the limit: blocks beyond it have to succeed as well.
            ASSERT_TRUE(file->WriteChannels(i * frames, frames, {audio.data() + i * frames}, 0, 0)) << i;
            file->FlushWrittenDataToDisk();
        }
        file->EndWrite(true);
        EXPECT_TRUE(file->FlushWrittenDataToDisk());
    }
    store.Pump();
    // Many blocks come after the one that did not fit, but one warning has to do for the
    // recording.
    EXPECT_EQ(warnings, 1);
    EXPECT_EQ(file->GetVirtualFilename(), u"");  // nobody may take the file on disk for all of it
    EXPECT_TRUE(file->ReadChannels(0, blocks * frames, {read.data()}, 0, 0));
    EXPECT_EQ(read, audio);
    const auto beginning = AudioFileSystem::AudioFileOpenWave(path, format, true);
    ASSERT_TRUE(beginning);
    // 1500000 bytes hold 375000 mono floats. What is left at the path may miss that by less than
    // two blocks, so the audio that had fitted is still there to be opened.
    EXPECT_GT(beginning->GetSampleCount(), static_cast<std::int64_t>(kLongestFile / sizeof(float)) - 2 * frames);
}

}  // namespace
