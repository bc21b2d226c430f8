#include "vtbackend/AudioFileSubSystem/FileSystemSerializer.h"

#include "vtbackend/AudioFileSubSystem/BlockTable.h"
#include "vtbackend/AudioFileSubSystem/RecoveryFileReader.h"
#include "vtbackend/AudioFileSubSystem/RecoveryFileWriter.h"
#include "vtbackend/core/AppConstants.h"
#include "vtbackend/core/FileUtils.h"
#include "vtbackend/layers/vidavad/Debug.h"
#include "vtbackend/layers/vidavad/Executors.h"
#include "vtbackend/layers/vidavad/FileSupport.h"
#include "vtbackend/layers/vidavad/Text.h"

#include <algorithm>
#include <utility>

// The block table file; every field is a 32-bit little-endian word:
//
//      0  head of the list of valid records     4  head of the list of empty records
//      8  record 0:  source index | source block | byte count | flags | next
//     28  record 1:  ...
//
// The number of records is what the file has room for.
namespace vtb::afs {

using vidavad::filesupport::Dir;
using vidavad::filesupport::File;

namespace {

constexpr char kStatusPage[] = "vtb.FileSystemSerializer";
constexpr std::uint32_t kFlushDelayInMilliseconds = 1000;
constexpr std::int64_t kHeaderSize = 8;

vidavad::UTF16String MakeName(const char16_t* inTemplate) {
    return vidavad::utility::ReplaceInString(inTemplate, AppConstants::GetAppName(),
                                             AppConstants::GetMajorVersion(AppConstants::kVersionType_Number));
}

File GetBlockTableFile(const vidavad::UTF16String& inFolder) {
    static const vidavad::UTF16String name = MakeName(u"@0@1BlockRecovery");
    return File(Dir(inFolder), name);
}

File GetFileListFile(const vidavad::UTF16String& inFolder) {
    static const vidavad::UTF16String name = MakeName(u"@0@1FileRecovery.xml");
    return File(Dir(inFolder), name);
}

File GetSettingsFile(const vidavad::UTF16String& inFolder) {
    static const vidavad::UTF16String name = MakeName(u"@0@1SettingsRecovery.xml");
    return File(Dir(inFolder), name);
}

FileSystemSerializer::Record MakeRecord(const VirtualAudioBlock& inBlock) {
    return {inBlock.sourceIndex, inBlock.sourceBlock, inBlock.byteCount, inBlock.flags, inBlock.next};
}

constexpr std::int64_t kRecordSize = sizeof(FileSystemSerializer::Record);

std::int64_t GetOffset(BlockIndex inBlock) {
    return kHeaderSize + kRecordSize * inBlock;
}

}  // namespace

FileSystemSerializer::FileSystemSerializer() {
    vidavad::debug::RegisterDebugMonitorCallback(
        kStatusPage, [this](vidavad::UTF16StringStream& outPage) { WriteStatusPage(outPage); });
}

FileSystemSerializer::~FileSystemSerializer() {
    StopFlushing();
}

void FileSystemSerializer::Initialize(const vidavad::UTF16String& inFolder) {
    StopFlushing();
    const std::lock_guard lock(mMutex);
    mFolder = inFolder;
    SetUp(false);
}

void FileSystemSerializer::InitializeForRecovery(const vidavad::UTF16String& inFolder) {
    StopFlushing();
    const std::lock_guard lock(mMutex);
    mFolder = inFolder;
    mFileListReader = ReadFileList(mFolder);
    const File settings = GetSettingsFile(mFolder);
    if (settings.Exists()) mSettingsReader = std::make_unique<RecoveryFileReader>(settings);
    SetUp(true);
}

void FileSystemSerializer::SetUp(bool inKeepBlocks) {
    constexpr std::size_t kBufferSize = 65536, kBlockSize = 4096;
    mFlushExecutor = vidavad::threads::CreateIOBoundExecutor();
    mBufferedStream.reset();
    mRawStream.reset();
    mChangedBlocks.clear();
    mChangedHeads.reset();
    mIsFlushPending = mIsFlushPosted = mOwesFileList = mOwesSettings = false;
    try {
        File blocks = GetBlockTableFile(mFolder);
        blocks.Create(!inKeepBlocks);
        mRawStream = std::make_unique<vidavad::filesupport::OPlatformByteStream>(blocks);
        mBufferedStream =
            std::make_unique<vidavad::filesupport::BufferedByteStream>(*mRawStream, kBufferSize, kBlockSize);
    } catch (const vidavad::filesupport::file_exception&) {
        mRawStream.reset();  // the system works on without recovery
    }
    mFileListWriter = std::make_unique<RecoveryFileWriter>(GetFileListFile(mFolder), u"FileSystemFileList");
    mSettingsWriter = std::make_unique<RecoveryFileWriter>(GetSettingsFile(mFolder), u"FileSystemSettings");
}

/// The executor goes without our lock, since a flush that runs on it takes the lock.
void FileSystemSerializer::StopFlushing() {
    std::shared_ptr<vidavad::threads::AsyncExecutor> executor;
    {
        const std::lock_guard lock(mMutex);
        executor = std::move(mFlushExecutor);
        mIsFlushPending = false;
    }
    if (!executor) return;
    executor->Terminate();
    executor->WaitUntilDrained();
}

void FileSystemSerializer::Terminate() {
    vidavad::debug::UnregisterDebugMonitorCallback(kStatusPage);
    StopFlushing();
    const std::lock_guard lock(mMutex);
    if (!mFileListWriter) return;
    mChangedBlocks.clear();
    mChangedHeads.reset();
    mBufferedStream.reset();
    mRawStream.reset();
    for (const vidavad::UTF16String& path : GetRecoveryFilePaths(mFolder)) fileutils::DeleteAFile(File(path));
}

// ---- Blocks

void FileSystemSerializer::UpdateBlock(BlockIndex inIndex, const VirtualAudioBlock& inBlock) {
    VIDAVAD_PROFILE_SCOPE("FileSystemSerializer::UpdateBlock");
    std::unique_lock lock(mMutex);
    if (!mBufferedStream) return;
    mChangedBlocks[inIndex] = MakeRecord(inBlock);
    ScheduleFlush(std::move(lock));
}

void FileSystemSerializer::UpdateBlocks(BlockIndex inFirst, BlockIndex inEnd, const BlockTable& inTable) {
    std::vector<Record> records;
    records.reserve(inEnd - inFirst);
    for (BlockIndex i = inFirst; i < inEnd; ++i) records.push_back(MakeRecord(inTable.At(i)));
    const std::lock_guard lock(mMutex);
    if (!mBufferedStream) return;
    try {
        mBufferedStream->CurPos(GetOffset(inFirst));
        mBufferedStream->WriteBlock(records.data(), records.size() * sizeof(Record));
        mBufferedStream->Flush();  // what stays in the buffer is lost when a later write fails
        mChangedBlocks.erase(mChangedBlocks.lower_bound(inFirst), mChangedBlocks.lower_bound(inEnd));
    } catch (const vidavad::filesupport::file_exception&) {
        for (BlockIndex i = inFirst; i < inEnd; ++i) mChangedBlocks[i] = records[i - inFirst];
    }
}

void FileSystemSerializer::UpdateBlockListIndexes(BlockIndex inValidHead, BlockIndex inEmptyHead) {
    VIDAVAD_PROFILE_SCOPE("FileSystemSerializer::UpdateBlockListIndexes");
    std::unique_lock lock(mMutex);
    if (!mBufferedStream) return;
    mChangedHeads = FreeListHeads{inValidHead, inEmptyHead};
    ScheduleFlush(std::move(lock));
}

/// One posted flush at a time: on a full disk every call of FlushBlockList comes here again.
void FileSystemSerializer::ScheduleFlush(std::unique_lock<std::recursive_mutex> inLock) {
    mIsFlushPending = true;
    if (std::exchange(mIsFlushPosted, true)) return;
    const auto executor = mFlushExecutor;
    inLock.unlock();
    if (executor) executor->CallAsynchronously([this] { RunPostedFlush(); }, kFlushDelayInMilliseconds);
}

void FileSystemSerializer::RunPostedFlush() {
    {
        const std::lock_guard lock(mMutex);
        mIsFlushPosted = false;
    }
    FlushBlockList();
}

bool FileSystemSerializer::FlushBlockList() {
    VIDAVAD_PROFILE_SCOPE("FileSystemSerializer::FlushBlockList");
    std::unique_lock lock(mMutex);
    if (!std::exchange(mIsFlushPending, false) || !mBufferedStream) return true;
    if (WriteOwedLists() && WriteChanges()) return true;  // the lists first: the blocks tell of sources in them
    ScheduleFlush(std::move(lock));  // what is left stays, and nothing else may come that would have it written
    return false;
}

bool FileSystemSerializer::WriteChanges() {
    try {
        for (const auto& [index, record] : mChangedBlocks) {
            // Moving the stream empties its buffer, and neighbours change together.
            if (mBufferedStream->CurPos() != GetOffset(index)) mBufferedStream->CurPos(GetOffset(index));
            mBufferedStream->WriteBlock(record.data(), sizeof(Record));
        }
        if (mChangedHeads) {
            mBufferedStream->CurPos(0);
            mBufferedStream->WriteBlock(&*mChangedHeads, sizeof(FreeListHeads));
        }
        mBufferedStream->Flush();
    } catch (const vidavad::filesupport::file_exception&) {
        return false;
    }
    mChangedBlocks.clear();
    mChangedHeads.reset();
    return true;
}

std::uint32_t FileSystemSerializer::GetRecoveredBlockCount() const {
    const std::lock_guard lock(mMutex);
    const File file = GetBlockTableFile(mFolder);
    if (!file.Exists()) return 0;
    const std::int64_t count = std::max<std::int64_t>(file.Size() - kHeaderSize, 0) / kRecordSize;
    return static_cast<std::uint32_t>(std::min<std::int64_t>(count, kNoSourceBlock));
}

bool FileSystemSerializer::ReadRecoveredBlocks(const BlockTable& inTable) const {
    const std::lock_guard lock(mMutex);
    std::vector<Record> records(std::min(GetRecoveredBlockCount(), inTable.GetCount()));
    if (records.empty()) return true;
    try {
        vidavad::filesupport::IPlatformByteStream stream(GetBlockTableFile(mFolder));
        stream.CurPos(kHeaderSize);
        stream.ReadBlock(records.data(), records.size() * sizeof(Record));
    } catch (const vidavad::filesupport::file_exception&) {
        return false;
    }
    for (std::size_t i = 0; i < records.size(); ++i) {
        VirtualAudioBlock& block = inTable.At(static_cast<BlockIndex>(i));
        block.sourceIndex = records[i][0];
        block.sourceBlock = records[i][1];
        block.byteCount = records[i][2];
        block.flags = records[i][3];
        block.next = records[i][4];
    }
    return true;
}

FreeListHeads FileSystemSerializer::ReadRecoveredListHeads() const {
    const std::lock_guard lock(mMutex);
    FreeListHeads heads;
    try {
        vidavad::filesupport::IPlatformByteStream(GetBlockTableFile(mFolder)).ReadBlock(&heads, sizeof(heads));
    } catch (const vidavad::filesupport::file_exception&) {
        return {};
    }
    return heads;
}

// ---- Sources and settings

vidavad::proplist::PropList* FileSystemSerializer::GetFileListRecoveryData() {
    const std::lock_guard lock(mMutex);
    return mFileListWriter ? mFileListWriter->GetRecoveryPropList(false) : nullptr;
}

vidavad::proplist::PropList* FileSystemSerializer::GetSettingsRecoveryData() {
    const std::lock_guard lock(mMutex);
    return mSettingsWriter ? mSettingsWriter->GetRecoveryPropList(true) : nullptr;
}

bool FileSystemSerializer::WriteFileListRecovery() {
    return WriteList(mFileListWriter, mOwesFileList);
}

bool FileSystemSerializer::WriteSettingsRecovery() {
    return WriteList(mSettingsWriter, mOwesSettings);
}

/// What the disk refuses is written with the next flush.
bool FileSystemSerializer::WriteList(const std::unique_ptr<RecoveryFileWriter>& inWriter, bool& outIsOwed) {
    std::unique_lock lock(mMutex);
    if (!inWriter) return false;
    outIsOwed = !inWriter->WriteRecoveryDataToFile();
    if (!outIsOwed) return true;
    ScheduleFlush(std::move(lock));
    return false;
}

bool FileSystemSerializer::WriteOwedLists() {
    if (mOwesFileList) mOwesFileList = !mFileListWriter->WriteRecoveryDataToFile();
    if (mOwesSettings) mOwesSettings = !mSettingsWriter->WriteRecoveryDataToFile();
    return !mOwesFileList && !mOwesSettings;
}

const vidavad::proplist::PropList* FileSystemSerializer::GetRecoveredFileListData() const {
    const std::lock_guard lock(mMutex);
    return mFileListReader ? mFileListReader->GetRecoveryPropList() : nullptr;
}

const vidavad::proplist::PropList* FileSystemSerializer::GetRecoveredSettingsData() const {
    const std::lock_guard lock(mMutex);
    return mSettingsReader ? mSettingsReader->GetRecoveryPropList() : nullptr;
}

// ---- Folders

std::vector<vidavad::UTF16String> FileSystemSerializer::GetRecoveryFilePaths(const vidavad::UTF16String& inFolder) {
    std::vector<vidavad::UTF16String> paths;
    for (const File& file : {GetBlockTableFile(inFolder), GetSettingsFile(inFolder), GetFileListFile(inFolder)})
        if (file.Exists()) paths.push_back(file.FullPath());
    return paths;
}

bool FileSystemSerializer::HasRecoveryFiles(const vidavad::UTF16String& inFolder) {
    return GetRecoveryFilePaths(inFolder).size() == 3;
}

std::unique_ptr<RecoveryFileReader> FileSystemSerializer::ReadFileList(const vidavad::UTF16String& inFolder) {
    const File file = GetFileListFile(inFolder);
    return file.Exists() ? std::make_unique<RecoveryFileReader>(file) : nullptr;
}

void FileSystemSerializer::WriteStatusPage(vidavad::UTF16StringStream& outPage) {
    const auto text = [](bool inValue) { return inValue ? u"True" : u"False"; };
    const std::lock_guard lock(mMutex);
    outPage << u"Is Set to Flush:  " << text(mIsFlushPending) << u"\r\n";
    if (mFlushExecutor) {
        outPage << u"Flush Executor Thread Count:  " << mFlushExecutor->GetThreadCount() << u"\r\n";
        outPage << u"Flush Executor Terminated:  " << text(mFlushExecutor->IsTerminated()) << u"\r\n";
    }
    if (mRawStream)
        outPage << u"Raw Byte Stream Position:  " << mRawStream->CurPos() << u" / " << mRawStream->Length() << u"\r\n";
    if (mBufferedStream) outPage << u"Buffered Byte Stream Position:  " << mBufferedStream->CurPos() << u"\r\n";
}

}  // namespace vtb::afs
