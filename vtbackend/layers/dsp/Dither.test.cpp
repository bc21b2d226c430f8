#include "vtbackend/layers/dsp/Filtering.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numbers>
#include <numeric>
#include <vector>

#include <sys/wait.h>
#include <unistd.h>

using dsp::Dither;

namespace {

constexpr int kFrames = 1 << 16;

std::vector<float> Apply(Dither& ioDither, std::vector<float> inSamples) {
    float* samples = inSamples.data();
    ioDither.Process(&samples, &samples, static_cast<int>(inSamples.size()));
    return inSamples;
}

Dither MakeDither(int inBits, int inShaping = 0, int inAdaptive = 0) {
    Dither dither;
    dither.SetDitherToBits(inBits);
    dither.SetSampleRate(48000);
    dither.SetDitheringType(dsp::DitherPDF(1), dsp::DitherShaping(inShaping), dsp::DitherAdaptive(inAdaptive));
    dither.Initialize();
    return dither;
}

/// Mean of what lies in the lowest frequencies, as a moving average lets it through.
double LowNoise(const std::vector<float>& inSamples) {
    double sum = 0, squares = 0;
    for (int i = 0; i < kFrames; ++i) {
        sum += inSamples[i] - (i >= 64 ? inSamples[i - 64] : 0);
        squares += sum * sum;
    }
    return std::sqrt(squares / kFrames);
}

}  // namespace

TEST(Dither, KeepsWhatLiesBetweenTwoSteps) {
    for (const int bits : {8, 16, 24}) {
        Dither dither = MakeDither(bits);
        const double step = std::ldexp(1.0, 1 - bits);
        const auto output = Apply(dither, std::vector<float>(kFrames, static_cast<float>(0.25 * step)));
        double sum = 0;
        for (const float sample : output) {
            ASSERT_EQ(std::remainder(sample, step), 0) << bits;
            ASSERT_LE(std::abs(sample), 2 * step) << bits;
            sum += sample;
        }
        EXPECT_NEAR(sum / kFrames / step, 0.25, 0.02) << bits;
    }
    Dither unchanged = MakeDither(32);
    EXPECT_EQ(Apply(unchanged, {0.1234567f, 3.0f}), (std::vector<float>{0.1234567f, 3.0f}));
}

TEST(Dither, StaysBelowFullScale) {
    Dither dither = MakeDither(8, 1);
    const auto output = Apply(dither, {2.0f, INFINITY, -INFINITY, -3.0f, NAN});
    for (const float sample : output) {
        EXPECT_GE(sample, -1.0f);
        EXPECT_LE(sample, 127 / 128.0f);
    }
    for (const float sample : Apply(dither, std::vector<float>(1000))) EXPECT_LT(std::abs(sample), 0.5f);
}

TEST(Dither, ShapingMovesNoiseUpwards) {
    const std::vector<float> silence(kFrames), tone(kFrames, 0.5f);
    Dither plain = MakeDither(16), shaped = MakeDither(16, 1), adaptive = MakeDither(16, 1, 1);
    const double noise = LowNoise(Apply(plain, silence));
    EXPECT_LT(LowNoise(Apply(shaped, silence)), noise / 2);
    EXPECT_NEAR(LowNoise(Apply(adaptive, silence)) / noise, 1, 0.1);  // it would be louder than the signal
    shaped.SetStrength(0);
    EXPECT_NEAR(LowNoise(Apply(shaped, silence)) / noise, 1, 0.1);
}

// A tone of a whole number of periods tells how loud the noise is there.
TEST(Dither, ShapedNoiseIsLowWhereTheEarHearsBest) {
    Dither plain = MakeDither(16), shaped = MakeDither(16, 1);
    const std::vector<float> silence(kFrames);
    const auto measure = [](const std::vector<float>& noise) {
        double power = 0;
        for (int frequency = 2000; frequency <= 6000; frequency += 100) {
            double sine = 0, cosine = 0;
            for (int i = 0; i < 48000; ++i) {
                const double phase = 2 * std::numbers::pi * frequency * i / 48000;
                sine += noise[static_cast<std::size_t>(i)] * std::sin(phase);
                cosine += noise[static_cast<std::size_t>(i)] * std::cos(phase);
            }
            power += sine * sine + cosine * cosine;
        }
        return 10 * std::log10(power);
    };
    EXPECT_LT(measure(Apply(shaped, silence)), measure(Apply(plain, silence)) - 15);
}

// What is opened, changed a little and stored each day gets other noise each day, though each run of the program begins
// with the same one.
TEST(Dither, EachDayAddsItsOwnNoise) {
    std::vector<float> sound(48000);
    for (std::size_t i = 1000; i < sound.size(); ++i) sound[i] = 0.01f * std::sin(0.013f * static_cast<float>(i));
    std::vector<float> noises[2];
    for (const int day : {0, 1}) {
        if (day == 1) std::transform(sound.begin(), sound.end(), sound.begin(), [](float s) { return 0.7f * s; });
        int ends[2];
        ASSERT_EQ(::pipe(ends), 0);
        if (const pid_t run = ::fork(); run == 0) {
            Dither dither = MakeDither(16);
            const std::vector<float> output = Apply(dither, sound);
            for (std::size_t i = 0; i < sound.size(); ++i) {
                const float noise = output[i] - sound[i];
                if (::write(ends[1], &noise, sizeof noise) != sizeof noise) ::_exit(1);
            }
            ::_exit(0);
        }
        ::close(ends[1]);
        float noise = 0;
        while (::read(ends[0], &noise, sizeof noise) == sizeof noise) noises[day].push_back(noise);
        ::close(ends[0]);
        ::wait(nullptr);
        ASSERT_EQ(noises[day].size(), sound.size());
    }
    const double common = std::inner_product(noises[0].begin(), noises[0].end(), noises[1].begin(), 0.0);
    EXPECT_LT(std::abs(common) / std::inner_product(noises[0].begin(), noises[0].end(), noises[0].begin(), 0.0), 0.1);
}

TEST(Dither, ChannelsHaveTheirOwnNoise) {
    Dither left = MakeDither(16), right = MakeDither(16);
    EXPECT_NE(Apply(left, std::vector<float>(100)), Apply(right, std::vector<float>(100)));
}
