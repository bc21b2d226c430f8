#include "vtbackend/AsyncOperations/files/MetadataInPlace.h"

#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"
#include "vtbackend/AudioSourceSequence/peaks/PeakFileMark.h"
#include "vtbackend/layers/vidavad/FileSupport.h"
#include "vtbackend/metadata/XmpMetadata.h"

namespace vtb {

namespace {

using vidavad::filesupport::File;
using vidavad::filesupport::file_exception;

/// The overview of the recording, which belongs to it as it is now.
class CurrentOverview {
public:
    explicit CurrentOverview(const vidavad::UTF16String& inAudioPath)
        : mAudio(inAudioPath), mPeaks(AudioSourceSequence::GetPeakFilename(inAudioPath)) {
        try {
            mIsCurrent = mPeaks.Exists() && pk::IsPeakFileOf(mPeaks, mAudio);
        } catch (const file_exception&) {
            // Then it is made anew at the next opening.
        }
    }
    void Renew() const {
        try {
            if (mIsCurrent) pk::MarkPeakFile(mPeaks, mAudio);
        } catch (const file_exception&) {
            // As above.
        }
    }

private:
    const File mAudio, mPeaks;
    bool mIsCurrent = false;
};

}  // namespace

bool WriteMetadataInPlace(const XmpMetadata& inMetadata, const vidavad::UTF16String& inPath,
                          std::uint32_t inHandlerID) {
    const CurrentOverview overview(inPath);
    const bool isWritten = inMetadata.WriteToFile(inPath, inHandlerID, nullptr);
    if (isWritten) overview.Renew();
    return isWritten;
}

}  // namespace vtb
