/// Replaces a file only by a whole one.
#pragma once

#include "vtbackend/layers/vidavad/FileSupport.h"

namespace vtb::utility {

/// Write GetWriteFile(), then call AllDone: the written file, which lies beside the target, takes the target's place in
/// one step. Until then, and whenever something fails, the target stays as it was.
class SafeSaveHelper {
public:
    explicit SafeSaveHelper(const vidavad::filesupport::File& inTarget) : mSave(inTarget) {}
    SafeSaveHelper(const SafeSaveHelper&) = delete;  // destroyed without AllDone: what was written is deleted
    SafeSaveHelper& operator=(const SafeSaveHelper&) = delete;

    const vidavad::filesupport::File& GetWriteFile() const { return mSave.GetTempFile(); }
    /// True once the target is replaced and on the disk. False when it could not be; the written file then stays for
    /// the caller, and is gone with the next save of the target that begins when this object is no more. Without
    /// success the written file is deleted, and the result is that of the deletion.
    bool AllDone(bool inSuccess);

private:
    vidavad::filesupport::SafeSave mSave;
    bool mIsInPlace = false;  // the target is whole; nothing touches it any more
};

}  // namespace vtb::utility
