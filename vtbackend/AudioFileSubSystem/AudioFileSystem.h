#pragma once

#include "vtbackend/AudioFileSubSystem/AudioFileTypes.h"
#include "vtbackend/AudioFileSubSystem/BlockTable.h"
#include "vtbackend/AudioFileSubSystem/SourceList.h"
#include "vtbackend/AudioFileSubSystem/TransferRate.h"
#include "vtbackend/layers/vidavad/Clock.h"
#include "vtbackend/layers/vidavad/Locks.h"
#include "vtbackend/layers/vidavad/NoDisk.h"
#include "vtbackend/layers/vidavad/RefCounting.h"
#include "vtbackend/layers/vidavad/Types.h"
#include "vtbackend/layers/zodedezezuriz/Audio.h"

#include <boost/function.hpp>
#include <boost/signals2/signal.hpp>

#include <array>
#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <set>
#include <shared_mutex>
#include <span>
#include <utility>
#include <vector>

namespace vidavad::proplist {
class PropList;
}
namespace vidavad::threads {
class AsyncExecutor;
}

namespace vtb {
class FileReader;
class AudioTempFileWriter;
}  // namespace vtb

namespace vtb::afs {

class AudioFileSource;
class Drive;
class FileSystemSerializer;
class VirtualAudioFile;
struct SourceFile;

/// One of the folders that temporary audio may lie in.
struct TempDrive {
    vidavad::UTF16String rootPath;
    vidavad::UTF16String directory;
    std::uint32_t keepFreeInK = 0;
    std::int64_t freeSpace = 0;  // bytes, as last measured
    bool isThere = true;         // the directory, at that time
    bool hasRefused = false;     // what was written since, and another drive comes first
    bool hasLongFiles = false;   // of 4 GiB and more
    vidavad::threads::Clock::Nanoseconds measuredAt = 0;
    bool isAsked = false;  // how it is now, and has not answered yet
};

/// One temporary block file. Each drive has one for every 4,000,000 KB of its size. When there are too many, they grow
/// longer.
struct TempFileSlot {
    std::int64_t maxSizeInK = 0;
    SourceIndex sourceIndex = 0;
    vidavad::UTF16String directory;
    vidavad::UTF16String filePath;
    std::uint32_t kind = 0;       // drive index + 1
    std::int32_t driveIndex = 0;  // 0, 1, 2
    bool isRefused = false;       // its file could not be made when the drive was last measured
};

/// An audio file that was being read in place when the previous run ended, opened again.
struct ReopenedMediaFile {
    boost::intrusive_ptr<FileReader> reader;
    std::int64_t audioBytes = 0;  // frame size times frame count
};
/// Answers without a reader when it cannot open the file. inOpener is what the reader's GetOpener said before the
/// crash; empty when nobody knows, or the file was read without one.
using MediaFileOpener =
    std::function<ReopenedMediaFile(const vidavad::UTF16String& inPath, const vidavad::UTF16String& inOpener)>;

/// The store of all audio of every open document: virtual audio files made of blocks, over temporary files and over
/// WAVE files that are used in place.
///
/// The static members may be called from any thread. They forward to the one running instance and answer with their
/// failure value when there is none. A virtual audio file keeps the instance that made it, so one that is released
/// after Terminate finds a stopped system instead of a new one's blocks.
///
/// Locks, in the order in which they are taken: a file's, its cache's, the block list, the serializer's, a source's.
/// Signals are raised by the main thread's loop, and so under none of them.
class AudioFileSystem : public vidavad::utility::RefCountedObject {
public:
    using FilePtr = boost::intrusive_ptr<VirtualAudioFile>;
    using Signal = boost::signals2::signal<void(AudioFileSystem*)>;
    /// Also: the first drive is low, the second is.
    using TempDirSpaceWarningSignal = boost::signals2::signal<void(AudioFileSystem*, bool, bool)>;

    // ---- Start and stop, on the main thread
    static bool Initialize();
    static bool Terminate();
    static AudioFileSystem* GetAudioFileSystem();  // null while none runs
    ~AudioFileSystem() override;

    // ---- Temp directories
    /// inSecond and inThird may be empty; of folders on one drive only the first is used. Without inRecoveryDir nothing
    /// comes back after a crash. With inRecover everything comes back from the recovery files that a crash
    /// left in inRecoveryDir, with the folders of then, and inFirst is for new audio while these are away; throws
    /// lum_exception when they cannot be used, as while their process still runs or once the system is set up.
    /// Otherwise what they tell of is given up, and temporary audio that no run can want any more is deleted.
    ///
    /// The recovery folder must be one that no other user may write to: its files say which audio is ours. One process
    /// uses it at a time. Another one is refused, with everything as it was, and may come back with another folder. Who
    /// recovers goes on with blocks of the size that the crashed run had.
    ///
    /// True once the system is set up, with or without recovery, also when no folder can be written: files are made
    /// when audio comes, and GetAudioFileSystemFreeSpaceInK tells whether there is room. False before Initialize, and
    /// without inRecover while another process uses the recovery folder.
    static bool SetupTempDirs(const vidavad::UTF16String& inFirst, const vidavad::UTF16String& inSecond,
                              const vidavad::UTF16String& inThird, const vidavad::UTF16String& inRecoveryDir,
                              bool inRecover);
    static std::int64_t GetAudioFileSystemFreeSpaceInK();
    static std::int64_t GetAudioFileSystemUsedSpaceInK();
    static std::int64_t GetFreeTempSpace(const vidavad::UTF16String& inPath);  // bytes
    static std::int64_t MaxSizeAllTempFiles();                                 // KB
    static std::vector<TempDrive> GetTempDrives();                             // those in use, measured now
    static vidavad::UTF16String GetTempFileNamePrefix();
    static void FileSystemSetFreeSizes(std::uint32_t, std::uint32_t) {}  // hosts call it; sizes follow the drives

    // ---- Virtual audio files. Null on failure.
    static FilePtr AudioFileCreate(std::int32_t inDriveKind, bool inDirect);
    static FilePtr AudioFileCreate(const zodedezezuriz::AudioFormat& inFormat);  // on the usual drive
    static FilePtr AudioFileCreateNormal(std::int32_t inSampleRate, const zodedezezuriz::AudioChannelLayout& inLayout);
    static FilePtr AudioFileCreateByCopy(const FilePtr& inSource, std::int64_t inStart, std::int64_t inLength);
    static FilePtr AudioFileCreateFromSerialized(const vidavad::proplist::PropList& inList);
    /// inDriveKind 0xFFFFFFFF: the file is written in place. Any other with a reader: it is only read.
    static FilePtr AudioFileOpen(const vidavad::UTF16String& inPath, std::int64_t inLength, std::uint32_t inDriveKind,
                                 boost::intrusive_ptr<FileReader> inReader);
    /// inExisting false makes a new file and replaces one that is there.
    static FilePtr AudioFileOpenWave(const vidavad::UTF16String& inPath, const zodedezezuriz::AudioFormat& inFormat,
                                     bool inExisting);
    /// A recording into a new WAVE file, which its drive makes later; until then it lies in memory.
    static FilePtr AudioFileBeginWave(const vidavad::UTF16String& inPath, const zodedezezuriz::AudioFormat& inFormat);
    /// Has that file made, and waits a moment for it. inChoosePath is called on a thread of the drive. Where it can't
    /// be made, listeners hear of a full disk, and the recording goes on in temporary storage.
    static void AudioFileMakeWave(const FilePtr& inFile, std::function<vidavad::UTF16String()> inChoosePath);
    static bool CloseAudioFile(VirtualAudioFile* inFile);  // for the file's destructor
    static bool QuietAudioFile(VirtualAudioFile* inFile);
    static bool UnquietAudioFile(VirtualAudioFile* inFile);
    static FilePtr FindVirtualAudioFileFromFilename(const vidavad::UTF16String& inName);
    /// Moves what an open file reads from inName into temporary storage, so that the file on disk can be replaced.
    /// False, with everything as it was, when some of it could not be moved.
    static bool FlushByFilename(const vidavad::UTF16String& inName);
    /// The same for what came back after a crash and waits for somebody who asks for it: nobody else knows that the
    /// file is in use.
    static bool FlushRestoredAudio(const vidavad::UTF16String& inName);
    /// While documents may read a file: inReplace puts one with the same audio in its place, or leaves it. After a
    /// crash no other would be taken for it.
    static void ReplaceKeepingAudio(const vidavad::UTF16String& inPath, const std::function<void()>& inReplace);
    /// For a finished take (each of its blocks has it: GetAudioSource()->GetFile()) or a file that is to stay: brings
    /// all that was written into it to the disk, with all by which it is found there, so that no power failure can take
    /// it away any more. Never waits. inDone hears on a thread of the audio file system whether the disk took it;
    /// Terminate waits for that.
    static void BringToDisk(const FilePtr& inFile, std::function<void(bool inIsThere)> inDone = {});
    static bool AudioFileHardFlush() { return true; }
    static bool IsAudioFileUnFlushable(VirtualAudioFile*, const vidavad::UTF16String&) { return true; }
    static bool UnFlushAudioFile(VirtualAudioFile*) { return true; }

    // ---- Blocks
    static BlockIndex GetAFreeBlockEx(std::uint32_t inFlags, bool inWithStorage);
    static BlockIndex GetAFreeWriteBlockEx(std::uint32_t inFlags, SourceIndex inTarget);
    static BlockIndex GetANullBlock(std::uint32_t inFlags, bool inWithStorageLater);
    static void ReturnBlockToListEmpty(BlockIndex inBlock);
    static void ReturnBlockToListValid(BlockIndex inBlock);
    static VirtualAudioBlock* GetBlockPtrFromIndex(BlockIndex inBlock);
    static std::uint32_t GetNumAllocatedVABlocks();
    std::uint32_t GetNumAllocatedVABlocksNoLock() const { return mBlockTable.GetCount(); }
    /// One of ten buffers of a block's size; waits for a free one while the temp directories are set up.
    static unsigned char* GetSharedBuffer();
    static void ReleaseSharedBuffer(unsigned char* inBuffer);

    // ---- Sources
    static boost::intrusive_ptr<AudioFileSource> GetAudioFileSource(SourceIndex inIndex);

    // ---- Signals. Those that are connected before Initialize are never raised.
    static Signal& GetNoEnoughTempDirSpaceSignal();
    static Signal& GetFileIOErrorSignal();
    static TempDirSpaceWarningSignal& GetTempDirSpaceWarningSignal();
    static Signal& GetDirectWriteLowSpaceSignal();
    static Signal& GetDirectWriteOutOfSpaceSignal();
    static void SignalingFileIOError();  // at once on the main thread, else posted
    static void PostFileIOError();       // always posted: for callers that hold locks
    static void SignalDirectWriteOutOfSpace();

    // ---- Crash recovery
    static void UpdateRecoveryFileForBlockChange(BlockIndex inBlock);
    /// Whether the recovery files are there: after a crash, but also while another process works with them.
    static bool DoesFolderHaveValidRecoveryData(const vidavad::UTF16String& inFolder);
    static void GetReferencedRecoveryFiles(const vidavad::UTF16String& inFolder,
                                           std::vector<vidavad::UTF16String>& outPaths);
    static FilePtr RecoverAudioFile(const boost::intrusive_ptr<FileReader>& inReader);
    /// Whether whatever was made, written and stored so far survives a crash and a power failure. Waits a moment for
    /// it. What a disk hasn't got by then goes on, and what one refused is tried again.
    static bool FlushSystemForRecover(AudioTempFileWriter*, bool);
    /// For those files whose form was taken with VirtualAudioFile::SerializeOut: a host that stores it relies on them.
    /// True when a crash can't take their audio any more; nor can a power failure, but for what a slow disk is still
    /// busy with. When a disk refused some of it, GetFileIOErrorSignal tells so each time. Recordings that go on count
    /// as they were when they began.
    static bool BringStoredFilesToDisk();
    /// Terminate then deletes nothing, as if the process had been killed: another version may want the audio. By itself
    /// it does so when somebody has asked for audio that is away.
    static void LeaveAudioToNextRun();
    static bool FlushAudioFileForRecover(AudioTempFileWriter*, VirtualAudioFile*) { return true; }
    static bool OutputTempFileInformation(AudioTempFileWriter*) { return true; }
    /// The media host offers itself here. Without it, and for what it refuses, only WAVE files come back.
    static void SetMediaFileOpener(MediaFileOpener inOpener);

private:
    friend class AudioFileCache;
    friend class VirtualAudioFile;

    static constexpr std::uint32_t kMaxTempDrives = 4;

    /// Files on all drives need the list, so nobody asks a disk while he has it.
    class VT_SCOPED_LOCK BlockListLock {
    public:
        explicit BlockListLock(vidavad::threads::RecursiveMutex& ioMutex) VT_ACQUIRES(ioMutex) : mLock(ioMutex) {}
        ~BlockListLock() VT_RELEASES() {}

    private:
        const vidavad::threads::RecursiveMutex::ScLocker mLock;
        const vidavad::filesupport::NoDisk mNoDisk;
    };
    using FiringFunction = boost::function<void(AudioFileSystem*)>;

    void Fire(const FiringFunction& inFiring, bool inAlwaysPost);
    void Fire(Signal AudioFileSystem::*inSignal, bool inAlwaysPost);
    template <class AnySignal>
    static AnySignal& GetSignal(AnySignal AudioFileSystem::*inSignal);

    AudioFileSystem();
    static boost::intrusive_ptr<AudioFileSystem> Current();
    template <class Result, class Function>
    static Result Forward(Result inFailure, Function inFunction) {
        const auto system = Current();
        return system ? inFunction(*system) : inFailure;
    }

    // AudioFileSystem.cpp
    bool TerminateInstance();
    void WaitForClosingFiles();
    void DeleteTempFiles();
    static void DeleteLeftoverFiles(const vidavad::UTF16String& inFolder);
    FilePtr AudioFileCreateFromSerializedImpl(const vidavad::proplist::PropList& inList);
    bool AudioFileMakeWaveImpl(const FilePtr& inFile, const std::function<vidavad::UTF16String()>& inChoosePath);
    void TakeNameFromOthers(const vidavad::UTF16String& inPath);
    void EndTakesLater();
    static FilePtr AddToOpenFiles(const FilePtr& inFile);  // null without a system
    /// inMatches must not take a file's lock.
    template <class Predicate>
    std::vector<FilePtr> FindOpenFiles(Predicate inMatches);
    bool CloseAudioFileImpl(VirtualAudioFile* inFile);
    /// All blocks of a file that nobody can want any more.
    void GiveListBack(std::vector<BlockIndex> inBlocks, bool inIsStored, SourceIndex inOwnSource = kNoSource);
    void RetireFirstRecord(std::vector<BlockIndex>& ioBlocks);
    /// A file that closes names its source too, which it may have without a block in it.
    void GiveBlocksBack(std::span<const BlockIndex> inBlocks, SourceIndex inOwnSource = kNoSource);
    SourceIndex GiveBlockBack(BlockIndex inBlock);  // the file of the user that it lay in, or kNoSource
    void ForgetStorage(BlockIndex inBlock);
    /// Closes a source that no block refers to any more, unless it is a temporary file. Only for the file that it was
    /// opened for, and once: the index then goes to the next file that is opened.
    void CloseSourceIfUnused(SourceIndex inIndex);
    /// The file of the user that the block lies in; null for temporary storage and silence.
    boost::intrusive_ptr<AudioFileSource> FindSourceInPlace(BlockIndex inBlock) const;
    template <class Function>
    static bool ChangeUserFile(VirtualAudioFile* inFile, Function inFunction);
    bool FlushByFilenameImpl(const vidavad::UTF16String& inName);
    bool FlushRestoredAudioImpl(const vidavad::UTF16String& inName);
    void WriteStatusPage(vidavad::UTF16StringStream& outPage);

    // AudioFileSystem.Blocks.cpp
    /// Whether listeners hear that there is no room. kIsLeftToDisk: storage is handed out all the same.
    enum class Shortage { kIsTold, kIsKnown, kIsLeftToDisk };
    BlockIndex GetAFreeBlockExImpl(std::uint32_t inFlags, bool inWithStorage, Shortage inShortage = Shortage::kIsTold);
    BlockIndex GetAFreeWriteBlockExImpl(std::uint32_t inFlags, SourceIndex inTarget,
                                        Shortage inShortage = Shortage::kIsTold);
    BlockIndex TakeBlockInPlace(SourceIndex inSource, std::uint32_t inFlags);  // on from the end of the file
    BlockIndex GetANullBlockImpl(std::uint32_t inFlags, bool inWithStorageLater);
    void ReturnBlockToListEmptyImpl(BlockIndex inBlock);
    void ReturnBlockToListValidImpl(BlockIndex inBlock);
    VirtualAudioBlock* GetBlockPtrFromIndexImpl(BlockIndex inBlock);
    bool AllocateMoreVABlocks(bool inRecordChanges) VT_REQUIRES(mBlockListMutex);
    BlockIndex GetFreeListFrontBlockIndex() VT_REQUIRES(mBlockListMutex);
    BlockIndex TakeEmptyBlock(std::uint32_t inFlags, const AudioPlace& inPlace) VT_REQUIRES(mBlockListMutex);
    BlockIndex TakeValidBlock(std::uint32_t inDrive) VT_REQUIRES(mBlockListMutex);
    enum class Drives { kAwake, kAll };  // a folder that is gone, or silent, may be back in a moment
    BlockIndex TakeBlockOnAnyDrive(std::uint32_t inFlags, Drives inDrives) VT_REQUIRES(mBlockListMutex);
    BlockIndex TakeBlockOnDrive(std::uint32_t inDrive) VT_REQUIRES(mBlockListMutex);
    BlockIndex TakeBlockWithoutRoom();
    /// Makes the file that the block lies in, unless there is one. Without it the block goes back, and so does its
    /// drive, until it is measured again.
    bool HasFile(BlockIndex inBlock);
    /// A temporary file has refused audio. Whether that belongs elsewhere: its folder is gone, or another drive has
    /// one, which then comes first for a while.
    bool LeaveTempDrive(SourceIndex inSource);
    void AddToValidList(BlockIndex inBlock) VT_REQUIRES(mBlockListMutex);
    enum class Offer { kUnnamed, kAll };
    /// Lets the storage that was given up be used again: that which nothing on the disk names any more, or all.
    void OfferGivenUpBlocks(Offer inOffer);
    bool HasGivenUpBlocks();

    /// The disk gets back what nobody needs, but for a little that the next recordings begin with.
    void GiveRoomBackSoon();
    void GiveRoomBack();
    bool GiveRoomBack(std::uint32_t inDrive);
    std::size_t CountSpareBlocks() const VT_REQUIRES(mBlockListMutex);
    std::vector<BlockIndex> TakeSpareBlocks(std::uint32_t inDrive);
    /// In the order of their places. The number of those that are holes now.
    std::size_t MakeHoles(std::span<const BlockIndex> inBlocks);

    bool HasRoomForDirectWrite(AudioFileSource& ioTarget, Shortage inShortage);

    unsigned char* GetSharedBufferImpl();
    void ReleaseSharedBufferImpl();

    // AudioFileSystem.TempDirs.cpp
    bool SetupTempDirsImpl(const std::array<vidavad::UTF16String, 3>& inFolders,
                           const vidavad::UTF16String& inRecoveryDir, bool inRecover);
    std::int64_t GetAudioFileSystemFreeSpaceInKImpl();
    std::int64_t GetAudioFileSystemUsedSpaceInKImpl();
    using TempDrives = std::vector<TempDrive>;
    void AskTempDrives();      // never waits for one
    void MeasureTempDrives();  // waits for their answers
    void TakeOverMeasurements(const TempDrives& inMeasured);
    void ChooseTempDrives(const std::array<vidavad::UTF16String, 3>& inFolders) VT_REQUIRES(mBlockListMutex);
    void MakeTempFileSlots(std::array<std::int64_t, 3> inDriveSizesInK) VT_REQUIRES(mBlockListMutex);
    void AddTempFileSlot(std::int32_t inDrive) VT_REQUIRES(mBlockListMutex);
    /// Finds the temporary file of a slot of the drive inKind (1, 2, 3) with room for more than inBytes.
    bool EnoughSpaceForEx(std::uint32_t inKind, std::int64_t inBytes, SourceIndex* outSource)
        VT_REQUIRES(mBlockListMutex);
    bool HasRoom(const TempFileSlot& inSlot, std::int64_t inBytes) const VT_REQUIRES(mBlockListMutex);
    void OpenFilesThatAreBack();  // after a crash some may have been missing
    void ReCalculateMaxTempFileSizes() VT_REQUIRES(mBlockListMutex);
    void NoteSpaceWarning(bool inFirstLow, bool inSecondLow) VT_REQUIRES(mBlockListMutex);
    void SerializeOutGeneralSettings(vidavad::proplist::PropList& outList) VT_REQUIRES(mBlockListMutex);

    // AudioFileSystem.Sources.cpp
    SourceIndex AudioSourceOpen(const vidavad::UTF16String& inPath, std::uint32_t inFlags, std::int64_t inTotalSize,
                                boost::intrusive_ptr<FileReader> inReader);
    std::uint32_t AudioSourceClose(SourceIndex inIndex);
    SourceIndex TakePlaceForSource();
    SourceIndex TakeFreePlace(Offer inOffer);
    SourceIndex OpenSource(const std::function<bool(AudioFileSource&)>& inOpen);
    static void CloseFile(const boost::intrusive_ptr<AudioFileSource>& inSource);
    boost::intrusive_ptr<AudioFileSource> GetAudioFileSourceImpl(SourceIndex inIndex) const;

    // AudioFileSystem.Recovery.cpp
    UnwrittenAudio BringAudioToDisk();
    UnwrittenAudio BringToDrive(const boost::intrusive_ptr<Drive>& inDrive);
    void BringFileToDisk(const vidavad::UTF16String& inPath, std::set<boost::intrusive_ptr<Drive>> inDrives,
                         std::function<void(bool)> inDone);
    /// For who is about to replace what they still tell of. When their disk hangs he goes on after a while: only a
    /// crash in just that time could lose something, and somebody who can't save elsewhere loses his work.
    void FlushRecoveryFiles();
    /// A form of a file leaves that counts on so many changes.
    void NoteStoredChanges(std::uint64_t inChangeCount);
    std::uint64_t GetChangeCount() const;
    void RecordBlock(BlockIndex inBlock);
    void RecordListHeads() VT_REQUIRES(mBlockListMutex);
    /// Gives the blocks of a list that came back after a crash to the file that asks for them; to one file only. None
    /// while a file is missing that some of them lie in: they are kept until it is back.
    std::vector<BlockIndex> ClaimRestoredBlocks(BlockIndex inStart);
    void GiveUpClaim(const std::vector<BlockIndex>& inBlocks);
    void TakeUnclaimedBlocks(BlockIndex inStart, std::vector<BlockIndex>& outBlocks) VT_REQUIRES(mBlockListMutex);
    /// What came back after a crash stays when its file closes: another stored document may share it, and only the host
    /// knows that. It goes when there is no other room for new audio.
    void LeaveToOthers(const std::vector<BlockIndex>& inBlocks);
    BlockIndex FindLeftFile(BlockIndex inFrom) const VT_REQUIRES(mBlockListMutex);
    std::int64_t CountLeftStorage() const VT_REQUIRES(mBlockListMutex);  // blocks
    bool MakeRoomOfLeftFile();                                           // false when none has any
    bool IsRestoredSourceThere(SourceIndex inIndex);
    void ReopenSource(SourceIndex inIndex, const ReopenedMediaFile& inFile);
    void UpdateRecoveryOfAudioFileSource(SourceIndex inIndex);
    void RecordWithoutMark(const SourceFile& inFile);  // which is about to be replaced
    void RenewMark(SourceIndex inIndex);               // the file of the user is as it is to stay
    /// False, with everything as it was, when the files do not describe a whole system.
    bool SetupTempDirsFromRecovery() VT_REQUIRES(mBlockListMutex);
    bool TakeOverBlockSize(std::uint32_t inBlockSize);
    void RestoreSources(const vidavad::proplist::PropList& inFileList) VT_REQUIRES(mBlockListMutex);
    void RestoreSource(SourceIndex inIndex, const vidavad::proplist::PropList& inEntry);
    void RestoreSourceOfSlot(const TempFileSlot& inSlot);
    bool LoadBlockTable() VT_REQUIRES(mBlockListMutex);
    void RestoreBlockTable() VT_REQUIRES(mBlockListMutex);
    void ShareOutValidBlocks(BlockIndex inHead) VT_REQUIRES(mBlockListMutex);
    void ReserveRestoredPositions();

    // Set at the start, or guarded by itself.
    const vidavad::UTF16String mTempFileNamePrefix;
    /// Ready once the temp directories are set up. Until the end of a ready system its audio can be written.
    enum class Phase { kStarted, kReady, kEnding, kEnded };
    std::atomic<Phase> mPhase{Phase::kStarted};
    bool IsReady() const { return mPhase == Phase::kReady || mPhase == Phase::kEnding; }
    std::atomic<bool> mIsLeftToNextRun{false};
    std::atomic<bool> mWillEndTakes{false};
    TransferRate mReadRate, mWriteRate;
    BlockTable mBlockTable;
    const std::unique_ptr<FileSystemSerializer> mSerializer;
    std::atomic<std::uint64_t> mStoredChanges{0};                                         // those that hosts rely on
    const std::shared_ptr<vidavad::threads::AsyncExecutor> mSyncThreads, mThreadForRoom;  // which is one of them
    Signal mNoEnoughTempDirSpace, mFileIOError, mDirectWriteLowSpace, mDirectWriteOutOfSpace;
    TempDirSpaceWarningSignal mTempDirSpaceWarning;

    vidavad::threads::RecursiveMutex mBlockListMutex;
    BlockIndex mEmptyListHead VT_GUARDED_BY(mBlockListMutex) = kNoBlock;  // see FreeListHeads
    struct ValidList {
        BlockIndex head = kNoBlock;
        std::uint32_t count = 0;
    };
    std::array<ValidList, 4> mValidLists VT_GUARDED_BY(mBlockListMutex);  // for drive 1, 2 and 3
    struct GivenUpBlock {
        BlockIndex index;
        std::uint64_t changeCount;  // once these changes are on disk nothing there names its storage
    };
    /// Keep their storage, but on no list yet; oldest first.
    std::deque<GivenUpBlock> mGivenUpBlocks VT_GUARDED_BY(mBlockListMutex);
    std::timed_mutex mSpareBlocksMutex;  // held while some of them are on no list at all; before mBlockListMutex
    std::atomic<bool> mIsGivingRoomBack{false};
    std::size_t mSpareBlocksLeft VT_GUARDED_BY(mBlockListMutex) = 0;  // when room was last given back
    /// Came back after a crash, and no file has them: none has asked for them yet, or it has closed.
    std::vector<bool> mUnclaimedBlocks VT_GUARDED_BY(mBlockListMutex);
    TempDrives mTempDrives VT_GUARDED_BY(mBlockListMutex) = TempDrives(kMaxTempDrives);  // always so many
    std::vector<TempFileSlot> mTempFileSlots VT_GUARDED_BY(mBlockListMutex);
    std::int32_t mFirstSecondDriveSlot VT_GUARDED_BY(mBlockListMutex) = -1;
    /// Entry 1 and 2: for so many requests more the files of the first and of the second drive get the other one, since
    /// their own had no room.
    std::array<std::uint32_t, 4> mTempRoutingCounter VT_GUARDED_BY(mBlockListMutex){};
    std::atomic<std::int32_t> mRequestsUntilMeasurement{0};
    std::array<std::size_t, 4> mLastChosenSlot VT_GUARDED_BY(mBlockListMutex){};  // for each kind
    bool mTempDirWarningWasRaised VT_GUARDED_BY(mBlockListMutex) = false;

    SourceList mSources;  // which places are taken changes under the serializer's lock of the lists
    struct ReservedPlace {
        SourceIndex index;
        std::uint64_t changeCount;  // once these changes are on disk no record there tells of it
    };
    std::deque<ReservedPlace> mReservedPlaces;

    /// Plain pointers, so that a file ends with its last user. A look-up takes a reference only while there is one.
    std::mutex mOpenFilesMutex;
    std::vector<VirtualAudioFile*> mOpenFiles;
    std::condition_variable mFileClosed;
    std::shared_mutex mRestoreMutex;  // shared by files that come back, alone for who moves what nobody has asked for

    std::mutex mSharedBuffersMutex;
    std::condition_variable mSharedBufferReleased;
    int mFreeSharedBuffers = 10;
};

}  // namespace vtb::afs
