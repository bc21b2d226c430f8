#pragma once

#include "vtbackend/AsyncOperations/processing/RenderOperation.h"
#include "vtbackend/layers/zodedezezuriz/Audio.h"
#include "vtbackend/rendering/MultitrackSequenceRenderer.h"

#include <cstdint>

namespace vtb {

/// What the operations have in common that mix a session down. They render with the document's own components: the
/// caller hands in a copy, which goes when they have run.
class SessionRenderOperation : public RenderOperation {
public:
    using DocumentPtr = MultitrackSequenceRenderer::DocumentPtr;

protected:
    SessionRenderOperation(const vidavad::UTF16String& inProgressDescription,
                           const vidavad::UTF16String& inGeneralDescription, DocumentPtr inDocument);
    ~SessionRenderOperation() override;

    static constexpr std::int64_t kLongestTailInSeconds = 30;  ///< some effects never fall silent

    void ReleaseSnapshot() override;
    /// What is heard at the port of the master track, in the channels of the format. With inTail the run goes on until
    /// a second is silent, for 30 seconds at most.
    ///
    /// Ends the operation with an error that names what the document lacks, and the mixdown would lack too: an effect
    /// that nobody has told how to make again, a clip that is being worked on, or one whose document has another sample
    /// rate by now. Of an offline clip it warns.
    RendererRun PrepareRun(std::int64_t inStart, std::int64_t inLength, bool inTail,
                           const zodedezezuriz::AudioFormat& inFormat);

    DocumentPtr mDocument;                      ///< until it is over, as the next
    MultitrackSequenceRenderer::Ptr mRenderer;  ///< offline

private:
    void TellMissingSound();
    void WarnOfOffline(const vidavad::UTF16String& inClip);
};

}  // namespace vtb
