#include "vtbackend/layers/lumaudiodevice/RateConverter.h"

#include "support/RenderSide.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numbers>
#include <utility>

TEST(RateConverter, TakesNoMemoryOnceItIsMade) {
    constexpr std::size_t kLongest = 8192;
    std::vector<float> in(kLongest, 0.5f), out(kLongest);
    const float* const input[] = {in.data(), in.data()};
    float* const output[] = {out.data(), out.data()};
    for (const float rate : {44100.0f, 96000.0f, 8000.0f}) {
        lumaudiodevice::RateConverter converter(2, 48000.0f, rate, kLongest);
        const test::RenderSide guard;
        for (int i = 0; i < 40; ++i) {
            converter.Put(input, i % 3 == 0 ? 1 : kLongest);
            while (converter.GetAvailable() > 0) converter.Take(output, std::min(converter.GetAvailable(), kLongest));
        }
        EXPECT_NEAR(out[0], 0.5f, 0.01f) << rate;
    }
}

/// Each sample of the output stands where it belongs, whatever the blocks, and comes as soon as the look-ahead allows.
TEST(RateConverter, KeepsSoundAndTime) {
    constexpr std::size_t kLongest = 700;
    for (const auto& [from, to] : {std::pair{44100, 48000}, {48000, 44100}, {48000, 192000}, {96000, 44100}}) {
        SCOPED_TRACE(std::to_string(from) + " to " + std::to_string(to));
        lumaudiodevice::RateConverter converter(1, static_cast<float>(from), static_cast<float>(to), kLongest);
        const auto getTone = [](std::size_t inSample, int inRate) {
            return static_cast<float>(std::sin(2000.0 * std::numbers::pi * static_cast<double>(inSample) / inRate));
        };
        std::size_t in = 0, out = 0;
        for (int block = 0; block < 40; ++block) {
            std::vector<float> samples(block % 3 == 0 ? 1 : kLongest - static_cast<std::size_t>(block));
            for (float& sample : samples) sample = getTone(in++, from);
            const float* const input = samples.data();
            converter.Put(&input, samples.size());
            std::vector<float> converted(converter.GetAvailable());
            float* const output = converted.data();
            converter.Take(&output, converted.size());
            for (const float sample : converted) {
                if (out > 2000) {  // before the tone there was silence
                    ASSERT_NEAR(sample, getTone(out, to), 1e-5f) << out;
                }
                ++out;
            }
        }
        const auto known = static_cast<double>(in - converter.GetLookAhead());
        EXPECT_NEAR(static_cast<double>(out), known * to / from, 5.0);
    }
}
