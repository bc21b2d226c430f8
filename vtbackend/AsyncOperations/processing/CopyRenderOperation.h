#pragma once

#include "vtbackend/AsyncOperations/processing/AsyncSequenceRenderOperation.h"

namespace vtb {

/// Copies the region as it is, or only what the spectral selection holds; a channel without one is copied whole.
class CopyRenderOperation : public AsyncSequenceRenderOperation {
public:
    using AsyncSequenceRenderOperation::AsyncSequenceRenderOperation;

protected:
    void DoProcess() override;
};

}  // namespace vtb
