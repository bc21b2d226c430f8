#include "vtbackend/AudioFileSubSystem/FileSystemSerializer.h"

#include "vtbackend/AudioFileSubSystem/BlockTable.h"
#include "vtbackend/AudioFileSubSystem/LoggedFile.h"
#include "vtbackend/AudioFileSubSystem/RecoveryFileReader.h"
#include "vtbackend/AudioFileSubSystem/RecoveryFileWriter.h"
#include "vtbackend/core/AppConstants.h"
#include "vtbackend/core/FileUtils.h"
#include "vtbackend/layers/vidavad/Debug.h"
#include "vtbackend/layers/vidavad/Executors.h"
#include "vtbackend/layers/vidavad/Failures.h"
#include "vtbackend/layers/vidavad/FileNames.h"
#include "vtbackend/layers/vidavad/FileSupport.h"
#include "vtbackend/layers/vidavad/Text.h"

#include <algorithm>
#include <cerrno>
#include <exception>
#include <initializer_list>
#include <iterator>
#include <utility>

// The block table file; every field is a 32-bit little-endian word:
//
//      0  head of the list of valid records     4  head of the list of empty records
//      8  record 0:  no block; its first 8 bytes are the number of the file (see LoggedFile)
//     28  record 1:  source index | source block | byte count | flags | next
//     48  record 2:  ...
//
// The number of records is what the file has room for.
namespace vtb::afs {

using vidavad::filesupport::Dir;
using vidavad::filesupport::File;

namespace {

constexpr char kStatusPage[] = "vtb.FileSystemSerializer";
constexpr std::uint32_t kFlushDelayInMilliseconds = 1000;
constexpr std::int64_t kHeaderSize = 8;
constexpr std::size_t kByteCount = 2;  // in a record

constexpr char16_t kBlockTable[] = u"@0@1BlockRecovery", kLog[] = u"@0@1BlockRecoveryLog",
                   kFileList[] = u"@0@1FileRecovery.xml", kSettings[] = u"@0@1SettingsRecovery.xml";

File GetFile(const vidavad::UTF16String& inFolder, const char16_t* inName) {
    const vidavad::UTF16String name = vidavad::utility::ReplaceInString(
        inName, AppConstants::GetAppName(), AppConstants::GetMajorVersion(AppConstants::kVersionType_Number));
    return File::Private(File(Dir(inFolder), name).FullPath());
}

FileSystemSerializer::Record MakeRecord(const VirtualAudioBlock& inBlock) {
    return {inBlock.sourceIndex, inBlock.sourceBlock, inBlock.byteCount, inBlock.flags, inBlock.next};
}

/// Links above all: what they lead to is not ours to write. One that is missing may be made by another program now.
void DeleteForeignFiles(std::initializer_list<File> inFiles) {
    for (const File& file : inFiles) {
        vidavad::filesupport::DeleteLink(file);
        if (file.Exists() && !file.IsOwn()) fileutils::DeleteAFile(file);
    }
}

/// A program that starts or ends in the same folder just now may make or delete them at any step.
std::unique_ptr<LoggedFile> OpenBlockTable(const File& inFile, const File& inLog) {
    constexpr int kMostTries = 10;
    for (int i = 1;; ++i) {
        try {
            return std::make_unique<LoggedFile>(inFile, inLog, kHeaderSize);
        } catch (const vidavad::filesupport::file_exception& error) {
            if ((error.GetErrno() != EEXIST && error.GetErrno() != ENOENT) || i == kMostTries) throw;
        }
    }
}

std::unique_ptr<RecoveryFileReader> ReadList(const File& inFile) {
    return inFile.IsOwn() ? std::make_unique<RecoveryFileReader>(inFile) : nullptr;
}

/// Where the record tells of audio.
std::optional<AudioPlace> GetPlace(const FileSystemSerializer::Record& inRecord) {
    const auto& [source, position, bytes, flags, next] = inRecord;
    const bool hasAudio = (flags & kBlock_InUse) != 0 && (flags & kBlock_Null) == 0;
    return hasAudio ? std::optional(AudioPlace{source, position}) : std::nullopt;
}

/// Whether the disk has not taken it.
bool IsMissing(const FileSystemSerializer::Record& inRecord, const UnwrittenAudio& inUnwritten) {
    const auto place = GetPlace(inRecord);
    return place && inUnwritten.Contains(*place);
}

constexpr std::int64_t kRecordSize = sizeof(FileSystemSerializer::Record);

std::int64_t GetOffset(BlockIndex inBlock) {
    return kHeaderSize + kRecordSize * inBlock;
}

}  // namespace

FileSystemSerializer::FileSystemSerializer(AudioFlush inBringAudioToDisk)
    : mBringAudioToDisk(std::move(inBringAudioToDisk)) {
    vidavad::debug::RegisterDebugMonitorCallback(
        kStatusPage, [this](vidavad::UTF16StringStream& outPage) { WriteStatusPage(outPage); });
}

FileSystemSerializer::~FileSystemSerializer() {
    StopFlushing();
}

bool FileSystemSerializer::SetUp(const vidavad::UTF16String& inFolder, bool inKeepBlocks) {
    StopFlushing();
    const std::lock_guard lock(mWriteMutex);
    mBlockTable.reset();
    for (List* const list : {&mFileList, &mSettings}) list->reader.reset();
    try {
        const File blocks = GetFile(inFolder, kBlockTable), log = GetFile(inFolder, kLog);
        if (!inKeepBlocks) DeleteForeignFiles({blocks, log});
        mBlockTable = OpenBlockTable(blocks, log);
        if (!inKeepBlocks) {
            // First those without which the others mean nothing: a failure in between leaves nothing to recover.
            for (const File& file : {GetFile(inFolder, kFileList), GetFile(inFolder, kSettings)})
                fileutils::DeleteAFile(file);
            log.BringNameToDisk();
            mBlockTable->Clear();
        }
    } catch (const vidavad::filesupport::file_exception& error) {
        if (error.GetErrno() == EWOULDBLOCK) return false;
        mBlockTable.reset();  // the system works on without recovery, and whoever stores a document hears of it
    }
    if (!mBlockTable && !inKeepBlocks) {
        const std::lock_guard changes(mChangeMutex);
        mIsMissing = true;
        return true;
    }
    mFolder = inFolder;
    if (inKeepBlocks) {
        mFileList.reader = ReadFileList(mFolder);
        mSettings.reader = ReadList(GetFile(mFolder, kSettings));
    }
    {
        const auto lists = LockLists();
        mFileList.writer = std::make_unique<RecoveryFileWriter>(GetFile(mFolder, kFileList), u"FileSystemFileList");
        mSettings.writer = std::make_unique<RecoveryFileWriter>(GetFile(mFolder, kSettings), u"FileSystemSettings");
        mFileList.isOwed = mSettings.isOwed = false;
        mFileList.newSources.clear();
    }
    const std::lock_guard changes(mChangeMutex);
    mChanges = {};
    mOwed = {};
    mWrittenChanges = mChangesWithAudio = 0;
    mIsFlushPending = mIsFlushPosted = false;
    mIsRecording = mBlockTable != nullptr;
    mIsMissing = !mIsRecording;
    mFlushExecutor = vidavad::threads::CreateIOBoundExecutor();
    return true;
}

/// The executor goes without our locks, since a flush that runs on it takes them.
void FileSystemSerializer::StopFlushing() {
    std::shared_ptr<vidavad::threads::AsyncExecutor> executor;
    {
        const std::lock_guard lock(mChangeMutex);
        executor = std::move(mFlushExecutor);
        mIsRecording = mIsFlushPending = false;
    }
    if (!executor) return;
    executor->Terminate();
    executor->WaitUntilDrained();
}

void FileSystemSerializer::Terminate() {
    vidavad::debug::UnregisterDebugMonitorCallback(kStatusPage);
    StopWriting(true);
}

/// Without writers nothing is written any more, whoever still opens or closes files. They are deleted before others may
/// have the folder.
void FileSystemSerializer::StopWriting(bool inDeleteFiles) {
    StopFlushing();
    const std::lock_guard lock(mWriteMutex);
    const auto lists = LockLists();
    if (!mFileList.writer) return;
    if (inDeleteFiles) {
        for (const vidavad::UTF16String& path : GetRecoveryFilePaths(mFolder)) {
            fileutils::DeleteAFile(File(path));
            vidavad::filesupport::DeleteLeftoversOfSaves(File(path));  // of a run that was killed
        }
    }
    for (List* const list : {&mFileList, &mSettings}) list->writer.reset();
    mBlockTable.reset();
}

// ---- Blocks

void FileSystemSerializer::Changes::Forget(const Run& inRun) {
    const auto end = inRun.first + static_cast<BlockIndex>(inRun.records.size());
    blocks.erase(blocks.lower_bound(inRun.first), blocks.lower_bound(end));
}

/// Only moves what is there, so it cannot fail.
void FileSystemSerializer::Changes::TakeOver(Changes& ioNewer) {
    for (const Run& run : ioNewer.runs) Forget(run);
    runs.splice(runs.end(), ioNewer.runs);
    ioNewer.blocks.merge(blocks);  // what changed again is as it is now
    blocks = std::exchange(ioNewer.blocks, {});
    givenUp.merge(ioNewer.givenUp);
    ioNewer.givenUp.clear();
    if (ioNewer.heads) heads = std::exchange(ioNewer.heads, {});
    count = ioNewer.count;
}

void FileSystemSerializer::Changes::KeepOnly(const UnwrittenAudio& inUnwritten) {
    runs.clear();
    heads.reset();
    givenUp.clear();
    std::erase_if(blocks, [&](const auto& inBlock) { return !IsMissing(inBlock.second, inUnwritten); });
}

void FileSystemSerializer::UpdateBlock(BlockIndex inIndex, const VirtualAudioBlock& inBlock) {
    VIDAVAD_PROFILE_SCOPE("FileSystemSerializer::UpdateBlock");
    const std::lock_guard lock(mChangeMutex);
    if (!mIsRecording) return;
    const Record record = MakeRecord(inBlock);
    mChanges.blocks[inIndex] = record;
    if (!GetPlace(record)) mChanges.givenUp.insert(inIndex);
    ++mChanges.count;
    ScheduleFlush();
}

void FileSystemSerializer::UpdateBlocks(BlockIndex inFirst, BlockIndex inEnd, const BlockTable& inTable) {
    Run run{std::max(inFirst, kNoBlock + 1), {}};
    run.records.reserve(inEnd - run.first);
    for (BlockIndex i = run.first; i < inEnd; ++i) run.records.push_back(MakeRecord(inTable.At(i)));
    const std::lock_guard lock(mChangeMutex);
    if (!mIsRecording) return;
    ++mChanges.count;
    mChanges.Forget(run);
    mChanges.runs.push_back(std::move(run));
    ScheduleFlush();
}

void FileSystemSerializer::UpdateBlockListIndexes(BlockIndex inValidHead, BlockIndex inEmptyHead) {
    VIDAVAD_PROFILE_SCOPE("FileSystemSerializer::UpdateBlockListIndexes");
    const std::lock_guard lock(mChangeMutex);
    if (!mIsRecording) return;
    ++mChanges.count;
    mChanges.heads = FreeListHeads{inValidHead, inEmptyHead};
    ScheduleFlush();
}

std::uint64_t FileSystemSerializer::GetChangeCount() const {
    const std::lock_guard lock(mChangeMutex);
    return mChanges.count;
}

bool FileSystemSerializer::AreOnDisk(std::uint64_t inChangeCount) const {
    const std::lock_guard lock(mChangeMutex);
    return !mIsRecording || mWrittenChanges >= inChangeCount;
}

bool FileSystemSerializer::AreOnDiskWithAudio(std::uint64_t inChangeCount) const {
    const std::lock_guard lock(mChangeMutex);
    return mIsRecording ? mChangesWithAudio >= inChangeCount : !mIsMissing;
}

/// Called with mChangeMutex held.
void FileSystemSerializer::ScheduleFlush() {
    mIsFlushPending = true;
    if (!mFlushExecutor || mIsFlushPosted) return;
    mFlushExecutor->CallAsynchronously([this] { FlushWhenDue(); }, kFlushDelayInMilliseconds);
    mIsFlushPosted = true;
}

void FileSystemSerializer::FlushWhenDue() {
    std::unique_lock lock(mChangeMutex);
    if (!IsMuchUnderWay()) {
        lock.unlock();
        FlushBlockList();
        lock.lock();
    }
    mIsFlushPosted = false;
    if (mIsFlushPending) ScheduleFlush();
}

/// An operation writes hours of audio within seconds, and much slower while the disk takes what came before. Nobody
/// relies on it yet, but a recording beside it must not wait for long.
bool FileSystemSerializer::IsMuchUnderWay() {
    constexpr std::size_t kMuch = 4000;  // blocks since the last look; no recording has as many
    constexpr std::uint32_t kMostDelays = 2;
    const std::size_t before = std::exchange(mChangedBlocksBefore, mChanges.blocks.size());
    return mChanges.blocks.size() > before + kMuch && mFlushDelays++ < kMostDelays;
}

Answer FileSystemSerializer::FlushBlockList() {
    VIDAVAD_PROFILE_SCOPE("FileSystemSerializer::FlushBlockList");
    const std::lock_guard write(mWriteMutex);
    {
        const std::lock_guard lock(mChangeMutex);
        if (!std::exchange(mIsFlushPending, false)) return Answer::kThere;
        mOwed.TakeOver(mChanges);
        mChangedBlocksBefore = mFlushDelays = 0;
    }
    Answer answer = Answer::kRefused;
    try {
        answer = WriteOwedChanges();
    } catch (const std::exception&) {
        vidavad::debug::TraceFailure("The recovery files could not be written");
    }
    if (answer == Answer::kThere) return answer;
    const std::lock_guard lock(mChangeMutex);
    ScheduleFlush();  // nothing else may come that would have it written
    return answer;
}

/// The changes were taken first: what follows then covers all audio and every source that they tell of.
Answer FileSystemSerializer::WriteOwedChanges() {
    UnwrittenAudio unwritten = mBringAudioToDisk ? mBringAudioToDisk() : UnwrittenAudio();
    if (!WriteOwedLists()) {
        const auto lists = LockLists();
        unwritten.Add({mFileList.newSources, {}, Answer::kRefused});
    }
    WriteChanges(unwritten);
    mOwed.KeepOnly(unwritten);
    const std::lock_guard lock(mChangeMutex);
    mWrittenChanges = mOwed.count;
    if (unwritten.IsEmpty() && unwritten.answer != Answer::kRefused) mChangesWithAudio = mOwed.count;
    return unwritten.answer;
}

void FileSystemSerializer::WriteChanges(const UnwrittenAudio& inUnwritten) {
    if (!mBlockTable) return;
    const auto write = [this](BlockIndex inFirst, const Record* inRecords, std::size_t inCount) {
        mBlockTable->Write(GetOffset(inFirst), inRecords, inCount * sizeof(Record));
    };
    for (const Run& run : mOwed.runs) write(run.first, run.records.data(), run.records.size());
    for (auto [index, record] : mOwed.blocks) {
        if (IsMissing(record, inUnwritten) && !FindCopy(record)) {
            // For the next run there is what the file had of it before, or else a gap, but no old audio.
            Record before{};
            mBlockTable->Read(GetOffset(index), &before, sizeof(before));
            const bool isSameAudio = GetPlace(before) == GetPlace(record) && !mOwed.givenUp.contains(index);
            record[kByteCount] = isSameAudio ? before[kByteCount] : 0;
        }
        write(index, &record, 1);
    }
    if (mOwed.heads) mBlockTable->Write(0, &*mOwed.heads, sizeof(FreeListHeads));
    mBlockTable->Commit();
}

void FileSystemSerializer::AddCopy(const AudioPlace& inPlace, const AudioPlace& inCopy) {
    const std::lock_guard lock(mChangeMutex);
    mCopies.insert_or_assign(inPlace, inCopy);
    if (mIsRecording) ScheduleFlush();
}

void FileSystemSerializer::ForgetCopy(const AudioPlace& inPlace) {
    const std::lock_guard lock(mChangeMutex);
    mCopies.erase(inPlace);
}

bool FileSystemSerializer::FindCopy(Record& ioRecord) const {
    const auto lists = LockLists();
    const std::lock_guard lock(mChangeMutex);
    const auto copy = mCopies.find({ioRecord[0], ioRecord[1]});
    if (copy == mCopies.end() || mFileList.newSources.contains(copy->second.source)) return false;
    ioRecord[0] = copy->second.source;
    ioRecord[1] = copy->second.block;
    return true;
}

std::uint32_t FileSystemSerializer::GetRecoveredBlockCount() const {
    const std::lock_guard lock(mWriteMutex);
    const File file = GetFile(mFolder, kBlockTable);
    if (!file.Exists()) return 0;
    const std::int64_t count = std::max<std::int64_t>(file.Size() - kHeaderSize, 0) / kRecordSize;
    return static_cast<std::uint32_t>(std::min<std::int64_t>(count, kNoSourceBlock));
}

bool FileSystemSerializer::ReadRecoveredBlocks(const BlockTable& inTable) const {
    const std::lock_guard lock(mWriteMutex);
    std::vector<Record> records(std::min(GetRecoveredBlockCount(), inTable.GetCount()));
    if (records.empty()) return true;
    try {
        vidavad::filesupport::IPlatformByteStream stream(GetFile(mFolder, kBlockTable));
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
    const std::lock_guard lock(mWriteMutex);
    FreeListHeads heads;
    try {
        vidavad::filesupport::IPlatformByteStream(GetFile(mFolder, kBlockTable)).ReadBlock(&heads, sizeof(heads));
    } catch (const vidavad::filesupport::file_exception&) {
        return {};
    }
    return heads;
}

// ---- Sources and settings

vidavad::proplist::PropList* FileSystemSerializer::GetFileListRecoveryData() {
    const auto lock = LockLists();
    return mFileList.writer ? mFileList.writer->GetRecoveryPropList(false) : nullptr;
}

vidavad::proplist::PropList* FileSystemSerializer::GetSettingsRecoveryData() {
    const auto lock = LockLists();
    return mSettings.writer ? mSettings.writer->GetRecoveryPropList(true) : nullptr;
}

void FileSystemSerializer::WriteFileListRecoverySoon(SourceIndex inNewSource) {
    if (inNewSource != kNoSource) {
        const auto lists = LockLists();
        mFileList.newSources.insert(inNewSource);
    }
    mFileList.isOwed = true;
    const std::lock_guard lock(mChangeMutex);
    ScheduleFlush();
}

/// Writes a copy, since whoever changes the list must not wait for the disk. What the disk refuses is written with the
/// next flush.
bool FileSystemSerializer::WriteList(List& ioList) {
    const std::lock_guard write(mWriteMutex);
    std::unique_lock lists = LockLists();
    if (!ioList.writer) return false;
    RecoveryFileWriter copy = *ioList.writer;
    std::set<SourceIndex> newSources = std::exchange(ioList.newSources, {});
    ioList.isOwed = false;
    lists.unlock();
    if (copy.WriteRecoveryDataToFile()) return true;
    lists.lock();
    ioList.newSources.merge(newSources);
    ioList.isOwed = true;
    const std::lock_guard lock(mChangeMutex);
    ScheduleFlush();
    return false;
}

bool FileSystemSerializer::WriteOwedLists() {
    const bool isFileListWritten = !mFileList.isOwed || WriteList(mFileList);
    return (!mSettings.isOwed || WriteList(mSettings)) && isFileListWritten;
}

const vidavad::proplist::PropList* FileSystemSerializer::GetRecoveredFileListData() const {
    const std::lock_guard lock(mWriteMutex);
    return mFileList.reader ? mFileList.reader->GetRecoveryPropList() : nullptr;
}

const vidavad::proplist::PropList* FileSystemSerializer::GetRecoveredSettingsData() const {
    const std::lock_guard lock(mWriteMutex);
    return mSettings.reader ? mSettings.reader->GetRecoveryPropList() : nullptr;
}

// ---- Folders

std::vector<vidavad::UTF16String> FileSystemSerializer::GetRecoveryFilePaths(const vidavad::UTF16String& inFolder) {
    std::vector<vidavad::UTF16String> paths;
    for (const File& file : {GetFile(inFolder, kBlockTable), GetFile(inFolder, kSettings), GetFile(inFolder, kFileList),
                             GetFile(inFolder, kLog)})
        if (file.Exists()) paths.push_back(file.FullPath());
    return paths;
}

bool FileSystemSerializer::HasRecoveryFiles(const vidavad::UTF16String& inFolder) {
    return GetFile(inFolder, kBlockTable).Exists() && GetFile(inFolder, kSettings).Exists() &&
           GetFile(inFolder, kFileList).Exists();
}

std::unique_ptr<RecoveryFileReader> FileSystemSerializer::ReadFileList(const vidavad::UTF16String& inFolder) {
    return ReadList(GetFile(inFolder, kFileList));
}

void FileSystemSerializer::WriteStatusPage(vidavad::UTF16StringStream& outPage) {
    const auto text = [](bool inValue) { return inValue ? u"True" : u"False"; };
    const std::lock_guard write(mWriteMutex);
    const std::lock_guard lock(mChangeMutex);
    outPage << u"Is Set to Flush:  " << text(mIsFlushPending) << u"\r\n";
    if (mFlushExecutor) {
        outPage << u"Flush Executor Thread Count:  " << mFlushExecutor->GetThreadCount() << u"\r\n";
        outPage << u"Flush Executor Terminated:  " << text(mFlushExecutor->IsTerminated()) << u"\r\n";
    }
    if (!mBlockTable) return;
    const auto& stream = mBlockTable->GetStream();
    outPage << u"Raw Byte Stream Position:  " << stream.CurPos() << u" / " << stream.Length() << u"\r\n";
    outPage << u"Buffered Byte Stream Position:  " << mBlockTable->GetBuffer().CurPos() << u"\r\n";
}

}  // namespace vtb::afs
