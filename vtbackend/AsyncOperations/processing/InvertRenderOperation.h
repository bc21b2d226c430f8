#pragma once

#include "vtbackend/AsyncOperations/processing/AsyncSequenceRenderOperation.h"

namespace vtb {

/// Turns the polarity of the region, or of what the spectral selection holds.
class InvertRenderOperation : public AsyncSequenceRenderOperation {
public:
    using AsyncSequenceRenderOperation::AsyncSequenceRenderOperation;

protected:
    void DoProcess() override;
};

}  // namespace vtb
