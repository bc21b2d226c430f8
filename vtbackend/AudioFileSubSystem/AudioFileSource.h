#pragma once

#include "vtbackend/AudioFileSubSystem/Drive.h"
#include "vtbackend/AudioFileSubSystem/FileMark.h"
#include "vtbackend/layers/vidavad/FileSupport.h"
#include "vtbackend/layers/vidavad/RefCounting.h"
#include "vtbackend/layers/vidavad/Types.h"
#include "vtbackend/layers/zodedezezuriz/Audio.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <atomic>
#include <cstdint>
#include <mutex>

namespace vtb {
class FileReader;
class FileWriter;
}  // namespace vtb

namespace vtb::afs {

/// Where a source has its audio, for this run and the next.
struct SourceFile {
    vidavad::UTF16String name;                           // its path
    vidavad::UTF16String opener;                         // of the reader that it was opened with
    FileMark mark;                                       // of a file of the user that is not written any more
    vidavad::filesupport::File::Identity identity = {};  // of the same, to which other names may lead; for this run

    static SourceFile Of(const vidavad::UTF16String& inName);  // whatever has the name now
    void Recognize();                                          // the file of the user is as it is to stay
    /// Under whichever of its names. A new file may have the number of a deleted one.
    bool Is(const SourceFile& inOther) const;
};

/// One backing file of the audio file system: a temporary block file, a WAVE file written or read in place, or another
/// file behind a reader. It hands out block numbers, counts the blocks that refer to it, and moves whole blocks.
///
/// Any thread may call it. Reading and writing have a lock each, which is held during I/O: many virtual files share a
/// temporary one, and whoever reads there does not wait for the writes of the others. Handing out a block number and
/// asking for the name take only the reference lock, and flags, sizes and whether it is written none, so that finding
/// storage never waits for a disk. Order: write lock, read lock, reference lock.
class AudioFileSource : public vidavad::utility::RefCountedObject {
public:
    explicit AudioFileSource(std::uint32_t inFlags);  // of SourceFlags
    ~AudioFileSource() override;

    /// A file given with its reader is opened for reading only, unless the flags say that it is written in place.
    bool Open(const vidavad::UTF16String& inName, std::uint32_t inFlags, boost::intrusive_ptr<FileReader> inReader);
    /// A new WAVE file replaces one that is there; an existing one is only read, and must be a WAVE file.
    bool OpenWave(const vidavad::UTF16String& inName, std::uint32_t inFlags, const zodedezezuriz::AudioFormat& inFormat,
                  std::int64_t& outLength, bool inExisting);
    /// The same for a new file that is yet to be made, with OpenWave. Until then its blocks can't be written, and stay
    /// in memory.
    void AwaitWave(Drive::Ptr inDrive, std::uint32_t inFlags);
    bool IsToCome() const { return mIsToCome; }
    /// Binds a file name that is already set to its file again, for reading only or for both.
    bool ReOpen(std::uint32_t inFlags, std::int64_t inTotalSize, boost::intrusive_ptr<FileReader> inReader);
    bool Close();

    /// The next block number at the end of the file; kNoSourceBlock when the file cannot be opened.
    std::uint32_t TakeLastSourceFileBlock();
    /// The same, but the file may still have to be opened: it never waits.
    std::uint32_t ReserveBlock();
    void ReturnBlock(std::uint32_t inBlock);  // that was never written
    std::uint32_t DecreaseReference();
    /// The disk gets the room of these blocks back. They are never handed out again. False where disks can't.
    bool MakeHole(std::uint32_t inFirst, std::uint32_t inCount);
    /// Opens a file that was to be opened later. False when it is not there.
    bool MakeAvailable();

    /// Both move one block and return its size, or 0 after a failure, which the audio file system signals.
    std::uint32_t ReadBlock(std::uint32_t inBlock, void* outBytes);
    std::uint32_t WriteBlock(std::uint32_t inBlock, const void* inBytes);
    /// Waits for nobody. False when that can't be, as when the disk has to be asked.
    bool ReadBlockFromMemory(std::uint32_t inBlock, void* outBytes) const;

    /// The audio reaches at least so far. Nothing behind its end is written, once that is known: a file of the user may
    /// go on there, and others play it meanwhile. To be called before the block is written.
    void ExtendAudioTo(std::int64_t inEnd);
    void SetFinalLength(std::int64_t inLength);
    void EndWrite(bool inReopenForRead, std::int64_t inLength);

    /// Returns when the disk has all that was written so far, and the file's name. False when it refused some of it,
    /// and the next call tries again.
    bool BringToDisk();
    /// Whether somebody took away the file of the user that is written, or that the disk hasn't got all of. What goes
    /// into temporary files concerns everybody, so these never count as gone.
    bool IsGone() const;

    /// Whether as much is there as when the file was opened, for its drive may be away. Asks the drive.
    bool IsWhole() const;

    void KeepMetadata();  // to be called before those in the file change
    /// Between the two the file may be replaced. The source comes back without a writer.
    void Quiet();
    void Unquiet();
    void LetGo();  // nobody reads the file any more; ReOpen binds it again

    Drive::Ptr GetDrive() const;
    const Answers& GetReads() const { return mReads; }
    vidavad::UTF16String GetFileName() const;
    SourceFile GetFile() const;
    void SetFile(SourceFile inFile);
    std::uint32_t GetFlags() const { return mFlags; }
    void SetFlags(std::uint32_t inFlags) { mFlags = inFlags; }
    bool GetOpenLater() const { return mOpenLater; }
    bool HasReader() const { return mHasReader; }
    bool HasWriter() const { return mHasWriter || mIsToCome; }
    std::uint32_t GetReferencedBlocks() const { return mReferencedBlocks; }
    void SetReferencedBlocks(std::uint32_t inCount) { mReferencedBlocks = inCount; }
    void SetFirstFreeBlock(std::uint32_t inBlock);  // the next one to hand out
    std::int64_t GetTotalSize() const { return mTotalSize; }
    std::int64_t GetSizeOnDisk() const { return mTotalSize - mHoles; }
    void SetTotalSize(std::int64_t inSize) { mTotalSize = inSize; }

    std::atomic<std::uint32_t> blocksUntilSpaceCheck{0};  // of a file of the user that is written

private:
    static constexpr std::int64_t kUnknownEnd = -1;

    struct OpenedFile {
        boost::intrusive_ptr<FileReader> reader;
        boost::intrusive_ptr<FileWriter> writer;
        bool readOnly = false;
    };

    static OpenedFile OpenFile(const vidavad::UTF16String& inName, std::uint32_t inFlags,
                               boost::intrusive_ptr<FileReader> inReader);
    void StartOver(SourceFile inFile, std::uint32_t inFlags);
    void FindDrive();  // of mReferenceLock
    void SetFiles(boost::intrusive_ptr<FileReader> inReader, boost::intrusive_ptr<FileWriter> inWriter);
    void DropWriter();
    bool OpenNowIfLater();
    bool ReOpenReader();
    bool IsReaderReady() const;
    bool PrepareReader();
    std::uint32_t ReadData(void* outBytes, std::int64_t inPosition, std::uint32_t inCount);
    bool WriteData(const void* inBytes, std::int64_t inPosition, std::uint32_t inCount);
    bool FillUpTo(std::int64_t inPosition, const void* inBytes);
    template <class Call>
    bool TryAgain(const Call& inCall);
    bool OpenAgain();

    /// Both are held to change what is not marked as belonging to one of them.
    mutable std::mutex mWriteLock, mReadLock;
    boost::intrusive_ptr<FileReader> mReader;
    boost::intrusive_ptr<FileWriter> mWriter;
    bool mIsNewWave = false;                // this source made the WAVE file that it writes
    std::atomic<bool> mReaderStale{false};  // the file changed since the reader looked at its sizes
    bool mQuiet = false;
    vidavad::threads::Clock::Nanoseconds mNextTry = 0;  // not before then is a file opened again that can't be used
    bool mWriteFailed = false;  // the failure has been signalled; the next success clears it; of mWriteLock

    Answers mReads;

    mutable std::mutex mReferenceLock;  // guards the file and changes of the two counters
    SourceFile mFile;
    Drive::Ptr mDrive;  // of the file, also once that is closed
    std::uint32_t mFirstFreeBlock = 0;
    std::atomic<std::uint32_t> mReferencedBlocks{0};

    std::atomic<std::uint32_t> mFlags;
    std::atomic<std::int64_t> mTotalSize{0};  // bytes; grows with every write past it
    std::atomic<std::int64_t> mHoles{0};      // bytes
    std::atomic<std::int64_t> mAudioEnd{kUnknownEnd};
    std::atomic<bool> mOpenLater{false};
    std::atomic<bool> mHasReader{false}, mHasWriter{false}, mIsToCome{false};
    std::atomic<std::uint64_t> mWrites{0}, mWritesOnDisk{0};  // so many there for good
    std::atomic<bool> mIsNameOnDisk{false};
    std::atomic<bool> mIsRefused{false};  // the disk could not take it, and the host has been told
};

}  // namespace vtb::afs
