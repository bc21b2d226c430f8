#include "vtbackend/AudioFileSubSystem/AudioFileSource.h"

#include "vtbackend/AudioFileSubSystem/AudioFileSystem.h"
#include "vtbackend/AudioFileSubSystem/AudioFileTypes.h"
#include "vtbackend/AudioFileSubSystem/AudioTempFileReader.h"
#include "vtbackend/AudioFileSubSystem/AudioTempFileWriter.h"
#include "vtbackend/AudioFileSubSystem/AudioWaveFileReader.h"
#include "vtbackend/AudioFileSubSystem/AudioWaveFileWriter.h"
#include "vtbackend/core/PerformanceSettings.h"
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
        return new AudioTempFileWriter(inName);
    } catch (const std::exception&) {
        return nullptr;
    }
}

}  // namespace

AudioFileSource::AudioFileSource(std::uint32_t inFlags) : mFlags(inFlags) {}

AudioFileSource::~AudioFileSource() = default;

bool AudioFileSource::Open(const vidavad::UTF16String& inName, std::uint32_t inFlags,
                           boost::intrusive_ptr<FileReader> inReader) {
    if (inName.empty()) return false;
    std::lock_guard lock(mSourceLock);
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
    }
    mReader = file.reader;
    mWriter = file.writer;
    mIsNewWave = false;
    mOpenLater = later;
    StartOver(inName, inFlags);
    return true;
}

/// Throws when the file cannot be used as the flags ask.
AudioFileSource::OpenedFile AudioFileSource::OpenFile(const vidavad::UTF16String& inName, std::uint32_t inFlags,
                                                      boost::intrusive_ptr<FileReader> inReader) {
    if (inFlags & (kSource_TempFile | kSource_ReopenTempFile)) {
        const boost::intrusive_ptr<FileWriter> writer(new AudioTempFileWriter(inName));
        return {new AudioTempFileReader(inName), writer};
    }
    const bool readOnly = (inFlags & kSource_ReadOnly) || (inReader && !(inFlags & kSource_Direct));
    if (!inReader) {
        if (readOnly && !File(inName).Exists())
            throw vidavad::filesupport::file_exception("a file to be read is missing", ENOENT);
        File(inName).Create();
        inReader = new AudioTempFileReader(inName);
    }
    return {inReader, readOnly ? nullptr : OpenWriterIfAllowed(inName), readOnly};
}

bool AudioFileSource::OpenWave(const vidavad::UTF16String& inName, std::uint32_t inFlags,
                               const zodedezezuriz::AudioFormat& inFormat, std::int64_t& outLength, bool inExisting) {
    std::lock_guard lock(mSourceLock);
    const boost::intrusive_ptr<AudioWaveFileReader> reader(new AudioWaveFileReader(inName));
    boost::intrusive_ptr<FileWriter> writer;
    try {
        if (inExisting) {
            reader->ReOpenWaveFileForRead();
        } else {
            writer = new AudioWaveFileWriter(inName, inFormat);
        }
    } catch (const std::exception&) {
        return false;
    }
    outLength = inExisting ? reader->GetLength() : 0;
    mReader = reader;
    mWriter = writer;
    mIsNewWave = !inExisting;
    mOpenLater = false;
    mTotalSize = outLength;
    StartOver(inName, inFlags);
    return true;
}

void AudioFileSource::StartOver(const vidavad::UTF16String& inName, std::uint32_t inFlags) {
    mQuiet = mReaderStale = mWriteFailed = false;
    std::lock_guard lock(mReferenceLock);
    mFileName = inName;
    mReferencedBlocks = mFirstFreeBlock = 0;
    mFlags = inFlags & ~(kSource_Closed | kSource_OpenLater);
}

bool AudioFileSource::ReOpen(std::uint32_t inFlags, std::int64_t inTotalSize,
                             boost::intrusive_ptr<FileReader> inReader) {
    std::lock_guard lock(mSourceLock);
    const auto name = GetFileName();
    const bool readOnly = (inFlags & kSource_ReadOnly) != 0;
    boost::intrusive_ptr<FileWriter> writer;
    try {
        if (!readOnly) writer = new AudioTempFileWriter(name);
        if (!inReader) inReader = new AudioTempFileReader(name);
    } catch (const std::exception&) {
        return false;
    }
    mReader = std::move(inReader);
    mWriter = writer;
    mIsNewWave = mReaderStale = mQuiet = mWriteFailed = false;
    mOpenLater = false;
    mTotalSize = inTotalSize;
    if (readOnly) {
        mFlags = (mFlags & ~kSource_Direct) | kSource_ReadOnly | kSource_FixedSize | kSource_MayUseFirstDrive;
    } else {
        mFlags = (mFlags & ~(kSource_ReadOnly | kSource_FixedSize)) | kSource_Direct;
    }
    return true;
}

bool AudioFileSource::Close() {
    std::lock_guard lock(mSourceLock);
    std::lock_guard references(mReferenceLock);
    CloseFile();
    return true;
}

void AudioFileSource::CloseFile() {
    mReader.reset();
    mWriter.reset();
    mOpenLater = false;
    mFileName.clear();
    mFlags = kSource_Closed;
}

std::uint32_t AudioFileSource::TakeLastSourceFileBlock() {
    if (mOpenLater) {
        std::lock_guard lock(mSourceLock);
        if (!OpenNowIfLater()) {
            AudioFileSystem::PostFileIOError();
            return kNoSourceBlock;
        }
    }
    std::lock_guard lock(mReferenceLock);
    if (mFirstFreeBlock == kNoSourceBlock) return kNoSourceBlock;
    ++mReferencedBlocks;
    return mFirstFreeBlock++;
}

/// A file that could not be opened stays to be opened later. The counters stay too: after a crash they say which blocks
/// of the file are taken.
bool AudioFileSource::OpenNowIfLater() {
    if (!mOpenLater) return true;
    try {
        const auto file = OpenFile(GetFileName(), mFlags, nullptr);
        mReader = file.reader;
        mWriter = file.writer;
    } catch (const std::exception&) {
        return false;
    }
    mFlags &= ~(kSource_TempFile | kSource_ReopenTempFile);
    mOpenLater = false;
    return true;
}

std::uint32_t AudioFileSource::DecreaseReference(bool inCloseWhenUnused) {
    std::unique_lock source(mSourceLock, std::defer_lock);
    std::unique_lock references(mReferenceLock);
    // Temporary files stay: the audio file system takes more blocks from them.
    if (inCloseWhenUnused && mReferencedBlocks == 1 && !(mFlags & kSource_OnAnyTempDrive)) {
        references.unlock();  // closing waits for I/O; giving back any other block does not
        source.lock();
        references.lock();
    }
    if ((mFlags & kSource_Closed) || mReferencedBlocks == 0) return 0;
    if (--mReferencedBlocks == 0 && source.owns_lock()) CloseFile();
    return 0;
}

std::uint32_t AudioFileSource::ReadBlock(std::uint32_t inBlock, void* outBytes) {
    std::lock_guard lock(mSourceLock);
    const std::uint32_t blockSize = perf::GetAFSBlockSize();
    const std::int64_t position = std::int64_t{inBlock} * blockSize;
    const auto available = static_cast<std::uint32_t>(std::clamp<std::int64_t>(mTotalSize - position, 0, blockSize));
    std::memset(static_cast<char*>(outBytes) + available, 0, blockSize - available);
    if (ReadData(outBytes, position, available) == available) return blockSize;
    AudioFileSystem::PostFileIOError();
    return 0;
}

std::uint32_t AudioFileSource::WriteBlock(std::uint32_t inBlock, const void* inBytes) {
    std::lock_guard lock(mSourceLock);
    const std::uint32_t blockSize = perf::GetAFSBlockSize();
    const bool written = FillUpToAndWrite(inBlock, inBytes, blockSize);
    if (!written && !mWriteFailed) AudioFileSystem::PostFileIOError();
    mWriteFailed = !written;
    return written ? blockSize : 0;
}

/// Blocks come in any order. Those before this one that are not on disk yet get its bytes until their own come, so that
/// the file never has a hole.
bool AudioFileSource::FillUpToAndWrite(std::uint32_t inBlock, const void* inBytes, std::uint32_t inBlockSize) {
    const std::int64_t blocksInFile = (mTotalSize + inBlockSize - 1) / inBlockSize;
    for (auto block = std::min<std::int64_t>(blocksInFile, inBlock); block <= inBlock; ++block)
        if (WriteData(inBytes, block * inBlockSize, inBlockSize) != inBlockSize) return false;
    return true;
}

std::uint32_t AudioFileSource::ReadData(void* outBytes, std::int64_t inPosition, std::uint32_t inCount) {
    VIDAVAD_PROFILE_SCOPE("AudioFileSource::ReadData");
    if (mQuiet || !mReader || inPosition >= mTotalSize) return 0;
    if (mReaderStale && !ReOpenReader()) return 0;
    try {
        return mReader->ReadRawSampleBytes(inPosition, inCount, outBytes) ? inCount : 0;
    } catch (const std::exception&) {
        return 0;
    }
}

std::uint32_t AudioFileSource::WriteData(const void* inBytes, std::int64_t inPosition, std::uint32_t inCount) {
    VIDAVAD_PROFILE_SCOPE("AudioFileSource::WriteData");
    if (mQuiet || !OpenNowIfLater() || !mWriter) return 0;
    const std::int64_t end = inPosition + inCount;
    if ((mFlags & kSource_FixedSize) && end > mTotalSize) return 0;
    try {
        if (!mWriter->WriteAudioDataBytes(inPosition, inCount, inBytes)) return 0;
    } catch (const std::exception&) {
        return 0;
    }
    if (end > mTotalSize) {
        mTotalSize = end;
        mReaderStale = mIsNewWave;
    }
    return inCount;
}

bool AudioFileSource::ReOpenReader() {
    try {
        mReader->ReOpenWaveFileForRead();
        mReaderStale = false;
    } catch (const std::exception&) {
        mReaderStale = true;  // the next read tries again
    }
    return !mReaderStale;
}

void AudioFileSource::SetFinalLength(std::int64_t inLength) {
    std::lock_guard lock(mSourceLock);
    if (mWriter) mWriter->SetFinalLength(inLength);
}

void AudioFileSource::EndWrite(bool inReopenForRead, std::int64_t inLength) {
    std::lock_guard lock(mSourceLock);
    if (mWriter) {
        try {
            mWriter->EndWrite();
        } catch (const std::exception&) {
            AudioFileSystem::PostFileIOError();
        }
        mWriter.reset();
        mReaderStale = mIsNewWave;
        mTotalSize = std::min<std::int64_t>(mTotalSize, inLength);
    }
    if (inReopenForRead && mReader) ReOpenReader();
}

void AudioFileSource::Quiet() {
    std::lock_guard lock(mSourceLock);
    mQuiet = true;
    if (mReader) mReader->Quiet();
    mWriter.reset();
}

void AudioFileSource::Unquiet() {
    std::lock_guard lock(mSourceLock);
    mQuiet = false;
    if (mReader) ReOpenReader();
}

vidavad::UTF16String AudioFileSource::GetFileName() const {
    std::lock_guard lock(mReferenceLock);
    return mFileName;
}

void AudioFileSource::SetFileName(const vidavad::UTF16String& inName) {
    std::lock_guard lock(mReferenceLock);
    mFileName = inName;
}

boost::intrusive_ptr<FileReader> AudioFileSource::GetReader() const {
    std::lock_guard lock(mSourceLock);
    return mReader;
}

bool AudioFileSource::HasWriter() const {
    std::lock_guard lock(mSourceLock);
    return mWriter != nullptr;
}

void AudioFileSource::SetReferencedBlocks(std::uint32_t inCount) {
    std::lock_guard lock(mReferenceLock);
    mReferencedBlocks = inCount;
}

void AudioFileSource::SetFirstFreeBlock(std::uint32_t inBlock) {
    std::lock_guard lock(mReferenceLock);
    mFirstFreeBlock = inBlock;
}

}  // namespace vtb::afs
