#include "vtbackend/AsyncOperations/processing/InsertSilenceRenderOperation.h"

#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"

namespace vtb {

InsertSilenceRenderOperation::InsertSilenceRenderOperation(const vidavad::UTF16String& inProgressDescription,
                                                           const vidavad::UTF16String& inGeneralDescription,
                                                           const AudioSourceSequence::Ptr& inDocument,
                                                           const AudioSourceChannelGroup& inChannels,
                                                           std::int64_t inStart, std::int64_t inLength,
                                                           std::int64_t inReplaceLength)
    : SilenceRenderOperation(inProgressDescription, inGeneralDescription, inDocument, inChannels, inStart, inLength),
      mReplaceLength(inReplaceLength) {}

}  // namespace vtb
