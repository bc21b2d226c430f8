#include "vtbackend/AsyncOperations/analysis/Factorization.h"

#include "vtbackend/layers/vidavad/System.h"

#include <gtest/gtest.h>

#include <cmath>
#include <stdexcept>
#include <vector>

using namespace vtb;

namespace {

constexpr std::uint64_t kBins = 24, kFrames = 60;

/// Two shapes that come and go, and a frame of silence.
array MakeSpectra(bool inWithOther) {
    array result;
    result.resize(kBins, kFrames);
    for (std::uint64_t frame = 0; frame < kFrames; ++frame) {
        const float sound = frame == 30 ? 0.0f : std::abs(std::sin(0.3f * static_cast<float>(frame)));
        const float other = frame == 30 || !inWithOther ? 0.0f : std::abs(std::cos(0.17f * static_cast<float>(frame)));
        for (std::uint64_t bin = 0; bin < kBins; ++bin)
            result.column(frame)[bin] = bin < 12 ? sound * static_cast<float>(bin) : other * 5.0f;
    }
    return result;
}

}  // namespace

TEST(Factorization, SeparatesALearnedSoundFromTheRest) {
    for (const float beta : {0.0f, 0.5f, 1.0f, 1.3f, 1.5f, 2.0f}) {
        vidavad::utility::SeedRand(1);
        volatile float progress = 0;
        array shapes, rest, sound;
        FactorizeNMF(MakeSpectra(false), shapes, 2, 50, beta, 20.0f, nullptr, &progress);
        const array mixture = MakeSpectra(true);
        FactorizeWithFixedBasis(mixture, shapes, rest, sound, 2, 300, beta, 0.0f, 80.0f, nullptr, &progress, false);
        EXPECT_NEAR(progress, 100.0f, 0.01f);
        double total = 0, error = 0;
        for (std::uint64_t i = 0; i < mixture.size(); ++i) {
            ASSERT_TRUE(std::isfinite(rest.data()[i]) && std::isfinite(sound.data()[i])) << "beta " << beta;
            total += mixture.data()[i];
            error += std::abs(rest.data()[i] + sound.data()[i] - mixture.data()[i]);
        }
        EXPECT_LT(error, 0.1 * total) << "beta " << beta;
    }
}

TEST(Factorization, RepeatsWithTheSameSeedAndStopsWhenAsked) {
    const array spectra = MakeSpectra(true);
    std::atomic<bool> cancel{false};
    volatile float progress = 0;
    std::vector<float> results[2];
    for (auto& result : results) {
        vidavad::utility::SeedRand(9);
        array shapes;
        FactorizeNMF(spectra, shapes, 3, 10, 1.0f, 0.0f, &cancel, &progress);
        result.assign(shapes.data(), shapes.data() + shapes.size());
    }
    EXPECT_EQ(results[0], results[1]);

    cancel = true;
    array rest, sound;
    FactorizeWithFixedBasis(spectra, spectra, rest, sound, 2, 10, 1.0f, 0.0f, 80.0f, &cancel, &progress, false);
    EXPECT_EQ(rest.size(), 0u);
    EXPECT_EQ(progress, 0.0f);

    float values[6];
    array view(values, 2, 3);
    view.resize(2, 3);
    EXPECT_THROW(view.resize(3, 2), std::runtime_error);
}
