#pragma once

#include "vtbackend/AsyncOperations/processing/DocumentRenderOperation.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

namespace lumaudiofilterhost {
class AudioFilter;
}

namespace vtb {

/// Applies one effect, ahead of the document's rack. While it runs the effect is the document's main component; after
/// it the document has none, whatever it had before.
class AudioFilterRenderOperation : public DocumentRenderOperation {
public:
    AudioFilterRenderOperation(boost::intrusive_ptr<lumaudiofilterhost::AudioFilter> inEffect,
                               const vidavad::UTF16String& inProgressDescription,
                               const vidavad::UTF16String& inGeneralDescription,
                               boost::intrusive_ptr<AudioSourceSequence> inDocument,
                               const AudioSourceChannelGroup& inChannels, std::int64_t inStart, std::int64_t inLength);
    ~AudioFilterRenderOperation() override;

protected:
    void DoProcess() override;

private:
    const boost::intrusive_ptr<lumaudiofilterhost::AudioFilter> mEffect;
};

}  // namespace vtb
