#include "vtbackend/AsyncOperations/ClipOperationManager.h"

#include "vtbackend/multitrack/Clip.h"
#include "vtbackend/queues/AsyncOperation.h"

#include <algorithm>

namespace vtb {

ClipOperationManager::~ClipOperationManager() {
    CancelAllOperations(true);  // here, where the clips still hear of it
}

void ClipOperationManager::QueueOperation(const ClipPtr& inClip, const OperationPtr& inOperation,
                                          bool inCancelMatching) {
    OperationManager::QueueOperation(inClip, inOperation, inCancelMatching);
    UpdateClipBusyState(inClip);
}

void ClipOperationManager::DeQueueOperation(const ClipPtr& inClip, const OperationPtr& inOperation) {
    OperationManager::DeQueueOperation(inClip, inOperation);
    UpdateClipBusyState(inClip);
}

void ClipOperationManager::UpdateClipBusyState(const ClipPtr& inClip) {
    inClip->SetBusy(std::ranges::any_of(GetOperationsVector(inClip), &AsyncOperation::GetIsBlockingContent));
}

}  // namespace vtb
