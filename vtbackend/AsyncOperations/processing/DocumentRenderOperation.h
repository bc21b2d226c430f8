#pragma once

#include "vtbackend/AsyncOperations/processing/AsyncSequenceRenderOperation.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <cstdint>
#include <vector>

namespace vtb {

class AudioComponent;
class AudioSourceSequenceRenderer;

/// Renders the region through the document's own components.
class DocumentRenderOperation : public AsyncSequenceRenderOperation {
public:
    DocumentRenderOperation(const vidavad::UTF16String& inProgressDescription,
                            const vidavad::UTF16String& inGeneralDescription,
                            boost::intrusive_ptr<AudioSourceSequence> inDocument,
                            const AudioSourceChannelGroup& inChannels, std::int64_t inStart, std::int64_t inLength);
    ~DocumentRenderOperation() override;

protected:
    /// Fills in the region and the channels.
    void RenderRegion(RendererRun inRun);
    /// Stands in for the document's main component, in this operation alone. To be called as the run is prepared.
    void SetMainComponent(const boost::intrusive_ptr<AudioComponent>& inComponent);

private:
    const boost::intrusive_ptr<AudioSourceSequenceRenderer> mRenderer;  // of all channels, whichever are kept
    const std::vector<std::size_t> mPlaces;                             // of the kept ones in its buffers
};

}  // namespace vtb
