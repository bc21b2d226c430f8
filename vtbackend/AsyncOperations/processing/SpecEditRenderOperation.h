#pragma once

#include "vtbackend/AsyncOperations/processing/AsyncSequenceRenderOperation.h"

namespace vtb {

/// What the spectral selection holds of the region, or the rest.
class SpecEditRenderOperation : public AsyncSequenceRenderOperation {
public:
    using AsyncSequenceRenderOperation::AsyncSequenceRenderOperation;

    /// Before the operation is queued. Nothing depends on the second flag.
    void Initialize(bool inGivesRest, bool inFlag);

protected:
    void DoProcess() override;

private:
    bool mGivesRest = false;
};

}  // namespace vtb
