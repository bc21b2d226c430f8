// The free lists, the choice of a place for a new block, and the shared buffers.
#include "vtbackend/AudioFileSubSystem/AudioFileSystem.h"
#include "vtbackend/AudioFileSubSystem/AudioFileSource.h"
#include "vtbackend/AudioFileSubSystem/FileSystemSerializer.h"
#include "vtbackend/core/PathUtils.h"
#include "vtbackend/core/PerformanceSettings.h"
#include "vtbackend/layers/vidavad/Clock.h"
#include "vtbackend/layers/vidavad/Executors.h"

#include <algorithm>
#include <chrono>
#include <limits>
#include <utility>

namespace vtb::afs {

using vidavad::threads::Clock;

namespace {

constexpr std::uint32_t kFirstDrive = 1, kSecondDrive = 2, kThirdDrive = 3;  // kinds of temp-file slots
/// A request that its own drive could not serve sends as many to the other one before it is asked again.
constexpr std::uint32_t kRequestsOnOtherDrive = 512;
/// So much free room on each temp drive stays ours: the next recordings need no new one from the disk.
constexpr std::uint32_t kBlocksToKeep = 100;
constexpr std::chrono::seconds kLongestWaitForHoles{1};  // the drive that makes them may sleep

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
    if (system && inBuffer) system->ReleaseSharedBufferImpl();
    delete[] inBuffer;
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
    if (!mUnclaimedBlocks.empty()) mUnclaimedBlocks.resize(end);  // a file that came back may grow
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
    const BlockListLock lock(mBlockListMutex);
    const bool isNext = inBlock - mBlockTable.GetCount() < BlockTable::GetVABlockAllocationSize();
    if (isNext) AllocateMoreVABlocks(true);
    return mBlockTable.Find(inBlock);
}

/// A record off the list of those without storage, recorded with its new place.
BlockIndex AudioFileSystem::TakeEmptyBlock(std::uint32_t inFlags, const AudioPlace& inPlace) {
    const BlockIndex index = GetFreeListFrontBlockIndex();
    if (index == kNoBlock) return kNoBlock;
    VirtualAudioBlock& block = mBlockTable.At(index);
    mEmptyListHead = block.next;
    block.byteCount = 0;
    block.sourceBlock = inPlace.block;
    block.sourceIndex = inPlace.source;
    block.flags = inFlags;
    block.next = kNoBlock;
    RecordListHeads();
    RecordBlock(index);
    return index;
}

BlockIndex AudioFileSystem::GetANullBlockImpl(std::uint32_t inFlags, bool inWithStorageLater) {
    const BlockListLock lock(mBlockListMutex);
    std::uint32_t flags = kBlock_InUse | kBlock_Null;
    if (!inWithStorageLater) flags |= kBlock_Committed;
    return TakeEmptyBlock(flags, {0, inFlags});
}

BlockIndex AudioFileSystem::GetAFreeBlockExImpl(std::uint32_t inFlags, bool inWithStorage, Shortage inShortage) {
    if (!inWithStorage) {
        const BlockListLock lock(mBlockListMutex);
        return TakeEmptyBlock(kBlock_InUse | kBlock_Committed, {});
    }
    if (--mRequestsUntilMeasurement <= 0) AskTempDrives();
    bool hasFile = true;
    const auto take = [&] {
        BlockIndex block = kNoBlock;
        do {
            const BlockListLock lock(mBlockListMutex);
            block = TakeBlockOnAnyDrive(inFlags, Drives::kAwake);
            if (block == kNoBlock) block = TakeBlockOnAnyDrive(inFlags, Drives::kAll);
        } while (block != kNoBlock && !(hasFile = HasFile(block)));
        return block;
    };
    if (const BlockIndex block = take()) return block;
    // By the system's clock: the thread sanitizer knows no other wait for a mutex.
    {
        const std::unique_lock someAreOnNoList(mSpareBlocksMutex,
                                               std::chrono::system_clock::now() + kLongestWaitForHoles);
    }
    MeasureTempDrives();  // space may just have been made
    if (const BlockIndex block = take()) return block;
    while (HasGivenUpBlocks() || MakeRoomOfLeftFile()) {
        FlushRecoveryFiles();
        OfferGivenUpBlocks(Offer::kAll);
        if (const BlockIndex block = take()) return block;
    }
    if (inShortage == Shortage::kIsLeftToDisk) return TakeBlockWithoutRoom();
    if (inShortage == Shortage::kIsKnown) return kNoBlock;
    Fire(hasFile ? &AudioFileSystem::mNoEnoughTempDirSpace : &AudioFileSystem::mFileIOError, true);
    return kNoBlock;
}

/// First a position that a closed file left on a drive that the request may use, then whatever a drive has.
BlockIndex AudioFileSystem::TakeBlockOnAnyDrive(std::uint32_t inFlags, Drives inDrives) {
    const bool mayUseSecond = mFirstSecondDriveSlot >= 0 && (inFlags & kSource_MayUseSecondDrive) != 0;
    const bool mayUseFirst = (inFlags & kSource_MayUseFirstDrive) != 0 || !mayUseSecond;
    const auto isMeant = [&](std::uint32_t inDrive) VT_REQUIRES(mBlockListMutex) {
        const TempDrive& drive = mTempDrives[inDrive - 1];
        return inDrives == Drives::kAll ||
               (drive.isThere && !drive.hasRefused && !Drive::OfTempFolder(inDrive)->IsSilent(Drive::kWriting));
    };
    if (const BlockIndex block = mayUseFirst && isMeant(kFirstDrive) ? TakeValidBlock(kFirstDrive) : kNoBlock)
        return block;
    if (const BlockIndex block = mayUseSecond && isMeant(kSecondDrive) ? TakeValidBlock(kSecondDrive) : kNoBlock)
        return block;

    const std::uint32_t own = mayUseFirst ? kFirstDrive : kSecondDrive, other = kFirstDrive + kSecondDrive - own;
    std::uint32_t& requestsOnOther = mTempRoutingCounter[own];
    if (requestsOnOther > 0) --requestsOnOther;
    const bool isOtherFirst = requestsOnOther > 0;
    for (const std::uint32_t drive : {isOtherFirst ? other : own, isOtherFirst ? own : other, kThirdDrive}) {
        const BlockIndex block = isMeant(drive) ? TakeBlockOnDrive(drive) : kNoBlock;
        if (block == kNoBlock) continue;
        if (drive == own) requestsOnOther = 0;
        if (drive == other && !isOtherFirst) requestsOnOther = kRequestsOnOtherDrive;
        return block;
    }
    return kNoBlock;
}

/// First a position that is free already, then the next one of a temporary file with room.
BlockIndex AudioFileSystem::TakeBlockOnDrive(std::uint32_t inDrive) {
    if (const BlockIndex block = TakeValidBlock(inDrive)) return block;
    SourceIndex source = kNoSource;
    return EnoughSpaceForEx(inDrive, perf::GetAFSBlockSize(), &source) ? TakeBlockInPlace(source, kBlock_InUse)
                                                                       : kNoBlock;
}

/// Where most is left of what is kept free. A disk that refuses it is asked again, and may have room then.
BlockIndex AudioFileSystem::TakeBlockWithoutRoom() {
    constexpr std::int64_t kWhatever = std::numeric_limits<std::int64_t>::min();
    const BlockListLock lock(mBlockListMutex);
    const auto drive = std::ranges::max_element(mTempDrives, {}, &TempDrive::freeSpace) - mTempDrives.begin();
    SourceIndex source = kNoSource;
    return EnoughSpaceForEx(static_cast<std::uint32_t>(drive) + 1, kWhatever, &source)
               ? TakeBlockInPlace(source, kBlock_InUse)
               : kNoBlock;
}

bool AudioFileSystem::HasFile(BlockIndex inBlock) {
    const SourceIndex index = mBlockTable.At(inBlock).sourceIndex;
    const auto source = GetAudioFileSourceImpl(index);
    if (!source->GetOpenLater()) return true;
    const Patience patience;
    if (source->GetDrive()->Ask(Drive::kWriting, false, [source] { return source->MakeAvailable(); })) return true;
    const BlockListLock lock(mBlockListMutex);
    for (TempFileSlot& slot : mTempFileSlots) slot.isRefused |= slot.sourceIndex == index;
    source->ReturnBlock(mBlockTable.At(inBlock).sourceBlock);
    ForgetStorage(inBlock);
    return false;
}

bool AudioFileSystem::LeaveTempDrive(SourceIndex inSource) {
    const std::uint32_t drive = GetTempDrive(GetAudioFileSourceImpl(inSource)->GetFlags());
    if (drive == 0) return false;
    const BlockListLock lock(mBlockListMutex);
    TempDrive& refusing = mTempDrives[drive - 1];
    const auto isOther = [&](const TempDrive& inDrive) {
        return &inDrive != &refusing && !inDrive.directory.empty() && inDrive.isThere && !inDrive.hasRefused;
    };
    if (std::ranges::any_of(mTempDrives, isOther)) {
        constexpr std::uint32_t kRefusalInMilliseconds = 1000;
        refusing.hasRefused = true;
        refusing.measuredAt = Clock::After(kRefusalInMilliseconds);  // what anybody measures before doesn't count
    }
    return refusing.hasRefused || !refusing.isThere;
}

/// A record that keeps a position on this drive.
BlockIndex AudioFileSystem::TakeValidBlock(std::uint32_t inDrive) {
    OfferGivenUpBlocks(Offer::kUnnamed);
    ValidList& list = mValidLists[inDrive];
    const BlockIndex index = list.head;
    if (index == kNoBlock) return kNoBlock;
    VirtualAudioBlock& block = mBlockTable.At(index);
    list.head = block.next;
    --list.count;
    RecordListHeads();
    block.byteCount = 0;
    block.flags = kBlock_InUse;
    block.next = kNoBlock;
    RecordBlock(index);
    return index;
}

BlockIndex AudioFileSystem::GetAFreeWriteBlockExImpl(std::uint32_t inFlags, SourceIndex inTarget, Shortage inShortage) {
    if ((inFlags & kSource_Direct) == 0 || inTarget == kNoSource) return GetAFreeBlockExImpl(inFlags, true, inShortage);
    const auto target = GetAudioFileSourceImpl(inTarget);
    if (!target || !HasRoomForDirectWrite(*target, inShortage)) return kNoBlock;
    return TakeBlockInPlace(inTarget, kBlock_InUse);
}

BlockIndex AudioFileSystem::TakeBlockInPlace(SourceIndex inSource, std::uint32_t inFlags) {
    const BlockListLock lock(mBlockListMutex);
    if (GetFreeListFrontBlockIndex() == kNoBlock) return kNoBlock;
    const std::uint32_t position = mSources[inSource]->ReserveBlock();
    return position == kNoSourceBlock ? kNoBlock : TakeEmptyBlock(inFlags, {inSource, position});
}

/// Looks at the drive of the file once in 33 blocks, and more often as it fills up. The drive may be slow to answer, so
/// nobody else waits for it.
bool AudioFileSystem::HasRoomForDirectWrite(AudioFileSource& ioTarget, Shortage inShortage) {
    constexpr std::int64_t kMostBlocksBetweenChecks = 32, kLeast = 10485760, kLow = 104857600,
                           kSilent = std::numeric_limits<std::int64_t>::max();
    if (ioTarget.blocksUntilSpaceCheck > 0) {
        --ioTarget.blocksUntilSpaceCheck;
        return true;
    }
    if (ioTarget.IsToCome()) return true;
    const std::int64_t blockSize = perf::GetAFSBlockSize();
    const Patience patience;  // then as much as it takes: what it doesn't take goes to temporary storage
    const auto measure = [path = ioTarget.GetFileName()] {
        return static_cast<std::int64_t>(pathutils::GetFreeSpaceFromPath(path));
    };
    const std::int64_t spare = ioTarget.GetDrive()->Ask(Drive::kReading, kSilent, measure) - blockSize - kLeast;
    if (spare < kLow - kLeast && IsReady() && inShortage == Shortage::kIsTold)
        Fire(&AudioFileSystem::mDirectWriteLowSpace, true);
    const std::int64_t blocksLeft = std::max<std::int64_t>(spare, 0) / blockSize;
    ioTarget.blocksUntilSpaceCheck = static_cast<std::uint32_t>(std::min(blocksLeft, kMostBlocksBetweenChecks));
    return spare >= 0 || inShortage == Shortage::kIsLeftToDisk;
}

void AudioFileSystem::ReturnBlockToListEmptyImpl(BlockIndex inBlock) {
    const BlockListLock lock(mBlockListMutex);
    mBlockTable.At(inBlock).next = mEmptyListHead;
    RecordBlock(inBlock);
    mEmptyListHead = inBlock;
    RecordListHeads();
}

void AudioFileSystem::ReturnBlockToListValidImpl(BlockIndex inBlock) {
    const BlockListLock lock(mBlockListMutex);
    RecordBlock(inBlock);
    mGivenUpBlocks.push_back({inBlock, GetChangeCount()});
}

bool AudioFileSystem::HasGivenUpBlocks() {
    const BlockListLock lock(mBlockListMutex);
    return !mGivenUpBlocks.empty();
}

/// All of it, when the disk with the recovery files is full for long: a recording must go on. The table changes as a
/// whole, so a power failure can only mix up the two within the moment in which it does.
void AudioFileSystem::OfferGivenUpBlocks(Offer inOffer) {
    const BlockListLock lock(mBlockListMutex);
    bool hasMore = false;
    while (!mGivenUpBlocks.empty() &&
           (inOffer == Offer::kAll || mSerializer->AreOnDisk(mGivenUpBlocks.front().changeCount))) {
        AddToValidList(mGivenUpBlocks.front().index);
        mGivenUpBlocks.pop_front();
        hasMore = true;
    }
    if (hasMore) RecordListHeads();
}

void AudioFileSystem::GiveRoomBackSoon() {
    {
        const BlockListLock lock(mBlockListMutex);
        const std::size_t spare = CountSpareBlocks();
        mSpareBlocksLeft = std::min(mSpareBlocksLeft, spare);
        if (spare <= mSpareBlocksLeft + kBlocksToKeep) return;
    }
    if (mPhase != Phase::kEnded && !mIsGivingRoomBack.exchange(true))
        mThreadForRoom->CallAsynchronously([this] { GiveRoomBack(); });
}

void AudioFileSystem::GiveRoomBack() {
    const Patience untilTheEnd(Patience::Until::kTheEnd);  // a hole that is still to come must not hit new audio
    mIsGivingRoomBack = false;                             // first: what is given up from now on has another turn
    mSerializer->FlushBlockList();
    OfferGivenUpBlocks(Offer::kUnnamed);
    for (const std::uint32_t drive : {kFirstDrive, kSecondDrive, kThirdDrive})
        while (GiveRoomBack(drive)) continue;
    const BlockListLock lock(mBlockListMutex);
    mSpareBlocksLeft = CountSpareBlocks();
}

/// A part of it. False when there is no more, or the drive takes none.
bool AudioFileSystem::GiveRoomBack(std::uint32_t inDrive) {
    const std::lock_guard spareBlocks(mSpareBlocksMutex);
    const std::vector<BlockIndex> blocks = TakeSpareBlocks(inDrive);
    const std::size_t holes = MakeHoles(blocks);
    const BlockListLock lock(mBlockListMutex);
    for (std::size_t i = 0; i < blocks.size(); ++i) {
        if (i < holes)
            ForgetStorage(blocks[i]);
        else
            AddToValidList(blocks[i]);
    }
    RecordListHeads();
    return holes > 0;
}

std::size_t AudioFileSystem::CountSpareBlocks() const {
    std::size_t count = mGivenUpBlocks.size();
    for (const ValidList& list : mValidLists) count += list.count;
    return count;
}

std::vector<BlockIndex> AudioFileSystem::TakeSpareBlocks(std::uint32_t inDrive) {
    constexpr std::size_t kMostAtATime = 4096;  // others may need room meanwhile
    std::vector<BlockIndex> blocks;
    blocks.reserve(kMostAtATime);
    const BlockListLock lock(mBlockListMutex);
    ValidList& list = mValidLists[inDrive];
    while (list.count > kBlocksToKeep && blocks.size() < kMostAtATime) {
        blocks.push_back(list.head);
        list.head = mBlockTable.At(list.head).next;
        --list.count;
    }
    std::ranges::sort(blocks, {}, [this](BlockIndex i) { return mBlockTable.At(i).GetPlace(); });
    return blocks;
}

std::size_t AudioFileSystem::MakeHoles(std::span<const BlockIndex> inBlocks) {
    for (std::size_t done = 0; done < inBlocks.size();) {
        const AudioPlace first = mBlockTable.At(inBlocks[done]).GetPlace();
        std::uint32_t count = 1;
        while (done + count < inBlocks.size() &&
               mBlockTable.At(inBlocks[done + count]).GetPlace() == AudioPlace{first.source, first.block + count})
            ++count;
        const auto source = GetAudioFileSourceImpl(first.source);
        const auto makeHole = [source, first, count] { return source->MakeHole(first.block, count); };
        if (!source || !source->GetDrive()->Ask(Drive::kWriting, false, makeHole)) return done;
        done += count;
    }
    return inBlocks.size();
}

/// That of its drive, so that nobody has to look through the positions of all.
void AudioFileSystem::AddToValidList(BlockIndex inBlock) {
    VirtualAudioBlock& block = mBlockTable.At(inBlock);
    const auto source = GetAudioFileSourceImpl(block.sourceIndex);
    ValidList& list = mValidLists[source ? GetTempDrive(source->GetFlags()) : 0];
    block.next = std::exchange(list.head, inBlock);
    ++list.count;
}

unsigned char* AudioFileSystem::GetSharedBufferImpl() {
    constexpr std::uint32_t kStepInMilliseconds = 10000;
    std::unique_lock lock(mSharedBuffersMutex);
    while (mFreeSharedBuffers == 0) {
        if (!IsReady()) return nullptr;
        Clock::WaitUntil(mSharedBufferReleased, lock, Clock::After(kStepInMilliseconds));
    }
    auto* const buffer = new unsigned char[perf::GetAFSBlockSize()];
    --mFreeSharedBuffers;
    return buffer;
}

void AudioFileSystem::ReleaseSharedBufferImpl() {
    {
        const std::lock_guard lock(mSharedBuffersMutex);
        ++mFreeSharedBuffers;
    }
    mSharedBufferReleased.notify_all();
}

}  // namespace vtb::afs
