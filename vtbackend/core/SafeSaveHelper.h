/// Replaces a file only by a whole one.
#pragma once

#include "vtbackend/layers/vidavad/FileSupport.h"

namespace vtb::utility {

/// Write GetWriteFile(), then call AllDone: an existing target is written as a side file, which takes the target's
/// place in one step. Until then, and whenever something fails, the target stays as it was.
class SafeSaveHelper {
public:
    explicit SafeSaveHelper(const vidavad::filesupport::File& inTarget);
    ~SafeSaveHelper();  // without AllDone: what was written is deleted
    SafeSaveHelper(const SafeSaveHelper&) = delete;
    SafeSaveHelper& operator=(const SafeSaveHelper&) = delete;

    const vidavad::filesupport::File& GetWriteFile() const { return mWriteFile; }
    /// False when the target could not be replaced; the side file then stays for the caller. Without success the
    /// written file is deleted, and the result is that of the deletion.
    bool AllDone(bool inSuccess);

private:
    const vidavad::filesupport::File mTarget;
    vidavad::filesupport::File mWriteFile;  // the target itself when it is new
    bool mUsesSideFile = false;
    bool mPending = true;
    bool mIsInPlace = false;  // the target is whole; nothing touches it any more
};

}  // namespace vtb::utility
