#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.h"

#include "support/AudioStore.h"
#include "support/StuckDisk.h"
#include "support/WaveFile.h"
#include "vtbackend/AudioFileSubSystem/AudioFileCache.h"
#include "vtbackend/core/PerformanceSettings.h"
#include "vtbackend/layers/vidavad/PropList.h"

#include <gtest/gtest.h>

#include <atomic>
#include <random>
#include <thread>

using namespace vtb::afs;
using test::operator+;
using zodedezezuriz::AudioFormat;

namespace {

using Samples = std::vector<float>;

/// Frame i holds i on the left and -i on the right.
class StereoFile {
public:
    explicit StereoFile(AudioFileSystem::FilePtr inFile) : mFile(std::move(inFile)) {}

    VirtualAudioFile* operator->() const { return mFile.get(); }
    bool Write(std::int64_t inStart, std::int64_t inCount) const {
        Samples left(static_cast<std::size_t>(inCount)), right = left;
        for (std::int64_t i = 0; i < inCount; ++i) right[i] = -(left[i] = static_cast<float>(inStart + i));
        return mFile->WriteChannels(inStart, inCount, {left.data(), right.data()}, 0, 0);
    }
    bool HasSamples(std::int64_t inStart, std::int64_t inCount) const {
        Samples left(static_cast<std::size_t>(inCount)), right = left;
        if (!mFile->ReadChannels(inStart, inCount, {left.data(), right.data()}, 0, 0)) return false;
        for (std::int64_t i = 0; i < inCount; ++i)
            if (left[i] != static_cast<float>(inStart + i) || right[i] != -left[i]) return false;
        return true;
    }

private:
    const AudioFileSystem::FilePtr mFile;
};

class VirtualAudioFileThreads : public testing::Test {
protected:
    test::AudioStore mStore;
    const std::int64_t mBlock = vtb::perf::GetAFSBlockSize();
};

TEST_F(VirtualAudioFileThreads, ReadEverySampleWhileItIsWrittenFlushedDroppedAndMoved) {
    constexpr std::int64_t kBuffer = 1000, kBuffers = 200;
    const std::u16string path = mStore.Folder() / "take.wav";
    const StereoFile file(
        AudioFileSystem::AudioFileOpenWave(path, AudioFormat::CreateDefaultAudioFormat(2, 48000), false));
    file->SetIsHighPriorityWrite(true);
    std::atomic<bool> isDone{false};
    std::atomic<int> failures{0};
    std::vector<std::thread> readers;
    for (unsigned seed = 0; seed < 3; ++seed) {
        readers.emplace_back([&, random = std::mt19937(seed)]() mutable {
            while (!isDone) {
                const std::int64_t length = file->GetSampleCount();
                if (length == 0) continue;
                const auto start = static_cast<std::int64_t>(random() % static_cast<std::uint64_t>(length));
                const std::int64_t count = 1 + random() % 20000;  // of up to three blocks
                if (!file.HasSamples(start, std::min(count, length - start))) ++failures;
            }
        });
    }

    std::mt19937 random(3);
    const auto disturb = [&] {
        if (random() % 4 == 0) file->FlushWrittenDataToDisk();
        if (random() % 4 == 0) file->GetAudioFileCache()->ReleaseAllBlocks(false);
    };
    for (std::int64_t i = 0; i < kBuffers; ++i) {
        EXPECT_TRUE(file.Write(i * kBuffer, kBuffer));
        disturb();
    }
    file->EndWrite(true);
    for (int i = 0; i < 10; ++i) {  // each moves a block out of the user's file
        EXPECT_TRUE(file.Write(static_cast<std::int64_t>(random() % kBuffers) * kBuffer, kBuffer));
        disturb();
    }
    for (int i = 0; i < 50; ++i) {  // replaces whole blocks
        file->GetAudioFileCache()->ReleaseAllBlocks(false);
        EXPECT_TRUE(file.Write(0, kBuffers * kBuffer));
    }
    EXPECT_TRUE(AudioFileSystem::FlushByFilename(path));
    test::WriteFile(path, test::Bytes(100'000, 1));
    for (int i = 0; i < 10; ++i) disturb();
    EXPECT_TRUE(file.HasSamples(0, kBuffers * kBuffer));
    isDone = true;
    for (std::thread& reader : readers) reader.join();
    EXPECT_EQ(failures, 0);
}

TEST_F(VirtualAudioFileThreads, ReadWhatTookThePlaceOfAQuietFile) {
    const std::u16string path = mStore.Folder() / "open.wav";
    const auto replace = [&](std::uint8_t inSample) {
        const test::Bytes audio(1000, inSample);
        test::WriteFile(path, test::MakeWave(test::MakeFormatChunk(1, 1, 48000, 8) + test::MakeChunk("data", audio)));
    };
    replace(0);
    AudioFormat format = AudioFormat::CreateDefaultAudioFormat(1, 48000);
    format.SetSampleType(zodedezezuriz::kAudioSampleType_UInt8);
    const auto file = AudioFileSystem::AudioFileOpenWave(path, format, true);
    std::atomic<bool> isDone{false};
    std::thread reader([&] {
        while (!isDone) {
            std::uint8_t sample = 0;
            file->SeekRead(0, 1, &sample);
            EXPECT_TRUE(file->ReadChannelsNative(0, 1, {&sample}, 0, 0));
        }
    });
    for (std::uint8_t i = 1; i <= 200; ++i) {
        file->Quiet();
        replace(i);
        file->UnQuiet();
        std::uint8_t sample = 0;
        EXPECT_EQ(file->SeekRead(0, 1, &sample), 1u);
        EXPECT_EQ(sample, i);
    }
    isDone = true;
    reader.join();
}

TEST_F(VirtualAudioFileThreads, WaitForTheDiskWithoutHoldingUpAnybody) {
    const boost::intrusive_ptr<test::StuckDisk> disk(new test::StuckDisk(mBlock));
    const auto file = AudioFileSystem::AudioFileOpen(mStore.Folder() / "slow", 2 * mBlock, 0, disk);
    ASSERT_TRUE(file);
    file->SetFormat(AudioFormat::CreateDefaultAudioFormat(1, 48000));
    const std::int64_t frames = mBlock / static_cast<std::int64_t>(sizeof(float));
    const auto read = [&](std::int64_t inFrame) {
        float sample = -1;
        EXPECT_TRUE(file->ReadChannels(inFrame, 1, {&sample}, 0, 0));
        return sample;
    };
    EXPECT_EQ(read(5), 5);
    std::vector<std::thread> readers;
    for (int i = 0; i < 2; ++i)
        readers.emplace_back([&] { EXPECT_EQ(read(frames + 7), static_cast<float>(frames + 7)); });
    disk->WaitUntilAsked();

    EXPECT_EQ(read(6), 6);
    float more = 0.5f;
    EXPECT_TRUE(file->WriteChannels(2 * frames, 1, {&more}, 0, 0));
    EXPECT_EQ(read(2 * frames), 0.5f);
    EXPECT_TRUE(file->FlushWrittenDataToDisk());
    disk->Answer();
    for (std::thread& reader : readers) reader.join();
}

/// After a crash two documents share it: one is closed while the other is restored.
TEST_F(VirtualAudioFileThreads, IsRestoredWhileItsLastUserLetsGoOfIt) {
    test::ManualClock clock;
    vidavad::proplist::PropList list;
    {
        const StereoFile file(AudioFileSystem::AudioFileCreate(AudioFormat::CreateDefaultAudioFormat(2, 48000)));
        ASSERT_TRUE(file.Write(0, 3 * mBlock));
        file->SerializeOut(list);
        mStore.Crash(clock);
    }
    ASSERT_TRUE(mStore.Recover());
    AudioFileSystem::FilePtr file = AudioFileSystem::AudioFileCreateFromSerialized(list);
    for (int i = 0; i < 100; ++i) {
        ASSERT_TRUE(file) << i;
        std::atomic<bool> isClosing{false};
        std::thread closing([&, last = std::move(file)]() mutable {
            isClosing = true;
            last.reset();
        });
        while (!isClosing) std::this_thread::yield();
        file = AudioFileSystem::AudioFileCreateFromSerialized(list);
        closing.join();
    }
    EXPECT_TRUE(StereoFile(file).HasSamples(0, 3 * mBlock));
}

}  // namespace
