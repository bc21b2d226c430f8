/*
 * Turns a window of the collected history into a spectrum. A queued request copies the window into
 * a scan operation, whose finish signal leads to OnScanFinished and from there to the connected
 * slots. The direct requests go through Analyze and return the result at once. Both ways read into
 * mWindow without a lock, so requests must not overlap.
 */
#include "vtbackend/MixingEngine/meters/FrequencyAnalysisComponent.h"

#include "vtbackend/MixingEngine/meters/FrequencyAnalysisQuickScanOperation.h"
#include "vtbackend/queues/AsyncQueueManager.h"

namespace vtb {

bool FrequencyAnalysisComponent::RequestFrequencyAnalysisData(std::int64_t inPosition, FFTSize inSize,
                                                              WindowType inWindow) {
    if (!ReadWindow(inPosition, static_cast<std::uint32_t>(GetFFTSizeFromEnum(inSize)), mWindow)) return false;
    const FrequencyAnalysisQuickScanOperation::Ptr scan(new FrequencyAnalysisQuickScanOperation);
    // Initialize copies the samples, so the next request may overwrite mWindow while this scan
    // still runs.
    scan->Initialize(inSize, inWindow, GetHistoryChannelCount(),
                     static_cast<std::uint32_t>(GetAudioFormat().GetSampleRate()), mWindow.GetBuffersAsFloats());
    constexpr int kGroup = 50;
    // Connected before queueing, or a quick scan could finish unheard. The captured Ptr keeps this
    // component alive until the operation lets go of the slot.
    scan->ConnectToProcessingFinishedSignal(
        [self = Ptr(this)](const AsyncOperation::Ptr& inOperation) { self->OnScanFinished(inOperation); }, kGroup);
    AsyncQueueManager::Queue(scan, AsyncQueueManager::General);
    return true;
}

void FrequencyAnalysisComponent::OnScanFinished(const AsyncOperation::Ptr& inOperation) {
    const auto* scan = dynamic_cast<const FrequencyAnalysisQuickScanOperation*>(inOperation.get());
    if (!scan) return;
    const bool isCompleted = inOperation->GetOperationStatus() == AsyncOperation::Completed;
    // Slots are called after a failure too, with null, so whoever waits for a result gets an
    // answer.
    mAnalysisCompleted(isCompleted ? scan->GetResultData() : nullptr);
}

boost::signals2::connection FrequencyAnalysisComponent::ConnectAnalysisCompleted(
    const AnalysisCompletedSignal::slot_type& inSlot) {
    return mAnalysisCompleted.connect(inSlot);
}

FrequencyAnalysisComponent::ResultPtr FrequencyAnalysisComponent::Analyze(std::optional<std::int64_t> inPosition,
                                                                          dsp::FrequencyAnalysisWorker& ioWorker) {
    // An empty position asks for the newest samples; the worker sets how many are read.
    if (!ReadWindow(inPosition, ioWorker.GetFFTSize(), mWindow)) return {};
    return DoLiveFrequencyAnalysis(mWindow.GetBuffersAsFloats(), GetHistoryChannelCount(), ioWorker);
}

}  // namespace vtb
