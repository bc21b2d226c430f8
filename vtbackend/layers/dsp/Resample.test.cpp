/*
 * Checks the resampler against computed sines at several pairs of rates, with samples that are no
 * numbers and with a rate of zero. ResampleSine feeds one sine in blocks of uneven length and cuts
 * the latency off the front, so that result frame i can be compared with the sine at i / target.
 * The other tests call the resampler directly.
 */
#include "vtbackend/layers/dsp/Filtering.h"

#include <gtest/gtest.h>

#include <cmath>
#include <vector>

namespace {

constexpr double kPi = 3.14159265358979323846;

/// A sine through the resampler in blocks of changing lengths, without the latency.
std::vector<float> ResampleSine(double inSource, double inTarget, double inFrequency, std::int32_t inFrames) {
    dsp::Resample resample;
    resample.SetSampleRates(inSource, inTarget);
    EXPECT_TRUE(resample.Initialize());
    // The latency counts output frames, so the extra input that pushes the end of the signal out
    // is scaled by source / target: a latency of 100 from 48000 to 96000 takes 50 more input
    // frames.
    const auto total = inFrames + static_cast<std::int32_t>(resample.GetLatency() * inSource / inTarget + 0.5);
    std::vector<float> input(static_cast<std::size_t>(total)), result, block;
    for (std::int32_t i = 0; i < total; ++i)
        input[static_cast<std::size_t>(i)] = static_cast<float>(std::sin(2 * kPi * inFrequency * i / inSource));
    const std::int32_t lengths[] = {1, 4096, 7, 1000};
    for (std::int32_t done = 0, turn = 0; done < total; ++turn) {
        const std::int32_t count = std::min(lengths[turn % 4], total - done);
        block.resize(resample.GetOutputBufferSize(static_cast<std::uint32_t>(count)));
        const std::int32_t given = resample.Process(input.data() + done, block.data(), count);
        EXPECT_LE(given, static_cast<std::int32_t>(block.size()));
        result.insert(result.end(), block.begin(), block.begin() + given);
        done += count;
    }
    result.erase(result.begin(), result.begin() + resample.GetLatency());
    return result;
}

TEST(Resample, KeepsPitchLevelAndPositionAtEveryRatio) {
    const struct {
        double source, target, seconds = 1;
    } kRates[] = {{44100, 48000}, {48000, 44100}, {96000, 44100},     {44100, 96000},
                  {6000, 192000}, {192000, 6000}, {47952, 192000, 60}};  // the last falls behind late
    for (const auto [source, target, seconds] : kRates) {
        const auto frames = static_cast<std::int32_t>(source * seconds);
        const std::vector<float> result = ResampleSine(source, target, 1000.0, frames);
        const auto wanted = static_cast<std::size_t>(frames * target / source + 0.5);
        ASSERT_GE(result.size(), wanted) << source << " to " << target;
        double worst = 0;
        for (std::size_t i = wanted / 4; i < wanted * 3 / 4; ++i)  // away from where the sine begins
            worst = std::max(worst, std::abs(result[i] - std::sin(2 * kPi * 1000.0 * static_cast<double>(i) / target)));
        EXPECT_LT(worst, 1e-4) << source << " to " << target;
    }
}

TEST(Resample, ASampleThatIsNoNumberIsSilentAndNothingElse) {
    for (const float odd : {std::nanf(""), HUGE_VALF}) {
        std::vector<float> results[2];
        for (const float sample : {odd, 0.0f}) {
            std::vector<float> input(20000, 0.5f);
            input[10000] = sample;
            dsp::Resample resample;
            resample.SetSampleRates(48000, 44100);
            ASSERT_TRUE(resample.Initialize());
            // The index is 1 for the run with 0, so results[0] comes from the odd sample and
            // results[1] from plain silence in its place.
            std::vector<float>& result = results[sample == 0.0f];
            result.resize(resample.GetOutputBufferSize(20000));
            resample.Process(input.data(), result.data(), 20000);
        }
        // Vectors compare by ==, so a single NaN in the output would fail this even if both runs
        // had it.
        EXPECT_EQ(results[0], results[1]);
    }
}

TEST(Resample, RefusesRatesThatAreNone) {
    dsp::Resample resample;
    resample.SetSampleRates(0, 48000);
    EXPECT_FALSE(resample.Initialize());
    float sample = 0;
    // After a refused Initialize there is no library object, and Process returns 0 before it
    // touches the samples.
    EXPECT_EQ(resample.Process(&sample, &sample, 1), 0);
}

}  // namespace
