/*
 * Lets a test put a Disk of its own in the place of the system's file calls. A Call looks up the
 * current one and counts itself for as long as it lives, and Set(nullptr) waits for that count to
 * reach zero. The methods here are the plain behaviour, to which a derived disk can hand on.
 */
#include "support/Disk.h"

#include <fcntl.h>
#include <unistd.h>
#include <atomic>
#include <cstdio>
#include <thread>

namespace test {

namespace {

std::atomic<Disk*> sDisk{nullptr};
std::atomic<int> sCalls{0};
thread_local bool tIsSystemsTurn = false;

// While the flag is up, a Call made on this thread finds nobody, so the real call goes to the
// system and does not come back to the disk that made it.
template <class Call>
auto AskSystem(const Call& inCall) {
    tIsSystemsTurn = true;
    const auto result = inCall();
    tIsSystemsTurn = false;
    return result;
}

}  // namespace

int Disk::Create(const char* inPath, int inFlags, mode_t inRights) {
    return AskSystem([&] { return ::open(inPath, inFlags, inRights); });
}

int Disk::CreateWithoutName(const char* inFolder) {
    return AskSystem([&] { return ::open(inFolder, O_WRONLY | O_TMPFILE | O_CLOEXEC, 0600); });
}

ssize_t Disk::Write(int inDescriptor, const void* inBytes, std::size_t inCount, off_t inPosition) {
    return AskSystem([&] { return ::pwrite(inDescriptor, inBytes, inCount, inPosition); });
}

int Disk::SetLength(int inDescriptor, off_t inLength) {
    return AskSystem([&] { return ::ftruncate(inDescriptor, inLength); });
}

int Disk::Sync(int inDescriptor) {
    return AskSystem([&] { return ::fsync(inDescriptor); });
}

int Disk::Rename(const char* inFrom, const char* inTo, IfTaken inIfTaken) {
    return AskSystem([&] {
        // RENAME_NOREPLACE makes the check and the renaming one step: if the name is taken, the
        // call fails with EEXIST.
        return inIfTaken == IfTaken::kReplace ? ::rename(inFrom, inTo)
                                              : ::renameat2(AT_FDCWD, inFrom, AT_FDCWD, inTo, RENAME_NOREPLACE);
    });
}

int Disk::Remove(const char* inPath) {
    return AskSystem([&] { return ::unlink(inPath); });
}

void Disk::Set(Disk* inDisk) {
    // The pointer is cleared before the count is read, so no later Call can take the old disk. A
    // thread that itself holds a Call would wait here forever.
    sDisk = inDisk;
    while (!inDisk && sCalls > 0) std::this_thread::yield();
}

Disk::Call::Call() : mDisk(nullptr) {
    if (tIsSystemsTurn || !sDisk) return;
    ++sCalls;  // first: from here on it stays
    // Read again after counting, since Set may have cleared it after the check above. Either this
    // sees null, or Set sees the count and waits.
    mDisk = sDisk;
    if (!mDisk) --sCalls;
}

Disk::Call::~Call() {
    if (mDisk) --sCalls;
}

}  // namespace test
