/// A disk that may lose power. It remembers every change to the files in a folder and what was brought to the disk in
/// time, and puts the folder back as a failure at any moment may leave it.
///
///     test::DiskJournal disk(folder);
///     ... work ...
///     disk.Stop();
///     disk.Restore({.moment = disk.GetLength(), .arrived = test::Arrived::kNothing});
#pragma once

#include "support/Disk.h"

#include <cstdint>
#include <filesystem>
#include <map>
#include <mutex>
#include <set>
#include <string>
#include <utility>
#include <vector>

namespace test {

/// Of what was not synced when the power failed.
enum class Arrived {
    kAll,  // as when the program was killed
    kNothing,
    kNames,      // and lengths, but no contents
    kSome,       // any of the writes, whatever their order
    kTornBy512,  // any sectors of any writes
    kTornBy4096
};
constexpr Arrived kAllStates[] = {Arrived::kAll,  Arrived::kNothing,   Arrived::kNames,
                                  Arrived::kSome, Arrived::kTornBy512, Arrived::kTornBy4096};

struct PowerFailure {
    std::size_t moment;  // so many changes had been made
    Arrived arrived;
    std::uint32_t seed = 1;
};

class DiskJournal final : public Disk {
public:
    /// What lies in the folder by now is on the disk. Files that others write there are noticed when they are synced.
    explicit DiskJournal(const std::filesystem::path& inFolder);
    ~DiskJournal() override;

    std::size_t GetLength() const;
    void Stop();  // from here on the disk is a common one
    void Restore(const PowerFailure& inFailure) const;

    int Create(const char* inPath, int inFlags, mode_t inRights) override;
    ssize_t Write(int inDescriptor, const void* inBytes, std::size_t inCount, off_t inPosition) override;
    int SetLength(int inDescriptor, off_t inLength) override;
    int Sync(int inDescriptor) override;
    int Rename(const char* inFrom, const char* inTo, IfTaken inIfTaken) override;
    int Remove(const char* inPath) override;

private:
    using FileNumber = std::uint32_t;
    struct Change {
        enum Kind { kMake, kRemove, kRename, kWrite, kLength, kSyncFile, kSyncFolder } kind;
        FileNumber file = 0;
        std::string path = {}, newPath = {};
        std::int64_t position = 0;  // of a sync: the changes before this one are covered
        std::string bytes = {};
    };
    class Remains;

    void TakeSnapshot();
    /// Notices the file when it is new to us. 0 for one outside of the folder.
    FileNumber FindFile(int inDescriptor);
    FileNumber Notice(const std::string& inLink, const std::string& inPath, bool inWithContents);
    void NoticeContents(FileNumber inFile, const std::string& inPath);
    bool IsInside(const std::string& inPath) const { return inPath.starts_with(mFolder.string() + "/"); }

    const std::filesystem::path mFolder;
    std::vector<std::filesystem::path> mSubfolders;

    mutable std::mutex mMutex;
    std::vector<Change> mChanges;
    std::map<std::pair<dev_t, ino_t>, FileNumber> mFiles;
    std::vector<int> mHeldFiles;
    std::set<FileNumber> mWrittenFiles;  // by those whose writes we see
    FileNumber mLastFile = 0;
    bool mIsStopped = false;
};

}  // namespace test
