#pragma once

#include "vtbackend/AsyncOperations/processing/DocumentRenderOperation.h"

namespace vtb {

/// Makes the fade permanent that the document has when the operation is made: renders the faded range through it.
class AudioFadeRenderOperation : public DocumentRenderOperation {
public:
    AudioFadeRenderOperation(const vidavad::UTF16String& inProgressDescription,
                             const vidavad::UTF16String& inGeneralDescription,
                             const boost::intrusive_ptr<AudioSourceSequence>& inDocument,
                             const AudioSourceChannelGroup& inChannels);

protected:
    void DoProcess() override;
};

}  // namespace vtb
