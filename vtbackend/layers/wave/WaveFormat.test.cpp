/*
 * Checks the format chunk by writing records and parsing the result, and the sample converters by
 * feeding them known bytes. The round trip compares chunk sizes as well as fields, so it also pins
 * down when the plain and when the extensible structure is chosen. A second test forces structures
 * through the process-wide debug settings, which it has to clear again. The last one covers the
 * converters and the combinations that must have none.
 */
#include "vtbackend/layers/wave/WaveFormat.h"

#include "vtbackend/layers/vidavad/Debug.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstring>

namespace {

using namespace wave;

std::vector<zodedezezuriz::AudioChannelLabel> Labels(std::initializer_list<int> inLabels) {
    std::vector<zodedezezuriz::AudioChannelLabel> labels;
    for (const int label : inLabels) labels.push_back(zodedezezuriz::AudioChannelLabel(label));
    return labels;
}

TEST(WaveFormat, ComesBackAsItWasWritten) {
    const struct {
        const char* name;
        WaveFormatKind kind;
        std::vector<zodedezezuriz::AudioChannelLabel> labels;
        std::vector<std::uint8_t> extraBytes;
        // Follows from the structure: 16 for the plain one, 18 plus the extra bytes when there are
        // any, and 40 plus the extra bytes for the extensible one.
        std::size_t size;
        // Differs from the labels written wherever the plain structure is used, since that has no
        // mask to bring them back.
        std::vector<zodedezezuriz::AudioChannelLabel> labelsRead;
    } cases[] = {
        {"mono", kWaveFormat_PCM, Labels({100}), {}, 16, {}},
        {"stereo float", kWaveFormat_Float, Labels({100, 101}), {}, 16, {}},
        {"stereo with extra bytes", kWaveFormat_PCM, Labels({100, 101}), {1, 0}, 20, {}},
        {"5.1",
         kWaveFormat_PCM,
         Labels({100, 101, 102, 103, 104, 105}),
         {},
         40,
         Labels({100, 101, 102, 103, 104, 105})},
        {"5.1 with extra bytes",
         kWaveFormat_PCM,
         Labels({100, 101, 102, 103, 104, 105}),
         {1, 0},
         42,
         Labels({100, 101, 102, 103, 104, 105})},
        {"sides", kWaveFormat_Float, Labels({100, 101, 109, 110}), {}, 40, Labels({100, 101, 109, 110})},
        {"in an order that the mask cannot tell", kWaveFormat_PCM, Labels({101, 100, 102}), {}, 16, {}},
        {"without labels", kWaveFormat_PCM, Labels({0, 0, 0}), {}, 16, {}},
        {"ambisonic", kWaveFormat_AmbisonicFloat, Labels({134, 0, 0, 0}), {}, 40, Labels({0, 0, 0, 0})},
    };
    for (const auto& written : cases) {
        SCOPED_TRACE(written.name);
        WaveFormatInfo format;
        format.sampleRate = 96000;
        // One label stands for one channel, even in the case without speaker positions, where
        // three zeros give three channels and an empty mask.
        format.channels = static_cast<std::int32_t>(written.labels.size());
        format.bytesPerSample = 4;
        format.bitsPerSample = format.validBits = 32;
        format.kind = written.kind;
        format.channelLabels = written.labels;
        format.extraBytes = written.extraBytes;
        const auto chunk = WriteWaveFormatHeader(format);
        EXPECT_EQ(chunk.size(), written.size);

        // A fresh record for each case, so that no field can pass by holding a value from the case
        // before.
        WaveFormatInfo read;
        ASSERT_TRUE(ParseWaveFormat(chunk, read));
        EXPECT_EQ(read.kind, written.kind);
        EXPECT_EQ(read.sampleRate, 96000u);
        EXPECT_EQ(read.channels, format.channels);
        EXPECT_EQ(read.bytesPerSample, 4u);
        // Comes from the bits field at offset 14 in a plain chunk, and from its own field at 18 in
        // an extensible one.
        EXPECT_EQ(read.validBits, 32u);
        // The ambisonic case has a mask of 0, so the parser fills all four channels with discrete
        // labels.
        EXPECT_EQ(read.channelLabels, written.labelsRead);
        EXPECT_EQ(read.extraBytes, written.extraBytes);
    }
}

TEST(WaveFormat, GetsTheStructureThatADeveloperForces) {
    // ForcedStructureSize reads the same instance, so entries set here take effect in the writer
    // at once.
    auto& settings = vidavad::debug::DebugDatabase::Instance();
    settings.SetEntry("lumaudiofile.SpecifyWaveFormatStruct", "true");
    // Has no channel labels, so unforced it would get 16 bytes. The other sizes can only come from
    // the setting.
    WaveFormatInfo format;
    format.channels = 2;
    format.bytesPerSample = 2;
    format.bitsPerSample = 16;
    format.kind = kWaveFormat_PCM;
    // 20 is not a size at which the structure can end, so the writer returns no bytes.
    for (const auto& [text, size] : {std::pair{"14", 14u}, {"16", 16u}, {"18", 18u}, {"40", 40u}, {"20", 0u}}) {
        settings.SetEntry("lumaudiofile.WaveFormatStructSize", text);
        EXPECT_EQ(WriteWaveFormatHeader(format).size(), size);
    }
    // The loop left 20 behind, which would give the parser an empty chunk.
    settings.SetEntry("lumaudiofile.WaveFormatStructSize", "14");
    WaveFormatInfo read;
    ASSERT_TRUE(ParseWaveFormat(WriteWaveFormatHeader(format), read));
    // The 14-byte chunk holds no bits. They are worked out from 4 bytes per frame, 2 channels and
    // 8 bits per byte.
    EXPECT_EQ(read.bitsPerSample, 16u);
    // The settings outlive this test, and a forced size would change the chunks of other tests in
    // the same process.
    settings.RemoveEntry("lumaudiofile.WaveFormatStructSize");
    settings.RemoveEntry("lumaudiofile.SpecifyWaveFormatStruct");
}

// Gives the bytes in the machine's own order, which is that of the file on little-endian machines.
template <class Sample>
std::vector<std::uint8_t> BytesOf(Sample inSample) {
    std::vector<std::uint8_t> bytes(sizeof inSample);
    std::memcpy(bytes.data(), &inSample, sizeof inSample);
    return bytes;
}

// The expected values are exact in a float, so plain equality is enough and any rounding would
// show.
TEST(WaveFormat, ConvertsEverySampleTypeToFloat) {
    const struct {
        std::uint32_t bytes, bits;
        WaveSampleEncoding encoding;
        std::vector<std::uint8_t> sample;
        float value;
    } cases[] = {
        {1, 8, kWaveEncoding_Integer, {0}, -1.0f},
        {1, 8, kWaveEncoding_Integer, {192}, 0.5f},
        {2, 16, kWaveEncoding_Integer, {0x00, 0x80}, -1.0f},
        {2, 16, kWaveEncoding_Integer, {0xFF, 0x7F}, 32767.0f / 32768.0f},
        {3, 24, kWaveEncoding_Integer, {0xFF, 0xFF, 0xFF}, -1.0f / 8388608.0f},
        {4, 32, kWaveEncoding_Integer, {0, 0, 0, 0x40}, 0.5f},
        {4, 32, kWaveEncoding_Float, BytesOf(1.5f), 1.5f},
        {4, 32, kWaveEncoding_FloatIn16BitRange, BytesOf(16384.0f), 0.5f},
        {4, 32, kWaveEncoding_FloatIn24BitRange, BytesOf(-4194304.0f), -0.5f},
        {8, 64, kWaveEncoding_Integer, BytesOf(std::int64_t{-1} << 62), -0.5f},
        {8, 64, kWaveEncoding_Float, BytesOf(0.25), 0.25f},
    };
    for (const auto& stored : cases) {
        const auto convert = SelectWaveSampleConverter(stored.bytes, stored.bits, stored.encoding);
        // Stops here on null, since the pointer is called below.
        ASSERT_TRUE(convert);
        // The second channel of two frames.
        std::vector<std::uint8_t> frames(stored.bytes);
        frames.insert(frames.end(), stored.sample.begin(), stored.sample.end());
        frames.insert(frames.end(), frames.begin(), frames.end());
        float out[2];
        // Starts one sample in and steps by 2, so 4-byte samples are read at offsets 4 and 12. A
        // wrong start or stride would hit the zero bytes of the first channel.
        convert(frames.data() + stored.bytes, 2, 2, out);
        EXPECT_EQ(out[0], stored.value);
        EXPECT_EQ(out[1], stored.value);
    }
    // 12 bits don't fill 2 bytes, floats don't come in 2 bytes, and a sample of 0 bytes matches no
    // width.
    EXPECT_FALSE(SelectWaveSampleConverter(2, 12, kWaveEncoding_Integer));
    EXPECT_FALSE(SelectWaveSampleConverter(2, 16, kWaveEncoding_Float));
    EXPECT_FALSE(SelectWaveSampleConverter(0, 0, kWaveEncoding_Integer));
}

}  // namespace
