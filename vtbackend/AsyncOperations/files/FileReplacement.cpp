#include "vtbackend/AsyncOperations/files/FileReplacement.h"

#include "vtbackend/AudioFileSubSystem/AudioFileSource.h"
#include "vtbackend/AudioFileSubSystem/AudioFileSystem.h"
#include "vtbackend/AudioFileSubSystem/FileReader.h"
#include "vtbackend/core/PathUtils.h"
#include "vtbackend/layers/vidavad/Config.h"
#include "vtbackend/layers/vidavad/FileNames.h"
#include "vtbackend/layers/vidavad/Text.h"
#include "vtbackend/layers/xmp/FileHandler.h"
#include "vtbackend/layers/zedevirav/ReadingThreads.h"
#include "vtbackend/metadata/XmpMetadata.h"
#include "vtbackend/queues/AsyncOperationError.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <filesystem>
#include <string>
#include <system_error>
#include <thread>
#include <vector>

namespace vtb {

using vidavad::filesupport::File;
using vidavad::filesupport::file_exception;

namespace {

constexpr const char* kProtectedText = "$$$/VtBackEnd/FileReplacement/Protected=The file cannot be overwritten.";

/// Nobody else reads what another writes into it: it gets its rights with its place. False when somebody has the name,
/// maybe another export that was given the same, and where no file can be made, which who writes it will tell.
bool TakeName(const File& inFile) {
    const std::string path = vidavad::filesupport::ToNativePath(inFile.FullPath());
    const int file = ::open(path.c_str(), O_CREAT | O_EXCL | O_CLOEXEC, S_IRUSR | S_IWUSR);
    if (file >= 0) ::close(file);
    return file >= 0;
}

File GetSidecar(const File& inFile) {
    return File(XmpMetadata::GetXMPSidecarFilename(inFile.FullPath()));
}

/// Files whose names differ only in their ending have one sidecar. Also true where nobody can see whether there are
/// any.
bool IsSidecarShared(const File& inFile) {
    std::error_code error;
    const auto path = std::filesystem::absolute(vidavad::filesupport::ToNativePath(inFile.FullPath()), error);
    for (const auto& entry : std::filesystem::directory_iterator(path.parent_path(), error)) {
        const std::filesystem::path& other = entry.path();
        if (other.stem() == path.stem() && other != path && other.extension() != ".xmp" && other.extension() != ".pkf")
            return true;
    }
    return static_cast<bool>(error);
}

void DeleteIfThere(File inFile) {
    if (!inFile.Exists()) return;
    try {
        inFile.Delete();
    } catch (const file_exception&) {
        // Nobody is left to tell.
    }
}

/// Under whichever of its names. Its reader may have closed it for the moment, so the system does not know. One that is
/// missing since a crash has no reader, and its name is free.
bool IsReadByDocument(const File& inFile) {
    const afs::SourceFile file = afs::SourceFile::Of(inFile.FullPath());
    for (afs::SourceIndex i = 0; const auto source = afs::AudioFileSystem::GetAudioFileSource(i); ++i) {
        if (source->GetFile().Is(file) && source->HasReader()) return true;
    }
    return false;
}

/// Throws when the file must not be replaced. With its lock held, since who saves or reads its title has it open only
/// for a moment.
void CheckIsUnused(const File& inFile) {
    if (!inFile.Exists()) return;
    if (IsReadByDocument(inFile)) throw file_exception("A document reads the file", EBUSY);
    if (inFile.IsFreeToWrite()) return;
    vidavad::filesupport::OPlatformByteStream(inFile).Close();  // says why, when the file is protected
    throw file_exception("The file is open", EWOULDBLOCK);
}

/// Whoever only looks what is in a file has it open for a moment. Then it is tried again, for a second.
template <class Function>
void TryWhileOpen(const Function& inFunction) {
    constexpr int kTries = 100;
    constexpr std::chrono::milliseconds kPause{10};
    for (int i = 1;; ++i) {
        try {
            return inFunction();
        } catch (const file_exception& error) {
            if (error.GetErrno() != EWOULDBLOCK || i == kTries) throw;
        }
        std::this_thread::sleep_for(kPause);
    }
}

}  // namespace

FileReplacement::FileReplacement(const File& inTarget, const Refusal& inRefusal)
    : FileReplacement(inTarget, inRefusal, inTarget) {}

FileReplacement::FileReplacement(const File& inTarget, const Refusal& inRefusal, const File& inProposal)
    : mTarget(inTarget), mRefusal(inRefusal), mSave(inTarget), mFile(mSave.GetTempFile()) {
    vidavad::filesupport::DeleteLeftoversOfSaves(GetSidecar(mFile));
    const bool isBesideTarget = inProposal.Parent() == mFile.Parent() && !(inProposal == inTarget);
    const bool isSidecarFree = !GetSidecar(inProposal).Exists() && !(GetSidecar(inProposal) == GetSidecar(inTarget));
    if (isBesideTarget && isSidecarFree && TakeName(inProposal))
        mFile = File::Private(inProposal.FullPath());
    else
        TakeName(mFile);
}

FileReplacement::~FileReplacement() {
    if (!mIsCommitted) DeleteIfThere(mFile);
    DeleteIfThere(mSidecar);
    if (mDescriptor >= 0) ::close(mDescriptor);
}

void FileReplacement::Refuse(const vidavad::UTF16String& inText) const {
    throw AsyncOperationException({mRefusal.errorCode, inText});
}

void FileReplacement::CheckFolder() const {
    const vidavad::UTF16String folder = mFile.Parent().FullPath();
    if (!pathutils::IsDirectoryWritable(folder.empty() ? u"." : folder))  // bare names lie in the working folder
        Refuse(vidavad::ZString(mRefusal.textOfFolder) + u" (" + mTarget.FullPath() + u")");
    if (vidavad::filesupport::Dir(mTarget.FullPath()).Exists()) Refuse(vidavad::ZString(kProtectedText));
}

void FileReplacement::CheckIsFree() const {
    afs::AudioFileSystem::FlushRestoredAudio(mTarget.FullPath());
    try {
        TryWhileOpen([this] {
            const xmp::FileLock lock(mTarget, xmp::FileLock::kChange);
            CheckIsUnused(mTarget);
        });
    } catch (const file_exception& error) {
        const bool isInUse = error.GetErrno() == EWOULDBLOCK || error.GetErrno() == EBUSY;
        Refuse(isInUse ? vidavad::ZString(mRefusal.textOfFileInUse) : ExplainError(kProtectedText, error));
    }
}

bool FileReplacement::HasRoomFor(std::int64_t inBytes) const {
    try {
        return vidavad::utility::FileUtils::GetVolumeFreeSpace(mFile.FullPath()) >= static_cast<std::uint64_t>(inBytes);
    } catch (const file_exception&) {
        return true;
    }
}

void FileReplacement::Hold() {
    if (mDescriptor >= 0) ::close(mDescriptor);
    mDescriptor = ::open(vidavad::filesupport::ToNativePath(mFile.FullPath()).c_str(), O_RDONLY | O_CLOEXEC);
}

void FileReplacement::NoteLength(std::int64_t inBytes) {
    constexpr std::int64_t kStep = 8 << 20;
    constexpr off64_t kToTheEnd = 0;
    if (inBytes < mBytesOnWay + kStep || mDescriptor < 0) return;
    ::sync_file_range(mDescriptor, 0, kToTheEnd, SYNC_FILE_RANGE_WRITE);
    mBytesOnWay = inBytes;
}

bool FileReplacement::CopyFrom(const File& inSource, std::size_t inChunkSize, const std::atomic<bool>& inIsCancelled,
                               const std::function<void(float)>& inTellProgress) {
    constexpr float kPercentOfCopy = 99.0f;
    mFile.Create(true);
    Hold();
    const vidavad::filesupport::WorkMark mark(inSource);
    { const xmp::FileLock lock(inSource, xmp::FileLock::kPrepare); }  // whoever just saves its metadata ends first
    vidavad::filesupport::IPlatformByteStream(inSource).Close();      // fails while somebody keeps others out
    // Without a lock: it may be saved over, and this goes on with the old file.
    vidavad::filesupport::IPlatformByteStream source(inSource, vidavad::filesupport::kOpen_Regardless);
    vidavad::filesupport::OPlatformByteStream copy(mFile, vidavad::filesupport::kOpen_Exclusive);
    std::vector<char> chunk(inChunkSize);
    const auto size = static_cast<std::uint64_t>(source.Length());
    for (std::uint64_t copied = 0; copied < size;) {
        if (inIsCancelled) return false;
        zedevirav::ReadingThreads::Instance().GiveWay();
        const std::uint64_t count = std::min<std::uint64_t>(inChunkSize, size - copied);
        source.ReadBlock(chunk.data(), count);
        copy.WriteBlock(chunk.data(), count);
        copied += count;
        NoteLength(static_cast<std::int64_t>(copied));
        inTellProgress(static_cast<float>(copied) * kPercentOfCopy / static_cast<float>(size));
    }
    copy.Close();
    return true;
}

bool FileReplacement::WriteMetadata(const XmpMetadata& inMetadata, std::uint32_t inHandlerID) {
    vidavad::filesupport::ReplacePermit ofNewFile;  // that of the target is still to be used
    const vidavad::filesupport::ReplacePermit::Scope scope(ofNewFile);
    try {
        XmpMetadata::ExtendedErrorInfo error;
        const bool isWritten = inMetadata.WriteToFile(mFile.FullPath(), inHandlerID, &error);
        if (error.isSidecar) mSidecar = GetSidecar(mFile);
        Hold();  // a new file may have taken its name
        return isWritten;
    } catch (...) {
        return false;
    }
}

bool FileReplacement::Commit() {
    mFile.BringToDisk();  // before others wait
    CheckIsFree();        // says who has opened it meanwhile
    TryWhileOpen([this] {
        // Who saves a title writes where it found the old one: there must be no other file by then.
        const xmp::FileLock lock(mTarget, xmp::FileLock::kChange);
        CheckIsUnused(mTarget);
        vidavad::filesupport::ReplaceUnlessOpen(mFile, mTarget);
    });
    mIsCommitted = true;
    return CommitSidecar();
}

void FileReplacement::DropOldSidecar() {
    mDropsOldSidecar = mTarget.Exists() && GetSidecar(mTarget).Exists() && !IsSidecarShared(mTarget);
}

void FileReplacement::TakeSidecarOf(const File& inSource) {
    const File source = GetSidecar(inSource);
    if (source == GetSidecar(mTarget)) return;
    DropOldSidecar();
    // A link came with the song, and could lead to any of the user's files.
    if (!source.Exists() || std::filesystem::is_symlink(vidavad::filesupport::ToNativePath(source.FullPath()))) return;
    vidavad::filesupport::IPlatformByteStream stream(source);
    std::vector<char> bytes(static_cast<std::size_t>(stream.Length()));
    stream.ReadBlock(bytes.data(), bytes.size());
    mSidecar = GetSidecar(mFile);
    mSidecar.Create(true);
    vidavad::filesupport::OPlatformByteStream copy(mSidecar);
    copy.WriteBlock(bytes.data(), bytes.size());
    copy.Close();
}

bool FileReplacement::CommitSidecar() {
    bool isInPlace = true;
    try {
        File old = GetSidecar(mTarget);
        if (!(mSidecar == File())) {
            vidavad::filesupport::DeleteLink(old);
            File(mSidecar).Replace(old);
            mSidecar = File();
        } else if (mDropsOldSidecar && old.Exists()) {
            old.Delete();
        }
    } catch (const file_exception&) {
        isInPlace = false;
    }
    mTargetMark.reset();
    return isInPlace;
}

bool WasChangedWhileRead(const afs::AudioFileSource& inSource) {
    const afs::SourceFile file = inSource.GetFile();
    const auto now = afs::FileMark::Of(file.name);
    return inSource.HasReader() && !file.mark.IsEmpty() && !now.IsEmpty() && file.mark.ToNumbers() != now.ToNumbers();
}

bool WasChangedWhileRead(const File& inFile) {
    bool isChanged = false;
    for (afs::SourceIndex i = 0; const auto source = afs::AudioFileSystem::GetAudioFileSource(i); ++i) {
        if (source->GetFileName() != inFile.FullPath() || !source->HasReader()) continue;
        if (!WasChangedWhileRead(*source)) return false;  // another document may still have the old one
        isChanged = true;
    }
    return isChanged;
}

vidavad::UTF16String NameTarget(vidavad::UTF16String inText, const File& inTarget) {
    const std::size_t name = inText.find(u"~$");
    const std::size_t start = inText.rfind(u'"', name) + 1, end = inText.find(u'"', name);
    if (name == inText.npos || start == 0 || end == inText.npos) return inText;
    return inText.replace(start, end - start, inTarget.FullPath());
}

vidavad::UTF16String ExplainError(const char* inZString, const std::exception& inReason) {
    return vidavad::ZString(inZString) + u" (" + vidavad::utility::UTF8to16(inReason.what()) + u")";
}

}  // namespace vtb
