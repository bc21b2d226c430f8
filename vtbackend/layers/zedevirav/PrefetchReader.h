#pragma once

#include "vtbackend/layers/zedevirav/Prefetch.h"
#include "vtbackend/layers/zedevirav/PrefetchPlan.h"
#include "vtbackend/layers/zedevirav/ServiceThreads.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <limits>
#include <memory>
#include <utility>
#include <vector>

namespace zedevirav {

/// Keeps the next frames of one source at hand. The reading threads fetch them in playing order; the render side looks
/// them up by number and never waits.
///
/// Every frame has a slot. Who renders counts itself in while it reads from a slot; the reading threads take a frame
/// away only when nobody is counted in. Slots whose source had nothing for a number hold no frame: that is silence.
template <class T>
class PrefetchReader final : public ServiceThreads::Client {
    struct Slot;

public:
    PrefetchReader(StreamPrefetchQueue<T>& inQueue, PrefetchSource<T>& ioSource);
    ~PrefetchReader();
    PrefetchReader(const PrefetchReader&) = delete;
    PrefetchReader& operator=(const PrefetchReader&) = delete;

    /// A frame that stays where it is as long as this lives.
    class Pin {
    public:
        Pin() = default;
        explicit Pin(Slot& ioSlot) : mSlot(&ioSlot) {}
        Pin(Pin&& ioOther) noexcept : mSlot(std::exchange(ioOther.mSlot, nullptr)) {}
        Pin& operator=(Pin&& ioOther) noexcept {
            std::swap(mSlot, ioOther.mSlot);
            return *this;
        }
        ~Pin() {
            if (mSlot) mSlot->users.fetch_sub(1, std::memory_order_release);
        }
        explicit operator bool() const { return mSlot; }
        T GetFrame() const { return mSlot->frame; }  ///< null: silence

    private:
        Slot* mSlot = nullptr;
    };

    // ---- Any thread, the render side too
    /// Null: nothing is read. The plan must outlive the reader, or the next plan.
    void SetPlan(PrefetchPlan<T>* inPlan);
    Pin GetFrame(std::int64_t inNumber);
    /// Tells where reading stands: the first frame, in playing order, of the block that is being rendered.
    void SetReadingFrame(std::int64_t inNumber);
    /// Playback needs a frame that is not here. When it is not on its way either, reading goes on from there.
    void ReportMiss(std::int64_t inNumber);
    /// Whether everything that the source can give for this frame is here, as it is now.
    bool HasFrame(std::int64_t inNumber);
    void Restart();  ///< reads anew from where playback stands
    void Reread();   ///< the same, but what playback needs at once stays until it has been read
    void Clear();    ///< gives all frames back and goes on with the next
    /// How far ahead of playback a frame is needed.
    void SetInitialDelay(std::int64_t inSamples) { mInitialDelay = inSamples; }
    std::int64_t GetInitialDelay() const { return mInitialDelay; }
    std::int64_t GetLead() const { return mInitialDelay + mSourceLead; }
    std::int64_t GetSamplesPerFrame() const { return mSamplesPerFrame; }
    std::int64_t GetFrameCount() const { return static_cast<std::int64_t>(mSlots.size()); }
    std::int64_t ToFrame(std::int64_t inPosition) const;
    /// Whether the source counts as ready to play.
    bool IsReady() const;

    // ---- Client
    bool HasWork() const override;
    Result Serve() override;
    std::int64_t GetUrgency() const override { return mFramesAhead; }

private:
    using Orders = typename PrefetchPlan<T>::Orders;
    static constexpr std::int64_t kNone = std::numeric_limits<std::int64_t>::min();
    static constexpr std::int32_t kClosed = std::numeric_limits<std::int32_t>::min() / 2;

    struct Slot {
        std::atomic<std::int64_t> number{kNone};
        std::atomic<std::int32_t> users{kClosed};  ///< negative: the reading threads'
        std::atomic<bool> isStale{false};          ///< read before the media changed; plays until the new one is here
        T frame{};
    };
    using Slots = std::vector<Slot*>;

    /// The last frames that were missed where playback stands. The reading threads change it.
    class AskedFrames {
    public:
        AskedFrames() { Clear(); }
        bool Has(std::int64_t inNumber) const {
            return std::find(mNumbers.begin(), mNumbers.end(), inNumber) != mNumbers.end();
        }
        void Add(std::int64_t inNumber) {
            if (!Has(inNumber)) mNumbers[mNext++ % mNumbers.size()] = inNumber;
        }
        void Clear() {
            for (auto& number : mNumbers) number = kNone;
        }

    private:
        std::array<std::atomic<std::int64_t>, 4> mNumbers;  ///< a block needs no more
        std::size_t mNext = 0;
    };

    Pin TryPin(Slot& ioSlot, std::int64_t inNumber);
    void WithdrawMiss(std::int64_t inNumber);
    /// In this order, for a turn that begins takes note of its work after it has ceased to be idle.
    bool IsIdle() const { return !HasWork() && mIsIdle; }
    Slot* Find(std::int64_t inNumber, bool inStale) const;

    Result ServeOnce();
    void Follow(PrefetchPlan<T>& ioPlan);
    void GiveRange(const Orders& inBefore);
    void StartSource();
    void StopSource();
    std::int64_t GetReadingFrame() const;
    std::int64_t GetFrameBefore(std::int64_t inNumber) const;
    std::int64_t GetLoopedFrame(std::int64_t inPosition) const;
    void CatchUp(std::int64_t inMissed);
    Slots TakeAsked();
    void ContinueFrom(std::int64_t inNumber);
    void RereadFrom(std::int64_t inNumber);
    bool IsAhead(std::int64_t inNumber, std::int64_t inReading) const;
    void DropPassed(std::int64_t inReading);
    bool FollowsLoop() const;
    bool HoldsWholeLoop() const;
    void PassHeld();
    Result ReadNext();
    bool HasPassedOver(std::int64_t inBefore, std::int64_t inAfter) const;
    void Keep(std::int64_t inNumber, T inFrame);
    bool HasRoom() const { return mFresh.size() + mStale.size() + mLeaving.size() < mSlots.size(); }
    void TellReady(std::int64_t inMostFrames);
    bool TryRelease(Slot& ioSlot);
    void Release(Slots& ioSlots);
    void ReleaseAll();

    StreamPrefetchQueue<T>& mQueue;
    PrefetchSource<T>& mSource;
    const std::int64_t mSamplesPerFrame;
    std::vector<std::unique_ptr<Slot>> mSlots;

    // The reading threads', one at a time
    Slots mFresh, mStale;  ///< in the order in which they were read
    Slots mLeaving;        ///< no longer wanted, but somebody still uses them
    Orders mOrders;
    bool mIsStarted = false;

    // Shared
    std::atomic<PrefetchPlan<T>*> mPlan{nullptr};
    std::atomic<std::uint32_t> mFollowedVersion{0}, mFollowedRun{0};
    std::atomic<std::int64_t> mInitialDelay{0}, mSourceLead{0};
    std::atomic<std::int64_t> mReadingFrame{kNone}, mReadingPosition{kNone};  ///< what was read last, and when
    std::atomic<std::int64_t> mServedFrame{kNone}, mServedPlayback{kNone};    ///< where both stood when it was served
    std::atomic<std::int64_t> mMissed{kNone};
    AskedFrames mAsked;  ///< stay here while playback waits for them
    std::atomic<std::int64_t> mFramesAhead{0};
    std::atomic<std::uint32_t> mRestarts{0}, mServedRestarts{0};
    std::atomic<bool> mMustReread{false}, mMustClear{false}, mIsIdle{false};
};

extern template class PrefetchReader<AudioFrame*>;
extern template class PrefetchReader<VideoFrame*>;

}  // namespace zedevirav
