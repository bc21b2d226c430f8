/*
 * Keeps computed spectrogram columns in two maps by index, one for full resolution and one in each
 * Zoom. The worker takes an Origin, computes, and stores with SetColumn, or with SetDisplayRange
 * and then SetDisplayColumn; a change in between moves mChangeCount, and the late column is
 * dropped. Readers get zeros where a column is missing, and GetDisplayColumns also names the
 * stretch to compute. The public operations take the lock, and the private helpers expect it to be
 * held.
 */
#include "vtbackend/AudioSourceSequence/spectra/SpectralDataCache.h"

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
    // Under half of the largest 64-bit number, so that adding a column count to such an index
    // cannot overflow.
    constexpr double kFar = 4e18;
    return static_cast<std::int64_t>(std::clamp(inValue, -kFar, kFar));
}

/// The display column that begins at a time, with room for what the product of index and width lost.
std::int64_t GetDisplayIndex(double inTime, double inWidth) {
    // A quotient of 6.9999999 would be cut to 6; with the thousandth added it gives 7.
    constexpr double kRounding = 0.001;
    return Truncate(inTime / inWidth + kRounding);
}

}  // namespace

SpectralDataCache::Ptr SpectralDataCache::Create() {
    return new SpectralDataCache;
}

// Layout.

void SpectralDataCache::SetFFTSize(std::uint32_t inValuesPerColumn) {
    const vidavad::threads::ScLock lock(mLock);
    if (inValuesPerColumn == mValuesPerColumn || inValuesPerColumn == 0) return;
    // The stored columns have the old length, and readers copy mValuesPerColumn values from each,
    // so none may outlive the change.
    ForgetAll();
    mValuesPerColumn = inValuesPerColumn;
}

std::uint32_t SpectralDataCache::GetFFTSize() const {
    const vidavad::threads::ScLock lock(mLock);
    return mValuesPerColumn;
}

void SpectralDataCache::SetWindowType(FFTWindowType inType) {
    const vidavad::threads::ScLock lock(mLock);
    if (inType == mWindowType) return;
    ForgetAll();
    mWindowType = inType;
}

FFTWindowType SpectralDataCache::GetWindowType() const {
    const vidavad::threads::ScLock lock(mLock);
    return mWindowType;
}

void SpectralDataCache::SetDimensions(std::uint64_t inChannelCount, std::int64_t inLength) {
    const vidavad::threads::ScLock lock(mLock);
    if (inChannelCount == mChannelCount && inLength == mLength) return;
    if (inChannelCount != mChannelCount) ForgetAll();
    ++mChangeCount;
    // Only shrinking drops columns: with N = 8, going from 160 samples to 96 drops columns 3 and
    // 4. When the document grows, the first index is not below the end, and nothing goes.
    ForgetColumns(CountColumns(inLength), CountColumns(mLength));
    mChannelCount = inChannelCount;
    mLength = inLength;
}

void SpectralDataCache::Clear() {
    const vidavad::threads::ScLock lock(mLock);
    ForgetAll();
    mChannelCount = 0;
}

void SpectralDataCache::ForgetAll() {
    ++mChangeCount;
    mColumns.clear();
    mZooms.clear();
    // After the columns are gone, since their values live in this memory.
    mDisplayMemory.release();
    // It pointed into mZooms. Until the next SetDisplayRange, SetDisplayColumn stores nothing.
    mComputedZoom = nullptr;
}

/// Of the full-resolution columns that begin before the position.
std::int64_t SpectralDataCache::CountColumns(std::int64_t inLength) const {
    const std::int64_t width = kSamplesPerValue * mValuesPerColumn;
    // Rounds up, so that a column begun counts: at 32 samples a column, 32 samples make 1 and 33
    // make 2.
    return inLength > 0 ? (inLength - 1) / width + 1 : 0;
}

void SpectralDataCache::ForgetColumns(std::int64_t inFirst, std::int64_t inEnd) {
    if (inFirst < inEnd) mColumns.erase(mColumns.lower_bound(inFirst), mColumns.lower_bound(inEnd));
}

// Changes of the audio.

void SpectralDataCache::InvalidateRange(std::int64_t inStart, std::int64_t inEnd) {
    const vidavad::threads::ScLock lock(mLock);
    ++mChangeCount;
    // With N = 8, samples 224 to 288 give columns 7 up to 9, the last not included.
    ForgetColumns(std::max<std::int64_t>(inStart, 0) / (kSamplesPerValue * mValuesPerColumn), CountColumns(inEnd));

    // A display column was computed from the N samples on each side of its time.
    const double reach = mValuesPerColumn;
    for (Zoom& zoom : mZooms) {
        const std::int64_t from = GetDisplayIndex(static_cast<double>(inStart) - reach, zoom.width);
        // One width more rounds the end up. With N = 8 and a width of 10, an edit from 50 to 51
        // gives 42 / 10 = 4 and 69 / 10 = 6, so columns 4 and 5 go.
        const std::int64_t to = GetDisplayIndex(static_cast<double>(inEnd) + reach + zoom.width, zoom.width);
        if (from < to) zoom.columns.erase(zoom.columns.lower_bound(from), zoom.columns.lower_bound(to));
    }
}

std::uint64_t SpectralDataCache::GetChangeCount() const {
    const vidavad::threads::ScLock lock(mLock);
    return mChangeCount;
}

bool SpectralDataCache::HasLayout(const Origin& inOrigin) const {
    return inOrigin.valuesPerColumn == mValuesPerColumn && inOrigin.channelCount == mChannelCount;
}

bool SpectralDataCache::IsCurrent(const Origin& inOrigin) const {
    // The window type needs no field in Origin, as changing it moves the count.
    return inOrigin.changeCount == mChangeCount && HasLayout(inOrigin);
}

// The full-resolution columns.

std::int64_t SpectralDataCache::GetSamplesPerColumn() const {
    const vidavad::threads::ScLock lock(mLock);
    return kSamplesPerValue * mValuesPerColumn;
}

bool SpectralDataCache::HasColumn(std::uint32_t inIndex) const {
    const vidavad::threads::ScLock lock(mLock);
    const auto found = mColumns.find(inIndex);
    // With no channels nothing can be missing, so that any column counts as there.
    if (found == mColumns.end()) return mChannelCount == 0;
    return std::none_of(found->second.begin(), found->second.end(),
                        [](const auto& inValues) { return inValues.empty(); });
}

bool SpectralDataCache::GetColumn(std::uint32_t inIndex, const Outputs& outColumn) const {
    const vidavad::threads::ScLock lock(mLock);
    // With too few buffers the column counts as missing, and those given are filled with zeros.
    const bool isRoomForAll = mChannelCount <= outColumn.size();
    const auto found = isRoomForAll ? mColumns.find(inIndex) : mColumns.end();
    bool isComplete = isRoomForAll;
    for (std::size_t channel = 0; channel < std::min(mChannelCount, outColumn.size()); ++channel) {
        if (found != mColumns.end() && !found->second[channel].empty()) {
            Copy(mValuesPerColumn, found->second[channel].data(), outColumn[channel]);
        } else {
            Zero(mValuesPerColumn, outColumn[channel]);
            isComplete = false;
        }
    }
    return isComplete;
}

void SpectralDataCache::SetColumn(std::uint32_t inIndex, std::uint32_t inChannel, const float* inValues,
                                  const Origin& inOrigin) {
    const vidavad::threads::ScLock lock(mLock);
    // The check of the origin also makes sure that inValues was made for the present N, which is
    // how many values are read below.
    if (!IsCurrent(inOrigin) || inChannel >= mChannelCount || inIndex >= CountColumns(mLength)) return;
    ChannelColumns& columns = mColumns[inIndex];
    // Makes an empty place for each channel. Those not stored yet stay empty, by which HasColumn
    // and GetColumn know them.
    columns.resize(mChannelCount);
    columns[inChannel].resize(mValuesPerColumn);
    std::transform(inValues, inValues + mValuesPerColumn, columns[inChannel].begin(),
                   [](float inValue) { return static_cast<std::uint16_t>(inValue); });
}

// The display columns.

/// The one whose columns are as wide to the thousandth of a sample, or, below one sample, to the millionth; null when
/// there is none.
SpectralDataCache::Zoom* SpectralDataCache::FindZoom(double inColumnWidth) {
    const double tolerance = inColumnWidth >= 1.0 ? 1e-3 : 1e-6;
    const auto found = std::find_if(mZooms.begin(), mZooms.end(), [&](const Zoom& inZoom) {
        return std::abs(inColumnWidth - inZoom.width) < tolerance;
    });
    return found == mZooms.end() ? nullptr : &*found;
}

SpectralDataCache::DisplayGrid SpectralDataCache::SetDisplayRange(double inStart, double inEnd, std::uint32_t inCount,
                                                                  const Origin& inOrigin) {
    const vidavad::threads::ScLock lock(mLock);
    // The layout is enough here, since the grid does not depend on the sound. SetDisplayColumn
    // checks for edits with each column.
    if (!HasLayout(inOrigin) || mChannelCount == 0 || inCount == 0) return {};
    const double width = (inEnd - inStart) / inCount;
    mComputedZoom = FindZoom(width);
    // mZooms is a list, so this pointer stays good when others are added or removed.
    if (!mComputedZoom) mComputedZoom = &mZooms.emplace_back(Zoom{width, {}});
    // Answers with the width of the zoom and not the one asked for, so that columns of slightly
    // different requests fall on the same indices.
    return {GetDisplayIndex(inStart, mComputedZoom->width), mComputedZoom->width};
}

void SpectralDataCache::SetDisplayColumn(double inTime, const std::uint16_t* inValues, const Origin& inOrigin) {
    const vidavad::threads::ScLock lock(mLock);
    if (!IsCurrent(inOrigin) || !mComputedZoom) return;
    // Before the insertion, so that the new column is not among those that may go.
    MakeRoomForColumn();
    const std::size_t count = mChannelCount * mValuesPerColumn;
    mComputedZoom->columns.insert_or_assign(GetDisplayIndex(inTime, mComputedZoom->width),
                                            DisplayColumn{++mReadCount, {inValues, inValues + count, &mDisplayMemory}});
}

bool SpectralDataCache::GetDisplayColumns(double inStart, double inEnd, std::uint32_t inCount,
                                          const Outputs& outColumns, double& outMissingStart, double& outMissingEnd) {
    const vidavad::threads::ScLock lock(mLock);
    // An empty stretch, end before start, which stays so when nothing is missing.
    outMissingStart = inEnd;
    outMissingEnd = inStart;
    if (inCount == 0) return true;
    mLargestView = std::max<std::size_t>(mLargestView, inCount);
    // Stands in for an unknown width, so that the loop below finds every column missing. Reading
    // thus adds no zoom to the list.
    Zoom none{(inEnd - inStart) / inCount, {}};
    Zoom* const known = mChannelCount <= outColumns.size() ? FindZoom(none.width) : nullptr;
    Zoom& zoom = known ? *known : none;
    const std::int64_t first = GetDisplayIndex(inStart, zoom.width);
    std::int64_t missing = first + inCount, missingEnd = first;
    auto column = zoom.columns.lower_bound(first);
    // One search is enough: column stays at the first stored index not below first + i, and moves
    // on only when it was used.
    for (std::uint32_t i = 0; i < inCount; ++i) {
        const std::size_t offset = std::size_t(i) * mValuesPerColumn;
        if (column != zoom.columns.end() && column->first == first + i) {
            column->second.lastRead = ++mReadCount;
            for (std::size_t channel = 0; channel < mChannelCount; ++channel)
                Copy(mValuesPerColumn, column->second.values.data() + channel * mValuesPerColumn,
                     outColumns[channel] + offset);
            ++column;
            continue;
        }
        for (std::uint16_t* const output : outColumns) Zero(mValuesPerColumn, output + offset);
        missing = std::min(missing, first + i);
        // A single stretch from the first gap to the last: if 10 and 13 are missing at a width of
        // 10, it runs from 100 to 140, over the stored 11 and 12.
        missingEnd = first + i + 1;
    }
    if (missing >= missingEnd) return true;
    outMissingStart = static_cast<double>(missing) * zoom.width;
    outMissingEnd = static_cast<double>(missingEnd) * zoom.width;
    return false;
}

/// Four views always fit, and as many more as some memory holds. A quarter goes at once, so that this is rare.
void SpectralDataCache::MakeRoomForColumn() {
    constexpr std::size_t kViews = 4, kMemory = std::size_t(64) << 20;
    const std::size_t columnSize = std::max<std::size_t>(mChannelCount * mValuesPerColumn * sizeof(std::uint16_t), 1);
    std::size_t count = 0;
    for (const Zoom& zoom : mZooms) count += zoom.columns.size();
    // The largest of the three limits counts. One channel with N = 1 << 20 takes 2 MiB a column,
    // so 32 fit, unless four views need more. The limit is never below 4, which keeps the list of
    // reads from being empty.
    if (count < std::max({kViews * mLargestView, kMemory / columnSize, kViews})) return;

    std::vector<std::uint64_t> reads;
    for (const Zoom& zoom : mZooms)
        for (const auto& [index, column] : zoom.columns) reads.push_back(column.lastRead);
    const auto oldest = reads.begin() + static_cast<std::ptrdiff_t>(count / 4);
    std::nth_element(reads.begin(), oldest, reads.end());
    // The read counts differ from column to column, so at 32 columns those up to the one at place
    // 8 go, which makes 9.
    for (Zoom& zoom : mZooms)
        std::erase_if(zoom.columns, [&](const auto& inEntry) { return inEntry.second.lastRead <= *oldest; });
    // The computed zoom stays even when empty, as SetDisplayColumn is about to insert into it.
    std::erase_if(mZooms, [computed = mComputedZoom](const Zoom& inZoom) {
        return inZoom.columns.empty() && &inZoom != computed;
    });
}

}  // namespace vtb::spectral
