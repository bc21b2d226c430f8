#include "vtbackend/layers/dsp/Filtering.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numbers>
#include <vector>

using namespace dsp;

namespace {

std::vector<float> Tone(double inFrequency, std::size_t inLength) {
    std::vector<float> samples(inLength);
    for (std::size_t i = 0; i < inLength; ++i)
        samples[i] = static_cast<float>(std::sin(2.0 * std::numbers::pi * inFrequency * static_cast<double>(i)));
    return samples;
}

FFTFilt BandPass(double inLow, double inHigh, std::uint32_t inOrder) {
    FFTFilt filter;
    filter.SetFilterOrder(inOrder);
    filter.SetBandPassCutoffs(inLow, inHigh, false);
    filter.Initialize();
    return filter;
}

}  // namespace

TEST(FFTFilt, PassesItsBandUnchangedAndLateAndStopsTheRest) {
    struct Case {
        double low, high, tone;
        bool passes;
    };
    constexpr Case kCases[] = {
        {0.1, 0.2, 0.15, true}, {0.1, 0.2, 0.05, false}, {0.1, 0.2, 0.25, false}, {0.0, 0.2, 0.001, true},
        {0.0, 0.2, 0.3, false}, {0.3, 0.5, 0.499, true}, {0.3, 0.5, 0.1, false},  {0.0, 0.5, 0.25, true},
    };
    for (const Case& test : kCases) {
        SCOPED_TRACE(testing::Message() << test.low << " to " << test.high << ", tone " << test.tone);
        FFTFilt filter = BandPass(test.low, test.high, 512);
        const auto late = static_cast<std::size_t>(filter.GetLatency());
        const std::vector<float> tone = Tone(test.tone, 6000);
        std::vector<float> filtered(tone.size());
        ASSERT_EQ(6000, filter.Process(tone.data(), filtered.data(), 6000));
        for (std::size_t i = 2 * late; i + late < tone.size(); ++i)  // the filter has seen only the tone
            ASSERT_NEAR(test.passes ? tone[i] : 0.0f, filtered[i + late], 2e-5);
    }
}

TEST(FFTFilt, GivesTheSameWhateverTheSizeOfTheBlocks) {
    const std::vector<float> tone = Tone(0.01, 5000);
    std::vector<float> whole(tone.size());
    BandPass(0.005, 0.02, 300).Process(tone.data(), whole.data(), 5000);

    std::vector<float> pieces = tone;  // in place
    FFTFilt filter = BandPass(0.005, 0.02, 300);
    for (std::int32_t done = 0, size = 1; done < 5000; done += size, size = size * 3 % 1000) {
        size = std::min(size, 5000 - done);
        EXPECT_EQ(size, filter.Process(pieces.data() + done, pieces.data() + done, size));
    }
    for (std::size_t i = 0; i < tone.size(); ++i) ASSERT_NEAR(whole[i], pieces[i], 1e-6);
}

TEST(FFTFilt, ASampleThatIsNoNumberIsSilentAndNothingElse) {
    std::vector<float> odd = Tone(0.1, 20000), silent = odd;
    odd[9000] = std::nanf("");
    silent[9000] = 0.0f;
    for (std::vector<float>* samples : {&odd, &silent})
        BandPass(0.05, 0.2, 512).Process(samples->data(), samples->data(), 20000);
    EXPECT_EQ(odd, silent);
}

TEST(FFTFilt, TheEditorsWindowIsSymmetricAndCanBeDividedOutAgain) {
    for (const std::uint32_t length : {1u, 2u, 63u, 8192u}) {
        std::vector<double> window(length);
        GetFFTWindow(window.data(), length, 1.0, 8453, 140.0);
        EXPECT_GT(*std::min_element(window.begin(), window.end()), 1e-7) << length;
        EXPECT_LE(*std::max_element(window.begin(), window.end()), 1.0) << length;
        EXPECT_TRUE(std::equal(window.begin(), window.end(), window.rbegin(),
                               [](double a, double b) { return std::abs(a - b) < 1e-12; }));
    }
}
