#include "AudioFileSubSystem/AudioFileSystem.h"
#include "AudioFileSubSystem/VirtualAudioFile.h"
#include "core/PerformanceSettings.h"
#include "support/AudioStore.h"
#include "support/FullDisk.h"

#include <gtest/gtest.h>

namespace {

using namespace vtb::afs;

/// Mono audio, one block at a time.
class Recording {
public:
    bool Write(int inBlock, std::uint32_t inFlags) {
        std::vector<float> samples(mFrames, static_cast<float>(inBlock + 1));
        return mFile->WriteChannels(inBlock * mFrames, mFrames, {samples.data()}, inFlags, 0);
    }
    float Read(int inBlock) {
        std::vector<float> samples(mFrames);
        const bool isRead = mFile->ReadChannels(inBlock * mFrames, mFrames, {samples.data()}, 0, 0);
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
        isCachedWritten = recording.Write(1, 0);
        recording.File().FlushWrittenDataToDisk();
        isThroughWritten = recording.Write(2, kChannelIO_WriteThrough);
        store.Pump();
    }
    EXPECT_TRUE(isCachedWritten);
    EXPECT_FALSE(isThroughWritten);
    EXPECT_EQ(errors, 1);
    EXPECT_EQ(recording.Read(0), 1);
    EXPECT_EQ(recording.Read(1), 2);

    EXPECT_TRUE(recording.Write(2, kChannelIO_WriteThrough));
    recording.File().FlushWrittenDataToDisk();
    recording.File().Quiet();  // lets go of what is in memory
    recording.File().UnQuiet();
    for (int block = 0; block < 3; ++block) EXPECT_EQ(recording.Read(block), block + 1);
    store.Pump();
    EXPECT_EQ(errors, 1);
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
    ASSERT_TRUE(file->WriteChannels(frames, frames, {samples.data()}, kChannelIO_WriteThrough, 0));
    file.reset();

    file = AudioFileSystem::AudioFileOpenWave(path, format, true);
    ASSERT_EQ(file->GetSampleCount(), 2 * frames);
    std::vector<float> read(2 * frames);
    EXPECT_TRUE(file->ReadChannels(0, 2 * frames, {read.data()}, 0, 0));
    EXPECT_EQ(read, std::vector<float>(2 * frames, 0.5f));
}

}  // namespace
