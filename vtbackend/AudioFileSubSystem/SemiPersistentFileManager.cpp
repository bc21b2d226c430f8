#include "vtbackend/AudioFileSubSystem/SemiPersistentFileManager.h"

#include "vtbackend/core/FileUtils.h"

namespace vtb {

SemiPersistentFileToken::~SemiPersistentFileToken() {
    SemiPersistentFileManager::GetInstance().DoneWithTempRender(mPath);
}

/// Never destroyed: documents, and with them their tokens, may be released while the process ends.
SemiPersistentFileManager& SemiPersistentFileManager::GetInstance() {
    static auto& manager = *new SemiPersistentFileManager;
    return manager;
}

boost::intrusive_ptr<SemiPersistentFileToken> SemiPersistentFileManager::GetTokenForTempRender(
    const vidavad::UTF16String& inPath) {
    const std::lock_guard lock(mLock);
    mPaths.insert(inPath);
    return new SemiPersistentFileToken(inPath);
}

void SemiPersistentFileManager::DoneWithTempRender(const vidavad::UTF16String& inPath) {
    {
        const std::lock_guard lock(mLock);
        if (mPaths.erase(inPath) == 0) return;
    }
    fileutils::DeleteAFile(vidavad::filesupport::File(inPath));  // its drive may sleep
}

void SemiPersistentFileManager::NotifyTempRenderShouldStay(const vidavad::UTF16String& inPath) {
    const std::lock_guard lock(mLock);
    mPaths.erase(inPath);
}

}  // namespace vtb
