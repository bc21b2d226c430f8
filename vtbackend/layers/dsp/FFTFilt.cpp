#include "vtbackend/layers/dsp/Filtering.h"
#include "vtbackend/layers/dsp/KaiserWindow.h"

#include <algorithm>

namespace dsp {

void GetFFTWindow(double* outWindow, std::uint32_t inLength, double inPeak, int, double inAttenuation) {
    const KaiserWindow window(inAttenuation);
    const double middle = (inLength - 1.0) / 2.0;
    for (std::uint32_t i = 0; i < inLength; ++i)
        outWindow[i] = inPeak * window(middle > 0.0 ? (i - middle) / middle : 0.0);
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

std::int32_t FFTFilt::Process(const float* inSamples, float* outSamples, std::int32_t inFrames) {
    if (inFrames > 0) mConvolution.Process(inSamples, outSamples, static_cast<std::size_t>(inFrames));
    return inFrames;
}

}  // namespace dsp
