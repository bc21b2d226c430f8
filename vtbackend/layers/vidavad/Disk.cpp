#include "vtbackend/layers/vidavad/Disk.h"

#include "vtbackend/layers/vidavad/FileSupport.Internal.h"

#include <fcntl.h>
#include <unistd.h>
#include <atomic>
#include <cerrno>
#include <cstdio>

namespace vidavad::filesupport {

namespace {

std::atomic<Disk*> sDisk{nullptr};
thread_local int tNoDisks[] = {0, 0};  // by what they allow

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

}  // namespace

int OpenDescriptor(const char* inPath, int inFlags, mode_t inRights) {
    const int descriptor = ::open(inPath, inFlags | O_CLOEXEC, inRights);
    if (descriptor < 0 || descriptor > STDERR_FILENO) return descriptor;
    const int moved = ::fcntl(descriptor, F_DUPFD_CLOEXEC, STDERR_FILENO + 1);
    ::close(descriptor);
    return moved;
}

int Disk::Create(const char* inPath, int inFlags, mode_t inRights) {
    return OpenDescriptor(inPath, inFlags | O_WRONLY | O_CREAT, inRights);
}

int Disk::CreateWithoutName(const char* inFolder) {
    return OpenDescriptor(inFolder, O_WRONLY | O_TMPFILE, kPrivateRights);
}

ssize_t Disk::Write(int inDescriptor, const void* inBytes, std::size_t inCount, off_t inPosition) {
    return ::pwrite(inDescriptor, inBytes, inCount, inPosition);
}

int Disk::SetLength(int inDescriptor, off_t inLength) {
    return ::ftruncate(inDescriptor, inLength);
}

int Disk::MakeHole(int inDescriptor, off_t inPosition, off_t inCount) {
    return ::fallocate(inDescriptor, FALLOC_FL_PUNCH_HOLE | FALLOC_FL_KEEP_SIZE, inPosition, inCount);
}

int Disk::Sync(int inDescriptor) {
    return ::fsync(inDescriptor);
}

int Disk::Rename(const char* inFrom, const char* inTo, IfTaken inIfTaken) {
    if (inIfTaken == IfTaken::kReplace) return ::rename(inFrom, inTo);
    if (::renameat2(AT_FDCWD, inFrom, AT_FDCWD, inTo, RENAME_NOREPLACE) == 0) return 0;
    // Not every file system knows the flag.
    return errno == EINVAL || errno == ENOSYS ? RenameToFreeName(inFrom, inTo) : -1;
}

int Disk::Remove(const char* inPath) {
    return ::unlink(inPath);
}

Disk& Disk::Get() {
    static Disk& system = *new Disk;  // files are closed until the very end of the process
    Disk* const standIn = sDisk;
    return standIn ? *standIn : system;
}

void Disk::Set(Disk* inDisk) {
    sDisk = inDisk;
}

std::atomic<void (*)()> NoDisk::sBreach{nullptr};

NoDisk::NoDisk(Wait inAllowed) : mAllowed(inAllowed) {
    ++tNoDisks[mAllowed];
}

NoDisk::~NoDisk() {
    --tNoDisks[mAllowed];
}

bool NoDisk::IsAllowed(bool inIsForAMoment) {
    return tNoDisks[kNone] == 0 && (inIsForAMoment || tNoDisks[kMoment] == 0);
}

}  // namespace vidavad::filesupport
