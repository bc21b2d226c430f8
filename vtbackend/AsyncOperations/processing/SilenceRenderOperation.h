#pragma once

#include "vtbackend/AsyncOperations/processing/AsyncSequenceRenderOperation.h"

namespace vtb {

/// Silence for the region, whatever its length: blocks over a silent source, without a written sample.
class SilenceRenderOperation : public AsyncSequenceRenderOperation {
public:
    using AsyncSequenceRenderOperation::AsyncSequenceRenderOperation;

    void GetAudioData(AudioSelection& outSelection) override;

protected:
    void DoProcess() override;
};

}  // namespace vtb
