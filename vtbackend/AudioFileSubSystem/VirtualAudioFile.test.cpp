#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.h"

#include "support/AudioStore.h"
#include "support/NoMemory.h"
#include "support/WaveFile.h"
#include "vtbackend/AudioFileSubSystem/AudioFileCache.h"
#include "vtbackend/AudioFileSubSystem/AudioFileSource.h"
#include "vtbackend/AudioFileSubSystem/AudioWaveFileReader.h"
#include "vtbackend/AudioFileSubSystem/VirtualBinaryFile.h"
#include "vtbackend/core/PerformanceSettings.h"
#include "vtbackend/layers/vidavad/PropList.h"

#include <gmock/gmock.h>

#include <sys/resource.h>
#include <filesystem>
#include <functional>
#include <limits>
#include <new>
#include <random>

using namespace vtb::afs;
using test::operator+;
using testing::Each;
using zodedezezuriz::AudioFormat;
using zodedezezuriz::AudioSampleType;

namespace {

using Samples = std::vector<float>;
using Bytes = std::vector<unsigned char>;

const std::int64_t kBlock = vtb::perf::GetAFSBlockSize();

AudioFormat MakeFormat(int inChannels, AudioSampleType inType = zodedezezuriz::kAudioSampleType_Float32) {
    AudioFormat format = AudioFormat::CreateDefaultAudioFormat(inChannels, 48000);
    format.SetSampleType(inType);
    return format;
}

AudioFileSystem::FilePtr MakeFile(const AudioFormat& inFormat) {
    auto file = AudioFileSystem::AudioFileCreate(0, false);
    file->SetFormat(inFormat);
    return file;
}

AudioFileSystem::FilePtr MakeByteFile() {
    return MakeFile(MakeFormat(1, zodedezezuriz::kAudioSampleType_UInt8));
}

/// No value comes back within a block, and none is silence.
Bytes MakeBytes(std::int64_t inCount, unsigned inSeed = 1) {
    Bytes bytes(static_cast<std::size_t>(inCount));
    for (auto& byte : bytes) byte = static_cast<unsigned char>((inSeed = inSeed * 1664525 + 1013904223) >> 24 | 1);
    return bytes;
}

Bytes ReadBytes(VirtualAudioFile& ioFile, std::int64_t inPosition, std::int64_t inCount) {
    Bytes bytes(static_cast<std::size_t>(inCount));
    bytes.resize(ioFile.SeekRead(inPosition, static_cast<std::uint32_t>(inCount), bytes.data()));
    return bytes;
}

Bytes ReadAll(VirtualAudioFile& ioFile) {
    return ReadBytes(ioFile, 0, ioFile.GetLength());
}

std::uint32_t Write(VirtualAudioFile& ioFile, std::int64_t inPosition, const Bytes& inBytes, bool inThrough = false) {
    return ioFile.SeekWrite(inPosition, static_cast<std::uint32_t>(inBytes.size()), inBytes.data(), inThrough);
}

Bytes Slice(const Bytes& inBytes, std::int64_t inFrom, std::int64_t inCount) {
    return Bytes(inBytes.begin() + inFrom, inBytes.begin() + inFrom + inCount);
}

}  // namespace

class VirtualAudioFileTest : public testing::Test {
protected:
    test::AudioStore mStore;
};

TEST_F(VirtualAudioFileTest, ChannelsComeBackAsTheyWereWritten) {
    struct Case {
        AudioSampleType type;
        int channels;
        float tolerance;
    };
    for (const Case& c : {Case{zodedezezuriz::kAudioSampleType_UInt8, 1, 1 / 128.f},
                          {zodedezezuriz::kAudioSampleType_Int16, 2, 1 / 32768.f},
                          {zodedezezuriz::kAudioSampleType_Int24, 6, 1 / 8388608.f},  // no whole frames in a block
                          {zodedezezuriz::kAudioSampleType_Float32, 32, 0}}) {
        SCOPED_TRACE(c.type);
        const std::int64_t frames = 50000;
        std::vector<Samples> written(c.channels, Samples(frames)), read = written;
        std::vector<float*> from, to;
        for (int i = 0; i < c.channels; ++i) {
            for (std::int64_t f = 0; f < frames; ++f)
                written[i][f] = static_cast<float>((f * 7 + i) % 199) / 200 - 0.5f;
            from.push_back(written[i].data());
            to.push_back(read[i].data());
        }
        const auto file = MakeFile(MakeFormat(c.channels, c.type));
        ASSERT_TRUE(file->WriteChannels(0, frames, from, 0, 0));
        EXPECT_EQ(file->GetSampleCount(), frames);
        ASSERT_TRUE(file->ReadChannels(0, frames, to, 0, 0));
        for (int i = 0; i < c.channels; ++i)
            EXPECT_THAT(read[i], testing::Pointwise(testing::FloatNear(c.tolerance), written[i]));
    }
}

TEST_F(VirtualAudioFileTest, WhatLiesOutsideTheFileReadsAsSilence) {
    const auto file = MakeFile(MakeFormat(1));
    Samples ones(50, 1);
    ASSERT_TRUE(file->WriteChannels(-20, 70, {Samples(70, 1).data()}, 0, 0));  // what lies before the file is dropped
    EXPECT_EQ(file->GetSampleCount(), 50);

    struct Case {
        std::int64_t start, count, before, inside;
    };
    for (const Case& c : {Case{-10, 100, 10, 50}, {50, 20, 20, 0}, {-30, 20, 20, 0}, {40, 20, 0, 10}, {0, 50, 0, 50}}) {
        SCOPED_TRACE(c.start);
        Samples expected(c.count, 0), floats(c.count, 7), native(c.count, 7);
        std::fill_n(expected.begin() + c.before, c.inside, 1.f);
        EXPECT_TRUE(file->ReadChannels(c.start, c.count, {floats.data()}, 0, 0));
        EXPECT_THAT(floats, testing::Pointwise(testing::FloatNear(1e-9f), expected));
        EXPECT_TRUE(file->ReadChannelsNative(c.start, c.count, {native.data()}, 0, 0));
        EXPECT_EQ(native, expected);
    }
    EXPECT_FALSE(file->ReadChannels(0, 0, {ones.data()}, 0, 0));
    EXPECT_TRUE(file->ReadChannelsNative(0, -5, {ones.data()}, 0, 0));
    EXPECT_TRUE(file->WriteChannels(-20, 10, {ones.data()}, 0, 0));
    constexpr auto kFar = std::numeric_limits<std::int64_t>::max();
    EXPECT_FALSE(file->WriteChannels(kFar - 5, 10, {ones.data()}, 0, 0));
    EXPECT_FALSE(file->WriteChannels(kFar / 8, 10, {ones.data()}, 0, 0));
    EXPECT_TRUE(file->WriteChannels(-kFar - 1, 10, {ones.data()}, 0, 0));
    EXPECT_EQ(file->GetSampleCount(), 50);
    EXPECT_THAT(ones, Each(1));
}

TEST_F(VirtualAudioFileTest, AnUnusableFormatGivesSilenceAndStoresNothing) {
    const auto file = MakeFile(MakeFormat(1, AudioSampleType(99)));
    Samples samples(100, 1);
    EXPECT_FALSE(file->WriteChannels(0, 100, {samples.data()}, 0, 0));
    EXPECT_TRUE(file->ReadChannels(0, 100, {samples.data()}, 0, 0));
    EXPECT_THAT(samples, Each(testing::FloatNear(0, 1e-9f)));

    const auto wide = MakeFile(MakeFormat(20000));  // a frame is larger than a block
    EXPECT_FALSE(wide->WriteChannels(0, 100, std::vector<float*>(20000, samples.data()), 0, 0));
    Write(*wide, 0, Bytes(200000, 1));
    samples.assign(100, 1);
    EXPECT_FALSE(wide->ReadChannels(0, 100, {samples.data()}, 0, 0));
    EXPECT_THAT(samples, Each(testing::FloatNear(0, 1e-9f)));
}

TEST_F(VirtualAudioFileTest, MoreBuffersThanChannelsLeaveNoneOfAnotherFilesBytes) {
    const auto other = MakeFile(MakeFormat(2));
    Samples loud(1000, 0.9f), quiet(1000, 0.25f), read(1000);
    ASSERT_TRUE(other->WriteChannels(0, 1000, {loud.data(), loud.data()}, 0, 0));
    const auto file = MakeFile(MakeFormat(2));
    ASSERT_TRUE(file->WriteChannels(0, 1000, {quiet.data(), quiet.data(), quiet.data()}, 1024, 0));
    for (const std::uint64_t channel : {0, 1}) {
        ASSERT_TRUE(file->ReadChannels(0, 1000, {read.data()}, 1024, channel));
        EXPECT_THAT(read, Each(testing::AnyOf(0.25f, 0.f)));
    }
}

TEST_F(VirtualAudioFileTest, WritesGoOverWhatIsThereAndOnFromIt) {
    const auto file = MakeByteFile();
    Bytes expected = MakeBytes(3 * kBlock + 100);
    ASSERT_EQ(Write(*file, 0, expected), expected.size());
    for (const std::int64_t position : {std::int64_t{0}, kBlock - 10, 2 * kBlock, 3 * kBlock + 50}) {
        const Bytes change = MakeBytes(200, 77);
        expected.resize(std::max(expected.size(), static_cast<std::size_t>(position) + change.size()));
        std::copy(change.begin(), change.end(), expected.begin() + position);
        ASSERT_EQ(Write(*file, position, change, position == 0), change.size());
    }
    file->FlushWrittenDataToDisk();
    EXPECT_EQ(ReadAll(*file), expected);
    EXPECT_EQ(ReadBytes(*file, kBlock - 3, 6), Slice(expected, kBlock - 3, 6));
    EXPECT_TRUE(ReadBytes(*file, file->GetLength(), 10).empty());
}

/// Temporary files and WAVE files in place, through every way in and out, beside plain bytes in memory.
TEST_F(VirtualAudioFileTest, AnyMixOfOperationsKeepsEveryByte) {
    struct Pair {
        AudioFileSystem::FilePtr file;
        Bytes expected;
    };
    std::vector<Pair> pairs;
    std::mt19937 random(1);
    const auto pick = [&](std::size_t inBelow) { return static_cast<std::int64_t>(random() % inBelow); };
    const auto format = MakeFormat(1, zodedezezuriz::kAudioSampleType_UInt8);
    for (int step = 0; step < 3000; ++step) {
        SCOPED_TRACE(step);
        if (pairs.size() < 6) {
            const std::u16string path = mStore.Folder() / (std::to_string(step) + ".wav");
            const auto file = pick(3) == 0 ? AudioFileSystem::AudioFileOpenWave(path, format, false) : MakeByteFile();
            pairs.push_back({file, MakeBytes(100)});
            Write(*file, 0, pairs.back().expected);
        }
        auto& [file, expected] = pairs[static_cast<std::size_t>(pick(pairs.size()))];
        const std::int64_t position = pick(expected.size()), count = 1 + pick(expected.size() - position);
        switch (pick(9)) {
            case 0:
            case 1: {  // sometimes beyond the end
                const std::int64_t start = position + pick(2) * pick(150000);
                const Bytes bytes = MakeBytes(1 + pick(100000), static_cast<unsigned>(step));
                ASSERT_EQ(Write(*file, start, bytes, pick(4) == 0), bytes.size());
                expected.resize(std::max(expected.size(), static_cast<std::size_t>(start) + bytes.size()), 0x80);
                std::copy(bytes.begin(), bytes.end(), expected.begin() + start);
                break;
            }
            case 2: {
                Bytes bytes(count);
                ASSERT_TRUE(file->ReadChannelsNative(position, count, {bytes.data()}, 0, 0));
                ASSERT_EQ(bytes, Slice(expected, position, count));
                break;
            }
            case 3:
                ASSERT_EQ(ReadBytes(*file, position, count), Slice(expected, position, count));
                break;
            case 4:
                file->EndWrite(pick(2) == 0);
                break;
            case 5:
                file->Quiet();
                file->UnQuiet();
                break;
            case 6:
                ASSERT_TRUE(AudioFileSystem::FlushByFilename(file->GetVirtualFilename()));
                break;
            case 7: {
                const auto copy = AudioFileSystem::AudioFileCreateByCopy(file, position, count);
                ASSERT_TRUE(copy);
                Pair replaced{copy, Slice(expected, position, count)};
                pairs[static_cast<std::size_t>(pick(pairs.size()))] = std::move(replaced);
                break;
            }
            case 8:
                pairs.erase(pairs.begin());
                break;
        }
    }
    pairs.clear();
    EXPECT_EQ(AudioFileSystem::GetAudioFileSystemUsedSpaceInK(), 0);
}

TEST_F(VirtualAudioFileTest, AGapIsSilentEvenWhereDeletedAudioLay) {
    struct Case {
        AudioSampleType type;
        unsigned char silence;
    };
    for (const Case& c :
         {Case{zodedezezuriz::kAudioSampleType_UInt8, 0x80}, {zodedezezuriz::kAudioSampleType_Int16, 0}}) {
        Write(*MakeFile(MakeFormat(1, c.type)), 0, MakeBytes(5 * kBlock));  // its storage is used again
        const auto file = MakeFile(MakeFormat(1, c.type));
        ASSERT_EQ(Write(*file, 0, Bytes(100, 1)), 100u);
        const std::int64_t end = 3 * kBlock + 10;
        ASSERT_EQ(Write(*file, end, Bytes(10, 2)), 10u);
        EXPECT_EQ(file->GetLength(), end + 10);
        ASSERT_EQ(Write(*file, kBlock + 5, Bytes(10, 3)), 10u);  // in the middle of the gap
        Bytes expected(end + 10, c.silence);
        std::fill_n(expected.begin(), 100, 1);
        std::fill_n(expected.begin() + kBlock + 5, 10, 3);
        std::fill_n(expected.begin() + end, 10, 2);
        EXPECT_EQ(ReadAll(*file), expected);
    }
}

TEST_F(VirtualAudioFileTest, ACopyOwnsItsBytes) {
    const auto source = MakeByteFile();
    const Bytes bytes = MakeBytes(2 * kBlock + 100);
    Write(*source, 0, bytes);
    ReadBytes(*source, 10, 10);  // the copy may start in the loaded block
    const auto copy = AudioFileSystem::AudioFileCreateByCopy(source, 5, kBlock + 20);
    ASSERT_TRUE(copy);
    Write(*source, 0, Bytes(bytes.size(), 9));
    EXPECT_EQ(ReadAll(*copy), Slice(bytes, 5, kBlock + 20));
    EXPECT_FALSE(AudioFileSystem::AudioFileCreateByCopy(source, 0, 0));
    EXPECT_FALSE(AudioFileSystem::AudioFileCreateByCopy(source, source->GetLength() + 1, 10));
    EXPECT_EQ(source->GetLength(), static_cast<std::int64_t>(bytes.size()));
}

TEST_F(VirtualAudioFileTest, AnOpenedWaveFileIsNeverWrittenInPlace) {
    const Bytes audio = MakeBytes(2 * kBlock + 11);
    const std::u16string path = mStore.Folder() / "take.wav";
    const Bytes onDisk = test::MakeWave(test::MakeFormatChunk(1, 1, 48000, 8) + test::MakeChunk("data", audio));
    test::WriteFile(path, onDisk);
    const auto file =
        AudioFileSystem::AudioFileOpenWave(path, MakeFormat(1, zodedezezuriz::kAudioSampleType_UInt8), true);
    ASSERT_TRUE(file);
    EXPECT_EQ(ReadAll(*file), audio);

    Bytes expected = audio;
    std::fill_n(expected.begin() + kBlock + 7, 5, 3);
    expected.insert(expected.end(), 100, 4);
    ASSERT_EQ(Write(*file, kBlock + 7, Bytes(5, 3)), 5u);
    ASSERT_EQ(Write(*file, static_cast<std::int64_t>(audio.size()), Bytes(100, 4)), 100u);
    file->EndWrite(true);
    EXPECT_EQ(ReadAll(*file), expected);
    EXPECT_EQ(test::ReadFile(path), onDisk);
}

TEST_F(VirtualAudioFileTest, ATakeKeepsItsAudioWhoeverGetsItsNameAndHoweverOftenItEnds) {
    const std::u16string path = mStore.Folder() / "take.wav";
    const Bytes audio = MakeBytes(kBlock + 1000), other(audio.size(), 9);
    rlimit before;
    ASSERT_EQ(::getrlimit(RLIMIT_NOFILE, &before), 0);
    for (const rlimit& limit : {before, rlimit{3, before.rlim_max}}) {  // then no more files can be opened
        SCOPED_TRACE(limit.rlim_cur);
        const auto file =
            AudioFileSystem::AudioFileOpenWave(path, MakeFormat(1, zodedezezuriz::kAudioSampleType_UInt8), false);
        ASSERT_EQ(Write(*file, 0, audio), audio.size());
        ASSERT_EQ(::setrlimit(RLIMIT_NOFILE, &limit), 0);
        file->EndWrite(true);
        ASSERT_EQ(::setrlimit(RLIMIT_NOFILE, &before), 0);
        std::filesystem::remove(path);  // another program saves over it
        test::WriteFile(path, test::MakeWave(test::MakeFormatChunk(1, 1, 48000, 8) + test::MakeChunk("data", other)));
        file->EndWrite(false);  // as when the engine ends
        file->GetAudioFileCache()->ReleaseAllBlocks(true);
        EXPECT_TRUE(ReadAll(*file) == audio);
    }
}

TEST_F(VirtualAudioFileTest, AWaveFileIsWrittenInPlaceAndThenFinal) {
    const std::u16string path = mStore.Folder() / "render.wav";
    const auto file =
        AudioFileSystem::AudioFileOpenWave(path, MakeFormat(1, zodedezezuriz::kAudioSampleType_UInt8), false);
    ASSERT_TRUE(file);
    const Bytes audio = MakeBytes(kBlock + 1000);
    ASSERT_EQ(Write(*file, 2 * kBlock, audio, true), audio.size());  // silence comes before it
    file->EndWrite(true);

    Bytes expected(2 * kBlock, 0x80);
    expected.insert(expected.end(), audio.begin(), audio.end());
    const Bytes onDisk = test::ReadFile(path);
    EXPECT_EQ(Slice(onDisk, static_cast<std::int64_t>(onDisk.size() - expected.size()), expected.size()), expected);

    ASSERT_EQ(Write(*file, 10, Bytes(10, 5)), 10u);
    ASSERT_EQ(Write(*file, file->GetLength(), Bytes(10, 6)), 10u);
    std::fill_n(expected.begin() + 10, 10, 5);
    expected.insert(expected.end(), 10, 6);
    EXPECT_EQ(ReadAll(*file), expected);
    EXPECT_EQ(test::ReadFile(path), onDisk);
}

TEST_F(VirtualAudioFileTest, AWaveFileThatIsLetGoWhileItIsWrittenEndsWithItsAudio) {
    const std::u16string path = mStore.Folder() / "take.wav";
    const Bytes audio = MakeBytes(kBlock + 1000);
    const std::function<void(AudioFileSystem::FilePtr&)> ways[] = {
        [](auto& ioFile) { ioFile->Quiet(); },
        [](auto& ioFile) { ioFile.reset(); },
        [](auto&) { AudioFileSystem::Terminate(); },
    };
    for (const auto& letGo : ways) {
        auto file =
            AudioFileSystem::AudioFileOpenWave(path, MakeFormat(1, zodedezezuriz::kAudioSampleType_UInt8), false);
        ASSERT_EQ(Write(*file, 0, audio), audio.size());
        file->FlushWrittenDataToDisk();  // in whole blocks
        letGo(file);
        const Bytes onDisk = test::ReadFile(path);
        ASSERT_GT(onDisk.size(), audio.size());
        EXPECT_EQ(Slice(onDisk, static_cast<std::int64_t>(onDisk.size() - audio.size()), audio.size()), audio);
    }
}

/// By a person, or by a program that fetches newer files.
TEST_F(VirtualAudioFileTest, ATakeWhoseFileIsReplacedMeanwhileKeepsItsAudio) {
    const std::u16string path = mStore.Folder() / "take.wav";
    const Bytes audio = MakeBytes(kBlock + 1000);
    const auto file =
        AudioFileSystem::AudioFileOpenWave(path, MakeFormat(1, zodedezezuriz::kAudioSampleType_UInt8), false);
    ASSERT_EQ(Write(*file, 0, audio, true), audio.size());
    std::filesystem::remove(path);
    test::WriteFile(path,
                    test::MakeWave(test::MakeFormatChunk(1, 1, 48000, 8) + test::MakeChunk("data", Bytes(3 * kBlock))));
    file->EndWrite(true);
    EXPECT_EQ(ReadAll(*file), audio);
}

TEST_F(VirtualAudioFileTest, AFileOnDiskCanBeReplacedAfterItsAudioWasMoved) {
    const Bytes audio = MakeBytes(2 * kBlock + 10);
    const std::u16string path = mStore.Folder() / "open.wav";
    test::WriteFile(path, test::MakeWave(test::MakeFormatChunk(1, 1, 48000, 8) + test::MakeChunk("data", audio)));
    const auto file =
        AudioFileSystem::AudioFileOpenWave(path, MakeFormat(1, zodedezezuriz::kAudioSampleType_UInt8), true);
    ASSERT_TRUE(file);
    ASSERT_EQ(AudioFileSystem::FindVirtualAudioFileFromFilename(path), file);

    mStore.SetFree(0);  // nowhere to go: the file must stay where it is
    EXPECT_FALSE(AudioFileSystem::FlushByFilename(path));
    EXPECT_EQ(file->GetVirtualFilename(), path);
    EXPECT_EQ(ReadAll(*file), audio);

    mStore.SetFree(test::AudioStore::kPlenty);
    EXPECT_TRUE(AudioFileSystem::FlushByFilename(path));
    test::WriteFile(path, Bytes(10, 0));
    EXPECT_EQ(ReadAll(*file), audio);
    EXPECT_FALSE(AudioFileSystem::FindVirtualAudioFileFromFilename(path));
}

TEST_F(VirtualAudioFileTest, ATempRenderGoesWithItsUserButNotWhatWasSavedInItsPlace) {
    const std::u16string path = mStore.Folder() / "render.wav";
    const Bytes saved = MakeBytes(10);
    for (const bool isSavedOver : {false, true}) {
        auto file =
            AudioFileSystem::AudioFileOpenWave(path, MakeFormat(1, zodedezezuriz::kAudioSampleType_UInt8), false);
        Write(*file, 0, MakeBytes(1000));
        file->EndWrite(true);
        file->SetAutoDeleteFileOnDisk(true);
        if (isSavedOver) {
            ASSERT_TRUE(AudioFileSystem::FlushByFilename(path));
            test::WriteFile(path, saved);
        }
        file.reset();
        ASSERT_EQ(std::filesystem::exists(std::filesystem::path(path)), isSavedOver);
    }
    EXPECT_EQ(test::ReadFile(path), saved);
}

TEST_F(VirtualAudioFileTest, AQuietFileLetsGoOfItsFileAndComesBack) {
    const Bytes audio = MakeBytes(1000);
    const std::u16string path = mStore.Folder() / "quiet.wav";
    const Bytes onDisk = test::MakeWave(test::MakeFormatChunk(1, 1, 48000, 8) + test::MakeChunk("data", audio));
    test::WriteFile(path, onDisk);
    const auto file =
        AudioFileSystem::AudioFileOpenWave(path, MakeFormat(1, zodedezezuriz::kAudioSampleType_UInt8), true);
    const auto other = MakeByteFile();
    Write(*other, 0, audio);
    Write(*file, 0, Bytes(1, 9));  // its first block now lies beside the other file's

    file->Quiet();
    Bytes read(10, 1);
    EXPECT_TRUE(file->ReadChannelsNative(0, 10, {read.data()}, 0, 0));
    EXPECT_THAT(read, Each(0));
    EXPECT_FALSE(file->WriteChannelsNative(0, 10, {read.data()}, 0, 0));
    EXPECT_EQ(ReadAll(*other), audio);
    EXPECT_EQ(Write(*other, 0, Bytes(5, 7)), 5u);

    file->UnQuiet();
    EXPECT_EQ(ReadBytes(*file, 1, 999), Slice(audio, 1, 999));
    EXPECT_EQ(Write(*file, 0, Bytes(5, 7)), 5u);
    EXPECT_EQ(test::ReadFile(path), onDisk);
}

TEST_F(VirtualAudioFileTest, AQuietFileWithoutAudioKeepsItsPlaceOnDisk) {
    const auto format = MakeFormat(1, zodedezezuriz::kAudioSampleType_UInt8);
    const std::u16string path = mStore.Folder() / "first.wav", otherPath = mStore.Folder() / "second.wav";
    const auto file = AudioFileSystem::AudioFileOpenWave(path, format, false);
    file->Quiet();
    EXPECT_TRUE(AudioFileSystem::FlushByFilename(path));
    file->UnQuiet();

    const auto other = AudioFileSystem::AudioFileOpenWave(otherPath, format, false);
    ASSERT_EQ(Write(*file, 0, Bytes(1000, 1)), 1000u);
    ASSERT_EQ(Write(*other, 0, Bytes(500, 2)), 500u);
    file->EndWrite(true);
    other->EndWrite(true);
    for (const auto& [name, audio] : {std::pair(path, Bytes(1000, 1)), std::pair(otherPath, Bytes(500, 2))})
        EXPECT_EQ(ReadAll(*AudioFileSystem::AudioFileOpenWave(name, format, true)), audio);
}

TEST_F(VirtualAudioFileTest, AFullVolumeFailsWritesUntilThereIsRoom) {
    int signals = 0;
    AudioFileSystem::GetNoEnoughTempDirSpaceSignal().connect([&](AudioFileSystem*) { ++signals; });
    const auto file = MakeByteFile();
    const Bytes bytes = MakeBytes(10 * kBlock);
    ASSERT_EQ(Write(*file, 0, Slice(bytes, 0, kBlock)), kBlock);
    mStore.SetFree(0);
    EXPECT_LT(Write(*file, kBlock, Slice(bytes, kBlock, 9 * kBlock)), 9 * kBlock);
    mStore.Pump();
    EXPECT_GT(signals, 0);
    EXPECT_EQ(ReadAll(*file), Slice(bytes, 0, file->GetLength()));

    mStore.SetFree(test::AudioStore::kPlenty);
    const std::int64_t rest = file->GetLength();
    EXPECT_EQ(Write(*file, rest, Slice(bytes, rest, 10 * kBlock - rest)), 10 * kBlock - rest);
    EXPECT_EQ(ReadAll(*file), bytes);
}

TEST_F(VirtualAudioFileTest, AnOpenFileIsFoundByItsSerializedForm) {
    const auto file = MakeByteFile();
    Write(*file, 0, MakeBytes(1000));
    vidavad::proplist::PropList list;
    file->SerializeOut(list);
    EXPECT_EQ(AudioFileSystem::AudioFileCreateFromSerialized(list), file);

    vidavad::proplist::PropList other = list;  // an id from another run, met by chance
    other.SetValue("BlockListStartIdx", file->GetBlockListStartIdx() + 1);
    EXPECT_FALSE(AudioFileSystem::AudioFileCreateFromSerialized(other));
    for (const auto& key : list.GetKeys()) {
        SCOPED_TRACE(key);
        vidavad::proplist::PropList damaged = list;
        damaged.RemoveValue(key);
        VirtualAudioFile empty(0, false);
        EXPECT_FALSE(empty.SerializeIn(damaged));
    }
}

TEST_F(VirtualAudioFileTest, ANewWaveFileHasTheFormatThatItReports) {
    const std::u16string path = mStore.Folder() / "plain.wav";
    auto file = AudioFileSystem::AudioFileOpenWave(path, AudioFormat(), false);
    const Bytes audio = MakeBytes(1000);
    ASSERT_EQ(Write(*file, 0, audio), 1000u);
    EXPECT_EQ(file->GetFormat().GetSampleRate(), 48000);
    file.reset();
    file = AudioFileSystem::AudioFileOpenWave(path, AudioFormat(), true);
    ASSERT_TRUE(file);
    EXPECT_EQ(ReadAll(*file), audio);
}

TEST_F(VirtualAudioFileTest, OfARawFileInPlaceOnlyTheAudioChanges) {
    const std::u16string path = mStore.Folder() / "raw";
    const Bytes before = MakeBytes(3000);
    test::WriteFile(path, before);
    constexpr std::uint32_t kInPlace = 0xFFFFFFFF;
    EXPECT_FALSE(AudioFileSystem::AudioFileOpen(mStore.Folder() / "missing", 1000, kInPlace, nullptr));
    EXPECT_FALSE(std::filesystem::exists(mStore.Folder().Path() / "missing"));
    {
        const auto file = AudioFileSystem::AudioFileOpen(path, 1000, kInPlace, nullptr);  // the audio ends there
        ASSERT_EQ(Write(*file, 100, Bytes(10, 1)), 10u);
        file->FlushWrittenDataToDisk();
    }
    EXPECT_EQ(test::ReadFile(path), Slice(before, 0, 100) + Bytes(10, 1) + Slice(before, 110, 2890));

    const Bytes wave = test::MakeWave(test::MakeFormatChunk(1, 1, 48000, 8) + test::MakeChunk("data", before));
    test::WriteFile(path, wave);
    const auto file = AudioFileSystem::AudioFileOpen(path, 3000, kInPlace, new vtb::AudioWaveFileReader(path));
    ASSERT_EQ(Write(*file, 0, Bytes(10, 1)), 10u);
    EXPECT_EQ(ReadAll(*file), Bytes(10, 1) + Slice(before, 10, 2990));
    file->EndWrite(true);
    EXPECT_EQ(test::ReadFile(path), wave);
}

/// Others may hold them all while their own drives sleep.
TEST_F(VirtualAudioFileTest, FramesThatTwoBlocksShareNeedNoSharedBuffer) {
    std::vector<unsigned char*> buffers(10);
    for (auto& buffer : buffers) buffer = AudioFileSystem::GetSharedBuffer();
    const auto file = MakeFile(MakeFormat(6, zodedezezuriz::kAudioSampleType_Int24));
    const std::int64_t frames = 5000;
    Samples written(frames, 0.5f), read(frames);
    EXPECT_TRUE(file->WriteChannels(0, frames, std::vector<float*>(6, written.data()), 0, 0));
    EXPECT_TRUE(file->ReadChannels(0, frames, std::vector<float*>(6, read.data()), 0, 0));
    EXPECT_EQ(read, written);
    for (auto* buffer : buffers) AudioFileSystem::ReleaseSharedBuffer(buffer);
}

TEST_F(VirtualAudioFileTest, ASharedBufferThatThereIsNoMemoryForIsNotMissedLater) {
    for (int i = 0; i < 10; ++i) {
        const test::NoMemory none(test::NoMemory::kThisThread);
        EXPECT_THROW(AudioFileSystem::GetSharedBuffer(), std::bad_alloc);
    }
    AudioFileSystem::ReleaseSharedBuffer(AudioFileSystem::GetSharedBuffer());
}

TEST_F(VirtualAudioFileTest, AFileThatWasStoredWithoutAudioGivesBackWhatItGotSince) {
    vidavad::proplist::PropList list;
    AudioFileSystem::AudioFileOpenWave(mStore.Folder() / "take.wav", {}, false)->SerializeOut(list);
    auto file = AudioFileSystem::AudioFileCreateFromSerialized(list);
    ASSERT_TRUE(file);
    EXPECT_EQ(Write(*file, 0, MakeBytes(kBlock)), kBlock);
    file.reset();
    EXPECT_EQ(AudioFileSystem::GetAudioFileSystemUsedSpaceInK(), 0);
}

TEST_F(VirtualAudioFileTest, AFormatWithoutChannelsOrRateBecomesUsable) {
    const auto file = MakeFile(AudioFormat());
    EXPECT_EQ(file->GetFormat().GetChannelCount(), 1u);
    EXPECT_EQ(file->GetFormat().GetSampleRate(), 48000);
    EXPECT_EQ(file->GetAlign(), 4u);
}

TEST_F(VirtualAudioFileTest, BytesThatAreNoAudioAreKeptAsTheyAre) {
    const boost::intrusive_ptr<VirtualBinaryFile> file(new VirtualBinaryFile);
    EXPECT_EQ(file->GetSize(), 0);
    EXPECT_FALSE(file->WriteBytes(0, 1, "a"));
    ASSERT_TRUE(file->Initialize());
    EXPECT_FALSE(file->Initialize());
    EXPECT_TRUE(file->WriteBytes(0, 3, "abc"));
    EXPECT_FALSE(file->WriteBytes(4, 1, "x"));
    EXPECT_TRUE(file->WriteBytes(3, 1, "d"));
    const boost::intrusive_ptr<VirtualBinaryFile> copy(new VirtualBinaryFile(*file));
    std::string read(6, 'x');
    EXPECT_TRUE(copy->ReadBytes(0, 6, read.data()));
    EXPECT_EQ(read, std::string("abcd\0\0", 6));
}
