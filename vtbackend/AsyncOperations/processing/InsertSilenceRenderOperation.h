#pragma once

#include "vtbackend/AsyncOperations/processing/SilenceRenderOperation.h"

namespace vtb {

/// Silence to insert, with how much of the document it takes the place of.
class InsertSilenceRenderOperation : public SilenceRenderOperation {
public:
    InsertSilenceRenderOperation(const vidavad::UTF16String& inProgressDescription,
                                 const vidavad::UTF16String& inGeneralDescription,
                                 const boost::intrusive_ptr<AudioSourceSequence>& inDocument,
                                 const AudioSourceChannelGroup& inChannels, std::int64_t inStart, std::int64_t inLength,
                                 std::int64_t inReplaceLength);

    std::int64_t GetReplaceLength() const { return mReplaceLength; }  // frames

protected:
    bool BringsNewAudio() const override { return true; }

private:
    const std::int64_t mReplaceLength;
};

}  // namespace vtb
