#pragma once

#include "vtbackend/layers/vidavad/RefCounting.h"

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>

namespace vtb::afs {

class AudioFileSource;

/// One block of a source in memory. It is in at most one cache; idle ones lie in the pool of the cache manager.
///
/// Its bytes may change while it is being written: a copy goes to the disk, and the block stays dirty.
///
/// Key, dirty mark and use count can be asked without a lock. Only the cache that holds the block raises the use count
/// from 0, under its own lock; a block in use is neither reused nor dropped, and only a flush that was asked for writes
/// it back.
class CacheBlock : public vidavad::utility::RefCountedObject {
public:
    explicit CacheBlock(std::uint32_t inSize);
    ~CacheBlock() override;

    void ReadData(void* outBytes, std::uint32_t inOffset, std::uint32_t inCount);
    void WriteData(const void* inBytes, std::uint32_t inOffset, std::uint32_t inCount);
    void FillData(unsigned char inValue, std::uint32_t inOffset, std::uint32_t inCount);
    void ZeroData(std::uint32_t inOffset, std::uint32_t inCount);
    void ZeroData();
    /// Calls inUse with the whole buffer, which nobody else touches meanwhile.
    template <class Use>
    void UseData(Use inUse) {
        const std::lock_guard lock(mDataMutex);
        inUse(mData.get());
    }

    std::uint32_t GetSize() const { return mSize; }
    std::uint32_t GetSourceIndex() const { return static_cast<std::uint32_t>(mKey.load() >> 32); }
    std::uint32_t GetBlockNumber() const { return static_cast<std::uint32_t>(mKey.load()); }
    bool IsBlock(std::uint32_t inBlockNumber, std::uint32_t inSourceIndex) const;
    bool IsDirty() const { return mUnwrittenChange != kNone; }
    void SetDirty(bool inIsDirty);
    bool IsInUse() const { return mUseCount > 0; }
    /// The last write failed; the bytes are still only here.
    bool HasFailedWrite() const { return mHasFailedWrite; }

    /// Gives a clean, idle block its place in a source.
    void Assign(boost::intrusive_ptr<AudioFileSource> inSource, std::uint32_t inBlockNumber,
                std::uint32_t inSourceIndex);
    /// False when the source did not deliver; the buffer then holds nothing of use.
    bool LoadBlockFromDisk();
    /// Clears the dirty mark only when the source took the block.
    bool WriteBlockToDisk();

    void BeginUse() { ++mUseCount; }
    void EndUse() { --mUseCount; }

private:
    static constexpr std::uint32_t kNone = 0;

    const std::uint32_t mSize;
    const std::unique_ptr<unsigned char[]> mData;
    std::recursive_mutex mDataMutex;                // guards mData
    boost::intrusive_ptr<AudioFileSource> mSource;  // as the key, set while nobody else uses the block
    std::atomic<std::uint64_t> mKey{0};             // source index, block number
    std::mutex mWriteMutex;  // one write at a time, so that older bytes never come last; before mDataMutex
    std::atomic<std::uint32_t> mChanges{0};
    std::atomic<std::uint32_t> mUnwrittenChange{kNone};  // the number of the last one that is not on disk
    std::atomic<bool> mHasFailedWrite{false};
    std::atomic<std::int32_t> mUseCount{0};
};

/// The handle through which a block travels. Releasing it gives the block back to where it came from.
class CacheBlockAccessor : public vidavad::utility::RefCountedObject {
public:
    /// False when the release had something to write and could not.
    using ReleaseFunction = bool (*)(const boost::intrusive_ptr<CacheBlock>&);

    CacheBlockAccessor(boost::intrusive_ptr<CacheBlock> inBlock, ReleaseFunction inRelease);
    ~CacheBlockAccessor() override;
    CacheBlockAccessor(const CacheBlockAccessor&) = delete;
    CacheBlockAccessor& operator=(const CacheBlockAccessor&) = delete;

    CacheBlock* operator->() const { return mBlock.get(); }
    CacheBlock& operator*() const { return *mBlock; }
    const boost::intrusive_ptr<CacheBlock>& GetBlock() const { return mBlock; }
    /// Now instead of at the end, for callers that need the answer.
    bool Release();

private:
    boost::intrusive_ptr<CacheBlock> mBlock;  // null once released
    const ReleaseFunction mRelease;
};

}  // namespace vtb::afs
