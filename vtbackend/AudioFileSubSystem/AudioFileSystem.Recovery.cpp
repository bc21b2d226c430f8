// What is recorded for the next run, and what a crashed run left.
#include "vtbackend/AudioFileSubSystem/AudioFileSystem.h"
#include "vtbackend/AudioFileSubSystem/AudioFileCache.h"
#include "vtbackend/AudioFileSubSystem/AudioFileSource.h"
#include "vtbackend/AudioFileSubSystem/AudioWaveFileReader.h"
#include "vtbackend/AudioFileSubSystem/BlockTableRepair.h"
#include "vtbackend/AudioFileSubSystem/CacheManager.h"
#include "vtbackend/AudioFileSubSystem/FileSystemSerializer.h"
#include "vtbackend/AudioFileSubSystem/LeftoverTempFiles.h"
#include "vtbackend/AudioFileSubSystem/RecoveryFileReader.h"
#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.h"
#include "vtbackend/core/PerformanceSettings.h"
#include "vtbackend/layers/vidavad/Debug.h"
#include "vtbackend/layers/vidavad/Executors.h"
#include "vtbackend/layers/vidavad/Failures.h"
#include "vtbackend/layers/vidavad/FileSupport.h"
#include "vtbackend/layers/vidavad/ProcessWide.h"
#include "vtbackend/layers/vidavad/PropList.h"
#include "vtbackend/layers/vidavad/Text.h"
#include "vtbackend/layers/xmp/FileHandler.h"

#include <algorithm>
#include <cstring>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <utility>

namespace vtb::afs {

using vidavad::UTF16String;
using vidavad::filesupport::File;
using vidavad::proplist::PropList;

namespace {

constexpr char kFileKey[] = "File_";

struct CurrentMediaFileOpener : vidavad::utility::Replaceable<MediaFileOpener> {};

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
/// read as raw bytes, unless it was read through a plug-in: its bytes are no samples then. Nor does one have any that
/// only took the name.
ReopenedMediaFile ReopenFileInPlace(const SourceFile& inFile) {
    if (!inFile.mark.Fits(FileMark::Of(inFile.name))) return {};
    if (const MediaFileOpener opener = vidavad::utility::TheOne<CurrentMediaFileOpener>().Get()) {
        ReopenedMediaFile file = opener(inFile.name, inFile.opener);
        if (file.reader) return file;
    }
    const File file(inFile.name);
    if (!IsWaveFile(inFile.name)) return {nullptr, inFile.opener.empty() && file.Exists() ? file.Size() : 0};
    const boost::intrusive_ptr<AudioWaveFileReader> reader(new AudioWaveFileReader(inFile.name));
    if (!inFile.opener.empty() && !reader->HasPlainSamples()) return {};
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
template <class Entry>
bool ReadEntries(const PropList& inSettings, const std::string& inKey, bool (*inRead)(const PropList&, Entry&),
                 std::vector<Entry>& outEntries) {
    while (const PropList* entry = inSettings.GetSubList(inKey + std::to_string(outEntries.size())))
        if (!inRead(*entry, outEntries.emplace_back())) return false;
    return true;
}

/// New room in the temporary file is then found behind them.
void TakePositions(AudioFileSource& ioSource, std::uint32_t inCount) {
    if (ioSource.GetReferencedBlocks() >= inCount) return;
    ioSource.SetReferencedBlocks(inCount);
    ioSource.SetFirstFreeBlock(inCount);
}

bool ReadFourNumbers(const PropList& inSettings, const char* inKey, std::array<std::uint32_t, 4>& outNumbers) {
    std::vector<std::uint32_t> numbers;
    if (!inSettings.GetValue(inKey, numbers)) return false;
    std::copy_n(numbers.begin(), std::min(numbers.size(), outNumbers.size()), outNumbers.begin());
    return true;
}

}  // namespace

// ---- Recording

/// First the audio, then what tells of it: called before the block table is written. A drive that takes long goes on
/// without us, so that what others have is recorded meanwhile.
UnwrittenAudio AudioFileSystem::BringAudioToDisk() {
    std::set<Drive::Ptr> drives;
    for (const auto& [index, source] : mSources.GetOpen()) drives.insert(source->GetDrive());
    UnwrittenAudio unwritten;
    const bool isLastTime = mPhase == Phase::kEnding && mIsLeftToNextRun;
    const Patience patience(isLastTime ? Patience::Until::kTheEnd : Patience::Until::kShortly);
    for (const Drive::Ptr& drive : drives) unwritten.Add(BringToDrive(drive));
    // The system sees to what the drives have got by then. All else has moved away.
    return isLastTime ? UnwrittenAudio() : unwritten;
}

/// All that belongs there: from memory into its files, and from there to the disk for good. No disk refuses what
/// belongs into a file that is gone: whoever stores its documents hears of it, and nobody else.
UnwrittenAudio AudioFileSystem::BringToDrive(const Drive::Ptr& inDrive) {
    const UnwrittenAudio underWay{{}, {}, Answer::kUnderWay};
    const auto ask = [&](Drive::Lane inLane, const auto& inWork) {
        return inDrive->HasLostPatience(inLane) ? underWay : inDrive->Ask(inLane, underWay, inWork);
    };
    const auto write = [drive = inDrive] {
        UnwrittenAudio refused;
        for (const auto& cache : CacheManager::GetInstance().GetCaches()) cache->FlushDirtyBlocks(*drive, refused);
        return refused;
    };
    const auto sync = [drive = inDrive, self = boost::intrusive_ptr(this)] {
        UnwrittenAudio refused;
        for (const auto& [index, source] : self->mSources.GetOpen())
            if (source->GetDrive() == drive && !source->BringToDisk() && !source->IsGone())
                refused.Add({{index}, {}, Answer::kRefused});
        return refused;
    };
    UnwrittenAudio unwritten = ask(Drive::kWriting, write);
    if (unwritten.answer == Answer::kUnderWay)
        for (const auto& cache : CacheManager::GetInstance().GetCaches()) cache->CollectDirty(*inDrive, unwritten);
    unwritten.Add(ask(Drive::kSyncing, sync));
    return unwritten;
}

void AudioFileSystem::FlushRecoveryFiles() {
    const Patience patience(Patience::Until::kLastChance);
    const auto flush = [self = boost::intrusive_ptr(this)] { return self->mSerializer->FlushBlockList(); };
    mSerializer->GetDrive()->Ask(Drive::kReading, Answer::kUnderWay, flush);
}

bool AudioFileSystem::FlushSystemForRecover(AudioTempFileWriter*, bool) {
    return Forward(false, [](AudioFileSystem& s) { return s.mSerializer->FlushBlockList() == Answer::kThere; });
}

bool AudioFileSystem::BringStoredFilesToDisk() {
    return Forward(false, [](AudioFileSystem& s) {
        const std::uint64_t stored = s.mStoredChanges;
        if (s.mSerializer->AreOnDiskWithAudio(stored)) return true;
        const Answer answer = s.mSerializer->FlushBlockList();
        const bool isThere = s.mSerializer->AreOnDiskWithAudio(stored);
        if (!isThere && answer != Answer::kUnderWay) PostFileIOError();
        return isThere;
    });
}

void AudioFileSystem::LeaveAudioToNextRun() {
    if (const auto system = Current()) system->mIsLeftToNextRun = true;
}

void AudioFileSystem::NoteStoredChanges(std::uint64_t inChangeCount) {
    std::uint64_t count = mStoredChanges;
    while (count < inChangeCount && !mStoredChanges.compare_exchange_weak(count, inChangeCount)) continue;
}

std::uint64_t AudioFileSystem::GetChangeCount() const {
    return mSerializer->GetChangeCount();
}

void AudioFileSystem::BringToDisk(const FilePtr& inFile, std::function<void(bool)> inDone) {
    const auto system = inFile ? inFile->mSystem : nullptr;
    if (!system || system->mPhase == Phase::kEnded) {
        if (inDone) inDone(false);
        return;
    }
    const auto source = system->GetAudioFileSourceImpl(inFile->mUserFile);
    system->BringFileToDisk(source ? source->GetFileName() : UTF16String(), inFile->GetDrives(), std::move(inDone));
}

namespace {

/// Tells whoever waits for it when the work ends, whichever way.
struct Listener {
    std::function<void(bool)> tell;
    bool isThere = false;

    ~Listener() {
        try {
            if (tell) tell(isThere);
        } catch (...) {  // whatever a listener throws
            vidavad::debug::TraceFailure("Who waited for a file to be on the disk has thrown an exception");
        }
    }
};

}  // namespace

/// The file of the user by its name, since it may be closed meanwhile; what lies in temporary files with all else that
/// goes to these drives.
void AudioFileSystem::BringFileToDisk(const UTF16String& inPath, std::set<Drive::Ptr> inDrives,
                                      std::function<void(bool)> inDone) {
    // Nothing of it may stay with the caller, or he would be the one to tell.
    vidavad::threads::Function work = [this, inPath, drives = std::move(inDrives),
                                       listener = std::shared_ptr<Listener>(new Listener{std::move(inDone)})] {
        const Patience untilTheEnd(Patience::Until::kTheEnd);
        const auto bring = [inPath] {
            try {
                File(inPath).BringToDisk();
                File(inPath).BringNameToDisk();
                return true;
            } catch (const vidavad::filesupport::file_exception&) {
                return false;
            }
        };
        bool isThere = inPath.empty() || Drive::Of(inPath)->Ask(Drive::kSyncing, false, bring);
        for (const Drive::Ptr& drive : drives) isThere &= BringToDrive(drive).answer != Answer::kRefused;
        isThere &= !untilTheEnd.GetSleeper();  // what else is under way belongs to a file that is still to be made
        listener->isThere = mSerializer->FlushBlockList() != Answer::kRefused && isThere;
    };
    mSyncThreads->CallAsynchronously(std::move(work));
}

void AudioFileSystem::RecordBlock(BlockIndex inBlock) {
    mSerializer->UpdateBlock(inBlock, mBlockTable.At(inBlock));
}

void AudioFileSystem::RecordListHeads() {
    // One list of records with a position has room there; the next run finds the others by their flags.
    const auto list = std::ranges::find_if(mValidLists, [](const ValidList& inList) { return inList.count > 0; });
    mSerializer->UpdateBlockListIndexes(list == mValidLists.end() ? kNoBlock : list->head, mEmptyListHead);
}

void AudioFileSystem::UpdateRecoveryFileForBlockChange(BlockIndex inBlock) {
    const auto system = Current();
    if (system && system->GetBlockPtrFromIndexImpl(inBlock)) system->RecordBlock(inBlock);
}

/// Written with the next flush, so that many files can be opened or closed at the price of one save.
void AudioFileSystem::UpdateRecoveryOfAudioFileSource(SourceIndex inIndex) {
    const auto lists = mSerializer->LockLists();
    const auto source = GetAudioFileSourceImpl(inIndex);
    if (!source || (source->GetFlags() & kSource_Reserved) != 0) return;
    const std::string key = kFileKey + std::to_string(inIndex);
    const SourceFile file = source->GetFile();
    PropList* files = mSerializer->GetFileListRecoveryData();
    if (!files) return;
    UTF16String nameBefore;
    if (file.name.empty()) {
        if (!files->RemoveValue(key)) return;
    } else {
        PropList& entry = *files->NewSubList(key);
        entry.GetValue("FileName", nameBefore);
        entry.Clear();
        entry.SetValue("FileName", file.name);
        entry.SetValue("SourceFlags", source->GetFlags());
        if (!file.opener.empty()) entry.SetValue("Opener", file.opener);
        if (!file.mark.IsEmpty()) entry.SetValue("Mark", file.mark.ToNumbers());
    }
    mSerializer->WriteFileListRecoverySoon(file.name == nameBefore ? kNoSource : inIndex);
}

void AudioFileSystem::ReplaceKeepingAudio(const UTF16String& inPath, const std::function<void()>& inReplace) {
    // Or another one replaces it before this one has told of its own.
    const xmp::FileLock fileLock(File(inPath), xmp::FileLock::kChange);
    const SourceFile before = SourceFile::Of(inPath);
    for (SourceIndex i = 0; const auto source = GetAudioFileSource(i); ++i)
        if (source->GetFile().Is(before)) source->KeepMetadata();
    const auto system = Current();
    if (system) system->RecordWithoutMark(before);
    const auto renewMarks = [&] {
        if (!system) return;
        for (const auto& [index, source] : system->mSources.GetOpen()) {
            const SourceFile file = source->GetFile();
            if (!file.Is(before) || file.mark.IsEmpty() || !file.mark.Fits(before.mark)) continue;
            system->RenewMark(index);
            if (file.mark.ToNumbers() == before.mark.ToNumbers()) continue;
            SourceFile changed = source->GetFile();  // by another program before, which must stay known
            changed.mark.date = file.mark.date;
            changed.mark.size = file.mark.size;
            source->SetFile(std::move(changed));
        }
    };
    try {
        inReplace();
    } catch (...) {
        renewMarks();  // a part of the file may have changed
        throw;
    }
    renewMarks();
}

/// Until its new mark is known, its name tells enough: whenever the process is killed, the next run finds it.
void AudioFileSystem::RecordWithoutMark(const SourceFile& inFile) {
    bool hadMark = false;
    {
        const auto lists = mSerializer->LockLists();
        PropList* const files = mSerializer->GetFileListRecoveryData();
        for (const auto& [index, source] : mSources.GetOpen()) {
            const SourceFile file = source->GetFile();
            const bool isIt = file.Is(inFile) && file.mark.Fits(inFile.mark);
            PropList* const entry = files && isIt ? files->GetSubList(kFileKey + std::to_string(index)) : nullptr;
            hadMark |= entry && entry->RemoveValue("Mark");
        }
    }
    const Patience patience;
    const auto write = [self = boost::intrusive_ptr(this)] { return self->mSerializer->WriteFileListRecovery(); };
    if (hadMark) mSerializer->GetDrive()->Ask(Drive::kReading, false, write);
}

void AudioFileSystem::RenewMark(SourceIndex inIndex) {
    const auto source = GetAudioFileSourceImpl(inIndex);
    if (!source) return;
    SourceFile file = source->GetFile();
    file.Recognize();
    source->SetFile(std::move(file));
    UpdateRecoveryOfAudioFileSource(inIndex);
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
    vidavad::utility::TheOne<CurrentMediaFileOpener>().Set(std::move(inOpener));
}

// ---- Restoring

/// Audio that comes back stays in blocks of the size that it was written with. False for a size that cannot be.
bool AudioFileSystem::TakeOverBlockSize(std::uint32_t inBlockSize) {
    constexpr std::uint32_t kLargest = 64 << 20;
    const std::uint32_t own = perf::GetAFSBlockSize();
    const auto set = [](std::uint32_t inSize) {
        perf::InitializePerformanceSettings(inSize, perf::GetProcessingBlockSize(),
                                            perf::GetSequenceRendererBlockSize(), perf::GetConformBlockSize());
        return perf::GetAFSBlockSize() == inSize;
    };
    if (inBlockSize == own) return true;
    if (inBlockSize > kLargest || !set(inBlockSize)) {
        set(own);
        return false;
    }
    if (mBlockTable.GetCount() == 0) CacheManager::GetInstance().FollowBlockSize();
    return true;
}

bool AudioFileSystem::SetupTempDirsFromRecovery() {
    const PropList* settings = mSerializer->GetRecoveredSettingsData();
    const PropList* files = mSerializer->GetRecoveredFileListData();
    if (!settings || !files) return false;

    // Everything that can be refused is read before anything is changed.
    TempDrives drives;
    std::vector<TempFileSlot> slots;
    std::array<std::uint32_t, 4> reRouteDrive{}, routingCounter{};
    std::uint32_t blockSize = perf::GetAFSBlockSize();
    std::int32_t firstSecondDriveSlot = -1;
    if (!ReadEntries(*settings, "TempDrive_", ReadTempDrive, drives) ||
        !ReadEntries(*settings, "TempFile_", ReadTempFileSlot, slots) ||
        !settings->GetValue("FirstTemp2file", firstSecondDriveSlot) ||
        !ReadFourNumbers(*settings, "ReRouteDrive", reRouteDrive))
        return false;
    drives.resize(kMaxTempDrives);
    const auto isOurs = [&](const TempFileSlot& inSlot) {
        const File file(inSlot.filePath);
        return IsTempFileName(file.GetName(), mTempFileNamePrefix) &&
               file.Parent() == vidavad::filesupport::Dir(drives[inSlot.driveIndex].directory);
    };
    if (!std::ranges::all_of(slots, isOurs)) return false;
    settings->GetValue("BlockSize", blockSize);  // earlier versions didn't tell
    if (!TakeOverBlockSize(blockSize)) return false;
    ReadFourNumbers(*settings, "TempRoutingCounter", routingCounter);
    for (std::uint32_t kind : {1, 2})
        if (reRouteDrive[kind] == kind) routingCounter[kind] = 0;

    if (!LoadBlockTable()) return false;
    mTempDrives = drives;
    mTempFileSlots = slots;
    mFirstSecondDriveSlot = firstSecondDriveSlot;
    mTempRoutingCounter = routingCounter;
    {
        const auto lists = mSerializer->LockLists();
        *mSerializer->GetFileListRecoveryData() = *files;  // it is written again and again from here on, always whole
    }
    RestoreSources(*files);
    RestoreBlockTable();
    MeasureTempDrives();
    mPhase = Phase::kReady;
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
    for (const TempFileSlot& slot : mTempFileSlots) RestoreSourceOfSlot(slot);
}

/// Space is looked for in every slot, also in one whose source could not be read from the list.
void AudioFileSystem::RestoreSourceOfSlot(const TempFileSlot& inSlot) {
    if ((mSources[inSlot.sourceIndex]->GetFlags() & kSource_Closed) == 0) return;
    PropList entry;
    entry.SetValue("FileName", inSlot.filePath);
    entry.SetValue("SourceFlags", kSource_TempFile | kSource_OnFirstDrive << std::min(inSlot.driveIndex, 2));
    RestoreSource(inSlot.sourceIndex, entry);
}

void AudioFileSystem::RestoreSource(SourceIndex inIndex, const PropList& inEntry) {
    std::uint32_t flags = 0;
    UTF16String name;
    if (!inEntry.GetValue("SourceFlags", flags) || !inEntry.GetValue("FileName", name) || name.empty()) return;
    const bool isTemporary = (flags & kSource_OnAnyTempDrive) != 0;
    if (isTemporary && !IsTempFileName(File(name).GetName(), mTempFileNamePrefix)) return;
    if (!isTemporary && (flags & kSource_ReadOnly) == 0) {
        static vidavad::debug::TraceSite trace("SetupTempDirsFromRecovery", 5);
        if (trace.Enabled())
            trace.Write("Recovering a file that we were writing into.  Changing the flag to 'read only' for recovery.");
        flags |= kSource_ReadOnly;
    }

    AudioFileSource& source = *mSources[inIndex];
    const std::int64_t tempSize = isTemporary && File(name).IsOwn() ? File(name).Size() : 0;
    if (isTemporary && tempSize == 0) {
        source.Open(name, flags | kSource_TempFile | kSource_OpenLater, nullptr);
        UpdateRecoveryOfAudioFileSource(inIndex);
        return;
    }
    SourceFile file{name, {}, {}};
    std::vector<std::int64_t> mark;
    inEntry.GetValue("Opener", file.opener);  // files read without a plug-in have none
    inEntry.GetValue("Mark", mark);           // earlier versions didn't tell
    file.mark = FileMark::FromNumbers(mark);
    source.SetFlags(flags);
    source.SetFile(file);
    if (isTemporary) TakePositions(source, static_cast<std::uint32_t>(tempSize / perf::GetAFSBlockSize()));
    ReopenSource(inIndex, isTemporary ? ReopenedMediaFile{nullptr, tempSize} : ReopenFileInPlace(file));
}

/// A file without audio for us is left to others.
void AudioFileSystem::ReopenSource(SourceIndex inIndex, const ReopenedMediaFile& inFile) {
    if (inFile.audioBytes == 0) return;
    const auto source = mSources[inIndex];
    source->ReOpen(source->GetFlags() | kSource_ReopenTempFile, inFile.audioBytes, inFile.reader);
    if ((source->GetFlags() & kSource_OnAnyTempDrive) == 0)
        RenewMark(inIndex);
    else
        UpdateRecoveryOfAudioFileSource(inIndex);
}

bool AudioFileSystem::LoadBlockTable() {
    const std::uint32_t count = std::max(mSerializer->GetRecoveredBlockCount(), 1u);
    while (mBlockTable.GetCount() < count && AllocateMoreVABlocks(false)) continue;
    return mSerializer->ReadRecoveredBlocks(mBlockTable);
}

void AudioFileSystem::RestoreBlockTable() {
    const FreeListHeads read = mSerializer->ReadRecoveredListHeads();
    const auto getTempFileSize = [this](SourceIndex inIndex) {
        const auto source = GetAudioFileSourceImpl(inIndex);
        const bool isThere = source && (source->GetFlags() & kSource_OnAnyTempDrive) != 0 && !source->GetOpenLater();
        return isThere ? source->GetTotalSize() : kNoTempFile;
    };
    const FreeListHeads heads = RepairBlockTable(mBlockTable, read, perf::GetAFSBlockSize(), getTempFileSize);
    mEmptyListHead = heads.empty;
    ShareOutValidBlocks(heads.valid);
    mUnclaimedBlocks.resize(mBlockTable.GetCount());
    for (BlockIndex i = 1; i < mBlockTable.GetCount(); ++i) mUnclaimedBlocks[i] = mBlockTable.At(i).Is(kBlock_InUse);
    ReserveRestoredPositions();
    mSerializer->UpdateBlocks(0, mBlockTable.GetCount(), mBlockTable);
    RecordListHeads();
}

/// One list as the files have it becomes one for each drive.
void AudioFileSystem::ShareOutValidBlocks(BlockIndex inHead) {
    std::vector<BlockIndex> blocks;
    for (BlockIndex i = inHead; i != kNoBlock; i = mBlockTable.At(i).next) blocks.push_back(i);
    mValidLists = {};
    for (auto block = blocks.rbegin(); block != blocks.rend(); ++block) AddToValidList(*block);
}

/// A temporary file may have ended before its last blocks were written: their positions are taken all the same. One
/// that is missing altogether, with the drive that it lies on, must not be made anew: its audio is needed once it is
/// back. Any other file closes with the last of its blocks, of which some may have been moved away.
void AudioFileSystem::ReserveRestoredPositions() {
    std::map<SourceIndex, std::uint32_t> positions, blocksInPlace;
    for (BlockIndex i = 1; i < mBlockTable.GetCount(); ++i) {
        const VirtualAudioBlock& block = mBlockTable.At(i);
        if (block.Is(kBlock_Free) || block.Is(kBlock_Null) || block.sourceIndex >= mSources.size()) continue;
        if (FindSourceInPlace(i)) {
            ++blocksInPlace[block.sourceIndex];
        } else {
            std::uint32_t& count = positions[block.sourceIndex];
            count = std::max(count, block.sourceBlock + 1);
        }
    }
    for (const auto& [index, count] : blocksInPlace) mSources[index]->SetReferencedBlocks(count);
    for (SourceIndex i = 0; i < mSources.size(); ++i) CloseSourceIfUnused(i);
    for (const auto& [index, count] : positions) {
        AudioFileSource& source = *mSources[index];
        if (source.GetOpenLater()) source.SetFlags((source.GetFlags() & ~kSource_TempFile) | kSource_ReopenTempFile);
        TakePositions(source, count);
    }
    mSerializer->WriteFileListRecovery();
}

/// Opens one that was missing and is back.
bool AudioFileSystem::IsRestoredSourceThere(SourceIndex inIndex) {
    const auto source = GetAudioFileSourceImpl(inIndex);
    if (!source || (source->GetFlags() & kSource_Closed) != 0) return true;
    if ((source->GetFlags() & kSource_OnAnyTempDrive) != 0) return source->MakeAvailable();
    if (source->GetTotalSize() == 0) ReopenSource(inIndex, ReopenFileInPlace(source->GetFile()));
    return source->GetTotalSize() > 0;
}

std::vector<BlockIndex> AudioFileSystem::ClaimRestoredBlocks(BlockIndex inStart) {
    struct Claim {  // given up again unless it succeeds, also when there is no memory for a whole document
        AudioFileSystem& system;
        std::vector<BlockIndex> blocks;
        ~Claim() { system.GiveUpClaim(blocks); }
    };
    Claim claim{*this, {}};
    {
        const BlockListLock lock(mBlockListMutex);
        TakeUnclaimedBlocks(inStart, claim.blocks);
    }
    const auto isThere = [this](BlockIndex inBlock) {
        const VirtualAudioBlock& block = mBlockTable.At(inBlock);
        return block.Is(kBlock_Null) || IsRestoredSourceThere(block.sourceIndex);
    };
    if (claim.blocks.empty()) return {};
    if (!std::ranges::all_of(claim.blocks, isThere)) {
        mIsLeftToNextRun = true;  // as long as somebody asks for it each time
        return {};
    }
    const BlockListLock lock(mBlockListMutex);
    const BlockIndex last = claim.blocks.back();
    mBlockTable.At(inStart).flags &= ~kBlock_Left;
    mBlockTable.At(last).next = kNoBlock;  // the link to a block that never reached the disk ends the list
    RecordBlock(inStart);
    RecordBlock(last);
    return std::exchange(claim.blocks, {});
}

void AudioFileSystem::TakeUnclaimedBlocks(BlockIndex inStart, std::vector<BlockIndex>& outBlocks) {
    for (BlockIndex i = inStart; i < mUnclaimedBlocks.size() && mUnclaimedBlocks[i]; i = mBlockTable.At(i).next) {
        outBlocks.push_back(i);
        mUnclaimedBlocks[i] = false;
    }
}

/// Others may ask for them.
void AudioFileSystem::GiveUpClaim(const std::vector<BlockIndex>& inBlocks) {
    const BlockListLock lock(mBlockListMutex);
    for (const BlockIndex block : inBlocks)
        if (block < mUnclaimedBlocks.size()) mUnclaimedBlocks[block] = true;
}

void AudioFileSystem::LeaveToOthers(const std::vector<BlockIndex>& inBlocks) {
    if (inBlocks.empty()) return;
    const BlockListLock lock(mBlockListMutex);
    GiveUpClaim(inBlocks);
    mBlockTable.At(inBlocks.front()).flags |= kBlock_Left;
    RecordBlock(inBlocks.front());
}

BlockIndex AudioFileSystem::FindLeftFile(BlockIndex inFrom) const {
    for (BlockIndex i = inFrom; i < mUnclaimedBlocks.size(); ++i)
        if (mUnclaimedBlocks[i] && mBlockTable.At(i).Is(kBlock_Left)) return i;
    return kNoBlock;
}

std::int64_t AudioFileSystem::CountLeftStorage() const {
    std::int64_t count = 0;
    std::size_t most = mUnclaimedBlocks.size();  // a damaged list may have no end
    for (BlockIndex start = FindLeftFile(1); start != kNoBlock; start = FindLeftFile(start + 1)) {
        for (BlockIndex i = start; i < mUnclaimedBlocks.size() && mUnclaimedBlocks[i] && most-- > 0;) {
            count += mBlockTable.At(i).IsInTempStorage();
            i = mBlockTable.At(i).next;
        }
    }
    return count;
}

bool AudioFileSystem::MakeRoomOfLeftFile() {
    std::vector<BlockIndex> blocks;
    {
        const BlockListLock lock(mBlockListMutex);
        const auto isOfUse = [this](BlockIndex inStart) VT_REQUIRES(mBlockListMutex) {  // not on a drive that is away
            const auto source = GetAudioFileSourceImpl(mBlockTable.At(inStart).sourceIndex);
            const std::uint32_t drive = source ? GetTempDrive(source->GetFlags()) : 0;
            return drive > 0 && mTempDrives[drive - 1].isThere;
        };
        BlockIndex start = FindLeftFile(1);
        while (start != kNoBlock && !isOfUse(start)) start = FindLeftFile(start + 1);
        TakeUnclaimedBlocks(start, blocks);
    }
    const bool isAnyThere = !blocks.empty();
    GiveListBack(std::move(blocks), true);
    return isAnyThere;
}

bool AudioFileSystem::FlushRestoredAudioImpl(const UTF16String& inName) {
    const SourceFile file = SourceFile::Of(inName);
    for (SourceIndex i = 0; i < mSources.size(); ++i)  // one that was missing may be back, or was let go
        if (mSources[i]->GetFile().Is(file) && !mSources[i]->HasReader()) IsRestoredSourceThere(i);
    const std::lock_guard noClaims(mRestoreMutex);
    const FilePtr reader(new VirtualAudioFile(0, false));
    struct Loan {  // they still wait afterwards, also when there is no memory for the move
        AudioFileSystem& system;
        VirtualAudioFile& reader;
        std::vector<BlockIndex> blocks;
        ~Loan() {
            reader.ExchangeBlocks({});
            system.GiveUpClaim(blocks);
        }
    };
    Loan loan{*this, *reader, {}};
    {
        const BlockListLock lock(mBlockListMutex);
        for (BlockIndex i = 0; i < mUnclaimedBlocks.size(); ++i) {
            const auto source = mUnclaimedBlocks[i] ? FindSourceInPlace(i) : nullptr;
            if (!source || source->GetTotalSize() == 0 || !source->GetFile().Is(file)) continue;
            loan.blocks.push_back(i);
            mUnclaimedBlocks[i] = false;  // they make no room meanwhile
        }
    }
    if (loan.blocks.empty()) return true;
    reader->ExchangeBlocks(loan.blocks);
    const bool areMoved = reader->MoveToTempStorage();
    for (const Drive::Ptr& drive : reader->GetDrives()) BringToDrive(drive);
    FlushRecoveryFiles();
    return areMoved;
}

}  // namespace vtb::afs
