#pragma once

#include "vtbackend/AsyncOperations/processing/AudioOfflineProcessRenderOperation.h"

namespace vtb {

/// Lets a vtc::components::ClickPopEliminator scan a region. It keeps what it finds; no audio comes of it.
class ClickPopScansOperation : public AudioOfflineProcessRenderOperation {
public:
    /// Without inScanAllLevels only clicks count that are as loud as the effect's threshold.
    ClickPopScansOperation(const boost::intrusive_ptr<lumaudiofilterhost::AudioFilter>& inEffect,
                           const vidavad::UTF16String& inProgressDescription,
                           const vidavad::UTF16String& inGeneralDescription,
                           boost::intrusive_ptr<AudioSourceSequence> inDocument,
                           const AudioSourceChannelGroup& inChannels, std::int64_t inStart, std::int64_t inLength,
                           bool inScanAllLevels);

    void GetCompletionText(vidavad::UTF16String& outText) const override;

protected:
    void DoProcess() override;

private:
    const bool mScanAllLevels;
};

}  // namespace vtb
