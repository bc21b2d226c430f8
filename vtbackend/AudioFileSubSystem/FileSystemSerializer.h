#pragma once

#include "vtbackend/AudioFileSubSystem/AudioFileTypes.h"
#include "vtbackend/layers/vidavad/Types.h"

#include <array>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

namespace vidavad::filesupport {
class BufferedByteStream;
class OPlatformByteStream;
}  // namespace vidavad::filesupport
namespace vidavad::proplist {
class PropList;
}
namespace vidavad::threads {
class AsyncExecutor;
}

namespace vtb::afs {

class BlockTable;
class RecoveryFileReader;
class RecoveryFileWriter;

/// The three files from which the next run rebuilds the audio file system after a crash: the block table, the list of
/// backing files, and the temp directories. A clean stop deletes them.
///
/// Changes of blocks are collected and written about a second later, on a thread of their own. Any thread may call it.
class FileSystemSerializer {
public:
    using Record = std::array<std::uint32_t, 5>;  // in the order of the file

    FileSystemSerializer();
    ~FileSystemSerializer();
    FileSystemSerializer(const FileSystemSerializer&) = delete;
    FileSystemSerializer& operator=(const FileSystemSerializer&) = delete;

    /// Starts the files of a new run in the folder.
    void Initialize(const vidavad::UTF16String& inFolder);
    /// Opens what a crashed run left in the folder, and goes on with it.
    void InitializeForRecovery(const vidavad::UTF16String& inFolder);
    void Terminate();  // stops writing and deletes the files

    void UpdateBlock(BlockIndex inIndex, const VirtualAudioBlock& inBlock);
    void UpdateBlocks(BlockIndex inFirst, BlockIndex inEnd, const BlockTable& inTable);  // a whole run at once
    void UpdateBlockListIndexes(BlockIndex inValidHead, BlockIndex inEmptyHead);

    bool FlushBlockList();  // what was collected, now; false when the disk did not take it, which is tried again

    /// Held while the data of a list is changed: a flush may be writing it.
    std::unique_lock<std::recursive_mutex> LockLists() const { return std::unique_lock(mMutex); }
    vidavad::proplist::PropList* GetFileListRecoveryData();  // null without files
    vidavad::proplist::PropList* GetSettingsRecoveryData();  // emptied; null without files
    bool WriteFileListRecovery();
    bool WriteSettingsRecovery();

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
    void SetUp(bool inKeepBlocks);
    void StopFlushing();
    bool WriteList(const std::unique_ptr<RecoveryFileWriter>& inWriter, bool& outIsOwed);
    bool WriteOwedLists();
    void ScheduleFlush(std::unique_lock<std::recursive_mutex> inLock);
    void RunPostedFlush();
    bool WriteChanges();
    void WriteStatusPage(vidavad::UTF16StringStream& outPage);

    mutable std::recursive_mutex mMutex;  // guards everything below
    vidavad::UTF16String mFolder;
    std::unique_ptr<vidavad::filesupport::OPlatformByteStream> mRawStream;
    std::unique_ptr<vidavad::filesupport::BufferedByteStream> mBufferedStream;
    std::map<BlockIndex, Record> mChangedBlocks;
    std::optional<FreeListHeads> mChangedHeads;
    std::unique_ptr<RecoveryFileWriter> mFileListWriter, mSettingsWriter;
    std::unique_ptr<RecoveryFileReader> mFileListReader, mSettingsReader;
    std::shared_ptr<vidavad::threads::AsyncExecutor> mFlushExecutor;
    bool mIsFlushPending = false, mIsFlushPosted = false;
    bool mOwesFileList = false, mOwesSettings = false;  // the disk refused them
};

}  // namespace vtb::afs
