#include "vtbackend/AudioFileSubSystem/CacheManager.h"

#include "vtbackend/AudioFileSubSystem/AudioFileCache.h"
#include "vtbackend/AudioFileSubSystem/Drive.h"
#include "vtbackend/core/PerformanceSettings.h"
#include "vtbackend/core/ThreadUtils.h"
#include "vtbackend/layers/vidavad/Clock.h"
#include "vtbackend/layers/vidavad/Debug.h"
#include "vtbackend/layers/vidavad/Executors.h"
#include "vtbackend/layers/vidavad/Failures.h"

#include <algorithm>
#include <exception>

namespace vtb::afs {

using vidavad::threads::Clock;

namespace {

constexpr std::uint32_t kSmallestCacheInK = 8192;
constexpr std::uint32_t kGrowthInBytes = 8388608;
constexpr std::uint32_t kCeilingInBytes = 268435456;
constexpr std::uint32_t kServiceIntervalInMilliseconds = 500;
constexpr char kThreadPage[] = "vtb.afs.CacheThreadQueue";

}  // namespace

CacheManager& CacheManager::GetInstance() {
    static CacheManager& instance = *new CacheManager;
    return instance;
}

void CacheManager::Initialize(std::uint32_t inSizeInK) {
    Terminate();
    mCacheSizeInK = std::max(inSizeInK, kSmallestCacheInK);
    MakePool();
    mCacheThread = vidavad::threads::CreateSubExecutor(vidavad::threads::CreateIOBoundExecutor(), 1);
    vidavad::debug::RegisterDebugMonitorCallback(kThreadPage, [this](vidavad::UTF16StringStream& outPage) {
        outPage << u"Thread Count:  " << mCacheThread->GetThreadCount() << u"\r\n"
                << u"Terminated:  " << (mCacheThread->IsTerminated() ? u"True" : u"False") << u"\r\n";
    });
    {
        const std::lock_guard lock(mRequestMutex);
        mIsRunning = true;
        mHasServiceEnded = false;
    }
    mCacheThread->CallAsynchronously([this] { CacheServices(); });
}

void CacheManager::Terminate() {
    {
        std::unique_lock lock(mRequestMutex);
        mIsRunning = false;
        mRequested.notify_all();
        mEnded.wait(lock, [this] { return mHasServiceEnded; });
    }
    {
        const std::unique_lock registry(mRegistryMutex);
        mRegistry.clear();
        const std::lock_guard pool(mPoolMutex);
        mBlockCount -= static_cast<std::uint32_t>(mPool.size());
        mPool.clear();
    }
    if (!mCacheThread) return;
    vidavad::debug::UnregisterDebugMonitorCallback(kThreadPage);
    mCacheThread->Terminate();
    mCacheThread->WaitUntilDrained();
    mCacheThread.reset();
}

void CacheManager::FollowBlockSize() {
    const std::lock_guard lock(mPoolMutex);
    if (!mIsRunning || mBlockSize == perf::GetAFSBlockSize()) return;
    mBlockCount -= static_cast<std::uint32_t>(mPool.size());
    mPool.clear();
    MakePool();
}

void CacheManager::MakePool() {
    const std::lock_guard lock(mPoolMutex);
    mBlockSize = perf::GetAFSBlockSize();
    mBlockCeiling = kCeilingInBytes / mBlockSize;
    AddBlocks(mCacheSizeInK * 1024 / mBlockSize);
}

void CacheManager::AddBlocks(std::uint32_t inCount) {
    mPool.reserve(mBlockCount + inCount);
    for (std::uint32_t i = 0; i < inCount; ++i, ++mBlockCount) mPool.emplace_back(new CacheBlock(mBlockSize));
}

boost::intrusive_ptr<CacheBlockAccessor> CacheManager::GetCacheBlockAccessor(bool inMayWait) {
    const BlockPtr block = GetCacheBlock(inMayWait);
    return block ? new CacheBlockAccessor(block, ReleaseCacheBlock_Static) : nullptr;
}

CacheManager::BlockPtr CacheManager::GetCacheBlock(bool inMayWait) {
    if (BlockPtr block = TakeFromPool()) return block;
    ++mNonAggressiveRequests;
    AskCachesToFree(false);
    if (BlockPtr block = TakeFromPoolOrGrow(true)) return block;
    if (inMayWait) {
        ++mAggressiveRequests;
        AskCachesToFree(true);
    }
    return TakeFromPoolOrGrow(false);
}

CacheManager::BlockPtr CacheManager::TakeFromPool() {
    const std::lock_guard lock(mPoolMutex);
    if (mPool.empty()) return {};
    BlockPtr block = std::move(mPool.back());
    mPool.pop_back();
    return block;
}

CacheManager::BlockPtr CacheManager::TakeFromPoolOrGrow(bool inOnlyBelowCeiling) {
    BlockPtr block;
    bool isOverloaded = false;
    {
        const std::lock_guard lock(mPoolMutex);
        if (mPool.empty() && mIsRunning) isOverloaded = GrowCacheSize(inOnlyBelowCeiling);
        block = TakeFromPool();
    }
    constexpr bool kAlwaysPost = true;  // whoever needs a block holds the locks of its file
    if (isOverloaded) ThreadUtils::CallFunctionOnUIThread([this] { mOverload(); }, kAlwaysPost);
    return block;
}

bool CacheManager::GrowCacheSize(bool inOnlyBelowCeiling) {
    const std::uint32_t step = std::max(kGrowthInBytes / mBlockSize, 1u);
    const bool passesCeiling = mBlockCount + step > mBlockCeiling;
    if (!passesCeiling || !inOnlyBelowCeiling) AddBlocks(step);
    return passesCeiling;
}

void CacheManager::AskCachesToFree(bool inAggressively) {
    const Patience patience;  // a drive that sleeps has no memory to give
    for (const auto& cache : GetCaches()) cache->ReleaseSomeBlocks(inAggressively);
}

bool CacheManager::ReleaseCacheBlock_Static(const BlockPtr& inBlock) {
    CacheManager& manager = GetInstance();
    const std::lock_guard lock(manager.mPoolMutex);
    if (manager.mIsRunning && inBlock->GetSize() == manager.mBlockSize && !inBlock->IsInUse())
        manager.mPool.push_back(inBlock);
    else
        --manager.mBlockCount;  // lent by an earlier run, or a drive still has it
    return true;
}

void CacheManager::RegisterCache(AudioFileCache* inCache) {
    const std::unique_lock lock(mRegistryMutex);
    mRegistry.insert(inCache);
}

void CacheManager::UnregisterCache(AudioFileCache* inCache) {
    const std::unique_lock registry(mRegistryMutex);
    mRegistry.erase(inCache);
}

void CacheManager::SetCacheRequest() {
    {
        const std::lock_guard lock(mRequestMutex);
        if (mHasRequest) return;
        mHasRequest = true;
    }
    mRequested.notify_all();
}

void CacheManager::CacheServices() {
    while (mIsRunning) {
        ServeCaches();
        const Clock::Nanoseconds next = Clock::After(kServiceIntervalInMilliseconds);
        std::unique_lock lock(mRequestMutex);
        while (!mHasRequest && mIsRunning && Clock::WaitUntil(mRequested, lock, next)) continue;
        mHasRequest = false;
    }
    const std::lock_guard lock(mRequestMutex);
    mHasServiceEnded = true;
    mEnded.notify_all();
}

/// Each drive has a pass of its own. Who asks for one while it is under way gets another.
void CacheManager::ServeCaches() {
    std::set<Drive::Ptr> drives;
    try {
        for (const auto& cache : GetCaches()) cache->Service(drives);
        for (const Drive::Ptr& drive : drives) {
            if (!drive->AskForPass()) continue;
            drive->Post(Drive::kWriting, [this, drive] {
                drive->EndAsking();
                for (const auto& cache : GetCaches()) cache->ServeDrive(*drive);
            });
        }
    } catch (const std::exception&) {  // this thread must go on: nobody else has audio written
        for (const Drive::Ptr& drive : drives) drive->EndAsking();
        vidavad::debug::TraceFailure("Audio could not be written in the background");
    }
}

std::vector<boost::intrusive_ptr<AudioFileCache>> CacheManager::GetCaches() const {
    std::vector<boost::intrusive_ptr<AudioFileCache>> caches;
    const std::shared_lock lock(mRegistryMutex);
    caches.reserve(mRegistry.size());
    for (AudioFileCache* cache : mRegistry)
        if (cache->TryAddRef()) caches.emplace_back(cache, false);
    return caches;
}

void CacheManager::GetCacheBlockStatsData(int& outBlocks, int& outFreeBlocks) {
    const std::lock_guard lock(mPoolMutex);
    outBlocks = static_cast<int>(mBlockCount);
    outFreeBlocks = static_cast<int>(mPool.size());
}

}  // namespace vtb::afs
