#include "vtbackend/AsyncOperations/files/CopyFileOnDiskOperation.h"

#include "vtbackend/AsyncOperations/files/FileReplacement.h"
#include "vtbackend/FerroHost/FerroHost.h"
#include "vtbackend/layers/vidavad/Config.h"
#include "vtbackend/metadata/XmpMetadata.h"

namespace vtb {

namespace {

constexpr std::size_t kChunkSize = 65536;

[[noreturn]] void Fail(const vidavad::UTF16String& inText) {
    throw AsyncOperationException({AsyncOperationError::kGenericFailure, inText});
}

[[noreturn]] void FailOverMetadata() {
    Fail(
        vidavad::ZString("$$$/VtApp/CopyFileOnDiskOperation/XmpMetadataWriteError=XMP metadata could not be written to "
                         "the file."));
}

}  // namespace

CopyFileOnDiskOperation::CopyFileOnDiskOperation(const vidavad::UTF16String& inProgressDescription,
                                                 const vidavad::UTF16String& inGeneralDescription, const File& inSource,
                                                 const File& inTarget)
    : CopyFileOnDiskOperation(inProgressDescription, inGeneralDescription, inSource, inTarget, nullptr, 0) {}

CopyFileOnDiskOperation::CopyFileOnDiskOperation(const vidavad::UTF16String& inProgressDescription,
                                                 const vidavad::UTF16String& inGeneralDescription, const File& inSource,
                                                 const File& inTarget,
                                                 const boost::intrusive_ptr<XmpMetadata>& inMetadata,
                                                 std::uint32_t inHandlerID)
    : AsyncOperation(inProgressDescription, inGeneralDescription),
      mSource(inSource),
      mTarget(inTarget),
      mMetadata(inMetadata ? inMetadata->Clone() : nullptr),
      mHandlerID(inHandlerID) {}

CopyFileOnDiskOperation::~CopyFileOnDiskOperation() = default;

void CopyFileOnDiskOperation::Process() {
    try {
        Copy();
    } catch (const vidavad::filesupport::file_exception& error) {
        Fail(NameTarget(
            ExplainError("$$$/VtBackEnd/CopyFileOnDiskOperation/CopyError=The file could not be copied.", error),
            mTarget));
    }
}

void CopyFileOnDiskOperation::Copy() {
    const auto refuseFileInUse = [this] {
        RefuseFileInUse(mTarget, AsyncOperationError::kGenericFailure,
                        "$$$/VtApp/CopyAudioOperation/FileInUse=The file is in use by another application and cannot "
                        "be overwritten.");
    };
    FileReplacement copy(mTarget);
    copy.TakeTarget();
    if (!copy.IsFolderWritable()) {
        Fail(
            vidavad::ZString("$$$/VtApp/CopyFileOnDiskOperation/OnExportFinished/DirectoryWritable=The target "
                             "directory is not writable."));
    }
    RefuseFolder(mTarget, AsyncOperationError::kGenericFailure);
    refuseFileInUse();
    if (mMetadata && FerroHost::Instance().KeepsXmpPacketOf(mSource.FullPath())) FailOverMetadata();
    if (!copy.CopyFrom(mSource, kChunkSize, mCancelRequested, [this](float inPercent) { SetProgress(inPercent); }))
        return;
    if (!mMetadata) copy.TakeSidecarOf(mSource);
    if (mMetadata && !copy.WriteMetadata(*mMetadata, mHandlerID)) FailOverMetadata();
    if (mCancelRequested) return;
    copy.BringToDisk();
    refuseFileInUse();  // somebody may have opened it meanwhile
    copy.Commit();
    if (!copy.CommitSidecar()) FailOverMetadata();
    SetProgress(100.0f);
}

}  // namespace vtb
