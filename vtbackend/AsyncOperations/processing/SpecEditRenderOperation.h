#pragma once

#include "vtbackend/AsyncOperations/processing/AsyncSequenceRenderOperation.h"

namespace vtb {

/// What the spectral selection holds of the region, or the rest.
class SpecEditRenderOperation : public AsyncSequenceRenderOperation {
public:
    SpecEditRenderOperation(const vidavad::UTF16String& inProgressDescription,
                            const vidavad::UTF16String& inGeneralDescription,
                            boost::intrusive_ptr<AudioSourceSequence> inDocument,
                            const AudioSourceChannelGroup& inChannels, std::int64_t inStart, std::int64_t inLength);

    /// Before the operation is queued. Nothing depends on the second flag.
    void Initialize(bool inGivesRest, bool inFlag);

protected:
    void DoProcess() override;

private:
    bool mGivesRest = false;
};

}  // namespace vtb
