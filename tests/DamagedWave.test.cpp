#include "support/AudioStore.h"
#include "support/WaveFile.h"
#include "vtbackend/AudioFileSubSystem/AudioFileSystem.h"
#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.h"
#include "vtbackend/layers/wave/WaveReader.h"

#include <gtest/gtest.h>

namespace {

using test::Bytes;
using test::operator+;
using vtb::afs::AudioFileSystem;

constexpr std::int64_t kSampleBytes = 4000;

struct SizeField {
    std::size_t position;
    int size;
};

/// An RF64 file, and where its sizes and counts lie.
struct Sample {
    Bytes file;
    std::vector<SizeField> fields;

    Sample() {
        Bytes longSizes;
        for (const std::uint64_t size : {std::uint64_t{0}, std::uint64_t{kSampleBytes}, std::uint64_t{1000}})
            test::Append(longSizes, size, 8);
        test::Append(longSizes, 1, 4);
        for (const char letter : {'L', 'I', 'S', 'T'}) longSizes.push_back(static_cast<std::uint8_t>(letter));
        test::Append(longSizes, 6, 8);
        file = test::MakeWave(test::MakeChunk("ds64", longSizes) + test::MakeFormatChunk(1, 2, 48000, 16) +
                              test::MakeChunk("LIST", Bytes(6, 7)) + test::MakeChunk("data", Bytes(kSampleBytes, 9)) +
                              test::MakeChunk("cue ", Bytes(28, 5)));
        file[1] = 'F', file[2] = '6', file[3] = '4';

        const std::size_t format = 12 + 8 + longSizes.size(), list = format + 24, data = list + 14,
                          cue = data + 8 + kSampleBytes;
        fields = {{4, 4}, {16, 4}, {20, 8}, {28, 8}, {36, 8}, {44, 4}, {52, 8}};                     // up to the format
        for (const std::size_t chunk : {format, list, data, cue}) fields.push_back({chunk + 4, 4});  // chunk sizes
        for (const std::size_t field : {2, 12, 14}) fields.push_back({format + 8 + field, 2});  // channels, frame, bits
    }
};

void ExpectBounds(const std::u16string& inPath, std::size_t inFileSize) {
    wave::WaveOpenResult result;
    std::uint16_t tag;
    const auto reader = wave::WaveReader::Open(inPath, result, tag);
    if (!reader) {
        EXPECT_NE(result, wave::kWaveOpen_Success);
        return;
    }
    const std::int64_t frame = std::int64_t{reader->GetChannelCount()} * reader->GetBytesPerSample();
    const std::int64_t bytes = reader->GetSampleCount() * frame;
    ASSERT_GE(bytes, 0);
    ASSERT_LE(static_cast<std::size_t>(bytes), inFileSize);
    Bytes samples(inFileSize);
    EXPECT_TRUE(reader->ReadDataBytes(0, bytes, samples.data()));
    EXPECT_FALSE(reader->ReadDataBytes(bytes, static_cast<std::int64_t>(inFileSize), samples.data()));
    for (const auto& chunk : reader->GetChunks()) {
        ASSERT_LE(chunk.size, inFileSize);
        samples.resize(chunk.size);
        EXPECT_TRUE(reader->ReadChunkBytes(chunk, 0, chunk.size, samples.data()));
    }
}

void ExpectChannels(const std::u16string& inPath) {
    auto format = zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(2, 48000);
    format.SetSampleType(zodedezezuriz::kAudioSampleType_Int16);
    const auto file = AudioFileSystem::AudioFileOpenWave(inPath, format, true);
    if (!file) return;
    const std::int64_t frames = file->GetSampleCount();
    std::vector<float> left(static_cast<std::size_t>(frames)), right(left);
    EXPECT_TRUE(file->ReadChannels(0, frames, {left.data(), right.data()}, 0, 0) || frames == 0);
}

TEST(DamagedWave, IsRefusedOrReadWithinItsBoundsWhicheverSizeIsWrong) {
    const test::AudioStore store(test::AudioStore::Setup::kNone);
    AudioFileSystem::SetupTempDirs(store.TempDir(), {}, {}, {}, false);
    const auto path = store.Folder() / "a.wav";
    const Sample sample;
    test::WriteFile(path, sample.file);
    wave::WaveOpenResult result;
    std::uint16_t tag;
    ASSERT_EQ(wave::WaveReader::Open(path, result, tag)->GetSampleCount(), kSampleBytes / 4);

    for (const auto& field : sample.fields) {
        std::uint64_t right = 0;
        for (int i = 0; i < field.size; ++i) right |= std::uint64_t{sample.file[field.position + i]} << (8 * i);
        for (const std::uint64_t wrong :
             {std::uint64_t{0}, std::uint64_t{1}, right - 1, right + 1, right * 3, std::uint64_t{0x7FFF},
              std::uint64_t{0xFFFF}, std::uint64_t{0x7FFFFFFF}, std::uint64_t{0x80000000}, std::uint64_t{0xFFFFFFFF},
              std::uint64_t{1} << 32, ~std::uint64_t{0} >> 1, ~std::uint64_t{0}, ~std::uint64_t{0} - 20}) {
            SCOPED_TRACE(testing::Message() << "field at " << field.position << ": " << wrong);
            Bytes damaged = sample.file;
            Bytes number;
            test::Append(number, wrong, field.size);
            std::copy(number.begin(), number.end(), damaged.begin() + static_cast<std::ptrdiff_t>(field.position));
            test::WriteFile(path, damaged);
            ExpectBounds(path, damaged.size());
            ExpectChannels(path);
        }
    }
}

}  // namespace
