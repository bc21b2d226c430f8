/*
 * Holds a selection as a grid of cells and cuts it down to what it shares with a band or another
 * mask. Overlapping turns frequencies into row positions counted from the bottom, while the cells
 * are stored from the top, so both helpers flip the row.
 */
#include "vtbackend/Spectral/BitMask.h"

#include <algorithm>
#include <cmath>

namespace vtb::spectral {

BitMask::Ptr BitMask::CreateByCopy(const Ptr& inMask) {
    if (!inMask) return nullptr;
    const Ptr copy(new BitMask(inMask->mWidth, inMask->mHeight));
    std::copy_n(inMask->mCells.get(), inMask->GetCellCount(), copy->mCells.get());
    copy->mMappingMode = inMask->mMappingMode;
    copy->mUserValue = inMask->mUserValue;
    copy->mExponent = inMask->mExponent;
    return copy;
}

void BitMask::Init(std::uint32_t inWidth, std::uint32_t inHeight) {
    // Widening comes before multiplying, since 70000 x 70000 would wrap in 32 bits.
    const std::size_t count = std::size_t(inWidth) * inHeight;
    mCells.reset(count > 0 ? new std::uint8_t[count] : nullptr);  // first: it may not fit into memory
    mWidth = inWidth;
    mHeight = inHeight;
}

void BitMask::Overlapping(double inLow, double inHigh, double inOtherLow, double inOtherHigh, const Ptr& inOther) {
    // Bands that merely touch do not meet. The first comparison also keeps the division below from
    // having a zero divisor.
    const bool meets = inLow < inHigh && inOtherLow <= inOtherHigh && inOtherLow < inHigh && inOtherHigh > inLow;
    if (!meets) return Clear();
    // Rows from the bottom, in this mask.
    const auto getPlace = [&](double inFrequency) { return (inFrequency - inLow) / (inHigh - inLow) * mHeight; };
    if (inOther)
        KeepCells(getPlace(inOtherLow), getPlace(inOtherHigh), *inOther);
    else
        KeepBand(getPlace(inOtherLow), getPlace(inOtherHigh));
}

/// The rows that hold the band's ends stay.
void BitMask::KeepBand(double inFirst, double inLast) {
    // With height 4, place 1.0 gives row 2 and place 3.0 gives row 0, so rows 0 to 2 stay and row
    // 3 is cleared.
    const auto getRow = [&](double inPlace) {
        return mHeight - static_cast<std::size_t>(std::clamp(inPlace, 0.0, mHeight - 1.0)) - 1;
    };
    if (mHeight == 0) return;
    std::uint8_t* const cells = mCells.get();
    std::fill(cells, cells + getRow(inLast) * mWidth, std::uint8_t(0));
    std::fill(cells + (getRow(inFirst) + 1) * mWidth, cells + GetCellCount(), std::uint8_t(0));
}

/// The other mask's rows lie evenly between two places of this one. Each is laid over every row whose middle it covers,
/// and at least over the one where it begins.
void BitMask::KeepCells(double inFirst, double inLast, const BitMask& inOther) {
    // Several of the other rows can fall on one row here, so results gather in a new, zeroed
    // buffer while the old cells are still read.
    std::unique_ptr<std::uint8_t[]> cells(new std::uint8_t[GetCellCount()]());
    const std::size_t width = std::min(mWidth, inOther.mWidth);
    const double rowHeight = (inLast - inFirst) / inOther.mHeight;
    for (std::uint32_t otherRow = 0; otherRow < inOther.mHeight; ++otherRow) {
        const double bottom = inFirst + otherRow * rowHeight, top = bottom + rowHeight;
        if (top <= 0.0 || bottom >= mHeight) continue;
        const auto first = static_cast<std::int64_t>(std::max(bottom, 0.0));
        const std::int64_t covered = std::llround(std::min<double>(top, mHeight));
        // From 1.0 to 1.3 rounding covers nothing, yet row 1 is taken. A row that begins below the
        // mask gets no such minimum.
        const std::int64_t end = bottom < 0.0 ? covered : std::max(covered, first + 1);
        const std::uint8_t* const others =
            inOther.mCells.get() + std::size_t(inOther.mHeight - otherRow - 1) * inOther.mWidth;
        for (std::int64_t row = first; row < end; ++row) {
            const std::size_t offset = (mHeight - static_cast<std::size_t>(row) - 1) * mWidth;
            // Selected cells come out as 255 whatever their strength was, and columns beyond the
            // narrower mask stay 0.
            for (std::size_t x = 0; x < width; ++x)
                if (others[x] != 0 && mCells[offset + x] != 0) cells[offset + x] = 255;
        }
    }
    mCells.swap(cells);
}

}  // namespace vtb::spectral
