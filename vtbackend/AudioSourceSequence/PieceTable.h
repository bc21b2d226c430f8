#pragma once

#include "vtbackend/AudioSourceSequence/AudioSource.h"
#include "vtbackend/AudioSourceSequence/ChunkedRun.h"

#include <cstddef>
#include <cstdint>
#include <vector>

namespace vtb {

/// So many samples of a source, from an offset on. Without a source it is a gap.
struct Piece {
    std::int64_t length = 0;
    std::int64_t sourceOffset = 0;
    AudioSource::Ptr source;

    bool operator==(const Piece&) const = default;
};

class PieceChunk {
public:
    static constexpr std::size_t kMaxItems = 64;  // each costs a reference to its source when it is copied
    /// The pieces that are no gaps.
    using Summary = std::size_t;

    explicit PieceChunk(std::vector<Piece> inPieces);

    std::size_t GetCount() const { return mPieces.size(); }
    std::int64_t GetLength() const { return mLength; }
    Summary GetSummary() const { return mBlockCount; }
    PieceChunk Cut(std::int64_t inStart, std::int64_t inEnd) const;
    PieceChunk Join(const PieceChunk& inNext) const;
    const std::vector<Piece>& GetPieces() const { return mPieces; }

private:
    std::vector<Piece> mPieces;
    std::int64_t mLength = 0;
    std::size_t mBlockCount = 0;
};

/// The audio of a channel from position 0 on. It ends with a piece that has a source, and pieces are never merged.
/// Positions are at least 0, and ranges are not empty. Not locked: its channel guards it.
class PieceTable {
public:
    PieceTable() = default;
    explicit PieceTable(const std::vector<Piece>& inPieces);

    std::int64_t GetLength() const { return mRun.GetLength(); }
    std::size_t GetPieceCount() const;  // without the gaps
    bool HasGaps() const;

    // Both may begin behind the end.
    void Insert(std::int64_t inStart, const PieceTable& inPieces) { Replace(inStart, 0, inPieces); }  // the rest moves
    void Overwrite(std::int64_t inStart, const PieceTable& inPieces) {
        Replace(inStart, inPieces.GetLength(), inPieces);
    }
    void Remove(std::int64_t inStart, std::int64_t inEnd);                         // what follows moves
    std::vector<Piece> GetPieces(std::int64_t inStart, std::int64_t inEnd) const;  // cut to the range
    /// The same, as a table that begins at 0. It shares all but its ends with this one.
    PieceTable Copy(std::int64_t inStart, std::int64_t inEnd) const;
    /// Enough to read the range, at its positions. Not to be edited.
    PieceTable GetPart(std::int64_t inStart, std::int64_t inEnd) const;
    /// The piece that starts there, else an empty one.
    Piece GetPiece(std::int64_t inStart) const;

    /// Calls inFunction(start, piece) for every piece, gap or not, that touches [inStart, inEnd).
    template <class Function>
    void ForEach(std::int64_t inStart, std::int64_t inEnd, const Function& inFunction) const {
        const auto& places = mRun.GetPlaces();
        for (std::size_t i = mRun.Find(inStart); i < places.size() && places[i].start < inEnd; ++i) {
            std::int64_t start = places[i].start;
            for (const Piece& piece : places[i].chunk->GetPieces()) {
                if (start >= inEnd) return;
                if (start + piece.length > inStart) inFunction(start, piece);
                start += piece.length;
            }
        }
    }

private:
    using Run = ChunkedRun<PieceChunk>;

    void Replace(std::int64_t inStart, std::int64_t inRemoved, const PieceTable& inPieces);

    Run mRun;
};

}  // namespace vtb
