// What is recorded for the next run, and what a crashed run left.
#include "vtbackend/AudioFileSubSystem/AudioFileSystem.h"
#include "vtbackend/AudioFileSubSystem/AudioFileSource.h"
#include "vtbackend/AudioFileSubSystem/AudioWaveFileReader.h"
#include "vtbackend/AudioFileSubSystem/BlockTableRepair.h"
#include "vtbackend/AudioFileSubSystem/FileSystemSerializer.h"
#include "vtbackend/AudioFileSubSystem/RecoveryFileReader.h"
#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.h"
#include "vtbackend/core/PerformanceSettings.h"
#include "vtbackend/layers/vidavad/Debug.h"
#include "vtbackend/layers/vidavad/FileSupport.h"
#include "vtbackend/layers/vidavad/PropList.h"
#include "vtbackend/layers/vidavad/Text.h"

#include <algorithm>
#include <cstring>
#include <map>
#include <string>

namespace vtb::afs {

using vidavad::UTF16String;
using vidavad::filesupport::File;
using vidavad::proplist::PropList;

namespace {

constexpr char kFileKey[] = "File_";

struct MediaFileOpenerSlot {
    std::mutex mutex;
    MediaFileOpener opener;
};
MediaFileOpenerSlot& GetMediaFileOpener() {
    static MediaFileOpenerSlot slot;
    return slot;
}

bool IsWaveFile(const UTF16String& inPath) {
    char id[4] = {};
    try {
        vidavad::filesupport::IPlatformByteStream(File(inPath)).ReadBlock(id, sizeof(id));
    } catch (const vidavad::filesupport::file_exception&) {
        return false;
    }
    return std::memcmp(id, "RIFF", 4) == 0 || std::memcmp(id, "RF64", 4) == 0;
}

/// The media host first, then the WAVE codec. A WAVE file that neither can read has no audio for us; any other file is
/// read as raw bytes.
ReopenedMediaFile ReopenFileInPlace(const UTF16String& inPath) {
    MediaFileOpener opener;
    {
        MediaFileOpenerSlot& slot = GetMediaFileOpener();
        const std::lock_guard lock(slot.mutex);
        opener = slot.opener;
    }
    if (opener) {
        ReopenedMediaFile file = opener(inPath);
        if (file.reader) return file;
    }
    const File file(inPath);
    if (!IsWaveFile(inPath)) return {nullptr, file.Exists() ? file.Size() : 0};
    const boost::intrusive_ptr<AudioWaveFileReader> reader(new AudioWaveFileReader(inPath));
    return {reader, reader->GetLength()};
}

bool ReadTempDrive(const PropList& inList, TempDrive& outDrive) {
    return inList.GetValue("DriveName", outDrive.rootPath) && inList.GetValue("Directory", outDrive.directory) &&
           inList.GetValue("KeepFree", outDrive.keepFreeInK) && inList.GetValue("EstFreeSpace", outDrive.freeSpace);
}

bool ReadTempFileSlot(const PropList& inList, TempFileSlot& outSlot) {
    return inList.GetValue("MaxTempSize", outSlot.maxSizeInK) &&
           inList.GetValue("AudioSourceIdx", outSlot.sourceIndex) && outSlot.sourceIndex < kMaxSources &&
           inList.GetValue("Directory", outSlot.directory) && inList.GetValue("Filename", outSlot.filePath) &&
           inList.GetValue("TempDirFlags", outSlot.kind) && inList.GetValue("DriveSpace", outSlot.driveIndex) &&
           outSlot.driveIndex >= 0 && outSlot.driveIndex < 4;
}

/// "TempDrive_0", "TempDrive_1" and so on, up to the first that is missing. False when one cannot be read.
template <class Entry, std::size_t kSize>
bool ReadEntries(const PropList& inSettings, const std::string& inKey, bool (*inRead)(const PropList&, Entry&),
                 std::array<Entry, kSize>& outEntries, std::uint32_t& outCount) {
    for (outCount = 0; outCount < kSize; ++outCount) {
        const PropList* entry = inSettings.GetSubList(inKey + std::to_string(outCount));
        if (!entry) break;
        if (!inRead(*entry, outEntries[outCount])) return false;
    }
    return true;
}

bool ReadFourNumbers(const PropList& inSettings, const char* inKey, std::array<std::uint32_t, 4>& outNumbers) {
    std::vector<std::uint32_t> numbers;
    if (!inSettings.GetValue(inKey, numbers)) return false;
    std::copy_n(numbers.begin(), std::min(numbers.size(), outNumbers.size()), outNumbers.begin());
    return true;
}

}  // namespace

// ---- Recording

void AudioFileSystem::RecordBlock(BlockIndex inBlock) {
    mSerializer->UpdateBlock(inBlock, mBlockTable.At(inBlock));
}

void AudioFileSystem::RecordListHeads() {
    mSerializer->UpdateBlockListIndexes(mValidListHead, mEmptyListHead);
}

void AudioFileSystem::UpdateRecoveryFileForBlockChange(BlockIndex inBlock) {
    const auto system = Current();
    if (system && system->GetBlockPtrFromIndexImpl(inBlock)) system->RecordBlock(inBlock);
}

void AudioFileSystem::UpdateRecoveryOfAudioFileSource(SourceIndex inIndex, bool inWriteNow) {
    const std::lock_guard lock(mSourceListMutex);
    if (inIndex >= mSources.size()) return;
    const std::string key = kFileKey + std::to_string(inIndex);
    const UTF16String name = mSources[inIndex]->GetFileName();
    auto listLock = mSerializer->LockLists();
    PropList* files = mSerializer->GetFileListRecoveryData();
    if (!files) return;
    bool isChanged = true;
    if (name.empty()) {
        isChanged = files->RemoveValue(key);
    } else {
        PropList& entry = *files->NewSubList(key);
        entry.Clear();
        entry.SetValue("FileName", name);
        entry.SetValue("SourceFlags", mSources[inIndex]->GetFlags());
    }
    listLock.unlock();
    if (inWriteNow && isChanged) mSerializer->WriteFileListRecovery();
}

// ---- What a folder holds

bool AudioFileSystem::DoesFolderHaveValidRecoveryData(const UTF16String& inFolder) {
    return FileSystemSerializer::HasRecoveryFiles(inFolder);
}

void AudioFileSystem::GetReferencedRecoveryFiles(const UTF16String& inFolder, std::vector<UTF16String>& outPaths) {
    outPaths = FileSystemSerializer::GetRecoveryFilePaths(inFolder);
    const auto fileList = FileSystemSerializer::ReadFileList(inFolder);
    if (!fileList || !fileList->GetRecoveryPropList()) return;
    const PropList& files = *fileList->GetRecoveryPropList();
    for (const auto& key : files.GetKeys()) {
        const PropList* entry = key.starts_with(kFileKey) ? files.GetSubList(key) : nullptr;
        std::uint32_t flags = 0;
        UTF16String name;
        if (entry && entry->GetValue("SourceFlags", flags) && (flags & kSource_OnAnyTempDrive) != 0 &&
            entry->GetValue("FileName", name))
            outPaths.push_back(name);
    }
}

AudioFileSystem::FilePtr AudioFileSystem::RecoverAudioFile(const boost::intrusive_ptr<FileReader>&) {
    return {};
}

void AudioFileSystem::SetMediaFileOpener(MediaFileOpener inOpener) {
    MediaFileOpenerSlot& slot = GetMediaFileOpener();
    const std::lock_guard lock(slot.mutex);
    slot.opener = std::move(inOpener);
}

// ---- Restoring

bool AudioFileSystem::SetupTempDirsFromRecovery() {
    const PropList* settings = mSerializer->GetRecoveredSettingsData();
    const PropList* files = mSerializer->GetRecoveredFileListData();
    if (!settings || !files) return false;

    // Everything that can be refused is read before anything is changed.
    auto drives = mTempDrives;
    auto slots = mTempFileSlots;
    auto reRouteDrive = mReRouteDrive;
    auto routingCounter = mTempRoutingCounter;
    std::uint32_t driveCount = 0, slotCount = 0;
    std::int32_t firstSecondDriveSlot = -1;
    if (!ReadEntries(*settings, "TempDrive_", ReadTempDrive, drives, driveCount) ||
        !ReadEntries(*settings, "TempFile_", ReadTempFileSlot, slots, slotCount) ||
        !settings->GetValue("FirstTemp2file", firstSecondDriveSlot) ||
        !ReadFourNumbers(*settings, "ReRouteDrive", reRouteDrive))
        return false;
    ReadFourNumbers(*settings, "TempRoutingCounter", routingCounter);
    for (std::uint32_t kind : {1, 2}) {
        if (reRouteDrive[kind] != 1 && reRouteDrive[kind] != 2) reRouteDrive[kind] = kind;
    }

    const ScBlockListLock lock(*this);
    if (!LoadBlockTable()) return false;
    mTempDrives = drives;
    mTempDriveCount = driveCount;
    mTempFileSlots = slots;
    mTempFileSlotCount = slotCount;
    mFirstSecondDriveSlot = firstSecondDriveSlot;
    mReRouteDrive = reRouteDrive;
    mTempRoutingCounter = routingCounter;
    *mSerializer->GetFileListRecoveryData() = *files;  // it is written again and again from here on, always whole
    RestoreSources(*files);
    ReCalculateMaxTempFileSizes(kAllDrives);
    mIsReady = true;
    RestoreBlockTable();
    return true;
}

void AudioFileSystem::RestoreSources(const PropList& inFileList) {
    for (const auto& key : inFileList.GetKeys()) {
        const PropList* entry = key.starts_with(kFileKey) ? inFileList.GetSubList(key) : nullptr;
        SourceIndex index = kNoSource;
        const UTF16String number = vidavad::utility::UTF8to16(key.substr(std::strlen(kFileKey)));
        if (entry && vidavad::utility::StringToNumber(number, index) && index < mSources.size())
            RestoreSource(index, *entry);
    }
    for (std::uint32_t i = 0; i < mTempFileSlotCount; ++i) RestoreSourceOfSlot(mTempFileSlots[i]);
}

/// Space is looked for in every slot, also in one whose source could not be read from the list.
void AudioFileSystem::RestoreSourceOfSlot(const TempFileSlot& inSlot) {
    if ((mSources[inSlot.sourceIndex]->GetFlags() & kSource_Closed) == 0) return;
    constexpr std::uint32_t kDriveFlags[] = {kSource_OnFirstDrive, kSource_OnSecondDrive, kSource_OnThirdDrive,
                                             kSource_OnThirdDrive};
    PropList entry;
    entry.SetValue("FileName", inSlot.filePath);
    entry.SetValue("SourceFlags", kSource_TempFile | kDriveFlags[inSlot.driveIndex]);
    RestoreSource(inSlot.sourceIndex, entry);
}

void AudioFileSystem::RestoreSource(SourceIndex inIndex, const PropList& inEntry) {
    std::uint32_t flags = 0;
    UTF16String name;
    if (!inEntry.GetValue("SourceFlags", flags) || !inEntry.GetValue("FileName", name) || name.empty()) return;
    const bool isTemporary = (flags & kSource_OnAnyTempDrive) != 0;
    if (!isTemporary && (flags & kSource_ReadOnly) == 0) {
        static vidavad::debug::TraceSite trace("SetupTempDirsFromRecovery", 5);
        if (trace.Enabled())
            trace.Write("Recovering a file that we were writing into.  Changing the flag to 'read only' for recovery.");
        flags |= kSource_ReadOnly;
    }

    const File file(name);
    const ReopenedMediaFile media =
        isTemporary ? ReopenedMediaFile{nullptr, file.Exists() ? file.Size() : 0} : ReopenFileInPlace(name);
    const std::int64_t blockSize = perf::GetAFSBlockSize();
    const std::int64_t roundUp = isTemporary ? 0 : blockSize - 1;
    const auto blocks = static_cast<std::uint32_t>((media.audioBytes + roundUp) / blockSize);
    AudioFileSource& source = *mSources[inIndex];
    if ((flags & kSource_TempFile) != 0 && blocks == 0) {
        source.SetTotalSize(media.audioBytes);
        source.Open(name, flags | kSource_OpenLater, nullptr);
        UpdateRecoveryOfAudioFileSource(inIndex, false);
        return;
    }
    source.SetFileName(name);
    source.SetFlags(flags);
    source.SetReferencedBlocks(blocks);
    source.SetFirstFreeBlock(blocks);
    AudioSourceReOpen(inIndex, flags | kSource_ReopenTempFile, media.audioBytes, media.reader);
}

bool AudioFileSystem::LoadBlockTable() {
    const std::uint32_t count = std::max(mSerializer->GetRecoveredBlockCount(), 1u);
    while (mBlockTable.GetCount() < count && AllocateMoreVABlocks(false)) continue;
    return mSerializer->ReadRecoveredBlocks(mBlockTable);
}

void AudioFileSystem::RestoreBlockTable() {
    const FreeListHeads read = mSerializer->ReadRecoveredListHeads();
    const FreeListHeads heads =
        RepairBlockTable(mBlockTable, read, perf::GetAFSBlockSize(), [this](SourceIndex inIndex) {
            const auto source = GetAudioFileSourceImpl(inIndex);
            return source && (source->GetFlags() & kSource_OnAnyTempDrive) != 0;
        });
    mValidListHead = heads.valid;
    mEmptyListHead = heads.empty;
    mUnclaimedBlocks.resize(mBlockTable.GetCount());
    for (BlockIndex i = 1; i < mBlockTable.GetCount(); ++i) mUnclaimedBlocks[i] = mBlockTable.At(i).Is(kBlock_InUse);
    ReserveRestoredPositions();
    mSerializer->UpdateBlocks(0, mBlockTable.GetCount(), mBlockTable);
    RecordListHeads();
}

/// A file may have ended before its last blocks were written: their positions are taken all the same.
void AudioFileSystem::ReserveRestoredPositions() {
    std::map<SourceIndex, std::uint32_t> needed;
    for (BlockIndex i = 1; i < mBlockTable.GetCount(); ++i) {
        const VirtualAudioBlock& block = mBlockTable.At(i);
        if (block.Is(kBlock_Free) || block.Is(kBlock_Null) || block.sourceIndex >= mSources.size()) continue;
        std::uint32_t& blocks = needed[block.sourceIndex];
        blocks = std::max(blocks, block.sourceBlock + 1);
    }
    for (const auto& [index, blocks] : needed) {
        if (mSources[index]->GetReferencedBlocks() >= blocks) continue;
        mSources[index]->SetReferencedBlocks(blocks);
        mSources[index]->SetFirstFreeBlock(blocks);
        UpdateRecoveryOfAudioFileSource(index, false);
    }
    mSerializer->WriteFileListRecovery();
}

std::vector<BlockIndex> AudioFileSystem::ClaimRestoredBlocks(BlockIndex inStart) {
    const ScBlockListLock lock(*this);
    std::vector<BlockIndex> blocks;
    BlockIndex index = inStart;
    for (; index < mUnclaimedBlocks.size() && mUnclaimedBlocks[index]; index = mBlockTable.At(index).next) {
        mUnclaimedBlocks[index] = false;
        blocks.push_back(index);
    }
    // The link to a block that never reached the disk ends the list.
    if (!blocks.empty() && index != kNoBlock) {
        mBlockTable.At(blocks.back()).next = kNoBlock;
        RecordBlock(blocks.back());
    }
    return blocks;
}

}  // namespace vtb::afs
