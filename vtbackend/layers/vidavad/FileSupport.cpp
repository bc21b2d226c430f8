#include "vtbackend/layers/vidavad/FileSupport.h"

#include "vtbackend/layers/vidavad/FileNames.h"
#include "vtbackend/layers/vidavad/FileSupport.Internal.h"
#include "vtbackend/layers/vidavad/Text.h"

#include <boost/date_time/posix_time/conversion.hpp>

#include <dirent.h>
#include <fcntl.h>
#include <sys/sysmacros.h>
#include <unistd.h>
#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <memory>

namespace vidavad::filesupport {

namespace {

constexpr char16_t kSeparator = utility::FileUtils::kFilePathSeparator;

/// Takes the name before the file gets it, so that nobody else can meanwhile.
int RenameToFreeName(const char* inFrom, const char* inTo) {
    const int taken = OpenDescriptor(inTo, O_WRONLY | O_CREAT | O_EXCL, kPrivateRights);
    if (taken < 0) return -1;
    ::close(taken);
    if (::rename(inFrom, inTo) == 0) return 0;
    const int error = errno;
    ::unlink(inTo);
    errno = error;
    return -1;
}

/// Where the extension of a name begins; its length when there is none.
std::size_t ExtensionStart(const UTF16String& inName) {
    const auto dot = inName.rfind(u'.');
    return dot == UTF16String::npos || dot == 0 ? inName.size() : dot;
}

}  // namespace

int OpenDescriptor(const char* inPath, int inFlags, mode_t inRights) {
    const int descriptor = ::open(inPath, inFlags | O_CLOEXEC, inRights);
    if (descriptor < 0 || descriptor > STDERR_FILENO) return descriptor;
    const int moved = ::fcntl(descriptor, F_DUPFD_CLOEXEC, STDERR_FILENO + 1);
    ::close(descriptor);
    return moved;
}

int QueryStatus(const UTF16String& inPath, struct stat& outStatus) {
    if (inPath.find(u'\0') != UTF16String::npos) return EINVAL;
    return ::stat(ToNativePath(inPath).c_str(), &outStatus) == 0 ? 0 : errno;
}

struct stat StatusOf(const char* inAction, const UTF16String& inPath) {
    struct stat status {};
    if (const int error = QueryStatus(inPath, status)) Fail(inAction, inPath, error);
    return status;
}

bool HasNoWriteBit(const struct stat& inStatus) {
    return (inStatus.st_mode & (S_IWUSR | S_IWGRP | S_IWOTH)) == 0;
}

void RefuseReadOnly(const char* inAction, const UTF16String& inPath) {
    struct stat status {};
    if (QueryStatus(inPath, status) == 0 && HasNoWriteBit(status)) Fail(inAction, inPath, EACCES);
}

void BringToDisk(const UTF16String& inPath, int (*inSync)(int inDescriptor)) {
    const int descriptor = OpenDescriptor(SystemPath("cannot open", inPath).c_str(), O_RDONLY | O_NONBLOCK);
    if (descriptor < 0) Fail("cannot open", inPath, errno);
    const int error = inSync(descriptor);
    ::close(descriptor);
    if (error) Fail("cannot write", inPath, error);
}

int SyncDescriptor(int inDescriptor) {
    const bool isDone = ::fsync(inDescriptor) == 0;
    return isDone || errno == EINVAL || errno == ENOTSUP || errno == ENOSYS ? 0 : errno;
}

File::File(const UTF16String& inPath, int) : mPath(inPath) {}

File::File(const Dir& inFolder, const UTF16String& inName) : mPath(Join(inFolder.FullPath(), inName)) {}

bool File::Exists() const {
    struct stat status {};
    return QueryStatus(mPath, status) == 0 && !S_ISDIR(status.st_mode);
}

File File::Private(const UTF16String& inPath) {
    File file(inPath);
    file.mIsPrivate = true;
    return file;
}

void File::Create(bool inEmptyExisting) {
    const bool isThere = Exists();
    if (isThere && mIsPrivate && !IsOwn()) Fail("cannot create", mPath, EEXIST);
    if (isThere && !inEmptyExisting) return;
    if (isThere) RefuseReadOnly("cannot empty", mPath);
    // A pipe under that name fails, instead of waiting for its reader.
    const int flags = O_WRONLY | O_CREAT | O_NONBLOCK | (mIsPrivate && !isThere ? O_EXCL : 0);
    const int descriptor =
        OpenDescriptor(SystemPath("cannot create", mPath).c_str(), flags, mIsPrivate ? kPrivateRights : 0666);
    if (descriptor < 0) Fail("cannot create", mPath, errno);
    const int error = isThere && ::ftruncate(descriptor, 0) != 0 ? errno : 0;
    ::close(descriptor);
    if (error) Fail("cannot empty", mPath, error);
}

File MadeWhenMissing(File inFile) {
    inFile.Create();
    return inFile;
}

void File::Delete() {
    RefuseReadOnly("cannot delete", mPath);
    if (::unlink(SystemPath("cannot delete", mPath).c_str()) != 0) Fail("cannot delete", mPath, errno);
}

void File::Rename(const UTF16String& inNewName) {
    if (inNewName.empty() || inNewName.find(kSeparator) != UTF16String::npos)
        Fail("cannot rename to", inNewName, EINVAL);
    const auto path = Join(ParentPath(mPath), inNewName);
    if (path == mPath) return;
    const auto from = SystemPath("cannot rename", mPath), to = SystemPath("cannot rename to", path);
    if (::renameat2(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), RENAME_NOREPLACE) != 0) {
        const bool knowsFlag = errno != EINVAL && errno != ENOSYS;  // not every file system does
        if (knowsFlag || RenameToFreeName(from.c_str(), to.c_str()) != 0) Fail("cannot rename", mPath, errno);
    }
    mPath = path;
}

bool File::IsOwn() const {
    struct stat status {};
    return mPath.find(u'\0') == UTF16String::npos && ::lstat(ToNativePath(mPath).c_str(), &status) == 0 &&
           S_ISREG(status.st_mode) && (status.st_uid == ::geteuid() || status.st_uid == TryNewFile(Parent()).owner);
}

/// A new file often gets the number of a deleted one, so the number says when it was made, too.
File::Identity File::GetIdentity() const {
    struct statx status {};
    if (mPath.find(u'\0') != UTF16String::npos ||
        ::statx(AT_FDCWD, ToNativePath(mPath).c_str(), 0, STATX_INO | STATX_BTIME, &status) != 0)
        return {};
    constexpr std::uint64_t kNanoseconds = 1'000'000'000, kMix = 0x9E3779B97F4A7C15;
    const std::uint64_t origin =
        static_cast<std::uint64_t>(status.stx_btime.tv_sec) * kNanoseconds + status.stx_btime.tv_nsec;
    return {makedev(status.stx_dev_major, status.stx_dev_minor), status.stx_ino + origin * kMix};
}

void File::BringToDisk() const {
    filesupport::BringToDisk(mPath);
}

void File::BringNameToDisk() const {
    const UTF16String folder = Parent().FullPath();
    try {
        filesupport::BringToDisk(folder.empty() ? u"." : folder);
    } catch (const file_exception& error) {
        if (error.GetErrno() != EACCES) throw;
        const auto syncDrive = [](int inDescriptor) { return ::syncfs(inDescriptor) == 0 ? 0 : errno; };
        filesupport::BringToDisk(mPath, syncDrive);
    }
}

bool File::MakeHole(std::int64_t inPosition, std::int64_t inCount) const {
    const int descriptor = OpenDescriptor(SystemPath("cannot open", mPath).c_str(), O_WRONLY | O_NONBLOCK);
    if (descriptor < 0) return false;
    const bool isDone = ::fallocate(descriptor, FALLOC_FL_PUNCH_HOLE | FALLOC_FL_KEEP_SIZE, inPosition, inCount) == 0;
    ::close(descriptor);
    return isDone;
}

std::int64_t File::SizeOnDisk() const {
    constexpr std::int64_t kUnit = 512;  // whatever the disk's own is
    const struct stat status = StatusOf("cannot measure", mPath);
    return std::min<std::int64_t>(status.st_size, status.st_blocks * kUnit);
}

std::int64_t File::Size() const {
    return StatusOf("cannot measure", mPath).st_size;
}

boost::posix_time::ptime File::Modified() const {
    constexpr std::int64_t kYear1400 = -17987443200, kEndOfYear9999 = 253402300799;  // where the calendar of ptime ends
    const auto time = StatusOf("cannot read the date of", mPath).st_mtim;
    return boost::posix_time::from_time_t(std::clamp<std::int64_t>(time.tv_sec, kYear1400, kEndOfYear9999)) +
           boost::posix_time::microseconds(time.tv_nsec / 1000);
}

bool File::IsReadOnly() const {
    return HasNoWriteBit(StatusOf("cannot read the permissions of", mPath));
}

UTF16String File::FullPath() const {
    return mPath;
}

UTF16String File::GetName() const {
    return LastName(mPath);
}

UTF16String File::GetTitle() const {
    const auto name = GetName();
    return name.substr(0, ExtensionStart(name));
}

UTF16String File::GetExtension() const {
    const auto name = GetName();
    return name.substr(ExtensionStart(name));
}

Dir File::Parent() const {
    return Dir(ParentPath(mPath));
}

Dir::Dir(const UTF16String& inPath, int) : mPath(inPath) {
    while (mPath.size() > 1 && mPath.back() == kSeparator) mPath.pop_back();
}

Dir::Dir(const Dir& inParent, const UTF16String& inName) : Dir(Join(inParent.mPath, inName)) {}

Dir Dir::AppDir() {
    return commondirs::Get(commondirs::kAppDir);
}

bool Dir::Exists() const {
    struct stat status {};
    return QueryStatus(mPath, status) == 0 && S_ISDIR(status.st_mode);
}

void Dir::Create() {
    if (::mkdir(SystemPath("cannot create", mPath).c_str(), 0777) != 0) Fail("cannot create", mPath, errno);
}

void Dir::Delete() {
    if (::rmdir(SystemPath("cannot delete", mPath).c_str()) != 0) Fail("cannot delete", mPath, errno);
}

UTF16String Dir::FullPath() const {
    return mPath;
}

UTF16String Dir::GetName() const {
    return LastName(mPath);
}

Dir Dir::Parent() const {
    return Dir(ParentPath(mPath));
}

bool Dir::IsTopLevel() const {
    return ParentPath(mPath) == mPath;
}

namespace {

/// The entries of a folder that exist as T, a File or a Dir, sorted by name.
template <class T>
std::vector<T> ListFolder(const Dir& inFolder) {
    const auto path = inFolder.FullPath();
    const std::unique_ptr<DIR, int (*)(DIR*)> folder(::opendir(SystemPath("cannot list", path).c_str()), ::closedir);
    if (!folder) Fail("cannot list", path, errno);
    std::vector<UTF16String> names;
    errno = 0;
    while (const dirent* entry = ::readdir(folder.get())) {
        const UTF8String name = entry->d_name;
        if (name != "." && name != "..") names.push_back(FromNativePath(name));
        errno = 0;
    }
    if (errno) Fail("cannot list", path, errno);
    std::sort(names.begin(), names.end());
    std::vector<T> entries;
    for (const auto& name : names) {
        T entry(inFolder, name);
        if (entry.Exists()) entries.push_back(std::move(entry));
    }
    return entries;
}

}  // namespace

std::vector<File> Dir::GetFiles() const {
    return ListFolder<File>(*this);
}

std::vector<Dir> Dir::GetDirs() const {
    return ListFolder<Dir>(*this);
}

}  // namespace vidavad::filesupport
