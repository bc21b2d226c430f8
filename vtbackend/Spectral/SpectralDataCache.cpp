/*
 * Keeps the spectral values of each channel in two stores: a table of full-resolution columns at
 * fixed distances, and a ring of columns as wide as those of the current view. SetDisplayRange
 * places the ring, SetDisplayColumn fills it, and GetDisplayColumns reads it and reports the
 * stretch of time still to be computed. Values come with an Origin that names the layout and
 * change count they were computed under, and are dropped if either has moved on. The entry methods
 * take mLock; the helpers they share do not, and rely on the caller holding it.
 */
#include "vtbackend/Spectral/SpectralDataCache.h"

#include "vtbackend/layers/vuridevideraz/Utility.h"

#include <algorithm>
#include <cmath>

namespace vtb::spectral {

using vuridevideraz::utility::Copy;
using vuridevideraz::utility::Zero;

namespace {

constexpr std::int64_t kSamplesPerValue = 4;  // of a full-resolution column

/// Cuts toward zero. What no 64-bit number can hold becomes one far outside every document.
std::int64_t Truncate(double inValue) {
    // Converting a double that the integer cannot hold is undefined. This bound lies below 2^63,
    // about 9.2e18, with room to add a column count or to subtract two such indices without
    // overflow.
    constexpr double kFar = 4e18;
    return static_cast<std::int64_t>(std::clamp(inValue, -kFar, kFar));
}

/// The display column that begins at a time, with room for what the product of index and width lost.
std::int64_t GetDisplayIndex(double inTime, double inWidth) {
    // A time made as 7 times the width may divide back to 6.9999999, which would be cut to 6
    // without this.
    constexpr double kRounding = 0.001;
    return Truncate(inTime / inWidth + kRounding);
}

}  // namespace

SpectralDataCache::Ptr SpectralDataCache::Create() {
    return new SpectralDataCache;
}

// Layout.

void SpectralDataCache::SetFFTSize(std::uint32_t inValuesPerColumn) {
    const std::lock_guard lock(mLock);
    // Zero is refused because the sample distance made from it is a divisor in CountColumns.
    if (inValuesPerColumn == mValuesPerColumn || inValuesPerColumn == 0) return;
    // Read before ClearImpl empties the tables, or the new layout would have no channels.
    const std::uint64_t channelCount = mTables.size();
    ClearImpl();
    mValuesPerColumn = inValuesPerColumn;
    LayOut(channelCount);
}

void SpectralDataCache::SetWindowType(FFTWindowType inType) {
    const std::lock_guard lock(mLock);
    if (inType == mWindowType) return;
    const std::uint64_t channelCount = mTables.size();
    // HasLayout does not look at the window type; it is the raised change count that keeps out
    // columns computed with the old window.
    ClearImpl();
    mWindowType = inType;
    LayOut(channelCount);
}

void SpectralDataCache::SetDimensions(std::uint64_t inChannelCount, std::int64_t inLength) {
    const std::lock_guard lock(mLock);
    if (inChannelCount == mTables.size() && inLength == mLength) return;
    ++mChangeCount;
    mLength = inLength;
    // With the same channels, a new length keeps the columns that still fit, and the ring as well.
    // Columns gained at the end start out empty.
    if (inChannelCount == mTables.size()) {
        for (Table& table : mTables) table.resize(CountColumns());
    } else {
        ClearImpl();
        LayOut(inChannelCount);
    }
}

void SpectralDataCache::Clear() {
    const std::lock_guard lock(mLock);
    ClearImpl();
}

void SpectralDataCache::ClearImpl() {
    ++mChangeCount;
    mTables.clear();
    mRings.clear();
    // A capacity of 0 makes the next SetDisplayRange lay out the ring anew, as any view has more
    // columns than that.
    mCapacity = 0;
    mDisplayOrigin = 0;
    mStartSlot = 0;
}

void SpectralDataCache::LayOut(std::uint64_t inChannelCount) {
    // Must come before CountColumns, which divides by it. With 1024 values a column stands for
    // 4096 samples.
    mSamplesPerColumn = kSamplesPerValue * mValuesPerColumn;
    mTables.resize(inChannelCount);
    for (Table& table : mTables) table.resize(CountColumns());
    mRings.resize(inChannelCount);
}

std::size_t SpectralDataCache::CountColumns() const {
    // Rounds up, so a partly filled last column counts: at 4096 samples each, a length of 4096
    // gives 1 column and 4097 gives 2.
    return mLength > 0 ? static_cast<std::size_t>((mLength - 1) / mSamplesPerColumn + 1) : 0;
}

// Changes of the audio.

void SpectralDataCache::InvalidateRange(std::int64_t inStart, std::int64_t inEnd) {
    const std::lock_guard lock(mLock);
    ++mChangeCount;
    const auto columnCount = static_cast<std::int64_t>(CountColumns());
    const std::int64_t first = std::max<std::int64_t>(inStart, 0) / mSamplesPerColumn;
    // The end is exclusive: with 4096 samples to a column, the range 4096 to 8192 drops column 1
    // alone.
    const std::int64_t end = inEnd > 0 ? std::min((inEnd - 1) / mSamplesPerColumn + 1, columnCount) : 0;
    for (Table& table : mTables)
        for (std::int64_t i = first; i < end; ++i) table[static_cast<std::size_t>(i)].reset();

    // A display column was computed from the N samples on each side of its time.
    const double reach = mValuesPerColumn;
    // For 1024 values, a width of 100 and a change from 5000 to 6000, this drops columns 39 to 70.
    // Column 70, at 7000, still reaches back to 5976; the added width makes the exclusive end take
    // it in.
    InvalidateDisplay(GetDisplayIndex(static_cast<double>(inStart) - reach, mColumnWidth),
                      GetDisplayIndex(static_cast<double>(inEnd) + reach + mColumnWidth, mColumnWidth));
}

// Accepts any range and cuts it to what the ring spans, as GetSlot needs. Only the flags change;
// the old values stay in memory but are no longer handed out.
void SpectralDataCache::InvalidateDisplay(std::int64_t inFirst, std::int64_t inEnd) {
    const std::int64_t end = std::min(inEnd, GetDisplayEnd());
    for (std::int64_t i = std::max(inFirst, mDisplayOrigin); i < end; ++i)
        for (Ring& ring : mRings) ring.valid[GetSlot(i)] = false;
}

std::uint64_t SpectralDataCache::GetChangeCount() const {
    const std::lock_guard lock(mLock);
    return mChangeCount;
}

// Enough for placing the ring, which stores no values; whatever does store them must pass
// IsCurrent.
bool SpectralDataCache::HasLayout(const Origin& inOrigin) const {
    return inOrigin.valuesPerColumn == mValuesPerColumn && inOrigin.channelCount == mTables.size();
}

bool SpectralDataCache::IsCurrent(const Origin& inOrigin) const {
    return inOrigin.changeCount == mChangeCount && HasLayout(inOrigin);
}

// The full-resolution table.

std::int64_t SpectralDataCache::GetSamplesPerColumn() const {
    const std::lock_guard lock(mLock);
    return mSamplesPerColumn;
}

const std::uint16_t* SpectralDataCache::FindColumn(const Table& inTable, std::uint32_t inIndex) const {
    return inIndex < inTable.size() ? inTable[inIndex].get() : nullptr;
}

bool SpectralDataCache::HasColumn(std::uint32_t inIndex) const {
    const std::lock_guard lock(mLock);
    // Every channel must have the column. Without channels the answer is true.
    return std::all_of(mTables.begin(), mTables.end(),
                       [&](const Table& inTable) { return FindColumn(inTable, inIndex) != nullptr; });
}

bool SpectralDataCache::GetColumn(std::uint32_t inIndex, const Outputs& outColumn) const {
    const std::lock_guard lock(mLock);
    // With too few outputs nothing is copied, yet each output given is zeroed, so no caller shows
    // leftover memory. Outputs beyond the channel count are left alone.
    if (mTables.size() > outColumn.size()) {
        for (std::uint16_t* const output : outColumn) Zero(mValuesPerColumn, output);
        return false;
    }
    bool complete = true;
    for (std::size_t channel = 0; channel < mTables.size(); ++channel) {
        if (const std::uint16_t* const values = FindColumn(mTables[channel], inIndex)) {
            Copy(mValuesPerColumn, values, outColumn[channel]);
        } else {
            Zero(mValuesPerColumn, outColumn[channel]);
            complete = false;
        }
    }
    return complete;
}

void SpectralDataCache::SetColumn(std::uint32_t inIndex, std::uint32_t inChannel, const float* inValues,
                                  const Origin& inOrigin) {
    const std::lock_guard lock(mLock);
    // An Origin that passes also vouches for the length of inValues, since its values per column
    // equal those used here.
    if (!IsCurrent(inOrigin) || inChannel >= mTables.size() || inIndex >= mTables[inChannel].size()) return;
    SpectralColumn& column = mTables[inChannel][inIndex];
    if (!column) column.reset(new std::uint16_t[mValuesPerColumn]);
    // The fraction is cut off. Values must lie within 0 to 65535 after the cut, as converting
    // others is undefined.
    std::transform(inValues, inValues + mValuesPerColumn, column.get(),
                   [](float inValue) { return static_cast<std::uint16_t>(inValue); });
}

// The display ring.

/// Whether a view's columns are as wide as the ring's, to the thousandth of a sample, or, below one sample, to the
/// millionth.
bool SpectralDataCache::MatchesWidth(double inStep) const {
    // A step of 256.0005 matches a width of 256 (0.5 < 1), while 0.500002 does not match 0.5 (2 >
    // 1).
    return std::abs((inStep - mColumnWidth) * (inStep >= 1.0 ? 1000.0 : 1000000.0)) < 1.0;
}

std::size_t SpectralDataCache::GetSlot(std::int64_t inDisplayIndex) const {
    // Valid only for an index within the ring. Start slot and offset are then both below the
    // capacity, so one subtraction wraps the sum: with capacity 100, start slot 90 and origin 500,
    // index 515 gives 105, hence slot 5.
    const std::size_t slot = mStartSlot + static_cast<std::size_t>(inDisplayIndex - mDisplayOrigin);
    return slot < mCapacity ? slot : slot - mCapacity;
}

SpectralDataCache::DisplayGrid SpectralDataCache::SetDisplayRange(double inStart, double inEnd, std::uint32_t inCount,
                                                                  const Origin& inOrigin) {
    const std::lock_guard lock(mLock);
    if (!HasLayout(inOrigin) || mTables.empty() || inCount == 0) return {};
    const double step = (inEnd - inStart) / inCount;
    // A narrower view of the same column width moves about in the larger ring and keeps its
    // columns; more columns or another width drops them all.
    if (inCount > mCapacity || !MatchesWidth(step))
        Regrid(inStart, step, inCount);
    else
        Scroll(GetDisplayIndex(inStart, mColumnWidth), inCount);
    // Computed after the ring is placed, since Regrid may have changed the width.
    return {GetDisplayIndex(inStart, mColumnWidth), mColumnWidth};
}

void SpectralDataCache::Regrid(double inStart, double inStep, std::uint32_t inCount) {
    mColumnWidth = inStep;
    mDisplayOrigin = GetDisplayIndex(inStart, inStep);
    mCapacity = inCount;
    mStartSlot = 0;
    for (Ring& ring : mRings) {
        ring.values.resize(std::size_t(inCount) * mValuesPerColumn);
        // Clearing the flags is what matters; resizing may leave old values behind them.
        ring.valid.assign(inCount, false);
    }
}

/// Moves the ring as little as makes it span the columns.
void SpectralDataCache::Scroll(std::int64_t inFirst, std::uint32_t inCount) {
    const std::int64_t capacity = mCapacity, end = GetDisplayEnd();
    // With capacity 100 and origin 500, a view of 80 columns from 550 moves the origin to 530, one
    // from 480 moves it to 480, and one from 510 leaves it.
    const std::int64_t origin = std::min(std::max(mDisplayOrigin, inFirst + inCount - capacity), inFirst);
    const std::int64_t shift = origin - mDisplayOrigin;
    // The start slot moves along with the origin, so columns that stay keep their place in memory.
    // The remainder of a negative number is negative in C++, hence the second round.
    mStartSlot =
        static_cast<std::size_t>(((static_cast<std::int64_t>(mStartSlot) + shift) % capacity + capacity) % capacity);
    mDisplayOrigin = origin;
    // Slots that now stand for other columns still hold the old ones. Going from 500 to 530 clears
    // 600 to 629, going to 480 clears 480 to 499. This must follow the new origin and start slot,
    // through which InvalidateDisplay finds its slots.
    if (shift > 0)
        InvalidateDisplay(std::max(end, origin), GetDisplayEnd());
    else
        InvalidateDisplay(origin, std::min(origin - shift, GetDisplayEnd()));
}

void SpectralDataCache::SetDisplayColumn(double inTime, const std::uint16_t* inValues, const Origin& inOrigin) {
    const std::lock_guard lock(mLock);
    const std::int64_t index = GetDisplayIndex(inTime, mColumnWidth);
    // The view may have scrolled on while the column was being computed; one that has left the
    // ring is dropped.
    if (!IsCurrent(inOrigin) || index < mDisplayOrigin || index >= GetDisplayEnd()) return;
    const std::size_t slot = GetSlot(index);
    // inValues holds the channels one after another, a full column each.
    for (Ring& ring : mRings) {
        Copy(mValuesPerColumn, inValues, ring.values.data() + slot * mValuesPerColumn);
        ring.valid[slot] = true;
        inValues += mValuesPerColumn;
    }
}

bool SpectralDataCache::GetDisplayColumns(double inStart, double inEnd, std::uint32_t inCount,
                                          const Outputs& outColumns, double& outMissingStart,
                                          double& outMissingEnd) const {
    const std::lock_guard lock(mLock);
    // Start and end are swapped to form an empty stretch, which the first missing column widens by
    // minimum and maximum. If nothing is missing they stay so.
    outMissingStart = inEnd;
    outMissingEnd = inStart;
    if (inCount == 0) return true;
    const double step = (inEnd - inStart) / inCount;
    if (mRings.size() > outColumns.size() || !MatchesWidth(step) || inCount > mCapacity) {
        for (std::uint16_t* const output : outColumns) Zero(std::size_t(inCount) * mValuesPerColumn, output);
        // The ring is of no use here, so the whole view is requested, from a multiple of its own
        // step: a start of 1000 with step 256 becomes 768.
        outMissingStart = static_cast<double>(GetDisplayIndex(inStart, step)) * step;
        outMissingEnd = outMissingStart + inCount * step;
        return false;
    }
    bool complete = true;
    // Each channel is read even after one came up short, because ReadRing also fills the output.
    for (std::size_t channel = 0; channel < mRings.size(); ++channel)
        complete &=
            ReadRing(mRings[channel], inStart, inEnd, inCount, outColumns[channel], outMissingStart, outMissingEnd);
    return complete;
}

/// Missing columns before the ring, in it and after it each widen or replace the stretch to ask for; what one request
/// leaves out, the next one brings.
bool SpectralDataCache::ReadRing(const Ring& inRing, double inStart, double inEnd, std::uint32_t inCount,
                                 std::uint16_t* outColumns, double& ioMissingStart, double& ioMissingEnd) const {
    const std::size_t size = mValuesPerColumn;
    const std::int64_t first = GetDisplayIndex(inStart, mColumnWidth), end = first + inCount;
    const std::int64_t held = std::clamp(mDisplayOrigin, first, end);  // from here on the ring may have them
    // The lower bound is held, so a ring wholly before the view gives an empty middle and leaves
    // everything to the part after it.
    const std::int64_t heldEnd = std::clamp(GetDisplayEnd(), held, end);
    const auto getTime = [&](std::int64_t inIndex) { return static_cast<double>(inIndex) * mColumnWidth; };
    const auto getOutput = [&](std::int64_t inIndex) {
        return outColumns + static_cast<std::size_t>(inIndex - first) * size;
    };

    // The ring has at least as many columns as the view, so columns can be missing before it or
    // after it, but not both.
    bool complete = held == first && heldEnd == end;
    if (held > first) {
        Zero(static_cast<std::size_t>(held - first) * size, outColumns);
        ioMissingStart = getTime(first);
        ioMissingEnd = getTime(held);
    }
    for (std::int64_t i = held; i < heldEnd; ++i) {
        const std::size_t slot = GetSlot(i);
        if (inRing.valid[slot]) {
            Copy(size, inRing.values.data() + slot * size, getOutput(i));
            continue;
        }
        Zero(size, getOutput(i));
        // Gaps merge into one stretch: columns 503 and 510 at width 256 give 128768 to 130816,
        // valid columns between them included.
        ioMissingStart = std::min(ioMissingStart, getTime(i));
        ioMissingEnd = std::max(ioMissingEnd, getTime(i + 1));
        complete = false;
    }
    if (heldEnd < end) {
        Zero(static_cast<std::size_t>(end - heldEnd) * size, getOutput(heldEnd));
        ioMissingEnd = getTime(GetDisplayIndex(inEnd, mColumnWidth));
        ioMissingStart = ioMissingEnd - static_cast<double>(end - heldEnd) * mColumnWidth;
    }
    return complete;
}

}  // namespace vtb::spectral
