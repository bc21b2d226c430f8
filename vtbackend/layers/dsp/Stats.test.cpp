/*
 * Checks the level statistics and the loudness meter against signals whose figures can be worked
 * out by hand. Measure feeds a signal to a fresh Stats block by block and returns what it found;
 * the meter is driven directly, with blocks of 4000 frames for the tones.
 */
#include "vtbackend/layers/dsp/Analysis.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <numbers>
#include <vector>

using namespace dsp;

namespace {

constexpr std::uint32_t kRate = 48000;

std::vector<float> MakeSine(double inFrequency, double inPeak, double inOffset, double inSeconds) {
    std::vector<float> samples(static_cast<std::size_t>(inSeconds * kRate));
    for (std::size_t i = 0; i < samples.size(); ++i)
        samples[i] = static_cast<float>(
            inPeak * std::sin(2 * std::numbers::pi * inFrequency * static_cast<double>(i) / kRate) + inOffset);
    return samples;
}

StatData Measure(const std::vector<float>& inSamples, double inDC = 0, bool inSquareReference = false,
                 std::uint32_t inBlock = 4096) {
    // The settings come before Initialize, which works out the window's length from them: 2400
    // frames here.
    Stats stats;
    stats.SetSampleRate(kRate);
    stats.SetRMSHasSquareWaveAsReference(inSquareReference);
    stats.SetRMSWindowWidth(50);
    stats.SetDC(inDC);
    stats.Initialize();
    for (std::size_t done = 0; done < inSamples.size(); done += inBlock)
        stats.Process(&inSamples[done],
                      static_cast<std::uint32_t>(std::min<std::size_t>(inBlock, inSamples.size() - done)));
    StatData data;
    stats.GetData(data, false);
    return data;
}

}  // namespace

TEST(Stats, MeasuresKnownSignalsExactly) {
    // A second at 0.5, then one at 0.05. A window holds 50 whole periods, so 20 windows read 0.5
    // and 20 read 0.05, which makes 0.275 on average. The peaks fall on samples, as a period has
    // 48 frames.
    std::vector<float> samples = MakeSine(1000, 0.5, 0.1, 1.0);
    const std::vector<float> quiet = MakeSine(1000, 0.05, 0.1, 1.0);
    samples.insert(samples.end(), quiet.begin(), quiet.end());
    const StatData data = Measure(samples, 0.1);
    ASSERT_TRUE(data.IsValid());
    EXPECT_EQ(data.frames, 2 * kRate);
    EXPECT_NEAR(data.dcOffset, 0.1, 1e-6);
    EXPECT_NEAR(data.maximum, 0.5, 1e-6);
    EXPECT_NEAR(data.minimum, -0.5, 1e-6);
    EXPECT_NEAR(data.peak, 0.5, 1e-6);
    EXPECT_NEAR(data.maximumRMS, 0.5, 1e-6);
    EXPECT_NEAR(data.minimumRMS, 0.05, 1e-6);
    EXPECT_NEAR(data.averageRMS, 0.275, 1e-6);
    EXPECT_NEAR(data.rms, std::sqrt((0.25 + 0.0025) / 2), 1e-6);
    EXPECT_EQ(data.clippedSamples, 0);
    EXPECT_NEAR(Measure(samples, 0.1, true).maximumRMS, 0.5 / std::numbers::sqrt2, 1e-6);
    // 777 doesn't divide the window, so blocks straddle its ends. The extremes don't depend on
    // that, but the sums are added in another order and may round differently.
    const StatData inOtherBlocks = Measure(samples, 0.1, false, 777);
    EXPECT_EQ(inOtherBlocks.maximum, data.maximum);
    EXPECT_NEAR(inOtherBlocks.averageRMS, data.averageRMS, 1e-12);
}

TEST(Stats, CountsClippedSamplesAndLeavesOutWhatIsNoNumber) {
    std::vector<float> samples(100, 0.25f);
    samples[10] = 1.0f;
    samples[11] = -1.5f;
    samples[50] = std::numeric_limits<float>::quiet_NaN();
    samples[60] = std::numeric_limits<float>::infinity();
    const StatData data = Measure(samples, 0, true);
    // The NaN and the infinity are left out everywhere, so the infinity isn't among the clipped
    // samples either.
    EXPECT_EQ(data.frames, 98);
    EXPECT_EQ(data.clippedSamples, 2);
    EXPECT_EQ(data.minimum, -1.5);
    EXPECT_EQ(data.maximum, 1.0);
    EXPECT_NEAR(data.averageRMS, std::sqrt((96 * 0.0625 + 1 + 2.25) / 98), 1e-9);  // shorter than a window
    // Without samples no block is processed, and the data stays as GetData clears it.
    EXPECT_FALSE(Measure({}).IsValid());
}

// The reference values of the recommendation's own test signals: a sine of 997 Hz at full scale in one front channel
// reads -3.01; both surround channels count 1.41 times.
TEST(Itu1770, ReadsTheLoudnessOfKnownSignals) {
    const std::vector<float> silence(20 * kRate), loud = MakeSine(997, 1.0, 0, 20.0),
                                                  soft = MakeSine(997, 0.1, 0, 20.0);
    using Channels = std::vector<const float*>;
    // Two channels at a tenth of full scale read -23.01 each and 3.01 more together. In the last
    // case the loud channel of kind 4 counts for nothing, and the soft one of kind 5 gains 1.5:
    // -21.51.
    const struct {
        std::vector<std::uint32_t> kinds;
        Channels channels;
        double expected;
    } kCases[] = {
        {{1}, {loud.data()}, -3.01},
        {{0}, {loud.data()}, -3.01},
        {{1, 2}, {soft.data(), soft.data()}, -20.0},
        {{1, 2, 3, 4, 5, 6},
         {silence.data(), silence.data(), silence.data(), loud.data(), soft.data(), silence.data()},
         -21.51},
    };
    for (const auto& test : kCases) {
        Itu1770 meter;
        meter.Init(4096, kRate, test.kinds);
        // A copy, as the pointers move on with each block while the cases are constant.
        Channels channels = test.channels;
        for (std::size_t done = 0; done < loud.size(); done += 4000) {
            meter.Process(channels.data(), 4000);
            for (const float*& channel : channels) channel += 4000;
        }
        EXPECT_TRUE(meter.IsValid());
        EXPECT_NEAR(meter.GetLKFS(), test.expected, 0.05);
    }
    Itu1770 meter;
    const float* const channel = silence.data();
    // First with no channel at all, then with a silent one; both leave nothing to measure, for
    // which the meter answers -70.
    for (const bool hasChannel : {false, true}) {
        meter.Init(4096, kRate, std::vector<std::uint32_t>(hasChannel, 1));
        meter.Process(&channel, 20 * kRate);
        EXPECT_FALSE(meter.IsValid());
        EXPECT_EQ(meter.GetLKFS(), -70.0f);
    }
}
