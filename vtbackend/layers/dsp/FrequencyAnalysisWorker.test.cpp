/*
 * Checks the worker against sines whose amplitude and frequency are known: the level in the
 * spectrum, the average of several windows, and the frequency found between bins. Damaged samples,
 * silence, a plain offset and an average of no windows are covered as well.
 */
#include "vtbackend/layers/dsp/Analysis.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>

namespace dsp {
namespace {

// inFrequency is in periods per sample, so a bin's number divided by the size puts the sine right
// on that bin. The phase of 0.7 keeps it from starting at zero.
std::vector<float> MakeSine(double inFrequency, std::uint32_t inCount, double inLevel = 1.0, double inOffset = 0.0) {
    std::vector<float> samples(inCount);
    for (std::uint32_t i = 0; i < inCount; ++i)
        samples[i] = static_cast<float>(inOffset + inLevel * std::sin(2.0 * std::numbers::pi * inFrequency * i + 0.7));
    return samples;
}

TEST(FrequencyAnalysisWorker, ASineReadsItsAmplitudeInEveryWindow) {
    constexpr std::uint32_t kSize = 1024, kBin = 100;
    const auto sine = MakeSine(double{kBin} / kSize, kSize, 0.5);
    // Goes through the enumeration by number, so a type outside the range from Default to
    // Rectangular isn't tested.
    for (int type = kFFTWindow_Default; type <= kFFTWindow_Rectangular; ++type) {
        FrequencyAnalysisWorker worker(kSize, static_cast<FFTWindowType>(type), 48000);
        std::vector<float> spectrum(worker.GetAnalysisDataSetSize());
        worker.Analyze(sine.data(), spectrum.data());
        EXPECT_NEAR(spectrum[kBin], 0.5f, 1e-4f) << "window " << type;
        EXPECT_EQ(std::max_element(spectrum.begin(), spectrum.end()) - spectrum.begin(), kBin) << "window " << type;
        // Even the rectangular window passes here, because the sine has exactly 100 periods in the
        // window and nothing leaks.
        EXPECT_LT(spectrum[kBin + 50], 1e-3f) << "window " << type;
    }
}

TEST(FrequencyAnalysisWorker, ADamagedSampleCountsAsSilence) {
    constexpr std::uint32_t kSize = 1024, kBin = 100;
    auto sine = MakeSine(double{kBin} / kSize, kSize, 0.5);
    sine[300] = std::numeric_limits<float>::quiet_NaN();
    sine[700] = std::numeric_limits<float>::infinity();
    FrequencyAnalysisWorker worker(kSize, kFFTWindow_Hann, 48000);
    std::vector<float> spectrum(worker.GetAnalysisDataSetSize());
    worker.Analyze(sine.data(), spectrum.data());
    // With both damaged samples at zero, the bin loses at most 0.5 * (0.633 + 0.703) / 256 =
    // 0.0026, where 0.633 and 0.703 are the Hann window's values at 300 and 700.
    EXPECT_NEAR(spectrum[kBin], 0.5f, 0.005f);
    EXPECT_NEAR(worker.FindOverallFrequency(sine.data()), kBin * 48000.0 / kSize, 1.0);
}

TEST(FrequencyAnalysisWorker, AveragesManyWindows) {
    constexpr std::uint32_t kSize = 64, kBin = 16;
    FrequencyAnalysisWorker worker(kSize, kFFTWindow_Hann, 48000);
    std::vector<double> sums(kSize / 2);
    // Filled with 9 to show that a result of no windows is written as zeros, not left alone.
    std::vector<float> spectrum(kSize / 2, 9.0f);
    worker.AnalyzeMultipleChunks_GetFinalData(sums.data(), 0, spectrum.data());
    EXPECT_EQ(spectrum, std::vector<float>(kSize / 2));
    for (const double level : {0.2, 0.4})
        worker.AnalyzeMultipleChunks_AddNextDataSet(MakeSine(double{kBin} / kSize, kSize, level).data(), sums.data());
    worker.AnalyzeMultipleChunks_GetFinalData(sums.data(), 2, spectrum.data());
    EXPECT_NEAR(spectrum[kBin], 0.3f, 1e-5f);
}

TEST(FrequencyAnalysisWorker, FindsATonesFrequencyWithinACent) {
    const struct {
        std::uint32_t size;
        double frequency, offset;
    } cases[] = {{1024, 440.0, 0.0},  {1024, 445.0, 0.3},   {4096, 82.41, 0.0},  {4096, 9999.5, -0.5},
                 {16384, 27.5, 0.25}, {65536, 261.63, 0.0}, {4096, 20000.0, 0.0}};
    for (const auto& test : cases) {
        FrequencyAnalysisWorker worker(test.size, kFFTWindow_Rectangular, 44100);
        const double found =
            worker.FindOverallFrequency(MakeSine(test.frequency / 44100.0, test.size, 0.1, test.offset).data());
        // A cent is a factor of 1.00058. At 440 Hz that is 0.25 Hz, while the bins for 1024
        // samples lie 43 Hz apart, so the place between them has to be right to 0.006 bins.
        EXPECT_NEAR(1200.0 * std::log2(found / test.frequency), 0.0, 1.0) << test.frequency << " Hz, " << test.size;
    }
    FrequencyAnalysisWorker worker(1024, kFFTWindow_Default, 44100);
    EXPECT_EQ(worker.FindOverallFrequency(std::vector<float>(1024).data()), 0.0);
    // The offset gives about 1, 0.67 and 0.17 in the first three bins. The search walks down this
    // slope and finds only rounding behind it.
    EXPECT_EQ(worker.FindOverallFrequency(std::vector<float>(1024, 0.5f).data()), 0.0) << "an offset is no tone";
}

}  // namespace
}  // namespace dsp
