#pragma once

#include "vtbackend/layers/zedevirav/Frames.h"

#include <cstddef>
#include <cstdint>
#include <limits>
#include <vector>

namespace zedevirav {

/// A time in other units: those of audio are samples, those of pictures depend on their rate. What means "none" stays.
std::int64_t ToTimeScale(std::int64_t inTime, std::int64_t inFrom, std::int64_t inTo);
/// The end of a range: whatever begins before it belongs to the range, such as a picture that is seen only in part.
std::int64_t ToTimeScaleOfEnd(std::int64_t inTime, std::int64_t inFrom, std::int64_t inTo);

/// Answers what is heard next, from any place on, and where playback stands then: the only one who knows how loops,
/// play lists, a direction and an end work together. A value: whoever plays, reads ahead or renders asks the same one.
///
/// Backwards, a position is the end of what is heard next, and play lists are not followed.
struct PlayOrder {
    static constexpr std::int64_t kNoEnd = std::numeric_limits<std::int64_t>::max();

    struct Place {
        std::int64_t position = 0;
        /// In a play list: how many times one of its regions comes before this one. -1: it is not known yet, as for a
        /// position that somebody has set.
        std::int64_t turn = -1;
        bool operator==(const Place&) const = default;
    };
    /// Samples that lie side by side in the media, which is never more than up to the next turn.
    struct Piece {
        std::int64_t start = 0, count = 0;  ///< count 0: playback has come to its end
        Place next;
        bool isHeard = false;
    };
    /// A part of the media that is played so many times before the next one.
    struct Region {
        std::int64_t start, end, repeats;
    };

    /// Where playback goes on from a position that somebody has set, or counted on without minding the turns.
    Place Find(std::int64_t inPosition) const;
    std::int64_t Wrap(std::int64_t inPosition) const { return Find(inPosition).position; }
    /// The next samples, at most so many, which are one at least.
    Piece GetPiece(const Place& inPlace, std::int64_t inMost) const;
    /// So many samples further on in the media.
    Place Move(Place inPlace, std::int64_t inCount) const;
    /// Calls the function with the number of each frame of a length from which the next samples are heard, in that
    /// order, until it answers false. What comes again and again is told at least once.
    template <class Function>
    void ForEachFrame(const Place& inPlace, std::int64_t inCount, std::int64_t inLength, Function&& inFunction) const;
    /// The numbers of the next ones, each once.
    std::vector<std::int64_t> GetFrames(const Place& inPlace, std::int64_t inLength, std::size_t inMost) const;

    /// The same for pictures. The one in which the place lies is seen first, also when playback goes on elsewhere: where
    /// somebody has paused, behind the end of a loop, or backwards.
    std::vector<std::int64_t> GetSeenFrames(const Place& inPlace, std::int64_t inLength, std::size_t inMost) const;

    /// The same order in other units, such as those of pictures.
    PlayOrder ToScale(std::int64_t inFrom, std::int64_t inTo) const;
    /// Empty regions are left out. Without a region to start with, the list is not followed.
    void SetPlayList(const PlayListData& inList, bool inIsLooping);

    bool IsReverse() const { return speed < 0.0f; }
    bool Loops() const { return loopEnd > loopBack; }
    /// Playback doesn't only go straight on.
    bool MovesAbout() const { return Loops() || !regions.empty(); }

    std::int64_t end = kNoEnd;  ///< nothing is heard behind it, unless there is a loop or a play list
    std::int64_t loopBack = 0, loopEnd = 0;
    bool stopsAtEnd = false;  ///< else playback runs on in silence
    float speed = 1.0f;       ///< not 0
    std::vector<Region> regions{};
    std::size_t startRegion = 0, loopRegion = 0;  ///< the latter follows the last one; behind all: none does

private:
    struct Turn {
        std::size_t region;
        std::int64_t left;  ///< how many times the region comes again
    };

    bool FollowsPlayList() const { return !regions.empty() && !IsReverse(); }
    std::int64_t GetFirstTurn(std::size_t inRegion) const;
    Turn GetTurn(std::int64_t inTurn) const;
    Place GetStart(std::size_t inRegion) const;
    Piece GetPieceOfPlayList(const Place& inPlace, std::int64_t inMost) const;
    Piece GetPieceBehindEnd(const Place& inPlace, std::int64_t inMost) const;
    Place SkipRepeats(const Place& inBefore, const Place& inPlace) const;
};

/// The number of the frame in which a position lies.
inline std::int64_t ToFrame(std::int64_t inPosition, std::int64_t inLength) {
    return inPosition / inLength - (inPosition % inLength < 0 ? 1 : 0);
}

template <class Function>
void PlayOrder::ForEachFrame(const Place& inPlace, std::int64_t inCount, std::int64_t inLength,
                             Function&& inFunction) const {
    // Whoever has gone so often through all regions, or the loop, has met everything.
    const std::size_t enoughPieces = 2 + 4 * regions.size();
    Place place = inPlace;
    for (std::size_t i = 0; i < enoughPieces && inCount > 0; ++i) {
        const Piece piece = GetPiece(place, inCount);
        if (!piece.isHeard) return;
        const std::int64_t step = IsReverse() ? -1 : 1;
        const std::int64_t first = ToFrame(piece.start, inLength);
        const std::int64_t last = ToFrame(piece.start + piece.count - 1, inLength);
        for (std::int64_t frame = IsReverse() ? last : first; first <= frame && frame <= last; frame += step)
            if (!inFunction(frame)) return;
        inCount -= piece.count;
        place = SkipRepeats(place, piece.next);
    }
}

}  // namespace zedevirav
