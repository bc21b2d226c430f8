#include "vtbackend/AudioFileSubSystem/AudioFileSource.h"

#include "vtbackend/AudioFileSubSystem/AudioFileSystem.h"
#include "vtbackend/AudioFileSubSystem/AudioFileTypes.h"
#include "vtbackend/AudioFileSubSystem/AudioTempFileReader.h"
#include "vtbackend/AudioFileSubSystem/AudioTempFileWriter.h"
#include "vtbackend/AudioFileSubSystem/AudioWaveFileReader.h"
#include "vtbackend/AudioFileSubSystem/AudioWaveFileWriter.h"
#include "vtbackend/core/PerformanceSettings.h"
#include "vtbackend/layers/vidavad/Clock.h"
#include "vtbackend/layers/vidavad/Debug.h"
#include "vtbackend/layers/vidavad/FileSupport.h"

#include <algorithm>
#include <cstring>

namespace vtb::afs {

namespace {

using vidavad::filesupport::File;

/// Null when the file may not be written. Makes no file.
boost::intrusive_ptr<FileWriter> OpenWriterIfAllowed(const vidavad::UTF16String& inName) {
    if (!File(inName).Exists()) return nullptr;
    try {
        return new AudioTempFileWriter(File(inName));
    } catch (const std::exception&) {
        return nullptr;
    }
}

}  // namespace

SourceFile SourceFile::Of(const vidavad::UTF16String& inName) {
    SourceFile file{inName, {}, {}};
    file.Recognize();
    return file;
}

void SourceFile::Recognize() {
    const FileMark now = FileMark::Of(name);
    if (now.IsEmpty()) return;  // missing, perhaps for a moment: it stays known
    Drive::FollowLinksTo(name);
    mark = now;
    identity = File(name).GetIdentity();
}

bool SourceFile::Is(const SourceFile& inOther) const {
    return name == inOther.name ||
           (identity != File::Identity() && identity == inOther.identity && mark.Fits(inOther.mark));
}

AudioFileSource::AudioFileSource(std::uint32_t inFlags) : mDrive(Drive::OfTempFolder(1)), mFlags(inFlags) {}

AudioFileSource::~AudioFileSource() = default;

bool AudioFileSource::Open(const vidavad::UTF16String& inName, std::uint32_t inFlags,
                           boost::intrusive_ptr<FileReader> inReader) {
    if (inName.empty()) return false;
    if (inReader && !inReader->FollowName()) return false;  // after a crash only the name leads to it
    const std::scoped_lock lock(mWriteLock, mReadLock);
    SourceFile source{inName, inReader ? inReader->GetOpener() : vidavad::UTF16String(), {}};
    OpenedFile file;
    const bool later = (inFlags & kSource_OpenLater) != 0;
    if (!later) {
        try {
            file = OpenFile(inName, inFlags, std::move(inReader));
        } catch (const std::exception&) {
            return false;
        }
        inFlags &= ~(kSource_TempFile | kSource_ReopenTempFile);
        if (file.readOnly) inFlags |= kSource_ReadOnly;
        if (!file.writer) source.Recognize();
    }
    SetFiles(file.reader, file.writer);
    mOpenLater = later;
    StartOver(std::move(source), inFlags);
    return true;
}

/// Throws when the file cannot be used as the flags ask. Only temporary files are made.
AudioFileSource::OpenedFile AudioFileSource::OpenFile(const vidavad::UTF16String& inName, std::uint32_t inFlags,
                                                      boost::intrusive_ptr<FileReader> inReader) {
    const bool mustExist = (inFlags & kSource_TempFile) == 0;
    if (mustExist && !inReader && !File(inName).Exists())
        throw vidavad::filesupport::file_exception("a file to be opened is missing", ENOENT);
    if (inFlags & (kSource_TempFile | kSource_ReopenTempFile)) {
        const boost::intrusive_ptr<FileWriter> writer(new AudioTempFileWriter(File::Private(inName)));
        return {new AudioTempFileReader(inName), writer};
    }
    // Only in a file that is read byte for byte do we know where the audio lies.
    const bool isRaw = !inReader || dynamic_cast<const AudioTempFileReader*>(inReader.get());
    const bool readOnly = (inFlags & kSource_ReadOnly) || !isRaw || !(inFlags & kSource_Direct);
    if (!inReader) inReader = new AudioTempFileReader(inName);
    return {inReader, readOnly ? nullptr : OpenWriterIfAllowed(inName), readOnly};
}

bool AudioFileSource::OpenWave(const vidavad::UTF16String& inName, std::uint32_t inFlags,
                               const zodedezezuriz::AudioFormat& inFormat, std::int64_t& outLength, bool inExisting) {
    const std::scoped_lock lock(mWriteLock, mReadLock);
    SourceFile source{inName, {}, {}};
    const boost::intrusive_ptr<AudioWaveFileReader> reader(new AudioWaveFileReader(inName));
    boost::intrusive_ptr<FileWriter> writer;
    try {
        if (inExisting) {
            reader->ReOpenWaveFileForRead();
            source.Recognize();
        } else {
            writer = new AudioWaveFileWriter(inName, inFormat);
            reader->HoldFile();
            Drive::FollowLinksTo(inName);
        }
    } catch (const std::exception&) {
        mIsToCome = false;
        return false;
    }
    outLength = inExisting ? reader->GetLength() : 0;
    SetFiles(reader, writer);
    mIsNewWave = !inExisting;
    mTotalSize = outLength;
    StartOver(std::move(source), inFlags);
    mIsToCome = false;
    return true;
}

void AudioFileSource::AwaitWave(Drive::Ptr inDrive, std::uint32_t inFlags) {
    const std::scoped_lock lock(mWriteLock, mReadLock);
    StartOver({}, inFlags);
    mIsToCome = true;
    const std::lock_guard reference(mReferenceLock);
    mDrive = std::move(inDrive);
}

/// A file that was awaited has blocks by now.
void AudioFileSource::StartOver(SourceFile inFile, std::uint32_t inFlags) {
    mQuiet = mReaderStale = mWriteFailed = false;
    mWritesOnDisk = mWrites.load();
    mIsNameOnDisk = false;
    std::lock_guard lock(mReferenceLock);
    mFile = std::move(inFile);
    if (!mIsToCome) {
        mReferencedBlocks = mFirstFreeBlock = 0;
        mAudioEnd = kUnknownEnd;
    }
    blocksUntilSpaceCheck = 0;
    mHoles = 0;
    mFlags = inFlags & ~(kSource_Closed | kSource_OpenLater);
    FindDrive();
}

bool AudioFileSource::ReOpen(std::uint32_t inFlags, std::int64_t inTotalSize,
                             boost::intrusive_ptr<FileReader> inReader) {
    const std::scoped_lock lock(mWriteLock, mReadLock);
    const auto name = GetFileName();
    const bool readOnly = (inFlags & kSource_ReadOnly) != 0;
    boost::intrusive_ptr<FileWriter> writer;
    try {
        if (!readOnly) writer = new AudioTempFileWriter(File::Private(name));
        if (!inReader) inReader = new AudioTempFileReader(name);
    } catch (const vidavad::filesupport::file_exception&) {
        return false;
    }
    SetFiles(std::move(inReader), writer);
    mReaderStale = mQuiet = mWriteFailed = false;
    mTotalSize = inTotalSize;
    mHoles = readOnly ? 0 : inTotalSize - File(name).SizeOnDisk();
    if (readOnly) {
        mFlags = (mFlags & ~kSource_Direct) | kSource_ReadOnly | kSource_FixedSize | kSource_MayUseFirstDrive;
    } else {
        mFlags = (mFlags & ~(kSource_ReadOnly | kSource_FixedSize)) | kSource_Direct;
    }
    return true;
}

bool AudioFileSource::Close() {
    const std::scoped_lock lock(mWriteLock, mReadLock);
    SetFiles(nullptr, nullptr);
    mIsToCome = false;
    std::lock_guard references(mReferenceLock);  // not before: the end of a file may wait for the drive
    mFile = {};
    mFlags = kSource_Closed;
    return true;
}

void AudioFileSource::SetFiles(boost::intrusive_ptr<FileReader> inReader, boost::intrusive_ptr<FileWriter> inWriter) {
    mReader = std::move(inReader);
    mWriter = std::move(inWriter);
    mHasReader = mReader != nullptr;
    mHasWriter = mWriter != nullptr;
    mIsNewWave = mOpenLater = false;
}

void AudioFileSource::DropWriter() {
    mHasWriter = false;
    mWriter.reset();
}

/// Asks the system, never the drive.
void AudioFileSource::FindDrive() {
    const std::uint32_t folder = GetTempDrive(mFlags);
    mDrive = folder ? Drive::OfTempFolder(folder) : Drive::Of(mFile.name);
}

std::uint32_t AudioFileSource::TakeLastSourceFileBlock() {
    return MakeAvailable() ? ReserveBlock() : kNoSourceBlock;
}

std::uint32_t AudioFileSource::ReserveBlock() {
    std::lock_guard lock(mReferenceLock);
    if (mFirstFreeBlock == kNoSourceBlock) return kNoSourceBlock;
    ++mReferencedBlocks;
    return mFirstFreeBlock++;
}

/// Only the last one can be handed out again.
void AudioFileSource::ReturnBlock(std::uint32_t inBlock) {
    std::lock_guard lock(mReferenceLock);
    --mReferencedBlocks;
    if (inBlock + 1 == mFirstFreeBlock) --mFirstFreeBlock;
}

bool AudioFileSource::MakeAvailable() {
    if (!mOpenLater) return true;
    const std::scoped_lock lock(mWriteLock, mReadLock);
    return OpenNowIfLater();
}

/// A file that could not be opened stays to be opened later. The counters stay too: after a crash they say which blocks
/// of the file are taken.
bool AudioFileSource::OpenNowIfLater() {
    if (!mOpenLater) return true;
    try {
        const auto file = OpenFile(GetFileName(), mFlags, nullptr);
        mTotalSize = File(GetFileName()).Size();
        mHoles = mTotalSize - File(GetFileName()).SizeOnDisk();
        SetFiles(file.reader, file.writer);
    } catch (const std::exception&) {
        return false;
    }
    mFlags &= ~(kSource_TempFile | kSource_ReopenTempFile);
    return true;
}

std::uint32_t AudioFileSource::DecreaseReference() {
    std::lock_guard lock(mReferenceLock);
    if (!(mFlags & kSource_Closed) && mReferencedBlocks > 0) --mReferencedBlocks;
    return 0;
}

bool AudioFileSource::MakeHole(std::uint32_t inFirst, std::uint32_t inCount) {
    const std::int64_t blockSize = perf::GetAFSBlockSize(), count = inCount * blockSize;
    if (!File(GetFileName()).MakeHole(inFirst * blockSize, count)) return false;
    mHoles += count;
    return true;
}

std::uint32_t AudioFileSource::ReadBlock(std::uint32_t inBlock, void* outBytes) {
    const Answers::Call call(mReads);
    const std::uint32_t blockSize = perf::GetAFSBlockSize();
    const std::int64_t position = std::int64_t{inBlock} * blockSize;
    std::unique_lock lock(mReadLock);
    std::int64_t size = mTotalSize;  // before the question whether the reader knows as much
    bool isThere = true;
    while (isThere && !IsReaderReady()) {
        lock.unlock();
        isThere = PrepareReader();
        lock.lock();
        size = mTotalSize;
    }
    const auto available = static_cast<std::uint32_t>(std::clamp<std::int64_t>(size - position, 0, blockSize));
    std::memset(static_cast<char*>(outBytes) + available, 0, blockSize - available);
    if (isThere && ReadData(outBytes, position, available) == available) return blockSize;
    lock.unlock();
    const std::scoped_lock both(mWriteLock, mReadLock);
    const auto read = [&] { return ReadData(outBytes, position, available) == available; };
    if (TryAgain(read)) return blockSize;
    AudioFileSystem::PostFileIOError();
    return 0;
}

bool AudioFileSource::ReadBlockFromMemory(std::uint32_t inBlock, void* outBytes) const {
    const std::unique_lock lock(mReadLock, std::try_to_lock);
    const std::uint32_t blockSize = perf::GetAFSBlockSize();
    const std::int64_t position = std::int64_t{inBlock} * blockSize;
    return lock && !mQuiet && mReader && IsReaderReady() && position + blockSize <= mTotalSize &&
           mReader->ReadFromMemory(position, blockSize, outBytes);
}

std::uint32_t AudioFileSource::WriteBlock(std::uint32_t inBlock, const void* inBytes) {
    MakeAvailable();
    std::lock_guard lock(mWriteLock);
    const std::uint32_t blockSize = perf::GetAFSBlockSize();
    const std::int64_t position = std::int64_t{inBlock} * blockSize;
    const std::int64_t end = mAudioEnd;
    const auto count = static_cast<std::uint32_t>(
        end == kUnknownEnd ? blockSize : std::clamp<std::int64_t>(end - position, 0, blockSize));
    const auto write = [&] { return FillUpTo(position, inBytes) && WriteData(inBytes, position, count); };
    bool written = write();
    if (!written) {
        const std::lock_guard noReads(mReadLock);
        written = TryAgain(write);
    }
    if (!written && !mWriteFailed) AudioFileSystem::PostFileIOError();
    mWriteFailed = !written;
    return written ? blockSize : 0;
}

/// With both locks held. The drive was away for a moment, or came back new after the computer slept: what was open
/// there stays dead, but the file is whole. A disk that is full, or damaged, isn't asked twice each time.
template <class Call>
bool AudioFileSource::TryAgain(const Call& inCall) {
    using vidavad::threads::Clock;
    constexpr std::uint32_t kLeastMillisecondsBetweenTries = 1000;
    if (mNextTry > Clock::Now() || !OpenAgain()) return false;
    const bool hasHelped = inCall();
    if (!hasHelped) mNextTry = Clock::After(kLeastMillisecondsBetweenTries);
    return hasHelped;
}

/// False for a file that is being written in its own format, when it isn't there, or another took its name, and when
/// its reader, which is the media host's, does that itself.
bool AudioFileSource::OpenAgain() {
    const SourceFile file = GetFile();
    const FileMark now = FileMark::Of(file.name);
    const bool isOurs = (mFlags & kSource_OnAnyTempDrive) != 0 || (!file.mark.IsEmpty() && file.opener.empty());
    if (mQuiet || !isOurs || now.IsEmpty() || !file.mark.Fits(now)) return false;
    try {
        if (mWriter) mWriter = new AudioTempFileWriter(File::Private(file.name));
        if (mReader) mReader->Quiet();
        if (mReader) mReader->ReOpenWaveFileForRead();
        mReaderStale = false;
        return true;
    } catch (const std::exception&) {
        return false;
    }
}

/// Blocks come in any order. Those before this one that are not on disk yet get its bytes until their own come, so that
/// the file never has a hole.
bool AudioFileSource::FillUpTo(std::int64_t inPosition, const void* inBytes) {
    const std::int64_t blockSize = perf::GetAFSBlockSize();
    for (std::int64_t end = mTotalSize; end < inPosition;) {
        const auto count = static_cast<std::uint32_t>(blockSize - end % blockSize);
        if (!WriteData(inBytes, end, count)) return false;
        end += count;
    }
    return true;
}

std::uint32_t AudioFileSource::ReadData(void* outBytes, std::int64_t inPosition, std::uint32_t inCount) {
    VIDAVAD_PROFILE_SCOPE("AudioFileSource::ReadData");
    if (mQuiet || !mReader || inPosition >= mTotalSize) return 0;
    try {
        return mReader->ReadRawSampleBytes(inPosition, inCount, outBytes) ? inCount : 0;
    } catch (const std::exception&) {
        return 0;
    }
}

bool AudioFileSource::WriteData(const void* inBytes, std::int64_t inPosition, std::uint32_t inCount) {
    VIDAVAD_PROFILE_SCOPE("AudioFileSource::WriteData");
    if (mQuiet || !mWriter) return false;
    const std::int64_t end = inPosition + inCount;
    if ((mFlags & kSource_FixedSize) && end > mTotalSize) return false;
    try {
        if (!mWriter->WriteAudioDataBytes(inPosition, inCount, inBytes)) return false;
    } catch (const std::exception&) {
        return false;
    }
    ++mWrites;
    if (end > mTotalSize) {
        if (mIsNewWave) mReaderStale = true;  // first: whoever sees the new size must see this
        mTotalSize = end;
    }
    return true;
}

bool AudioFileSource::IsReaderReady() const {
    return !mOpenLater && (!mReaderStale || !mReader || mQuiet);
}

/// While nobody writes, since a WAVE file tells its sizes in several places.
bool AudioFileSource::PrepareReader() {
    const std::scoped_lock lock(mWriteLock, mReadLock);
    return OpenNowIfLater() && (IsReaderReady() || ReOpenReader());
}

bool AudioFileSource::ReOpenReader() {
    try {
        mReader->ReOpenWaveFileForRead();
        mReaderStale = false;
        // Once the file is whole, the reader itself has it open.
        auto* const reader = dynamic_cast<AudioWaveFileReader*>(mReader.get());
        if (reader && !mWriter) reader->LetGoOfFile();
    } catch (const std::exception&) {
        mReaderStale = true;  // the next read tries again
    }
    return !mReaderStale;
}

void AudioFileSource::ExtendAudioTo(std::int64_t inEnd) {
    std::int64_t end = mAudioEnd;
    while (end < inEnd && !mAudioEnd.compare_exchange_weak(end, inEnd)) continue;
}

void AudioFileSource::SetFinalLength(std::int64_t inLength) {
    std::lock_guard lock(mWriteLock);
    if (mWriter) mWriter->SetFinalLength(inLength);
}

void AudioFileSource::EndWrite(bool inReopenForRead, std::int64_t inLength) {
    const std::scoped_lock lock(mWriteLock, mReadLock);
    if (!mWriter) return;  // another file may have the name by now
    try {
        mWriter->EndWrite();
    } catch (const std::exception&) {
        AudioFileSystem::PostFileIOError();
    }
    DropWriter();
    if (const auto* const reader = dynamic_cast<const AudioWaveFileReader*>(mReader.get())) {
        SourceFile file = GetFile();
        file.mark = reader->GetMarkOfHeldFile();  // on a drive that was pulled out nothing else tells what to look for
        SetFile(std::move(file));
    }
    mReaderStale = mIsNewWave;
    mTotalSize = std::min<std::int64_t>(mTotalSize, inLength);
    if ((inReopenForRead || mIsNewWave) && mReader) ReOpenReader();
}

/// By its name, without a lock: a recording into it goes on meanwhile.
bool AudioFileSource::BringToDisk() {
    const std::uint64_t writes = mWrites;
    if (writes == mWritesOnDisk) return true;
    const File file(GetFileName());
    if (file.FullPath().empty()) return true;  // closed
    try {
        file.BringToDisk();
        if (!mIsNameOnDisk) file.BringNameToDisk();
        mIsNameOnDisk = true;
        mWritesOnDisk = writes;
        mIsRefused = false;
        return true;
    } catch (const vidavad::filesupport::file_exception&) {
        // Once, however often it is tried again; and not for a file that was given up meanwhile.
        if (file.Exists() && !mIsRefused.exchange(true)) AudioFileSystem::PostFileIOError();
        return false;
    }
}

bool AudioFileSource::IsGone() const {
    const bool isBeingWritten = mHasWriter || mWrites != mWritesOnDisk;
    return isBeingWritten && (mFlags & kSource_OnAnyTempDrive) == 0 && !File(GetFileName()).Exists();
}

bool AudioFileSource::IsWhole() const {
    const SourceFile file = GetFile();
    const FileMark now = FileMark::Of(file.name);
    return !now.IsEmpty() && now.size >= file.mark.size;
}

void AudioFileSource::KeepMetadata() {
    const std::lock_guard lock(mReadLock);
    if (mReader) mReader->KeepMetadata();
}

void AudioFileSource::Quiet() {
    const std::scoped_lock lock(mWriteLock, mReadLock);
    mQuiet = true;
    if (mReader) mReader->Quiet();
    DropWriter();
}

void AudioFileSource::Unquiet() {
    const std::scoped_lock lock(mWriteLock, mReadLock);
    mQuiet = false;
    if (mReader) ReOpenReader();
}

void AudioFileSource::LetGo() {
    const std::scoped_lock lock(mWriteLock, mReadLock);
    SetFiles(nullptr, nullptr);
    mTotalSize = 0;
}

vidavad::UTF16String AudioFileSource::GetFileName() const {
    std::lock_guard lock(mReferenceLock);
    return mFile.name;
}

SourceFile AudioFileSource::GetFile() const {
    std::lock_guard lock(mReferenceLock);
    return mFile;
}

void AudioFileSource::SetFile(SourceFile inFile) {
    std::lock_guard lock(mReferenceLock);
    mFile = std::move(inFile);
    FindDrive();
}

Drive::Ptr AudioFileSource::GetDrive() const {
    std::lock_guard lock(mReferenceLock);
    return mDrive;
}

void AudioFileSource::SetFirstFreeBlock(std::uint32_t inBlock) {
    std::lock_guard lock(mReferenceLock);
    mFirstFreeBlock = inBlock;
}

}  // namespace vtb::afs
