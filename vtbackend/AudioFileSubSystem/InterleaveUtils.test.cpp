#include "vtbackend/AudioFileSubSystem/InterleaveUtils.h"

#include <gtest/gtest.h>

#include <vector>

namespace {

using namespace vtb::afs;

const zodedezezuriz::AudioSampleType kTypes[] = {
    zodedezezuriz::kAudioSampleType_UInt8, zodedezezuriz::kAudioSampleType_Int16, zodedezezuriz::kAudioSampleType_Int24,
    zodedezezuriz::kAudioSampleType_Float32};

template <class Sample>
std::vector<Sample*> Pointers(std::vector<std::vector<Sample>>& inBuffers) {
    std::vector<Sample*> pointers;
    for (auto& buffer : inBuffers) pointers.push_back(buffer.data());
    return pointers;
}

TEST(Interleaving, SplitsAndJoinsAnyNumberOfChannels) {
    constexpr std::int64_t kOffset = 3;
    for (const auto type : kTypes) {
        const InterleaveKernels& kernels = *FindInterleaveKernels(type);
        const std::size_t size = zodedezezuriz::GetBytesPerSample(type);
        for (const std::size_t channels : {1, 2, 3, 5, 6, 8, 17, 32, 5000}) {
            for (const std::size_t frames : {0, 1, 7, 64, 301}) {
                SCOPED_TRACE(testing::Message()
                             << "type " << type << ", " << channels << " channels, " << frames << " frames");
                // Multiples of 1/128 survive every type.
                std::vector<std::vector<float>> in(channels, std::vector<float>(frames + kOffset));
                for (std::size_t i = 0; i < channels; ++i)
                    for (std::size_t frame = 0; frame < frames; ++frame)
                        in[i][frame + kOffset] = static_cast<float>((i * 7 + frame) % 256) / 128.0f - 1.0f;
                std::vector<std::uint8_t> file(channels * frames * size + 1, 0xAB);
                kernels.write(file.data(), Pointers(in), frames, kOffset, channels, 0, false);
                EXPECT_EQ(file.back(), 0xAB);
                for (std::size_t i = 0; i < channels * frames && size == 1; ++i)
                    ASSERT_EQ(file[i], (i % channels * 7 + i / channels) % 256);

                std::vector<std::vector<float>> out(channels, std::vector<float>(frames + kOffset));
                kernels.read(file.data(), Pointers(out), frames, kOffset, channels, 0, false);
                EXPECT_EQ(out, in);

                std::vector<std::vector<std::uint8_t>> native(channels, std::vector<std::uint8_t>(frames * size));
                std::vector<void*> pointers;
                for (auto& buffer : native) pointers.push_back(buffer.data());
                kernels.readNative(file.data(), pointers, frames, 0, channels, 0, false);
                std::vector<std::uint8_t> joined(file.size(), 0xAB);
                kernels.writeNative(joined.data(), pointers, frames, 0, channels, 0, false);
                EXPECT_EQ(joined, file);
            }
        }
    }
}

std::vector<std::vector<float>> Read(std::vector<std::int16_t> inFile, std::size_t inChannels, std::size_t inBuffers,
                                     std::size_t inChannel, bool inSelect) {
    std::vector<std::vector<float>> buffers(inBuffers, std::vector<float>(inFile.size() / inChannels, -9.0f));
    DeInterleave16Bit(inFile.data(), Pointers(buffers), inFile.size() / inChannels, 0, inChannels, inChannel, inSelect);
    return buffers;
}

TEST(Interleaving, ReadsIntoAnotherNumberOfBuffers) {
    using Buffers = std::vector<std::vector<float>>;
    const std::vector<std::int16_t> stereo{16384, -16384, 16384, 16384};
    EXPECT_EQ(Read(stereo, 2, 1, 0, false), (Buffers{{0.0f, 0.5f}}));
    EXPECT_EQ(Read(stereo, 2, 1, 1, true), (Buffers{{-0.5f, 0.5f}}));
    EXPECT_EQ(Read(stereo, 2, 1, 2, true), (Buffers{{0.0f, 0.0f}}));
    EXPECT_EQ(Read(stereo, 1, 2, 1, true), (Buffers{{0.5f, -0.5f, 0.5f, 0.5f}, {0.5f, -0.5f, 0.5f, 0.5f}}));
    EXPECT_EQ(Read(stereo, 2, 3, 0, false), (Buffers{{0.5f, 0.5f}, {-0.5f, 0.5f}, {0.0f, 0.0f}}));
    // More channels than buffers fill the first buffer only.
    EXPECT_EQ(Read({0, 0, 16384, 16384}, 4, 2, 0, false), (Buffers{{0.25f}, {-9.0f}}));
}

std::vector<std::int16_t> Write(std::vector<std::vector<float>> inBuffers, std::size_t inChannels, std::size_t inBuffer,
                                bool inSelect) {
    std::vector<std::int16_t> file(inBuffers[0].size() * inChannels, 99);
    Interleave16Bit(file.data(), Pointers(inBuffers), inBuffers[0].size(), 0, inChannels, inBuffer, inSelect);
    return file;
}

TEST(Interleaving, WritesAnotherNumberOfBuffers) {
    using File = std::vector<std::int16_t>;
    EXPECT_EQ(Write({{0.5f, 0.25f}, {0.0f, 0.75f}}, 1, 0, false), (File{8192, 16384}));
    EXPECT_EQ(Write({{0.5f, 0.25f}, {0.0f, 0.75f}}, 1, 1, true), (File{0, 24576}));
    EXPECT_EQ(Write({{0.5f, 0.25f}}, 3, 0, false), (File{16384, 16384, 16384, 8192, 8192, 8192}));
    EXPECT_EQ(Write({{0.5f}, {0.25f}, {0.75f}}, 2, 2, true), (File{24576, 99}));
    EXPECT_EQ(Write({{0.5f}, {0.25f}, {0.75f}}, 2, 3, true), (File{99, 99}));
    EXPECT_EQ(Write({{0.5f}, {0.25f}, {0.75f}}, 2, 2, false), (File{16384, 16384}));
}

TEST(Interleaving, MixesNativeSamplesThroughFloats) {
    std::uint8_t file[] = {192, 64, 255, 255};
    std::uint8_t out[2];
    DeInterleaveNative8Bit(file, {out}, 2, 0, 2, 0, false);
    EXPECT_EQ(out[0], 128);
    EXPECT_EQ(out[1], 255);

    std::uint8_t left[] = {192}, right[] = {128}, mono[1];
    InterleaveNative8Bit(mono, {left, right}, 1, 0, 1, 0, false);
    EXPECT_EQ(mono[0], 160);
}

TEST(Interleaving, ClipsIntegersButNotFloats) {
    std::vector<float> samples{1.0f, -1.0f, 0.5f, 2.0f, -0.99999f};
    std::int16_t words[5];
    Interleave16Bit(words, {samples.data()}, 5, 0, 1, 0, false);
    EXPECT_EQ(std::vector(words, words + 5), (std::vector<std::int16_t>{32767, -32768, 16384, 32767, -32767}));
    std::uint8_t bytes[5];
    Interleave8Bit(bytes, {samples.data()}, 5, 0, 1, 0, false);
    EXPECT_EQ(std::vector(bytes, bytes + 5), (std::vector<std::uint8_t>{255, 0, 192, 255, 1}));
    float floats[5];
    Interleave32BitFloat(floats, {samples.data()}, 5, 0, 1, 0, false);
    EXPECT_EQ(std::vector(floats, floats + 5), samples);
}

}  // namespace
