#pragma once

#include "vtbackend/AsyncOperations/processing/AsyncSequenceRenderOperation.h"

namespace vtb {

/// Silence for the region, whatever its length: blocks over a silent source, without a written sample.
class SilenceRenderOperation : public AsyncSequenceRenderOperation {
public:
    SilenceRenderOperation(const vidavad::UTF16String& inProgressDescription,
                           const vidavad::UTF16String& inGeneralDescription,
                           boost::intrusive_ptr<AudioSourceSequence> inDocument,
                           const AudioSourceChannelGroup& inChannels, std::int64_t inStart, std::int64_t inLength);

    void GetAudioData(AudioSelection& outSelection) override;

protected:
    void DoProcess() override;
};

}  // namespace vtb
