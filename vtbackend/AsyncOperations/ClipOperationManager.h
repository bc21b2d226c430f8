#pragma once

#include "vtbackend/AsyncOperations/OperationManager.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

namespace vtb {

/// Runs the operations of each clip one after another, and shows which clips they keep busy. The state follows the
/// operation that was last queued, started, ended or removed, also while another one runs.
class ClipOperationManager : public OperationManager<boost::intrusive_ptr<Clip>> {
public:
    using ClipPtr = boost::intrusive_ptr<Clip>;

    ~ClipOperationManager() override;
    void QueueOperation(const ClipPtr& inClip, const OperationPtr& inOperation, bool inCancelMatching) override;

protected:
    void OperationStarted(const ClipPtr& inClip, const OperationPtr& inOperation) override;
    void OperationFinished(const ClipPtr& inClip, const OperationPtr& inOperation) override;
    void DeQueueOperation(const ClipPtr& inClip, const OperationPtr& inOperation) override;

private:
    void UpdateClipBusyState(const ClipPtr& inClip, const OperationPtr& inOperation);
};

}  // namespace vtb
