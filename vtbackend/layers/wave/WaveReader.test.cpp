#include "vtbackend/layers/wave/WaveReader.h"

#include "support/TempFolder.h"
#include "support/WaveFile.h"

#include <gtest/gtest.h>
#include <sys/resource.h>
#include <filesystem>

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

    // What another program puts in the place of a file must not be taken for it.
    WriteFile(mPath, MakeWave(kFormat + data));
    std::filesystem::rename(mPath, paths.front());
    EXPECT_FALSE(readers.front()->ReadDataBytes(0, 8, read.data()));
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
    Open(cases[6].file);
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

Bytes MakeLongSizes(std::uint64_t inDataSize, std::uint32_t inTableLength, const Bytes& inTable) {
    Bytes body;
    Append(body, 0, 8);
    Append(body, inDataSize, 8);
    Append(body, 0, 8);
    Append(body, inTableLength, 4);
    return MakeChunk("ds64", body + inTable);
}

TEST_F(WaveReading, TakesLongSizesFromAnRF64File) {
    auto data = MakeChunk("data", kSamples);
    std::fill(data.begin() + 4, data.begin() + 8, 0xFF);
    Bytes table{'c', 'u', 'e', ' '};
    Append(table, 4, 8);
    auto cue = MakeChunk("cue ", {1, 2, 3, 4});
    cue[4] = 0xFF;

    auto file = MakeWave(MakeLongSizes(kSamples.size(), 1, table) + kFormat + data + cue + MakeChunk("LIST", {1, 2}));
    file[2] = '6', file[3] = '4', file[1] = 'F';
    auto reader = Open(file);
    ASSERT_TRUE(reader);
    EXPECT_EQ(reader->GetSampleCount(), 2);
    ASSERT_EQ(reader->GetChunks().size(), 2u);
    EXPECT_EQ(reader->GetChunks()[0].size, 4u);

    // 28 + 12 x 0x15555556 is 36 in 32 bits: the table seems to fit.
    reader = Open(MakeWave(MakeLongSizes(kSamples.size(), 0x15555556, table) + kFormat + data));
    ASSERT_TRUE(reader);
    EXPECT_EQ(reader->GetSampleCount(), 2);
}

TEST_F(WaveReading, OpensAFileWithoutChannelsAsEmpty) {
    const auto reader = Open(MakeWave(MakeFormatChunk(1, 0, 48000, 16) + MakeChunk("data", kSamples)));
    ASSERT_TRUE(reader);
    EXPECT_EQ(reader->GetSampleCount(), 0);
}

}  // namespace
