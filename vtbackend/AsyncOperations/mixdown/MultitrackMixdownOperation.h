#pragma once

#include "vtbackend/AsyncOperations/mixdown/SessionRenderOperation.h"
#include "vtbackend/AsyncOperations/processing/RenderedAudio.h"
#include "vtbackend/AudioSourceSequence/ChannelSelection.h"
#include "vtbackend/layers/zodedezezuriz/Audio.h"

#include <cstdint>

namespace vtb {

/// Mixes a range of a multitrack document down, as it is heard at the port of the master track. The result lies in a
/// file of its own, with its peaks; GetAudioData hands it out when the operation has ended.
///
/// The caller hands in a copy of the document: MultitrackSequence::Clone and its relatives.
class MultitrackMixdownOperation : public SessionRenderOperation {
public:
    /// With inTail it goes on behind the range until a second is silent, for 30 seconds at most.
    MultitrackMixdownOperation(const vidavad::UTF16String& inProgressDescription,
                               const vidavad::UTF16String& inGeneralDescription, DocumentPtr inDocument,
                               std::int64_t inStart, std::int64_t inLength, bool inTail);
    /// In another format than the document's.
    MultitrackMixdownOperation(const vidavad::UTF16String& inProgressDescription,
                               const vidavad::UTF16String& inGeneralDescription, DocumentPtr inDocument,
                               std::int64_t inStart, std::int64_t inLength, bool inTail,
                               const zodedezezuriz::AudioFormat& inOutputFormat);

    /// All that was written, the tail too; empty when nothing was.
    void GetAudioData(AudioSelection& outSelection) const;
    /// A part of it, at its place in the document.
    void GetAudioData(std::int64_t inPosition, std::int64_t inLength, AudioSelection& outSelection) const;

protected:
    void Process() override;

private:
    const std::int64_t mStart, mLength;
    const bool mTail;
    RenderedAudio mResult;  ///< floats
};

}  // namespace vtb
