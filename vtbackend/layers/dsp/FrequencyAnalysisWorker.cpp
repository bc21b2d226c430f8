/*
 * Turns windows of samples into amplitude spectra and finds the frequency of the strongest tone.
 * The constructor fixes the transform's size and builds two windows: the chosen one for spectra,
 * and a separate one for the tone search, which doesn't depend on the choice. Both kinds of
 * analysis go through Transform, which leaves its result in mMagnitudes, so each call overwrites
 * the last one's and one object can't serve two threads at once. For an average over many windows,
 * the sums lie with the caller, who adds window after window and has them divided at the end.
 */
#include "vtbackend/layers/dsp/Analysis.h"
#include "vtbackend/layers/dsp/Windowing.h"
#include "vtbackend/layers/vuridevideraz/Utility.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <numbers>
#include <numeric>

namespace dsp {

namespace {

namespace vectors = vuridevideraz::utility;

constexpr std::uint32_t kSmallestSize = 32, kLargestSize = 65536;
constexpr float kInaudible = 1e-7f;  // amplitude

/// inPhase runs from 0 to 2 pi over the window; inTerms have alternating signs.
double GetCosineWindow(const std::array<double, 4>& inTerms, double inPhase) {
    return inTerms[0] - inTerms[1] * std::cos(inPhase) + inTerms[2] * std::cos(2.0 * inPhase) -
           inTerms[3] * std::cos(3.0 * inPhase);
}

double GetWindowValue(FFTWindowType inType, double inPhase) {
    const double distance = std::abs(inPhase / std::numbers::pi - 1.0);  // from the middle, 1 at the ends
    switch (inType) {
        case kFFTWindow_Triangular:
            return 1.0 - distance;
        case kFFTWindow_Hamming:
            return GetCosineWindow({0.54, 0.46}, inPhase);
        case kFFTWindow_Blackman:
            return GetCosineWindow({0.42, 0.5, 0.08}, inPhase);
        case kFFTWindow_Welch:
            return 1.0 - distance * distance;
        case kFFTWindow_BlackmanHarris:
            return GetCosineWindow({0.35875, 0.48829, 0.14128, 0.01168}, inPhase);
        case kFFTWindow_Rectangular:
            return 1.0;
        case kFFTWindow_Default:
        case kFFTWindow_Hann:
            break;
    }
    return GetCosineWindow({0.5, 0.5}, inPhase);
}

/// inGetValue gives the window's shape; the result has the sum that makes a full-scale sine read 1.
template <class Shape>
std::vector<float> MakeWindow(std::uint32_t inSize, const Shape& inGetValue) {
    std::vector<double> values(inSize);
    // Divided by inSize, not inSize - 1: the window is periodic, and the value at 2 pi, which
    // would repeat the first, is left out.
    for (std::uint32_t i = 0; i < inSize; ++i) values[i] = inGetValue(2.0 * std::numbers::pi * i / inSize);
    // A sine on a bin has half its amplitude there and half in the mirror image, so the sum has to
    // be 2: amplitude 0.5 gives 0.5 / 2 * 2 = 0.5.
    const double scale = 2.0 / std::accumulate(values.begin(), values.end(), 0.0);
    std::vector<float> window(inSize);
    std::transform(values.begin(), values.end(), window.begin(),
                   [scale](double inValue) { return static_cast<float>(inValue * scale); });
    return window;
}

/// The fourth power of a sine: side lobes fall so fast that another tone hardly moves the peak, and the ratio of its
/// two highest bins gives the exact place between them.
double GetToneWindowValue(double inPhase) {
    return GetCosineWindow({0.375, 0.5, 0.125}, inPhase);
}
// A tone right on the lower bin gives 0.375 there and 0.25 in the next, a ratio of 2/3 and so the
// place 0. Equal bins give 0.5, and a ratio of 1.5 gives 1.
double GetPlaceBetweenBins(double inLower, double inUpper) {
    const double ratio = inUpper / inLower;
    return (3.0 * ratio - 2.0) / (ratio + 1.0);
}

}  // namespace

FrequencyAnalysisWorker::FrequencyAnalysisWorker(std::uint32_t inFFTSize, FFTWindowType inWindow,
                                                 std::uint32_t inSampleRate)
    : mSampleRate(inSampleRate) {
    // Clamping comes first, so 0 becomes 32. Rounding down then leaves a power of two within the
    // limits: 3000 becomes 2048.
    const std::uint32_t size = std::bit_floor(std::clamp(inFFTSize, kSmallestSize, kLargestSize));
    mTransform.SetSize(size);
    mWindow = MakeWindow(size, [inWindow](double inPhase) { return GetWindowValue(inWindow, inPhase); });
    mToneWindow = MakeWindow(size, GetToneWindowValue);
    mWindowed.resize(size);
    // Room for size / 2 + 1 pairs of real and imaginary part. The magnitudes leave out the last
    // pair, at half the sample rate.
    mPairs.resize(size + 2);
    mMagnitudes.resize(size / 2);
}

void FrequencyAnalysisWorker::Transform(const float* inSamples, const std::vector<float>& inWindow) {
    ApplyWindow(inWindow, inSamples, mWindowed.data());
    mTransform.ProcessFwd(mWindowed.data(), mPairs.data());
    vectors::Magnitude(GetAnalysisDataSetSize(), mPairs.data(), mMagnitudes.data());
}

void FrequencyAnalysisWorker::ComputeSpectrum(const float* inSamples) {
    Transform(inSamples, mWindow);
    mMagnitudes.front() *= 0.5f;  // 0 Hz has no mirror image
}

void FrequencyAnalysisWorker::Analyze(const float* inSamples, float* outSpectrum) {
    ComputeSpectrum(inSamples);
    std::copy(mMagnitudes.begin(), mMagnitudes.end(), outSpectrum);
}

// ioSums holds one value per bin and has to be zero before the first window. The caller counts the
// windows.
void FrequencyAnalysisWorker::AnalyzeMultipleChunks_AddNextDataSet(const float* inSamples, double* ioSums) {
    ComputeSpectrum(inSamples);
    for (std::size_t i = 0; i < mMagnitudes.size(); ++i) ioSums[i] += double{mMagnitudes[i]};
}

void FrequencyAnalysisWorker::AnalyzeMultipleChunks_GetFinalData(const double* inSums, std::uint32_t inWindows,
                                                                 float* outSpectrum) {
    std::transform(inSums, inSums + GetAnalysisDataSetSize(), outSpectrum,
                   [inWindows](double inSum) { return inWindows ? static_cast<float>(inSum / inWindows) : 0.0f; });
}

double FrequencyAnalysisWorker::FindOverallFrequency(const float* inSamples) {
    Transform(inSamples, mToneWindow);
    // An offset is no tone: its peak ends three bins from 0 Hz, or where a lower tone begins to rise.
    const auto begin = mMagnitudes.begin(), end = mMagnitudes.end();
    auto first = begin;
    while (first < begin + 3 && first[1] < first[0]) ++first;
    // Without the first and the last bin, the peak has a neighbour on both sides to read below.
    const auto peak = std::max_element(std::max(first, begin + 1), end - 1);
    if (!(*peak > kInaudible)) return 0.0;
    // The tone lies between the peak and its higher neighbour, but bin 0 is never taken, since an
    // offset may fill it. A tone at bin 99.8 peaks in bin 100, so lower is 99 and the place 0.8.
    const auto lower = peak[-1] > peak[1] && peak - 1 > begin ? peak - 1 : peak;
    const double bin = static_cast<double>(lower - begin) + GetPlaceBetweenBins(lower[0], lower[1]);
    // A pair that doesn't fit the window's shape can give a place down to -2, which from bin 1
    // would be a negative frequency.
    return std::max(bin, 0.0) * mSampleRate / GetFFTSize();
}

void FrequencyAnalysisWorker::ComputeAnalysisAverage(const float* const* inSpectra, std::uint32_t inCount,
                                                     float* outSpectrum) {
    for (std::uint32_t i = 0; i < GetAnalysisDataSetSize(); ++i) {
        double sum = 0.0;
        // All spectra are read at a bin before it is written, so outSpectrum may be one of them.
        for (std::uint32_t spectrum = 0; spectrum < inCount; ++spectrum) sum += double{inSpectra[spectrum][i]};
        outSpectrum[i] = inCount ? static_cast<float>(sum / inCount) : 0.0f;
    }
}

}  // namespace dsp
