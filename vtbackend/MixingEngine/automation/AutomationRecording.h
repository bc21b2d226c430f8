#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

namespace vtb {

/// What one control did during automation passes: where touches begin and end, and the values in between.
///
/// The render side writes it and the control side takes finished passes out, without a lock. The render side never
/// allocates: before every change that it may have to record, the control side puts a spare block of memory aside.
class AutomationRecording {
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

public:
    /// One touch. Its points stay where the render side has put them.
    class Touch {
    public:
        explicit Touch(std::int64_t inStart) : start(inStart), end(inStart) {}

        std::int64_t start;
        std::int64_t end;  ///< no point lies behind it, though scrubbing can carry them backwards
        bool open = true;  ///< still held when the pass ended
        std::size_t pointCount = 0;
        float lastValue = 0.0f;

        /// Calls inFunction(value, position). Of a run of equal values only the first and the last point are there.
        template <class Function>
        void ForEachPoint(Function inFunction) const {
            for (const Part& part : mParts)
                for (std::size_t i = part.first; i < part.end; ++i)
                    inFunction(part.block->events[i].value, part.block->events[i].position);
        }

    private:
        friend class AutomationRecording;
        struct Part {
            std::shared_ptr<const Block> block;
            std::size_t first, end;
        };
        void AddPoint(const std::shared_ptr<const Block>& inBlock, std::size_t inIndex);

        std::vector<Part> mParts;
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
    void Append(const Event& inEvent);
    void CloseRun();
    void ReadEvent(std::vector<Pass>& ioPasses);

    std::atomic<bool> mStarted{false};
    std::size_t mBlockLength = 0;
    std::atomic<Block*> mSpare{nullptr};  ///< made by the control side, taken by the render side

    // Control side
    std::shared_ptr<Block> mReading;  ///< the oldest block that is left; those behind it are reached through it
    std::size_t mRead = 0;            ///< events taken out of it
    Pass mPass;                       ///< being put together

    // Render side
    Block* mWriting = nullptr;
    bool mPassHasEvents = false;
    bool mRunOpen = false;  ///< the last value may go on
    float mRunValue = 0.0f;
    std::int64_t mRunStart = 0, mRunEnd = 0;
};

}  // namespace vtb
