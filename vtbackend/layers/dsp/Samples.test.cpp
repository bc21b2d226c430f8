/*
 * Pins down conversions, fades, buffers, gains and gates with small cases worked out by hand,
 * using NaN and infinity where a plain multiplication would give itself away. The gate tests run
 * one GainTransition over several blocks, since its state must carry over from one to the next.
 * The last test reads a delay buffer while another thread writes it.
 */
#include "vtbackend/layers/dsp/Samples.h"

#include <gtest/gtest.h>
#include <cmath>
#include <limits>
#include <thread>

using namespace dsp;

namespace {
constexpr float kNaN = std::numeric_limits<float>::quiet_NaN();
constexpr float kInfinity = std::numeric_limits<float>::infinity();
}  // namespace

TEST(Samples, Every24BitValueSurvivesTheTripThroughFloat) {
    for (std::int32_t value = -8388608; value <= 8388607; value += value % 4096 == 0 ? 1 : 409) {
        const std::uint8_t bytes[3] = {static_cast<std::uint8_t>(value), static_cast<std::uint8_t>(value >> 8),
                                       static_cast<std::uint8_t>(value >> 16)};
        std::uint8_t back[3];
        const float sample = Type_24Bit::ConvertToNormalizedFloat(bytes);
        // Exact equality holds because a float has 24 significant bits and the division is by a
        // power of two.
        ASSERT_EQ(sample, static_cast<float>(value) / 8388608.0f);
        Type_24Bit::ConvertFromNormalizedFloat(sample, back);
        ASSERT_TRUE(std::equal(bytes, bytes + 3, back)) << value;
    }
    struct Case {
        float sample;
        std::uint8_t bytes[3];
    };
    // A sample of 1 would be 8388608, one more than fits, so it ends at 7FFFFF. The last case,
    // -1.9 steps, is cut toward zero to -1, whose bytes are all FF.
    for (const auto& [sample, bytes] : std::vector<Case>{{1.0f, {0xFF, 0xFF, 0x7F}},
                                                         {kInfinity, {0xFF, 0xFF, 0x7F}},
                                                         {-kInfinity, {0, 0, 0x80}},
                                                         {kNaN, {0, 0, 0}},
                                                         {-1.9f / 8388608, {0xFF, 0xFF, 0xFF}}}) {
        std::uint8_t back[3];
        Type_24Bit::ConvertFromNormalizedFloat(sample, back);
        EXPECT_TRUE(std::equal(bytes, bytes + 3, back)) << sample;
    }
}

TEST(Samples, FadesRiseFromZeroToOneWhateverTheCurve) {
    for (const auto fade : {CalculateCosineFadeValue, CalculateLogFadeValue}) {
        // Curves of 2000 and -2000 drive the exponent to 0 or infinity; the ends must stay exact
        // even then.
        for (const float curve : {0.0f, 0.5f, -0.5f, 1.0f, -1.0f, 2000.0f, -2000.0f}) {
            EXPECT_EQ(fade(0.0f, curve), 0.0f);
            EXPECT_EQ(fade(1.0f, curve), 1.0f);
            EXPECT_EQ(fade(1.0000001f, curve), 1.0f);  // callers add up steps and pass a hair more
            float last = 0;
            for (int i = 1; i <= 100; ++i) {
                const float gain = fade(static_cast<float>(i) / 100, curve);
                ASSERT_GE(gain, last) << curve;
                last = gain;
            }
        }
    }
    EXPECT_FLOAT_EQ(CalculateCosineFadeValue(0.5f, GetCosineVerticalModifier(0)), 0.5f);
    EXPECT_EQ(CalculateLogFadeValue(0.3f, 0), 0.3f);
}

TEST(Samples, ABufferKeepsItsMemoryAndGivesOutZeros) {
    AudioBuffer buffer(2, 100);
    float* first = buffer.GetBuffersAsFloats()[0];
    first[0] = 5;
    buffer.Init(4, 50);
    EXPECT_EQ(buffer.GetBuffersAsFloats()[0], first);
    EXPECT_EQ(buffer.GetFrameCount(), 50u);
    AudioBuffer copy = buffer;
    copy.GetBuffersAsFloats()[0][0] = 6;
    EXPECT_EQ(first[0], 5.0f);
    EXPECT_EQ(buffer.GetBuffersAsVoid(3)[1], first + 53);
    // 202 floats exceed the 200 held, so everything is set to zero anew, the 5 written earlier
    // included.
    buffer.Init(2, 101);
    for (int channel = 0; channel < 2; ++channel)
        for (int i = 0; i < 101; ++i) ASSERT_EQ(buffer.GetBuffersAsFloats()[channel][i], 0.0f);
}

TEST(Samples, ARampMeetsTheNextBlockWithoutAStep) {
    float samples[4] = {1, 1, 1, 1}, strange[4] = {kNaN, kNaN, kInfinity, 1};
    float* const channels[] = {samples, strange};
    ApplyGainWithRamping(channels, 1, 4, 0.0f, 1.0f);
    EXPECT_TRUE(samples[0] == 0 && samples[1] == 0.25f && samples[2] == 0.5f && samples[3] == 0.75f);
    ApplyGainWithRamping(channels, 2, 1, 3, 1.0f, 1.0f);
    EXPECT_TRUE(std::isnan(strange[1]) && samples[3] == 0.75f);
    // Starts at frame 1, so the NaN at frame 0 must outlast the clearing while the NaN and the
    // infinity behind it become 0.
    ApplyGain(channels, 2, 1, 3, 0.0f);
    EXPECT_TRUE(std::isnan(strange[0]) && strange[1] == 0 && strange[2] == 0);
}

TEST(Samples, AGateArrivesAlthoughEveryBlockAsksForTheSame) {
    GainTransition gate(2);
    gate.SetCurrentGain(0);
    std::vector<float> heard;
    for (int block = 0; block < 4; ++block) {
        float samples[48];
        std::fill(std::begin(samples), std::end(samples), 1.0f);
        float* const channels[] = {samples};
        // A ramp of 128 frames does not fit a block of 48 and ends 32 frames into the third. If
        // the repeated requests started it afresh, the gain would fall behind i / 128.
        gate.RampTo(0, 128, 1.0f);
        gate.RampTo(0, 128, 1.0f);
        gate.Process(channels, 1, 48);
        heard.insert(heard.end(), std::begin(samples), std::end(samples));
    }
    for (int i = 0; i < 192; ++i)
        ASSERT_NEAR(heard[static_cast<std::size_t>(i)], std::min(i / 128.0f, 1.0f), 1e-6f) << i;
    EXPECT_EQ(gate.GetCurrentGain(), 1.0f);
}

TEST(Samples, AGateClosesAndOpensWithinOneBlockAndGoesOnInTheNext) {
    GainTransition gate(2);
    gate.RampTo(10, 4, 0.0f);
    gate.RampTo(20, 0, 1.0f);
    gate.RampTo(30, 4, 0.0f);
    // It takes the place of the ramp at 30, so the gain stays at 1 until frame 35.
    gate.RampTo(35, 4, 0.5f);  // one more than it has room for: the last one counts
    std::vector<float> samples(100, 1.0f);
    float* const channels[] = {samples.data()};
    gate.Process(channels, 1, 32);
    EXPECT_TRUE(samples[10] == 1 && samples[12] == 0.5f && samples[14] == 0 && samples[19] == 0 && samples[20] == 1);
    // The block of 32 leaves the ramp at offset 3, so these 3 frames end just before it. The 2
    // that follow are half of its 4 and bring the gain from 1 to 0.75 on the way to 0.5.
    gate.Process(nullptr, 0, 3);
    EXPECT_EQ(gate.GetCurrentGain(), 1.0f);
    gate.Process(nullptr, 0, 2);
    EXPECT_EQ(gate.GetCurrentGain(), 0.75f);
    gate.SetCurrentGain(0.25f);
    gate.Process(nullptr, 0, 100);
    EXPECT_EQ(gate.GetCurrentGain(), 0.25f);
}

TEST(Samples, ADelayBufferKeepsTheNewestFrames) {
    MultiChannelDelayBuffer buffer;
    buffer.Init(2, 10);
    std::vector<float> left(25), right(25), outLeft(10), outRight(10);
    float* const out[] = {outLeft.data(), outRight.data()};
    EXPECT_EQ(buffer.Read(out, 0, 10), 0u);
    for (std::size_t i = 0; i < 25; ++i) left[i] = static_cast<float>(i), right[i] = -left[i];
    std::uint32_t end = 0;
    // The counts cover filling up, wrapping round at 12 frames in a ring of 10, and a block longer
    // than the ring.
    for (const std::uint32_t count : {4u, 3u, 5u, 13u}) {
        const float* const in[] = {left.data() + end, right.data() + end};
        buffer.Write(in, count);
        end += count;
        const auto valid = std::min(end, 10u);
        ASSERT_EQ(buffer.GetValidFrames(), valid);
        // Offset 1 leaves out the oldest frame, so a request for 100 gives valid - 1 frames; after
        // 12 written the first one read is number 3.
        ASSERT_EQ(buffer.Read(out, 1, 100), valid - 1);
        for (std::uint32_t i = 0; i + 1 < valid; ++i) {
            ASSERT_EQ(outLeft[i], static_cast<float>(end - valid + 1 + i));
            ASSERT_EQ(outRight[i], -outLeft[i]);
        }
    }
    buffer.Reset();
    EXPECT_EQ(buffer.GetValidFrames(), 0u);
}

TEST(SamplesThreads, ADelayBufferMayBeReadWhileItIsWritten) {
    MultiChannelDelayBuffer buffer;
    buffer.Init(1, 64);
    std::thread writer([&] {
        const std::vector<float> block(48, 1.0f);
        const float* const in[] = {block.data()};
        for (int i = 0; i < 1000; ++i) buffer.Write(in, 48);
    });
    std::vector<float> block(64);
    float* const out[] = {block.data()};
    for (int i = 0; i < 1000; ++i) {
        const auto count = buffer.Read(out, 0, 64);
        // Each sample written is 1, so a mixture of old and new blocks still reads as 1, while a
        // frame counted as valid before its sample was stored could show up as 0.
        for (std::uint32_t frame = 0; frame < count; ++frame) ASSERT_EQ(block[frame], 1.0f);
    }
    writer.join();
}
