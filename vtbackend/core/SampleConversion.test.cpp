/*
 * Checks the conversions in both directions: chosen floats against their exact integers, every
 * stored value of the integer types through floats and back, and short buffers for writes beyond
 * their ends.
 */
#include "vtbackend/core/SampleConversion.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <vector>

using namespace zodedezezuriz;
using namespace vtb;

namespace {

constexpr AudioSampleType kTypes[] = {kAudioSampleType_UInt8, kAudioSampleType_Int16, kAudioSampleType_Int24,
                                      kAudioSampleType_Float32};

/// One stored sample as a number; 8-bit ones count from their zero.
std::int32_t StoredValue(AudioSampleType inType, float inSample) {
    std::uint8_t b[4] = {};
    ConvertBufferFromFloats(&inSample, b, 1, inType);
    switch (inType) {
        case kAudioSampleType_UInt8:
            return b[0] - 128;
        case kAudioSampleType_Int16:
            return static_cast<std::int16_t>(b[0] | b[1] << 8);
        default:
            // Builds the 24-bit value at the top of the word, so that the shift down extends its
            // sign.
            return static_cast<std::int32_t>(std::uint32_t(b[0]) << 8 | std::uint32_t(b[1]) << 16 |
                                             std::uint32_t(b[2]) << 24) >>
                   8;
    }
}

}  // namespace

TEST(SampleConversion, FloatsAreClippedAndCutTowardZero) {
    // 0.999 shows the cut: times 128 it is 127.87 and gives 127, times 32768 it is 32735.2 and
    // gives 32735. The last row is too small for a normal float and must give 0.
    struct {
        float sample;
        std::int32_t in8, in16, in24;
    } const cases[] = {{0, 0, 0, 0},
                       {0.5f, 64, 16384, 4194304},
                       {-0.5f, -64, -16384, -4194304},
                       {0.999f, 127, 32735, 8380219},
                       {-0.999f, -127, -32735, -8380219},
                       {1, 127, 32767, 8388607},
                       {-1, -128, -32768, -8388608},
                       {3e38f, 127, 32767, 8388607},
                       {-INFINITY, -128, -32768, -8388608},
                       {NAN, 0, 0, 0},
                       {-1e-40f, 0, 0, 0}};
    for (const auto& c : cases) {
        EXPECT_EQ(StoredValue(kAudioSampleType_UInt8, c.sample), c.in8) << c.sample;
        EXPECT_EQ(StoredValue(kAudioSampleType_Int16, c.sample), c.in16) << c.sample;
        EXPECT_EQ(StoredValue(kAudioSampleType_Int24, c.sample), c.in24) << c.sample;
    }
}

TEST(SampleConversion, EveryStoredSampleSurvivesTheWayThroughFloats) {
    for (const AudioSampleType type : kTypes) {
        const std::size_t size = GetBytesPerSample(type);
        // As many samples as the integer type has values; for floats, just the first 2^24 bit
        // patterns.
        const std::int64_t count = type == kAudioSampleType_UInt8   ? 1 << 8
                                   : type == kAudioSampleType_Int16 ? 1 << 16
                                                                    : 1 << 24;
        std::vector<std::uint8_t> stored(count * size), back(count * size);
        // Copies the low bytes of the counter, which come first in memory on a little-endian
        // machine, so each integer value occurs once.
        for (std::int64_t i = 0; i < count; ++i) std::memcpy(&stored[i * size], &i, size);
        std::vector<float> floats(count);
        ConvertBufferToFloats(stored.data(), floats.data(), count, type);
        ConvertBufferFromFloats(floats.data(), back.data(), count, type);
        EXPECT_TRUE(stored == back) << type;
        if (type == kAudioSampleType_Float32) continue;
        const auto [lowest, highest] = std::minmax_element(floats.begin(), floats.end());
        EXPECT_EQ(*lowest, -1);
        // One step below 1: for 8 bits, 1 - 2/256 is 127/128.
        EXPECT_EQ(*highest, 1 - 2.0f / static_cast<float>(count));
    }
}

TEST(SampleConversion, NothingBesideTheBuffersIsTouched) {
    constexpr std::uint8_t kUntouched = 0xA5;
    for (const AudioSampleType type : kTypes) {
        const std::size_t size = GetBytesPerSample(type);
        // Starts at -1 because a negative count must do nothing, and goes far enough for several
        // vectors with a rest.
        for (std::int64_t count = -1; count < 20; ++count) {
            const std::size_t samples = static_cast<std::size_t>(std::max<std::int64_t>(count, 0));
            // Buffers of the exact size, at odd addresses: a sanitizer sees what goes beyond them.
            std::vector<std::uint8_t> stored(1 + samples * size, kUntouched), floats(1 + samples * 4, 0);
            ConvertBufferFromFloats(reinterpret_cast<float*>(floats.data() + 1), stored.data() + 1, count, type);
            // The byte in front would show a write before the start.
            EXPECT_EQ(stored[0], kUntouched);
            // The source is all zeros, so each byte has to be silence; one left at 0xA5 was never
            // written.
            for (std::size_t i = 1; i < stored.size(); ++i)
                EXPECT_EQ(stored[i], type == kAudioSampleType_UInt8 ? 128 : 0) << type << ", " << count;
            ConvertBufferToFloats(stored.data() + 1, reinterpret_cast<float*>(floats.data() + 1), count, type);
            EXPECT_EQ(floats, std::vector<std::uint8_t>(floats.size(), 0)) << type << ", " << count;
        }
    }
    float sample = 7;
    // The text only supplies readable bytes; for an unknown type the 7 has to stay.
    ConvertBufferToFloats("1234", &sample, 1, static_cast<AudioSampleType>(31));
    EXPECT_EQ(sample, 7);
}
