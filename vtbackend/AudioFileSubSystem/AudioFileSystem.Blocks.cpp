// The free lists, the choice of a place for a new block, and the shared buffers.
#include "vtbackend/AudioFileSubSystem/AudioFileSystem.h"
#include "vtbackend/AudioFileSubSystem/AudioFileSource.h"
#include "vtbackend/AudioFileSubSystem/CacheManager.h"
#include "vtbackend/AudioFileSubSystem/FileSystemSerializer.h"
#include "vtbackend/core/PathUtils.h"
#include "vtbackend/core/PerformanceSettings.h"
#include "vtbackend/layers/vidavad/Clock.h"
#include "vtbackend/layers/vidavad/FileSupport.h"

namespace vtb::afs {

using vidavad::threads::Clock;

namespace {

constexpr std::uint32_t kFirstDrive = 1, kSecondDrive = 2, kThirdDrive = 3;  // kinds of temp-file slots
/// A request that its own drive could not serve sends as many to the other one before it is asked again.
constexpr std::uint32_t kRequestsOnOtherDrive = 512;
/// More tests than lie between two measurements of the drives, so that space that was just made is found.
constexpr int kSpaceTests = 101;

}  // namespace

BlockIndex AudioFileSystem::GetAFreeBlockEx(std::uint32_t inFlags, bool inWithStorage) {
    return Forward(kNoBlock, [&](AudioFileSystem& s) { return s.GetAFreeBlockExImpl(inFlags, inWithStorage); });
}

BlockIndex AudioFileSystem::GetAFreeWriteBlockEx(std::uint32_t inFlags, SourceIndex inTarget) {
    return Forward(kNoBlock, [&](AudioFileSystem& s) { return s.GetAFreeWriteBlockExImpl(inFlags, inTarget); });
}

BlockIndex AudioFileSystem::GetANullBlock(std::uint32_t inFlags, bool inWithStorageLater) {
    return Forward(kNoBlock, [&](AudioFileSystem& s) { return s.GetANullBlockImpl(inFlags, inWithStorageLater); });
}

void AudioFileSystem::ReturnBlockToListEmpty(BlockIndex inBlock) {
    const auto system = Current();
    if (system && system->mBlockTable.Find(inBlock)) system->ReturnBlockToListEmptyImpl(inBlock);
}

void AudioFileSystem::ReturnBlockToListValid(BlockIndex inBlock) {
    const auto system = Current();
    if (system && system->mBlockTable.Find(inBlock)) system->ReturnBlockToListValidImpl(inBlock);
}

VirtualAudioBlock* AudioFileSystem::GetBlockPtrFromIndex(BlockIndex inBlock) {
    const auto system = Current();
    return system ? system->GetBlockPtrFromIndexImpl(inBlock) : nullptr;
}

std::uint32_t AudioFileSystem::GetNumAllocatedVABlocks() {
    return Forward(0u, [](AudioFileSystem& s) { return s.mBlockTable.GetCount(); });
}

unsigned char* AudioFileSystem::GetSharedBuffer() {
    const auto system = Current();
    return system ? system->GetSharedBufferImpl() : nullptr;
}

void AudioFileSystem::ReleaseSharedBuffer(unsigned char* inBuffer) {
    const auto system = Current();
    if (system && inBuffer) system->ReleaseSharedBufferImpl(inBuffer);
}

bool AudioFileSystem::AllocateMoreVABlocks(bool inRecordChanges) {
    const BlockIndex oldCount = mBlockTable.GetCount();
    if (!mBlockTable.Grow()) return false;
    const BlockIndex end = mBlockTable.GetCount();
    for (BlockIndex i = oldCount; i < end; ++i) {
        VirtualAudioBlock& block = mBlockTable.At(i);
        block.flags = kBlock_Free;
        block.next = i + 1 < end ? i + 1 : mEmptyListHead;
    }
    if (oldCount == 0) mBlockTable.At(kNoBlock).next = kNoBlock;
    mEmptyListHead = oldCount == 0 ? 1 : oldCount;
    if (inRecordChanges) {
        mSerializer->UpdateBlocks(oldCount, end, mBlockTable);
        RecordListHeads();
    }
    return true;
}

BlockIndex AudioFileSystem::GetFreeListFrontBlockIndex() {
    if (mEmptyListHead == kNoBlock) AllocateMoreVABlocks(true);
    return mEmptyListHead;
}

VirtualAudioBlock* AudioFileSystem::GetBlockPtrFromIndexImpl(BlockIndex inBlock) {
    if (inBlock == kNoBlock) return nullptr;
    if (VirtualAudioBlock* block = mBlockTable.Find(inBlock)) return block;
    const ScBlockListLock lock(*this);
    const bool isNext = inBlock - mBlockTable.GetCount() < BlockTable::GetVABlockAllocationSize();
    if (isNext) AllocateMoreVABlocks(true);
    return mBlockTable.Find(inBlock);
}

/// A record off the list of those without storage, recorded with its new place.
BlockIndex AudioFileSystem::TakeEmptyBlock(std::uint32_t inFlags, const Storage& inStorage) {
    const BlockIndex index = GetFreeListFrontBlockIndex();
    if (index == kNoBlock) return kNoBlock;
    VirtualAudioBlock& block = mBlockTable.At(index);
    mEmptyListHead = block.next;
    block.byteCount = 0;
    block.sourceBlock = inStorage.sourceBlock;
    block.sourceIndex = inStorage.sourceIndex;
    block.flags = inFlags;
    block.next = kNoBlock;
    RecordListHeads();
    RecordBlock(index);
    return index;
}

BlockIndex AudioFileSystem::GetANullBlockImpl(std::uint32_t inFlags, bool inWithStorageLater) {
    const ScBlockListLock lock(*this);
    std::uint32_t flags = kBlock_InUse | kBlock_Null;
    if (!inWithStorageLater) flags |= kBlock_Committed;
    return TakeEmptyBlock(flags, {0, inFlags});
}

BlockIndex AudioFileSystem::GetAFreeBlockExImpl(std::uint32_t inFlags, bool inWithStorage) {
    const ScBlockListLock lock(*this);
    const BlockIndex block =
        inWithStorage ? TakeBlockOnAnyDrive(inFlags) : TakeEmptyBlock(kBlock_InUse | kBlock_Committed, {});
    if (block == kNoBlock) NoteSignal(&AudioFileSystem::SignalingNoEnoughTempDirSpaceImpl);
    return block;
}

/// First a position that a closed file left, then one at the end of a temporary file of a drive that the request may
/// use, then one of the third drive.
BlockIndex AudioFileSystem::TakeBlockOnAnyDrive(std::uint32_t inFlags) {
    const bool hasSecondDrive = mFirstSecondDriveSlot >= 0;
    bool mayUseSecond = hasSecondDrive && (inFlags & kSource_MayUseSecondDrive) != 0;
    const bool mayUseFirst = (inFlags & kSource_MayUseFirstDrive) != 0 || !mayUseSecond;

    std::uint32_t ownDrives = 0;
    if (mayUseFirst) ownDrives |= kSource_OnFirstDrive;
    if (mayUseSecond) ownDrives |= kSource_OnSecondDrive;
    if (const BlockIndex block = TakeValidBlock(ownDrives)) return block;

    if (GetFreeListFrontBlockIndex() == kNoBlock) return kNoBlock;
    bool wasFirstShort = false;
    Storage storage;
    for (int test = 0; test < kSpaceTests; ++test) {
        if (mayUseFirst) {
            if (TakeStorageForFirstDrive(storage)) return TakeEmptyBlock(kBlock_InUse, storage);
            wasFirstShort = true;
            mayUseSecond = hasSecondDrive;
        }
        if (!mayUseSecond) continue;
        if (const BlockIndex block = TakeValidBlock(kSource_OnSecondDrive)) return block;
        std::uint32_t kind = kSecondDrive;
        if (!mayUseFirst) {
            if (mTempRoutingCounter[2] > 0 && --mTempRoutingCounter[2] == 0) mReRouteDrive[2] = kSecondDrive;
            kind = mReRouteDrive[2];
        }
        if (TakeStorage(kind, storage)) {
            if (wasFirstShort) {
                mTempRoutingCounter[1] = kRequestsOnOtherDrive;
                mReRouteDrive[1] = kSecondDrive;
            }
            return TakeEmptyBlock(kBlock_InUse, storage);
        }
        if (!mayUseFirst && TakeStorage(kFirstDrive, storage)) {
            mTempRoutingCounter[2] = kRequestsOnOtherDrive;
            mReRouteDrive[2] = kFirstDrive;
            return TakeEmptyBlock(kBlock_InUse, storage);
        }
        break;
    }
    if (const BlockIndex block = TakeValidBlock(kSource_OnThirdDrive)) return block;
    return TakeStorage(kThirdDrive, storage) ? TakeEmptyBlock(kBlock_InUse, storage) : kNoBlock;
}

bool AudioFileSystem::TakeStorageForFirstDrive(Storage& outStorage) {
    if (mTempRoutingCounter[1] > 0 && --mTempRoutingCounter[1] == 0) mReRouteDrive[1] = kFirstDrive;
    return TakeStorage(mReRouteDrive[1], outStorage);
}

/// The next position of a temporary file with room. A file that cannot be made counts as one without.
bool AudioFileSystem::TakeStorage(std::uint32_t inKind, Storage& outStorage) {
    if (!EnoughSpaceForEx(inKind, perf::GetAFSBlockSize(), &outStorage.sourceIndex)) return false;
    const auto source = GetAudioFileSourceImpl(outStorage.sourceIndex);
    outStorage.sourceBlock = source ? source->TakeLastSourceFileBlock() : kNoSourceBlock;
    return outStorage.sourceBlock != kNoSourceBlock;
}

/// The first record that keeps a position in a source with one of these flags.
BlockIndex AudioFileSystem::TakeValidBlock(std::uint32_t inSourceFlags) {
    BlockIndex previous = kNoBlock;
    for (BlockIndex index = mValidListHead; index != kNoBlock; previous = index, index = mBlockTable.At(index).next) {
        VirtualAudioBlock& block = mBlockTable.At(index);
        const auto source = GetAudioFileSourceImpl(block.sourceIndex);
        if (!source || (source->GetFlags() & inSourceFlags) == 0) continue;
        if (previous == kNoBlock) {
            mValidListHead = block.next;
            RecordListHeads();
        } else {
            mBlockTable.At(previous).next = block.next;
            RecordBlock(previous);
        }
        block.byteCount = 0;
        block.flags = kBlock_InUse;
        block.next = kNoBlock;
        RecordBlock(index);
        return index;
    }
    return kNoBlock;
}

BlockIndex AudioFileSystem::GetAFreeWriteBlockExImpl(std::uint32_t inFlags, SourceIndex inTarget) {
    if ((inFlags & kSource_Direct) == 0 || inTarget == kNoSource) return GetAFreeBlockExImpl(inFlags, true);
    const auto target = GetAudioFileSourceImpl(inTarget);
    if (!target) return kNoBlock;
    const ScBlockListLock lock(*this);
    if (!HasRoomForDirectWrite(*target)) return kNoBlock;
    const Storage storage{inTarget, target->TakeLastSourceFileBlock()};
    return storage.sourceBlock == kNoSourceBlock ? kNoBlock : TakeEmptyBlock(kBlock_InUse, storage);
}

/// Looks at the drive once in 33 blocks, and more often as it fills up.
bool AudioFileSystem::HasRoomForDirectWrite(const AudioFileSource& inTarget) {
    constexpr std::uint32_t kBlocksBetweenChecks = 32;
    constexpr std::int64_t kLeast = 10485760, kLow = 104857600;
    if (++mDirectWritesSinceSpaceCheck <= kBlocksBetweenChecks) return true;
    mDirectWritesSinceSpaceCheck = 0;

    const std::int64_t blockSize = perf::GetAFSBlockSize();
    const std::int64_t freeSpace = static_cast<std::int64_t>(
        pathutils::GetFreeSpaceFromPath(vidavad::filesupport::File(inTarget.GetFileName()).Parent().FullPath()));
    const std::int64_t spare = freeSpace - blockSize - kLeast;
    if (freeSpace < blockSize + kLow) {
        if (mIsReady) NoteSignal(&AudioFileSystem::SignalingDirectWriteLowSpaceWarningImpl);
        const std::int64_t blocksLeft = spare < 0 ? 0 : spare / blockSize;
        if (blocksLeft <= kBlocksBetweenChecks)
            mDirectWritesSinceSpaceCheck = kBlocksBetweenChecks - static_cast<std::uint32_t>(blocksLeft);
    }
    return spare >= 0;
}

void AudioFileSystem::ReturnBlockToListEmptyImpl(BlockIndex inBlock) {
    const ScBlockListLock lock(*this);
    mBlockTable.At(inBlock).next = mEmptyListHead;
    mEmptyListHead = inBlock;
    RecordBlock(inBlock);
    RecordListHeads();
}

void AudioFileSystem::ReturnBlockToListValidImpl(BlockIndex inBlock) {
    const ScBlockListLock lock(*this);
    mBlockTable.At(inBlock).next = mValidListHead;
    mValidListHead = inBlock;
    RecordBlock(inBlock);
    RecordListHeads();
}

void AudioFileSystem::MakeSharedBuffers() {
    constexpr int kSharedBuffers = 10;
    const std::lock_guard lock(mSharedBuffersMutex);
    mSharedBufferSize = perf::GetAFSBlockSize();
    mSharedBuffers.clear();
    mFreeSharedBuffers.clear();
    for (int i = 0; i < kSharedBuffers; ++i) {
        mSharedBuffers.emplace_back(new unsigned char[mSharedBufferSize]);
        mFreeSharedBuffers.push_back(mSharedBuffers.back().get());
    }
}

void AudioFileSystem::FollowBlockSize() {
    if (mSharedBufferSize == perf::GetAFSBlockSize() || mBlockTable.GetCount() > 0) return;
    MakeSharedBuffers();
    CacheManager::GetInstance().FollowBlockSize();
}

unsigned char* AudioFileSystem::GetSharedBufferImpl() {
    constexpr std::uint32_t kStepInMilliseconds = 10000;
    std::unique_lock lock(mSharedBuffersMutex);
    while (mFreeSharedBuffers.empty()) {
        if (!mIsReady) return nullptr;
        Clock::WaitUntil(mSharedBufferReleased, lock, Clock::After(kStepInMilliseconds));
    }
    unsigned char* buffer = mFreeSharedBuffers.back();
    mFreeSharedBuffers.pop_back();
    return buffer;
}

void AudioFileSystem::ReleaseSharedBufferImpl(unsigned char* inBuffer) {
    {
        const std::lock_guard lock(mSharedBuffersMutex);
        mFreeSharedBuffers.push_back(inBuffer);
    }
    mSharedBufferReleased.notify_all();
}

}  // namespace vtb::afs
