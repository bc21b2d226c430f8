#pragma once

#include "vtbackend/layers/vidavad/RefCounting.h"
#include "vtbackend/MixingEngine/components/RenderRun.h"

#include <atomic>
#include <cstdint>

namespace vtb {

/// Automation is written in passes: each is what is heard without a break, in one direction.
///
/// A graph has one of these, and tells it of every block before it renders any of it, heard or not. Whatever is moved
/// for the block looks here first, so nothing that lies behind a break is written as if it had followed what came
/// before.
class AutomationPass : public vidavad::utility::RefCountedObject {
public:
    /// A run begins, of which nothing has been heard. Offline nobody has a hand on the controls: they follow what has
    /// been written, whatever the mode is. Control side, while nobody renders.
    void Start(bool inIsOffline) {
        mIsHeard = false;
        mIsOffline = inIsOffline;
    }

    // Render side
    /// Somebody looks for a place, and changes nothing on his way.
    void SetIsScrubbing(bool inIs) { mIsScrubbing = inIs; }
    void MoveTo(const TimelineBlock& inBlock, bool inIsHeard) {
        const bool isHeard = inIsHeard && !mIsScrubbing && !mIsOffline;
        const std::int64_t first = inBlock.isReverse ? inBlock.GetEnd() : inBlock.position;
        const bool goesOn = isHeard && first == mNext && inBlock.isReverse == mIsReverse;
        if (mIsHeard && !goesOn) ++mEndedCount;
        mIsHeard = isHeard;
        mIsReverse = inBlock.isReverse;
        mNext = inBlock.isReverse ? inBlock.position : inBlock.GetEnd();
    }

    // Either side
    bool IsOffline() const { return mIsOffline; }
    bool IsHeard() const { return mIsHeard; }  ///< else nothing is written
    std::uint32_t GetEndedCount() const { return mEndedCount; }

private:
    std::atomic<bool> mIsHeard{false};
    std::atomic<std::uint32_t> mEndedCount{0};
    bool mIsOffline = false;
    bool mIsScrubbing = false, mIsReverse = false;
    std::int64_t mNext = 0;  ///< where it goes on
};

}  // namespace vtb
