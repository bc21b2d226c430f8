#pragma once

#include "vtbackend/AudioSourceSequence/ChunkedRun.h"
#include "vtbackend/AudioSourceSequence/peaks/PeakChunk.h"

#include <cstddef>
#include <cstdint>
#include <vector>

namespace vtb::pk {

/// Thousands of peaks as a run of chunks, and itself a chunk of a longer run: positions count from its start.
///
/// An edit makes new groups only around its place, so an undo step shares nearly the whole list of chunks with the
/// document. A single list would be copied with each step, and in a recording of hours is far longer than the edit.
class PeakGroup {
public:
    static constexpr std::size_t kMaxItems = 16 * PeakChunk::kMaxItems;  // a scan makes groups anew all the time
    using Summary = PeakChunk::Summary;

    PeakGroup(std::int64_t inSamplesPerPeak, const PeakDatum* inValues, std::size_t inCount, PeakState inState);

    std::size_t GetCount() const { return mFirstPeaks.back(); }
    std::int64_t GetLength() const { return mChunks.GetLength(); }
    const Summary& GetSummary() const { return mSummary; }
    PeakGroup Cut(std::int64_t inStart, std::int64_t inEnd) const { return PeakGroup(mChunks.Copy(inStart, inEnd)); }
    PeakGroup Join(const PeakGroup& inNext) const;
    PeakGroup Outdate() const;  // the same peaks, outdated

    std::vector<PeakDataSegment> GetSegments() const;
    const PeakDatum& GetValue(std::size_t inPeak) const;
    PeakDatum GetExtremes(std::size_t inFirst, std::size_t inEnd) const;
    PeakSpan GetSpan(std::size_t inPeak) const;
    std::size_t Find(std::int64_t inPosition) const;

private:
    using Run = ChunkedRun<PeakChunk>;

    explicit PeakGroup(Run inChunks);
    std::size_t FindChunk(std::size_t inPeak) const;
    PeakDatum GetExtremesInChunk(std::size_t inChunk, std::size_t inFirst, std::size_t inEnd) const;

    Run mChunks;
    std::vector<std::size_t> mFirstPeaks{0};  // of each chunk, and behind them the count of all
    Summary mSummary;
};

}  // namespace vtb::pk
