#include "vtbackend/layers/zedevirav/PlayOrder.h"

#include <algorithm>

namespace zedevirav {

std::int64_t ToTimeScale(std::int64_t inTime, std::int64_t inFrom, std::int64_t inTo) {
    if (inFrom == inTo || inFrom <= 0 || inTo <= 0 || inTime == PlayOrder::kNoEnd) return inTime;
    return inTime / inFrom * inTo + inTime % inFrom * inTo / inFrom;
}

std::int64_t ToTimeScaleOfEnd(std::int64_t inTime, std::int64_t inFrom, std::int64_t inTo) {
    const std::int64_t time = ToTimeScale(inTime, inFrom, inTo);
    return ToTimeScale(time, inTo, inFrom) < inTime ? time + 1 : time;
}

// ---- Places

auto PlayOrder::Find(std::int64_t inPosition) const -> Place {
    if (FollowsPlayList()) {
        for (std::size_t i = 0; i < regions.size(); ++i) {
            const std::size_t region = (startRegion + i) % regions.size();
            if (regions[region].start <= inPosition && inPosition < regions[region].end)
                return {inPosition, GetFirstTurn(region)};
        }
        return GetStart(startRegion);
    }
    if (!Loops()) return {stopsAtEnd && !IsReverse() ? std::min(inPosition, end) : inPosition};
    if (!IsReverse())
        return {inPosition < loopEnd ? inPosition : loopBack + (inPosition - loopBack) % (loopEnd - loopBack)};
    // Nothing comes before the loop's start but its end; and so it is at the media's start, for whoever began before
    // it.
    return {inPosition == loopBack || inPosition <= 0 ? loopEnd : inPosition};
}

auto PlayOrder::Move(Place inPlace, std::int64_t inCount) const -> Place {
    // Whole passes of a loop lead back to where they began.
    if (Loops() && !FollowsPlayList() && inCount > loopEnd - loopBack) {
        const Piece upToTurn = GetPiece(inPlace, inCount);
        inPlace = upToTurn.next;
        inCount = (inCount - upToTurn.count) % (loopEnd - loopBack);
    }
    while (inCount > 0) {
        const Piece piece = GetPiece(inPlace, inCount);
        if (piece.count == 0) break;
        inPlace = piece.next;
        inCount -= piece.count;
    }
    return inPlace;
}

// ---- What is heard

auto PlayOrder::GetPiece(const Place& inPlace, std::int64_t inMost) const -> Piece {
    if (FollowsPlayList()) return GetPieceOfPlayList(inPlace, inMost);
    const std::int64_t position = Wrap(inPlace.position);
    if (IsReverse()) {
        const std::int64_t first = Loops() && position > loopBack ? loopBack : 0;
        const std::int64_t count = std::min(inMost, position - first);
        if (count <= 0) return {position, inMost, {position}, false};
        return {position - count, count, Find(position - count), true};
    }
    const std::int64_t last = Loops() ? loopEnd : end;
    if (position >= last) return GetPieceBehindEnd({position}, inMost);
    const std::int64_t count = last == kNoEnd ? inMost : std::min(inMost, last - position);
    return {position, count, Find(position + count), true};
}

auto PlayOrder::GetPieceBehindEnd(const Place& inPlace, std::int64_t inMost) const -> Piece {
    if (stopsAtEnd) return {inPlace.position, 0, inPlace, false};
    return {inPlace.position, inMost, {inPlace.position + inMost, inPlace.turn}, false};
}

std::vector<std::int64_t> PlayOrder::GetFrames(const Place& inPlace, std::int64_t inLength, std::size_t inMost) const {
    constexpr std::int64_t kAll = std::int64_t(1) << 60;
    std::vector<std::int64_t> frames;
    if (inMost == 0) return frames;
    ForEachFrame(inPlace, kAll, inLength, [&](std::int64_t inFrame) {
        if (std::find(frames.begin(), frames.end(), inFrame) == frames.end()) frames.push_back(inFrame);
        return frames.size() < inMost;
    });
    return frames;
}

std::vector<std::int64_t> PlayOrder::GetSeenFrames(const Place& inPlace, std::int64_t inLength,
                                                   std::size_t inMost) const {
    if (inMost == 0) return {};
    const std::int64_t seen = ToFrame(inPlace.position, inLength);
    std::vector<std::int64_t> frames = GetFrames(inPlace, inLength, inMost);
    std::erase(frames, seen);
    frames.resize(std::min(frames.size(), inMost - 1));
    frames.insert(frames.begin(), seen);
    return frames;
}

// ---- Play lists

void PlayOrder::SetPlayList(const PlayListData& inList, bool inIsLooping) {
    regions.clear();
    startRegion = 0;
    if (inList.startRegion < 0) return;
    std::size_t loop = inList.regions.size();  // that of the list, or the next one that isn't empty
    for (std::size_t i = 0; i < inList.regions.size(); ++i) {
        const PlayListRegion& region = inList.regions[i];
        if (i == static_cast<std::size_t>(inList.startRegion)) startRegion = regions.size();
        if (inIsLooping && static_cast<std::int64_t>(i) == inList.loopRegion) loop = regions.size();
        if (region.end > region.start) regions.push_back({region.start, region.end, std::max(region.repeatCount, 1)});
    }
    loopRegion = std::min(loop, regions.size());
    if (startRegion >= regions.size()) startRegion = 0;
}

std::int64_t PlayOrder::GetFirstTurn(std::size_t inRegion) const {
    std::int64_t turn = 0;
    for (std::size_t i = 0; i < inRegion; ++i) turn += regions[i].repeats;
    return turn;
}

auto PlayOrder::GetTurn(std::int64_t inTurn) const -> Turn {
    std::size_t region = 0;
    for (; region < regions.size() && inTurn >= regions[region].repeats; ++region) inTurn -= regions[region].repeats;
    return {region, region < regions.size() ? regions[region].repeats - 1 - inTurn : 0};
}

/// When a region has been heard as a whole, one repetition is like the other.
auto PlayOrder::SkipRepeats(const Place& inBefore, const Place& inPlace) const -> Place {
    if (!FollowsPlayList() || inPlace.turn != inBefore.turn + 1) return inPlace;
    return {inPlace.position, inPlace.turn + GetTurn(inPlace.turn).left};
}

auto PlayOrder::GetStart(std::size_t inRegion) const -> Place {
    return {regions[inRegion].start, GetFirstTurn(inRegion)};
}

auto PlayOrder::GetPieceOfPlayList(const Place& inPlace, std::int64_t inMost) const -> Piece {
    if (inPlace.turn < 0) return GetPieceOfPlayList(Find(inPlace.position), inMost);
    const auto [region, left] = GetTurn(inPlace.turn);
    if (region == regions.size()) return GetPieceBehindEnd(inPlace, inMost);
    const auto [start, end, repeats] = regions[region];
    // The list may be another one than that for which the place was found.
    if (inPlace.position < start || inPlace.position >= end) return GetPieceOfPlayList(Find(inPlace.position), inMost);
    const std::int64_t count = std::min(inMost, end - inPlace.position), next = inPlace.position + count;
    if (next < end) return {inPlace.position, count, {next, inPlace.turn}, true};
    if (left > 0) return {inPlace.position, count, {start, inPlace.turn + 1}, true};
    if (region + 1 < regions.size()) return {inPlace.position, count, GetStart(region + 1), true};
    if (loopRegion < regions.size()) return {inPlace.position, count, GetStart(loopRegion), true};
    return {inPlace.position, count, {next, inPlace.turn + 1}, true};
}

// ---- Units

PlayOrder PlayOrder::ToScale(std::int64_t inFrom, std::int64_t inTo) const {
    PlayOrder order = *this;
    order.end = ToTimeScaleOfEnd(end, inFrom, inTo);
    order.loopBack = ToTimeScale(loopBack, inFrom, inTo);
    order.loopEnd = ToTimeScaleOfEnd(loopEnd, inFrom, inTo);
    for (Region& region : order.regions) {
        region.start = ToTimeScale(region.start, inFrom, inTo);
        region.end = ToTimeScaleOfEnd(region.end, inFrom, inTo);
    }
    return order;
}

}  // namespace zedevirav
