#pragma once

#include "vtbackend/AudioFileSubSystem/AudioFileTypes.h"
#include "vtbackend/core/FairSharedMutex.h"
#include "vtbackend/layers/vidavad/RefCounting.h"
#include "vtbackend/layers/vidavad/Types.h"
#include "vtbackend/layers/zodedezezuriz/Audio.h"

#include <atomic>
#include <cstdint>
#include <functional>
#include <mutex>
#include <optional>
#include <set>
#include <vector>

namespace vidavad::proplist {
class PropList;
}

namespace vtb {
class SemiPersistentFileToken;
}

namespace vtb::afs {

class AudioFileCache;
class AudioFileSystem;
class CacheBlockAccessor;
class Drive;

/// Flags of the channel reads and writes.
enum ChannelIOFlags : std::uint32_t {
    kChannelIO_WriteThrough = 4,     // the bytes are on disk when the call returns
    kChannelIO_SelectChannel = 1024  // one channel of the file, instead of a mix of all
};

/// The audio of one recording, rendering or opened file: interleaved samples of one format, stored as a list of blocks
/// over temporary files or over a file used in place. Every byte goes through the file's own block cache.
///
/// Any thread may use it. Writes come one at a time. Reads run beside each other and beside a write, and see what it
/// has finished; a block is never read while it is being changed. The last reference closes the file and gives its
/// blocks back.
///
/// Its locks, in the order in which they are taken; those of the cache and of the audio file system are taken inside:
///   mMutex      by writes and by all that changes the file, for their whole run, also while they wait for the disk.
///               Reads do without.
///   mReadLock   shared by every read for its whole run. Alone by whoever takes from the file what a read goes by: its
///               format, a place on disk that it gives away. Never by a write that goes on from the end, so a recording
///               doesn't wait for readers.
///   mListLock   for a moment: shared to look up a block, alone to change the list.
class VirtualAudioFile : public vidavad::utility::RefCountedObject {
public:
    // ---- Made, opened and closed by the audio file system
    VirtualAudioFile(std::int32_t inDriveKind, bool inDirect);
    ~VirtualAudioFile() override;
    VirtualAudioFile(const VirtualAudioFile&) = delete;
    VirtualAudioFile& operator=(const VirtualAudioFile&) = delete;

    bool Create();  // with its first, still empty block
    /// Maps the first inLength bytes of a source onto new blocks.
    bool Open(const vidavad::UTF16String& inName, SourceIndex inSource, std::int64_t inLength);
    bool Copy(const boost::intrusive_ptr<VirtualAudioFile>& inSource, std::int64_t inStart, std::int64_t inLength);

    // ---- Channels. Positions and counts are sample frames; buffer i holds the frames of one channel.
    /// What lies outside the file reads as silence; the float form fills in the library's low-level noise.
    bool ReadChannels(std::int64_t inStartFrame, std::int64_t inFrameCount, const std::vector<float*>& inBuffers,
                      std::uint32_t inFlags, std::uint64_t inChannelIndex);
    bool ReadChannelsNative(std::int64_t inStartFrame, std::int64_t inFrameCount, const std::vector<void*>& inBuffers,
                            std::uint32_t inFlags, std::uint64_t inChannelIndex);
    /// False when not everything could be stored; what was stored before stays.
    bool WriteChannels(std::int64_t inStartFrame, std::int64_t inFrameCount, const std::vector<float*>& inBuffers,
                       std::uint32_t inFlags, std::uint64_t inChannelIndex);
    bool WriteChannelsNative(std::int64_t inStartFrame, std::int64_t inFrameCount, const std::vector<void*>& inBuffers,
                             std::uint32_t inFlags, std::uint64_t inChannelIndex);

    // ---- Format and identity
    /// A format without channels becomes mono, one without a sample rate 48000 Hz.
    std::uint32_t SetFormat(const zodedezezuriz::AudioFormat& inFormat);
    const zodedezezuriz::AudioFormat& GetFormat() const { return mFormat; }
    std::uint32_t GetAttributes(std::uint64_t& outChannels, std::uint32_t& outBitsPerSample) const;
    std::uint32_t GetAlign() const { return mFrameAlignment; }  // bytes of a sample frame
    std::int64_t GetLength() const { return mLength; }          // bytes
    std::int64_t GetSampleCount() const;                        // frames
    std::int64_t GetUniqueID() const { return mUniqueID; }
    vidavad::UTF16String GetVirtualFilename() const;
    void SetVirtualFilename(const vidavad::UTF16String& inName);
    void ClearFileName();
    std::uint32_t GetAudioSourceFlags() const { return mAudioSourceFlags; }
    std::int32_t GetAudioSourceIndex() const { return static_cast<std::int32_t>(mUserFile.load()); }  // -1: none
    boost::intrusive_ptr<AudioFileCache> GetAudioFileCache() const;
    /// A file that is written in real time is never made to wait for the disk.
    void SetIsHighPriorityWrite(bool inIsHighPriority) { mIsHighPriorityWrite = inIsHighPriority; }

    // ---- End of writing
    /// Until the end of the recording nothing is refused for want of room: what no disk takes stays in memory until one
    /// does.
    void PrepareForLastWrites();
    /// With inCommit the blocks are final: a later write moves a block before it changes it.
    void EndWrite(bool inCommit);
    /// The same for a recording, with all that it takes to keep it for good. When its drive is silent, that goes on
    /// without the caller. False when the disk refused some of it.
    bool EndRecording();
    /// False when some bytes are still only in memory, because no disk takes them.
    bool FlushWrittenDataToDisk();
    void UpdateLengthToMaxAvailable();

    // ---- Quiet: the file on disk is let go, reads give silence, writes fail
    void Quiet();
    void UnQuiet();
    bool IsQuiet() const { return mIsQuiet; }

    // ---- The file on disk goes with its last user
    void SetAutoDeleteFileOnDisk(bool inAutoDelete);
    bool IsSetToAutoDeleteFileOnDisk() const;

    // ---- Serialised form; the blocks themselves are in the recovery files. Whoever stores it brings these to the disk
    // first, with AudioFileSystem::BringStoredFilesToDisk. When somebody took away the file that the audio is written
    // into, GetFileIOErrorSignal tells so each time.
    void SerializeOut(vidavad::proplist::PropList& outList) const;
    bool SerializeIn(const vidavad::proplist::PropList& inList);
    static bool GetUniqueIDFromSerializedData(const vidavad::proplist::PropList& inList, std::int64_t& outID);

    // ---- Bytes
    /// Past the end the file grows by silence. Returns the position reached.
    std::uint64_t Seek(std::int64_t inPosition, bool inFromStart);
    std::uint32_t SeekRead(std::int64_t inPosition, std::uint32_t inCount, void* outBytes, std::uint32_t = 0);
    std::uint32_t SeekWrite(std::int64_t inPosition, std::uint32_t inCount, const void* inBytes, bool inWriteThrough);

    // ---- Blocks
    BlockIndex GetBlockBegin() const { return mBlockListStart; }
    BlockIndex GetBlockEnd() const { return kNoBlock; }
    BlockIndex GetBlockListStartIdx() const { return mBlockListStart; }
    void SetBlockListStartIdx(BlockIndex inBlock);
    BlockIndex GetCurrentBlock() const;
    bool IsCurrentBlockValid() const { return GetCurrentBlock() != kNoBlock; }
    void AddBlock(BlockIndex inPrevious, BlockIndex inNext);
    void PrimeStartingBlock();
    void ResetCurrentBlock();
    std::uint32_t ReadBlock(BlockIndex inBlock, void* outBytes, std::uint32_t inOffset, std::uint32_t inCount);
    std::uint32_t WriteBlock(BlockIndex inBlock, const void* inBytes, std::uint32_t inOffset, std::uint32_t inCount,
                             bool inIsNewBlock);
    std::uint32_t WriteBlockThrough(BlockIndex inBlock, const void* inBytes, std::uint32_t inOffset,
                                    std::uint32_t inCount, bool inIsNewBlock);
    bool FillBlock(BlockIndex inBlock, unsigned char inValue, std::uint32_t inOffset, std::uint32_t inCount);
    /// Moves a committed block to storage that may be written. False, with the block as it was, when it cannot.
    bool FlushBlock(BlockIndex inBlock);
    bool NullToReal(BlockIndex inBlock, SourceIndex inDirectSource);

    // ---- Its end may have to wait for its drive, which has a thread for that
    void AddRef() const override { ++mUsers; }
    void Release() const override;
    bool TryAddRef() const;  // false once it ends
    bool IsUsed() const { return mUsers > 0; }

private:
    friend class AudioFileSystem;

    class Change;

    std::uint32_t OffsetInBlock() const { return OffsetInBlock(mPosition); }
    std::uint32_t OffsetInBlock(std::int64_t inPosition) const {
        return static_cast<std::uint32_t>(inPosition % mBlockSize);
    }
    VirtualAudioBlock* GetRecord(BlockIndex inBlock) const;
    void RecordBlock(BlockIndex inBlock);
    void NoteChange();
    void FollowLinks(BlockIndex inBlock);

    BlockIndex TakeStorage(std::uint32_t inFlags, SourceIndex inTarget);
    bool AppendBlock();
    void Append(BlockIndex inBlock);
    std::vector<BlockIndex> ExchangeBlocks(std::vector<BlockIndex> inBlocks);  // returns those that it had
    bool Extend(std::int64_t inLength);
    bool ExtendBlock(BlockIndex inBlock, std::int64_t inCount);
    bool AppendSilentBlock();
    bool PrepareForWrite(BlockIndex inBlock);
    using Fill = std::function<void(unsigned char* outBytes)>;
    bool SeekForWrite(std::int64_t inPosition);
    bool WritePiece(std::uint32_t inCount, bool inWriteThrough, const Fill& inFill);
    bool WriteFailedBlocks();
    bool ChangeBlock(BlockIndex inBlock, std::uint32_t inOffset, std::uint32_t inCount, bool inReplacesAll,
                     bool inWriteThrough, const Fill& inFill);
    unsigned char GetSilentByte() const;
    void FillSilence(void* outBytes, std::uint32_t inCount) const;

    // With mReadLock or mMutex held.
    std::optional<AudioPlace> FindPlace(std::int64_t inPosition) const;  // none: it is silence
    void AskForBlocks(std::int64_t inBegin, std::int64_t inEnd) const;
    boost::intrusive_ptr<CacheBlockAccessor> GetBlockForReading(const AudioPlace& inPlace) const;
    std::uint32_t ReadBytes(std::int64_t inPosition, std::uint32_t inCount, void* outBytes) const;

    bool MoveBlock(BlockIndex inBlock);
    bool MoveBytesTo(BlockIndex inStorage, BlockIndex inBlock, const unsigned char* inBytes, std::uint32_t inCount);
    void TakeOverStorage(BlockIndex inBlock, BlockIndex inStorage);
    void RestoreLength(const vidavad::proplist::PropList& inList);
    std::int64_t GetAvailableLength() const;
    std::int64_t GetWholeLength() const;
    void FillGaps();
    bool IsOwnUserFile(SourceIndex inSource) const;
    void ReplaceMissingAudio(std::int64_t inLength);

    // VirtualAudioFile.UserFile.cpp
    SourceIndex GetDirectTarget() const;
    void ExtendUserFile(const VirtualAudioBlock& inBlock, std::uint32_t inEnd) const;
    struct Moved {
        bool isAny = false, areAll = true;
    };
    /// Those that are meant go to temporary storage, as long as there is room.
    Moved MoveBlocks(const std::function<bool(BlockIndex)>& inIsMeant);
    bool IsUnwrittenInPlace(BlockIndex inBlock) const;  // in the file of the user, and it hasn't got all of it
    bool MoveFailedBlocks();
    void LeaveUserFile();
    bool LeaveRefusingFolder();
    /// The engine ends while the drive of the user's file sleeps: what that hasn't taken moves to temporary storage,
    /// and is left to the next run. False when there is nothing of the kind.
    bool LeaveUnwrittenAudio();
    /// Every block that lies in a file of the user. False when one could not be moved.
    bool MoveToTempStorage();
    void ForgetUserFileWithLastBlock(SourceIndex inSource);
    void EndUserFile(bool inCommit);
    void CommitBlocks();
    void CommitBlocksWithoutWriter();
    std::int64_t GetLengthInUserFile() const;

    template <class Sample, class Kernel, class Filler>
    bool ReadFrames(std::int64_t inStart, std::int64_t inCount, const std::vector<Sample*>& inBuffers,
                    std::uint32_t inFlags, std::uint64_t inChannelIndex, Kernel inKernel, Filler inFill) const;
    template <class Convert>
    std::int64_t ReadPieceOfFrames(std::int64_t inPosition, std::int64_t inFrames, std::int64_t inOffset,
                                   Convert inConvert) const;
    template <class Sample, class Kernel>
    bool WriteFrames(std::int64_t inStart, std::int64_t inCount, const std::vector<Sample*>& inBuffers,
                     std::uint32_t inFlags, std::uint64_t inChannelIndex, Kernel inKernel);

    boost::intrusive_ptr<Drive> GetDrive() const;
    std::set<boost::intrusive_ptr<Drive>> GetDrives() const;  // of all its audio

    const boost::intrusive_ptr<AudioFileSystem> mSystem;  // that made it; null when none ran
    const std::uint32_t mBlockSize;

    mutable std::mutex mNameMutex;  // its own, since files are looked for by name while others are being written
    vidavad::UTF16String mVirtualFilename;

    mutable std::recursive_mutex mMutex;  // guards everything below
    mutable FairSharedMutex mReadLock;
    mutable FairSharedMutex mListLock;
    std::atomic<std::int64_t> mLength{0};  // grows when the bytes are there
    std::atomic<BlockIndex> mBlockListStart{kNoBlock};
    std::atomic<std::int64_t> mUniqueID;
    std::atomic<std::uint64_t> mChangeCount{0};   // of all changes in the recovery files, at the last one to this file
    boost::intrusive_ptr<AudioFileCache> mCache;  // stays the same
    /// The whole list: all but the last are full, so a position gives its block. The list, and where its blocks lie,
    /// are changed with mListLock held too, so that either lock is enough to look.
    std::vector<BlockIndex> mBlocks;
    std::int64_t mPosition = 0;  // of seeks and writes; reads leave it alone
    std::uint32_t mAudioSourceFlags;
    std::atomic<std::uint32_t> mFrameAlignment;
    zodedezezuriz::AudioFormat mFormat;             // changed with mReadLock held too
    std::atomic<SourceIndex> mUserFile{kNoSource};  // the source of the user's file that audio lies in
    std::atomic<bool> mIsHighPriorityWrite{false};
    std::atomic<bool> mIsQuiet{false};
    std::atomic<bool> mOwesEndOfTake{false};     // no disk has taken all of it yet, so the user's file is still written
    bool mLacksRoom = false;                     // and listeners have heard of it
    bool mTakesAll = false;                      // also without room
    bool mIsRestored = false;                    // its audio comes from before a crash
    mutable std::atomic<bool> mIsStored{false};  // its serialised form has been asked for
    boost::intrusive_ptr<SemiPersistentFileToken> mAutoDeleteToken;
    mutable std::atomic<std::int32_t> mUsers{0};
};

}  // namespace vtb::afs
