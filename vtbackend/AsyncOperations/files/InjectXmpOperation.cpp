#include "vtbackend/AsyncOperations/files/InjectXmpOperation.h"

#include "vtbackend/AsyncOperations/files/MetadataInPlace.h"
#include "vtbackend/AudioFileSubSystem/AudioFileSystem.h"
#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.h"
#include "vtbackend/layers/vidavad/Config.h"
#include "vtbackend/metadata/XmpMetadata.h"

#include <mutex>
#include <optional>

namespace vtb {

namespace {

/// Documents do not hold the file while this lives.
class QuietFile {
public:
    explicit QuietFile(const vidavad::UTF16String& inPath)
        : mFile(afs::AudioFileSystem::FindVirtualAudioFileFromFilename(inPath)) {
        if (!mFile) return;
        mLock.emplace(GetQuietFilesMutex());
        mFile->Quiet();
    }
    ~QuietFile() {
        if (mFile) mFile->UnQuiet();
    }
    QuietFile(const QuietFile&) = delete;
    QuietFile& operator=(const QuietFile&) = delete;

private:
    const afs::AudioFileSystem::FilePtr mFile;
    std::optional<std::unique_lock<std::shared_mutex>> mLock;
};

}  // namespace

InjectXmpOperation::InjectXmpOperation(const vidavad::UTF16String& inProgressDescription,
                                       const vidavad::UTF16String& inGeneralDescription,
                                       const vidavad::UTF16String& inPath,
                                       const boost::intrusive_ptr<XmpMetadata>& inMetadata, int inHandlerID)
    : AsyncOperation(inProgressDescription, inGeneralDescription),
      mPath(inPath),
      mMetadata(inMetadata ? inMetadata->Clone() : nullptr),
      mHandlerID(static_cast<std::uint32_t>(inHandlerID)) {}

InjectXmpOperation::~InjectXmpOperation() = default;

void InjectXmpOperation::Process() {
    static const AsyncOperationError error(
        AsyncOperationError::kGenericFailure,
        vidavad::ZString("$$$/VtBackEnd/InjectXmpOperation/Error=There was a problem saving the metadata."));
    if (!mMetadata || mPath.empty()) throw AsyncOperationException(error);
    bool isWritten = false;
    {
        const QuietFile quiet(mPath);
        SetProgress(33.0f);
        isWritten = WriteMetadataInPlace(*mMetadata, mPath, mHandlerID);
        SetProgress(66.0f);
    }
    if (!isWritten) throw AsyncOperationException(error);
    SetProgress(100.0f);
}

}  // namespace vtb
