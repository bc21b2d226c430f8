#include "support/DiskJournal.h"

#include <algorithm>
#include <fstream>
#include <iterator>
#include <random>

#include <sys/stat.h>
#include <unistd.h>

namespace test {

namespace fs = std::filesystem;

namespace {

std::string ReadBytes(const fs::path& inPath) {
    std::ifstream file(inPath, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

void Put(std::string& ioFile, std::int64_t inPosition, const char* inBytes, std::size_t inCount) {
    const auto end = static_cast<std::size_t>(inPosition) + inCount;
    if (ioFile.size() < end) ioFile.resize(end);
    std::copy_n(inBytes, inCount, ioFile.begin() + inPosition);
}

}  // namespace

DiskJournal::DiskJournal(const fs::path& inFolder) : mFolder(inFolder) {
    TakeSnapshot();
    Set(this);
}

void DiskJournal::Stop() {
    if (&Get() == this) Set(nullptr);
}

void DiskJournal::TakeSnapshot() {
    for (const auto& entry : fs::recursive_directory_iterator(mFolder)) {
        if (entry.is_directory()) mSubfolders.push_back(entry.path());
        struct stat status {};
        if (!entry.is_regular_file() || ::stat(entry.path().c_str(), &status) != 0) continue;
        const FileNumber file = Notice({status.st_dev, status.st_ino}, entry.path(), true);
        mChanges.push_back({.kind = Change::kSyncFile, .file = file, .position = std::ssize(mChanges)});
        mChanges.push_back({.kind = Change::kSyncFolder,
                            .path = entry.path().parent_path().string(),
                            .position = std::ssize(mChanges)});
    }
}

std::size_t DiskJournal::GetLength() const {
    const std::lock_guard lock(mMutex);
    return mChanges.size();
}

DiskJournal::FileNumber DiskJournal::Notice(const Identity& inIdentity, const std::string& inPath,
                                            bool inWithContents) {
    if (!IsInside(inPath)) return 0;
    mFiles[inIdentity] = ++mLastFile;
    mChanges.push_back({.kind = Change::kMake, .file = mLastFile, .path = inPath});
    if (inWithContents) NoticeContents(mLastFile, inPath);
    return mLastFile;
}

void DiskJournal::NoticeContents(FileNumber inFile, const std::string& inPath) {
    mChanges.push_back({.kind = Change::kWrite, .file = inFile, .bytes = ReadBytes(inPath)});
    mWrittenFiles.insert(inFile);
}

DiskJournal::FileNumber DiskJournal::FindFile(int inDescriptor) {
    struct stat status {};
    if (::fstat(inDescriptor, &status) != 0 || !S_ISREG(status.st_mode)) return 0;
    const Identity identity{status.st_dev, status.st_ino};
    const auto known = mFiles.find(identity);
    if (known != mFiles.end()) return known->second;
    std::error_code error;
    const fs::path path = fs::read_symlink("/proc/self/fd/" + std::to_string(inDescriptor), error);
    return Notice(identity, path, true);
}

int DiskJournal::Create(const char* inPath, int inFlags, mode_t inRights) {
    const std::lock_guard lock(mMutex);
    struct stat status {};
    const bool isNew = ::lstat(inPath, &status) != 0;
    const int descriptor = Disk::Create(inPath, inFlags, inRights);
    if (descriptor >= 0 && isNew && ::fstat(descriptor, &status) == 0)
        Notice({status.st_dev, status.st_ino}, inPath, false);
    return descriptor;
}

ssize_t DiskJournal::Write(int inDescriptor, const void* inBytes, std::size_t inCount, off_t inPosition) {
    const std::lock_guard lock(mMutex);
    const FileNumber file = FindFile(inDescriptor);
    const ssize_t count = Disk::Write(inDescriptor, inBytes, inCount, inPosition);
    if (file != 0 && count > 0) {
        mWrittenFiles.insert(file);
        const auto* const bytes = static_cast<const char*>(inBytes);
        mChanges.push_back(
            {.kind = Change::kWrite, .file = file, .position = inPosition, .bytes = std::string(bytes, bytes + count)});
    }
    return count;
}

int DiskJournal::SetLength(int inDescriptor, off_t inLength) {
    const std::lock_guard lock(mMutex);
    const FileNumber file = FindFile(inDescriptor);
    const int result = Disk::SetLength(inDescriptor, inLength);
    if (file != 0 && result == 0) mChanges.push_back({.kind = Change::kLength, .file = file, .position = inLength});
    return result;
}

int DiskJournal::Sync(int inDescriptor) {
    std::int64_t covered = 0;
    FileNumber file = 0;
    std::string folder;
    {
        const std::lock_guard lock(mMutex);
        file = FindFile(inDescriptor);
        std::error_code error;
        const std::string path = fs::read_symlink("/proc/self/fd/" + std::to_string(inDescriptor), error).string();
        if (file == 0) folder = path;
        if (file != 0 && !mWrittenFiles.contains(file)) NoticeContents(file, path);  // a format plug-in wrote it
        covered = std::ssize(mChanges);
    }
    // The real disk need not be asked: nobody pulls its plug.
    const std::lock_guard lock(mMutex);
    if (file != 0) mChanges.push_back({.kind = Change::kSyncFile, .file = file, .position = covered});
    if (!folder.empty()) mChanges.push_back({.kind = Change::kSyncFolder, .path = folder, .position = covered});
    return 0;
}

int DiskJournal::Rename(const char* inFrom, const char* inTo, IfTaken inIfTaken) {
    const std::lock_guard lock(mMutex);
    const int result = Disk::Rename(inFrom, inTo, inIfTaken);
    if (result == 0 && IsInside(inFrom)) mChanges.push_back({.kind = Change::kRename, .path = inFrom, .newPath = inTo});
    return result;
}

int DiskJournal::Remove(const char* inPath) {
    const std::lock_guard lock(mMutex);
    struct stat status {};
    const bool isThere = ::lstat(inPath, &status) == 0;
    const int result = Disk::Remove(inPath);
    if (result == 0 && IsInside(inPath)) {
        if (isThere) mFiles.erase({status.st_dev, status.st_ino});
        mChanges.push_back({.kind = Change::kRemove, .path = inPath});
    }
    return result;
}

void DiskJournal::Restore(const PowerFailure& inFailure) const {
    std::mt19937 random(inFailure.seed);
    const auto isLucky = [&] { return random() % 2 == 0; };
    const auto end = static_cast<std::int64_t>(std::min(inFailure.moment, mChanges.size()));

    // How far the syncs reached, for each file and folder.
    std::map<FileNumber, std::int64_t> syncedFiles;
    std::map<std::string, std::int64_t> syncedFolders;
    for (std::int64_t i = 0; i < end; ++i) {
        const Change& change = mChanges[static_cast<std::size_t>(i)];
        if (change.kind == Change::kSyncFile) syncedFiles[change.file] = change.position;
        if (change.kind == Change::kSyncFolder) syncedFolders[change.path] = change.position;
    }
    // Names come in the order in which they were given: all before some moment.
    const bool areNamesThere = inFailure.arrived == Arrived::kAll || inFailure.arrived == Arrived::kNames;
    std::int64_t lastName = areNamesThere ? end : 0;
    if (!areNamesThere && inFailure.arrived != Arrived::kNothing && end > 0)
        lastName = static_cast<std::int64_t>(random() % static_cast<std::uint64_t>(end + 1));

    std::map<std::string, FileNumber> names;
    std::map<FileNumber, std::string> contents;
    for (std::int64_t i = 0; i < end; ++i) {
        const Change& change = mChanges[static_cast<std::size_t>(i)];
        const auto isNamed = [&] {
            return i < lastName || i < syncedFolders[fs::path(change.path).parent_path().string()];
        };
        const bool isSynced = i < syncedFiles[change.file];
        std::string& file = contents[change.file];
        const std::int64_t size = std::ssize(change.bytes);
        switch (change.kind) {
            case Change::kMake:
                if (isNamed()) names[change.path] = change.file;
                break;
            case Change::kRemove:
                if (isNamed()) names.erase(change.path);
                break;
            case Change::kRename:
                if (isNamed() && names.contains(change.path)) {
                    names[change.newPath] = names[change.path];
                    names.erase(change.path);
                }
                break;
            case Change::kLength:
                if (isSynced || inFailure.arrived != Arrived::kNothing)
                    file.resize(static_cast<std::size_t>(change.position));
                break;
            case Change::kWrite:
                if (isSynced || inFailure.arrived == Arrived::kAll) {
                    Put(file, change.position, change.bytes.data(), change.bytes.size());
                } else if (inFailure.arrived == Arrived::kNames) {
                    file.resize(std::max(file.size(), static_cast<std::size_t>(change.position + size)));
                } else if (inFailure.arrived == Arrived::kSome) {
                    if (isLucky()) Put(file, change.position, change.bytes.data(), change.bytes.size());
                } else if (inFailure.arrived != Arrived::kNothing) {
                    const std::int64_t sector = inFailure.arrived == Arrived::kTornBy512 ? 512 : 4096;
                    for (std::int64_t from = 0; from < size;) {
                        const std::int64_t to = std::min(size, from + sector - (change.position + from) % sector);
                        if (isLucky())
                            Put(file, change.position + from, &change.bytes[static_cast<std::size_t>(from)],
                                static_cast<std::size_t>(to - from));
                        from = to;
                    }
                }
                break;
            case Change::kSyncFile:
            case Change::kSyncFolder:
                break;
        }
    }

    for (const auto& entry : fs::directory_iterator(mFolder)) fs::remove_all(entry.path());
    for (const fs::path& folder : mSubfolders) fs::create_directories(folder);
    for (const auto& [path, number] : names) std::ofstream(path, std::ios::binary) << contents[number];
}

}  // namespace test
