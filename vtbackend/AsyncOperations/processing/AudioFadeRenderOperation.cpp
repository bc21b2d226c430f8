#include "vtbackend/AsyncOperations/processing/AudioFadeRenderOperation.h"

#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"
#include "vtbackend/MixingEngine/components/FadeParameters.h"

#include <algorithm>

namespace vtb {

namespace {

/// A fade may begin before the document, whose audio stays where it is.
std::int64_t GetFadeStart(const AudioSourceSequence::Ptr& inDocument) {
    return inDocument ? std::max<std::int64_t>(inDocument->GetFadeParams().start, 0) : 0;
}

std::int64_t GetFadeLength(const AudioSourceSequence::Ptr& inDocument) {
    const std::int64_t end = inDocument ? inDocument->GetFadeParams().end : 0;
    return std::max<std::int64_t>(end - GetFadeStart(inDocument), 0);
}

}  // namespace

AudioFadeRenderOperation::AudioFadeRenderOperation(const vidavad::UTF16String& inProgressDescription,
                                                   const vidavad::UTF16String& inGeneralDescription,
                                                   const AudioSourceSequence::Ptr& inDocument,
                                                   const AudioSourceChannelGroup& inChannels)
    : DocumentRenderOperation(inProgressDescription, inGeneralDescription, inDocument, inChannels,
                              GetFadeStart(inDocument), GetFadeLength(inDocument)) {}

void AudioFadeRenderOperation::DoProcess() {
    // On this thread, so that the curve is the one that the region was taken from.
    RenderRegion({.startsOn = RendererRun::StartsOn::kWorker});
}

}  // namespace vtb
