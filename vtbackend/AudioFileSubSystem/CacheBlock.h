#pragma once

#include "vtbackend/AudioFileSubSystem/AudioFileTypes.h"
#include "vtbackend/core/FairSharedMutex.h"
#include "vtbackend/layers/vidavad/RefCounting.h"

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <cstring>
#include <memory>
#include <mutex>
#include <shared_mutex>
#include <utility>

namespace vtb::afs {

class AudioFileSource;

/// One block of a source in memory. It is in at most one cache; idle ones lie in the pool of the cache manager.
///
/// Any number of threads read it at a time. Whoever changes the bytes keeps them out, and comes before those who ask
/// later, so that a recording never waits for a row of readers. A write to the disk is one more reader: a copy of the
/// bytes goes there, and a block that changes meanwhile stays dirty.
///
/// Place, dirty mark and use count can be asked without a lock. Only the cache that holds the block raises the use
/// count from 0, under its own lock; a block in use is neither reused nor dropped, and only a flush that was asked for
/// writes it back.
class CacheBlock : public vidavad::utility::RefCountedObject {
public:
    enum class Meanwhile { kMayChange, kStays };  // while it is written

    explicit CacheBlock(std::uint32_t inSize);
    ~CacheBlock() override;

    void ReadData(void* outBytes, std::uint32_t inOffset, std::uint32_t inCount) const;
    void WriteData(const void* inBytes, std::uint32_t inOffset, std::uint32_t inCount) {
        ChangeInPlace(inOffset, inCount, [&](unsigned char* outData) { std::memcpy(outData, inBytes, inCount); });
    }
    void FillData(unsigned char inValue, std::uint32_t inOffset, std::uint32_t inCount) {
        ChangeInPlace(inOffset, inCount, [&](unsigned char* outData) { std::memset(outData, inValue, inCount); });
    }
    void ZeroData(std::uint32_t inOffset, std::uint32_t inCount) { FillData(0, inOffset, inCount); }
    void ZeroData() { ZeroData(0, mSize); }
    /// Calls inRead with the whole buffer, which nobody changes meanwhile.
    template <class Read>
    void ReadInPlace(const Read& inRead) const {
        const std::shared_lock lock(mDataMutex);
        inRead(mData.get());
    }
    /// Calls inChange with the place of these bytes, which nobody else touches meanwhile.
    template <class Change>
    void ChangeInPlace(std::uint32_t inOffset, std::uint32_t inCount, const Change& inChange) {
        const std::lock_guard lock(mDataMutex);
        if (IsComing()) ZeroAllBut(inOffset, inCount);
        inChange(mData.get() + inOffset);
        if (IsComing()) EndFilling(Content::kThere);
    }

    std::uint32_t GetSize() const { return mSize; }
    AudioPlace GetPlace() const { return mPlace; }
    std::uint32_t GetSourceIndex() const { return GetPlace().source; }
    std::uint32_t GetBlockNumber() const { return GetPlace().block; }
    bool Holds(const AudioPlace& inPlace) const { return GetPlace() == inPlace && mContent != Content::kMissing; }
    bool IsDirty() const { return mUnwrittenChange != kNone; }
    void SetDirty(bool inIsDirty);
    bool IsInUse() const { return mUseCount > 0; }
    /// The last write failed; the bytes are still only here.
    bool HasFailedWrite() const { return mHasFailedWrite && IsDirty(); }

    /// Gives a clean, idle block its place in a source. Others may find it from then on, and wait until whoever did
    /// this has filled it.
    void Assign(boost::intrusive_ptr<AudioFileSource> inSource, const AudioPlace& inPlace);
    /// Ends the wait. False when the source did not deliver: the block then holds nothing, and is nobody's.
    bool LoadBlockFromDisk();
    /// The same, if nobody has to wait for it. False: it is still to be filled.
    bool LoadBlockFromMemory();
    /// Instead of that, the first change may replace all of it, and then ends the wait. For who lets go of the block
    /// without a change.
    void EndReplacing() {
        if (IsComing()) ZeroData();
    }
    /// False when it could not be filled, or the caller has no more patience with the drive.
    bool WaitUntilFilled() const;
    bool IsComing() const { return mContent == Content::kComing; }
    /// Clears the dirty mark only when the source took the block.
    bool WriteBlockToDisk(Meanwhile inMeanwhile = Meanwhile::kMayChange);
    /// Its bytes live elsewhere, or are of no use any more. True when nobody writes them by now.
    bool Forget();
    const boost::intrusive_ptr<AudioFileSource>& GetSource() const { return mSource; }  // while it is used

    void BeginUse() { ++mUseCount; }
    void EndUse() { --mUseCount; }
    /// The same as a scope that can be handed on.
    class Use {
    public:
        explicit Use(boost::intrusive_ptr<CacheBlock> inBlock) : mBlock(std::move(inBlock)) { mBlock->BeginUse(); }
        Use(Use&&) = default;
        Use& operator=(Use&& ioOther) noexcept {
            mBlock.swap(ioOther.mBlock);
            return *this;
        }
        ~Use() {
            if (mBlock) mBlock->EndUse();
        }
        CacheBlock* operator->() const { return mBlock.get(); }
        CacheBlock& operator*() const { return *mBlock; }

    private:
        boost::intrusive_ptr<CacheBlock> mBlock;
    };

private:
    static constexpr std::uint32_t kNone = 0;
    enum class Content : int { kComing, kThere, kMissing };

    void EndFilling(Content inContent);
    bool Load();
    bool Write(Meanwhile inMeanwhile);
    void ZeroAllBut(std::uint32_t inOffset, std::uint32_t inCount);

    const std::uint32_t mSize;
    const std::unique_ptr<unsigned char[]> mData;
    mutable FairSharedMutex mDataMutex;  // guards mData, but for whoever fills it
    std::atomic<Content> mContent{Content::kMissing};
    mutable std::mutex mFillMutex;
    mutable std::condition_variable mFilled;
    boost::intrusive_ptr<AudioFileSource> mSource;  // as the place, set while nobody else uses the block
    std::atomic<AudioPlace> mPlace{AudioPlace()};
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

    CacheBlockAccessor(boost::intrusive_ptr<CacheBlock> inBlock, ReleaseFunction inRelease)
        : mBlock(std::move(inBlock)), mRelease(inRelease) {}
    ~CacheBlockAccessor() override { Release(); }
    CacheBlockAccessor(const CacheBlockAccessor&) = delete;
    CacheBlockAccessor& operator=(const CacheBlockAccessor&) = delete;

    CacheBlock* operator->() const { return mBlock.get(); }
    CacheBlock& operator*() const { return *mBlock; }
    const boost::intrusive_ptr<CacheBlock>& GetBlock() const { return mBlock; }
    /// Now instead of at the end, for callers that need the answer.
    bool Release();

private:
    boost::intrusive_ptr<CacheBlock> mBlock;  // null once it is released
    const ReleaseFunction mRelease;
};

}  // namespace vtb::afs
