#pragma once

#include "vtbackend/AsyncOperations/processing/AsyncSequenceRenderOperation.h"

namespace vtb {

/// Turns the polarity of the region, or of what the spectral selection holds.
class InvertRenderOperation : public AsyncSequenceRenderOperation {
public:
    InvertRenderOperation(const vidavad::UTF16String& inProgressDescription,
                          const vidavad::UTF16String& inGeneralDescription,
                          boost::intrusive_ptr<AudioSourceSequence> inDocument,
                          const AudioSourceChannelGroup& inChannels, std::int64_t inStart, std::int64_t inLength,
                          bool inIsSpectral);

protected:
    void DoProcess() override;

private:
    const bool mIsSpectral;
};

}  // namespace vtb
