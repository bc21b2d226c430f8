#pragma once

#include "vtbackend/core/FFTSize.h"
#include "vtbackend/layers/dsp/Samples.h"
#include "vtbackend/queues/AsyncOperation.h"
#include "vtbackend/Spectral/FrequencyAnalysis.h"

#include <cstdint>
#include <memory>

namespace vtb {

/// Analyses one window of samples on a worker.
class FrequencyAnalysisQuickScanOperation : public AsyncOperation {
public:
    using Ptr = boost::intrusive_ptr<FrequencyAnalysisQuickScanOperation>;

    FrequencyAnalysisQuickScanOperation();

    /// Copies the window: as many samples of each channel as the FFT size has points. Before the operation is queued.
    void Initialize(FFTSize inSize, WindowType inWindow, std::uint64_t inChannelCount, std::uint32_t inSampleRate,
                    const float* const* inChannels);
    /// Null until the operation has completed.
    FrequencyAnalysisResultData::Ptr GetResultData() const { return mResult; }

protected:
    void Process() override;

private:
    std::unique_ptr<dsp::FrequencyAnalysisWorker> mWorker;
    dsp::AudioBuffer mWindow;
    FrequencyAnalysisResultData::Ptr mResult;
};

}  // namespace vtb
