#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <limits>
#include <vector>

namespace vtb {

/// A ring of readings, each for a stretch of the timeline. The render side writes slot after slot, one reader looks up
/// the slot of a position; neither waits. A slot counts when the one behind it has become the write slot.
template <class Reading>
class MeterHistory {
public:
    struct Slot {
        std::atomic<std::int64_t> start{0}, end{0};  ///< on the timeline
        std::atomic<bool> valid{false};              ///< written since the last reset
        Reading reading{};
    };
    static constexpr std::int32_t kNone = -1;

    /// Not while anybody reads or writes.
    template <class Prepare>
    void Resize(std::size_t inSlots, Prepare inPrepareReading) {
        mSlots = std::vector<Slot>(inSlots);
        for (Slot& slot : mSlots) inPrepareReading(slot.reading);
        Reset();
    }
    void Reset() {
        for (Slot& slot : mSlots) slot.valid = false;
        mWriteSlot = 0;
        mLastRead = kNone;
    }

    // Render side
    Slot& GetWriteSlot() { return mSlots[static_cast<std::size_t>(mWriteSlot.load(std::memory_order_relaxed))]; }
    /// Stamps the write slot and publishes it.
    void FinishSlot(std::int64_t inStart, std::int64_t inEnd) {
        Slot& slot = GetWriteSlot();
        slot.start.store(inStart, std::memory_order_relaxed);
        slot.end.store(inEnd, std::memory_order_relaxed);
        slot.valid.store(true, std::memory_order_relaxed);
        mWriteSlot.store(GetNext(mWriteSlot.load(std::memory_order_relaxed)), std::memory_order_release);
    }

    // Reader
    /// The slot that holds a position, else the one that starts nearest to it; kNone when there is none. Looks back
    /// from the newest slot to the one read last.
    std::int32_t Find(std::int64_t inPosition) const {
        std::int32_t nearest = kNone;
        std::int64_t smallest = std::numeric_limits<std::int64_t>::max();
        std::int32_t index = mWriteSlot.load(std::memory_order_acquire);
        for (std::size_t visited = 0; visited < mSlots.size(); ++visited) {
            index = GetPrevious(index);
            const Slot& slot = At(index);
            const std::int64_t start = slot.start, end = slot.end;
            if (!slot.valid || start == end) break;
            if (start <= inPosition && inPosition < end) return index;
            const std::int64_t distance = std::abs(inPosition - start);
            if (distance < smallest) {
                smallest = distance;
                nearest = index;
            }
            if (index == mLastRead) break;
        }
        return nearest;
    }
    const Slot& At(std::int32_t inIndex) const { return mSlots[static_cast<std::size_t>(inIndex)]; }
    std::int32_t GetPrevious(std::int32_t inIndex) const { return (inIndex == 0 ? GetCount() : inIndex) - 1; }
    std::int32_t GetLastRead() const { return mLastRead; }
    void SetLastRead(std::int32_t inIndex) { mLastRead = inIndex; }

    std::int32_t GetCount() const { return static_cast<std::int32_t>(mSlots.size()); }

private:
    std::int32_t GetNext(std::int32_t inIndex) const { return inIndex + 1 == GetCount() ? 0 : inIndex + 1; }

    std::vector<Slot> mSlots;
    std::atomic<std::int32_t> mWriteSlot{0};
    std::atomic<std::int32_t> mLastRead{kNone};
};

}  // namespace vtb
