/*
 * Ends a save by committing the written file or deleting it.
 */
#include "vtbackend/core/SafeSaveHelper.h"

#include "vtbackend/core/FileUtils.h"

namespace vtb::utility {

bool SafeSaveHelper::AllDone(bool inSuccess) {
    mSave.LeaveTempFile();
    // Nothing is left to commit or delete after a success, so later calls only echo their
    // argument.
    if (mIsInPlace) return inSuccess;
    if (!inSuccess) return fileutils::DeleteAFile(GetWriteFile());
    try {
        mSave.Commit();
    } catch (const vidavad::filesupport::file_exception&) {
        return false;
    }
    mIsInPlace = true;
    return true;
}

}  // namespace vtb::utility
