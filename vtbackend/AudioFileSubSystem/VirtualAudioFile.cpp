#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.h"

#include "vtbackend/AudioFileSubSystem/AudioFileCache.h"
#include "vtbackend/AudioFileSubSystem/AudioFileSource.h"
#include "vtbackend/AudioFileSubSystem/AudioFileSystem.h"
#include "vtbackend/AudioFileSubSystem/Drive.h"
#include "vtbackend/AudioFileSubSystem/SemiPersistentFileManager.h"
#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.Change.h"
#include "vtbackend/core/AudioFormatSerialization.h"
#include "vtbackend/core/PerformanceSettings.h"
#include "vtbackend/core/SilenceUtils.h"
#include "vtbackend/layers/vidavad/Debug.h"
#include "vtbackend/layers/vidavad/PropList.h"

#include <algorithm>
#include <cstring>
#include <functional>
#include <set>
#include <shared_mutex>

namespace vtb::afs {

namespace {

std::uint32_t MakeAudioSourceFlags(std::int32_t inDriveKind, bool inDirect) {
    if (inDriveKind == 1 || inDriveKind == 2) return static_cast<std::uint32_t>(inDriveKind);
    return inDirect ? kSource_Direct | kSource_MayUseFirstDrive : kSource_MayUseFirstDrive | kSource_MayUseSecondDrive;
}

}  // namespace

VirtualAudioFile::VirtualAudioFile(std::int32_t inDriveKind, bool inDirect)
    : mSystem(AudioFileSystem::Current()),
      mBlockSize(perf::GetAFSBlockSize()),
      mUniqueID(reinterpret_cast<std::intptr_t>(this)),
      mCache(new AudioFileCache(mSystem)),
      mAudioSourceFlags(MakeAudioSourceFlags(inDriveKind, inDirect)),
      mFrameAlignment(8) {}

bool VirtualAudioFile::TryAddRef() const {
    std::int32_t users = mUsers;
    while (users > 0 && !mUsers.compare_exchange_weak(users, users + 1)) continue;
    return users > 0;
}

void VirtualAudioFile::Release() const {
    if (mUsers.fetch_sub(1) != 1) return;
    if (mUserFile == kNoSource && !mCache->IsDirty()) {
        delete this;
        return;
    }
    const Patience patience;
    GetDrive()->Ask(Drive::kClosing, false, [this] { return delete this, true; });
}

/// Of the user's file, or of where the audio begins.
Drive::Ptr VirtualAudioFile::GetDrive() const {
    const SourceIndex userFile = mUserFile;
    const auto source =
        mSystem->GetAudioFileSourceImpl(userFile != kNoSource ? userFile : FindPlace(0).value_or(AudioPlace()).source);
    return source ? source->GetDrive() : Drive::OfTempFolder(1);
}

std::set<Drive::Ptr> VirtualAudioFile::GetDrives() const {
    std::set<SourceIndex> sources;
    {
        const std::shared_lock list(mListLock);
        for (const BlockIndex index : mBlocks)
            if (const VirtualAudioBlock& block = *GetRecord(index); !block.Is(kBlock_Null))
                sources.insert(block.sourceIndex);
    }
    std::set<Drive::Ptr> drives;
    for (const SourceIndex index : sources)
        if (const auto source = mSystem->GetAudioFileSourceImpl(index)) drives.insert(source->GetDrive());
    return drives;
}

VirtualAudioFile::~VirtualAudioFile() {
    if (GetDirectTarget() != kNoSource) EndWrite(false);  // the user's file ends where the audio does
    if (mSystem && mSystem->mPhase == AudioFileSystem::Phase::kEnding && LeaveUnwrittenAudio())
        mSystem->mIsLeftToNextRun = mIsRestored = true;
    mCache->Close();  // while the blocks are still ours
    AudioFileSystem::CloseAudioFile(this);
    mAutoDeleteToken.reset();
}

bool VirtualAudioFile::Create() {
    const std::lock_guard lock(mMutex);
    mIsQuiet = false;
    if (mBlocks.empty()) AppendBlock();
    return true;
}

bool VirtualAudioFile::Open(const vidavad::UTF16String& inName, SourceIndex inSource, std::int64_t inLength) {
    const std::lock_guard lock(mMutex);
    if (!mSystem || !mSystem->GetAudioFileSourceImpl(inSource)) return false;
    mIsQuiet = false;
    mUserFile = inSource;
    mPosition = 0;
    SetVirtualFilename(inName);
    const std::uint32_t flags = GetDirectTarget() == kNoSource ? kBlock_InUse | kBlock_Committed : kBlock_InUse;
    for (std::int64_t rest = inLength; rest > 0; rest -= mBlockSize) {
        const BlockIndex index = mSystem->TakeBlockInPlace(inSource, flags);
        if (index == kNoBlock) return false;
        GetRecord(index)->byteCount = static_cast<std::uint32_t>(std::min<std::int64_t>(rest, mBlockSize));
        RecordBlock(index);
        Append(index);
    }
    mLength = std::max<std::int64_t>(inLength, 0);
    return true;
}

bool VirtualAudioFile::Copy(const boost::intrusive_ptr<VirtualAudioFile>& inSource, std::int64_t inStart,
                            std::int64_t inLength) {
    const std::lock_guard lock(mMutex);
    if (mIsQuiet || inStart < 0 || inLength < 0 || inStart > inSource->GetLength()) return false;
    SetFormat(inSource->GetFormat());
    const std::unique_ptr<unsigned char[]> piece(new unsigned char[mBlockSize]);
    const std::int64_t length = std::min(inLength, inSource->GetLength() - inStart);
    for (std::int64_t done = 0; done < length;) {
        const auto count = static_cast<std::uint32_t>(std::min<std::int64_t>(mBlockSize, length - done));
        if (inSource->SeekRead(inStart + done, count, piece.get()) != count) return false;
        if (SeekWrite(done, count, piece.get(), false) != count) return false;
        done += count;
    }
    return true;
}

// ---- Format and identity

std::uint32_t VirtualAudioFile::SetFormat(const zodedezezuriz::AudioFormat& inFormat) {
    constexpr std::int32_t kDefaultSampleRate = 48000;
    zodedezezuriz::AudioFormat format = inFormat;
    if (format.GetChannelCount() == 0) format.SetChannelLayout(zodedezezuriz::CreateMonoChannelLayout());
    if (format.GetSampleRate() == 0) format.SetSampleRate(kDefaultSampleRate);
    const std::lock_guard lock(mMutex);
    {
        const std::lock_guard noReads(mReadLock);
        mFormat = format;
        mFrameAlignment = format.GetSampleAlignment();
    }
    mCache->SetFormat(mFormat);
    return 0;
}

std::uint32_t VirtualAudioFile::GetAttributes(std::uint64_t& outChannels, std::uint32_t& outBitsPerSample) const {
    outChannels = mFormat.GetChannelCount();
    outBitsPerSample = 8 * zodedezezuriz::GetBytesPerSample(mFormat.GetSampleType());
    return 0;
}

std::int64_t VirtualAudioFile::GetSampleCount() const {
    const std::uint32_t alignment = mFrameAlignment;
    return alignment == 0 ? 0 : mLength / alignment;
}

vidavad::UTF16String VirtualAudioFile::GetVirtualFilename() const {
    const std::lock_guard lock(mNameMutex);
    return mVirtualFilename;
}

void VirtualAudioFile::SetVirtualFilename(const vidavad::UTF16String& inName) {
    const std::lock_guard lock(mNameMutex);
    mVirtualFilename = inName;
}

/// Another file may take that place on disk, and must not be deleted as if it were ours.
void VirtualAudioFile::ClearFileName() {
    SetAutoDeleteFileOnDisk(false);
    SetVirtualFilename({});
}

boost::intrusive_ptr<AudioFileCache> VirtualAudioFile::GetAudioFileCache() const {
    return mCache;
}

// ---- Bytes

std::uint64_t VirtualAudioFile::Seek(std::int64_t inPosition, bool) {
    const Change change(*this);
    const std::int64_t target = std::max<std::int64_t>(inPosition, 0);
    if (target > mLength) Extend(target);
    mPosition = std::min<std::int64_t>(target, mLength);
    return static_cast<std::uint64_t>(mPosition);
}

std::uint32_t VirtualAudioFile::SeekRead(std::int64_t inPosition, std::uint32_t inCount, void* outBytes,
                                         std::uint32_t) {
    const std::shared_lock reading(mReadLock);
    const std::int64_t position = std::max<std::int64_t>(inPosition, 0), rest = mLength - position;
    return rest > 0 ? ReadBytes(position, static_cast<std::uint32_t>(std::min<std::int64_t>(inCount, rest)), outBytes)
                    : 0;
}

/// All of them lie in the file. Returns how many could be read.
std::uint32_t VirtualAudioFile::ReadBytes(std::int64_t inPosition, std::uint32_t inCount, void* outBytes) const {
    std::uint32_t done = 0;
    while (done < inCount) {
        const std::int64_t position = inPosition + done;
        const std::uint32_t piece = std::min(inCount - done, mBlockSize - OffsetInBlock(position));
        auto* const bytes = static_cast<unsigned char*>(outBytes) + done;
        if (const auto place = FindPlace(position); !place) {
            FillSilence(bytes, piece);
        } else {
            const auto block = GetBlockForReading(*place);
            if (!block) break;
            (*block)->ReadData(bytes, OffsetInBlock(position), piece);
        }
        done += piece;
    }
    return done;
}

unsigned char VirtualAudioFile::GetSilentByte() const {
    return zodedezezuriz::GetSilentByte(mFormat.GetSampleType());
}

void VirtualAudioFile::FillSilence(void* outBytes, std::uint32_t inCount) const {
    std::memset(outBytes, GetSilentByte(), inCount);
    const bool holdsFloats = mFormat.GetSampleType() == zodedezezuriz::kAudioSampleType_Float32 &&
                             reinterpret_cast<std::uintptr_t>(outBytes) % alignof(float) == 0;
    if (holdsFloats) SilenceUtils::FillBufferWithNoise(static_cast<float*>(outBytes), inCount / sizeof(float), false);
}

std::uint32_t VirtualAudioFile::SeekWrite(std::int64_t inPosition, std::uint32_t inCount, const void* inBytes,
                                          bool inWriteThrough) {
    VIDAVAD_PROFILE_SCOPE("VirtualAudioFile::SeekWrite");
    const Change change(*this);
    if (inCount == 0 || !SeekForWrite(inPosition)) return 0;
    std::uint32_t done = 0;
    while (done < inCount) {
        const std::uint32_t piece = std::min(inCount - done, mBlockSize - OffsetInBlock());
        const auto copy = [&](unsigned char* outBytes) {
            std::memcpy(outBytes, static_cast<const unsigned char*>(inBytes) + done, piece);
        };
        if (!WritePiece(piece, inWriteThrough, std::ref(copy))) break;
        done += piece;
    }
    return done;
}

/// False when the position could not be reached; a write there would land elsewhere.
bool VirtualAudioFile::SeekForWrite(std::int64_t inPosition) {
    if (!mSystem || mSystem->mPhase == AudioFileSystem::Phase::kEnded || (mBlocks.empty() && !AppendBlock()))
        return false;
    const std::int64_t position = std::max<std::int64_t>(inPosition, 0);
    return static_cast<std::int64_t>(Seek(position, false)) == position;
}

/// Into the current block, over what it holds and on from there. Nothing new is taken while the disk refuses what was
/// written before, but for the end of a recording.
bool VirtualAudioFile::WritePiece(std::uint32_t inCount, bool inWriteThrough, const Fill& inFill) {
    const bool isAtEnd = mPosition / mBlockSize == static_cast<std::int64_t>(mBlocks.size());
    if ((!mTakesAll && !WriteFailedBlocks()) || (isAtEnd && !AppendBlock())) return false;
    const BlockIndex index = GetCurrentBlock();
    if (!PrepareForWrite(index)) return false;
    VirtualAudioBlock& block = *GetRecord(index);
    const std::uint32_t offset = OffsetInBlock(), end = offset + inCount;
    const bool replacesAll = offset == 0 && inCount >= block.byteCount;
    if (!ChangeBlock(index, offset, inCount, replacesAll, inWriteThrough, inFill)) return false;
    mPosition += inCount;
    block.byteCount = std::max(block.byteCount, end);
    RecordBlock(index);  // also for other bytes in its place: they go to the disk with it
    mLength = std::max<std::int64_t>(mLength, mPosition);
    return true;
}

bool VirtualAudioFile::WriteFailedBlocks() {
    return mCache->WriteFailedBlocks() ||
           ((MoveFailedBlocks() || LeaveRefusingFolder()) && mCache->WriteFailedBlocks());
}

bool VirtualAudioFile::PrepareForWrite(BlockIndex inBlock) {
    const VirtualAudioBlock* block = GetRecord(inBlock);
    if (!block) return false;
    return block->Is(kBlock_Null) ? NullToReal(inBlock, GetDirectTarget()) : FlushBlock(inBlock);
}

/// Adds silence up to the length; false when there is no room for all of it.
bool VirtualAudioFile::Extend(std::int64_t inLength) {
    constexpr std::int64_t kLongestGap = std::int64_t{1} << 40;  // a stray position must not use up the block table
    if (mBlocks.empty() || inLength - mLength > kLongestGap) return false;
    while (mLength < inLength) {
        const auto block = static_cast<std::size_t>(mLength / mBlockSize);
        if (block == mBlocks.size() && !AppendSilentBlock()) return false;
        if (!ExtendBlock(mBlocks[block], inLength - mLength)) return false;
    }
    return true;
}

/// On from the end of the file, as far as the block reaches.
bool VirtualAudioFile::ExtendBlock(BlockIndex inBlock, std::int64_t inCount) {
    VirtualAudioBlock& block = *GetRecord(inBlock);
    const auto offset = static_cast<std::uint32_t>(mLength % mBlockSize);
    const auto count = static_cast<std::uint32_t>(std::min<std::int64_t>(inCount, mBlockSize - offset));
    if (!block.Is(kBlock_Null) && !(FlushBlock(inBlock) && FillBlock(inBlock, GetSilentByte(), offset, count)))
        return false;
    block.byteCount = std::max(block.byteCount, offset + count);
    RecordBlock(inBlock);
    mLength += count;
    return true;
}

/// Silence takes no storage, except in a file written in place, where others count on every byte.
bool VirtualAudioFile::AppendSilentBlock() {
    if (GetDirectTarget() != kNoSource) return AppendBlock();
    const BlockIndex index = mSystem->GetANullBlockImpl(mAudioSourceFlags, true);
    if (index != kNoBlock) Append(index);
    return index != kNoBlock;
}

// ---- End of writing, quiet

void VirtualAudioFile::PrepareForLastWrites() {
    const std::lock_guard lock(mMutex);
    mTakesAll = true;
}

void VirtualAudioFile::EndWrite(bool inCommit) {
    const Change change(*this);
    const bool isTake = mIsHighPriorityWrite || mOwesEndOfTake;
    if (isTake && !mCache->FlushDirtyBlocks()) WriteFailedBlocks();  // on a drive that only sleeps, none has failed
    mIsHighPriorityWrite = mTakesAll = false;
    mCache->EndRecording();
    NoteChange();
    if (mUserFile != kNoSource) EndUserFile(inCommit);
    // Its file may never have been made, and then has no writer that could be asked for.
    mOwesEndOfTake = isTake && (GetDirectTarget() != kNoSource || mCache->IsDirty());
    if (mOwesEndOfTake) mSystem->EndTakesLater();
}

bool VirtualAudioFile::EndRecording() {
    if (!mSystem) return true;
    mChangeCount = mSystem->GetChangeCount();  // whoever stores it from now on counts on all of it
    const Patience patience;
    const Drive::Ptr drive = GetDrive();
    const bool isWritten = drive->Ask(Drive::kClosing, true, [file = boost::intrusive_ptr(this)] {
        file->EndWrite(true);
        const bool isWritten = file->FlushWrittenDataToDisk();
        AudioFileSystem::BringToDisk(file);
        return isWritten;
    });
    if (patience.GetSleeper()) mCache->CopyForNextRun(*drive);
    return isWritten;
}

bool VirtualAudioFile::FlushWrittenDataToDisk() {
    bool isWritten = mCache->FlushDirtyBlocks();
    if (!isWritten) {
        const Change change(*this);
        isWritten = WriteFailedBlocks();
    }
    mCache->ReleaseSomeBlocks(false);
    return isWritten;
}

void VirtualAudioFile::UpdateLengthToMaxAvailable() {
    const std::lock_guard lock(mMutex);
    mLength = std::max<std::int64_t>(mLength, GetWholeLength());
}

/// All blocks but the last are full, also when they are gaps.
std::int64_t VirtualAudioFile::GetAvailableLength() const {
    if (mBlocks.empty()) return 0;
    return std::int64_t{mBlockSize} * (std::ssize(mBlocks) - 1) + GetRecord(mBlocks.back())->byteCount;
}

/// As far as the blocks follow each other without a gap, and the files that they lie in hold them.
std::int64_t VirtualAudioFile::GetWholeLength() const {
    std::int64_t length = 0;
    for (const BlockIndex index : mBlocks) {
        const VirtualAudioBlock& block = *GetRecord(index);
        const auto source = block.Is(kBlock_Null) ? nullptr : mSystem->GetAudioFileSourceImpl(block.sourceIndex);
        std::int64_t count = block.byteCount;
        if (source)
            count = std::clamp<std::int64_t>(source->GetTotalSize() - std::int64_t{block.sourceBlock} * mBlockSize, 0,
                                             count);
        length += count;
        if (count < mBlockSize) break;
    }
    return length;
}

void VirtualAudioFile::Quiet() {
    const Change change(*this);
    if (mIsQuiet) return;
    {
        const std::lock_guard noReads(mReadLock);
        mIsQuiet = true;  // from here on they leave the file alone
    }
    if (!mBlocks.empty() && GetDirectTarget() != kNoSource) EndWrite(false);  // its source comes back without a writer
    mCache->FlushDirtyBlocks();
    const std::lock_guard noReads(mReadLock);  // of bytes: they would bring in again what is dropped
    mCache->ReleaseAllBlocks(false);
    AudioFileSystem::QuietAudioFile(this);
}

void VirtualAudioFile::UnQuiet() {
    const Change change(*this);
    if (!mIsQuiet) return;
    AudioFileSystem::UnquietAudioFile(this);
    CommitBlocksWithoutWriter();
    mIsQuiet = false;
}

void VirtualAudioFile::SetAutoDeleteFileOnDisk(bool inAutoDelete) {
    const std::lock_guard lock(mMutex);
    const vidavad::UTF16String name = GetVirtualFilename();
    if (inAutoDelete) {
        if (!mAutoDeleteToken && !name.empty())
            mAutoDeleteToken = SemiPersistentFileManager::GetInstance().GetTokenForTempRender(name);
    } else if (mAutoDeleteToken) {
        SemiPersistentFileManager::GetInstance().NotifyTempRenderShouldStay(name);
        mAutoDeleteToken.reset();
    }
}

bool VirtualAudioFile::IsSetToAutoDeleteFileOnDisk() const {
    const std::lock_guard lock(mMutex);
    return mAutoDeleteToken != nullptr;
}

// ---- Serialised form

void VirtualAudioFile::SerializeOut(vidavad::proplist::PropList& outList) const {
    const auto source = mSystem ? mSystem->GetAudioFileSourceImpl(mUserFile) : nullptr;
    const Patience patience;
    const auto isGone = [source] { return source->IsGone(); };
    if (source && source->GetDrive()->Ask(Drive::kReading, false, isGone)) AudioFileSystem::PostFileIOError();
    const std::shared_lock lock(mReadLock);  // whoever writes may be waiting for the disk
    mIsStored = true;
    outList.SetValue("Length", mLength.load());  // first: the changes that it needs are counted by then
    outList.SetValue("IsRecording", mIsHighPriorityWrite.load());
    outList.SetValue("VirtualFileName", GetVirtualFilename());
    outList.SetValue("BlockListStartIdx", mBlockListStart.load());
    outList.SetValue("UniqueID", mUniqueID.load());
    outList.SetValue("AudioSourceFlags", mAudioSourceFlags);
    outList.SetValue("AudioSourceDirect", static_cast<std::int32_t>(GetDirectTarget()));
    outList.SetValue("AudioSourceIndex", GetAudioSourceIndex());
    if (mSystem) mSystem->NoteStoredChanges(mChangeCount);
    AudioFormat_SerializeOut(mFormat, *outList.NewSubList("AudioFormat"));
}

bool VirtualAudioFile::GetUniqueIDFromSerializedData(const vidavad::proplist::PropList& inList, std::int64_t& outID) {
    return inList.GetValue("UniqueID", outID);
}

bool VirtualAudioFile::SerializeIn(const vidavad::proplist::PropList& inList) {
    std::int64_t length = 0, id = 0;
    vidavad::UTF16String name;
    BlockIndex start = kNoBlock;
    std::uint32_t flags = 0;
    std::int32_t directSource = -1, audioSource = -1;
    bool isRecording = false;
    inList.GetValue("IsRecording", isRecording);  // earlier versions didn't tell
    zodedezezuriz::AudioFormat format;
    const vidavad::proplist::PropList* formatList = inList.GetSubList("AudioFormat");
    if (!mSystem || !formatList || !inList.GetValue("Length", length) || !inList.GetValue("VirtualFileName", name) ||
        !inList.GetValue("BlockListStartIdx", start) || !inList.GetValue("UniqueID", id) ||
        !inList.GetValue("AudioSourceFlags", flags) || !inList.GetValue("AudioSourceDirect", directSource) ||
        !inList.GetValue("AudioSourceIndex", audioSource))
        return false;

    const std::lock_guard lock(mMutex);
    std::vector<BlockIndex> blocks = mSystem->ClaimRestoredBlocks(start);
    if (start != kNoBlock && blocks.empty()) return false;
    mIsRestored = start != kNoBlock;
    mSystem->GiveBlocksBack(ExchangeBlocks(std::move(blocks)));
    mBlockListStart = start;
    const bool isWhole = GetWholeLength() >= length;
    if (isRecording) length = std::min(length, GetAvailableLength());  // it ends there
    FillGaps();
    mLength = std::clamp<std::int64_t>(length, 0, GetAvailableLength());
    SetVirtualFilename(name);
    mUniqueID = id;
    mAudioSourceFlags = flags;
    mPosition = 0;
    AudioFormat_SerializeIn(*formatList, format);
    SetFormat(format);

    if (IsOwnUserFile(static_cast<SourceIndex>(audioSource))) mUserFile = static_cast<SourceIndex>(audioSource);
    CommitBlocksWithoutWriter();
    if (!isWhole) ReplaceMissingAudio(length);
    return true;
}

/// The host hears of them now. From here on they are silence like any other, up to the next block.
void VirtualAudioFile::FillGaps() {
    for (std::size_t i = 0; i + 1 < mBlocks.size(); ++i) GetRecord(mBlocks[i])->byteCount = mBlockSize;
}

/// The source may be gone since its last block was moved, and its index be that of a new recording. A temporary file is
/// never a file's own.
bool VirtualAudioFile::IsOwnUserFile(SourceIndex inSource) const {
    const auto source = mSystem->GetAudioFileSourceImpl(inSource);
    if (!source || (source->GetFlags() & (kSource_Closed | kSource_OnAnyTempDrive)) != 0) return false;
    return std::ranges::any_of(mBlocks, [&](BlockIndex inBlock) {
        const VirtualAudioBlock& block = *GetRecord(inBlock);
        return !block.Is(kBlock_Null) && block.sourceIndex == inSource;
    });
}

/// The end of a recording, above all. Documents count on the length that they know, and the host is told.
void VirtualAudioFile::ReplaceMissingAudio(std::int64_t inLength) {
    constexpr std::int64_t kMostSilence = 1 << 30;  // a damaged length must not use up the block table
    if (inLength - mLength <= kMostSilence) Seek(inLength, true);
    mPosition = 0;
    AudioFileSystem::PostFileIOError();
}

/// A recording may have been stored, have grown and have been stored again: whoever has the later form gets all of it.
void VirtualAudioFile::RestoreLength(const vidavad::proplist::PropList& inList) {
    std::int64_t length = 0;
    const std::lock_guard lock(mMutex);
    if (inList.GetValue("Length", length)) mLength = std::max(mLength.load(), std::min(length, GetAvailableLength()));
}

}  // namespace vtb::afs
