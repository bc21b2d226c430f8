#pragma once

#include "vtbackend/AsyncOperations/processing/DocumentRenderOperation.h"

namespace vtb {

/// Applies the document's effects rack, as it is set when the operation starts.
class AudioEffectsRackRenderOperation : public DocumentRenderOperation {
public:
    using DocumentRenderOperation::DocumentRenderOperation;

protected:
    void DoProcess() override;
};

}  // namespace vtb
