/*
 * Copies a file over a target by way of a FileReplacement, which takes the new content first and
 * puts it in place with a final Commit. Metadata given to the constructor is written into the copy
 * before that; without it, the source's sidecar is taken along. Process turns file exceptions into
 * an operation error that names the target.
 */
#include "vtbackend/AsyncOperations/files/CopyFileOnDiskOperation.h"

#include "vtbackend/AsyncOperations/files/FileReplacement.h"
#include "vtbackend/FerroHost/FerroHost.h"
#include "vtbackend/layers/vidavad/Config.h"

namespace vtb {

namespace {

constexpr std::size_t kChunkSize = 65536;
constexpr FileReplacement::Refusal kRefusal = {
    AsyncOperationError::kGenericFailure,
    "$$$/VtApp/CopyFileOnDiskOperation/OnExportFinished/DirectoryWritable=The target directory is not writable.",
    "$$$/VtApp/CopyAudioOperation/FileInUse=The file is in use by another application and cannot be overwritten."};

[[noreturn]] void FailOverMetadata() {
    FailOperation(
        vidavad::ZString("$$$/VtApp/CopyFileOnDiskOperation/XmpMetadataWriteError=XMP metadata could not be written to "
                         "the file."));
}

}  // namespace

CopyFileOnDiskOperation::CopyFileOnDiskOperation(const vidavad::UTF16String& inProgressDescription,
                                                 const vidavad::UTF16String& inGeneralDescription, const File& inSource,
                                                 const File& inTarget)
    : CopyFileOnDiskOperation(inProgressDescription, inGeneralDescription, inSource, inTarget, nullptr, 0) {}

// The mark on the target is set here, not in Process, so it already holds while the operation
// waits to run. The metadata is cloned, so later changes by the caller do not reach the copy.
CopyFileOnDiskOperation::CopyFileOnDiskOperation(const vidavad::UTF16String& inProgressDescription,
                                                 const vidavad::UTF16String& inGeneralDescription, const File& inSource,
                                                 const File& inTarget,
                                                 const boost::intrusive_ptr<XmpMetadata>& inMetadata,
                                                 std::uint32_t inHandlerID)
    : AsyncOperation(inProgressDescription, inGeneralDescription),
      mSource(inSource),
      mTarget(inTarget),
      mMark(std::in_place, *this, inTarget),
      mMetadata(inMetadata ? inMetadata->Clone() : nullptr),
      mHandlerID(inHandlerID) {}

void CopyFileOnDiskOperation::Process() {
    try {
        Copy();
    } catch (const vidavad::filesupport::file_exception& error) {
        FailOperation(NameTarget(
            ExplainError("$$$/VtBackEnd/CopyFileOnDiskOperation/CopyError=The file could not be copied.", error),
            mTarget));
    }
}

void CopyFileOnDiskOperation::Copy() {
    FileReplacement copy(mTarget, kRefusal);
    copy.TakeTarget();
    copy.CheckFolder();
    copy.CheckIsFree();
    // Asked before the copying, so that a large file is not copied only to fail over its metadata.
    if (mMetadata && FerroHost::Instance().KeepsXmpPacketOf(mSource.FullPath())) FailOverMetadata();
    // False leaves without a Commit, so the target is not replaced.
    if (!copy.CopyFrom(mSource, kChunkSize, mCancelRequested, [this](float inPercent) { SetProgress(inPercent); }))
        return;
    if (!mMetadata) copy.TakeSidecarOf(mSource);
    if (mMetadata && !copy.WriteMetadata(*mMetadata, mHandlerID)) FailOverMetadata();
    // The last point at which a cancel counts.
    if (mCancelRequested) return;
    const bool isWhole = copy.Commit();
    // The target has been replaced, so a cancel that arrives now must not make the operation look
    // undone.
    IgnoreCancel();
    // Checked only after the Commit, so this failure is reported although the cancel has been
    // ruled out.
    if (!isWhole) FailOverMetadata();
    SetProgress(100.0f);
}

}  // namespace vtb
