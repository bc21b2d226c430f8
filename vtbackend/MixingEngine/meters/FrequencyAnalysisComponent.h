#pragma once

#include "vtbackend/core/FFTSize.h"
#include "vtbackend/MixingEngine/meters/AnalysisTapComponent.h"
#include "vtbackend/queues/AsyncOperation.h"
#include "vtbackend/Spectral/FrequencyAnalysis.h"

#include <boost/signals2.hpp>

#include <cstdint>
#include <optional>

namespace vtb {

/// The live spectrum: analyses the audio around a position, on a worker or at once.
class FrequencyAnalysisComponent : public AnalysisTapComponent {
public:
    using Ptr = boost::intrusive_ptr<FrequencyAnalysisComponent>;
    using ResultPtr = FrequencyAnalysisResultData::Ptr;
    using AnalysisCompletedSignal = boost::signals2::signal<void(ResultPtr)>;

    using AnalysisTapComponent::AnalysisTapComponent;
    vidavad::UTF16String GetCompID() const override { return u"Velto.FrequencyAnalysis"; }

    /// Queues an analysis of the window centred on a position; true when queued. Its end is told through
    /// ConnectAnalysisCompleted.
    bool RequestFrequencyAnalysisData(std::int64_t inPosition, FFTSize inSize, WindowType inWindow);
    /// Slots run on the main thread. They get null when the analysis failed or was cancelled.
    boost::signals2::connection ConnectAnalysisCompleted(const AnalysisCompletedSignal::slot_type& inSlot);

    // At once, on the calling thread; null when the history does not hold the window.
    ResultPtr RequestFrequencyAnalysisData_Direct(dsp::FrequencyAnalysisWorker& ioWorker) {  // the newest samples
        return Analyze({}, ioWorker);
    }
    ResultPtr RequestFrequencyAnalysisData_Direct(std::int64_t inPosition, dsp::FrequencyAnalysisWorker& ioWorker) {
        return Analyze(inPosition, ioWorker);
    }

private:
    ResultPtr Analyze(std::optional<std::int64_t> inPosition, dsp::FrequencyAnalysisWorker& ioWorker);
    void OnScanFinished(const AsyncOperation::Ptr& inOperation);

    dsp::AudioBuffer mWindow;  // of the last request
    AnalysisCompletedSignal mAnalysisCompleted;
};

}  // namespace vtb
