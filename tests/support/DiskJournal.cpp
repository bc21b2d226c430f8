/*
 * Records every change it is told of in one folder, in order, and can rebuild the folder as a
 * power failure at some moment might have left it. Files go by numbers of their own, found through
 * device and inode, so that contents and names are recorded apart and can be lost apart. A sync is
 * recorded with the count of changes that it covers. Restore replays the changes through Remains,
 * which keeps what was synced and lets the kind of failure decide about the rest.
 */
#include "support/DiskJournal.h"

#include <algorithm>
#include <fstream>
#include <iterator>
#include <random>
#include <utility>

#include <fcntl.h>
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
    // A write beyond the end fills the space before it with zeros, as in a real file: 10 bytes at
    // position 100 make an empty file 110 long.
    if (ioFile.size() < end) ioFile.resize(end);
    std::copy_n(inBytes, inCount, ioFile.begin() + inPosition);
}

/// By which the system finds what is open there, whatever name it has.
std::string GetLink(int inDescriptor) {
    return "/proc/self/fd/" + std::to_string(inDescriptor);
}

}  // namespace

DiskJournal::DiskJournal(const fs::path& inFolder) : mFolder(inFolder) {
    // Comes before Set, while no other thread can reach the journal; so it needs no lock, and the
    // old contents stand ahead of all changes.
    TakeSnapshot();
    Set(this);
}

DiskJournal::~DiskJournal() {
    // Must come first: it waits for calls still under way, and these may add to the held files.
    Stop();
    for (const int descriptor : mHeldFiles) ::close(descriptor);
}

void DiskJournal::Stop() {
    // Only the first Stop takes the journal away, so the destructor may call it again. mMutex must
    // not be held here, as calls that wait for it would keep Set waiting.
    if (!std::exchange(mIsStopped, true)) Set(nullptr);
}

void DiskJournal::TakeSnapshot() {
    for (const auto& entry : fs::recursive_directory_iterator(mFolder)) {
        if (entry.is_directory()) mSubfolders.push_back(entry.path());
        if (!entry.is_regular_file()) continue;
        const FileNumber file = Notice(entry.path(), entry.path(), true);
        // The position is the number of changes so far, and all with a smaller index count as
        // synced. For the first file, the making is 0, the contents 1, and this sync is 2 with
        // position 2. What was there at the start thus outlasts any failure after the snapshot.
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

/// Holds the file, so that no other one gets its number from the system.
DiskJournal::FileNumber DiskJournal::Notice(const std::string& inLink, const std::string& inPath, bool inWithContents) {
    // 0 stands for a file that the journal does not follow; callers then record nothing for it.
    if (!IsInside(inPath)) return 0;
    struct stat status {};
    mHeldFiles.push_back(::open(inLink.c_str(), O_PATH | O_CLOEXEC));
    if (::fstat(mHeldFiles.back(), &status) != 0) return 0;
    mFiles[{status.st_dev, status.st_ino}] = ++mLastFile;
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
    // Device and inode stay the same through a rename and for each descriptor, so all of them lead
    // to one number.
    const auto known = mFiles.find({status.st_dev, status.st_ino});
    if (known != mFiles.end()) return known->second;
    std::error_code error;
    // First met through a descriptor: its path is read from the link, and its present contents
    // become its first write.
    return Notice(GetLink(inDescriptor), fs::read_symlink(GetLink(inDescriptor), error), true);
}

int DiskJournal::Create(const char* inPath, int inFlags, mode_t inRights) {
    const std::lock_guard lock(mMutex);
    struct stat status {};
    // Has to be asked before the call, after which the name exists either way. Only a new file is
    // noticed here, and without contents, as it is empty.
    const bool isNew = ::lstat(inPath, &status) != 0;
    const int descriptor = Disk::Create(inPath, inFlags, inRights);
    if (descriptor >= 0 && isNew) Notice(GetLink(descriptor), inPath, false);
    return descriptor;
}

ssize_t DiskJournal::Write(int inDescriptor, const void* inBytes, std::size_t inCount, off_t inPosition) {
    const std::lock_guard lock(mMutex);
    // Comes before the write: a file not met before is recorded with its present contents, which
    // must not include the new bytes yet.
    const FileNumber file = FindFile(inDescriptor);
    const ssize_t count = Disk::Write(inDescriptor, inBytes, inCount, inPosition);
    // The system may take fewer bytes than offered; only those it took are recorded.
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
        const std::string path = fs::read_symlink(GetLink(inDescriptor), error).string();
        if (file == 0) folder = path;
        if (file != 0 && !mWrittenFiles.contains(file)) NoticeContents(file, path);  // a format plug-in wrote it
        // Counted after NoticeContents, so that contents read just now fall under this sync too.
        covered = std::ssize(mChanges);
    }
    // The real disk need not be asked: nobody pulls its plug.
    const std::lock_guard lock(mMutex);
    // The lock was free in between, as during a real sync. If 10 changes were covered and another
    // thread added two, this entry gets index 12 but position 10, and changes 10 and 11 stay
    // unsynced.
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
    const int result = Disk::Remove(inPath);
    if (result == 0 && IsInside(inPath)) mChanges.push_back({.kind = Change::kRemove, .path = inPath});
    return result;
}

/// What the disk has after a power failure.
class DiskJournal::Remains {
public:
    // Goes through the changes twice, because a sync protects changes that stand before it. Syncs
    // at or after the moment are not seen and protect nothing. The random numbers are drawn in a
    // fixed order, so the same failure leaves the same disk.
    Remains(const std::vector<Change>& inChanges, const PowerFailure& inFailure)
        : mArrived(inFailure.arrived), mRandom(inFailure.seed) {
        const std::size_t count = std::min(inFailure.moment, inChanges.size());
        for (std::size_t i = 0; i < count; ++i) FindSyncs(inChanges[i]);
        mLastName = ChooseLastName(count);
        for (std::size_t i = 0; i < count; ++i) Apply(inChanges[i], static_cast<std::int64_t>(i));
    }

    void Write() const {
        // Apply makes an entry in mContents for each change's file, even if no byte arrived; a
        // name without contents becomes an empty file.
        for (const auto& [path, number] : mNames) std::ofstream(path, std::ios::binary) << mContents.at(number);
    }

private:
    void FindSyncs(const Change& inChange) {
        if (inChange.kind == Change::kSyncFile) mSyncedFiles[inChange.file] = inChange.position;
        if (inChange.kind == Change::kSyncFolder) mSyncedFolders[inChange.path] = inChange.position;
    }

    /// Names come in the order in which they were given: all before some moment.
    std::int64_t ChooseLastName(std::size_t inCount) {
        if (mArrived == Arrived::kAll || mArrived == Arrived::kNames) return static_cast<std::int64_t>(inCount);
        // With kNothing, only names in synced folders remain. Otherwise the draw includes both
        // ends: of 4 changes it gives 0 to 4, and 2 lets the names of changes 0 and 1 through.
        return mArrived == Arrived::kNothing || inCount == 0 ? 0 : static_cast<std::int64_t>(mRandom() % (inCount + 1));
    }

    void Apply(const Change& inChange, std::int64_t inNumber) {
        // A file never synced gives 0 here, which no index is below. With a sync at position 5,
        // changes 0 to 4 are certain and change 5 is not.
        const bool isSynced = inNumber < mSyncedFiles[inChange.file];
        std::string& file = mContents[inChange.file];
        if (inChange.kind == Change::kWrite)
            ApplyWrite(inChange, isSynced ? Arrived::kAll : mArrived, file);
        else if (inChange.kind == Change::kLength && (isSynced || mArrived != Arrived::kNothing))
            file.resize(static_cast<std::size_t>(inChange.position));
        else if (inNumber < mLastName || inNumber < mSyncedFolders[fs::path(inChange.path).parent_path().string()])
            ApplyName(inChange);
    }

    void ApplyName(const Change& inChange) {
        if (inChange.kind == Change::kMake) mNames[inChange.path] = inChange.file;
        // Moves the name alone. The contents stay with the number, so a new name can arrive before
        // the bytes it stands for. If the old name never arrived, there is nothing to move.
        if (inChange.kind == Change::kRename && mNames.contains(inChange.path))
            mNames[inChange.newPath] = mNames[inChange.path];
        if (inChange.kind == Change::kRemove || inChange.kind == Change::kRename) mNames.erase(inChange.path);
    }

    void ApplyWrite(const Change& inChange, Arrived inArrived, std::string& ioFile) {
        const std::int64_t size = std::ssize(inChange.bytes);
        const auto put = [&](std::int64_t inFrom, std::int64_t inTo) {
            Put(ioFile, inChange.position + inFrom, &inChange.bytes[static_cast<std::size_t>(inFrom)],
                static_cast<std::size_t>(inTo - inFrom));
        };
        switch (inArrived) {
            case Arrived::kAll:
                return put(0, size);
            case Arrived::kNothing:
                return;
            case Arrived::kNames:
                // The file has its new length, but zeros in place of the bytes: 100 bytes at
                // position 50 of a file of 20 make it 150 long. It never gets shorter.
                return ioFile.resize(std::max(ioFile.size(), static_cast<std::size_t>(inChange.position + size)));
            case Arrived::kSome:
                if (IsLucky()) put(0, size);
                return;
            case Arrived::kTornBy512:
            case Arrived::kTornBy4096:
                const std::int64_t sector = inArrived == Arrived::kTornBy512 ? 512 : 4096;
                for (std::int64_t from = 0, to = 0; from < size; from = to) {
                    // Cuts at the sectors of the file, not of the write: with 512, a write of 1000
                    // bytes at position 500 falls into pieces of 12, 512 and 476.
                    to = std::min(size, from + sector - (inChange.position + from) % sector);
                    // Each piece has its own luck, so a later one may arrive without an earlier
                    // one.
                    if (IsLucky()) put(from, to);
                }
        }
    }

    bool IsLucky() { return mRandom() % 2 == 0; }

    const Arrived mArrived;
    std::mt19937 mRandom;
    std::map<FileNumber, std::int64_t> mSyncedFiles;  // how far the syncs reached
    std::map<std::string, std::int64_t> mSyncedFolders;
    std::int64_t mLastName = 0;
    std::map<std::string, FileNumber> mNames;
    std::map<FileNumber, std::string> mContents;
};

// Reads the changes without the lock, so it belongs after Stop. It leaves them as they are and can
// be called again for another failure.
void DiskJournal::Restore(const PowerFailure& inFailure) const {
    const Remains remains(mChanges, inFailure);
    for (const auto& entry : fs::directory_iterator(mFolder)) fs::remove_all(entry.path());
    // The folders must be there before the files, as opening a file for writing does not make its
    // folder.
    for (const fs::path& folder : mSubfolders) fs::create_directories(folder);
    remains.Write();
}

}  // namespace test
