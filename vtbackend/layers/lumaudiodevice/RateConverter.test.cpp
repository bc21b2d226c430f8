#include "vtbackend/layers/lumaudiodevice/RateConverter.h"

#include "support/RenderSide.h"

#include <gtest/gtest.h>

#include <algorithm>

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
