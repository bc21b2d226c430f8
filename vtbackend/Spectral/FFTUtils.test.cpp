#include "vtbackend/Spectral/FFTUtils.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>
#include <numeric>
#include <vector>

using namespace vtb::spectral;

namespace {

std::vector<float> Compute(FFTUtils& ioUtils, std::vector<float> inSamples) {
    ioUtils.ComputeMagnitudes(inSamples.data(), FFTUtils::kSpectrogramRange, FFTUtils::kSpectrogramLevels);
    inSamples.resize(inSamples.size() / 2);
    return inSamples;
}

/// 16383 steps over 455.1111 dB; the top stands for a magnitude of 13000 / 10^4.56086408 in both halves of the
/// spectrum.
double GetStep(double inMagnitude) {
    const double decibels = 20.0 * std::log10(2.0 * inMagnitude * std::pow(10.0, 4.56086408) / 13000.0);
    return std::clamp((decibels + 455.1111) * 16383.0 / 455.1111, 0.0, 16383.0);
}

}  // namespace

TEST(FFTUtils, ATonesRowAndLevelAreRightForEveryWindowAndSize) {
    FFTUtils utils;
    for (const std::uint32_t size : {32u, 512u, 4096u}) {
        for (int window = kFFTWindowType_Bartlett; window <= kFFTWindowType_BlackmanHarris; ++window) {
            for (const double level : {0.2, 1e-4}) {
                SCOPED_TRACE(testing::Message() << size << " values, window " << window << ", level " << level);
                ASSERT_TRUE(utils.Init(static_cast<FFTWindowType>(window), size, 1.0));
                const std::uint32_t row = size / 5;
                std::vector<float> tone(2 * size);
                for (std::uint32_t i = 0; i < tone.size(); ++i)
                    tone[i] = static_cast<float>(level * std::sin(std::numbers::pi * row * i / size));
                const double windowSum = std::accumulate(utils.GetWindow(), utils.GetWindow() + 2 * size, 0.0);

                const std::vector<float> column = Compute(utils, tone);
                EXPECT_EQ(row, std::max_element(column.begin(), column.end()) - column.begin());
                EXPECT_NEAR(GetStep(level / 2 * windowSum / (2 * size)), column[row], 2.0);
                EXPECT_LT(column[size - 2], column[row] - 36 * 40);  // far away, 40 dB below
            }
        }
    }
}

TEST(FFTUtils, NothingLeavesTheScale) {
    FFTUtils utils;  // as it comes: 512 values
    for (const float silence : {0.0f, std::numeric_limits<float>::quiet_NaN()})
        for (const float value : Compute(utils, std::vector<float>(1024, silence))) ASSERT_EQ(216, std::trunc(value));
    std::vector<float> click(1024);
    click[512] = 1e30f;
    for (const float value : Compute(utils, click)) ASSERT_EQ(16383.0f, value);

    std::vector<float> tone(1024);
    for (std::size_t i = 0; i < tone.size(); ++i) tone[i] = static_cast<float>(std::sin(std::numbers::pi * i / 4.0));
    const double windowSum = std::accumulate(utils.GetWindow(), utils.GetWindow() + 1024, 0.0);
    utils.ComputeMagnitudes(tone.data(), 0.0f, 0);  // linear
    EXPECT_NEAR(std::pow(10.0, 5.4) / 13000.0 * windowSum / 1024, tone[128], 1e-4);
}

TEST(FFTUtils, WindowsAreSymmetricAndRefuseSizesWithoutATransform) {
    FFTUtils utils;
    ASSERT_TRUE(utils.Init(kFFTWindowType_Hann, 4, 1.0));
    constexpr float kHann[] = {0.0f, 0.146447f, 0.5f, 0.853553f, 1.0f, 0.853553f, 0.5f, 0.146447f};
    for (int i = 0; i < 8; ++i) EXPECT_NEAR(kHann[i], utils.GetWindow()[i], 1e-6);
    ASSERT_TRUE(utils.Init(kFFTWindowType_Hann, 4, 0.5));  // as long as half the samples, and twice as high
    constexpr float kNarrow[] = {0.0f, 0.0f, 0.0f, 1.0f, 2.0f, 1.0f, 0.0f, 0.0f};
    for (int i = 0; i < 8; ++i) EXPECT_NEAR(kNarrow[i], utils.GetWindow()[i], 1e-6);
    for (const std::uint32_t size : {0u, 1u, 1000u, 131072u}) EXPECT_FALSE(utils.Init(kFFTWindowType_Hann, size, 1.0));
}
