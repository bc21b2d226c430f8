#pragma once

#include "vtbackend/AsyncOperations/processing/RenderedAudio.h"
#include "vtbackend/AudioSourceSequence/ChannelSelection.h"
#include "vtbackend/FerroHost/MediaReader.h"
#include "vtbackend/queues/AsyncOperation.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <atomic>
#include <memory>

namespace vtb {

/// Opens a media file for editing: copies its audio into a temporary file, in the sample type of the media, and makes
/// the overview on the way. Cancelled, it still hands out what it had by then.
class ConformOperation : public AsyncOperation {
public:
    ConformOperation(const vidavad::UTF16String& inProgressDescription,
                     const vidavad::UTF16String& inGeneralDescription, boost::intrusive_ptr<MediaReader> inReader);

    /// The whole file, from position 0 on; empty without a frame.
    virtual void GetAudioData(AudioSelection& outSelection) const;
    void GetCompletionText(vidavad::UTF16String& outText) const override;  // the warning, when audio was missing

protected:
    void ReleaseSnapshot() override;
    void Process() override;

private:
    class Copy;

    /// Returns the percentage at which the copy begins.
    float WaitForMedia();

    boost::intrusive_ptr<MediaReader> mReader;  ///< until the end: it keeps the file open
    std::unique_ptr<RenderedAudio> mResult;     ///< null before the format is known
    std::atomic<bool> mEndedEarly{false};
};

}  // namespace vtb
