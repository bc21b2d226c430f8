/*
 * Keeps the audio of a channel as a list of pieces, split into chunks that hold their own length
 * and count of sourced pieces. Edits go through the private Replace or through Remove, which hand
 * ranges to mRun. Reads go through ForEach, which finds the first chunk by position and adds up
 * piece lengths from there, so a piece does not know its own start.
 */
#include "vtbackend/AudioSourceSequence/PieceTable.h"

#include <algorithm>
#include <utility>

namespace vtb {

PieceChunk::PieceChunk(std::vector<Piece> inPieces) : mPieces(std::move(inPieces)) {
    // No method changes mPieces later, so both sums stay right.
    for (const Piece& piece : mPieces) {
        mLength += piece.length;
        mBlockCount += piece.source != nullptr;
    }
}

PieceChunk PieceChunk::Cut(std::int64_t inStart, std::int64_t inEnd) const {
    std::vector<Piece> pieces;
    std::int64_t position = 0;
    for (const Piece& piece : mPieces) {
        // The range relative to this piece, clamped to it. With pieces of 10 and 20, a cut from 5
        // to 15 takes 5 to 10 of the first and 0 to 5 of the second. Pieces outside the range, and
        // those of length 0, fail the test below.
        const std::int64_t start = std::max(inStart - position, std::int64_t(0));
        const std::int64_t end = std::min(inEnd - position, piece.length);
        if (start < end) pieces.push_back({end - start, piece.sourceOffset + start, piece.source});
        position += piece.length;
    }
    return PieceChunk(std::move(pieces));
}

PieceChunk PieceChunk::Join(const PieceChunk& inNext) const {
    std::vector<Piece> pieces;
    pieces.reserve(GetCount() + inNext.GetCount());
    pieces.insert(pieces.end(), mPieces.begin(), mPieces.end());
    pieces.insert(pieces.end(), inNext.mPieces.begin(), inNext.mPieces.end());
    return PieceChunk(std::move(pieces));
}

PieceTable::PieceTable(const std::vector<Piece>& inPieces) {
    mRun.Append(inPieces.size(), [&](std::size_t inFirst, std::size_t inCount) {
        const auto first = inPieces.begin() + static_cast<std::ptrdiff_t>(inFirst);
        return PieceChunk({first, first + static_cast<std::ptrdiff_t>(inCount)});
    });
}

std::size_t PieceTable::GetPieceCount() const {
    std::size_t count = 0;
    for (const auto& place : mRun.GetPlaces()) count += place.summary;
    return count;
}

bool PieceTable::HasGaps() const {
    // A summary counts only pieces with a source, so a chunk with a gap has fewer of them than
    // pieces.
    return std::ranges::any_of(mRun.GetPlaces(),
                               [](const auto& inPlace) { return inPlace.summary != inPlace.chunk->GetCount(); });
}

void PieceTable::Replace(std::int64_t inStart, std::int64_t inRemoved, const PieceTable& inPieces) {
    const std::int64_t length = GetLength();
    // A start behind the end first needs a gap up to it: with a length of 100 and a start of 150,
    // a gap of 50 is appended. The next line has to ask for the length again, which is 150 by
    // then.
    if (inStart > length) mRun.Replace(length, length, PieceTable({{inStart - length, 0, nullptr}}).mRun);
    mRun.Replace(inStart, std::min(inStart + inRemoved, GetLength()), inPieces.mRun);
}

void PieceTable::Remove(std::int64_t inStart, std::int64_t inEnd) {
    if (inStart >= GetLength()) return;
    mRun.Replace(inStart, std::min(inEnd, GetLength()), {});
    // Cutting off the tail can leave a gap at the end, but the table has to end with a source.
    // After A, a gap and B, removing B takes the gap too.
    while (!mRun.IsEmpty() && !mRun.GetPlaces().back().chunk->GetPieces().back().source)
        mRun.Replace(GetLength() - mRun.GetPlaces().back().chunk->GetPieces().back().length, GetLength(), {});
}

std::vector<Piece> PieceTable::GetPieces(std::int64_t inStart, std::int64_t inEnd) const {
    std::vector<Piece> pieces;
    ForEach(inStart, inEnd, [&](std::int64_t inPieceStart, const Piece& inPiece) {
        // ForEach gives whole pieces, so the ends are cut here. A piece at 100 with source offset
        // 40, read from 130 on, gets offset 70.
        const std::int64_t start = std::max(inPieceStart, inStart),
                           end = std::min(inPieceStart + inPiece.length, inEnd);
        pieces.push_back({end - start, inPiece.sourceOffset + start - inPieceStart, inPiece.source});
    });
    return pieces;
}

PieceTable PieceTable::Copy(std::int64_t inStart, std::int64_t inEnd) const {
    PieceTable copy;
    copy.mRun = mRun.Copy(inStart, inEnd);
    return copy;
}

PieceTable PieceTable::GetPart(std::int64_t inStart, std::int64_t inEnd) const {
    PieceTable part;
    part.mRun = mRun.GetPart(inStart, inEnd);
    return part;
}

Piece PieceTable::GetPiece(std::int64_t inStart) const {
    Piece found;
    // One sample is enough to meet the piece that lies there; it counts only when it also begins
    // there.
    ForEach(inStart, inStart + 1, [&](std::int64_t inPieceStart, const Piece& inPiece) {
        if (inPieceStart == inStart) found = inPiece;
    });
    return found;
}

}  // namespace vtb
