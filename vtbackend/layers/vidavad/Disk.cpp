#include "vtbackend/layers/vidavad/Disk.h"

#include <fcntl.h>
#include <unistd.h>
#include <atomic>
#include <cerrno>
#include <cstdio>

namespace vidavad::filesupport {

namespace {

std::atomic<Disk*> sDisk{nullptr};
thread_local int tNoDisks = 0;

}  // namespace

int Disk::Create(const char* inPath, int inFlags, mode_t inRights) {
    return ::open(inPath, inFlags | O_WRONLY | O_CREAT | O_CLOEXEC, inRights);
}

ssize_t Disk::Write(int inDescriptor, const void* inBytes, std::size_t inCount, off_t inPosition) {
    return ::pwrite(inDescriptor, inBytes, inCount, inPosition);
}

int Disk::SetLength(int inDescriptor, off_t inLength) {
    return ::ftruncate(inDescriptor, inLength);
}

int Disk::Sync(int inDescriptor) {
    return ::fsync(inDescriptor);
}

int Disk::Rename(const char* inFrom, const char* inTo, IfTaken inIfTaken) {
    if (inIfTaken == IfTaken::kReplace) return ::rename(inFrom, inTo);
    if (::renameat2(AT_FDCWD, inFrom, AT_FDCWD, inTo, RENAME_NOREPLACE) == 0) return 0;
    if (errno != EINVAL && errno != ENOSYS) return -1;
    // The file system doesn't know the flag; a second link refuses a taken name as well.
    return ::link(inFrom, inTo) == 0 ? ::unlink(inFrom) : -1;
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

NoDisk::NoDisk() {
    ++tNoDisks;
}

NoDisk::~NoDisk() {
    --tNoDisks;
}

bool NoDisk::IsAny() {
    return tNoDisks > 0;
}

}  // namespace vidavad::filesupport
