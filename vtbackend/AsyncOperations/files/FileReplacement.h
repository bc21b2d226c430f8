#pragma once

#include "vtbackend/layers/vidavad/FileNames.h"
#include "vtbackend/layers/vidavad/FileSupport.h"
#include "vtbackend/layers/vidavad/Types.h"
#include "vtbackend/layers/vidavad/WorkMark.h"

#include <atomic>
#include <cstdint>
#include <exception>
#include <functional>
#include <optional>

namespace vtb {

namespace afs {
class AudioFileSource;
}
class XmpMetadata;

/// A file that is written beside another one, the target, and takes its place when it is whole, together with the
/// sidecar that holds its metadata when it has no room for them. What has not taken its place by the end is deleted;
/// what is left of one that was killed goes when the next one begins. Errors are file_exceptions, but a target that
/// must not be replaced ends the operation by its own AsyncOperationException.
class FileReplacement {
public:
    using File = vidavad::filesupport::File;

    /// What the operation says of a target that must not be replaced.
    struct Refusal {
        int errorCode;
        const char* textOfFolder;     // nobody may write there
        const char* textOfFileInUse;  // another program holds it, or a document still reads it
    };

    FileReplacement(const File& inTarget, const Refusal& inRefusal);
    /// Writes to the proposed file, unless that is the target itself, lies in another folder, or would share its name
    /// or its sidecar's with a file that is there or is being written.
    FileReplacement(const File& inTarget, const Refusal& inRefusal, const File& inProposal);
    ~FileReplacement();
    FileReplacement(const FileReplacement&) = delete;
    FileReplacement& operator=(const FileReplacement&) = delete;

    const File& GetFile() const { return mFile; }  // the one to write; still empty
    void CheckFolder() const;                      // that a file can be put there, before all the work is done
    void CheckIsFree() const;                      // the target, if there is one
    /// From now on nobody puts metadata into the target, until the new file has taken its place.
    void TakeTarget() { mTargetMark.emplace(mTarget); }

    /// Where the drive tells how much it holds.
    bool HasRoomFor(std::int64_t inBytes) const;
    /// Tells that another file may have its name now.
    void Hold();
    /// Tells how many bytes there are by now, so that the disk works meanwhile and Commit need not wait for all of
    /// them.
    void NoteLength(std::int64_t inBytes);
    /// Tells of the progress, 0 to 99 percent, after each chunk. False when it was cancelled.
    bool CopyFrom(const File& inSource, std::size_t inChunkSize, const std::atomic<bool>& inIsCancelled,
                  const std::function<void(float inPercent)>& inTellProgress);
    bool WriteMetadata(const XmpMetadata& inMetadata, std::uint32_t inHandlerID);
    /// What lies beside the target belongs to the old file there, and goes with it unless there is something new.
    void DropOldSidecar();
    /// For a copy without metadata of its own: what is read of it then is the source's, and nothing of the target's.
    void TakeSidecarOf(const File& inSource);

    /// The target stays as it was when this throws, also because somebody has just opened it. Afterwards nothing of it
    /// can be lost any more. False when only the metadata could not be put beside the target.
    bool Commit();

private:
    bool CommitSidecar();
    [[noreturn]] void Refuse(const vidavad::UTF16String& inText) const;

    const File mTarget;
    const Refusal mRefusal;
    const vidavad::filesupport::SafeSave mSave;  // gives a name in the folder of the target, also where that is a link
    std::optional<vidavad::filesupport::WorkMark> mTargetMark;
    File mFile;
    File mSidecar;  // none until metadata went there
    bool mDropsOldSidecar = false;
    int mDescriptor = -1;          // of the file, once it is made
    std::int64_t mBytesOnWay = 0;  // to the disk
    bool mIsCommitted = false;     // whatever has the name of the file now is somebody else's
};

/// Whether the file is another one than documents began to read in place, or has other contents.
bool WasChangedWhileRead(const afs::AudioFileSource& inSource);
bool WasChangedWhileRead(const vidavad::filesupport::File& inFile);

/// A text of the system's may name the file that was written, which nobody asked for: then it gets the target's name.
vidavad::UTF16String NameTarget(vidavad::UTF16String inText, const vidavad::filesupport::File& inTarget);

/// A text of the operation, and what the system said.
vidavad::UTF16String ExplainError(const char* inZString, const std::exception& inReason);

}  // namespace vtb
