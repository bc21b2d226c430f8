#include "vtbackend/AudioFileSubSystem/CacheBlock.h"

#include "vtbackend/AudioFileSubSystem/AudioFileSource.h"
#include "vtbackend/AudioFileSubSystem/CacheManager.h"
#include "vtbackend/AudioFileSubSystem/Drive.h"
#include "vtbackend/layers/vidavad/Debug.h"
#include "vtbackend/layers/vidavad/Failures.h"

#include <cstring>
#include <exception>

namespace vtb::afs {

CacheBlock::CacheBlock(std::uint32_t inSize) : mSize(inSize), mData(new unsigned char[inSize]) {}

CacheBlock::~CacheBlock() = default;

void CacheBlock::ReadData(void* outBytes, std::uint32_t inOffset, std::uint32_t inCount) const {
    const std::shared_lock lock(mDataMutex);
    std::memcpy(outBytes, mData.get() + inOffset, inCount);
}

void CacheBlock::Assign(boost::intrusive_ptr<AudioFileSource> inSource, const AudioPlace& inPlace) {
    mSource = std::move(inSource);
    mContent = Content::kComing;
    mUnwrittenChange = kNone;
    mHasFailedWrite = false;
    mPlace = inPlace;
}

void CacheBlock::SetDirty(bool inIsDirty) {
    std::uint32_t change = kNone;
    while (inIsDirty && change == kNone) change = ++mChanges;
    mUnwrittenChange = change;
}

bool CacheBlock::LoadBlockFromMemory() {
    const bool isLoaded = mSource->ReadBlockFromMemory(GetBlockNumber(), mData.get());
    if (isLoaded) EndFilling(Content::kThere);
    return isLoaded;
}

/// Whoever has stopped waiting: the block stays in use until the drive lets go of it.
bool CacheBlock::LoadBlockFromDisk() {
    return mSource->GetDrive()->Ask(Drive::kReading, false, [use = Use(this)] { return use->Load(); });
}

bool CacheBlock::Load() {
    VIDAVAD_PROFILE_SCOPE("CacheBlock::LoadBlockFromDisk");
    ++CacheManager::GetInstance().GetCounterForNumReads();
    bool isLoaded = false;
    try {
        isLoaded = mSource->ReadBlock(GetBlockNumber(), mData.get()) == mSize;
    } catch (...) {  // a reader may be anybody's, and others wait for this block
    }
    EndFilling(isLoaded ? Content::kThere : Content::kMissing);
    return isLoaded;
}

/// What was there before is another file's.
void CacheBlock::ZeroAllBut(std::uint32_t inOffset, std::uint32_t inCount) {
    std::memset(mData.get(), 0, inOffset);
    std::memset(mData.get() + inOffset + inCount, 0, mSize - inOffset - inCount);
}

void CacheBlock::EndFilling(Content inContent) {
    const std::lock_guard lock(mFillMutex);
    mContent = inContent;
    mFilled.notify_all();
}

bool CacheBlock::WaitUntilFilled() const {
    if (IsComing()) {
        std::unique_lock lock(mFillMutex);
        const auto isFilled = [this] { return !IsComing(); };
        mSource->GetDrive()->WaitFor(Drive::kReading, lock, mFilled, isFilled, &mSource->GetReads());
    }
    return mContent == Content::kThere;
}

bool CacheBlock::WriteBlockToDisk(Meanwhile inMeanwhile) {
    return mSource && mSource->GetDrive()->Ask(Drive::kWriting, false,
                                               [use = Use(this), inMeanwhile] { return use->Write(inMeanwhile); });
}

bool CacheBlock::Write(Meanwhile inMeanwhile) {
    VIDAVAD_PROFILE_SCOPE("CacheBlock::WriteBlockToDisk");
    const std::lock_guard write(mWriteMutex);
    std::uint32_t change = mUnwrittenChange;  // before the bytes are copied: what comes later is written again
    if (change == kNone) return true;         // somebody else was faster, or it is of no use any more
    if (mSource->IsToCome()) return false;
    ++CacheManager::GetInstance().GetCounterForNumWrites();
    bool isWritten = false;
    try {
        std::unique_ptr<unsigned char[]> copy;  // so that nobody who changes the block waits for the disk
        if (inMeanwhile == Meanwhile::kMayChange) copy.reset(new unsigned char[mSize]);
        std::shared_lock data(mDataMutex);
        if (copy) {
            std::memcpy(copy.get(), mData.get(), mSize);
            data.unlock();
        }
        isWritten = mSource->WriteBlock(GetBlockNumber(), copy ? copy.get() : mData.get()) == mSize;
    } catch (const std::exception&) {
        vidavad::debug::TraceFailure("Audio could not be written");
    }
    if (isWritten) mUnwrittenChange.compare_exchange_strong(change, kNone);
    mHasFailedWrite = !isWritten;
    return isWritten;
}

bool CacheBlock::Forget() {
    return mSource->GetDrive()->Ask(Drive::kWriting, false, [use = Use(this)] {
        const std::lock_guard write(use->mWriteMutex);
        use->mUnwrittenChange = kNone;
        use->mHasFailedWrite = false;
        return true;
    });
}

bool CacheBlockAccessor::Release() {
    const boost::intrusive_ptr<CacheBlock> block = std::move(mBlock);
    return !block || !mRelease || mRelease(block);
}

}  // namespace vtb::afs
