#pragma once

#include "vtbackend/AudioFileSubSystem/CacheBlock.h"
#include "vtbackend/layers/vidavad/Types.h"

#include <boost/signals2/signal.hpp>

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <memory>
#include <mutex>
#include <set>
#include <shared_mutex>
#include <vector>

namespace vidavad::threads {
class AsyncExecutor;
}

namespace vtb::afs {

class AudioFileCache;

/// Owns the memory of all block caches: lends blocks to them, takes blocks back when the pool runs dry, and runs the
/// thread that has the drives write dirty blocks. The pool starts at 8 MiB, grows in steps of 8 MiB and never shrinks
/// while it runs; it passes its ceiling of 256 MiB only when every block is in use, and says so.
///
/// Any thread asks for blocks; Initialize and Terminate run on the main thread.
class CacheManager {
public:
    /// Lives until the process ends, since documents may be released that late.
    static CacheManager& GetInstance();

    void Initialize(std::uint32_t inSizeInK);
    void Terminate();
    /// Makes the pool anew for another block size. Only while no cache holds a block.
    void FollowBlockSize();

    /// Null when no block could be had. Releasing the accessor returns the block to the pool. Without inMayWait the
    /// pool rather grows beyond its ceiling than have others write what they hold.
    boost::intrusive_ptr<CacheBlockAccessor> GetCacheBlockAccessor(bool inMayWait = true);
    void RegisterCache(AudioFileCache* inCache);
    void UnregisterCache(AudioFileCache* inCache);
    void SetCacheRequest();  // wakes the cache thread
    std::vector<boost::intrusive_ptr<AudioFileCache>> GetCaches() const;
    bool IsRunning() const { return mIsRunning; }

    boost::signals2::signal<void()>& GetCacheOverloadSignal() { return mOverload; }
    void GetCacheBlockStatsData(int& outBlocks, int& outFreeBlocks);

    using Counter = std::atomic<std::int32_t>;
    int GetNumReads() const { return mReads; }
    int GetNumWrites() const { return mWrites; }
    int GetNumUnexpectedBlockReads() const { return mUnexpectedReads; }
    int GetNumTimesHadToAskCachesToNonAggressivelyFree() const { return mNonAggressiveRequests; }
    int GetNumTimesHadToAskCachesToAggressivelyFree() const { return mAggressiveRequests; }
    int GetNumTimesCachesAggressivelyFreed() const { return mAggressiveFreeings; }
    Counter& GetCounterForNumReads() { return mReads; }
    Counter& GetCounterForNumWrites() { return mWrites; }
    Counter& GetCounterForUnexpectedBlockReading() { return mUnexpectedReads; }
    Counter& GetCounterForAggressivelyFreeBlocks() { return mAggressiveFreeings; }

private:
    using BlockPtr = boost::intrusive_ptr<CacheBlock>;

    CacheManager() = default;
    BlockPtr GetCacheBlock(bool inMayWait);
    BlockPtr TakeFromPool();
    BlockPtr TakeFromPoolOrGrow(bool inOnlyBelowCeiling);
    static bool ReleaseCacheBlock_Static(const BlockPtr& inBlock);
    /// True when the growth would pass the ceiling; the caller signals that after it has released the pool.
    bool GrowCacheSize(bool inOnlyBelowCeiling);
    void MakePool();
    void AddBlocks(std::uint32_t inCount);
    void AskCachesToFree(bool inAggressively);
    void CacheServices();
    void ServeCaches();

    mutable std::shared_mutex mRegistryMutex;
    std::set<AudioFileCache*> mRegistry;

    std::recursive_mutex mPoolMutex;  // guards the pool and its sizes
    std::vector<BlockPtr> mPool;      // with room for all that are lent: giving one back takes no memory
    std::uint32_t mCacheSizeInK = 0;
    std::uint32_t mBlockSize = 0;
    std::uint32_t mBlockCount = 0;  // idle and lent
    std::uint32_t mBlockCeiling = 0;

    std::mutex mRequestMutex;
    std::condition_variable mRequested, mEnded;
    bool mHasRequest = false;
    std::atomic<bool> mIsRunning{false};
    bool mHasServiceEnded = true;
    std::shared_ptr<vidavad::threads::AsyncExecutor> mCacheThread;

    Counter mNonAggressiveRequests{0}, mAggressiveRequests{0}, mAggressiveFreeings{0};
    Counter mReads{0}, mWrites{0}, mUnexpectedReads{0};
    boost::signals2::signal<void()> mOverload;
};

}  // namespace vtb::afs
