#pragma once

#include "vtbackend/AsyncOperations/processing/RenderedAudio.h"
#include "vtbackend/AsyncOperations/processing/RenderOperation.h"
#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"
#include "vtbackend/AudioSourceSequence/ChannelSelection.h"
#include "vtbackend/rendering/AudioSourceSequenceRenderer.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <memory>

namespace vtb {

/// Renders a whole document into another channel layout.
class ChannelMappingRenderOperation : public RenderOperation {
public:
    /// The channels only give the layout.
    ChannelMappingRenderOperation(const vidavad::UTF16String& inProgressDescription,
                                  const vidavad::UTF16String& inGeneralDescription,
                                  const AudioSourceChannelGroup& inTargetChannels);

    /// Before the operation is queued.
    void SetAudioSourceSequence(boost::intrusive_ptr<AudioSourceSequence> inDocument);
    /// Keyed 0, 1, 2 and so on. Empty until the operation has run.
    void GetAudioData(AudioSelection& outSelection) const;

protected:
    void TakeSnapshot() override;
    void ReleaseSnapshot() override;
    void Process() override;
    void Initialize();

private:
    const AudioSourceChannelGroup mTargetChannels;
    boost::intrusive_ptr<AudioSourceSequenceRenderer> mRenderer;
    boost::intrusive_ptr<AudioSourceSequence> mDocument;
    std::unique_ptr<RenderedAudio> mResult;
};

}  // namespace vtb
