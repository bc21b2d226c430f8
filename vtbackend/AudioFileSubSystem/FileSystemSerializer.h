#pragma once

#include "vtbackend/AudioFileSubSystem/AudioFileTypes.h"
#include "vtbackend/AudioFileSubSystem/Drive.h"
#include "vtbackend/layers/vidavad/Types.h"

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <list>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <utility>
#include <vector>

namespace vidavad::proplist {
class PropList;
}
namespace vidavad::threads {
class AsyncExecutor;
}

namespace vtb::afs {

class BlockTable;
class LoggedFile;
class RecoveryFileReader;
class RecoveryFileWriter;

/// The files from which the next run rebuilds the audio file system after a crash: the block table with its log, the
/// list of backing files, and the temp directories. A clean stop deletes them.
///
/// Changes are collected and written about a second later, on a thread of their own. What could not be written stays
/// owed. Whatever a power failure interrupts, the files are as they were after one of these flushes: first the audio
/// goes to the disk, then the list of the files that it lies in, then the table that tells of it. Only where a disk
/// takes long for the audio the table comes first, since a kill leaves what the files have. While the disk is full the
/// table still changes, in its place, but tells nothing of files that the list doesn't name yet. Any thread may call
/// it.
///
/// Locks, in the order in which they are taken: mWriteMutex, which is held while files are written, then mListMutex,
/// then mChangeMutex. A recording takes the last one only, so it never waits for the disk.
class FileSystemSerializer {
public:
    using Record = std::array<std::uint32_t, 5>;  // in the order of the file

    /// Brings to the disk the audio that the blocks tell of by now; called without mChangeMutex and mListMutex.
    using AudioFlush = std::function<UnwrittenAudio()>;

    explicit FileSystemSerializer(AudioFlush inBringAudioToDisk = {});
    ~FileSystemSerializer();
    FileSystemSerializer(const FileSystemSerializer&) = delete;
    FileSystemSerializer& operator=(const FileSystemSerializer&) = delete;

    /// Starts the files of a new run in the folder. Like the next one false, with everything as it was, while another
    /// process uses the folder.
    bool Initialize(const vidavad::UTF16String& inFolder) { return SetUp(inFolder, false); }
    /// Opens what a crashed run left in the folder, and goes on with it.
    bool InitializeForRecovery(const vidavad::UTF16String& inFolder) { return SetUp(inFolder, true); }
    void LetGo() { StopWriting(false); }  // leaves the files to the next run
    void Terminate();                     // deletes them

    void UpdateBlock(BlockIndex inIndex, const VirtualAudioBlock& inBlock);
    void UpdateBlocks(BlockIndex inFirst, BlockIndex inEnd, const BlockTable& inTable);  // a whole run at once
    void UpdateBlockListIndexes(BlockIndex inValidHead, BlockIndex inEmptyHead);

    /// What a disk hasn't taken yet is found by the next run where its copy lies.
    void AddCopy(const AudioPlace& inPlace, const AudioPlace& inCopy);
    void ForgetCopy(const AudioPlace& inPlace);

    Drive::Ptr GetDrive() const { return Drive::Of(mFolder); }
    /// What was collected, now. What isn't there for good then is looked at again.
    Answer FlushBlockList();
    /// The number of changes so far, and whether a power failure would leave nothing older than so many of them.
    std::uint64_t GetChangeCount() const;
    bool AreOnDisk(std::uint64_t inChangeCount) const;
    /// Also all that they tell of is in its files. Never without the recovery files.
    bool AreOnDiskWithAudio(std::uint64_t inChangeCount) const;

    /// Held while the data of a list is changed.
    std::unique_lock<std::recursive_mutex> LockLists() const { return std::unique_lock(mListMutex); }
    vidavad::proplist::PropList* GetFileListRecoveryData();  // null without files
    vidavad::proplist::PropList* GetSettingsRecoveryData();  // emptied; null without files
    /// Many changes share one save. A source that the list names only now, or otherwise, is known once that is done.
    void WriteFileListRecoverySoon(SourceIndex inNewSource = kNoSource);
    bool WriteFileListRecovery() { return WriteList(mFileList); }
    bool WriteSettingsRecovery() { return WriteList(mSettings); }

    const vidavad::proplist::PropList* GetRecoveredFileListData() const;  // null when there is none
    const vidavad::proplist::PropList* GetRecoveredSettingsData() const;
    std::uint32_t GetRecoveredBlockCount() const;
    /// Into the first records of the table, which must have room. False, with the table as it was, when the file could
    /// not be read.
    bool ReadRecoveredBlocks(const BlockTable& inTable) const;
    FreeListHeads ReadRecoveredListHeads() const;

    static std::vector<vidavad::UTF16String> GetRecoveryFilePaths(const vidavad::UTF16String& inFolder);
    static bool HasRecoveryFiles(const vidavad::UTF16String& inFolder);
    static std::unique_ptr<RecoveryFileReader> ReadFileList(const vidavad::UTF16String& inFolder);  // null without one

private:
    struct Run {  // of neighbours, starting with the first
        BlockIndex first;
        std::vector<Record> records;
    };
    using Records = std::map<BlockIndex, Record>;
    struct Changes {
        std::list<Run> runs;  // oldest first; all older than the single blocks
        Records blocks;
        std::set<BlockIndex> givenUp;  // between what the file tells of them and what they are now
        std::optional<FreeListHeads> heads;
        std::uint64_t count = 0;  // of all changes up to here

        void Forget(const Run& inRun);  // single blocks that lie in it
        void TakeOver(Changes& ioNewer);
        /// Leaves those whose audio is still missing, to be written again.
        void KeepOnly(const UnwrittenAudio& inUnwritten);
    };

    bool SetUp(const vidavad::UTF16String& inFolder, bool inKeepBlocks);
    void StopFlushing();
    void StopWriting(bool inDeleteFiles);
    struct List {                                    // a property list, and its file
        std::unique_ptr<RecoveryFileReader> reader;  // of what a crashed run left; guarded by mWriteMutex
        std::unique_ptr<RecoveryFileWriter> writer;  // null: nothing is written
        std::atomic<bool> isOwed{false};             // it has changed since it was written
        std::set<SourceIndex> newSources;            // since then
    };
    bool WriteList(List& ioList);
    bool WriteOwedLists();
    void ScheduleFlush();
    void FlushWhenDue();
    bool IsMuchUnderWay();
    Answer WriteOwedChanges();
    void WriteChanges(const UnwrittenAudio& inUnwritten);
    bool FindCopy(Record& ioRecord) const;
    void WriteStatusPage(vidavad::UTF16StringStream& outPage);

    const AudioFlush mBringAudioToDisk;

    mutable std::recursive_mutex mWriteMutex;
    vidavad::UTF16String mFolder;
    std::unique_ptr<LoggedFile> mBlockTable;
    Changes mOwed;  // taken out of mChanges, and not yet on the disk

    mutable std::recursive_mutex mListMutex;
    List mFileList, mSettings;

    mutable std::mutex mChangeMutex;
    Changes mChanges;
    std::uint64_t mWrittenChanges = 0, mChangesWithAudio = 0;
    std::shared_ptr<vidavad::threads::AsyncExecutor> mFlushExecutor;  // null once writing has stopped
    std::map<AudioPlace, AudioPlace> mCopies;
    bool mIsRecording = false;  // there is a block table file
    bool mIsMissing = false;    // there is none, though a folder was given for it
    bool mIsFlushPending = false;
    bool mIsFlushPosted = false;
    std::size_t mChangedBlocksBefore = 0;  // when a posted flush last came
    std::uint32_t mFlushDelays = 0;        // of the next one
};

}  // namespace vtb::afs
