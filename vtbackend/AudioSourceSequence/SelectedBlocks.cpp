#include "vtbackend/AudioSourceSequence/SelectedBlocks.h"

#include "vtbackend/AudioSourceSequence/PieceTable.h"

#include <boost/make_shared.hpp>

#include <atomic>
#include <mutex>
#include <utility>

namespace vtb {

struct SelectedBlocks::Content {
    std::int64_t start = 0;
    std::int64_t moved = 0;  // since it was taken out; the blocks' keys stay
    PieceTable pieces;
    bool isNew = false;

    std::once_flag making;
    std::atomic<bool> areMade{false};
    boost::shared_ptr<AudioSourceBlockMap> blocks;

    const boost::shared_ptr<AudioSourceBlockMap>& GetBlocks() {
        std::call_once(making, [this] {
            if (!blocks) {
                blocks = MakeBlocks(pieces, 0, pieces.GetLength(), start - moved);
                for (const auto& [key, block] : *blocks) block->AdjustStartTime(moved);
            }
            areMade = true;
        });
        return blocks;
    }
};

SelectedBlocks::SelectedBlocks(boost::shared_ptr<AudioSourceBlockMap> inBlocks) {
    if (!inBlocks) return;
    mContent = std::make_shared<Content>();
    mContent->blocks = std::move(inBlocks);
    mContent->isNew = true;
}

SelectedBlocks::SelectedBlocks(std::int64_t inStart, PieceTable inPieces) : mContent(std::make_shared<Content>()) {
    mContent->start = inStart;
    mContent->pieces = std::move(inPieces);
}

AudioSourceBlockMap* SelectedBlocks::get() const {
    return mContent ? mContent->GetBlocks().get() : nullptr;
}

SelectedBlocks::operator boost::shared_ptr<AudioSourceBlockMap>() const {
    return mContent ? mContent->GetBlocks() : nullptr;
}

void SelectedBlocks::reset(AudioSourceBlockMap* inBlocks) {
    *this = boost::shared_ptr<AudioSourceBlockMap>(inBlocks);
}

SelectedBlocks SelectedBlocks::Copy(std::int64_t inOffset) const {
    if (!mContent) return {};
    if (const PieceTable* const pieces = GetPieces()) {
        SelectedBlocks copy(mContent->start + inOffset, *pieces);
        copy.mContent->moved = mContent->moved + inOffset;
        return copy;
    }
    auto blocks = boost::make_shared<AudioSourceBlockMap>();
    for (const auto& [key, block] : *get()) {
        const AudioSourceBlock::Ptr copy = AudioSourceBlock::CreateByCopy(block);
        copy->AdjustStartTime(inOffset);
        blocks->emplace_hint(blocks->end(), key, copy);
    }
    const SelectedBlocks copy(blocks);
    copy.mContent->isNew = AreNew();
    return copy;
}

bool SelectedBlocks::AreNew() const {
    return mContent && mContent->isNew;
}

bool SelectedBlocks::IsEmpty() const {
    return !GetPieces() && (!mContent || get()->empty());
}

vidavad::value_range<std::int64_t> SelectedBlocks::GetRange() const {
    if (const PieceTable* const pieces = GetPieces()) return {mContent->start, mContent->start + pieces->GetLength()};
    return {get()->begin()->second->GetStartTime(), get()->rbegin()->second->GetEndTime()};
}

const PieceTable* SelectedBlocks::GetPieces() const {
    const bool isUntouched = mContent && !mContent->areMade && mContent->pieces.GetPieceCount() > 0;
    return isUntouched && !mContent->pieces.HasGaps() ? &mContent->pieces : nullptr;
}

boost::shared_ptr<AudioSourceBlockMap> MakeBlocks(const PieceTable& inPieces, std::int64_t inStart, std::int64_t inEnd,
                                                  std::int64_t inOffset) {
    auto blocks = boost::make_shared<AudioSourceBlockMap>();
    inPieces.ForEach(inStart, inEnd, [&](std::int64_t inPieceStart, const Piece& inPiece) {
        if (!inPiece.source) return;
        const std::int64_t start = inPieceStart + inOffset;
        blocks->emplace_hint(
            blocks->end(), start,
            AudioSourceBlock::Create(start, start + inPiece.length, inPiece.sourceOffset, inPiece.source));
    });
    return blocks;
}

}  // namespace vtb
