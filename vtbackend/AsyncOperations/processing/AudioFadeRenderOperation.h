#pragma once

#include "vtbackend/AsyncOperations/processing/DocumentRenderOperation.h"
#include "vtbackend/MixingEngine/components/FadeParameters.h"

namespace vtb {

/// Makes the fade permanent that the document has when the operation is made: renders the faded range through it, and
/// through nothing else.
class AudioFadeRenderOperation : public DocumentRenderOperation {
public:
    AudioFadeRenderOperation(const vidavad::UTF16String& inProgressDescription,
                             const vidavad::UTF16String& inGeneralDescription,
                             const boost::intrusive_ptr<AudioSourceSequence>& inDocument,
                             const AudioSourceChannelGroup& inChannels);

protected:
    void TakeComponents(AudioSourceSequence& ioSnapshot) override;
    void DoProcess() override;

private:
    const FadeParameters mFade;
};

}  // namespace vtb
