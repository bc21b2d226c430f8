/// Stands in for the calls with which files and folders are changed on the disk, whoever makes them: a test can
/// remember what was brought to it in time, refuse, or take long.
#pragma once

#include <sys/types.h>
#include <cstddef>

namespace test {

/// As the system's own calls, which these make: -1 and errno tell of a failure. Any thread may call it.
class Disk {
public:
    enum class IfTaken { kReplace, kFail };

    virtual ~Disk() = default;

    virtual int Create(const char* inPath, int inFlags, mode_t inRights);
    virtual int CreateWithoutName(const char* inFolder);
    virtual ssize_t Write(int inDescriptor, const void* inBytes, std::size_t inCount, off_t inPosition);
    virtual int SetLength(int inDescriptor, off_t inLength);
    virtual int Sync(int inDescriptor);
    virtual int Rename(const char* inFrom, const char* inTo, IfTaken inIfTaken);
    virtual int Remove(const char* inPath);

    /// Null: the system's again, once all that the last one was asked for is done. So a disk may end with this call.
    static void Set(Disk* inDisk);

    /// Who stands in for the system in one call of this thread; null: nobody.
    class Call {
    public:
        Call();
        ~Call();
        Call(const Call&) = delete;
        Call& operator=(const Call&) = delete;

        explicit operator bool() const { return mDisk != nullptr; }
        Disk* operator->() const { return mDisk; }

    private:
        Disk* mDisk;
    };
};

}  // namespace test
