#include "vtbackend/layers/zedevirav/HeardTimeline.h"

#include "vtbackend/layers/lumaudiodevice/AudioDevice.h"

#include <limits>
#include <utility>

namespace zedevirav {

void HeardTimeline::Add(std::int64_t inTime, std::int64_t inPosition, std::int64_t inCount, bool inIsInLoop) {
    const bool isBroken = std::exchange(mIsBroken, false);
    if (mAdded == 0) {
        const auto device = lumaudiodevice::GetCurrentDevice();
        mDelay = device ? device->GetInputLatency() + device->GetOutputLatency() + device->GetCycleLatency() : 0;
    } else if (Piece& last = mPieces[(mAdded - 1) % kMost];
               !isBroken && last.end == inTime && last.GetPosition(inTime) == inPosition) {
        last.end += inCount;
        return;
    }
    mPieces[mAdded++ % kMost] = {inTime, inTime + inCount, inPosition, true, inIsInLoop};
}

auto HeardTimeline::Find(std::int64_t inTime) const -> Piece {
    std::int64_t next = std::numeric_limits<std::int64_t>::max();
    for (std::size_t i = mAdded; i > 0 && i + kMost > mAdded; --i) {
        const Piece& piece = mPieces[(i - 1) % kMost];
        if (inTime >= piece.end) break;
        if (inTime >= piece.start) return piece;
        next = piece.start;
    }
    return {inTime, next};
}

}  // namespace zedevirav
