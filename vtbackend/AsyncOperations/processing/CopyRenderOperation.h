#pragma once

#include "vtbackend/AsyncOperations/processing/AsyncSequenceRenderOperation.h"

namespace vtb {

/// Copies the region as it is, or only what the spectral selection holds; a channel without one is copied whole.
class CopyRenderOperation : public AsyncSequenceRenderOperation {
public:
    CopyRenderOperation(const vidavad::UTF16String& inProgressDescription,
                        const vidavad::UTF16String& inGeneralDescription,
                        boost::intrusive_ptr<AudioSourceSequence> inDocument, const AudioSourceChannelGroup& inChannels,
                        std::int64_t inStart, std::int64_t inLength, bool inIsSpectral);

protected:
    void DoProcess() override;

private:
    const bool mIsSpectral;
};

}  // namespace vtb
