#pragma once

#include <algorithm>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <limits>
#include <vector>

namespace vtb {

/// A ring of readings, each for a stretch of the timeline. The render side writes slot after slot, one reader looks up
/// the slot of a position; neither waits. Slots are known by numbers that only rise, so that a read which meets a reset
/// cannot bring an old one back. A slot counts when the next has become the write slot.
template <class Reading>
class MeterHistory {
public:
    struct Slot {
        std::atomic<std::int64_t> start{0}, end{0};  ///< on the timeline
        Reading reading{};
    };
    static constexpr std::int64_t kNone = -1;
    static constexpr std::int64_t kFewestSlots = 1024;

    /// For so many samples, with one slot for each stretch of them. Not while anybody reads or writes. Gives the slots,
    /// whose readings may want memory.
    std::vector<Slot>& Resize(std::int64_t inLength, std::int64_t inStretch) {
        const std::int64_t slots = std::max((inLength - 1 + inStretch) / inStretch, kFewestSlots);
        mSlots = std::vector<Slot>(static_cast<std::size_t>(slots));
        Reset();
        return mSlots;
    }
    void Reset() { mFirst = mWriteSlot.load(); }

    // Render side
    Slot& GetWriteSlot() { return mSlots[GetIndex(mWriteSlot.load(std::memory_order_relaxed))]; }
    /// Stamps the write slot and publishes it.
    void FinishSlot(std::int64_t inStart, std::int64_t inEnd) {
        Slot& slot = GetWriteSlot();
        slot.start.store(inStart, std::memory_order_relaxed);
        slot.end.store(inEnd, std::memory_order_relaxed);
        mWriteSlot.store(mWriteSlot.load(std::memory_order_relaxed) + 1, std::memory_order_release);
    }

    // Reader
    /// The slot that holds a position, else the one that starts nearest to it; kNone when there is none. Looks back
    /// from the newest slot to the one read last.
    std::int64_t Find(std::int64_t inPosition) const {
        std::int64_t nearest = kNone;
        std::int64_t smallest = std::numeric_limits<std::int64_t>::max();
        const std::int64_t end = mWriteSlot.load(std::memory_order_acquire);
        const std::int64_t first = std::max(GetOldest(), mLastRead);
        for (std::int64_t number = end - 1; number >= first; --number) {
            const Slot& slot = At(number);
            const std::int64_t start = slot.start;
            if (start <= inPosition && inPosition < slot.end) return number;
            const std::int64_t distance = std::abs(inPosition - start);
            if (distance < smallest) {
                smallest = distance;
                nearest = number;
            }
        }
        return nearest;
    }
    const Slot& At(std::int64_t inNumber) const { return mSlots[GetIndex(inNumber)]; }
    /// The oldest slot since the last reset that is not being written over.
    std::int64_t GetOldest() const {
        return std::max(mWriteSlot - static_cast<std::int64_t>(mSlots.size()) + 1, mFirst.load());
    }
    std::int64_t GetLastRead() const { return mLastRead; }
    void SetLastRead(std::int64_t inNumber) { mLastRead = inNumber; }

private:
    std::size_t GetIndex(std::int64_t inNumber) const { return static_cast<std::size_t>(inNumber) % mSlots.size(); }

    std::vector<Slot> mSlots;
    std::atomic<std::int64_t> mWriteSlot{0};
    std::atomic<std::int64_t> mFirst{0};  // since the last reset
    std::int64_t mLastRead = kNone;       // the reader's
};

}  // namespace vtb
