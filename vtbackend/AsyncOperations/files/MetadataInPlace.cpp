#include "vtbackend/AsyncOperations/files/MetadataInPlace.h"

#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"
#include "vtbackend/layers/vidavad/FileSupport.h"
#include "vtbackend/metadata/XmpMetadata.h"

#include <filesystem>
#include <system_error>

namespace vtb {

namespace {

using vidavad::filesupport::ToNativePath;

/// An overview older than its audio counts as outdated.
class CurrentOverview {
public:
    explicit CurrentOverview(const vidavad::UTF16String& inAudioPath)
        : mAudio(ToNativePath(inAudioPath)), mPeaks(ToNativePath(AudioSourceSequence::GetPeakFilename(inAudioPath))) {
        std::error_code error;
        const auto time = std::filesystem::last_write_time(mPeaks, error);
        mIsCurrent = !error && time >= std::filesystem::last_write_time(mAudio, error) && !error;
    }
    void Renew() const {
        std::error_code error;  // then it is made anew at the next opening
        if (!mIsCurrent) return;
        const auto time = std::filesystem::last_write_time(mAudio, error);
        if (!error) std::filesystem::last_write_time(mPeaks, time, error);
    }

private:
    const std::filesystem::path mAudio, mPeaks;
    bool mIsCurrent;
};

}  // namespace

bool WriteMetadataInPlace(const XmpMetadata& inMetadata, const vidavad::UTF16String& inPath,
                          std::uint32_t inHandlerID) {
    const CurrentOverview overview(inPath);
    const bool isWritten = inMetadata.WriteToFile(inPath, inHandlerID, nullptr);
    overview.Renew();
    return isWritten;
}

}  // namespace vtb
