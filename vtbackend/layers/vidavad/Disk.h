/// The calls with which files and folders are changed on the disk. All that FileSupport.h changes goes through here, so
/// a test can stand in for the disk: remember what was brought to it in time, refuse, or take long.
#pragma once

#include <sys/types.h>
#include <atomic>
#include <cstddef>

namespace vidavad::filesupport {

/// As the system's own calls: -1 and errno tell of a failure. Any thread may call it.
class Disk {
public:
    enum class IfTaken { kReplace, kFail };

    virtual ~Disk() = default;

    /// Opens a file that may not be there yet, for writing.
    virtual int Create(const char* inPath, int inFlags, mode_t inRights);
    /// A new file that has no name, and ends with its descriptor. Not every file system knows them.
    virtual int CreateWithoutName(const char* inFolder);
    virtual ssize_t Write(int inDescriptor, const void* inBytes, std::size_t inCount, off_t inPosition);
    virtual int SetLength(int inDescriptor, off_t inLength);
    virtual int MakeHole(int inDescriptor, off_t inPosition, off_t inCount);
    /// Returns when the disk has all that was written into the file so far, or all names in a folder.
    virtual int Sync(int inDescriptor);
    virtual int Rename(const char* inFrom, const char* inTo, IfTaken inIfTaken);
    virtual int Remove(const char* inPath);

    static Disk& Get();
    /// For tests, which keep it until nobody uses it any more. Null: the system's again.
    static void Set(Disk* inDisk);
};

/// While it lives, the calling thread holds what others need who use another disk, so it may wait for none.
///
///     const std::lock_guard lock(mListOfAllFiles);
///     const NoDisk noDisk;
///
/// Tests see to it. A window, which is to answer whatever a disk does, may have others ask it, and wait for a moment.
class NoDisk {
public:
    enum Wait { kNone, kMoment };
    explicit NoDisk(Wait inAllowed = kNone);
    ~NoDisk();
    NoDisk(const NoDisk&) = delete;
    NoDisk& operator=(const NoDisk&) = delete;

    /// For who is about to ask the disk, or has another thread do it and waits for that.
    static void Check(bool inIsForAMoment = false) {
        if (const auto breach = sBreach.load(); breach && !IsAllowed(inIsForAMoment)) breach();
    }
    /// For tests: called on the thread that breaks it.
    static void SetBreach(void (*inBreach)()) { sBreach = inBreach; }

private:
    static bool IsAllowed(bool inIsForAMoment);  // on this thread

    const Wait mAllowed;
    static std::atomic<void (*)()> sBreach;
};

}  // namespace vidavad::filesupport
