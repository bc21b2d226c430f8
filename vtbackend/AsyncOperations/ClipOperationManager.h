#pragma once

#include "vtbackend/AsyncOperations/OperationManager.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

namespace vtb {

/// Runs the operations of each clip one after another. A clip is busy as long as one is queued that blocks its content.
class ClipOperationManager : public OperationManager<boost::intrusive_ptr<Clip>> {
public:
    using ClipPtr = boost::intrusive_ptr<Clip>;

    ~ClipOperationManager() override;
    void QueueOperation(const ClipPtr& inClip, const OperationPtr& inOperation, bool inCancelMatching) override;

protected:
    void DeQueueOperation(const ClipPtr& inClip, const OperationPtr& inOperation) override;

private:
    void UpdateClipBusyState(const ClipPtr& inClip);
};

}  // namespace vtb
