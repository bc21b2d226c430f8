#pragma once

#include "vtbackend/layers/vidavad/Locks.h"
#include "vtbackend/layers/vidavad/RefCounting.h"
#include "vtbackend/Spectral/FFTWindowType.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <cstdint>
#include <list>
#include <map>
#include <memory_resource>
#include <vector>

namespace vtb::spectral {

/// The spectrogram columns of one document. A column holds N magnitudes from 0 to 16383 for each channel.
///
/// There are two stores. The full-resolution columns serve views that are zoomed out: one for every 4 x N samples of
/// the document, where somebody looked. The display columns serve views that are zoomed in: one for every pixel on
/// screen. Views of one document, at several places and zooms, use them side by side, and scrolling reuses those that
/// stay. When there are too many, those that nobody has read for longest go.
///
/// The document's threads and the spectral worker use it at the same time. The lock is held for the whole of each
/// operation.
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
    std::uint32_t GetFFTSize() const;
    void SetWindowType(FFTWindowType inType);
    FFTWindowType GetWindowType() const;
    void SetDimensions(std::uint64_t inChannelCount, std::int64_t inLength);
    /// Frees all columns and forgets the channels; SetDimensions brings them back.
    void Clear();
    /// Forgets the columns that were computed from these samples.
    void InvalidateRange(std::int64_t inStart, std::int64_t inEnd);
    /// Moves with everything that makes computed columns wrong: InvalidateRange, Clear, new dimensions or settings.
    std::uint64_t GetChangeCount() const;

    // The full-resolution columns.
    std::int64_t GetSamplesPerColumn() const;
    bool HasColumn(std::uint32_t inIndex) const;  // in every channel
    /// A missing column reads as zeros, and gives false.
    bool GetColumn(std::uint32_t inIndex, const Outputs& outColumn) const;
    void SetColumn(std::uint32_t inIndex, std::uint32_t inChannel, const float* inValues, const Origin& inOrigin);

    // The display columns. Times are in samples; column k begins at k x width.
    struct DisplayGrid {
        std::int64_t first = 0;  // index of the column at the range's start
        double width = 0.0;      // 0: the cache has another layout than the caller
    };
    /// Where the columns of this range lie; those that the worker stores next are as wide.
    DisplayGrid SetDisplayRange(double inStart, double inEnd, std::uint32_t inCount, const Origin& inOrigin);
    /// inValues: N values a channel, channel after channel.
    void SetDisplayColumn(double inTime, const std::uint16_t* inValues, const Origin& inOrigin);
    /// Missing columns read as zeros; then it gives false and the stretch to ask for.
    bool GetDisplayColumns(double inStart, double inEnd, std::uint32_t inCount, const Outputs& outColumns,
                           double& outMissingStart, double& outMissingEnd);

private:
    using ChannelColumns = std::vector<std::vector<std::uint16_t>>;  // of all channels; empty until computed

    struct DisplayColumn {
        std::uint64_t lastRead;
        std::pmr::vector<std::uint16_t> values;  // of all channels, channel after channel
    };
    /// The display columns of one width, by index.
    struct Zoom {
        double width = 1.0;
        std::map<std::int64_t, DisplayColumn> columns;
    };

    SpectralDataCache() = default;

    void ForgetAll() VT_REQUIRES(mLock);
    std::int64_t CountColumns(std::int64_t inLength) const VT_REQUIRES(mLock);
    void ForgetColumns(std::int64_t inFirst, std::int64_t inEnd) VT_REQUIRES(mLock);
    bool HasLayout(const Origin& inOrigin) const VT_REQUIRES(mLock);
    bool IsCurrent(const Origin& inOrigin) const VT_REQUIRES(mLock);
    Zoom* FindZoom(double inColumnWidth) VT_REQUIRES(mLock);
    void MakeRoomForColumn() VT_REQUIRES(mLock);

    mutable vidavad::threads::CheckedMutex mLock;
    std::uint32_t mValuesPerColumn VT_GUARDED_BY(mLock) = 512;
    FFTWindowType mWindowType VT_GUARDED_BY(mLock) = kFFTWindowType_BlackmanHarris;
    std::uint64_t mChangeCount VT_GUARDED_BY(mLock) = 0;
    std::uint64_t mChannelCount VT_GUARDED_BY(mLock) = 0;
    std::int64_t mLength VT_GUARDED_BY(mLock) = 0;
    std::map<std::int64_t, ChannelColumns> mColumns VT_GUARDED_BY(mLock);  // full resolution, by index

    /// Of the display columns, so that neighbours mostly lie beside each other. A view copies thousands of them.
    std::pmr::unsynchronized_pool_resource mDisplayMemory VT_GUARDED_BY(mLock){
        {.max_blocks_per_chunk = 64, .largest_required_pool_block = 1 << 16}};
    std::list<Zoom> mZooms VT_GUARDED_BY(mLock);
    Zoom* mComputedZoom VT_GUARDED_BY(mLock) = nullptr;  // of the columns that the worker stores
    std::uint64_t mReadCount VT_GUARDED_BY(mLock) = 0;   // of display columns, written ones included
    std::size_t mLargestView VT_GUARDED_BY(mLock) = 0;   // columns
};

}  // namespace vtb::spectral
