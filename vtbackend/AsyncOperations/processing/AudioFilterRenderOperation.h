#pragma once

#include "vtbackend/AsyncOperations/processing/DocumentRenderOperation.h"
#include "vtbackend/layers/lumaudiofilterhost/AudioFilter.h"
#include "vtbackend/MixingEngine/effects/AudioFilterComponent.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

namespace vtb {

/// Applies one effect, ahead of the document's rack, in place of the main component that the document may have, such as
/// a preview of the effect. Afterwards the document has none.
class AudioFilterRenderOperation : public DocumentRenderOperation {
public:
    AudioFilterRenderOperation(boost::intrusive_ptr<lumaudiofilterhost::AudioFilter> inEffect,
                               const vidavad::UTF16String& inProgressDescription,
                               const vidavad::UTF16String& inGeneralDescription,
                               boost::intrusive_ptr<AudioSourceSequence> inDocument,
                               const AudioSourceChannelGroup& inChannels, std::int64_t inStart, std::int64_t inLength);

protected:
    boost::intrusive_ptr<AudioComponent> CreateMainComponent() override;
    void ReleaseSnapshot() override;
    void DoProcess() override;

private:
    [[noreturn]] void RefuseEffect() const;

    const boost::intrusive_ptr<lumaudiofilterhost::AudioFilter> mEffect;
    boost::intrusive_ptr<AudioFilterComponent> mComponent;  // while the operation runs
    boost::intrusive_ptr<AudioComponent> mReplaced;         // until the end
};

}  // namespace vtb
