/*
 * Renders the range of a document's fade through that fade. The constructor copies the fade and
 * derives the region from it, and TakeComponents gives the same copy to the snapshot, so a change
 * to the document's fade in between has no effect.
 */
#include "vtbackend/AsyncOperations/processing/AudioFadeRenderOperation.h"

#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"

#include <algorithm>

namespace vtb {

namespace {

FadeParameters GetFade(const AudioSourceSequence::Ptr& inDocument) {
    return inDocument ? inDocument->GetFadeParams() : FadeParameters();
}

/// A fade may begin before the document, whose audio stays where it is.
std::int64_t GetFadeStart(const AudioSourceSequence::Ptr& inDocument) {
    return std::max<std::int64_t>(GetFade(inDocument).start, 0);
}

}  // namespace

// The length counts from the clamped start: a fade from -100 to 400 gives start 0 and 400 frames,
// not 500. One that ends before frame 0 gives length 0.
AudioFadeRenderOperation::AudioFadeRenderOperation(const vidavad::UTF16String& inProgressDescription,
                                                   const vidavad::UTF16String& inGeneralDescription,
                                                   const AudioSourceSequence::Ptr& inDocument,
                                                   const AudioSourceChannelGroup& inChannels)
    : DocumentRenderOperation(inProgressDescription, inGeneralDescription, inDocument, inChannels,
                              GetFadeStart(inDocument),
                              std::max<std::int64_t>(GetFade(inDocument).end - GetFadeStart(inDocument), 0)),
      mFade(GetFade(inDocument)) {}

void AudioFadeRenderOperation::TakeComponents(AudioSourceSequence& ioSnapshot) {
    ioSnapshot.TakeFade(mFade);
}

void AudioFadeRenderOperation::DoProcess() {
    RenderRegion({});
}

}  // namespace vtb
