#pragma once

#include "vtbackend/AudioFileSubSystem/CacheBlock.h"
#include "vtbackend/AudioFileSubSystem/FileSystemSerializer.h"
#include "vtbackend/layers/vidavad/Locks.h"

#include <atomic>
#include <cstdint>
#include <deque>
#include <optional>
#include <set>
#include <vector>

namespace zodedezezuriz {
class AudioFormat;
}

namespace vtb::afs {

class AudioFileSystem;
class Drive;

/// The blocks of one virtual audio file that are in memory: what was read lately, and what was written and still has
/// to reach the disk. The drives' own threads write it back; a writer that runs far ahead of the disk waits.
///
/// Any thread may call it. mMutex is never held while a block is read or written, since a writer in real time needs it,
/// nor while the manager looks for memory, because that asks every cache, this one too. A block that is on its way from
/// the disk is in the lists already: who else wants it waits for that block alone.
class AudioFileCache : public vidavad::utility::RefCountedObject {
public:
    explicit AudioFileCache(boost::intrusive_ptr<AudioFileSystem> inSystem);
    ~AudioFileCache() override;  // writes what is dirty

    /// Null when no memory could be had or the source did not deliver. inNoLoad: the caller overwrites the whole block.
    /// inWriteThrough: releasing the accessor writes the block. inHighPriority: never wait for the disk.
    boost::intrusive_ptr<CacheBlockAccessor> GetBlockAccessor(const AudioPlace& inPlace, bool inNoLoad,
                                                              bool inWriteThrough, bool inForWrite,
                                                              bool inHighPriority);
    boost::intrusive_ptr<CacheBlock> GetBlock(const AudioPlace& inPlace, bool inNoLoad, bool inForWrite,
                                              bool inHighPriority);

    /// For a thread that asks the drives instead of calling them, which costs a change of threads each time: blocks
    /// that it is about to read come all at once.
    void AskForBlocks(const std::vector<AudioPlace>& inPlaces);
    bool HasBlocks(const std::vector<AudioPlace>& inPlaces) const;  // all of them, or they are on their way

    /// A recording goes on in its last block, and must not wait until that is read back: it stays until the recording
    /// says that it is over.
    void EndRecording();

    /// Writes every dirty block. False when one could not be written; it stays.
    bool FlushDirtyBlocks();
    void Close();  // writes every dirty block, and gives up what could not be written
    void ReleaseAllBlocks(bool inForce);
    void ReleaseSomeBlocks(bool inAggressively);
    /// The regular pass, first on the cache thread, then for each drive that has something to write on its own.
    void Service(std::set<boost::intrusive_ptr<Drive>>& ioDrives);
    void ServeDrive(const Drive& inDrive);
    void SetFormat(const zodedezezuriz::AudioFormat& inFormat);

    /// Of a recording that has ended while the drive sleeps: what is still only here is copied to temporary storage,
    /// where the next run finds it after a crash. The copies go with the next work on the drive's thread for such ends.
    void CopyForNextRun(Drive& ioDrive);

    /// Tries again what could not be written before. False when some bytes are still only in memory.
    bool WriteFailedBlocks();
    /// What the drive lacks, now or once all has been tried.
    void CollectDirty(const Drive& inDrive, UnwrittenAudio& ioUnwritten) const;
    void FlushDirtyBlocks(const Drive& inDrive, UnwrittenAudio& ioUnwritten) const;
    bool IsDirty() const { return !CollectDirty(Keep::kNothing).empty(); }
    bool IsDirty(const AudioPlace& inPlace) const { return Is(&CacheBlock::IsDirty, inPlace); }
    bool HasFailedWrite(const AudioPlace& inPlace) const { return Is(&CacheBlock::HasFailedWrite, inPlace); }
    /// The bytes of a block live elsewhere now: its copy here need not be written.
    void MarkClean(const AudioPlace& inPlace);

private:
    using Entry = boost::intrusive_ptr<CacheBlockAccessor>;  // from the manager: dropping it returns the block
    using Entries = std::deque<Entry>;                       // oldest first
    using Lock = vidavad::threads::ScLock<FairSharedMutex>;
    using Uses = std::vector<CacheBlock::Use>;
    enum class Keep { kNothing, kRecent, kRecentAndUsed };

    bool Is(bool (CacheBlock::*inState)() const, const AudioPlace& inPlace) const;
    boost::intrusive_ptr<CacheBlock> FindBlock(const AudioPlace& inPlace) const VT_REQUIRES_SHARED(mMutex);
    void AskForWriteBack() const VT_REQUIRES(mMutex);
    boost::intrusive_ptr<CacheBlock> FindAndUse(const AudioPlace& inPlace) const;
    boost::intrusive_ptr<CacheBlock> AddAndUse(const AudioPlace& inPlace, bool inForWrite, bool inHighPriority,
                                               bool& outIsNew);
    Entry TakeMemory(bool inForWrite, bool inHighPriority);
    Entry TakeIdleOldest(Entries& ioEntries) const VT_REQUIRES(mMutex);
    Uses CollectDirty(Keep inKeep, const Drive* inOnly = nullptr) const;
    template <class Function>
    static void ForEachDrive(Uses inBlocks, const Function& inFunction);
    static bool Write(Uses inBlocks, CacheBlock::Meanwhile inMeanwhile = CacheBlock::Meanwhile::kMayChange);
    bool IsEmptyOrInUse() const;
    void TrimLists();
    static void Trim(Entries& ioEntries, std::size_t inKeep);

    const boost::intrusive_ptr<AudioFileSystem> mSystem;

    mutable FairSharedMutex mMutex;  // shared by those who find their block in the lists
    Entries mReadEntries VT_GUARDED_BY(mMutex), mWriteEntries VT_GUARDED_BY(mMutex);
    std::optional<CacheBlock::Use> mLastRecorded VT_GUARDED_BY(mMutex);
    std::uint32_t mWorkingSet VT_GUARDED_BY(mMutex) = 4;  // blocks that the largest usual request touches
    std::atomic<std::uint64_t> mReleasePasses{0};         // since it was used last
};

}  // namespace vtb::afs
