/*
 * Runs one FFT band-pass filter for each channel, all with the same order and cutoffs.
 */
#include "vtbackend/layers/vtc/LinearPhaseFilter.h"

#include <algorithm>

namespace vtc {

namespace {

constexpr std::uint32_t kFilterOrder = 4096;

}  // namespace

// There is one filter even for 0 channels, because GetLatency reads the first, and a rate of at
// least 1 keeps the divisions in SetBand finite.
LinearPhaseFilter::LinearPhaseFilter(float inSampleRate, int inChannels)
    : mSampleRate(std::max(inSampleRate, 1.0f)), mFilters(static_cast<std::size_t>(std::max(inChannels, 1))) {
    for (dsp::FFTFilt& filter : mFilters) filter.SetFilterOrder(kFilterOrder);
}

// The cutoffs are handed on as fractions of the sample rate: 1200 Hz at 48000 becomes 0.025.
void LinearPhaseFilter::SetBand(double inLowFrequency, double inHighFrequency) {
    for (dsp::FFTFilt& filter : mFilters)
        filter.SetBandPassCutoffs(inLowFrequency / mSampleRate, inHighFrequency / mSampleRate, false);
}

void LinearPhaseFilter::Process(const float* const* inChannels, float* const* outChannels, std::uint32_t inChannelCount,
                                int inFrames) {
    for (std::size_t c = 0; c < std::min<std::size_t>(inChannelCount, mFilters.size()); ++c)
        mFilters[c].Process(inChannels[c], outChannels[c], inFrames);
}

}  // namespace vtc
