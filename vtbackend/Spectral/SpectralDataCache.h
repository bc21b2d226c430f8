#pragma once

#include "vtbackend/layers/vidavad/RefCounting.h"
#include "vtbackend/Spectral/FFTWindowType.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <cstdint>
#include <deque>
#include <memory>
#include <mutex>
#include <vector>

namespace vtb::spectral {

/// The spectrogram columns of one document. A column holds N magnitudes from 0 to 16383 for each channel.
///
/// There are two stores. The full-resolution table serves views that are zoomed out: one column for every 4 x N samples
/// of the document, filled where somebody looked. The display ring serves the view that is zoomed in: exactly the
/// columns on screen, and scrolling reuses those that stay.
///
/// The document's threads and the spectral worker use it at the same time. mLock guards everything, and is held for the
/// whole of each operation.
class SpectralDataCache : public vidavad::utility::RefCountedObject {
public:
    using Ptr = boost::intrusive_ptr<SpectralDataCache>;
    using Outputs = std::vector<std::uint16_t*>;  // one a channel

    /// What a column was computed for. The worker takes it before it reads audio and hands it back with the column, so
    /// that sound which was edited meanwhile, or a column of another size, never gets in.
    struct Origin {
        std::uint32_t valuesPerColumn = 0;
        std::uint64_t channelCount = 0;
        std::uint64_t changeCount = 0;
    };

    static Ptr Create();

    void SetFFTSize(std::uint32_t inValuesPerColumn);  // N; 0 is ignored
    void SetWindowType(FFTWindowType inType);          // the cache only notices that it changed
    void SetDimensions(std::uint64_t inChannelCount, std::int64_t inLength);
    /// Frees all columns and forgets the channels; SetDimensions brings them back.
    void Clear();
    /// Forgets the columns that were computed from these samples.
    void InvalidateRange(std::int64_t inStart, std::int64_t inEnd);
    /// Moves with everything that makes computed columns wrong: InvalidateRange, Clear, new dimensions or settings.
    std::uint64_t GetChangeCount() const;

    // The full-resolution table.
    std::int64_t GetSamplesPerColumn() const;
    bool HasColumn(std::uint32_t inIndex) const;  // in every channel
    /// A missing column reads as zeros, and gives false.
    bool GetColumn(std::uint32_t inIndex, const Outputs& outColumn) const;
    void SetColumn(std::uint32_t inIndex, std::uint32_t inChannel, const float* inValues, const Origin& inOrigin);

    // The display ring. Times are in samples; column k begins at k x width.
    struct DisplayGrid {
        std::int64_t first = 0;  // index of the column at the range's start
        double width = 0.0;      // 0: the cache has another layout than the caller
    };
    /// Makes the ring span these columns.
    DisplayGrid SetDisplayRange(double inStart, double inEnd, std::uint32_t inCount, const Origin& inOrigin);
    /// inValues: N values a channel, channel after channel.
    void SetDisplayColumn(double inTime, const std::uint16_t* inValues, const Origin& inOrigin);
    /// Missing columns read as zeros; then it gives false and the stretch to ask for.
    bool GetDisplayColumns(double inStart, double inEnd, std::uint32_t inCount, const Outputs& outColumns,
                           double& outMissingStart, double& outMissingEnd) const;

private:
    using SpectralColumn = std::unique_ptr<std::uint16_t[]>;  // null until computed
    using Table = std::deque<SpectralColumn>;                 // grows without moving what it holds

    /// The display columns of one channel, in one piece.
    struct Ring {
        std::vector<std::uint16_t> values;
        std::vector<std::uint8_t> valid;  // a flag for each slot
    };

    SpectralDataCache() = default;

    // Called with the lock held.
    void ClearImpl();
    void LayOut(std::uint64_t inChannelCount);
    std::size_t CountColumns() const;
    bool HasLayout(const Origin& inOrigin) const;
    bool IsCurrent(const Origin& inOrigin) const;
    const std::uint16_t* FindColumn(const Table& inTable, std::uint32_t inIndex) const;
    bool MatchesWidth(double inStep) const;
    std::int64_t GetDisplayEnd() const { return mDisplayOrigin + mCapacity; }
    std::size_t GetSlot(std::int64_t inDisplayIndex) const;
    void InvalidateDisplay(std::int64_t inFirst, std::int64_t inEnd);
    void Regrid(double inStart, double inStep, std::uint32_t inCount);
    void Scroll(std::int64_t inFirst, std::uint32_t inCount);
    bool ReadRing(const Ring& inRing, double inStart, double inEnd, std::uint32_t inCount, std::uint16_t* outColumns,
                  double& ioMissingStart, double& ioMissingEnd) const;

    mutable std::mutex mLock;
    std::uint32_t mValuesPerColumn = 512;
    FFTWindowType mWindowType = kFFTWindowType_BlackmanHarris;
    std::uint64_t mChangeCount = 0;
    std::int64_t mLength = 0;

    std::int64_t mSamplesPerColumn = 2048;
    std::vector<Table> mTables;

    std::vector<Ring> mRings;
    std::int64_t mDisplayOrigin = 0;  // index of the first column; the ring spans mCapacity from there
    std::uint32_t mCapacity = 0;      // 0 until the first view
    std::size_t mStartSlot = 0;       // holds the first column
    double mColumnWidth = 1.0;
};

}  // namespace vtb::spectral
