#pragma once

#include <algorithm>
#include <cstdint>

namespace vtb {

/// The part of the timeline that a run goes through. Content is read ahead of what is heard: in playback it goes on at
/// the loop's start behind the end, and blocks end there. A region that is rendered offline is followed by what lies
/// behind it.
struct PlayRange {
    std::int64_t end = 0, loopBackTo = 0;
    bool isPlayback = false;

    bool Loops() const { return isPlayback && end > loopBackTo; }
    std::int64_t GetLoopLength() const { return end - loopBackTo; }
    /// Where the run is at a position that may lie behind the end.
    std::int64_t Wrap(std::int64_t inPosition) const {
        if (!isPlayback || inPosition < end) return inPosition;
        return Loops() ? loopBackTo + (inPosition - loopBackTo) % GetLoopLength() : end;
    }
    /// How much of a block from there on comes before the end.
    std::int64_t CutBlock(std::int64_t inPosition, std::int64_t inCount) const {
        return isPlayback && inPosition < end ? std::min(end - inPosition, inCount) : inCount;
    }
};

}  // namespace vtb
