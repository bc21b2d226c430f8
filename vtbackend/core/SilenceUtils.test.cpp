/*
 * Takes the noise through each state it can be in: absent, random, deterministic, switched off and
 * made anew. The first test does this in one fixed order on shared buffers, so each block relies
 * on the state and the samples that the one before left behind. The second needs no state; it
 * checks which values and channel lists count as silent.
 */
#include "vtbackend/core/SilenceUtils.h"

#include <gtest/gtest.h>
#include <cmath>
#include <vector>

using namespace vtb::SilenceUtils;

// One test, since what a script switches on stays on while the library runs.
TEST(SilenceUtils, NoiseStandsForSilenceUntilTrueSilenceIsAskedFor) {
    constexpr std::int64_t kCount = 65537;  // one sample more than a piece
    std::vector<float> samples(kCount, 1.0f), other(kCount, 1.0f);
    const auto fill = [&](bool inAdd) { FillBufferWithNoise(samples.data(), kCount, inAdd); };

    // Starts without noise whatever ran earlier. Adding then leaves the ones alone, while a plain
    // fill overwrites them with zeros.
    Terminate();
    fill(true);
    EXPECT_EQ(samples[0], 1.0f);
    fill(false);
    EXPECT_TRUE(CheckBufferForSilence(samples.data(), kCount));
    EXPECT_EQ(GetNoiseBuffer(1), nullptr);

    ASSERT_TRUE(Initialize());
    fill(false);
    EXPECT_FALSE(CheckBufferForSilence(samples.data(), kCount));
    for (const float sample : samples) ASSERT_LE(std::abs(sample), 5e-19f);
    EXPECT_NE(samples[kCount - 1], 0.0f);
    const float first = samples[0];
    EXPECT_TRUE(GetNoiseBuffer(65536) && !GetNoiseBuffer(65537));
    const float* const read = GetNoiseBuffer(65536);  // by work that the engine has left behind
    Terminate();
    EXPECT_LE(std::abs(read[65535]), 5e-19f);
    Initialize();

    EXPECT_FALSE(IsUsingDeterministicNoiseBuffer());
    EXPECT_TRUE(UseDeterministicNoiseBuffer() && IsUsingDeterministicNoiseBuffer());
    fill(false);
    float* const channels[] = {other.data(), nullptr};
    // With offset 10, other[10 + i] must equal samples[i], because both fills take the noise from
    // its start; other[9] keeps its 1. The null second channel must be skipped.
    FillBuffersWithNoise(channels, 2, kCount - 10, 10, false);
    EXPECT_TRUE(std::equal(other.begin() + 10, other.end(), samples.begin()));
    EXPECT_EQ(other[9], 1.0f);
    EXPECT_EQ(GetNoiseBuffer(1)[0], samples[0]);
    samples[0] = first;
    fill(true);
    EXPECT_EQ(samples[0], first + GetNoiseBuffer(1)[0]);

    EXPECT_TRUE(UseTrueSilenceInsteadOfNoise());
    samples[0] = 1.0f;
    fill(true);
    EXPECT_EQ(samples[0], 1.0f);
    fill(false);
    EXPECT_TRUE(CheckBufferForSilence(samples.data(), kCount));
    EXPECT_NE(GetNoiseBuffer(1), nullptr);

    Initialize();  // reads the switch anew
    fill(false);
    EXPECT_FALSE(CheckBufferForSilence(samples.data(), kCount));
    Terminate();
}

TEST(SilenceUtils, OnlyExactZerosAreSilent) {
    float samples[] = {1, 0, -0.0f, 0, 1e-45f, NAN};
    const float* const channels[] = {samples, nullptr, samples};
    EXPECT_TRUE(CheckBufferForSilence(samples + 1, 3) && CheckBufferForSilence(nullptr, 3));
    EXPECT_FALSE(CheckBufferForSilence(samples + 1, 4) || CheckBufferForSilence(samples + 5, 1));
    // From offset 1, three samples are 0, -0 and 0, hence silent; four from offset 0 would include
    // the 1.
    EXPECT_TRUE(CheckBuffersForSilence(channels, 3, 3, 1) && CheckBuffersForSilence(nullptr, 3, 3, 1));
    EXPECT_FALSE(CheckBuffersForSilence(channels, 3, 4, 0));
    float* const filled[] = {samples, nullptr};
    FillBuffersWithSilence(filled, 2, 2, 4);
    EXPECT_TRUE(samples[0] == 1 && CheckBufferForSilence(samples + 1, 5));
}
