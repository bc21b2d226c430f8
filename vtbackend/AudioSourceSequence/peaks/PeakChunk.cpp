/*
 * Holds a short run of peaks as plain values, next to segments that say how wide the peaks are and
 * whether they are outdated. Cut, Join and Outdate leave the chunk as it is and build a new one:
 * values and segments first, the latter through Add, which keeps the length and the outdated
 * samples in step, and at last Finish, which takes the extremes from the values. GetSpan and Find
 * translate between a peak's index and a sample position by walking over the segments.
 */
#include "vtbackend/AudioSourceSequence/peaks/PeakChunk.h"

#include "vtbackend/layers/vuridevideraz/Utility.h"

#include <algorithm>

namespace vtb::pk {

PeakChunk::PeakChunk(std::int64_t inSamplesPerPeak, const PeakDatum* inValues, std::size_t inCount, PeakState inState)
    : mValues(inValues, inValues + inCount) {
    Add({inSamplesPerPeak, static_cast<std::uint32_t>(inCount), inState});
    Finish();
}

/// Its values are there already, or still to come.
void PeakChunk::Add(const PeakDataSegment& inSegment) {
    // AddPart passes a count of 0 for the middle when a part touches just two peaks; no empty
    // segment may be stored for it.
    if (inSegment.count == 0) return;
    const bool goesOn = !mSegments.empty() && mSegments.back().samplesPerPeak == inSegment.samplesPerPeak &&
                        mSegments.back().state == inSegment.state;
    if (goesOn)
        mSegments.back().count += inSegment.count;
    else
        mSegments.push_back(inSegment);
    mLength += inSegment.GetLength();
    if (inSegment.state == PeakState::Outdated) mSummary.outdated += inSegment.GetLength();
}

void PeakChunk::Finish() {
    mSegments.shrink_to_fit();
    mSummary.extremes = GetExtremes(0, mValues.size());
}

/// Adds what lies in [inStart, inEnd) of a segment, which is not empty; positions count from its start.
void PeakChunk::AddPart(const PeakDataSegment& inSegment, std::int64_t inStart, std::int64_t inEnd) {
    const std::int64_t width = inSegment.samplesPerPeak, first = inStart / width, last = (inEnd - 1) / width;
    if (first == last) return Add({inEnd - inStart, 1, inSegment.state});
    // With 128 samples per peak, [50, 300) touches peaks 0 to 2: 78 samples are left of the first,
    // one whole peak follows, and 300 - 256 = 44 remain of the last. A border on a peak's edge
    // gives a full width, which Add merges with the middle.
    Add({(first + 1) * width - inStart, 1, inSegment.state});
    Add({width, static_cast<std::uint32_t>(last - first - 1), inSegment.state});
    Add({inEnd - last * width, 1, inSegment.state});
}

PeakChunk PeakChunk::Cut(std::int64_t inStart, std::int64_t inEnd) const {
    PeakChunk part;
    // inEnd is exclusive, so the last peak is the one that covers inEnd - 1. The range must not be
    // empty and must lie inside the chunk.
    part.mValues.assign(&mValues[Find(inStart)], &mValues[Find(inEnd - 1)] + 1);
    std::int64_t position = 0;
    for (const PeakDataSegment& segment : mSegments) {
        const std::int64_t start = std::max<std::int64_t>(inStart - position, 0);
        const std::int64_t end = std::min(inEnd - position, segment.GetLength());
        if (start < end) part.AddPart(segment, start, end);
        position += segment.GetLength();
    }
    part.Finish();
    return part;
}

PeakChunk PeakChunk::Join(const PeakChunk& inNext) const {
    PeakChunk joined;
    joined.mValues.reserve(GetCount() + inNext.GetCount());
    joined.mSegments.reserve(mSegments.size() + inNext.mSegments.size());
    for (const PeakChunk* chunk : {this, &inNext}) {
        joined.mValues.insert(joined.mValues.end(), chunk->mValues.begin(), chunk->mValues.end());
        for (const PeakDataSegment& segment : chunk->mSegments) joined.Add(segment);
    }
    joined.Finish();
    return joined;
}

PeakChunk PeakChunk::Outdate() const {
    PeakChunk outdated;
    outdated.mValues = mValues;
    for (const PeakDataSegment& segment : mSegments)
        outdated.Add({segment.samplesPerPeak, segment.count, PeakState::Outdated});
    outdated.Finish();
    return outdated;
}

PeakDatum PeakChunk::GetExtremes(std::size_t inFirst, std::size_t inEnd) const {
    // No minimum lies above its maximum, so both kinds can be looked through at once.
    static_assert(sizeof(PeakDatum) == 2 * sizeof(float));
    PeakDatum extremes;
    vuridevideraz::utility::MinMax(2 * (inEnd - inFirst), &mValues[inFirst].minimum, extremes.minimum,
                                   extremes.maximum);
    return extremes;
}

PeakSpan PeakChunk::GetSpan(std::size_t inPeak) const {
    std::int64_t position = 0;
    auto segment = mSegments.begin();
    // inPeak must be below GetCount(), or the walk leaves the segments.
    for (; inPeak >= segment->count; ++segment) {
        inPeak -= segment->count;
        position += segment->GetLength();
    }
    position += segment->samplesPerPeak * static_cast<std::int64_t>(inPeak);
    return {position, position + segment->samplesPerPeak};
}

std::size_t PeakChunk::Find(std::int64_t inPosition) const {
    std::size_t peak = 0;
    auto segment = mSegments.begin();
    for (; inPosition >= segment->GetLength(); ++segment) {
        inPosition -= segment->GetLength();
        peak += segment->count;
    }
    // With 3 peaks of 128 samples and then several of 96, position 500 leaves 116 in the second
    // segment: peak 3 + 116 / 96 = 4.
    return peak + static_cast<std::size_t>(inPosition / segment->samplesPerPeak);
}

}  // namespace vtb::pk
