#pragma once

#include "vtbackend/layers/vidavad/RefCounting.h"
#include "vtbackend/layers/vtc/Keyframes.h"

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <deque>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

namespace vtb {

/// What one control did during automation passes: the touches, with the values in between.
///
/// The render side writes events and the control side takes finished passes out, without a lock between them. The
/// render side never allocates: before every change by the user, the control side puts room aside for what follows.
///
///   value, value, … glide, end of the touch, value, … end of the pass
///
/// The first value behind an end begins a touch. A stretch of equal values has its ends only, and a glide back to the
/// envelope is one event, so what the user does not move takes no room.
class AutomationRecording : public vidavad::utility::RefCountedObject {
public:
    using Point = vtc::KeyframeBase<float>;  ///< held: until the next one; else a straight line leads to it
    struct Touch {
        std::deque<Point> points;  ///< in the order of the timeline; at least one
        std::int64_t end = 0;      ///< no point lies behind it
        bool open = true;          ///< still held when the pass ended
    };
    struct Pass {
        std::vector<Touch> touches;
        std::int64_t step = 0;  ///< samples between two updates
    };

    AutomationRecording();
    ~AutomationRecording() override;
    AutomationRecording(const AutomationRecording&) = delete;
    AutomationRecording& operator=(const AutomationRecording&) = delete;

    // Control side
    /// Forgets everything. Only while the render side does not use the control.
    void Reset();
    /// Makes room for what the next change by the user brings, until he has let go and the pass has ended.
    void EnsureRoom();
    /// Held around TakeEndedPass and the use of its result, so that passes are merged in their order.
    std::unique_lock<std::mutex> LockPasses() { return std::unique_lock(mPassMutex); }
    /// The oldest pass that has ended. The envelope is what glides lead back to.
    std::optional<Pass> TakeEndedPass(const vtc::KeyframeContainer& inEnvelope);

    // Render side, or the control side after the last block
    void AddValue(float inValue, std::int64_t inPosition);
    /// The control is on its way back from the last value. inWeight: that value's share, 1 to 0.
    void AddGlide(float inWeight, std::int64_t inPosition);
    void EndTouch(std::int64_t inPosition);  ///< nothing when there is none
    /// False when nothing was recorded.
    bool EndPass(std::int64_t inStep);

private:
    enum class Kind : std::uint32_t { kValue, kGlide, kTouchEnd, kPassEnd };
    struct Event {
        std::int64_t position;  // of a pass's end the samples between two updates
        float value;            // of a glide the weight that is left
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
    const Event* ReadEvent();
    void AddToPass(const Event& inEvent, const vtc::KeyframeContainer& inEnvelope);

    std::atomic<Block*> mSpare{nullptr};  ///< made by the control side, taken by the render side

    // Control side
    std::atomic<std::size_t> mNextLength;
    std::mutex mPassMutex;            ///< guards the three below; never taken by the render side
    std::unique_ptr<Block> mReading;  ///< the oldest block that is left; those behind it are reached through it
    std::size_t mRead = 0;            ///< events taken out of it
    Pass mPass;                       ///< being put together

    // Render side
    Block* mWriting;
    bool mPassHasEvents = false;
    bool mTouchOpen = false;
    std::optional<Event> mRun;  ///< the last value or glide, which may go on
    bool mRunGrew = false;      ///< its end is still to be recorded
};

}  // namespace vtb
