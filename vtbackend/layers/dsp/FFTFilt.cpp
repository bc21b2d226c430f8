#include "vtbackend/layers/dsp/Filtering.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace dsp {

namespace {

constexpr std::uint32_t kSmallestOrder = 64, kLargestOrder = 32768;

/// The modified Bessel function I0 by its series; the standard library's takes ten times as long.
double GetBesselI0(double inValue) {
    const double square = inValue * inValue / 4.0;
    double sum = 1.0, term = 1.0;
    for (double i = 1.0; term > sum * 1e-17; ++i) sum += term *= square / (i * i);
    return sum;
}

/// A window whose side lobes lie so many decibels down, over positions from -1 to 1.
class KaiserWindow {
public:
    explicit KaiserWindow(double inAttenuation) : mBeta(GetBeta(inAttenuation)), mPeak(GetBesselI0(mBeta)) {}

    double operator()(double inPosition) const {
        return GetBesselI0(mBeta * std::sqrt(std::max(0.0, 1.0 - inPosition * inPosition))) / mPeak;
    }

private:
    static double GetBeta(double inAttenuation) {
        const double above = inAttenuation - 21.0;
        if (inAttenuation > 50.0) return 0.1102 * (inAttenuation - 8.7);
        return above > 0.0 ? 0.5842 * std::pow(above, 0.4) + 0.07886 * above : 0.0;
    }

    double mBeta;
    double mPeak;
};

/// The ideal low pass at a distance from its middle.
double GetSinc(double inCutoff, double inDistance) {
    if (inDistance == 0.0) return 2.0 * inCutoff;
    return std::sin(2.0 * std::numbers::pi * inCutoff * inDistance) / (std::numbers::pi * inDistance);
}

}  // namespace

void GetFFTWindow(double* outWindow, std::uint32_t inLength, double inPeak, int, double inAttenuation) {
    const KaiserWindow window(inAttenuation);
    const double middle = (inLength - 1.0) / 2.0;
    for (std::uint32_t i = 0; i < inLength; ++i)
        outWindow[i] = inPeak * window(middle > 0.0 ? (i - middle) / middle : 0.0);
}

void FFTFilt::SetNoiseFloor(double inDecibels) {
    mNoiseFloor = inDecibels;
}

void FFTFilt::SetFilterOrder(std::uint32_t inOrder) {
    mOrder = std::clamp(inOrder, kSmallestOrder, kLargestOrder);
}

void FFTFilt::SetLowPassCutoff(double inCutoff) {
    SetBandPassCutoffs(0.0, inCutoff, false);
}

void FFTFilt::SetBandPassCutoffs(double inLow, double inHigh, bool) {
    mLowCutoff = std::clamp(inLow, 0.0, 0.5);
    mHighCutoff = std::clamp(inHigh, mLowCutoff, 0.5);
}

std::int32_t FFTFilt::GetLatency() const {
    return static_cast<std::int32_t>(GetTapCount() / 2);
}

std::vector<float> FFTFilt::DesignTaps() const {
    std::vector<float> taps(GetTapCount());
    const KaiserWindow window(mNoiseFloor);
    const double middle = GetLatency();
    for (std::size_t i = 0; i < taps.size(); ++i) {
        const double distance = static_cast<double>(i) - middle;
        const double ideal = GetSinc(mHighCutoff, distance) - GetSinc(mLowCutoff, distance);
        taps[i] = static_cast<float>(ideal * window(distance / middle));
    }
    return taps;
}

void FFTFilt::Initialize() {
    mConvolution = Convolution(DesignTaps());
}

std::int32_t FFTFilt::Process(const float* inSamples, float* outSamples, std::int32_t inFrames) {
    if (inFrames > 0) mConvolution.Process(inSamples, outSamples, static_cast<std::size_t>(inFrames));
    return inFrames;
}

}  // namespace dsp
