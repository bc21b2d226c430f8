#pragma once

#include "vtbackend/layers/zedevirav/Prefetch.h"
#include "vtbackend/layers/zedevirav/ReadingPlan.h"
#include "vtbackend/layers/zedevirav/ReadingThreads.h"

#include <algorithm>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <limits>
#include <memory>
#include <utility>
#include <vector>

namespace zedevirav {

/// Keeps at hand what is heard next of one source: it compares the frames that the plan wants with those that it holds,
/// gives back what nobody wants, and reads what is missing, the nearest first. So it needs to know nothing of jumps,
/// loops or edits.
///
/// Each frame that it holds has a slot. Who renders counts itself in while it reads from a slot; a frame is only given
/// back while nobody is counted in.
template <class T>
class PrefetchReader final : public ReadingThreads::Reader {
    struct Slot;

public:
    explicit PrefetchReader(std::unique_ptr<PrefetchSource<T>> inSource);
    ~PrefetchReader() override;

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

    // ---- Control side
    /// Once, before anybody reads.
    void SetPlan(const std::shared_ptr<ReadingPlan>& inPlan);
    PrefetchSource<T>* GetSource() const { return mSource.get(); }
    /// Where on the timeline its media lies; everywhere at first. Once a stream reads with it, through the stream's
    /// StreamReading, which finds it by its place.
    void SetSpan(std::int64_t inStart, std::int64_t inEnd);
    std::int64_t GetSpanStart() const { return mSpanStart; }
    std::int64_t GetSpanEnd() const { return mSpanEnd; }
    /// Nobody needs it any more.
    void Retire();

    // ---- Any thread, the render side too. Asking changes nothing.
    Pin GetFrame(std::int64_t inNumber) const;
    /// Whether everything that the source can give for this frame is here, as it is now.
    bool HasFrame(std::int64_t inNumber) const;
    /// Whether there is all that rendering the next samples from a place on takes.
    bool HasMedia(const PlayOrder& inOrder, const PlayOrder::Place& inPlace, std::int64_t inCount) const;
    bool IsReady() const;  ///< whether the source counts as ready to play
    bool HasNews() const;  ///< whether it has not yet looked at what is wanted now
    void Renew();          ///< its media has changed. The old is heard until the new is here.
    /// How far ahead of what is heard the audio is needed, beside what the source says itself.
    void SetInitialDelay(std::int64_t inSamples) { mInitialDelay = inSamples; }
    std::int64_t GetInitialDelay() const { return mInitialDelay; }
    std::int64_t GetSamplesPerFrame() const { return mSamplesPerFrame; }
    std::int64_t GetFrameCount() const { return static_cast<std::int64_t>(mSlots.size()); }
    /// The number of the frame that is read for this one and its neighbours.
    std::int64_t GetReadFrame(std::int64_t inNumber) const {
        return ToFrame(inNumber, mFramesPerRead) * mFramesPerRead;
    }

    // ---- Reading threads
    Result Serve() override;
    std::int64_t GetUrgency() const override;
    bool IsBehind() const override { return mMissing < mWanted.size() / 2; }
    std::uint64_t GetDrive() const override;
    void Close() override;

private:
    static constexpr std::int64_t kNone = std::numeric_limits<std::int64_t>::min();
    static constexpr std::int32_t kClosed = std::numeric_limits<std::int32_t>::min() / 2;

    struct Slot {
        std::atomic<std::int64_t> number{kNone};
        std::atomic<std::int32_t> users{kClosed};  ///< negative: the reading threads'
        std::atomic<std::uint64_t> revision{0};    ///< of the media, when it was read
        std::uint64_t attempt = 0;                 ///< the plan's, likewise
        bool wasRefused = false;                   ///< the source may have something for it later
        T frame{};
    };

    static bool TryPin(Slot& ioSlot, std::int64_t inNumber, Pin& outPin);
    std::uint64_t GetRevision() const { return mRevision + (mPlan ? mPlan->GetRevision() : 0); }
    std::int64_t GetLead() const { return std::max<std::int64_t>(mInitialDelay + mSourceLead - mPlan->GetLeadIn(), 0); }
    std::int64_t GetPlaybackFrame() const { return ToFrame(mPlan->GetPlace().position, mSamplesPerFrame); }

    bool MustLook() const;
    void Look();
    void CountPassed(const std::vector<std::int64_t>& inWantedBefore);
    std::vector<std::int64_t> GetWanted(const PlayOrder& inOrder, const PlayOrder::Place& inPlace) const;
    void GiveRange(const ReadingPlan::Orders& inOrders);
    void StartSource();
    void StopSource();
    bool DropOldPictures();
    Slot* Find(std::int64_t inNumber, bool inIsCurrent) const;
    void FindMissing();
    bool Read(std::int64_t inNumber);
    Slot* FindRoom();
    bool IsSourceReady();
    void Release(Slot& ioSlot);
    void ReleaseUnwanted();

    std::unique_ptr<PrefetchSource<T>> mSource;
    const std::int64_t mSamplesPerFrame;
    std::vector<std::unique_ptr<Slot>> mSlots;
    std::shared_ptr<ReadingPlan> mPlan;  ///< null: nothing is read
    std::atomic<std::int64_t> mSpanStart{kNone}, mSpanEnd{std::numeric_limits<std::int64_t>::max()};
    std::atomic<std::uint64_t> mRevision{0};
    std::atomic<std::int64_t> mInitialDelay{0};

    // The reading threads', one at a time
    std::vector<std::int64_t> mWanted;  ///< the nearest first
    std::size_t mMissing = 0;           ///< the place of the next one to read among them; behind all: none
    std::size_t mPassed = 0;            ///< so many pictures have passed since the last one was asked for
    // What others look at, too
    std::atomic<std::uint64_t> mSeenChanges{0}, mSeenRun{0};
    std::atomic<std::int64_t> mSeenFrame{kNone}, mSourceLead{0}, mFramesPerRead{1};
    std::atomic<bool> mIsStarted{false}, mIsReady{false}, mIsRetired{false};
};

extern template class PrefetchReader<AudioFrame*>;
extern template class PrefetchReader<VideoFrame*>;

}  // namespace zedevirav
