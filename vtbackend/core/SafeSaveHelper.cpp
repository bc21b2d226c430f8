#include "vtbackend/core/SafeSaveHelper.h"

#include "vtbackend/core/FileUtils.h"
#include "vtbackend/core/PathUtils.h"

namespace vtb::utility {

using vidavad::filesupport::File;
using vidavad::filesupport::file_exception;

SafeSaveHelper::SafeSaveHelper(const File& inTarget) : mTarget(inTarget), mWriteFile(inTarget) {
    if (!mTarget.Exists()) return;
    const File sideFile(mTarget.Parent(), u"~$" + mTarget.GetName());
    mWriteFile = File(vidavad::utility::FileUtils::UniqueFileName(sideFile.FullPath()));
    mUsesSideFile = true;
}

SafeSaveHelper::~SafeSaveHelper() {
    if (mPending) fileutils::DeleteAFile(mWriteFile);
}

bool SafeSaveHelper::AllDone(bool inSuccess) {
    mPending = false;
    if (mIsInPlace) return inSuccess;
    if (!inSuccess) return fileutils::DeleteAFile(mWriteFile);
    try {
        if (mUsesSideFile) File(mWriteFile).Replace(mTarget);
    } catch (const file_exception&) {
        return false;
    }
    mIsInPlace = true;
    return true;
}

}  // namespace vtb::utility
