/*
 * Answers questions about peaks and sample positions across a run of chunks. A call first finds
 * the chunk, by peak number through mFirstPeaks or by position through the run, and then asks it
 * with numbers counted from the chunk's own start. Join and Outdate change a copy of the run and
 * build a new group from it, so that existing groups stay as they are.
 */
#include "vtbackend/AudioSourceSequence/peaks/PeakGroup.h"

#include <algorithm>
#include <utility>

namespace vtb::pk {

PeakGroup::PeakGroup(std::int64_t inSamplesPerPeak, const PeakDatum* inValues, std::size_t inCount, PeakState inState)
    : PeakGroup([&] {
          Run chunks;
          chunks.Append(inCount, [&](std::size_t inFirst, std::size_t inChunkCount) {
              return PeakChunk(inSamplesPerPeak, inValues + inFirst, inChunkCount, inState);
          });
          return chunks;
      }()) {}

PeakGroup::PeakGroup(Run inChunks) : mChunks(std::move(inChunks)) {
    mFirstPeaks.reserve(mChunks.GetPlaces().size() + 1);
    for (const auto& place : mChunks.GetPlaces()) {
        mFirstPeaks.push_back(mFirstPeaks.back() + place.chunk->GetCount());
        mSummary.outdated += place.summary.outdated;
    }
    // Has to follow the loop, as GetExtremes searches mFirstPeaks. The range covers the chunks
    // whole, so it merges their summaries and reads no single peak.
    mSummary.extremes = GetExtremes(0, GetCount());
}

PeakGroup PeakGroup::Join(const PeakGroup& inNext) const {
    Run chunks = mChunks;
    chunks.Replace(GetLength(), GetLength(), inNext.mChunks);
    return PeakGroup(std::move(chunks));
}

PeakGroup PeakGroup::Outdate() const {
    Run chunks = mChunks;
    chunks.ChangeAll([](const PeakChunk& inChunk) { return inChunk.Outdate(); });
    return PeakGroup(std::move(chunks));
}

std::vector<PeakDataSegment> PeakGroup::GetSegments() const {
    std::vector<PeakDataSegment> segments;
    for (const auto& place : mChunks.GetPlaces())
        segments.insert(segments.end(), place.chunk->GetSegments().begin(), place.chunk->GetSegments().end());
    return segments;
}

std::size_t PeakGroup::FindChunk(std::size_t inPeak) const {
    // Chunks of 3 and 5 peaks give the list 0, 3, 8. For peak 3 the first greater entry is 8, at
    // index 2, so it lies in chunk 1.
    return static_cast<std::size_t>(std::ranges::upper_bound(mFirstPeaks, inPeak) - mFirstPeaks.begin()) - 1;
}

const PeakDatum& PeakGroup::GetValue(std::size_t inPeak) const {
    const std::size_t i = FindChunk(inPeak);
    return mChunks.GetPlaces()[i].chunk->GetValues()[inPeak - mFirstPeaks[i]];
}

// inFirst must be a peak of the group and inEnd at most the count, so that the list's last entry
// ends the loop.
PeakDatum PeakGroup::GetExtremes(std::size_t inFirst, std::size_t inEnd) const {
    std::size_t i = FindChunk(inFirst);
    PeakDatum extremes = GetExtremesInChunk(i, inFirst, inEnd);
    while (mFirstPeaks[++i] < inEnd) extremes.Include(GetExtremesInChunk(i, inFirst, inEnd));
    return extremes;
}

PeakDatum PeakGroup::GetExtremesInChunk(std::size_t inChunk, std::size_t inFirst, std::size_t inEnd) const {
    const auto& place = mChunks.GetPlaces()[inChunk];
    const std::size_t first = mFirstPeaks[inChunk], end = mFirstPeaks[inChunk + 1];
    if (inFirst <= first && end <= inEnd) return place.summary.extremes;
    // Clips the range to the chunk: peaks 2 to 5 of the group are 0 to 2 in a chunk that holds 3
    // to 8.
    return place.chunk->GetExtremes(std::max(inFirst, first) - first, std::min(inEnd, end) - first);
}

PeakSpan PeakGroup::GetSpan(std::size_t inPeak) const {
    const std::size_t i = FindChunk(inPeak);
    const auto& place = mChunks.GetPlaces()[i];
    const PeakSpan span = place.chunk->GetSpan(inPeak - mFirstPeaks[i]);
    return {place.start + span.start, place.start + span.end};
}

std::size_t PeakGroup::Find(std::int64_t inPosition) const {
    const std::size_t i = mChunks.Find(inPosition);
    const auto& place = mChunks.GetPlaces()[i];
    return mFirstPeaks[i] + place.chunk->Find(inPosition - place.start);
}

}  // namespace vtb::pk
