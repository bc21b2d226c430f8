#include "vtbackend/AudioFileSubSystem/AudioFileCache.h"

#include "vtbackend/AudioFileSubSystem/AudioFileSource.h"
#include "vtbackend/AudioFileSubSystem/AudioFileSystem.h"
#include "vtbackend/AudioFileSubSystem/AudioFileTypes.h"
#include "vtbackend/AudioFileSubSystem/CacheManager.h"
#include "vtbackend/AudioFileSubSystem/Drive.h"
#include "vtbackend/core/PerformanceSettings.h"
#include "vtbackend/layers/vidavad/Debug.h"
#include "vtbackend/layers/zodedezezuriz/Audio.h"

#include <algorithm>
#include <iterator>
#include <memory>
#include <utility>

namespace vtb::afs {

namespace {

using BlockPtr = boost::intrusive_ptr<CacheBlock>;

bool EndUse(const BlockPtr& inBlock) {
    inBlock->EndReplacing();
    inBlock->EndUse();
    return true;
}

bool WriteThroughAndEndUse(const BlockPtr& inBlock) {
    inBlock->EndReplacing();
    inBlock->SetDirty(true);
    const bool isWritten = inBlock->WriteBlockToDisk();
    inBlock->EndUse();
    return isWritten;
}

bool IsOn(const CacheBlock& inBlock, const Drive& inDrive) {
    return inBlock.GetSource()->GetDrive().get() == &inDrive;
}

bool IsIdleAndClean(const CacheBlock& inBlock) {
    return !inBlock.IsInUse() && !inBlock.IsDirty();
}

}  // namespace

AudioFileCache::AudioFileCache(boost::intrusive_ptr<AudioFileSystem> inSystem) : mSystem(std::move(inSystem)) {
    CacheManager::GetInstance().RegisterCache(this);
}

AudioFileCache::~AudioFileCache() {
    CacheManager::GetInstance().UnregisterCache(this);
    Close();
}

void AudioFileCache::Close() {
    FlushDirtyBlocks();
    for (const CacheBlock::Use& block : CollectDirty(Keep::kNothing)) block->Forget();
}

boost::intrusive_ptr<CacheBlockAccessor> AudioFileCache::GetBlockAccessor(const AudioPlace& inPlace, bool inNoLoad,
                                                                          bool inWriteThrough, bool inForWrite,
                                                                          bool inHighPriority) {
    const BlockPtr block = GetBlock(inPlace, inNoLoad, inForWrite, inHighPriority);
    if (!block) return {};
    if (inForWrite && inHighPriority) {
        const Lock lock(mMutex);
        mLastRecorded.emplace(block);
    }
    return new CacheBlockAccessor(block, inWriteThrough ? WriteThroughAndEndUse : EndUse);
}

void AudioFileCache::EndRecording() {
    const Lock lock(mMutex);
    mLastRecorded.reset();
}

BlockPtr AudioFileCache::GetBlock(const AudioPlace& inPlace, bool inNoLoad, bool inForWrite, bool inHighPriority) {
    VIDAVAD_PROFILE_SCOPE("AudioFileCache::GetBlock");
    if (mReleasePasses != 0) mReleasePasses = 0;
    for (;;) {
        bool isNew = false;
        BlockPtr block = FindAndUse(inPlace);
        if (!block) block = AddAndUse(inPlace, inForWrite, inHighPriority, isNew);
        if (!block) return {};
        if (isNew && !inNoLoad && inForWrite) ++CacheManager::GetInstance().GetCounterForUnexpectedBlockReading();
        if (isNew && inNoLoad) return block;
        const bool isFilled = isNew ? block->LoadBlockFromDisk() : block->WaitUntilFilled();
        if (isFilled) return block;
        const bool hasFailedOthers = !isNew && !block->IsComing();  // then we try for ourselves
        if (!hasFailedOthers) Patience::NoteMissing(block->GetSource());
        block->EndUse();  // from here on it may get another place
        if (!hasFailedOthers) return {};
    }
}

void AudioFileCache::AskForBlocks(const std::vector<AudioPlace>& inPlaces) {
    Uses there, missing;  // what is there must not make room for the others
    for (const AudioPlace& place : inPlaces) {
        if (const BlockPtr block = FindAndUse(place)) {
            there.emplace_back(block);
            block->EndUse();
        }
    }
    for (const AudioPlace& place : inPlaces) {
        bool isNew = false;
        BlockPtr block = FindAndUse(place);
        if (!block) block = AddAndUse(place, false, false, isNew);
        if (isNew && !block->LoadBlockFromMemory()) missing.emplace_back(block);
        if (block) block->EndUse();
    }
    ForEachDrive(std::move(missing), [](Drive& ioDrive, Uses inOfDrive) {
        ioDrive.Post(Drive::kReading, [blocks = std::make_shared<Uses>(std::move(inOfDrive))] {
            for (const CacheBlock::Use& block : *blocks) block->LoadBlockFromDisk();
        });
    });
}

bool AudioFileCache::HasBlocks(const std::vector<AudioPlace>& inPlaces) const {
    const vidavad::threads::ScSharedLock lock(mMutex);
    for (const AudioPlace& place : inPlaces)
        if (!FindBlock(place)) return false;
    return true;
}

BlockPtr AudioFileCache::FindAndUse(const AudioPlace& inPlace) const {
    const vidavad::threads::ScSharedLock lock(mMutex);
    BlockPtr block = FindBlock(inPlace);
    if (block) block->BeginUse();
    return block;
}

/// A new block is the caller's to fill. Somebody may have brought it in while we waited for memory.
BlockPtr AudioFileCache::AddAndUse(const AudioPlace& inPlace, bool inForWrite, bool inHighPriority, bool& outIsNew) {
    Entry entry = TakeMemory(inForWrite, inHighPriority);
    const Lock lock(mMutex);
    BlockPtr block = FindBlock(inPlace);
    if (!block) {
        auto source = mSystem ? mSystem->GetAudioFileSourceImpl(inPlace.source) : nullptr;
        if (!entry || !source || (source->GetFlags() & kSource_Closed) != 0) return {};
        // One more thread of the drive would hang in it.
        if (!inForWrite && source->GetDrive()->HasLostPatience(source->GetReads())) return {};
        block = entry->GetBlock();
        block->Assign(std::move(source), inPlace);
        (inForWrite ? mWriteEntries : mReadEntries).push_back(std::move(entry));
        outIsNew = true;
    }
    block->BeginUse();
    return block;
}

/// Memory for one more block, from the lists or from the manager; null when there is none.
AudioFileCache::Entry AudioFileCache::TakeMemory(bool inForWrite, bool inHighPriority) {
    bool isFarAhead = false;  // of the disk
    {
        const Lock lock(mMutex);
        if (inHighPriority) AskForWriteBack();
        if (Entry entry = TakeIdleOldest(mReadEntries)) return entry;
        if (Entry entry = TakeIdleOldest(mWriteEntries)) return entry;
        isFarAhead = mWriteEntries.size() > 2 * mWorkingSet;
    }
    if (isFarAhead && !inHighPriority) {
        // With what others are just writing: it waits for that. Only one at a time changes the file.
        using Meanwhile = CacheBlock::Meanwhile;
        Write(CollectDirty(Keep::kRecent), inForWrite ? Meanwhile::kStays : Meanwhile::kMayChange);
        const Lock lock(mMutex);
        if (Entry entry = TakeIdleOldest(mWriteEntries)) return entry;
    }
    return CacheManager::GetInstance().GetCacheBlockAccessor(!inHighPriority);
}

BlockPtr AudioFileCache::FindBlock(const AudioPlace& inPlace) const {
    for (const Entries* entries : {&mReadEntries, &mWriteEntries}) {
        for (const Entry& entry : *entries)
            if ((*entry)->Holds(inPlace)) return entry->GetBlock();
    }
    return {};
}

/// The cache thread comes by twice a second. For a file that must not wait it comes at once when more than a working
/// set is dirty; others write in batches of their own, which costs less than two threads passing blocks back and forth.
void AudioFileCache::AskForWriteBack() const {
    const auto dirty =
        std::count_if(mWriteEntries.begin(), mWriteEntries.end(), [](const Entry& e) { return (*e)->IsDirty(); });
    if (dirty > mWorkingSet) CacheManager::GetInstance().SetCacheRequest();
}

AudioFileCache::Entry AudioFileCache::TakeIdleOldest(Entries& ioEntries) const {
    if (ioEntries.size() <= mWorkingSet || !IsIdleAndClean(**ioEntries.front())) return {};
    Entry entry = std::move(ioEntries.front());
    ioEntries.pop_front();
    return entry;
}

/// In use, so that nobody else takes them. With kRecent the newest stay, which are likely to be written again, but
/// never one that somebody may be waiting for. Otherwise these are written too: whoever asks for a flush counts on the
/// bytes that came before it, also while somebody reads the same block.
AudioFileCache::Uses AudioFileCache::CollectDirty(Keep inKeep, const Drive* inOnly) const {
    const Lock lock(mMutex);
    Uses blocks;
    const auto collect = [&](const Entry& inEntry) {
        if (inKeep == Keep::kRecentAndUsed && (*inEntry)->IsInUse()) return;
        if (!inOnly || IsOn(**inEntry, *inOnly)) blocks.emplace_back(inEntry->GetBlock());
    };
    std::size_t position = 0, dirty = 0;
    for (auto entry = mWriteEntries.rbegin(); entry != mWriteEntries.rend(); ++entry, ++position) {
        if (!(**entry)->IsDirty()) continue;
        const bool isRecent = ++dirty <= mWorkingSet && position < 2 * mWorkingSet;
        if (inKeep == Keep::kNothing || !isRecent) collect(*entry);
    }
    for (const Entry& entry : mReadEntries)
        if ((*entry)->IsDirty()) collect(entry);
    // In the order of the file: a source fills the gap before a block that lies past its end.
    std::ranges::sort(blocks, {}, [](const CacheBlock::Use& inBlock) { return inBlock->GetPlace(); });
    return blocks;
}

/// All of a drive at once: each question to it may cost a change of threads.
template <class Function>
void AudioFileCache::ForEachDrive(Uses inBlocks, const Function& inFunction) {
    for (auto first = inBlocks.begin(); first != inBlocks.end();) {
        const Drive::Ptr drive = (*first)->GetSource()->GetDrive();
        const auto isElsewhere = [&](const CacheBlock::Use& inBlock) { return !IsOn(*inBlock, *drive); };
        const auto end = std::find_if(first, inBlocks.end(), isElsewhere);
        inFunction(*drive, Uses(std::make_move_iterator(first), std::make_move_iterator(end)));
        first = end;
    }
}

bool AudioFileCache::Write(Uses inBlocks, CacheBlock::Meanwhile inMeanwhile) {
    bool areWritten = true;
    ForEachDrive(std::move(inBlocks), [&](Drive& ioDrive, Uses inOfDrive) {
        areWritten &= ioDrive.Ask(Drive::kWriting, false, [blocks = std::move(inOfDrive), inMeanwhile] {
            bool isWritten = true;
            for (const CacheBlock::Use& block : blocks) isWritten &= block->WriteBlockToDisk(inMeanwhile);
            return isWritten;
        });
    });
    return areWritten;
}

bool AudioFileCache::FlushDirtyBlocks() {
    const Patience untilTheEnd(Patience::Until::kTheEnd);
    return Write(CollectDirty(Keep::kNothing));
}

void AudioFileCache::FlushDirtyBlocks(const Drive& inDrive, UnwrittenAudio& ioUnwritten) const {
    for (const CacheBlock::Use& block : CollectDirty(Keep::kNothing, &inDrive)) {
        if (block->WriteBlockToDisk() || block->GetSource()->IsGone()) continue;
        ioUnwritten.Add({{}, {block->GetPlace()}, block->HasFailedWrite() ? Answer::kRefused : Answer::kUnderWay});
    }
}

void AudioFileCache::CollectDirty(const Drive& inDrive, UnwrittenAudio& ioUnwritten) const {
    for (const CacheBlock::Use& block : CollectDirty(Keep::kNothing, &inDrive))
        ioUnwritten.blocks.insert(block->GetPlace());
}

void AudioFileCache::Service(std::set<Drive::Ptr>& ioDrives) {
    VIDAVAD_PROFILE_SCOPE("AudioFileCache::Service");
    {
        const Lock lock(mMutex);
        for (const Entries* entries : {&mReadEntries, &mWriteEntries})
            for (const Entry& entry : *entries)
                if ((*entry)->IsDirty()) ioDrives.insert((*entry)->GetSource()->GetDrive());
    }
    ReleaseSomeBlocks(false);
}

void AudioFileCache::ServeDrive(const Drive& inDrive) {
    Uses blocks = CollectDirty(Keep::kRecentAndUsed, &inDrive);
    if (blocks.empty()) return;
    Write(std::move(blocks));
    TrimLists();
}

/// Never waits for another pass or for whoever uses the cache: the manager asks all of them in turn.
void AudioFileCache::ReleaseSomeBlocks(bool inAggressively) {
    VIDAVAD_PROFILE_SCOPE("AudioFileCache::ReleaseSomeBlocks");
    if (IsEmptyOrInUse()) return;
    ++mReleasePasses;
    if (!inAggressively) return TrimLists();
    ++CacheManager::GetInstance().GetCounterForAggressivelyFreeBlocks();
    ReleaseAllBlocks(false);
}

bool AudioFileCache::IsEmptyOrInUse() const {
    if (!mMutex.try_lock()) return true;
    const Lock lock(mMutex, std::adopt_lock);
    return mReadEntries.empty() && mWriteEntries.empty();
}

/// The block that was written last stays a while: a recording that goes on there must not wait for a drive to give it
/// back.
void AudioFileCache::TrimLists() {
    constexpr std::uint64_t kPassesUntilAllGo = 100;
    if (!mMutex.try_lock()) return;
    const Lock lock(mMutex, std::adopt_lock);
    const bool isWriting =
        std::any_of(mWriteEntries.begin(), mWriteEntries.end(), [](const Entry& e) { return (*e)->IsDirty(); });
    const bool isIdle = mReleasePasses >= kPassesUntilAllGo;
    Trim(mReadEntries, isIdle ? 0 : mWorkingSet + 2);
    Trim(mWriteEntries, isWriting ? 2 * mWorkingSet + 1 : isIdle ? 0 : 1);
}

/// Keeps the newest, and of the others those that are still needed.
void AudioFileCache::Trim(Entries& ioEntries, std::size_t inKeep) {
    if (ioEntries.size() <= inKeep) return;
    const auto firstKept = ioEntries.end() - static_cast<std::ptrdiff_t>(inKeep);
    ioEntries.erase(std::remove_if(ioEntries.begin(), firstKept, [](const Entry& e) { return IsIdleAndClean(**e); }),
                    firstKept);
}

/// With force also those that could not be written.
void AudioFileCache::ReleaseAllBlocks(bool inForce) {
    FlushDirtyBlocks();
    const Lock lock(mMutex);
    for (Entries* entries : {&mReadEntries, &mWriteEntries})
        std::erase_if(*entries, [inForce](const Entry& inEntry) { return inForce || IsIdleAndClean(**inEntry); });
}

/// Nobody knows what a drive that sleeps will refuse.
bool AudioFileCache::WriteFailedBlocks() {
    Uses blocks = CollectDirty(Keep::kNothing);
    std::erase_if(blocks, [](const CacheBlock::Use& b) {
        return !b->HasFailedWrite() || b->GetSource()->GetDrive()->IsSilent(Drive::kWriting);
    });
    return std::ranges::all_of(blocks, [](const CacheBlock::Use& b) { return b->WriteBlockToDisk(); });
}

/// A copy belongs to the drive that it waits for and to whoever writes it. The last of them gives its storage back, so
/// that nobody else has it while a write is still to come.
void AudioFileCache::CopyForNextRun(Drive& ioDrive) {
    constexpr std::uint32_t kAnyDrive = kSource_MayUseFirstDrive | kSource_MayUseSecondDrive;
    std::vector<std::shared_ptr<const void>> copies;
    for (const CacheBlock::Use& block : CollectDirty(Keep::kNothing)) {
        const BlockIndex storage = mSystem->GetAFreeBlockExImpl(kAnyDrive, true, AudioFileSystem::Shortage::kIsKnown);
        if (storage == kNoBlock) break;
        const AudioPlace place = block->GetPlace(), copy = mSystem->mBlockTable.At(storage).GetPlace();
        const std::shared_ptr<const void> lease(nullptr, [system = mSystem, place, storage](const void*) {
            system->mSerializer->ForgetCopy(place);
            system->GiveBlocksBack({&storage, 1});
        });
        copies.push_back(lease);
        std::vector<unsigned char> bytes(block->GetSize());
        block->ReadData(bytes.data(), 0, block->GetSize());
        const auto source = mSystem->GetAudioFileSourceImpl(copy.source);
        const auto write = [system = mSystem, source, place, copy, lease, bytes = std::move(bytes)] {
            if (source->WriteBlock(copy.block, bytes.data()) > 0) system->mSerializer->AddCopy(place, copy);
        };
        source->GetDrive()->Post(Drive::kWriting, write);
    }
    ioDrive.Post(Drive::kClosing, [copies = std::move(copies)] {});
}

bool AudioFileCache::Is(bool (CacheBlock::*inState)() const, const AudioPlace& inPlace) const {
    const vidavad::threads::ScSharedLock lock(mMutex);
    const BlockPtr block = FindBlock(inPlace);
    return block && (*block.*inState)();
}

void AudioFileCache::MarkClean(const AudioPlace& inPlace) {
    const BlockPtr block = FindAndUse(inPlace);
    if (!block) return;
    block->Forget();
    block->EndUse();
}

void AudioFileCache::SetFormat(const zodedezezuriz::AudioFormat& inFormat) {
    static const std::uint64_t largestRequest =
        std::max({perf::GetSequenceRendererBlockSize(), perf::GetProcessingBlockSize(), perf::GetConformBlockSize()});
    static const std::uint64_t blockSize = perf::GetAFSBlockSize();
    const Lock lock(mMutex);
    mWorkingSet =
        static_cast<std::uint32_t>((inFormat.GetSampleAlignment() * largestRequest + blockSize - 1) / blockSize);
}

}  // namespace vtb::afs
