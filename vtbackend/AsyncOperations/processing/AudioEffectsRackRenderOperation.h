#pragma once

#include "vtbackend/AsyncOperations/processing/DocumentRenderOperation.h"

namespace vtb {

/// Applies the document's effects rack, as it is set when the operation starts. Fails when one of the effects that are
/// switched on is not installed, or does not take the document's channels.
class AudioEffectsRackRenderOperation : public DocumentRenderOperation {
public:
    using DocumentRenderOperation::DocumentRenderOperation;

protected:
    void TakeComponents(AudioSourceSequence& ioSnapshot) override;
    void DoProcess() override;
};

}  // namespace vtb
