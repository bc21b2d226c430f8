#include "vtbackend/layers/dsp/Filtering.h"
#include "vtbackend/layers/dsp/KaiserWindow.h"

#include <algorithm>

namespace dsp {

namespace {
constexpr std::uint32_t kSmallestOrder = 64, kLargestOrder = 32768;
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
