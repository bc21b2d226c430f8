/// What an edit of a document needs against clicks: pieces of audio for its edges, each in a file of its own, which the
/// caller puts into the document after the edit.
#pragma once

#include "vtbackend/AudioSourceSequence/ChannelSelection.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <cstdint>
#include <utility>

namespace vtb {

class AudioSourceSequence;
class BasicIAudioInterface;
class BasicOAudioInterface;

namespace CrossfadeUtils {

// Between adaptors with equal channel counts. False when not all samples were read and written.
bool FadeAudio(const boost::intrusive_ptr<BasicIAudioInterface>& inInput, std::int64_t inInputStart,
               const boost::intrusive_ptr<BasicOAudioInterface>& inOutput, std::int64_t inOutputStart,
               std::int64_t inLength, bool inFadeOut);
bool CrossfadeAudio(const boost::intrusive_ptr<BasicIAudioInterface>& inOutgoing, std::int64_t inOutgoingStart,
                    const boost::intrusive_ptr<BasicIAudioInterface>& inIncoming, std::int64_t inIncomingStart,
                    const boost::intrusive_ptr<BasicOAudioInterface>& inOutput, std::int64_t inOutputStart,
                    std::int64_t inLength);

// The pieces of one edit, in the positions that they have after it. An edge that needs no fade, or whose piece could
// not be rendered whole, gets an empty selection: a hard edge, never a hole.
using EdgePieces = std::pair<AudioSelection, AudioSelection>;  // at the start and at the end of the new audio

EdgePieces CreateFadesForReplaceAudio(const boost::intrusive_ptr<AudioSourceSequence>& inDocument,
                                      const AudioSelection& inNewAudio, std::int64_t inStart, std::int64_t inOldLength,
                                      std::int64_t inNewLength, std::int64_t inMaximumFade);
AudioSelection CreateFadesForRippleDelete(const boost::intrusive_ptr<AudioSourceSequence>& inDocument,
                                          const AudioSourceChannelGroup& inChannels, std::int64_t inPosition,
                                          std::int64_t inDeletedLength, std::int64_t inMaximumFade);
EdgePieces CreateFadesForSilenceOperation(const boost::intrusive_ptr<AudioSourceSequence>& inDocument,
                                          const AudioSourceChannelGroup& inChannels, std::int64_t inStart,
                                          std::int64_t inOldLength, std::int64_t inNewLength,
                                          std::int64_t inMaximumFade);

}  // namespace CrossfadeUtils
}  // namespace vtb
