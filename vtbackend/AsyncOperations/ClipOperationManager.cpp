#include "vtbackend/AsyncOperations/ClipOperationManager.h"

#include "vtbackend/multitrack/Clip.h"
#include "vtbackend/queues/AsyncOperation.h"

namespace vtb {

ClipOperationManager::~ClipOperationManager() {
    CancelAllOperations(true);  // here, where the clips still hear of it
}

void ClipOperationManager::QueueOperation(const ClipPtr& inClip, const OperationPtr& inOperation,
                                          bool inCancelMatching) {
    OperationManager::QueueOperation(inClip, inOperation, inCancelMatching);
    if (IsQueued(inClip, inOperation)) UpdateClipBusyState(inClip, inOperation);
}

void ClipOperationManager::OperationStarted(const ClipPtr& inClip, const OperationPtr& inOperation) {
    UpdateClipBusyState(inClip, inOperation);
}

void ClipOperationManager::OperationFinished(const ClipPtr& inClip, const OperationPtr& inOperation) {
    UpdateClipBusyState(inClip, inOperation);
}

void ClipOperationManager::DeQueueOperation(const ClipPtr& inClip, const OperationPtr& inOperation) {
    OperationManager::DeQueueOperation(inClip, inOperation);
    UpdateClipBusyState(inClip, inOperation);
}

void ClipOperationManager::UpdateClipBusyState(const ClipPtr& inClip, const OperationPtr& inOperation) {
    inClip->SetBusy(false);  // first: who hears of it may cancel what is queued
    if (inOperation && inOperation->GetIsBlockingContent() && HasQueuedOperations(inClip, {})) inClip->SetBusy(true);
}

}  // namespace vtb
