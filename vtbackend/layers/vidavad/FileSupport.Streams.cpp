// Byte streams.
#include "vtbackend/layers/vidavad/FileNames.h"
#include "vtbackend/layers/vidavad/FileSupport.Internal.h"

#include <fcntl.h>
#include <sys/uio.h>
#include <unistd.h>
#include <algorithm>
#include <cerrno>
#include <filesystem>
#include <string>
#include <utility>

namespace vidavad::filesupport {

namespace {

constexpr std::uint64_t kMostBytesPerCall = 0x7ffff000;  // the system moves no more at once

/// Stands for "in use". It lies behind all data, so that a file system which enforces locks keeps nobody from these.
struct flock MakeLock(short inType) {
    struct flock lock {};
    lock.l_type = inType;
    lock.l_whence = SEEK_SET;
    lock.l_start = off_t{1} << 62;
    lock.l_len = 1;
    return lock;
}

/// File systems without locks are used without.
int LockWithoutWaiting(int inDescriptor, bool inExclusive) {
    struct flock lock = MakeLock(inExclusive ? F_WRLCK : F_RDLCK);
    const bool isTaken = ::fcntl(inDescriptor, F_OFD_SETLK, &lock) == 0;
    return !isTaken && (errno == EAGAIN || errno == EACCES) ? EWOULDBLOCK : 0;
}

int CheckKind(const struct stat& inStatus) {
    if (S_ISDIR(inStatus.st_mode)) return EISDIR;
    return S_ISREG(inStatus.st_mode) ? 0 : EINVAL;
}

/// -1: others deleted it, or saved another over it, before it was locked.
int TryToOpenStream(const File& inFile, int inMode, std::uint32_t inFlags) {
    const auto path = inFile.FullPath();
    const auto systemPath = SystemPath("cannot open", path);
    // Before it is opened, because that alone waits for the other end of a pipe, and starts some devices.
    const struct stat named = StatusOf("cannot open", path);
    if (inMode == O_RDWR && HasNoWriteBit(named)) Fail("cannot write", path, EACCES);
    if (const int error = CheckKind(named)) Fail("cannot open", path, error);
    int descriptor = OpenDescriptor(systemPath.c_str(), inMode);
    // A lock that is shared asks for the right to read. Who has none writes without it.
    if (descriptor < 0 && errno == EACCES && inMode == O_RDWR)
        descriptor = OpenDescriptor(systemPath.c_str(), O_WRONLY);
    if (descriptor < 0) Fail("cannot open", path, errno);
    const bool isLocked = (inFlags & kOpen_Regardless) == 0;
    int error = isLocked ? LockWithoutWaiting(descriptor, (inFlags & kOpen_Exclusive) != 0) : 0;
    struct stat open {};
    if (!error) error = ::fstat(descriptor, &open) == 0 ? CheckKind(open) : errno;
    const bool hasLostName = named.st_nlink > 0 && open.st_nlink == 0;
    if (!error && !hasLostName) return descriptor;
    ::close(descriptor);
    if (error) Fail("cannot open", path, error);
    return -1;
}

int OpenStream(const File& inFile, int inMode, std::uint32_t inFlags) {
    constexpr int kMostTries = 100;
    for (int i = 0; i < kMostTries; ++i)
        if (const int descriptor = TryToOpenStream(inFile, inMode, inFlags); descriptor >= 0) return descriptor;
    Fail("cannot open", inFile.FullPath(), ENOENT);
}

}  // namespace

bool File::IsFreeToWrite() const {
    struct stat status {};
    if (QueryStatus(mPath, status) != 0 || CheckKind(status) != 0 || HasNoWriteBit(status)) return false;
    const int descriptor = OpenDescriptor(ToNativePath(mPath).c_str(), O_WRONLY | O_NONBLOCK);
    if (descriptor < 0) return false;
    struct flock lock = MakeLock(F_WRLCK);
    const bool isFree = ::fcntl(descriptor, F_OFD_GETLK, &lock) != 0 || lock.l_type == F_UNLCK;
    ::close(descriptor);
    return isFree;
}

PlatformByteStream::PlatformByteStream(const File& inFile, int inMode, std::uint32_t inFlags)
    : mFile(inFile), mDescriptor(OpenStream(inFile, inMode, inFlags)) {}

PlatformByteStream::~PlatformByteStream() {
    if (mDescriptor >= 0) ::close(mDescriptor);
}

std::int64_t PlatformByteStream::Length() const {
    struct stat status {};
    if (::fstat(mDescriptor, &status) != 0) Fail("cannot measure", mFile.FullPath(), errno);
    return status.st_size;
}

void PlatformByteStream::CurPos(std::int64_t inPosition) {
    if (inPosition < 0) Fail("cannot move in", mFile.FullPath(), EINVAL);
    mPosition = inPosition;
}

void PlatformByteStream::Close() {
    if (mDescriptor < 0) return;
    // An interrupted close has closed the file too.
    if (::close(std::exchange(mDescriptor, -1)) != 0 && errno != EINTR) Fail("cannot finish", mFile.FullPath(), errno);
}

IPlatformByteStream::IPlatformByteStream(const File& inFile, std::uint32_t inFlags)
    : PlatformByteStream(inFile, O_RDONLY, inFlags & kOpen_Regardless) {}

constexpr char16_t kHandles[] = u"/proc/self/fd";

/// A deleted one on a network drive gets a name of the system's, and goes with its last stream.
bool HasName(const File& inOpenFile) {
    return !(inOpenFile.Parent() == Dir(kHandles)) && !inOpenFile.GetName().starts_with(u".nfs");
}

File IPlatformByteStream::GetFile() const {
    const std::filesystem::path handle = std::filesystem::path(kHandles) / std::to_string(mDescriptor);
    std::error_code error;
    const std::filesystem::path name = std::filesystem::read_symlink(handle, error);
    struct stat open {
    }, named{};
    const bool isNamed = !error && ::fstat(mDescriptor, &open) == 0 && ::stat(name.c_str(), &named) == 0 &&
                         open.st_dev == named.st_dev && open.st_ino == named.st_ino;
    return File(FromNativePath((isNamed ? name : handle).string()));
}

void IPlatformByteStream::ReadBlock(void* outBytes, std::uint64_t inCount) {
    auto* bytes = static_cast<char*>(outBytes);
    while (inCount > 0) {
        const auto count = ::pread(mDescriptor, bytes, std::min(inCount, kMostBytesPerCall), mPosition);
        if (count < 0 && errno == EINTR) continue;
        if (count < 0) Fail("cannot read", mFile.FullPath(), errno);
        if (count == 0) Fail("cannot read beyond the end of", mFile.FullPath(), ENODATA);
        bytes += count;
        mPosition += count;
        inCount -= static_cast<std::uint64_t>(count);
    }
}

bool IPlatformByteStream::ReadFromMemory(std::int64_t inPosition, void* outBytes, std::size_t inCount) const {
    const iovec target{outBytes, inCount};
    return ::preadv2(mDescriptor, &target, 1, inPosition, RWF_NOWAIT) == static_cast<ssize_t>(inCount);
}

OPlatformByteStream::OPlatformByteStream(const File& inFile, std::uint32_t inFlags)
    : PlatformByteStream(inFile, O_RDWR, inFlags) {}

void OPlatformByteStream::WriteBlock(const void* inBytes, std::uint64_t inCount) {
    const auto* bytes = static_cast<const char*>(inBytes);
    while (inCount > 0) {
        const auto count = ::pwrite(mDescriptor, bytes, std::min(inCount, kMostBytesPerCall), mPosition);
        if (count < 0 && errno == EINTR) continue;
        if (count < 0) Fail("cannot write", mFile.FullPath(), errno);
        bytes += count;
        mPosition += count;
        inCount -= static_cast<std::uint64_t>(count);
    }
}

void OPlatformByteStream::SetLength(std::int64_t inLength) {
    if (::ftruncate(mDescriptor, inLength) != 0) Fail("cannot change the length of", mFile.FullPath(), errno);
}

void OPlatformByteStream::BringToDisk() {
    if (const int error = SyncDescriptor(mDescriptor)) Fail("cannot write", mFile.FullPath(), error);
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
}  // namespace vidavad::filesupport
