#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <iterator>
#include <memory>
#include <utility>
#include <vector>

namespace vtb {

/// Items that follow each other without gaps, each as long as it says, kept in chunks of a few hundred. An edit makes
/// new chunks at its two ends and moves the others as a whole, so it costs little however long the run is. Chunks never
/// change once they are made: copies of a run share them.
///
/// A chunk is made once, and has
///     kMaxItems                     two neighbours together hold more, so chunks stay at least half full
///     GetCount(), GetLength()       its items, and what they cover together
///     Summary, GetSummary()         what is kept beside it, for readers that can do without its items
///     Cut(start, end)               a part of it; items that stick out are cut too
///     Join(next)                    both as one
///
/// Not locked.
template <class Chunk>
class ChunkedRun {
public:
    struct Place {
        std::int64_t start;
        typename Chunk::Summary summary;
        std::shared_ptr<const Chunk> chunk;
    };

    bool IsEmpty() const { return mPlaces.empty(); }
    std::int64_t GetLength() const {
        return mPlaces.empty() ? 0 : mPlaces.back().start + mPlaces.back().chunk->GetLength();
    }
    const std::vector<Place>& GetPlaces() const { return mPlaces; }
    std::int64_t GetEnd(std::size_t inPlace) const {
        return inPlace + 1 < mPlaces.size() ? mPlaces[inPlace + 1].start : GetLength();
    }
    /// The place that covers the position, and the last one for the end of the run.
    std::size_t Find(std::int64_t inPosition) const {
        const auto next =
            std::upper_bound(mPlaces.begin(), mPlaces.end(), inPosition,
                             [](std::int64_t inValue, const Place& inPlace) { return inValue < inPlace.start; });
        return next == mPlaces.begin() ? 0 : static_cast<std::size_t>(next - mPlaces.begin()) - 1;
    }

    /// Fills the last chunk, then new ones. inMake(first, count) makes a chunk of some of the inCount items.
    template <class Make>
    void Append(std::size_t inCount, const Make& inMake) {
        for (std::size_t done = 0; done < inCount;) {
            const std::size_t used = mPlaces.empty() ? 0 : mPlaces.back().chunk->GetCount() % Chunk::kMaxItems;
            const std::size_t count = std::min(Chunk::kMaxItems - used, inCount - done);
            Add(std::make_shared<const Chunk>(inMake(done, count)));
            done += count;
        }
    }

    /// Puts inOther in place of [inStart, inEnd), which lies inside the run; what follows moves.
    void Replace(std::int64_t inStart, std::int64_t inEnd, const ChunkedRun& inOther) {
        const std::int64_t added = inOther.GetLength() - (inEnd - inStart);
        const std::size_t first = Find(inStart), last = Find(inEnd);
        // The neighbours of the chunks that are cut take part, since they may fit together with what is left.
        const std::size_t begin = first - std::min<std::size_t>(first, 1), end = std::min(last + 2, mPlaces.size());
        ChunkedRun changed;
        for (std::size_t i = begin; i < end && i <= first; ++i) changed.AddPart(*this, i, 0, inStart);
        for (const Place& place : inOther.mPlaces) changed.Add(place.chunk);
        for (std::size_t i = last; i < end; ++i) changed.AddPart(*this, i, inEnd, GetLength());

        const std::int64_t offset = begin < mPlaces.size() ? mPlaces[begin].start : 0;
        for (Place& place : changed.mPlaces) place.start += offset;
        for (std::size_t i = end; added != 0 && i < mPlaces.size(); ++i) mPlaces[i].start += added;
        Exchange(begin, end, std::move(changed.mPlaces));
    }

    /// The chunks that touch the range, uncut and where they are: to be looked at, not to be edited.
    ChunkedRun GetPart(std::int64_t inStart, std::int64_t inEnd) const {
        const auto first = mPlaces.begin() + static_cast<std::ptrdiff_t>(Find(inStart));
        const auto end =
            std::find_if(first, mPlaces.end(), [&](const Place& inPlace) { return inPlace.start >= inEnd; });
        ChunkedRun part;
        part.mPlaces.assign(first, end);
        return part;
    }

    /// What the run has in [inStart, inEnd): nothing, when the two are the wrong way round.
    ChunkedRun Copy(std::int64_t inStart, std::int64_t inEnd) const {
        ChunkedRun copy;
        if (inStart >= inEnd) return copy;
        copy.mPlaces.reserve(Find(inEnd) - Find(inStart) + 1);  // undo steps keep it
        for (std::size_t i = Find(inStart); i < mPlaces.size() && mPlaces[i].start < inEnd; ++i)
            copy.AddPart(*this, i, inStart, inEnd);
        return copy;
    }

    /// Puts inChange(chunk), which is as long, in place of every chunk.
    template <class Change>
    void ChangeAll(const Change& inChange) {
        for (Place& place : mPlaces) {
            place.chunk = std::make_shared<const Chunk>(inChange(*place.chunk));
            place.summary = place.chunk->GetSummary();
        }
    }

private:
    void Add(std::shared_ptr<const Chunk> inChunk) {
        if (!mPlaces.empty() && mPlaces.back().chunk->GetCount() + inChunk->GetCount() <= Chunk::kMaxItems) {
            inChunk = std::make_shared<const Chunk>(mPlaces.back().chunk->Join(*inChunk));
            mPlaces.pop_back();
        }
        const std::int64_t start = GetLength();
        mPlaces.push_back({start, inChunk->GetSummary(), std::move(inChunk)});
    }

    /// Adds what one chunk of another run has in [inStart, inEnd).
    void AddPart(const ChunkedRun& inRun, std::size_t inPlace, std::int64_t inStart, std::int64_t inEnd) {
        const Place& place = inRun.mPlaces[inPlace];
        const std::int64_t length = place.chunk->GetLength();
        const std::int64_t start = std::max<std::int64_t>(inStart - place.start, 0);
        const std::int64_t end = std::min(inEnd - place.start, length);
        if (start >= end) return;
        Add(start == 0 && end == length ? place.chunk : std::make_shared<const Chunk>(place.chunk->Cut(start, end)));
    }

    /// Moves the places behind [inBegin, inEnd) at most once.
    void Exchange(std::size_t inBegin, std::size_t inEnd, std::vector<Place> inPlaces) {
        const auto common = static_cast<std::ptrdiff_t>(std::min(inEnd - inBegin, inPlaces.size()));
        const auto rest = std::move(inPlaces.begin(), inPlaces.begin() + common,
                                    mPlaces.begin() + static_cast<std::ptrdiff_t>(inBegin));
        mPlaces.insert(mPlaces.erase(rest, mPlaces.begin() + static_cast<std::ptrdiff_t>(inEnd)),
                       std::make_move_iterator(inPlaces.begin() + common), std::make_move_iterator(inPlaces.end()));
    }

    std::vector<Place> mPlaces;
};

}  // namespace vtb
