#include "vtbackend/MixingEngine/components/RenderRun.h"

#include <algorithm>

namespace vtb {

void RenderRun::SetOrder(const PlayOrder& inOrder) {
    mSpeed = inOrder.speed;
    mEnd = inOrder.Loops() ? inOrder.loopEnd : inOrder.end;
    mLoopBackTo = inOrder.loopBack;
    mForwards = inOrder;
    mForwards.end = PlayOrder::kNoEnd;
    mForwards.stopsAtEnd = false;
    mForwards.speed = 1.0f;
    mBackwards = {.loopBack = inOrder.loopBack, .loopEnd = inOrder.loopEnd, .speed = -1.0f};
}

TimelineBlock RenderRun::GetBlockBefore(std::int64_t inPosition, std::int64_t inCount) const {
    const std::int64_t count = std::min(inCount, blockSize);
    const bool isReverse = mSpeed < 0.0f;
    return {isReverse ? inPosition + inCount - count : inPosition - inCount, count, isReverse};
}

std::int64_t RenderRun::GetPosition(const TimelineBlock& inBlock, std::int64_t inLead) const {
    return Reader(inBlock.isReverse ? mBackwards : mForwards, inBlock, inLead).Read(inBlock.count).position;
}

// What fills delay lines before the first block of a play list comes before all its regions.
RenderRun::Reader::Reader(const PlayOrder& inOrder, const TimelineBlock& inBlock, std::int64_t inLead)
    : mOrder(inOrder), mIsReverse(inBlock.isReverse) {
    const std::int64_t position = mIsReverse ? inBlock.GetEnd() : inBlock.position;
    const PlayOrder::Place place = mOrder.Find(position);
    const std::int64_t missing = mIsReverse ? 0 : std::max<std::int64_t>(place.position - position, 0);
    const std::int64_t lead = inLead - missing;
    if (missing > 0 && lead < 0) {
        mPlace = place;
        mBefore = -lead;
    } else {
        mPlace = lead >= 0 ? mOrder.Move(place, lead) : mOrder.Find(position + (mIsReverse ? -lead : lead));
    }
}

TimelineBlock RenderRun::Reader::Read(std::int64_t inMost) {
    if (mBefore > 0) {
        const std::int64_t count = std::min(mBefore, inMost);
        const TimelineBlock piece{mPlace.position - mBefore, count};
        mBefore -= count;
        return piece;
    }
    const PlayOrder::Piece piece = mIsBehindEnd ? PlayOrder::Piece() : mOrder.GetPiece(mPlace, inMost);
    if (piece.isHeard) {
        mPlace = piece.next;
        return {piece.start, piece.count, mIsReverse};
    }
    mIsBehindEnd = true;
    const std::int64_t start = mIsReverse ? mPlace.position - inMost : mPlace.position;
    mPlace.position = mIsReverse ? start : start + inMost;
    return {start, inMost, mIsReverse};
}

}  // namespace vtb
