/// Hands values from one thread to another without locks.
#pragma once

#include <algorithm>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <utility>

namespace vtb {

/// A ring of a fixed number of slots. One thread writes and one reads; neither ever waits, and neither allocates unless
/// T does so when it is assigned.
template <class T>
class SingleReaderSingleWriterQueue {
public:
    explicit SingleReaderSingleWriterQueue(std::int32_t inCapacity) { SetCapacity(inCapacity); }
    virtual ~SingleReaderSingleWriterQueue() = default;
    SingleReaderSingleWriterQueue(const SingleReaderSingleWriterQueue&) = delete;
    SingleReaderSingleWriterQueue& operator=(const SingleReaderSingleWriterQueue&) = delete;

    /// Writer: false when the queue is full.
    bool Push(const T& inValue) {
        return PushInPlace([&](T& outSlot) { outSlot = inValue; });
    }

    /// Writer: inFill writes into the slot itself.
    template <class Fill>
    bool PushInPlace(Fill inFill) {
        if (GetCount() >= mCapacity) return false;
        inFill(mSlots[static_cast<std::size_t>(mWriteIndex)]);
        mWriteIndex = Next(mWriteIndex);
        mCount.fetch_add(1, std::memory_order_release);  // hands the slot to the reader
        return true;
    }

    /// Reader: false when the queue is empty.
    bool Pop(T& outValue) {
        if (GetCount() <= 0) return false;
        outValue = std::move(mSlots[static_cast<std::size_t>(mReadIndex)]);
        mReadIndex = Next(mReadIndex);
        mCount.fetch_sub(1, std::memory_order_release);  // hands the slot back to the writer
        return true;
    }

    std::int32_t GetCount() const { return mCount.load(std::memory_order_acquire); }
    std::int32_t GetCapacity() const { return mCapacity; }

    /// These two only while the other side is idle.
    void Clear() {
        mCount.store(0);
        mReadIndex = 0;
        mWriteIndex = 0;
        std::fill_n(mSlots.get(), mCapacity, T());
    }
    void SetCapacity(std::int32_t inCapacity) {
        mCapacity = std::max(inCapacity, 0);
        mSlots = std::make_unique<T[]>(static_cast<std::size_t>(mCapacity));
        Clear();
    }

private:
    std::int32_t Next(std::int32_t inIndex) const { return inIndex + 1 < mCapacity ? inIndex + 1 : 0; }

    std::int32_t mCapacity = 0;
    std::int32_t mWriteIndex = 0;  // the writer's
    std::int32_t mReadIndex = 0;   // the reader's
    std::atomic<std::int32_t> mCount{0};
    std::unique_ptr<T[]> mSlots;
};

}  // namespace vtb
