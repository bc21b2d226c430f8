#include "vtbackend/layers/dsp/Filtering.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <functional>
#include <random>

// What lies around the gap can be told from a few samples, all but for the rounding.
TEST(FillIn, GoesOnWithSteadySounds) {
    constexpr std::int64_t kContext = 4000;
    const struct {
        const char* name;
        std::function<double(double)> sound;
        float tolerance;
    } kRows[] = {
        {"line", [](double) { return 0.3; }, 1e-5f},
        {"drift", [](double i) { return -0.5 + 1e-5 * i; }, 0.02f},
        {"fade", [](double i) { return 0.5 * std::exp(-i / 20000); }, 0.02f},
        {"square", [](double i) { return std::fmod(i, 100) < 50 ? 0.5 : -0.5; }, 1e-3f},
        {"saw", [](double i) { return std::fmod(i, 128) / 128 - 0.5; }, 0.05f},
        {"tone", [](double i) { return 0.5 * std::sin(0.1 * i); }, 1e-3f},
        {"silence", [](double) { return 0.0; }, 0.0f},
    };
    for (const auto& row : kRows) {
        SCOPED_TRACE(row.name);
        for (const std::int64_t length : {1, 100, 4000}) {
            std::vector<float> samples;
            for (std::int64_t i = 0; i < 2 * kContext + length; ++i)
                samples.push_back(static_cast<float>(row.sound(static_cast<double>(i))));
            const std::vector<float> expected = samples;
            std::fill_n(samples.begin() + kContext, length, 1.0f);
            dsp::CFillIn filler;
            filler.Init(kContext, kContext);
            volatile float progress = 0;
            ASSERT_TRUE(filler.FillInNow(kContext, kContext + length, samples.data(), progress, 0, 100, nullptr));
            for (std::size_t i = 0; i < samples.size(); ++i)
                ASSERT_NEAR(samples[i], expected[i], row.tolerance) << i << " of " << length;
        }
    }
}

TEST(FillIn, LeavesNoHoleInNoise) {
    constexpr std::int64_t kContext = 4000, kLength = 2000;
    std::minstd_rand random;
    std::normal_distribution<double> noise;
    for (const double memory : {0.0, 0.9}) {  // hiss, and the rumble of wind
        std::vector<float> samples;
        double sample = 0, level = 0, healed = 0;
        for (std::int64_t i = 0; i < 2 * kContext + kLength; ++i) {
            sample = memory * sample + 0.05 * noise(random);
            level += sample * sample / (2 * kContext + kLength);
            samples.push_back(static_cast<float>(sample));
        }
        dsp::CFillIn filler;
        filler.Init(kContext, kContext);
        volatile float progress = 0;
        ASSERT_TRUE(filler.FillInNow(kContext, kContext + kLength, samples.data(), progress, 0, 100, nullptr));
        for (std::int64_t i = kLength / 4; i < kLength * 3 / 4;
             ++i)  // the middle, which is furthest from what is known
            healed += std::pow(samples[static_cast<std::size_t>(kContext + i)], 2) / (kLength / 2);
        EXPECT_NEAR(10 * std::log10(healed / level), 0, 2) << memory;
    }
}

TEST(FillIn, IsNeverLouderThanWhatLiesAround) {
    constexpr std::int64_t kContext = 2000, kLength = 4000;
    std::vector<float> samples;  // a tone that rises faster and faster, so that each side leads beyond itself
    for (int i = 0; i < 2 * kContext + kLength; ++i)
        samples.push_back(static_cast<float>(0.5 * std::sin(1e-6 * i * i + 1e-10 * i * i * i)));
    dsp::CFillIn filler;
    filler.Init(kContext, kContext);
    volatile float progress = 0;
    ASSERT_TRUE(filler.FillInNow(kContext, kContext + kLength, samples.data(), progress, 0, 100, nullptr));
    for (const float sample : samples) ASSERT_LE(std::abs(sample), 0.5f);
}
