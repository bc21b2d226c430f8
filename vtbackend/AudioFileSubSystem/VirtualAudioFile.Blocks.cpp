// The blocks that a file is made of: their list, their records, and the storage that they have or get.
#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.h"

#include "vtbackend/AudioFileSubSystem/AudioFileCache.h"
#include "vtbackend/AudioFileSubSystem/AudioFileSource.h"
#include "vtbackend/AudioFileSubSystem/AudioFileSystem.h"
#include "vtbackend/AudioFileSubSystem/Drive.h"
#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.Change.h"
#include "vtbackend/layers/vidavad/Debug.h"

#include <algorithm>
#include <cstring>
#include <functional>
#include <optional>
#include <shared_mutex>
#include <string>
#include <vector>

namespace vtb::afs {

void VirtualAudioFile::RecordBlock(BlockIndex inBlock) {
    mSystem->RecordBlock(inBlock);
    NoteChange();
}

/// A recording under way always has changes that are younger than those on the disk: whoever stores a document counts
/// on its being there, not on its last moment.
void VirtualAudioFile::NoteChange() {
    if (mSystem && !mIsHighPriorityWrite) mChangeCount = mSystem->GetChangeCount();
}

VirtualAudioBlock* VirtualAudioFile::GetRecord(BlockIndex inBlock) const {
    return mSystem ? mSystem->mBlockTable.Find(inBlock) : nullptr;
}

BlockIndex VirtualAudioFile::GetCurrentBlock() const {
    const std::lock_guard lock(mMutex);
    if (mBlocks.empty()) return kNoBlock;
    return mBlocks[std::min(static_cast<std::size_t>(mPosition / mBlockSize), mBlocks.size() - 1)];
}

void VirtualAudioFile::SetBlockListStartIdx(BlockIndex inBlock) {
    const std::lock_guard lock(mMutex);
    const std::lock_guard list(mListLock);
    mBlocks.clear();
    mBlockListStart = inBlock;
    FollowLinks(inBlock);
}

void VirtualAudioFile::FollowLinks(BlockIndex inBlock) {
    for (const VirtualAudioBlock* block = GetRecord(inBlock); block && block->Is(kBlock_InUse);
         inBlock = block->next, block = GetRecord(inBlock))
        mBlocks.push_back(inBlock);
}

void VirtualAudioFile::AddBlock(BlockIndex inPrevious, BlockIndex inNext) {
    const std::lock_guard lock(mMutex);
    VirtualAudioBlock* previous = GetRecord(inPrevious);
    if (!previous) return;
    previous->next = inNext;
    RecordBlock(inPrevious);
    const std::lock_guard list(mListLock);
    mBlocks.erase(std::find(mBlocks.rbegin(), mBlocks.rend(), inPrevious).base(), mBlocks.end());
    FollowLinks(inNext);
}

void VirtualAudioFile::Append(BlockIndex inBlock) {
    if (!mBlocks.empty()) return AddBlock(mBlocks.back(), inBlock);
    mBlockListStart = inBlock;
    const std::lock_guard list(mListLock);
    mBlocks.push_back(inBlock);
}

std::vector<BlockIndex> VirtualAudioFile::ExchangeBlocks(std::vector<BlockIndex> inBlocks) {
    const std::lock_guard list(mListLock);
    mBlocks.swap(inBlocks);
    return inBlocks;
}

/// Who records into a full drive tries it again and again: listeners hear of it once, until there is room.
BlockIndex VirtualAudioFile::TakeStorage(std::uint32_t inFlags, SourceIndex inTarget) {
    using Shortage = AudioFileSystem::Shortage;
    if (!mSystem) return kNoBlock;
    const Shortage shortage = mTakesAll ? Shortage::kIsLeftToDisk : mLacksRoom ? Shortage::kIsKnown : Shortage::kIsTold;
    const BlockIndex index = mSystem->GetAFreeWriteBlockExImpl(inFlags, inTarget, shortage);
    mLacksRoom = index == kNoBlock;
    return index;
}

bool VirtualAudioFile::AppendBlock() {
    const SourceIndex target = GetDirectTarget();
    BlockIndex index = TakeStorage(mAudioSourceFlags, target);
    if (index == kNoBlock && target != kNoSource && mIsHighPriorityWrite) {  // a recording goes on elsewhere
        index = TakeStorage(mAudioSourceFlags, kNoSource);
        if (index != kNoBlock) LeaveUserFile();
    }
    if (index != kNoBlock) Append(index);
    NoteChange();
    return index != kNoBlock;
}

void VirtualAudioFile::PrimeStartingBlock() {
    const std::lock_guard lock(mMutex);
    if (mBlocks.empty() && !mIsQuiet) AppendBlock();
}

void VirtualAudioFile::ResetCurrentBlock() {
    const std::lock_guard lock(mMutex);
    mPosition = 0;
}

std::optional<AudioPlace> VirtualAudioFile::FindPlace(std::int64_t inPosition) const {
    const auto index = static_cast<std::size_t>(inPosition / mBlockSize);
    const std::shared_lock list(mListLock);
    const VirtualAudioBlock* block = index < mBlocks.size() ? GetRecord(mBlocks[index]) : nullptr;
    if (!block) return AudioPlace();
    return block->Is(kBlock_Null) ? std::nullopt : std::optional(block->GetPlace());
}

/// All that hold the bytes between these positions, and those of the next few requests: who scans a file reads on
/// there.
void VirtualAudioFile::AskForBlocks(std::int64_t inBegin, std::int64_t inEnd) const {
    constexpr std::int64_t kRequestsAtATime = 4, kMostAhead = 4 << 20;  // bytes
    if (!Patience::IsOnThisThread()) return;
    std::vector<AudioPlace> places;
    std::int64_t position = inBegin - OffsetInBlock(inBegin);
    const auto addUntil = [&](std::int64_t inLimit) {
        for (; position < inLimit; position += mBlockSize)
            if (const auto place = FindPlace(position)) places.push_back(*place);
    };
    addUntil(inEnd);
    if (mCache->HasBlocks(places)) return;
    addUntil(std::min({inBegin + kRequestsAtATime * (inEnd - inBegin), inEnd + kMostAhead, mLength.load()}));
    mCache->AskForBlocks(places);
}

boost::intrusive_ptr<CacheBlockAccessor> VirtualAudioFile::GetBlockForReading(const AudioPlace& inPlace) const {
    return mCache->GetBlockAccessor(inPlace, false, false, false, false);
}

std::uint32_t VirtualAudioFile::ReadBlock(BlockIndex inBlock, void* outBytes, std::uint32_t inOffset,
                                          std::uint32_t inCount) {
    const Change change(*this);
    const VirtualAudioBlock* block = GetRecord(inBlock);
    if (!block || block->Is(kBlock_Null)) return 0;
    const auto accessor = GetBlockForReading(block->GetPlace());
    if (!accessor) return 0;
    (*accessor)->ReadData(outBytes, inOffset, inCount);
    return inCount;
}

/// inFill puts the new bytes into the cached block. With inReplacesAll nothing else in the block counts, so it need not
/// be read first. With inWriteThrough it is on disk when this returns true; else that comes later.
bool VirtualAudioFile::ChangeBlock(BlockIndex inBlock, std::uint32_t inOffset, std::uint32_t inCount,
                                   bool inReplacesAll, bool inWriteThrough, const Fill& inFill) {
    VIDAVAD_PROFILE_SCOPE("VirtualAudioFile::WriteBlock");
    const VirtualAudioBlock* block = GetRecord(inBlock);
    if (!block || block->Is(kBlock_Null)) return false;
    const auto accessor =
        mCache->GetBlockAccessor(block->GetPlace(), inReplacesAll, inWriteThrough, true, mIsHighPriorityWrite);
    if (!accessor) return false;
    ExtendUserFile(*block, inOffset + inCount);
    (*accessor)->ChangeInPlace(inOffset, inCount, inFill);
    if (inWriteThrough) {
        VIDAVAD_PROFILE_SCOPE("VirtualAudioFile::WriteBlockThrough");
        return accessor->Release();
    }
    (*accessor)->SetDirty(true);
    static vidavad::debug::TraceSite trace("Write File", 6);
    if (trace.Enabled())
        trace.Write(std::to_string((*accessor)->GetBlockNumber()) + "  " + std::to_string(inOffset) + "  " +
                    std::to_string(inCount));
    return true;
}

std::uint32_t VirtualAudioFile::WriteBlock(BlockIndex inBlock, const void* inBytes, std::uint32_t inOffset,
                                           std::uint32_t inCount, bool inIsNewBlock) {
    const Change change(*this);
    const auto copy = [&](unsigned char* outBytes) { std::memcpy(outBytes, inBytes, inCount); };
    return ChangeBlock(inBlock, inOffset, inCount, inIsNewBlock, false, std::ref(copy)) ? inCount : 0;
}

std::uint32_t VirtualAudioFile::WriteBlockThrough(BlockIndex inBlock, const void* inBytes, std::uint32_t inOffset,
                                                  std::uint32_t inCount, bool inIsNewBlock) {
    const Change change(*this);
    const auto copy = [&](unsigned char* outBytes) { std::memcpy(outBytes, inBytes, inCount); };
    return ChangeBlock(inBlock, inOffset, inCount, inIsNewBlock, true, std::ref(copy)) ? inCount : 0;
}

bool VirtualAudioFile::FillBlock(BlockIndex inBlock, unsigned char inValue, std::uint32_t inOffset,
                                 std::uint32_t inCount) {
    const Change change(*this);
    const VirtualAudioBlock* block = GetRecord(inBlock);
    const bool replacesAll = block && inOffset == 0 && inCount >= block->byteCount;
    const auto fill = [&](unsigned char* outBytes) { std::memset(outBytes, inValue, inCount); };
    return ChangeBlock(inBlock, inOffset, inCount, replacesAll, false, std::ref(fill));
}

bool VirtualAudioFile::NullToReal(BlockIndex inBlock, SourceIndex inDirectSource) {
    const Change change(*this);
    const VirtualAudioBlock* block = GetRecord(inBlock);
    if (!block || !block->Is(kBlock_Null)) return false;
    const std::vector<unsigned char> silence(mBlockSize, GetSilentByte());
    return MoveBytesTo(TakeStorage(block->sourceBlock, inDirectSource), inBlock, silence.data(), mBlockSize);
}

bool VirtualAudioFile::FlushBlock(BlockIndex inBlock) {
    const Change change(*this);
    const VirtualAudioBlock* block = GetRecord(inBlock);
    if (!block || block->Is(kBlock_Free) || !block->Is(kBlock_InUse)) return false;
    if (block->Is(kBlock_Null) || !block->Is(kBlock_Committed)) return true;
    return MoveBlock(inBlock);
}

/// Into temporary storage.
bool VirtualAudioFile::MoveBlock(BlockIndex inBlock) {
    std::vector<unsigned char> bytes(mBlockSize);
    const std::uint32_t count = GetRecord(inBlock)->byteCount;  // none in a recording that has just begun
    return ReadBlock(inBlock, bytes.data(), 0, count) == count &&
           MoveBytesTo(TakeStorage(mAudioSourceFlags, kNoSource), inBlock, bytes.data(), count);
}

/// Gives the block new storage with these bytes in it. They are written at once: after a crash the
/// block's record may be all that tells of them.
bool VirtualAudioFile::MoveBytesTo(BlockIndex inStorage, BlockIndex inBlock, const unsigned char* inBytes,
                                   std::uint32_t inCount) {
    if (inStorage == kNoBlock) return false;
    const bool isWritten = WriteBlockThrough(inStorage, inBytes, 0, inCount, true) == inCount;
    if (isWritten) TakeOverStorage(inBlock, inStorage);
    const VirtualAudioBlock& rest = *GetRecord(inStorage);  // what the block had before, or what it could not get
    const auto giveBack = [system = mSystem, inStorage] { return system->GiveBlocksBack({&inStorage, 1}), true; };
    if (rest.Is(kBlock_Null)) return giveBack() && isWritten;
    mCache->MarkClean(rest.GetPlace());
    ForgetUserFileWithLastBlock(rest.sourceIndex);
    if (mSystem->FindSourceInPlace(inStorage)) return giveBack() && isWritten;
    // The place may soon be another file's: first comes all that its drive is still asked to write there.
    mSystem->GetAudioFileSourceImpl(rest.sourceIndex)->GetDrive()->Ask(Drive::kWriting, true, giveBack);
    return isWritten;
}

/// The two records change places in their files; the other one then holds what the block had, and nobody reads it
/// there.
void VirtualAudioFile::TakeOverStorage(BlockIndex inBlock, BlockIndex inStorage) {
    VirtualAudioBlock& block = *GetRecord(inBlock);
    VirtualAudioBlock& storage = *GetRecord(inStorage);
    {
        const std::lock_guard list(mListLock);
        std::swap(block.sourceIndex, storage.sourceIndex);
        std::swap(block.sourceBlock, storage.sourceBlock);
        storage.flags = block.flags.load();
        block.flags = kBlock_InUse | (block.flags & kBlock_Left);
    }
    RecordBlock(inBlock);
    if (storage.Is(kBlock_Null)) return;
    const std::lock_guard whenAllReadsHaveEnded(mReadLock);
}

}  // namespace vtb::afs
