#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

namespace zedevirav {

/// What was heard when: the map from the device's time to the timeline.
///
/// People play to what they hear, and that comes in a moment later. A run of playback writes down what it lets sound,
/// and nobody else knows; whoever takes input asks what was heard when it was played. Both do so within a cycle, or
/// between two, so there is no lock.
class HeardTimeline {
public:
    struct Piece {
        std::int64_t start = 0, end = 0;  ///< of the device's time, in samples
        std::int64_t position = 0;        ///< on the timeline
        bool isHeard = false;
        bool isInLoop = false;  ///< it began where playback moves about by itself

        std::int64_t GetPosition(std::int64_t inTime) const { return position + inTime - start; }
    };

    /// Another run begins, and nobody plays to what was heard before.
    void Clear() { mAdded = 0; }
    /// Playback pauses, however shortly.
    void Break() { mIsBroken = true; }
    /// Joins the piece before, unless there was a jump, a turn or a pause.
    void Add(std::int64_t inTime, std::int64_t inPosition, std::int64_t inCount, bool inIsInLoop);

    /// The piece in which a time lies, or the silence from there on.
    Piece Find(std::int64_t inTime) const;
    /// From what is heard until what is played to it comes in. The same for the whole run.
    std::int64_t GetDelay() const { return mDelay; }
    /// Whether something of what comes in from a time on may have been played to what was heard.
    bool IsAnswered(std::int64_t inTime) const { return mAdded > 0 && inTime < GetLast().end + mDelay; }

private:
    /// More than there are turns within the longest delay.
    static constexpr std::size_t kMost = 256;

    const Piece& GetLast() const { return mPieces[(mAdded - 1) % kMost]; }

    std::array<Piece, kMost> mPieces{};
    std::size_t mAdded = 0;
    bool mIsBroken = false;
    std::int64_t mDelay = 0;
};

}  // namespace zedevirav
