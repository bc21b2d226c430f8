#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <vector>

namespace vtb {

/// What one control did during automation passes: where touches begin and end, and the values in between.
///
/// The render side writes it and the control side takes finished passes out, without a lock. The render side never
/// allocates: before every change that it may have to record, the control side puts a spare block of memory aside.
class AutomationRecording {
public:
    struct Point {
        float value;  ///< normalized
        std::int64_t position;
    };
    struct Touch {
        std::int64_t start = 0;
        std::int64_t end = 0;
        bool open = true;           ///< still held when the pass ended; its end is the last point then
        std::vector<Point> points;  ///< a run of equal values is kept as its first and last point
    };
    struct Pass {
        std::vector<Touch> touches;
        float endValue = 0.0f;  ///< the control's value when the pass ended
    };

    AutomationRecording() = default;
    ~AutomationRecording();
    AutomationRecording(const AutomationRecording&) = delete;
    AutomationRecording& operator=(const AutomationRecording&) = delete;

    // Control side
    /// Begins anew. inGlideBlocks: points that can come without a further change by the user. Only while the render
    /// side does not use the control, or is not recorded yet.
    void Start(std::size_t inGlideBlocks);
    void Release();
    bool IsStarted() const { return mStarted; }
    /// Puts memory aside for what comes next.
    void EnsureRoom();
    /// The passes that have ended, oldest first. One thread at a time.
    std::vector<Pass> TakeEndedPasses();

    // Render side, or the control side after the last block
    void AddToTouchPattern(std::int64_t inPosition);  ///< begins and ends touches by turns
    void AddToWriteCache(float inValue, std::int64_t inPosition);
    /// False when nothing was recorded.
    bool EndPass(float inEndValue);
    void DropPass();

private:
    enum class Kind : std::uint32_t { kTouch, kValue, kPassEnd, kPassDropped };
    struct Event {
        std::int64_t position;
        float value;
        Kind kind;
    };
    struct Block {
        explicit Block(std::size_t inLength) : events(inLength) {}
        std::vector<Event> events;
        std::atomic<std::size_t> count{0};
        std::atomic<Block*> next{nullptr};
    };

    void Append(const Event& inEvent);
    void CloseRun();
    void Read(const Event& inEvent, std::vector<Pass>& ioPasses);

    std::atomic<bool> mStarted{false};
    std::size_t mBlockLength = 0;
    std::atomic<Block*> mSpare{nullptr};  ///< made by the control side, taken by the render side

    // Control side
    Block* mReading = nullptr;  ///< the oldest block that is left
    std::size_t mRead = 0;      ///< events taken out of it
    Pass mPass;                 ///< being put together

    // Render side
    Block* mWriting = nullptr;
    bool mPassHasEvents = false;
    bool mRunOpen = false;  ///< the last value may go on
    Point mRun{};           ///< its newest point
    std::int64_t mRunStart = 0;
};

}  // namespace vtb
