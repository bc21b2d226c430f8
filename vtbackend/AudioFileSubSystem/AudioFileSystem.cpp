#include "vtbackend/AudioFileSubSystem/AudioFileSystem.h"

#include "vtbackend/AudioFileSubSystem/AudioFileCache.h"
#include "vtbackend/AudioFileSubSystem/AudioFileSource.h"
#include "vtbackend/AudioFileSubSystem/CacheManager.h"
#include "vtbackend/AudioFileSubSystem/Drive.h"
#include "vtbackend/AudioFileSubSystem/FileReader.h"
#include "vtbackend/AudioFileSubSystem/FileSystemSerializer.h"
#include "vtbackend/AudioFileSubSystem/LeftoverTempFiles.h"
#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.h"
#include "vtbackend/core/AppConstants.h"
#include "vtbackend/core/FileUtils.h"
#include "vtbackend/core/PerformanceSettings.h"
#include "vtbackend/core/ThreadUtils.h"
#include "vtbackend/layers/vidavad/Debug.h"
#include "vtbackend/layers/vidavad/Executors.h"
#include "vtbackend/layers/vidavad/FileSupport.h"
#include "vtbackend/layers/vidavad/ProcessWide.h"
#include "vtbackend/layers/vidavad/PropList.h"
#include "vtbackend/layers/vidavad/System.h"
#include "vtbackend/layers/vidavad/Text.h"
#include "vtbackend/layers/xmp/FileHandler.h"

#include <algorithm>
#include <set>
#include <utility>

namespace vtb::afs {

using vidavad::utility::TheOne;

namespace {

constexpr char kStatusPage[] = "vtb.AudioFileSystem";
constexpr std::uint32_t kCacheSizeInK = 8096;

struct RunningSystem : vidavad::utility::Replaceable<boost::intrusive_ptr<AudioFileSystem>> {};

const vidavad::UTF16String& MakeTempFileNamePrefix() {
    static const vidavad::UTF16String prefix = vidavad::utility::ReplaceInString(
        u"@0@1Temp", AppConstants::GetAppName(), AppConstants::GetMajorVersion(AppConstants::kVersionType_Number));
    return prefix;
}

}  // namespace

// ---- Start and stop

AudioFileSystem::AudioFileSystem()
    : mTempFileNamePrefix(MakeTempFileNamePrefix()),
      mSerializer(std::make_unique<FileSystemSerializer>([this] { return BringAudioToDisk(); })),
      mSyncThreads(vidavad::threads::CreateIOBoundExecutor()),
      mThreadForRoom(vidavad::threads::CreateSubExecutor(mSyncThreads, 1)) {
    Patience::SetEngineEnds(false);
    CacheManager::GetInstance().Initialize(kCacheSizeInK);
    vidavad::debug::RegisterDebugMonitorCallback(
        kStatusPage, [this](vidavad::UTF16StringStream& outPage) { WriteStatusPage(outPage); });
}

AudioFileSystem::~AudioFileSystem() = default;

boost::intrusive_ptr<AudioFileSystem> AudioFileSystem::Current() {
    return TheOne<RunningSystem>().Get();
}

AudioFileSystem* AudioFileSystem::GetAudioFileSystem() {
    return Current().get();
}

bool AudioFileSystem::Initialize() {
    Terminate();
    TheOne<RunningSystem>().Set(new AudioFileSystem);
    return true;
}

bool AudioFileSystem::Terminate() {
    const boost::intrusive_ptr<AudioFileSystem> system = Current();
    if (!system) return false;
    const bool wasReady = system->TerminateInstance();
    Drive::LetGoOfIdle();
    TheOne<RunningSystem>().Set(nullptr);
    return wasReady;
}

/// What is left is a shell for files that are still held: it refuses everything, and their records stay valid.
bool AudioFileSystem::TerminateInstance() {
    vidavad::debug::UnregisterDebugMonitorCallback(kStatusPage);
    Patience::SetEngineEnds(true);
    const Patience untilTheEnd(Patience::Until::kTheEnd);
    const bool wasReady = mPhase.exchange(Phase::kEnding) == Phase::kReady;
    const auto hasUserFile = [](const VirtualAudioFile& inFile) { return inFile.mUserFile != kNoSource; };
    for (const FilePtr& file : FindOpenFiles(hasUserFile)) {
        std::unique_lock lock(file->mMutex, std::defer_lock);
        if (file->GetDirectTarget() == kNoSource && !lock.try_lock()) continue;  // see VirtualAudioFile::Change
        file->EndWrite(false);
        if (file->LeaveUnwrittenAudio()) mIsLeftToNextRun = true;
    }
    WaitForClosingFiles();
    mSyncThreads->WaitUntilDrained();
    mSyncThreads->Terminate();
    mSyncThreads->WaitUntilDrained();  // for what was due meanwhile
    if (mIsLeftToNextRun) mSerializer->FlushBlockList();
    CacheManager::GetInstance().Terminate();
    if (mIsLeftToNextRun)
        mSerializer->LetGo();
    else
        mSerializer->Terminate();
    {
        const std::lock_guard lock(mOpenFilesMutex);
        mOpenFiles.clear();
    }
    mPhase = Phase::kEnded;
    { const std::lock_guard lock(mSharedBuffersMutex); }  // whoever still found it ready waits by now, and is woken
    mSharedBufferReleased.notify_all();
    for (const auto& [index, source] : mSources.GetOpen()) CloseFile(source);
    if (!wasReady) return false;
    if (!mIsLeftToNextRun) DeleteTempFiles();
    return true;
}

/// What they have to write would be lost.
void AudioFileSystem::WaitForClosingFiles() {
    std::unique_lock lock(mOpenFilesMutex);
    const auto isClosing = [](const VirtualAudioFile* inFile) { return !inFile->IsUsed(); };
    while (std::ranges::any_of(mOpenFiles, isClosing)) mFileClosed.wait(lock);
}

/// Each drive its own. One that is silent does it once it answers, or the next run does.
void AudioFileSystem::DeleteTempFiles() {
    std::array<std::vector<vidavad::filesupport::File>, kMaxTempDrives> files;
    std::array<vidavad::UTF16String, kMaxTempDrives> folders;
    {
        const BlockListLock lock(mBlockListMutex);
        for (const TempFileSlot& slot : mTempFileSlots) files[slot.driveIndex].emplace_back(slot.filePath);
        for (std::uint32_t i = 0; i < kMaxTempDrives; ++i) folders[i] = mTempDrives[i].directory;
    }
    for (std::uint32_t i = 0; i < kMaxTempDrives; ++i) {
        if (folders[i].empty()) continue;
        const auto deleteAll = [files = files[i], folder = folders[i], prefix = mTempFileNamePrefix] {
            for (const vidavad::filesupport::File& file : files)
                if (file.IsOwn()) fileutils::DeleteAFile(file);
            DeleteLeftoverTempFiles(folder, prefix);
            return true;
        };
        Drive::OfTempFolder(i + 1)->Ask(Drive::kWriting, false, deleteAll);
    }
    const auto deleteLeftover = [folder = folders[0]] { return DeleteLeftoverFiles(folder), true; };
    if (!folders[0].empty()) Drive::OfTempFolder(1)->Ask(Drive::kWriting, false, deleteLeftover);
}

void AudioFileSystem::DeleteLeftoverFiles(const vidavad::UTF16String& inFolder) {
    const vidavad::filesupport::Dir folder(inFolder);
    if (!folder.Exists()) return;
    for (const auto& file : folder.GetFiles()) {
        if (!file.GetName().starts_with(u"Vtdx") || file.GetExtension() != u".tmp" || !file.IsOwn()) continue;
        const bool success = fileutils::DeleteAFile(file);
        static bool isQuiet = false;
        if (!success && !isQuiet) {
            vidavad::debug::BreakAfterAssertDialog(isQuiet, "success",
                                                   "AudioFileSystem - could not delete temporary file: " +
                                                       vidavad::utility::UTF16to8(file.FullPath()) + "\n",
                                                   __FILE__, __LINE__, "vtb::afs::AudioFileSystem::TerminateInstance");
        }
    }
}

vidavad::UTF16String AudioFileSystem::GetTempFileNamePrefix() {
    return Forward(vidavad::UTF16String(), [](AudioFileSystem& s) { return s.mTempFileNamePrefix; });
}

// ---- Signals

void AudioFileSystem::Fire(const FiringFunction& inFiring, bool inAlwaysPost) {
    const boost::intrusive_ptr<AudioFileSystem> self(this);
    ThreadUtils::CallFunctionOnUIThread(
        [self, inFiring] {
            if (self->IsReady()) inFiring(self.get());
        },
        inAlwaysPost);
}

void AudioFileSystem::Fire(Signal AudioFileSystem::*inSignal, bool inAlwaysPost) {
    Fire([inSignal](AudioFileSystem* inSystem) { (inSystem->*inSignal)(inSystem); }, inAlwaysPost);
}

void AudioFileSystem::SignalingFileIOError() {
    if (const auto system = Current()) system->Fire(&AudioFileSystem::mFileIOError, false);
}

void AudioFileSystem::PostFileIOError() {
    if (const auto system = Current()) system->Fire(&AudioFileSystem::mFileIOError, true);
}

void AudioFileSystem::SignalDirectWriteOutOfSpace() {
    if (const auto system = Current()) system->Fire(&AudioFileSystem::mDirectWriteOutOfSpace, false);
}

template <class AnySignal>
AnySignal& AudioFileSystem::GetSignal(AnySignal AudioFileSystem::*inSignal) {
    const auto system = Current();
    return system ? system.get()->*inSignal : TheOne<AnySignal>();  // one that nothing raises
}

AudioFileSystem::Signal& AudioFileSystem::GetNoEnoughTempDirSpaceSignal() {
    return GetSignal(&AudioFileSystem::mNoEnoughTempDirSpace);
}

AudioFileSystem::Signal& AudioFileSystem::GetFileIOErrorSignal() {
    return GetSignal(&AudioFileSystem::mFileIOError);
}

AudioFileSystem::TempDirSpaceWarningSignal& AudioFileSystem::GetTempDirSpaceWarningSignal() {
    return GetSignal(&AudioFileSystem::mTempDirSpaceWarning);
}

AudioFileSystem::Signal& AudioFileSystem::GetDirectWriteLowSpaceSignal() {
    return GetSignal(&AudioFileSystem::mDirectWriteLowSpace);
}

AudioFileSystem::Signal& AudioFileSystem::GetDirectWriteOutOfSpaceSignal() {
    return GetSignal(&AudioFileSystem::mDirectWriteOutOfSpace);
}

// ---- Virtual audio files

AudioFileSystem::FilePtr AudioFileSystem::AudioFileCreate(std::int32_t inDriveKind, bool inDirect) {
    const FilePtr file(new VirtualAudioFile(inDriveKind, inDirect));
    file->Create();
    return AddToOpenFiles(file);
}

AudioFileSystem::FilePtr AudioFileSystem::AudioFileCreate(const zodedezezuriz::AudioFormat& inFormat) {
    const FilePtr file = AudioFileCreate(0, false);
    if (file) file->SetFormat(inFormat);
    return file;
}

AudioFileSystem::FilePtr AudioFileSystem::AudioFileCreateNormal(std::int32_t inSampleRate,
                                                                const zodedezezuriz::AudioChannelLayout& inLayout) {
    return AudioFileCreate(zodedezezuriz::AudioFormat::CreateAudioFormat(inLayout, inSampleRate));
}

AudioFileSystem::FilePtr AudioFileSystem::AudioFileCreateByCopy(const FilePtr& inSource, std::int64_t inStart,
                                                                std::int64_t inLength) {
    if (!inSource || inLength == 0) return {};
    const std::uint32_t drives =
        inSource->GetAudioSourceFlags() & (kSource_MayUseFirstDrive | kSource_MayUseSecondDrive);
    const FilePtr file(new VirtualAudioFile(static_cast<std::int32_t>(drives), false));
    return file->Copy(inSource, inStart, inLength) ? AddToOpenFiles(file) : FilePtr();
}

AudioFileSystem::FilePtr AudioFileSystem::AudioFileCreateFromSerialized(const vidavad::proplist::PropList& inList) {
    return Forward(FilePtr(), [&](AudioFileSystem& s) { return s.AudioFileCreateFromSerializedImpl(inList); });
}

AudioFileSystem::FilePtr AudioFileSystem::AudioFileOpen(const vidavad::UTF16String& inPath, std::int64_t inLength,
                                                        std::uint32_t inDriveKind,
                                                        boost::intrusive_ptr<FileReader> inReader) {
    constexpr std::uint32_t kInPlace = 0xFFFFFFFF;
    const FilePtr file(new VirtualAudioFile(static_cast<std::int32_t>(inDriveKind), inDriveKind == kInPlace));
    if (!file->mSystem || inLength <= 0) return {};
    const SourceIndex source =
        file->mSystem->AudioSourceOpen(inPath, file->GetAudioSourceFlags(), inLength, std::move(inReader));
    return file->Open(inPath, source, inLength) ? AddToOpenFiles(file) : FilePtr();
}

AudioFileSystem::FilePtr AudioFileSystem::AudioFileOpenWave(const vidavad::UTF16String& inPath,
                                                            const zodedezezuriz::AudioFormat& inFormat,
                                                            bool inExisting) {
    const FilePtr file(new VirtualAudioFile(0, true));
    if (!file->mSystem) return {};
    file->SetFormat(inFormat);
    if (!inExisting) file->mSystem->TakeNameFromOthers(inPath);
    // Whoever just saves a title may put a new file there, and does so first.
    const xmp::FileLock lock(vidavad::filesupport::File(inPath), xmp::FileLock::kChange);
    std::int64_t length = 0;
    const SourceIndex source = file->mSystem->OpenSource([&](AudioFileSource& ioSource) {
        return ioSource.OpenWave(inPath, file->GetAudioSourceFlags(), file->GetFormat(), length, inExisting);
    });
    return file->Open(inPath, source, length) ? AddToOpenFiles(file) : FilePtr();
}

AudioFileSystem::FilePtr AudioFileSystem::AudioFileBeginWave(const vidavad::UTF16String& inPath,
                                                             const zodedezezuriz::AudioFormat& inFormat) {
    const FilePtr file(new VirtualAudioFile(0, true));
    if (!file->mSystem) return {};
    file->SetFormat(inFormat);
    const SourceIndex source = file->mSystem->OpenSource([&](AudioFileSource& ioSource) {
        return ioSource.AwaitWave(Drive::Of(inPath), file->GetAudioSourceFlags()), true;
    });
    // Nobody finds it by its name before there is a file.
    if (!file->Open({}, source, 0)) file->mSystem->Fire(&AudioFileSystem::mDirectWriteOutOfSpace, true);
    file->SetIsHighPriorityWrite(true);
    file->PrimeStartingBlock();
    return AddToOpenFiles(file);
}

void AudioFileSystem::AudioFileMakeWave(const FilePtr& inFile, std::function<vidavad::UTF16String()> inChoosePath) {
    const auto system = inFile->mSystem;
    const auto source = system ? system->GetAudioFileSourceImpl(inFile->mUserFile) : nullptr;
    if (!source) return;
    const Patience aMoment(Patience::Until::kShortly);
    source->GetDrive()->Ask(Drive::kClosing, false, [system, inFile, choosePath = std::move(inChoosePath)] {
        return system->AudioFileMakeWaveImpl(inFile, choosePath);
    });
}

AudioFileSystem::FilePtr AudioFileSystem::FindVirtualAudioFileFromFilename(const vidavad::UTF16String& inName) {
    if (inName.empty()) return {};
    return Forward(FilePtr(), [&](AudioFileSystem& s) {
        const auto files = s.FindOpenFiles([&](const VirtualAudioFile& f) { return f.GetVirtualFilename() == inName; });
        return files.empty() ? FilePtr() : files.front();
    });
}

bool AudioFileSystem::CloseAudioFile(VirtualAudioFile* inFile) {
    return inFile && inFile->mSystem && inFile->mSystem->CloseAudioFileImpl(inFile);
}

bool AudioFileSystem::FlushByFilename(const vidavad::UTF16String& inName) {
    return Forward(false, [&](AudioFileSystem& s) { return s.FlushByFilenameImpl(inName); });
}

bool AudioFileSystem::FlushRestoredAudio(const vidavad::UTF16String& inName) {
    return Forward(false, [&](AudioFileSystem& s) { return s.FlushRestoredAudioImpl(inName); });
}

AudioFileSystem::FilePtr AudioFileSystem::AddToOpenFiles(const FilePtr& inFile) {
    if (!inFile->mSystem) return {};
    const std::lock_guard lock(inFile->mSystem->mOpenFilesMutex);
    inFile->mSystem->mOpenFiles.push_back(inFile.get());
    return inFile;
}

/// Takes no reference of the others: whoever lets go of a file counts on it being ended, not held by a search.
template <class Predicate>
std::vector<AudioFileSystem::FilePtr> AudioFileSystem::FindOpenFiles(Predicate inMatches) {
    std::vector<FilePtr> files;
    const std::lock_guard lock(mOpenFilesMutex);
    for (VirtualAudioFile* file : mOpenFiles)
        if (inMatches(*file) && file->TryAddRef()) files.emplace_back(file, false);
    return files;
}

AudioFileSystem::FilePtr AudioFileSystem::AudioFileCreateFromSerializedImpl(const vidavad::proplist::PropList& inList) {
    std::int64_t id = 0;
    BlockIndex start = kNoBlock;
    if (!VirtualAudioFile::GetUniqueIDFromSerializedData(inList, id) || !inList.GetValue("BlockListStartIdx", start))
        return {};
    // Ids are addresses, so after a restart another file may have the same one.
    const auto isIt = [id, start](const VirtualAudioFile* inFile) {
        return inFile->GetUniqueID() == id && inFile->GetBlockListStartIdx() == start;
    };
    const FilePtr file(new VirtualAudioFile(0, false));
    const std::lock_guard restoring(file->mMutex);  // a list of blocks belongs to one file: who finds it waits
    std::unique_lock openFiles(mOpenFilesMutex);
    const auto find = [&] { return std::ranges::find_if(mOpenFiles, isIt); };
    for (auto found = find(); found != mOpenFiles.end(); found = find()) {
        if ((*found)->TryAddRef()) {
            const FilePtr open(*found, false);
            openFiles.unlock();
            open->RestoreLength(inList);
            return isIt(open.get()) ? open : FilePtr();
        }
        mFileClosed.wait(openFiles);  // one that is being closed has the blocks until then
    }
    file->mUniqueID = id;
    file->mBlockListStart = start;
    mOpenFiles.push_back(file.get());
    openFiles.unlock();
    const std::shared_lock noneAreMoved(mRestoreMutex);  // not before: the file that closes may have to move some
    if (file->SerializeIn(inList)) return file;
    file->mBlockListStart = kNoBlock;
    Fire(&AudioFileSystem::mFileIOError, true);
    return {};
}

/// On the drive's thread for that. The end of the recording comes after it.
bool AudioFileSystem::AudioFileMakeWaveImpl(const FilePtr& inFile,
                                            const std::function<vidavad::UTF16String()>& inChoosePath) {
    const auto source = GetAudioFileSourceImpl(inFile->mUserFile);
    if (!source) return false;
    const vidavad::UTF16String path = source->GetDrive()->Ask(Drive::kReading, vidavad::UTF16String(), inChoosePath);
    TakeNameFromOthers(path);
    const auto make = [source, inFile, path] {
        const xmp::FileLock lock(vidavad::filesupport::File(path), xmp::FileLock::kChange);
        std::int64_t length = 0;
        if (!source->IsToCome() || (source->GetFlags() & kSource_Closed) != 0) return false;  // given up meanwhile
        inFile->SetVirtualFilename(path);  // first: a recording that leaves the file gives it back
        return source->OpenWave(path, inFile->GetAudioSourceFlags(), inFile->GetFormat(), length, false);
    };
    if (source->GetDrive()->Ask(Drive::kWriting, false, make)) {
        UpdateRecoveryOfAudioFileSource(inFile->mUserFile);
        return true;
    }
    if (mPhase >= Phase::kEnding) return false;  // and sees to what has no file
    inFile->MoveToTempStorage();
    Fire(&AudioFileSystem::mDirectWriteOutOfSpace, true);
    return false;
}

/// For a new file. Documents may read the old one, under another name too; where there is no room for its audio they
/// have that as long as they keep the file open. Before the new one has the name, nobody has: whenever the process is
/// killed, or somebody saves, no two documents count on it.
void AudioFileSystem::TakeNameFromOthers(const vidavad::UTF16String& inPath) {
    if (inPath.empty()) return;
    const SourceFile before =
        Drive::Of(inPath)->Ask(Drive::kReading, SourceFile(), [inPath] { return SourceFile::Of(inPath); });
    if (!before.mark.IsEmpty()) {
        for (const auto& [index, source] : mSources.GetOpen())
            if (const SourceFile file = source->GetFile(); file.Is(before)) FlushByFilenameImpl(file.name);
        FlushRecoveryFiles();  // a document may just have let go of it, and after a crash would look there
    }
    const auto hasName = [&](const VirtualAudioFile& inFile) { return inFile.GetVirtualFilename() == inPath; };
    for (const FilePtr& file : FindOpenFiles(hasName)) file->ClearFileName();
}

/// All that ended on a full disk, at once. It may have room by then.
void AudioFileSystem::EndTakesLater() {
    constexpr std::uint32_t kDelayInMilliseconds = 1000;
    if (mWillEndTakes.exchange(true)) return;
    const auto endTakes = [this] {
        mWillEndTakes = false;  // first: those that still owe their end ask again
        const Patience patience;
        const auto owesEnd = [](const VirtualAudioFile& inFile) { return inFile.mOwesEndOfTake.load(); };
        for (const FilePtr& file : FindOpenFiles(owesEnd)) file->EndWrite(true);
    };
    mSyncThreads->CallAsynchronously(endTakes, kDelayInMilliseconds);
}

bool AudioFileSystem::CloseAudioFileImpl(VirtualAudioFile* inFile) {
    const std::lock_guard fileLock(inFile->mMutex);
    std::vector<BlockIndex> blocks = inFile->ExchangeBlocks({});
    if (inFile->mIsRestored) {
        if (const auto source = GetAudioFileSourceImpl(inFile->mUserFile))
            source->GetDrive()->Ask(Drive::kWriting, false, [source] { return source->LetGo(), true; });
        LeaveToOthers(blocks);
    } else {
        GiveListBack(std::move(blocks), inFile->mIsStored, inFile->mUserFile);
    }
    inFile->mBlockListStart = kNoBlock;
    {
        const std::lock_guard lock(mOpenFilesMutex);
        std::erase(mOpenFiles, inFile);
    }
    mFileClosed.notify_all();
    return IsReady();
}

void AudioFileSystem::GiveListBack(std::vector<BlockIndex> inBlocks, bool inIsStored, SourceIndex inOwnSource) {
    if (inIsStored) RetireFirstRecord(inBlocks);
    GiveBlocksBack(inBlocks, inOwnSource);
}

/// Whatever it stood for goes to another record.
void AudioFileSystem::RetireFirstRecord(std::vector<BlockIndex>& ioBlocks) {
    if (ioBlocks.empty() || mPhase == Phase::kEnded) return;
    const BlockListLock lock(mBlockListMutex);
    VirtualAudioBlock& first = mBlockTable.At(ioBlocks.front());
    const BlockIndex heir = TakeEmptyBlock(first.flags, first.GetPlace());
    if (heir == kNoBlock) return;
    first.byteCount = first.sourceBlock = first.sourceIndex = 0;
    first.flags = kBlock_Retired;
    first.next = kNoBlock;
    RecordBlock(std::exchange(ioBlocks.front(), heir));
}

/// A position in a temporary file is kept for the next block; one in any other file goes with its block, and the last
/// one of a source takes the source along.
void AudioFileSystem::GiveBlocksBack(std::span<const BlockIndex> inBlocks, SourceIndex inOwnSource) {
    // Last block first: the next file then gets its storage in the order of the disk.
    for (auto block = inBlocks.rbegin(); block != inBlocks.rend(); ++block) {
        const SourceIndex source = GiveBlockBack(*block);
        if (source != inOwnSource) CloseSourceIfUnused(source);
    }
    CloseSourceIfUnused(inOwnSource);
    GiveRoomBackSoon();
}

SourceIndex AudioFileSystem::GiveBlockBack(BlockIndex inBlock) {
    const BlockListLock lock(mBlockListMutex);
    VirtualAudioBlock& block = mBlockTable.At(inBlock);
    const SourceIndex index = block.Is(kBlock_Null) ? kNoSource : block.sourceIndex;
    const auto source = GetAudioFileSourceImpl(index);
    block.byteCount = 0;
    if (source && (source->GetFlags() & kSource_OnAnyTempDrive) != 0) {
        block.flags = 0;
        ReturnBlockToListValidImpl(inBlock);
        return kNoSource;
    }
    if (source) source->DecreaseReference();
    ForgetStorage(inBlock);
    return index;
}

/// The record is used again, for whatever comes.
void AudioFileSystem::ForgetStorage(BlockIndex inBlock) {
    VirtualAudioBlock& block = mBlockTable.At(inBlock);
    block.sourceIndex = block.sourceBlock = 0;
    block.flags = kBlock_Free;
    ReturnBlockToListEmptyImpl(inBlock);
}

void AudioFileSystem::CloseSourceIfUnused(SourceIndex inIndex) {
    constexpr std::uint32_t kStays = kSource_OnAnyTempDrive | kSource_Closed;
    const auto source = GetAudioFileSourceImpl(inIndex);
    if (!source || (source->GetFlags() & kStays) != 0 || source->GetReferencedBlocks() > 0) return;
    AudioSourceClose(inIndex);
}

boost::intrusive_ptr<AudioFileSource> AudioFileSystem::FindSourceInPlace(BlockIndex inBlock) const {
    const VirtualAudioBlock& block = mBlockTable.At(inBlock);
    auto source = block.Is(kBlock_Null) ? nullptr : GetAudioFileSourceImpl(block.sourceIndex);
    const bool isInPlace = source && (source->GetFlags() & kSource_OnAnyTempDrive) == 0;
    return isInPlace ? source : nullptr;
}

/// On the thread of its drive: what shall become of the file of the user that inFile reads from. A temporary file is
/// shared by many and never quieted.
template <class Function>
bool AudioFileSystem::ChangeUserFile(VirtualAudioFile* inFile, Function inFunction) {
    if (!inFile || !inFile->mSystem || !inFile->mSystem->IsReady()) return false;
    const std::lock_guard fileLock(inFile->mMutex);
    for (const BlockIndex block : inFile->mBlocks) {
        const auto source = inFile->mSystem->FindSourceInPlace(block);
        if (source) return source->GetDrive()->Ask(Drive::kWriting, false, [=] { return inFunction(*source), true; });
    }
    return !inFile->mBlocks.empty();
}

bool AudioFileSystem::QuietAudioFile(VirtualAudioFile* inFile) {
    return ChangeUserFile(inFile, [](AudioFileSource& ioSource) { ioSource.Quiet(); });
}

bool AudioFileSystem::UnquietAudioFile(VirtualAudioFile* inFile) {
    return inFile &&
           ChangeUserFile(inFile, [system = inFile->mSystem, index = inFile->mUserFile.load()](auto& ioSource) {
               ioSource.Unquiet();
               system->RenewMark(index);
           });
}

bool AudioFileSystem::FlushByFilenameImpl(const vidavad::UTF16String& inName) {
    if (inName.empty()) return true;
    const auto reads = [&](const VirtualAudioFile& inFile) {
        const auto source = GetAudioFileSourceImpl(inFile.mUserFile);
        return inFile.GetVirtualFilename() == inName || (source && source->GetFileName() == inName);
    };
    bool areMoved = FlushRestoredAudioImpl(inName);
    std::set<Drive::Ptr> drives;
    for (const FilePtr& file : FindOpenFiles(reads)) {
        if (file->IsQuiet()) continue;
        areMoved &= file->MoveToTempStorage();
        drives.merge(file->GetDrives());
    }
    // The caller replaces the file now, also while the disk is full: first the audio is there for good.
    for (const Drive::Ptr& drive : drives) BringToDrive(drive);
    FlushRecoveryFiles();
    return areMoved;
}

// ---- Status page

void AudioFileSystem::WriteStatusPage(vidavad::UTF16StringStream& outPage) {
    const auto memory = [](double inBytes) { return vidavad::utility::NumberToMemoryString(inBytes, 2, false); };
    CacheManager& cache = CacheManager::GetInstance();
    const std::int64_t blockSize = perf::GetAFSBlockSize();
    const double now = vidavad::utility::HighPrecisionTime::ConvertNanosToSeconds(
        vidavad::utility::HighPrecisionTime::GetCurrentTimeInNanos());
    const auto writeTransfers = [&](const char16_t* inTitle, int inBlocks, TransferRate& ioRate) {
        const std::int64_t bytes = inBlocks * blockSize;
        outPage << inTitle << inBlocks << u"  (" << memory(static_cast<double>(bytes)) << u")  "
                << memory(ioRate.Update(bytes, now)) << u"/s\r\n";
    };
    int blocks = 0, freeBlocks = 0;
    cache.GetCacheBlockStatsData(blocks, freeBlocks);
    const std::uint64_t records = GetNumAllocatedVABlocksNoLock();

    outPage << u"Disk block size:  " << memory(static_cast<double>(blockSize)) << u"\r\n";
    outPage << u"Allocated disk blocks:  " << records << u"\r\n";
    outPage << u"Total addressable space:  " << memory(static_cast<double>(blockSize) * static_cast<double>(records))
            << u"\r\n";
    writeTransfers(u"Block reads:  ", cache.GetNumReads(), mReadRate);
    writeTransfers(u"Block writes: ", cache.GetNumWrites(), mWriteRate);
    outPage << u"Cache blocks.  Total: " << blocks << u"  (" << memory(static_cast<double>(blocks * blockSize))
            << u")  " << u"  Free: " << freeBlocks << u"\r\n";
    outPage << u"Times cache manager nonaggressively freed blocks: "
            << cache.GetNumTimesHadToAskCachesToNonAggressivelyFree() << u"\r\n";
    outPage << u"Times cache manager aggressively freed blocks: " << cache.GetNumTimesHadToAskCachesToAggressivelyFree()
            << u"\r\n";
    outPage << u"Times caches aggressively freed blocks: " << cache.GetNumTimesCachesAggressivelyFreed() << u"\r\n";
    outPage << u"Unexpected reads when writing to disk: " << cache.GetNumUnexpectedBlockReads() << u"\r\n";
}

}  // namespace vtb::afs
