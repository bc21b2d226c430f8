#pragma once

#include "vtbackend/AsyncOperations/processing/AsyncSequenceRenderOperation.h"
#include "vtbackend/rendering/AudioSourceSequenceRenderer.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

namespace vtb {

class AudioComponent;

/// Renders the region through the document's components, as they are set when the operation starts.
class DocumentRenderOperation : public AsyncSequenceRenderOperation {
public:
    using AsyncSequenceRenderOperation::AsyncSequenceRenderOperation;

protected:
    void TakeSnapshot() override;
    void ReleaseSnapshot() override;
    /// Gives the snapshot what is rendered: all components of the document, unless a derived class applies fewer.
    virtual void TakeComponents(AudioSourceSequence& ioSnapshot);
    /// What stands in for the document's main component, in this operation alone.
    virtual boost::intrusive_ptr<AudioComponent> CreateMainComponent();
    /// Fills in the region and the channels.
    void RenderRegion(RendererRun inRun);

private:
    boost::intrusive_ptr<AudioSourceSequenceRenderer> mRenderer;  // of all channels, whichever are kept
};

}  // namespace vtb
