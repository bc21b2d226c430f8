#include "vtbackend/layers/vidavad/FileSupport.h"

#include "vtbackend/layers/vidavad/LibraryFiles.h"
#include "vtbackend/layers/vidavad/Text.h"

#include <boost/date_time/posix_time/conversion.hpp>
#include <boost/nowide/utf/utf.hpp>

#include <dirent.h>
#include <fcntl.h>
#include <linux/magic.h>
#include <pwd.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <sys/statfs.h>
#include <sys/statvfs.h>
#include <unistd.h>
#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <iterator>
#include <memory>
#include <mutex>
#include <utility>

namespace vidavad::filesupport {

namespace {

using utility::FileUtils;
constexpr char16_t kSeparator = FileUtils::kFilePathSeparator;

[[noreturn]] void Fail(const UTF8String& inWhat, int inErrno) {
    throw file_exception(inWhat + ": " + std::strerror(inErrno), inErrno);
}

[[noreturn]] void Fail(const char* inAction, const UTF16String& inPath, int inErrno) {
    Fail(UTF8String(inAction) + " \"" + utility::UTF16to8(inPath) + '"', inErrno);
}

/// The path as the system calls take it. A zero inside would cut it short and name another file.
UTF8String SystemPath(const char* inAction, const UTF16String& inPath) {
    if (inPath.find(u'\0') != UTF16String::npos) Fail(inAction, inPath, EINVAL);
    return ToNativePath(inPath);
}

/// 0 or the error; never throws.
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

/// The system lets a file without write permission be deleted, replaced and, for some users, written. People who
/// protect a file expect that nothing here does.
void RefuseReadOnly(const char* inAction, const UTF16String& inPath) {
    struct stat status {};
    if (QueryStatus(inPath, status) == 0 && HasNoWriteBit(status)) Fail(inAction, inPath, EACCES);
}

UTF16String ParentPath(const UTF16String& inPath) {
    const auto separator = inPath.rfind(kSeparator);
    if (separator == UTF16String::npos) return {};
    const auto end = inPath.find_last_not_of(kSeparator, separator);
    return end == UTF16String::npos ? UTF16String(1, kSeparator) : inPath.substr(0, end + 1);
}

UTF16String LastName(const UTF16String& inPath) {
    return inPath.substr(inPath.rfind(kSeparator) + 1);
}

UTF16String Join(const UTF16String& inFolder, const UTF16String& inName) {
    if (inFolder.empty() || inFolder.back() == kSeparator) return inFolder + inName;
    return inFolder + kSeparator + inName;
}

/// Where the extension of a name begins; its length when there is none.
std::size_t ExtensionStart(const UTF16String& inName) {
    const auto dot = inName.rfind(u'.');
    return dot == UTF16String::npos || dot == 0 ? inName.size() : dot;
}

/// Fails with EEXIST when the new name is taken, where rename alone would destroy that file.
int RenameToFreeName(const UTF8String& inFrom, const UTF8String& inTo) {
    if (::renameat2(AT_FDCWD, inFrom.c_str(), AT_FDCWD, inTo.c_str(), RENAME_NOREPLACE) == 0) return 0;
    if (errno != EINVAL && errno != ENOSYS) return errno;
    // The file system doesn't know the flag; a second link refuses a taken name as well.
    if (::link(inFrom.c_str(), inTo.c_str()) != 0) return errno;
    return ::unlink(inFrom.c_str()) == 0 ? 0 : errno;
}

/// Without this a power failure soon after a rename can leave the new name on an empty file.
void BringToDisk(const UTF16String& inPath, const UTF8String& inSystemPath) {
    const int descriptor = ::open(inSystemPath.c_str(), O_RDONLY | O_CLOEXEC);
    if (descriptor < 0) Fail("cannot open", inPath, errno);
    const int error = ::fsync(descriptor) == 0 || errno == EINVAL ? 0 : errno;
    ::close(descriptor);
    if (error) Fail("cannot write", inPath, error);
}

}  // namespace

File::File(const UTF16String& inPath, int) : mPath(inPath) {}

File::File(const Dir& inFolder, const UTF16String& inName) : mPath(Join(inFolder.FullPath(), inName)) {}

bool File::Exists() const {
    struct stat status {};
    return QueryStatus(mPath, status) == 0 && !S_ISDIR(status.st_mode);
}

void File::Create(bool inEmptyExisting) {
    if (Exists()) {
        if (!inEmptyExisting) return;
        RefuseReadOnly("cannot empty", mPath);
    }
    const int flags = O_WRONLY | O_CREAT | O_CLOEXEC | (inEmptyExisting ? O_TRUNC : 0);
    const int descriptor = ::open(SystemPath("cannot create", mPath).c_str(), flags, 0666);
    if (descriptor < 0) Fail("cannot create", mPath, errno);
    ::close(descriptor);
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
    if (const int error = RenameToFreeName(SystemPath("cannot rename", mPath), SystemPath("cannot rename to", path)))
        Fail("cannot rename", mPath, error);
    mPath = path;
}

void File::Replace(const File& inTarget) {
    RefuseReadOnly("cannot replace", inTarget.mPath);
    const auto source = SystemPath("cannot rename", mPath);
    const auto target = SystemPath("cannot replace", inTarget.mPath);
    BringToDisk(mPath, source);
    if (::rename(source.c_str(), target.c_str()) != 0) Fail("cannot replace", inTarget.mPath, errno);
    mPath = inTarget.mPath;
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

namespace commondirs {

namespace {

struct Overrides {
    std::mutex lock;
    Dir folders[kResourcesDir + 1];
};

/// Made on first use and never destroyed: other static objects ask for folders while the process ends.
Overrides& GetOverrides() {
    static auto* overrides = new Overrides;
    return *overrides;
}

Dir ProgramDir() {
    UTF8String path(4096, '\0');
    const auto length = ::readlink("/proc/self/exe", path.data(), path.size());
    if (length < 0) Fail("cannot find the program's folder", errno);
    path.resize(static_cast<std::size_t>(length));
    return File(FromNativePath(path)).Parent();
}

Dir HomeCacheDir() {
    const char* cache = std::getenv("XDG_CACHE_HOME");
    if (cache && cache[0] == '/') return Dir(FromNativePath(cache));
    const char* home = std::getenv("HOME");
    if (!home || !*home) {
        const passwd* user = ::getpwuid(::getuid());
        home = user ? user->pw_dir : "/tmp";
    }
    return Dir(Dir(FromNativePath(home)), u".cache");
}

}  // namespace

Dir Get(Kind inKind) {
    {
        auto& overrides = GetOverrides();
        std::lock_guard lock(overrides.lock);
        if (!overrides.folders[inKind].FullPath().empty()) return overrides.folders[inKind];
    }
    switch (inKind) {
        case kAppDir:
            return ProgramDir();
        case kUserCacheDir:
            return HomeCacheDir();
        case kPluginsDir:
            return BesideProgramOrLibrary(u"Plug-Ins");
        case kResourcesDir:
            return BesideProgramOrLibrary(u"Resources");
    }
    return {};
}

void Set(Kind inKind, const Dir& inFolder) {
    auto& overrides = GetOverrides();
    std::lock_guard lock(overrides.lock);
    overrides.folders[inKind] = inFolder;
}

Dir UserCacheDir() {
    return Get(kUserCacheDir);
}
Dir PluginsDir() {
    return Get(kPluginsDir);
}
Dir ResourcesDir() {
    return Get(kResourcesDir);
}

}  // namespace commondirs

namespace {

constexpr std::uint64_t kMostBytesPerCall = 0x7ffff000;  // the system moves no more at once

/// Takes the lock that stands for "in use"; file systems without locks are used without.
int LockWithoutWaiting(int inDescriptor, bool inExclusive) {
    const bool taken = ::flock(inDescriptor, (inExclusive ? LOCK_EX : LOCK_SH) | LOCK_NB) == 0;
    return !taken && errno == EWOULDBLOCK ? EWOULDBLOCK : 0;
}

int OpenStream(const File& inFile, int inMode, bool inExclusive) {
    const auto path = inFile.FullPath();
    const int descriptor = ::open(SystemPath("cannot open", path).c_str(), inMode | O_CLOEXEC);
    if (descriptor < 0) Fail("cannot open", path, errno);
    struct stat status {};
    int error = ::fstat(descriptor, &status) == 0 ? 0 : errno;
    if (!error && S_ISDIR(status.st_mode)) error = EISDIR;
    if (!error) error = LockWithoutWaiting(descriptor, inExclusive);
    if (error) {
        ::close(descriptor);
        Fail("cannot open", path, error);
    }
    return descriptor;
}

std::int64_t StreamLength(int inDescriptor) {
    struct stat status {};
    if (::fstat(inDescriptor, &status) != 0) Fail("cannot measure a file", errno);
    return status.st_size;
}

/// Streams keep their own positions: moving one costs no call of the system.
std::int64_t CheckPosition(std::int64_t inPosition) {
    if (inPosition < 0) Fail("cannot move in a file", EINVAL);
    return inPosition;
}

void CloseStream(int& ioDescriptor) {
    if (ioDescriptor < 0) return;
    const int descriptor = std::exchange(ioDescriptor, -1);
    // An interrupted close has closed the file too.
    if (::close(descriptor) != 0 && errno != EINTR) Fail("cannot finish a file", errno);
}

}  // namespace

IPlatformByteStream::IPlatformByteStream(const File& inFile, std::uint32_t)
    : mDescriptor(OpenStream(inFile, O_RDONLY, false)) {}

IPlatformByteStream::~IPlatformByteStream() {
    if (mDescriptor >= 0) ::close(mDescriptor);
}

void IPlatformByteStream::ReadBlock(void* outBytes, std::uint64_t inCount) {
    auto* bytes = static_cast<char*>(outBytes);
    while (inCount > 0) {
        const auto count = ::pread(mDescriptor, bytes, std::min(inCount, kMostBytesPerCall), mPosition);
        if (count < 0 && errno == EINTR) continue;
        if (count < 0) Fail("cannot read a file", errno);
        if (count == 0) Fail("a file ends too early", ENODATA);
        bytes += count;
        mPosition += count;
        inCount -= static_cast<std::uint64_t>(count);
    }
}

std::int64_t IPlatformByteStream::Length() const {
    return StreamLength(mDescriptor);
}
std::int64_t IPlatformByteStream::CurPos() const {
    return mPosition;
}
void IPlatformByteStream::CurPos(std::int64_t inPosition) {
    mPosition = CheckPosition(inPosition);
}
void IPlatformByteStream::Close() {
    CloseStream(mDescriptor);
}

OPlatformByteStream::OPlatformByteStream(const File& inFile, std::uint32_t inFlags) {
    RefuseReadOnly("cannot write", inFile.FullPath());
    mDescriptor = OpenStream(inFile, O_WRONLY, (inFlags & kOpen_Exclusive) != 0);
}

OPlatformByteStream::~OPlatformByteStream() {
    if (mDescriptor >= 0) ::close(mDescriptor);
}

void OPlatformByteStream::WriteBlock(const void* inBytes, std::uint64_t inCount) {
    const auto* bytes = static_cast<const char*>(inBytes);
    while (inCount > 0) {
        const auto count = ::pwrite(mDescriptor, bytes, std::min(inCount, kMostBytesPerCall), mPosition);
        if (count < 0 && errno == EINTR) continue;
        if (count < 0) Fail("cannot write a file", errno);
        bytes += count;
        mPosition += count;
        inCount -= static_cast<std::uint64_t>(count);
    }
}

std::int64_t OPlatformByteStream::Length() const {
    return StreamLength(mDescriptor);
}
void OPlatformByteStream::SetLength(std::int64_t inLength) {
    if (::ftruncate(mDescriptor, inLength) != 0) Fail("cannot cut a file", errno);
}
std::int64_t OPlatformByteStream::CurPos() const {
    return mPosition;
}
void OPlatformByteStream::CurPos(std::int64_t inPosition) {
    mPosition = CheckPosition(inPosition);
}
void OPlatformByteStream::Close() {
    CloseStream(mDescriptor);
}

BufferedByteStream::BufferedByteStream(OPlatformByteStream& inStream, std::size_t inBufferSize, std::size_t inBlockSize)
    : mStream(inStream), mBlockSize(std::max<std::size_t>(inBlockSize, 1)), mStart(inStream.CurPos()) {
    mBuffer.resize(std::max(inBufferSize, mBlockSize));
}

BufferedByteStream::~BufferedByteStream() {
    try {
        Flush();
    } catch (const file_exception&) {
        // Whoever wants to know calls Flush.
    }
}

void BufferedByteStream::WriteBlock(const void* inBytes, std::uint64_t inCount) {
    const auto* bytes = static_cast<const char*>(inBytes);
    while (inCount > 0) {
        const auto count = static_cast<std::size_t>(std::min<std::uint64_t>(inCount, mBuffer.size() - mFilled));
        std::copy_n(bytes, count, mBuffer.begin() + static_cast<std::ptrdiff_t>(mFilled));
        mFilled += count;
        bytes += count;
        inCount -= count;
        if (mFilled == mBuffer.size()) WriteOut(WholeBlocks());
    }
}

std::int64_t BufferedByteStream::CurPos() const {
    return mStart + static_cast<std::int64_t>(mFilled);
}

void BufferedByteStream::CurPos(std::int64_t inPosition) {
    Flush();
    mStream.CurPos(inPosition);
    mStart = inPosition;
}

void BufferedByteStream::Flush() {
    WriteOut(mFilled);
}

/// How many of the held bytes end at a block border of the file, so that the next write starts on one.
std::size_t BufferedByteStream::WholeBlocks() const {
    const auto beyondBorder = static_cast<std::size_t>(CurPos()) % mBlockSize;
    return beyondBorder < mFilled ? mFilled - beyondBorder : mFilled;
}

void BufferedByteStream::WriteOut(std::size_t inCount) {
    const auto held = std::exchange(mFilled, 0);  // after a failure nothing is written twice
    try {
        mStream.WriteBlock(mBuffer.data(), inCount);
    } catch (const file_exception&) {
        mStream.CurPos(mStart);  // a full disk takes a part of them, and the next write belongs here
        throw;
    }
    mStart += static_cast<std::int64_t>(inCount);
    std::copy(mBuffer.begin() + static_cast<std::ptrdiff_t>(inCount),
              mBuffer.begin() + static_cast<std::ptrdiff_t>(held), mBuffer.begin());
    mFilled = held - inCount;
}

SafeSave::SafeSave(const File& inTarget)
    : mTarget(inTarget),
      mTemporary(inTarget.Parent(), u"~$" + utility::Guid::CreateUnique().AsString() + inTarget.GetExtension()) {}

SafeSave::~SafeSave() {
    if (mCommitted || !mTemporary.Exists()) return;
    try {
        mTemporary.Delete();
    } catch (const file_exception&) {
        // Nobody is left to tell; the name shows that the file is a temporary one.
    }
}

const File& SafeSave::GetTempFile() const {
    return mTemporary;
}

void SafeSave::Commit() {
    File(mTemporary).Replace(mTarget);
    mCommitted = true;
}

}  // namespace vidavad::filesupport

namespace vidavad::filesupport {

namespace {

using boost::nowide::utf::utf_traits;

bool IsCodePoint(boost::nowide::utf::code_point inDecoded) {
    return inDecoded != boost::nowide::utf::illegal && inDecoded != boost::nowide::utf::incomplete;
}

// The units that stand for the bytes 80 to FF where these are not part of valid UTF-8. Bytes below 80 always are, so
// no unit can smuggle in a separator or a zero.
constexpr char16_t kByteUnits = 0xDC00, kFirstByteUnit = 0xDC80, kLastByteUnit = 0xDCFF;

void AppendSurrogate(char16_t inUnit, UTF8String& ioPath) {
    ioPath += static_cast<char>(0xE0 | (inUnit >> 12));
    ioPath += static_cast<char>(0x80 | ((inUnit >> 6) & 0x3F));
    ioPath += static_cast<char>(0x80 | (inUnit & 0x3F));
}

}  // namespace

UTF8String ToNativePath(const UTF16String& inPath) {
    UTF8String path;
    path.reserve(inPath.size());
    for (auto unit = inPath.begin(); unit != inPath.end();) {
        auto next = unit;
        const auto code = utf_traits<char16_t>::decode(next, inPath.end());
        if (IsCodePoint(code)) {
            utf_traits<char>::encode(code, std::back_inserter(path));
            unit = next;
            continue;
        }
        if (*unit >= kFirstByteUnit && *unit <= kLastByteUnit) {
            path += static_cast<char>(*unit - kByteUnits);
        } else {
            AppendSurrogate(*unit, path);
        }
        ++unit;
    }
    return path;
}

UTF16String FromNativePath(const UTF8String& inPath) {
    UTF16String path;
    path.reserve(inPath.size());
    for (auto byte = inPath.begin(); byte != inPath.end();) {
        auto next = byte;
        const auto code = utf_traits<char>::decode(next, inPath.end());
        if (IsCodePoint(code)) {
            utf_traits<char16_t>::encode(code, std::back_inserter(path));
            byte = next;
        } else {
            path += static_cast<char16_t>(kByteUnits + static_cast<unsigned char>(*byte));
            ++byte;
        }
    }
    return path;
}

}  // namespace vidavad::filesupport

namespace vidavad::utility {

using namespace filesupport;

namespace {

struct VolumeQuery {
    std::mutex lock;
    std::function<FileUtils::Volume(const UTF16String&)> function;
};

VolumeQuery& GetVolumeQuery() {
    static auto* query = new VolumeQuery;
    return *query;
}

/// The path without links, or that of the nearest folder above it that exists: a file still to be written lies there.
UTF8String NearestExistingPath(const UTF16String& inPath) {
    if (inPath.empty()) Fail("cannot find the volume of", inPath, ENOENT);
    for (auto path = inPath;; path = ParentPath(path)) {
        const auto systemPath = path.empty() ? UTF8String(".") : SystemPath("cannot find the volume of", path);
        const std::unique_ptr<char, void (*)(void*)> resolved(::realpath(systemPath.c_str(), nullptr), std::free);
        if (resolved) return resolved.get();
        if ((errno != ENOENT && errno != ENOTDIR) || path.empty()) Fail("cannot find the volume of", inPath, errno);
    }
}

UTF16String MountPoint(const UTF8String& inResolvedPath) {
    auto path = FromNativePath(inResolvedPath);
    const auto device = StatusOf("cannot find the volume of", path).st_dev;
    for (auto parent = ParentPath(path); parent != path; parent = ParentPath(path)) {
        if (StatusOf("cannot find the volume of", parent).st_dev != device) break;
        path = parent;
    }
    return Join(path, {});
}

bool IsRemoteFileSystem(const UTF8String& inPath) {
    constexpr std::uint32_t kCifs = 0xFF534D42, kSmb2 = 0xFE534D42, kCeph = 0x00C36400;
    struct statfs system {};
    if (::statfs(inPath.c_str(), &system) != 0) return false;
    switch (static_cast<std::uint32_t>(system.f_type)) {
        case NFS_SUPER_MAGIC:
        case SMB_SUPER_MAGIC:
        case kCifs:
        case kSmb2:
        case kCeph:
        case CODA_SUPER_MAGIC:
        case AFS_SUPER_MAGIC:
        case NCP_SUPER_MAGIC:
        case V9FS_MAGIC:
            return true;
        default:
            return false;
    }
}

}  // namespace

UTF16String FileUtils::UniqueFileName(const UTF16String& inPath) {
    const File file(inPath);
    const Dir folder = file.Parent();
    auto path = inPath;
    for (std::uint32_t number = 2; File(path).Exists() || Dir(path).Exists(); ++number) {
        const auto counter = u" " + AsciiToUTF16(std::to_string(number));
        path = File(folder, file.GetTitle() + counter + file.GetExtension()).FullPath();
    }
    return path;
}

std::uint64_t FileUtils::GetVolumeFreeSpace(const UTF16String& inPath) {
    return GetVolume(inPath).free;
}

std::uint64_t FileUtils::GetVolumeSize(const UTF16String& inPath) {
    return GetVolume(inPath).size;
}

FileUtils::Volume FileUtils::GetVolume(const UTF16String& inPath) {
    std::function<Volume(const UTF16String&)> query;
    {
        auto& current = GetVolumeQuery();
        std::lock_guard lock(current.lock);
        query = current.function;
    }
    return query ? query(inPath) : GetRealVolume(inPath);
}

FileUtils::Volume FileUtils::GetRealVolume(const UTF16String& inPath) {
    const auto path = NearestExistingPath(inPath);
    struct statvfs space {};
    if (::statvfs(path.c_str(), &space) != 0) Fail("cannot measure the volume of", inPath, errno);
    return {MountPoint(path), std::uint64_t{space.f_blocks} * space.f_frsize,
            std::uint64_t{space.f_bavail} * space.f_frsize, IsRemoteFileSystem(path)};
}

void FileUtils::SetVolumeQuery(std::function<Volume(const UTF16String&)> inQuery) {
    auto& current = GetVolumeQuery();
    std::lock_guard lock(current.lock);
    current.function = std::move(inQuery);
}

}  // namespace vidavad::utility
