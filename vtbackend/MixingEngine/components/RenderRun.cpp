#include "vtbackend/MixingEngine/components/RenderRun.h"

#include <utility>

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
    return {isReverse ? inPosition + inCount - count : inPosition - inCount, count, isReverse, inCount};
}

std::int64_t RenderRun::GetPosition(const TimelineBlock& inBlock, std::int64_t inLead) const {
    return Reader(inBlock.isReverse ? mBackwards : mForwards, inBlock, inLead).Read(inBlock.count).position;
}

RenderRun::Reader::Reader(const PlayOrder& inOrder, const TimelineBlock& inBlock, std::int64_t inLead)
    : mOrder(inOrder), mIsReverse(inBlock.isReverse) {
    const std::int64_t start = mIsReverse ? inBlock.GetEnd() - inBlock.leadIn : inBlock.position + inBlock.leadIn;
    const std::int64_t lead = inLead - inBlock.leadIn;
    if (lead < 0 && inBlock.leadIn == 0) {  // it has been heard
        mPlace = mOrder.Find(mIsReverse ? start - lead : start + lead);
    } else {
        mPlace = mOrder.Move(mOrder.Find(start), lead);
        mLeadIn = std::max<std::int64_t>(-lead, 0);
    }
}

TimelineBlock RenderRun::Reader::Read(std::int64_t inMost) {
    if (mLeadIn > 0) {
        const std::int64_t count = std::min(mLeadIn, inMost);
        const std::int64_t left = std::exchange(mLeadIn, mLeadIn - count);
        return {mPlace.position + (mIsReverse ? left - count : -left), count, mIsReverse, left};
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
