#pragma once

#include "vtbackend/layers/vidavad/RefCounting.h"
#include "vtbackend/layers/zedevirav/PlayOrder.h"

#include <cstdint>

namespace vtb {

/// Samples of the timeline that are rendered together, backwards from the last one to the first.
struct TimelineBlock {
    std::int64_t position, count;
    bool isReverse = false;
    std::int64_t leadIn = 0;  ///< samples from its first one to where playback begins, which fill delay lines

    std::int64_t GetEnd() const { return position + count; }
    /// Goes on for so much longer.
    TimelineBlock Prolong(std::int64_t inCount) const {
        return {isReverse ? position - inCount : position, count + inCount, isReverse, leadIn};
    }
    /// Where a piece stands that is heard after so many samples, until the whole block is turned round.
    std::int64_t GetOffset(std::int64_t inDone, const TimelineBlock& inPiece) const {
        return isReverse ? count - inDone - inPiece.count : inDone;
    }
    bool Meets(std::int64_t inStart, std::int64_t inEnd) const { return inStart < GetEnd() && inEnd > position; }
};

/// What a render graph renders, and how. All its parts read the same record, so that whoever joins a run knows the
/// whole of it.
///
/// A value: it never changes once the render side has it, which gets a new one between two blocks.
struct RenderRun : vidavad::utility::RefCountedObject {
    static constexpr std::int64_t kFarAway = std::int64_t{1} << 61;  ///< where playback never gets, on either side

    using PlayOrder = zedevirav::PlayOrder;
    struct Range {
        std::int64_t start = 0, end = 0;  ///< equal: none

        bool IsEmpty() const { return start == end; }
        bool Holds(std::int64_t inPosition) const { return inPosition >= start && inPosition < end; }
    };

    std::int64_t blockSize = 4;     ///< the longest
    bool rendersAutomation = true;  ///< all of it, or only what is in read mode
    bool onlyWhenReading = false;
    bool monitorsInputOnly = false;  ///< nothing plays, but the input is heard
    bool bypassesEffects = false;    ///< they take no time then
    Range punch;                     ///< where armed tracks record
    Range processing{-1, -1};        ///< where effects are heard that respect it

    /// Behind its end the timeline goes on as it lies: that is what effects look ahead to.
    void SetOrder(const PlayOrder& inOrder);
    float GetSpeed() const { return mSpeed; }  ///< negative: backwards
    bool Loops() const { return mForwards.Loops(); }
    // Of the loop, or else of what is played
    std::int64_t GetEnd() const { return mEnd; }
    std::int64_t GetLoopBackTo() const { return mLoopBackTo; }

    /// Graphs read ahead by as much as their effects are late. Calls the function for what is heard so many samples
    /// after a block, piece by piece: with the number of samples before the piece, and where it lies on the timeline.
    template <class Function>  // void (std::int64_t inDone, const TimelineBlock& inPiece)
    void ForEachPiece(const TimelineBlock& inBlock, std::int64_t inLead, Function inFunction) const {
        Reader reader(inBlock.isReverse ? mBackwards : mForwards, inBlock, inLead);
        for (std::int64_t done = 0; done < inBlock.count;) {
            const TimelineBlock piece = reader.Read(inBlock.count - done);
            inFunction(done, piece);
            done += piece.count;
        }
    }
    /// Calls the function for everything that is heard during a block, however often, at least once.
    template <class Function>  // void (const TimelineBlock& inPiece)
    void ForEachPlace(const TimelineBlock& inBlock, Function inFunction) const {
        const PlayOrder& order = inBlock.isReverse ? mBackwards : mForwards;
        // Behind a lead-in and the rest of a pass, the third piece is the whole of a loop.
        const bool isPlainLoop = order.Loops() && order.regions.empty();
        Reader reader(order, inBlock, 0);
        std::int64_t left = inBlock.count;
        for (int i = 0; left > 0 && !(isPlainLoop && i == 3); ++i) {
            const TimelineBlock piece = reader.Read(left);
            inFunction(piece);
            left -= piece.count;
        }
    }
    /// The first block of the lead-in to a position: of so many samples that lie before it, whatever the order is.
    TimelineBlock GetBlockBefore(std::int64_t inPosition, std::int64_t inCount) const;
    /// Where the first piece lies that is heard so many samples after a block.
    std::int64_t GetPosition(const TimelineBlock& inBlock, std::int64_t inLead) const;

private:
    class Reader {
    public:
        Reader(const PlayOrder& inOrder, const TimelineBlock& inBlock, std::int64_t inLead);
        TimelineBlock Read(std::int64_t inMost);

    private:
        const PlayOrder& mOrder;
        const bool mIsReverse;
        PlayOrder::Place mPlace;
        std::int64_t mLeadIn = 0;  ///< what is left of it, up to the place
        bool mIsBehindEnd = false;
    };

    float mSpeed = 1.0f;
    std::int64_t mEnd = 0, mLoopBackTo = 0;
    PlayOrder mForwards, mBackwards{.speed = -1.0f};
};

}  // namespace vtb
