#include "vtbackend/layers/wave/WaveReader.h"

#include "support/TempFolder.h"
#include "support/TestDrive.h"
#include "support/WaveFile.h"

#include <gtest/gtest.h>
#include <sys/resource.h>
#include <algorithm>
#include <chrono>
#include <filesystem>
#include <fstream>
#include <future>
#include <thread>

namespace {

using namespace test;
using namespace wave;

const Bytes kFormat = MakeFormatChunk(1, 2, 48000, 16);
const Bytes kSamples{1, 2, 3, 4, 5, 6, 7, 8, 9, 10};

class WaveReading : public ::testing::Test {
protected:
    std::unique_ptr<WaveReader> Open(const Bytes& inFile) {
        WriteFile(mPath, inFile);
        return WaveReader::Open(mPath, mResult, mTag);
    }

    TempFolder mFolder;
    const std::u16string mPath = mFolder / "a.wav";
    WaveOpenResult mResult{};
    std::uint16_t mTag = 0;
};

TEST_F(WaveReading, ManyMoreFilesThanAProcessMayHaveOpenStayReadable) {
    constexpr int kFiles = 300;
    rlimit before;
    ASSERT_EQ(::getrlimit(RLIMIT_NOFILE, &before), 0);
    const rlimit few{100, before.rlim_max};
    ASSERT_EQ(::setrlimit(RLIMIT_NOFILE, &few), 0);
    const auto data = MakeChunk("data", kSamples);
    std::vector<std::unique_ptr<WaveReader>> readers;
    std::vector<std::u16string> paths;
    for (int i = 0; i < kFiles; ++i) {
        paths.push_back(mFolder / std::to_string(i));
        WriteFile(paths.back(), MakeWave(kFormat + data));
        readers.push_back(WaveReader::Open(paths.back(), mResult, mTag));
        ASSERT_TRUE(readers.back()) << i;
    }
    Bytes read(8);
    for (const auto& reader : readers) EXPECT_TRUE(reader->ReadDataBytes(0, 8, read.data()));
    EXPECT_EQ(read, Bytes(kSamples.begin(), kSamples.begin() + 8));

    // What another program puts in the place of a file must not be taken for it, also where the disk gives it the
    // number of the old one. One that was open when it lost its name stays readable.
    const Bytes other = MakeWave(kFormat + MakeChunk("data", Bytes(10)));
    WriteFile(mPath, other);
    std::filesystem::rename(mPath, paths[0]);
    for (const std::size_t i : {std::size_t{1}, paths.size() - 1}) {
        std::filesystem::remove(paths[i]);
        WriteFile(paths[i], other);
    }
    const std::u16string onNetwork = mFolder / ".nfs0001";  // what is deleted there is called so while it is open
    std::filesystem::rename(paths[paths.size() - 2], onNetwork);
    for (std::size_t i = 2; i < 100; ++i) EXPECT_TRUE(readers[i]->ReadDataBytes(0, 8, read.data()));
    EXPECT_FALSE(readers[0]->ReadDataBytes(0, 8, read.data()));
    EXPECT_FALSE(readers[1]->ReadDataBytes(0, 8, read.data()));
    std::filesystem::remove(onNetwork);
    // Somebody renames the folder.
    const std::filesystem::path folder = mFolder.Path(), renamed = folder.string() + "-2";
    std::filesystem::rename(folder, renamed);
    for (std::size_t i = 2; i < 200; ++i) EXPECT_TRUE(readers[i]->ReadDataBytes(0, 8, read.data()));
    std::filesystem::rename(renamed, folder);
    EXPECT_TRUE(readers[readers.size() - 2]->ReadDataBytes(0, 8, read.data()));
    EXPECT_TRUE(readers.back()->ReadDataBytes(0, 8, read.data()));
    EXPECT_EQ(read, Bytes(kSamples.begin(), kSamples.begin() + 8));
    ::setrlimit(RLIMIT_NOFILE, &before);
}

using WaveReadingThreads = WaveReading;

TEST_F(WaveReadingThreads, WhoeverOpensOneOfManyFilesWaitsForNoOtherDrive) {
    constexpr int kFiles = 30;
    rlimit before;
    ASSERT_EQ(::getrlimit(RLIMIT_NOFILE, &before), 0);
    const rlimit few{100, before.rlim_max};
    ASSERT_EQ(::setrlimit(RLIMIT_NOFILE, &few), 0);
    std::vector<std::unique_ptr<WaveReader>> readers;
    const auto openMany = [&](const std::u16string& inPath) {
        WriteFile(inPath, MakeWave(kFormat + MakeChunk("data", kSamples)));
        for (int i = 0; i < kFiles; ++i) readers.push_back(WaveReader::Open(inPath, mResult, mTag));
    };
    TestDrive drive;
    openMany(drive / "a.wav");
    drive.Sleep();
    auto opening = std::async(std::launch::async, openMany, mPath);
    while (opening.wait_for(std::chrono::seconds(0)) != std::future_status::ready && !drive.IsAsked())
        std::this_thread::yield();
    EXPECT_FALSE(drive.IsAsked());
    drive.Wake();
    opening.get();
    readers.clear();
    ::setrlimit(RLIMIT_NOFILE, &before);
}

TEST_F(WaveReading, SaysWhyItRefusesAFile) {
    const auto data = MakeChunk("data", kSamples);
    auto otherForm = MakeWave(kFormat + data);
    otherForm[8] = 'X';
    const struct {
        const char* name;
        Bytes file;
        WaveOpenResult result;
    } cases[] = {
        {"empty", {}, kWaveOpen_NotWave},
        {"another format", MakeChunk("FORM", kFormat + data), kWaveOpen_NotWave},
        {"another form type", otherForm, kWaveOpen_NotWave},
        {"no format chunk", MakeWave(data), kWaveOpen_FormatMissing},
        {"no data chunk", MakeWave(kFormat), kWaveOpen_SamplesMissing},
        {"no channels", MakeWave(MakeFormatChunk(1, 0, 48000, 16) + data), kWaveOpen_FormatUnreadable},
        {"huge format chunk", MakeWave(MakeChunk("fmt ", Bytes(65537)) + data), kWaveOpen_FormatTooLarge},
        {"format chunk too short", MakeWave(MakeChunk("fmt ", Bytes(13, 1)) + data), kWaveOpen_FormatUnreadable},
        {"unknown tag", MakeWave(MakeFormatChunk(0x55, 2, 48000, 16) + data), kWaveOpen_UnsupportedTag},
        {"ADPCM", MakeWave(MakeFormatChunk(2, 2, 48000, 16) + data), kWaveOpen_ADPCM},
        {"IMA ADPCM", MakeWave(MakeFormatChunk(17, 2, 48000, 16) + data), kWaveOpen_IMAADPCM},
        {"A-law", MakeWave(MakeFormatChunk(6, 2, 48000, 8) + data), kWaveOpen_ALaw},
        {"mu-law", MakeWave(MakeFormatChunk(7, 2, 48000, 8) + data), kWaveOpen_MuLaw},
        {"GSM", MakeWave(MakeFormatChunk(49, 2, 48000, 8) + data), kWaveOpen_GSM610},
    };
    for (const auto& refused : cases) {
        EXPECT_FALSE(Open(refused.file)) << refused.name;
        EXPECT_EQ(mResult, refused.result) << refused.name;
    }
    Open(cases[8].file);
    EXPECT_EQ(mTag, 0x55);
    EXPECT_FALSE(WaveReader::Open(mFolder / "missing.wav", mResult, mTag));
    EXPECT_EQ(mResult, kWaveOpen_FileMissing);
}

TEST_F(WaveReading, JoinsAllDataChunksAndListsTheOthers) {
    // The odd "LIST" chunk is followed by its pad byte, the odd "bext" chunk of a careless writer is not.
    auto careless = MakeChunk("bext", {9, 9, 9});
    careless.pop_back();
    const auto reader =
        Open(MakeWave(MakeChunk("JUNK", Bytes(28)) + kFormat + MakeChunk("LIST", {7, 7, 7}) +
                      MakeChunk("data", {1, 2, 3, 4}) + careless + MakeChunk("data", {5, 6, 7, 8, 9, 10, 11, 12})));
    ASSERT_TRUE(reader);
    EXPECT_EQ(reader->GetSampleCount(), 3);

    Bytes bytes(6);
    EXPECT_TRUE(reader->ReadDataBytes(2, 6, bytes.data()));
    EXPECT_EQ(bytes, (Bytes{3, 4, 5, 6, 7, 8}));
    EXPECT_FALSE(reader->ReadDataBytes(8, 6, bytes.data()));

    ASSERT_EQ(reader->GetChunks().size(), 2u);
    EXPECT_EQ(reader->GetChunks()[0].id, MakeChunkId("LIST"));
    bytes.resize(2);
    EXPECT_TRUE(reader->ReadChunkBytes(reader->GetChunks()[1], 1, 2, bytes.data()));
    EXPECT_EQ(bytes, (Bytes{9, 9}));
    EXPECT_FALSE(reader->ReadChunkBytes(reader->GetChunks()[1], 2, 2, bytes.data()));
}

/// The same with another size in its header.
Bytes WithSize(Bytes inChunk, std::uint32_t inSize) {
    for (std::size_t i = 0; i < 4; ++i) inChunk[4 + i] = static_cast<std::uint8_t>(inSize >> 8 * i);
    return inChunk;
}

Bytes WithBlockSize(Bytes inFormatChunk, int inSize) {
    inFormatChunk[8 + 12] = static_cast<std::uint8_t>(inSize);
    return inFormatChunk;
}

Bytes MakeRF64(const Bytes& inChunks) {
    Bytes file = WithSize(MakeWave(inChunks), 0xFFFFFFFF);
    file[1] = 'F', file[2] = '6', file[3] = '4';
    return file;
}

/// "ds64" without a table.
Bytes MakeLongSizes(std::uint64_t inDataSize) {
    Bytes body;
    for (const std::uint64_t number : {std::uint64_t{0}, inDataSize, std::uint64_t{0}}) Append(body, number, 8);
    return MakeChunk("ds64", body);
}

Bytes MakeExtensibleFormat(int inBlockSize, int inBits) {
    Bytes body;
    for (const int number : {0xFFFE, 1}) Append(body, static_cast<std::uint64_t>(number), 2);
    for (const int number : {48000, 48000 * inBlockSize}) Append(body, static_cast<std::uint64_t>(number), 4);
    for (const int number : {inBlockSize, inBits, 22, inBits}) Append(body, static_cast<std::uint64_t>(number), 2);
    Append(body, 4, 4);
    return MakeChunk("fmt ", body + Bytes{1, 0, 0, 0, 0, 0, 0x10, 0, 0x80, 0, 0, 0xAA, 0, 0x38, 0x9B, 0x71});
}

TEST_F(WaveReading, TrustsWhatCanBeCheckedWhereAHeaderCannotBeRight) {
    constexpr std::uint32_t kUnknown = 0xFFFFFFFF;
    const std::vector<float> sound{0.5f, -0.25f}, silence, soft{0x1p-10f, -0x1p-11f}, fine{0.5f, -0.25f, 0x1p-23f};
    const Bytes mono = MakeFormatChunk(1, 1, 48000, 16), list = MakeChunk("LIST", {1, 2, 3, 4});
    const Bytes data = MakeChunk("data", {0, 0x40, 0, 0xE0}), noData = MakeChunk("data", {});
    const Bytes wideIntegers = MakeChunk("data", {0, 0, 0x40, 0, 0, 0, 0xE0, 0xFF, 1, 0, 0, 0});
    const Bytes floats = MakeChunk("data", {0, 0, 0, 0x3F, 0, 0, 0x80, 0xBE});
    const Bytes scaledFloats = MakeChunk("data", {0, 0, 0, 0, 0, 0, 0x80, 0x4A, 0, 0, 0, 0xCA});
    Bytes unusualPadding = MakeChunk("note", {1, 2, 3});
    unusualPadding.back() = 'x';
    const struct {
        const char* name;
        Bytes file;
        std::vector<float> samples;
        bool endsEarly = false;
    } cases[] = {
        {"24-bit integers in 4 bytes", MakeWave(WithBlockSize(MakeFormatChunk(1, 1, 48000, 24), 4) + wideIntegers),
         fine},
        {"the same, extensible", MakeWave(MakeExtensibleFormat(4, 24) + wideIntegers), fine},
        {"24-bit integers in the upper 3 of 4 bytes",
         MakeWave(WithBlockSize(MakeFormatChunk(1, 1, 48000, 24), 4) +
                  MakeChunk("data", {0, 0, 0, 0x40, 0, 0, 0, 0xE0})),
         sound},
        {"the same, quiet",
         MakeWave(WithBlockSize(MakeFormatChunk(1, 1, 48000, 24), 4) +
                  MakeChunk("data", {0, 0, 0x20, 0, 0, 0, 0xF0, 0xFF})),
         soft},
        {"the same, loud music of 16 bits in the lower 3",
         MakeWave(WithBlockSize(MakeFormatChunk(1, 1, 48000, 24), 4) +
                  MakeChunk("data", {0, 0, 0x40, 0, 0, 0, 0x80, 0xFF})),
         {0.5f, -1.0f}},
        {"a quiet recording in the upper 3, as loud as no sample in the lower ones can be",
         MakeWave(WithBlockSize(MakeFormatChunk(1, 1, 48000, 24), 4) +
                  MakeChunk("data", {0, 0, 0x90, 0, 0, 0, 0x70, 0xFF})),
         {0x9p-11f, -0x9p-11f}},
        {"floats in the range of 24 bits",
         MakeWave(WithBlockSize(MakeFormatChunk(1, 1, 48000, 24), 4) + scaledFloats),
         {0, 0.5f, -0.25f}},
        {"12 bits", MakeWave(WithBlockSize(MakeFormatChunk(1, 1, 48000, 12), 2) + data), sound},
        {"20 bits",
         MakeWave(WithBlockSize(MakeFormatChunk(1, 1, 48000, 20), 3) + MakeChunk("data", {0, 0, 0x40, 0, 0, 0xE0})),
         sound},
        {"the block size of stereo", MakeWave(WithBlockSize(mono, 4) + data), sound},
        {"no block size", MakeWave(WithBlockSize(mono, 0) + data), sound},
        {"floats with the block size of stereo", MakeWave(WithBlockSize(MakeFormatChunk(3, 1, 48000, 32), 8) + floats),
         sound},
        {"floats without a block size", MakeWave(WithBlockSize(MakeFormatChunk(3, 1, 48000, 32), 0) + floats), sound},
        {"size 0, then audio", MakeWave(mono + WithSize(data, 0)), sound},
        {"size 0, then chunks", MakeWave(mono + noData + list + list), silence},
        {"size 0 at the end", MakeWave(mono + noData), silence},
        {"unknown size", MakeWave(mono + WithSize(data, kUnknown)), sound},
        {"written into a pipe", MakeWave(mono + WithSize(data, 0x7FFFF000)), sound},
        {"whole frames of 6 bytes in a pipe", MakeWave(mono + WithSize(data, 0x7FFFEFFC)), sound},
        {"RF64 without sizes", MakeRF64(MakeLongSizes(0) + mono + WithSize(data, kUnknown)), sound},
        {"RF64 with a size in the chunk only", MakeRF64(MakeLongSizes(0) + mono + data + list), sound},
        {"RF64 with another size in the chunk", MakeRF64(MakeLongSizes(2) + mono + data + list), sound},
        {"RF64 with size 0 in the chunk", MakeRF64(MakeLongSizes(4) + mono + WithSize(data, 0) + list), sound},
        {"RF64 with too large a size there", MakeRF64(MakeLongSizes(4) + mono + WithSize(data, 100) + list), sound},
        {"long sizes not first", MakeRF64(list + MakeLongSizes(4) + mono + WithSize(data, kUnknown) + list), sound},
        {"padding other than 0", MakeWave(unusualPadding + mono + unusualPadding + data), sound},
        {"cut", MakeWave(mono + WithSize(data, 100)), sound, true},
        {"cut RF64", MakeRF64(MakeLongSizes(100) + mono + WithSize(data, kUnknown)), sound, true},
    };
    for (const auto& odd : cases) {
        SCOPED_TRACE(odd.name);
        const auto reader = Open(odd.file);
        ASSERT_TRUE(reader);
        EXPECT_EQ(reader->EndsEarly(), odd.endsEarly);
        ASSERT_EQ(reader->GetSampleCount(), static_cast<std::int64_t>(odd.samples.size()));
        std::vector<float> samples(odd.samples.size());
        std::int64_t read;
        EXPECT_TRUE(reader->ReadFloats(0, reader->GetSampleCount(), {samples.data()}, read));
        EXPECT_EQ(samples, odd.samples);
    }
}

/// Of all files, by this process.
std::uint64_t CountBytesRead() {
    std::ifstream counts("/proc/self/io");
    std::string name;
    std::uint64_t bytes = 0;
    counts >> name >> bytes;
    return bytes;
}

TEST_F(WaveReading, HearsWhereWideSamplesLieHoweverLongItIsQuiet) {
    // Room tone, then hours of silence.
    Bytes quiet;
    for (int i = 0; i < 2000; ++i) Append(quiet, static_cast<std::uint32_t>(i % 7 - 3) << 8, 4);
    constexpr std::uint32_t kDataSize = 3u << 30;
    const Bytes format = WithBlockSize(MakeFormatChunk(1, 1, 48000, 24), 4);
    WriteFile(mPath, MakeWave(format + WithSize(MakeChunk("data", quiet), kDataSize)));
    std::filesystem::resize_file(mPath, kDataSize + 44);  // takes no room on the disk
    const std::uint64_t before = CountBytesRead();
    const auto reader = WaveReader::Open(mPath, mResult, mTag);
    EXPECT_LT(CountBytesRead() - before, 16u << 20);
    ASSERT_TRUE(reader);
    float sample;
    std::int64_t read;
    EXPECT_TRUE(reader->ReadFloats(0, 1, {&sample}, read));
    EXPECT_EQ(sample, -3 * 0x1p-23f);
}

TEST_F(WaveReading, FindsAllAudioOfALongRecordingWithoutASizeOrWithAnOldOne) {
    constexpr std::uint64_t kLength = std::uint64_t{5} << 30;
    for (const std::uint32_t size : {0u, 0xFFFFFFFFu, 1000u}) {
        const Bytes start = MakeWave(kFormat + WithSize(MakeChunk("data", {}), size));
        WriteFile(mPath, start);
        std::filesystem::resize_file(mPath, kLength);  // takes no room on the disk
        const auto reader = WaveReader::Open(mPath, mResult, mTag);
        ASSERT_TRUE(reader);
        EXPECT_EQ(reader->GetSampleCount(), static_cast<std::int64_t>((kLength - start.size()) / 4));
    }
}

TEST_F(WaveReading, FindsAllAudioOfALongRecordingWhoseSizeWasTooLargeForItsHeader) {
    constexpr std::uint64_t kDataSize = (std::uint64_t{9} << 30) + 4;
    const Bytes start = MakeWave(kFormat + WithSize(MakeChunk("data", {}), static_cast<std::uint32_t>(kDataSize)));
    for (const Bytes& behind : {Bytes{}, MakeChunk("LIST", {1, 2}) + MakeChunk("bext", {3, 4})}) {
        WriteFile(mPath, start);
        std::filesystem::resize_file(mPath, start.size() + kDataSize);  // takes no room on the disk
        std::ofstream(std::filesystem::path(mPath), std::ios::app | std::ios::binary)
            .write(reinterpret_cast<const char*>(behind.data()), static_cast<std::streamsize>(behind.size()));
        const auto reader = WaveReader::Open(mPath, mResult, mTag);
        ASSERT_TRUE(reader);
        EXPECT_EQ(reader->GetSampleCount(), static_cast<std::int64_t>(kDataSize / 4));
        EXPECT_EQ(reader->GetChunks().size(), behind.empty() ? 0u : 2u);
    }
}

TEST_F(WaveReading, TakesNoAudioForChunks) {
    // A recorder that died told of the first samples only; the others are quiet, so that each looks like a short chunk.
    Bytes quiet;
    for (int i = 0; i < 10000; ++i) Append(quiet, i % 2 == 0 ? 3 : 8, 4);
    const auto reader = Open(MakeWave(kFormat + WithSize(MakeChunk("data", quiet), 8)));
    ASSERT_TRUE(reader);
    EXPECT_EQ(reader->GetSampleCount(), 2);
    EXPECT_TRUE(reader->GetChunks().empty());
}

TEST_F(WaveReading, TakesNoTextBehindTheFilesEndForChunks) {
    const Bytes chunks = kFormat + MakeChunk("data", kSamples) + MakeChunk("note", {1, 2});
    for (const std::string text :
         {"2027-01-01 copied to the archive", "TAGA song by somebody else", "note\2\0\0\0xy"}) {
        const auto reader = Open(MakeWave(chunks) + Bytes(text.begin(), text.end()) + MakeChunk("LIST", {3, 4}));
        ASSERT_TRUE(reader);
        std::vector<std::uint32_t> ids;
        for (const WaveChunk& chunk : reader->GetChunks()) ids.push_back(chunk.id);
        EXPECT_EQ(ids.front(), MakeChunkId("note")) << text;
        EXPECT_EQ(std::count(ids.begin(), ids.end(), MakeChunkId("note")), 1) << text;
        EXPECT_LE(ids.size(), 2u) << text;  // the list was found, or hidden by the text
    }
    // A writer that added its chunks later left the header as it was.
    const Bytes added = MakeChunk("smpl", {3, 4}) + MakeChunk("cart", {5}) + MakeChunk("axml", {6, 7});
    EXPECT_EQ(Open(MakeWave(chunks) + added)->GetChunks().size(), 4u);
}

TEST_F(WaveReading, LooksThroughAFileOfEmptyChunksOnce) {
    const Bytes chunk = MakeChunk("data", {});
    Bytes chunks = kFormat;
    for (int i = 0; i < 1000000; ++i) chunks.insert(chunks.end(), chunk.begin(), chunk.end());
    const auto reader = Open(MakeWave(chunks));
    ASSERT_TRUE(reader);
    EXPECT_EQ(reader->GetSampleCount(), 0);
}

TEST_F(WaveReading, TakesLongSizesFromAnRF64File) {
    const auto makeLongSizes = [](std::uint32_t inTableLength) {
        Bytes body;
        for (const std::uint64_t number : {0, 10, 0}) Append(body, number, 8);
        Append(body, inTableLength, 4);
        body = body + Bytes{'c', 'u', 'e', ' '};
        Append(body, 4, 8);
        return MakeChunk("ds64", body);
    };
    const Bytes data = WithSize(MakeChunk("data", kSamples), 0xFFFFFFFF);
    const Bytes cue = WithSize(MakeChunk("cue ", {1, 2, 3, 4}), 0xFFFFFFFF);
    auto reader = Open(MakeRF64(makeLongSizes(1) + kFormat + data + cue + MakeChunk("LIST", {1, 2})));
    ASSERT_TRUE(reader);
    EXPECT_EQ(reader->GetSampleCount(), 2);
    ASSERT_EQ(reader->GetChunks().size(), 2u);
    EXPECT_EQ(reader->GetChunks()[0].size, 4u);

    // 28 + 12 x 0x15555556 is 36 in 32 bits: the table seems to fit.
    reader = Open(MakeRF64(makeLongSizes(0x15555556) + kFormat + data));
    ASSERT_TRUE(reader);
    EXPECT_EQ(reader->GetSampleCount(), 2);
}

}  // namespace
