/*
 * Plays drives that sleep, fill up or are pulled out, by standing before the C library's file
 * calls for the whole process. Typically a call lets NoDisk check it, looks its path or file up
 * among the folders of the living TestDrives, waits while that drive sleeps, and then goes on to
 * the real call or fails with an errno. Tests change the drives' states from outside; one mutex
 * guards these, and one condition variable tells both of a call that waits and of a drive that
 * wakes.
 */
#include "support/TestDrive.h"

#include "support/Disk.h"
#include "vtbackend/layers/vidavad/NoDisk.h"

#include <gtest/gtest.h>
#include <boost/core/demangle.hpp>

#include <dlfcn.h>
#include <execinfo.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <sys/statfs.h>
#include <sys/uio.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cerrno>
#include <condition_variable>
#include <cstdarg>
#include <cstdlib>
#include <map>
#include <mutex>
#include <set>
#include <string>

using vidavad::filesupport::NoDisk;

namespace {

struct State {
    bool isAsleep = false, isOut = false, isAsked = false, isFull = false;
};
// The count can be read without the mutex, so that calls cost little while there is no drive. The
// rest needs the mutex.
struct Drives {
    std::atomic<int> count{0};
    std::mutex mutex;
    std::condition_variable changed;
    // Each name ends in a slash, or a drive at /a/b would also take in /a/bc.
    std::map<std::string, State> all;  // by their folders
    std::set<int> deadFiles;
};
Drives& GetDrives() {
    // Never deleted: files may still be closed while the process ends, when static objects are
    // gone.
    static auto* const drives = new Drives;
    return *drives;
}

std::string GetPath(int inFile) {
    const std::string link = "/proc/self/fd/" + std::to_string(inFile);
    std::array<char, 4096> path;
    const auto length = ::readlink(link.c_str(), path.data(), path.size());
    // readlink writes no zero at the end, so the length has to be used. A file that can't be
    // looked up gets an empty path, which lies on no drive.
    return length > 0 ? std::string(path.data(), static_cast<std::size_t>(length)) : std::string();
}

/// Waits as long as the drive sleeps. What the call then fails with; 0: the system may have it.
int AskDrive(const std::string& inPath, int inFile = -1) {
    Drives& drives = GetDrives();
    std::unique_lock lock(drives.mutex);
    // The slash added to the path lets the drive's folder itself match too.
    const auto drive = std::find_if(drives.all.begin(), drives.all.end(),
                                    [&](const auto& inDrive) { return (inPath + "/").starts_with(inDrive.first); });
    if (drive == drives.all.end()) return 0;
    // A copy, since waiting gives up the mutex and the drive may be destroyed meanwhile. For the
    // same reason contains comes before [], which would otherwise bring the drive back.
    const std::string folder = drive->first;
    while (drives.all.contains(folder) && drives.all[folder].isAsleep) {
        drives.all[folder].isAsked = true;
        drives.changed.notify_all();
        drives.changed.wait(lock);
    }
    // An open file fails only if it was pulled out with its drive, and does so even after PlugIn;
    // a path fails just while the drive is out.
    if (inFile >= 0) return drives.deadFiles.contains(inFile) ? EIO : 0;
    return drives.all.contains(folder) && drives.all[folder].isOut ? ENOENT : 0;
}

bool MayCall(const char* inPath) {
    // Comes before the question whether there are drives, so that a call at a bad moment is
    // noticed on a common disk too.
    NoDisk::Check();
    const int error = GetDrives().count > 0 && inPath ? AskDrive(inPath) : 0;
    if (error) errno = error;
    return !error;
}

bool MayCall(int inFile) {
    NoDisk::Check();
    const int error = GetDrives().count > 0 ? AskDrive(GetPath(inFile), inFile) : 0;
    if (error) errno = error;
    return !error;
}

/// For calls that wait for no drive: one that sleeps, or is out, has nothing in memory.
bool IsAtHand(int inFile) {
    Drives& drives = GetDrives();
    if (drives.count == 0) return true;
    const std::string path = GetPath(inFile);
    const std::lock_guard lock(drives.mutex);
    const bool isAway = std::ranges::any_of(drives.all, [&](const auto& inDrive) {
        return (inDrive.second.isAsleep || inDrive.second.isOut) && path.starts_with(inDrive.first);
    });
    // What preadv2 reports with RWF_NOWAIT when it would have to wait. It means nothing when the
    // result is true.
    errno = EAGAIN;
    return !isAway && !drives.deadFiles.contains(inFile);
}

/// Also a full drive takes what replaces something.
bool MayWrite(int inFile, off_t inEnd) {
    if (!MayCall(inFile)) return false;
    Drives& drives = GetDrives();
    if (drives.count == 0) return true;
    const std::string path = GetPath(inFile);
    const std::lock_guard lock(drives.mutex);
    const bool isFull = std::ranges::any_of(
        drives.all, [&](const auto& inDrive) { return inDrive.second.isFull && path.starts_with(inDrive.first); });
    struct stat status {};
    // On a full drive, a file of 1000 bytes takes 200 bytes at 800, which end at 1000, but not at
    // 900, where they would end at 1100. fstat may be called under the mutex because it isn't
    // among the calls replaced below, which lock it themselves.
    if (!isFull || (::fstat(inFile, &status) == 0 && inEnd <= status.st_size)) return true;
    errno = ENOSPC;
    return false;
}

void FailTest() {
    thread_local bool tIsInside = false;  // telling of it may ask the disk again
    if (tIsInside) return;
    tIsInside = true;
    std::array<void*, 24> stack;
    const int depth = ::backtrace(stack.data(), static_cast<int>(stack.size()));
    std::string text = "A disk is asked under a lock that others need, or by a window";
    for (int i = 1; i < depth; ++i) {
        Dl_info info{};
        ::dladdr(stack[static_cast<std::size_t>(i)], &info);
        text += "\n    " + (info.dli_sname ? boost::core::demangle(info.dli_sname) : std::string("?"));
    }
    ADD_FAILURE() << text;
    tIsInside = false;
}

/// On a volume of its own the engine takes it for another drive than the temporary folder's.
std::filesystem::path MakeFolder() {
    std::string name = "/dev/shm/vtbackend-drive-XXXXXX";
    return ::mkdtemp(name.data()) ? name : throw std::runtime_error("no folder for a test drive");
}

}  // namespace

namespace test {

TestDrive::TestDrive() : mFolder(MakeFolder()), mIsOwnFolder(true) {
    const std::lock_guard lock(GetDrives().mutex);
    // Naming the entry makes it: awake, plugged in and not full.
    GetDrives().all[mFolder.string() + "/"];
    ++GetDrives().count;
}

TestDrive::TestDrive(const std::filesystem::path& inFolder) : mFolder(inFolder), mIsOwnFolder(false) {
    const std::lock_guard lock(GetDrives().mutex);
    GetDrives().all[mFolder.string() + "/"];
    ++GetDrives().count;
}

TestDrive::~TestDrive() {
    {
        const std::lock_guard lock(GetDrives().mutex);
        GetDrives().all.erase(mFolder.string() + "/");
        // close forgets dead files only while there are drives, so numbers left over would spoil
        // new files that get them later.
        if (--GetDrives().count == 0) GetDrives().deadFiles.clear();
        // Callers that still wait find their drive gone and go on to the system.
        GetDrives().changed.notify_all();
    }
    // Outside the mutex, since removing may come through the calls below, which lock it.
    if (mIsOwnFolder) std::filesystem::remove_all(mFolder);
}

void TestDrive::Sleep() {
    const std::lock_guard lock(GetDrives().mutex);
    State& drive = GetDrives().all[mFolder.string() + "/"];
    // isAsked starts anew, so that WaitUntilAsked doesn't return for a call from an earlier sleep.
    // Only being full outlasts this.
    drive = {.isAsleep = true, .isFull = drive.isFull};
}

void TestDrive::WaitUntilAsked() const {
    std::unique_lock lock(GetDrives().mutex);
    GetDrives().changed.wait(lock, [&] { return GetDrives().all[mFolder.string() + "/"].isAsked; });
}

bool TestDrive::IsAsked() const {
    const std::lock_guard lock(GetDrives().mutex);
    return GetDrives().all[mFolder.string() + "/"].isAsked;
}

void TestDrive::Wake() {
    const std::lock_guard lock(GetDrives().mutex);
    State& drive = GetDrives().all[mFolder.string() + "/"];
    drive = {.isFull = drive.isFull};
    GetDrives().changed.notify_all();
}

void TestDrive::SetFull(bool inIsFull) {
    const std::lock_guard lock(GetDrives().mutex);
    GetDrives().all[mFolder.string() + "/"].isFull = inIsFull;
}

void TestDrive::PullOut() {
    std::set<int> files;
    // Collected before the mutex is taken: reading the folder may open and close files, for which
    // the calls below lock it.
    for (const auto& entry : std::filesystem::directory_iterator("/proc/self/fd")) {
        const int file = std::stoi(entry.path().filename().string());
        if (GetPath(file).starts_with(mFolder.string() + "/")) files.insert(file);
    }
    const std::lock_guard lock(GetDrives().mutex);
    GetDrives().deadFiles.merge(files);
    GetDrives().all[mFolder.string() + "/"] = {.isOut = true};
}

void TestDrive::PlugIn() {
    // Files that were open at PullOut stay dead until they are closed.
    Wake();
}

void WatchDisks() {
    NoDisk::SetBreach(&FailTest);
}

}  // namespace test

// The program's own versions of these calls come before those of the C library for the engine too. A test may have one
// of its own.
#define WATCH_IF(mayCall, result, name, parameters, arguments)                                       \
    extern "C" [[gnu::weak]] result name parameters {                                                \
        static auto* const next = reinterpret_cast<result(*) parameters>(::dlsym(RTLD_NEXT, #name)); \
        return mayCall ? next arguments : -1;                                                        \
    }
// The target is a path or a file, which chooses between the two MayCall. When that says no, the
// result is -1 and the system never hears of the call.
#define WATCH(result, name, parameters, arguments, target) \
    WATCH_IF(MayCall(target), result, name, parameters, arguments)
// The same for those that change something, for which a Disk may stand in.
#define WATCH_CHANGE(standIn, mayCall, result, name, parameters, arguments)                          \
    extern "C" [[gnu::weak]] result name parameters {                                                \
        static auto* const next = reinterpret_cast<result(*) parameters>(::dlsym(RTLD_NEXT, #name)); \
        if (const test::Disk::Call disk; disk) return disk->standIn;                                 \
        return mayCall ? next arguments : -1;                                                        \
    }

WATCH(ssize_t, pread, (int inFile, void* outBytes, size_t inCount, off_t inPosition),
      (inFile, outBytes, inCount, inPosition), inFile)
WATCH_IF(IsAtHand(inFile), ssize_t, preadv2,
         (int inFile, const iovec* outParts, int inCount, off_t inPosition, int inFlags),
         (inFile, outParts, inCount, inPosition, inFlags))
WATCH(int, stat, (const char* inPath, struct stat* outStatus) noexcept, (inPath, outStatus), inPath)
WATCH(int, lstat, (const char* inPath, struct stat* outStatus) noexcept, (inPath, outStatus), inPath)
WATCH(int, statx, (int inFolder, const char* inPath, int inFlags, unsigned inWanted, struct statx* outStatus) noexcept,
      (inFolder, inPath, inFlags, inWanted, outStatus), inPath)
WATCH(int, statfs, (const char* inPath, struct statfs* outSystem) noexcept, (inPath, outSystem), inPath)

WATCH_CHANGE(Write(inFile, inBytes, inCount, inPosition), MayWrite(inFile, inPosition + static_cast<off_t>(inCount)),
             ssize_t, pwrite, (int inFile, const void* inBytes, size_t inCount, off_t inPosition),
             (inFile, inBytes, inCount, inPosition))
WATCH_CHANGE(Sync(inFile), MayCall(inFile), int, fsync, (int inFile), (inFile))
WATCH_CHANGE(SetLength(inFile, inLength), MayCall(inFile), int, ftruncate, (int inFile, off_t inLength) noexcept,
             (inFile, inLength))
WATCH_CHANGE(Remove(inPath), MayCall(inPath), int, unlink, (const char* inPath) noexcept, (inPath))
WATCH_CHANGE(Rename(inFrom, inTo, test::Disk::IfTaken::kReplace), MayCall(inFrom), int, rename,
             (const char* inFrom, const char* inTo) noexcept, (inFrom, inTo))
WATCH_CHANGE(Rename(inFrom, inTo, test::Disk::IfTaken::kFail), MayCall(inFrom), int, renameat2,
             (int inFromFolder, const char* inFrom, int inToFolder, const char* inTo, unsigned inFlags) noexcept,
             (inFromFolder, inFrom, inToFolder, inTo, inFlags))

extern "C" int open(const char* inPath, int inFlags, ...) {
    static auto* const next = reinterpret_cast<int (*)(const char*, int, mode_t)>(::dlsym(RTLD_NEXT, "open"));
    std::va_list more;
    va_start(more, inFlags);
    const auto rights = static_cast<mode_t>(va_arg(more, int));  // without them it holds anything, and nobody looks
    va_end(more);
    // O_TMPFILE holds the bits of O_DIRECTORY too, so all of its bits have to be there; a test for
    // any of them would also take an ordinary folder for it.
    const bool isNameless = (inFlags & O_TMPFILE) == O_TMPFILE;
    // Only a call that may make a file can go to a Disk; opening what exists stays with the
    // system.
    if (isNameless || (inFlags & O_CREAT) != 0) {
        if (const test::Disk::Call disk; disk)
            return isNameless ? disk->CreateWithoutName(inPath) : disk->Create(inPath, inFlags, rights);
    }
    return MayCall(inPath) ? next(inPath, inFlags, rights) : -1;
}

extern "C" int close(int inFile) {
    static auto* const next = reinterpret_cast<int (*)(int)>(::dlsym(RTLD_NEXT, "close"));
    if (GetDrives().count > 0) {
        // The answer doesn't matter: closing waits for a sleeping drive, but the file is closed
        // even when its drive was pulled out.
        AskDrive(GetPath(inFile), inFile);
        const std::lock_guard lock(GetDrives().mutex);
        // Before the real close, after which another thread may get the same number for a living
        // file.
        GetDrives().deadFiles.erase(inFile);
    }
    return next(inFile);
}
