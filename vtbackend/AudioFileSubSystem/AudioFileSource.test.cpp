#include "vtbackend/AudioFileSubSystem/AudioFileSource.h"

#include "support/AudioStore.h"
#include "support/Disk.h"
#include "support/FullDisk.h"
#include "support/WaveFile.h"
#include "vtbackend/AudioFileSubSystem/AudioFileTypes.h"
#include "vtbackend/AudioFileSubSystem/FileReader.h"
#include "vtbackend/core/PerformanceSettings.h"

#include <gtest/gtest.h>

#include <atomic>
#include <cerrno>
#include <filesystem>
#include <string>

namespace {

using namespace vtb::afs;
using test::Bytes;
using test::operator+;

std::uint64_t SizeOf(const std::u16string& inPath) {
    return std::filesystem::file_size(std::filesystem::path(inPath));
}
bool Exists(const std::u16string& inPath) {
    return std::filesystem::exists(std::filesystem::path(inPath));
}

class Sources : public ::testing::Test {
protected:
    Sources() {
        AudioFileSystem::GetFileIOErrorSignal().connect([this](AudioFileSystem*) { ++mErrors; });
    }
    Bytes Block(std::uint8_t inValue) const { return Bytes(mBlockSize, inValue); }
    std::uint32_t Write(std::uint32_t inBlock, std::uint8_t inValue) {
        return mSource->WriteBlock(inBlock, Block(inValue).data());
    }
    /// Empty when it fails.
    Bytes Read(std::uint32_t inBlock) {
        Bytes bytes = Block(0xEE);
        if (mSource->ReadBlock(inBlock, bytes.data()) == 0) bytes.clear();
        return bytes;
    }
    /// How often the audio file system told of trouble with files since the last call.
    int TakeErrors() {
        mStore.Pump();
        return std::exchange(mErrors, 0);
    }

    test::AudioStore mStore;
    int mErrors = 0;
    const std::uint32_t mBlockSize = vtb::perf::GetAFSBlockSize();
    const std::u16string mPath = mStore.Folder() / "file";
    const boost::intrusive_ptr<AudioFileSource> mSource{new AudioFileSource(kSource_Closed)};
};

TEST_F(Sources, HandOutBlocksOfAFileThatIsMadeWhenTheFirstIsNeeded) {
    const std::uint32_t flags = kSource_TempFile | kSource_OnFirstDrive | kSource_OpenLater;
    const auto path = mStore.Folder() / "later/file";
    ASSERT_TRUE(mSource->Open(path, flags, nullptr));
    mSource->SetFirstFreeBlock(7);  // as after a crash
    EXPECT_EQ(mSource->TakeLastSourceFileBlock(), kNoSourceBlock);

    std::filesystem::create_directory(mStore.Folder().Path() / "later");
    EXPECT_FALSE(Exists(path));
    EXPECT_EQ(mSource->TakeLastSourceFileBlock(), 7u);
    EXPECT_EQ(mSource->TakeLastSourceFileBlock(), 8u);
    EXPECT_TRUE(Exists(path));
    EXPECT_EQ(TakeErrors(), 0);
}

TEST_F(Sources, TakeBlocksInAnyOrder) {
    ASSERT_TRUE(mSource->Open(mPath, kSource_TempFile | kSource_OnFirstDrive, nullptr));
    EXPECT_EQ(Write(5, 1), mBlockSize);
    EXPECT_EQ(SizeOf(mPath), 6u * mBlockSize);
    EXPECT_EQ(Write(2, 2), mBlockSize);
    EXPECT_EQ(Read(2), Block(2));
    EXPECT_EQ(Read(5), Block(1));
    EXPECT_EQ(Read(6), Block(0));
}

/// One file is on a disk that fails when it has to keep what it took.
class FailingDisk : public test::Disk {
public:
    explicit FailingDisk(const std::u16string& inPath) : mPath(inPath) { Set(this); }
    ~FailingDisk() override { Set(nullptr); }
    int Sync(int inDescriptor) override {
        if (!fails || !std::filesystem::equivalent("/proc/self/fd/" + std::to_string(inDescriptor), mPath))
            return Disk::Sync(inDescriptor);
        errno = EIO;
        return -1;
    }

    std::atomic<bool> fails{true};

private:
    const std::filesystem::path mPath;
};

TEST_F(Sources, TellOnceThatTheDiskDoesNotKeepWhatItTook) {
    ASSERT_TRUE(mSource->Open(mPath, kSource_TempFile | kSource_OnFirstDrive, nullptr));
    EXPECT_EQ(Write(0, 1), mBlockSize);
    FailingDisk disk(mPath);
    EXPECT_FALSE(mSource->BringToDisk());
    EXPECT_FALSE(mSource->BringToDisk());
    EXPECT_EQ(TakeErrors(), 1);
    disk.fails = false;
    EXPECT_TRUE(mSource->BringToDisk());
    EXPECT_EQ(TakeErrors(), 0);
}

TEST_F(Sources, FillUpTheLastBlockOfAFile) {
    test::WriteFile(mPath, Block(3) + Bytes{4, 5});
    ASSERT_TRUE(mSource->Open(mPath, kSource_ReadOnly, nullptr));
    mSource->SetTotalSize(mBlockSize + 2);
    auto expected = Block(0);
    expected[0] = 4, expected[1] = 5;
    EXPECT_EQ(Read(1), expected);
    EXPECT_EQ(Read(9), Block(0));
    EXPECT_EQ(Write(0, 1), 0u);
}

TEST_F(Sources, TellOfAFullDiskOnce) {
    test::WriteFile(mPath, {});
    ASSERT_TRUE(mSource->Open(mPath, kSource_Direct, nullptr));
    const test::FullDisk disk(0);
    EXPECT_EQ(Write(0, 1), 0u);
    EXPECT_EQ(Write(0, 1), 0u);
    EXPECT_EQ(TakeErrors(), 1);
    EXPECT_EQ(mSource->GetTotalSize(), 0);
}

TEST_F(Sources, ComeBackFromQuietWithoutAWriter) {
    test::WriteFile(mPath, {});
    ASSERT_TRUE(mSource->Open(mPath, kSource_Direct, nullptr));
    ASSERT_EQ(Write(0, 1), mBlockSize);
    mSource->Quiet();
    EXPECT_TRUE(Read(0).empty());
    EXPECT_EQ(TakeErrors(), 1);
    mSource->Unquiet();
    EXPECT_EQ(Read(0), Block(1));
    EXPECT_EQ(Write(0, 2), 0u);
    EXPECT_EQ(TakeErrors(), 1);

    ASSERT_TRUE(mSource->ReOpen(0, mBlockSize, nullptr));
    EXPECT_EQ(Write(0, 2), mBlockSize);
    ASSERT_TRUE(mSource->ReOpen(kSource_ReadOnly, mBlockSize, nullptr));
    EXPECT_EQ(Write(0, 3), 0u);
    EXPECT_EQ(Read(0), Block(2));
}

class CountingReader : public vtb::FileReader {
public:
    bool ReadRawSampleBytes(std::int64_t inPosition, std::int64_t inCount, void* outBytes) override {
        std::fill_n(static_cast<std::uint8_t*>(outBytes), inCount, std::uint8_t{42});
        return true;
    }
};

TEST_F(Sources, NeverWriteAFileThatWasGivenToBeRead) {
    ASSERT_TRUE(mSource->Open(mPath, kSource_MayUseFirstDrive, new CountingReader));
    EXPECT_FALSE(Exists(mPath));
    EXPECT_FALSE(mSource->HasWriter());
    EXPECT_TRUE(mSource->GetFlags() & kSource_ReadOnly);
    mSource->SetTotalSize(mBlockSize);
    EXPECT_EQ(Read(0), Block(42));

    // Even to be written in place, a protected file is only read.
    test::WriteFile(mPath, Block(1));
    std::filesystem::permissions(std::filesystem::path(mPath), std::filesystem::perms::owner_read);
    ASSERT_TRUE(mSource->Open(mPath, kSource_Direct, nullptr));
    EXPECT_FALSE(mSource->HasWriter());
    // Nobody knows where a reader of another kind finds the audio.
    std::filesystem::permissions(std::filesystem::path(mPath), std::filesystem::perms::owner_all);
    ASSERT_TRUE(mSource->Open(mPath, kSource_Direct, new CountingReader));
    EXPECT_FALSE(mSource->HasWriter());
}

TEST_F(Sources, WriteNothingBehindTheAudio) {
    test::WriteFile(mPath, Bytes(2000, 7));  // the audio ends before the file
    ASSERT_TRUE(mSource->Open(mPath, kSource_Direct, nullptr));
    mSource->SetTotalSize(1000);
    mSource->ExtendAudioTo(1200);
    EXPECT_EQ(Write(0, 1), mBlockSize);
    EXPECT_EQ(test::ReadFile(mPath), Bytes(1200, 1) + Bytes(800, 7));
    mSource->ExtendAudioTo(mBlockSize + 10);
    EXPECT_EQ(Write(1, 2), mBlockSize);  // before the rest of the first block
    EXPECT_EQ(Write(0, 3), mBlockSize);
    EXPECT_EQ(test::ReadFile(mPath), Block(3) + Bytes(10, 2));
}

TEST_F(Sources, RefuseWhatIsMissing) {
    EXPECT_FALSE(mSource->Open({}, 0, nullptr));
    for (const std::uint32_t flags : {kSource_ReadOnly, kSource_Direct, kSource_MayUseFirstDrive})
        EXPECT_FALSE(mSource->Open(mPath, flags, nullptr));
    std::int64_t length = 0;
    EXPECT_FALSE(mSource->OpenWave(mPath, kSource_Direct, {}, length, true));
    EXPECT_FALSE(Exists(mPath));
    EXPECT_EQ(mSource->GetFlags(), kSource_Closed);

    test::WriteFile(mPath, Block(1));
    EXPECT_FALSE(mSource->OpenWave(mPath, kSource_Direct, {}, length, true));
    EXPECT_EQ(test::ReadFile(mPath), Block(1));
}

TEST_F(Sources, ReadAnExistingWaveFile) {
    const auto format = test::MakeFormatChunk(1, 2, 48000, 16);
    std::int64_t length = -1;
    test::WriteFile(mPath, test::MakeWave(format + test::MakeChunk("data", {})));
    ASSERT_TRUE(mSource->OpenWave(mPath, kSource_Direct, {}, length, true));
    EXPECT_EQ(length, 0);

    test::WriteFile(mPath, test::MakeWave(format + test::MakeChunk("data", {1, 2, 3, 4, 5, 6, 7, 8, 9, 10})));
    ASSERT_TRUE(mSource->OpenWave(mPath, kSource_Direct, {}, length, true));
    EXPECT_EQ(length, 8);
    EXPECT_FALSE(mSource->HasWriter());
    auto expected = Block(0);
    for (std::uint8_t i = 0; i < 8; ++i) expected[i] = i + 1;
    EXPECT_EQ(Read(0), expected);
}

TEST_F(Sources, WriteAWaveFileInPlaceAndCutItToItsLength) {
    auto format = zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(2, 48000);
    format.SetSampleType(zodedezezuriz::kAudioSampleType_Int16);
    std::int64_t length = -1;
    ASSERT_TRUE(mSource->OpenWave(mPath, kSource_Direct, format, length, false));
    EXPECT_EQ(length, 0);
    EXPECT_EQ(Write(1, 1), mBlockSize);
    EXPECT_EQ(Write(0, 2), mBlockSize);
    EXPECT_EQ(Read(1), Block(1));
    EXPECT_EQ(Write(2, 3), mBlockSize);  // written whole before anyone knows the length
    EXPECT_EQ(Read(2), Block(3));

    const std::int64_t audio = 2 * mBlockSize + 100;
    mSource->SetFinalLength(audio);
    EXPECT_EQ(Write(2, 4), mBlockSize);
    EXPECT_EQ(Write(3, 5), mBlockSize);  // all of it lies behind the end
    mSource->EndWrite(true, audio);
    EXPECT_EQ(mSource->GetTotalSize(), audio);
    EXPECT_EQ(SizeOf(mPath), 12u + 36 + 24 + 8 + audio);
    auto expected = Block(0);
    std::fill_n(expected.begin(), 100, 4);
    EXPECT_EQ(Read(2), expected);
    EXPECT_EQ(TakeErrors(), 0);

    ASSERT_TRUE(mSource->OpenWave(mPath, kSource_Direct, format, length, true));
    EXPECT_EQ(length, audio);
}

TEST_F(Sources, LeaveAValidWaveFileWithoutAnyWrite) {
    std::int64_t length = -1;
    const auto format = zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(1, 44100);
    ASSERT_TRUE(mSource->OpenWave(mPath, kSource_Direct, format, length, false));
    mSource->EndWrite(false, 0);
    EXPECT_TRUE(mSource->OpenWave(mPath, kSource_Direct, format, length, true));
    EXPECT_EQ(length, 0);
}

/// Its number goes to the next file that is made, while a document still reads what it was.
TEST_F(Sources, AreNotTakenForAFileThatGotTheNumberOfADeletedOne) {
    test::WriteFile(mPath, Block(1));
    SourceFile deleted = SourceFile::Of(mPath);
    const std::u16string next = mPath + u".next";
    do {
        std::filesystem::remove(next);
        test::WriteFile(next, {1});
    } while (FileMark::Of(next).origin == deleted.mark.origin);  // made in the same moment
    deleted.identity = SourceFile::Of(next).identity;
    EXPECT_FALSE(deleted.Is(SourceFile::Of(next)));
}

}  // namespace
