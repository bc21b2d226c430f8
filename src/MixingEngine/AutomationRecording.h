#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

namespace vtb {

/// What one control did during automation passes: where touches begin and end, and the value in between.
///
/// The render side writes it and the control side takes finished passes out, without a lock. The render side never
/// allocates: the control side puts a spare block of memory aside before every change that the render side may record.
class AutomationRecording {
public:
    struct Point {
        float value;  ///< normalized
        std::int64_t position;
    };
    struct Pass {
        std::vector<std::int64_t> touchPattern;  ///< start and end of each touch; the last one may still be open
        std::vector<Point> writeCache;           ///< a run of equal values is kept as its first and last point
        std::int64_t end = 0;                    ///< where the pass stopped or jumped away
        float endValue = 0.0f;                   ///< the control's value there
    };

    AutomationRecording();
    ~AutomationRecording();
    AutomationRecording(const AutomationRecording&) = delete;
    AutomationRecording& operator=(const AutomationRecording&) = delete;

    /// Forgets everything and makes room. inGlideBlocks: points that can come without a new change by the user. Control
    /// side, while nothing is rendered.
    void Start(std::size_t inGlideBlocks);
    void Release();
    /// Puts memory aside for the changes to come. Control side, any time.
    void EnsureRoom();
    /// Takes out the passes that have ended, oldest first. Control side, one thread at a time.
    std::vector<Pass> TakeEndedPasses();

    // Render side, or the control side while nothing is rendered.
    void AddToTouchPattern(std::int64_t inPosition);
    void AddToWriteCache(float inValue, std::int64_t inPosition);
    void EndPass(std::int64_t inEnd, float inEndValue);
    /// Throws away what this pass has recorded.
    void DropPass();

private:
    enum class Kind : std::uint32_t { kTouch, kValue, kPassEnd, kPassDropped };
    struct Event {
        std::int64_t position;
        float value;
        Kind kind;
    };
    struct Block;

    void Append(Event inEvent);
    void CloseRun();

    std::atomic<bool> mStarted{false};
    std::atomic<std::size_t> mBlockLength{0};
    std::atomic<Block*> mSpare{nullptr};  ///< made by the control side, taken by the render side
    std::unique_ptr<Block> mFirst;        ///< oldest block not yet read to its end; the blocks own their successors
    std::size_t mRead = 0;                ///< events taken out of mFirst
    Pass mReading;                        ///< the pass being put together by TakeEndedPasses

    Block* mWriting = nullptr;
    bool mRunOpen = false;  ///< the last value may go on
    Point mRun{};           ///< its newest point
    std::int64_t mRunStart = 0;
};

}  // namespace vtb
