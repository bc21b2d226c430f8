/*
 * Feeds whole signals through PitchCorrectDSP and checks its profile, which has one period in
 * samples for each block, or 0 where there is no pitch. Steady tones, a fast vibrato, signals
 * without a pitch and the choice of the reference channel are covered, all through FindPitch,
 * which makes the calls in the order that the engine needs.
 */
#include "vtbackend/layers/dsp/Analysis.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

namespace {

/// As a document feeds it: pieces that are no multiple of the block, and a whole number of blocks in the end.
std::vector<float> FindPitch(const std::vector<std::vector<float>>& inChannels, unsigned inFFTSize, int inReference) {
    dsp::PitchCorrectDSP engine;
    engine.SetChannels(static_cast<int>(inChannels.size()));
    engine.SetSampleRate(48000);
    // Rate and size have to be set before Initialize, which builds the period finder from them.
    engine.SetParameter(1, static_cast<float>(inFFTSize));
    engine.SetParameter(0, static_cast<float>(inReference));
    engine.Resume();
    engine.Initialize(true, false);
    const std::size_t count = inChannels.front().size() / engine.GetBlockSize() * engine.GetBlockSize();
    for (std::size_t start = 0; start < count; start += 700) {
        std::vector<const float*> channels;
        // The engine is given no position, so the pointers themselves move on with each piece.
        for (const auto& samples : inChannels) channels.push_back(&samples[start]);
        engine.ProcessProfile(channels.data(), static_cast<int>(std::min<std::size_t>(700, count - start)), false);
    }
    // The last blocks come only with this call, since their windows reach past the samples
    // received.
    engine.ProcessFinished();
    std::vector<float> profile;
    engine.GetPitchProfile(profile);
    engine.Suspend();
    EXPECT_EQ(profile.size(), count / engine.GetBlockSize());
    return profile;
}

/// With harmonics, the second stronger than the first, on top of an offset.
std::vector<float> MakeTone(double inPitch) {
    std::vector<float> samples(48000);
    for (std::size_t i = 0; i < samples.size(); ++i) {
        const double phase = 2.0 * std::numbers::pi * inPitch * static_cast<double>(i) / 48000.0;
        // Half a period on, the second harmonic matches while the others are reversed: (0.09 -
        // 0.04 - 0.01) / 0.14 = 0.29. That is far below 0.9 of the full period's peak, so the
        // octave above must not be found.
        samples[i] = static_cast<float>(0.2 + 0.2 * std::sin(phase) + 0.3 * std::sin(2 * phase) +
                                        0.1 * std::sin(3 * phase + 1.0));
    }
    return samples;
}

TEST(PitchCorrectDSP, FindsTonesWithinTenCents) {
    for (const unsigned fftSize : {1024u, 4096u}) {
        // Close to the limits of 50 and 1500 Hz. The period of 1480 Hz is 32.43 samples, and the
        // whole lag 32 would be 23 cents off, so this also needs the parabola through the peak.
        for (const double pitch : {52.0, 110.0, 261.63, 440.0, 987.77, 1480.0}) {
            const std::vector<float> profile = FindPitch({MakeTone(pitch)}, fftSize, 0);
            // Takes a block as a quarter of the FFT size: 16 blocks at 1024 and 4 at 4096, both
            // 4096 samples.
            const std::size_t edge = 4096 / (fftSize / 4);  // where the window reaches over the ends of the tone
            for (std::size_t i = edge; i + edge < profile.size(); ++i) {
                ASSERT_GT(profile[i], 0.0f) << pitch << " Hz, block " << i;
                ASSERT_NEAR(1200.0 * std::log2(48000.0 / profile[i] / pitch), 0.0, 10.0) << pitch << " Hz, block " << i;
            }
        }
    }
}

// Up and down by nearly half an octave, twice a second.
TEST(PitchCorrectDSP, FollowsAPitchThatMovesFast) {
    std::vector<float> samples(2 * 48000);
    std::vector<double> pitches(samples.size());
    double phase = 0;
    for (std::size_t i = 0; i < samples.size(); ++i) {
        pitches[i] = 120 * std::exp2(0.4 * std::sin(2 * std::numbers::pi * 2 * static_cast<double>(i) / 48000));
        // The phase is summed up from sample to sample. The pitch times the time would give
        // another frequency than pitches[i] while the pitch moves.
        phase += 2 * std::numbers::pi * pitches[i] / 48000;
        for (int partial = 1; partial <= 12; ++partial)
            samples[i] += static_cast<float>(0.1 * std::sin(partial * phase) / std::sqrt(partial));
    }
    const std::vector<float> profile = FindPitch({samples}, 1024, 0);
    std::size_t found = 0;
    // Compares with the pitch in the middle of each block of 256. A block without a pitch counts
    // as missed, and 0.05 octaves are 60 cents.
    for (std::size_t i = 8; i + 8 < profile.size(); ++i)
        found += profile[i] > 0 && std::abs(std::log2(48000 / profile[i] / pitches[i * 256 + 128])) < 0.05;
    // Of 375 blocks 359 are compared, and at least 342 have to be right.
    EXPECT_GT(found, (profile.size() - 16) * 95 / 100);
}

TEST(PitchCorrectDSP, FindsNoneInSilenceAndNoise) {
    std::vector<float> noise(48000);
    unsigned seed = 1;
    // The seed wraps around as unsigned numbers do. Its upper 24 bits fit a float exactly and give
    // values from 0 to just below 1, the same in each run.
    for (float& sample : noise) sample = static_cast<float>((seed = seed * 1664525 + 1013904223) >> 8) / (1 << 24);
    const std::vector<float> none(48000 / 256, 0.0f);
    EXPECT_EQ(FindPitch({std::vector<float>(48000)}, 1024, 0), none);
    EXPECT_EQ(FindPitch({std::vector<float>(48000, 0.5f)}, 1024, 0), none);
    EXPECT_EQ(FindPitch({noise}, 1024, 0), none);
}

TEST(PitchCorrectDSP, FollowsTheReferenceChannel) {
    const std::vector<std::vector<float>> channels = {MakeTone(200.0), MakeTone(300.0)};
    // Block 90 lies near the middle of the second, far from both ends. 48000 / 200 = 240 samples,
    // and 160 for 300 Hz.
    EXPECT_NEAR(FindPitch(channels, 1024, 0)[90], 240.0f, 1.0f);
    EXPECT_NEAR(FindPitch(channels, 1024, 1)[90], 160.0f, 1.0f);
    EXPECT_NEAR(FindPitch(channels, 1024, 7)[90], 240.0f, 1.0f);  // there is none
}

}  // namespace
