/*
 * Carries one spectrum analysis to a worker thread. Initialize builds the analysis worker and
 * copies the samples, so that Process depends on nothing the caller may change later. Process then
 * leaves its result in mResult for GetResultData.
 */
#include "vtbackend/MixingEngine/meters/FrequencyAnalysisQuickScanOperation.h"

#include <algorithm>

namespace vtb {

FrequencyAnalysisQuickScanOperation::FrequencyAnalysisQuickScanOperation() : AsyncOperation({}, {}) {}

void FrequencyAnalysisQuickScanOperation::Initialize(FFTSize inSize, WindowType inWindow, std::uint64_t inChannelCount,
                                                     std::uint32_t inSampleRate, const float* const* inChannels) {
    const auto size = static_cast<std::uint32_t>(GetFFTSizeFromEnum(inSize));
    // Leaves mWorker null, so Process does nothing and the result stays null.
    if (size == 0) return;  // there is no such size
    mWorker = std::make_unique<dsp::FrequencyAnalysisWorker>(size, GetFAWindowTypeFromVtbWindowWindowType(inWindow),
                                                             inSampleRate);
    mWindow.Init(static_cast<std::uint32_t>(inChannelCount), size);
    for (std::uint64_t channel = 0; channel < inChannelCount; ++channel)
        std::copy_n(inChannels[channel], size, mWindow.GetBuffersAsFloats()[channel]);
}

void FrequencyAnalysisQuickScanOperation::Process() {
    if (mWorker) mResult = DoLiveFrequencyAnalysis(mWindow.GetBuffersAsFloats(), mWindow.GetChannelCount(), *mWorker);
}

}  // namespace vtb
