#include "vtbackend/AudioSourceSequence/peaks/PeakChunk.h"

#include "vtbackend/layers/vuridevideraz/Utility.h"

#include <algorithm>

namespace vtb::pk {

PeakChunk::PeakChunk(std::int64_t inSamplesPerPeak, const PeakDatum* inValues, std::size_t inCount) {
    mValues.reserve(inCount);
    Add(inSamplesPerPeak, inValues, inCount);
    Finish();
}

void PeakChunk::Add(std::int64_t inSamplesPerPeak, const PeakDatum* inValues, std::size_t inCount) {
    if (inCount == 0) return;
    if (mSegments.empty() || mSegments.back().samplesPerPeak != inSamplesPerPeak)
        mSegments.push_back({inSamplesPerPeak, 0});
    mSegments.back().count += static_cast<std::uint32_t>(inCount);
    mValues.insert(mValues.end(), inValues, inValues + inCount);
    mLength += inSamplesPerPeak * static_cast<std::int64_t>(inCount);
}

void PeakChunk::Finish() {
    mValues.shrink_to_fit();
    mSegments.shrink_to_fit();
    mExtremes = GetExtremes(0, mValues.size());
}

/// Adds what lies in [inStart, inEnd) of a segment, which is not empty; positions count from its start.
void PeakChunk::AddPart(std::int64_t inSamplesPerPeak, const PeakDatum* inValues, std::int64_t inStart,
                        std::int64_t inEnd) {
    const std::int64_t first = inStart / inSamplesPerPeak, last = (inEnd - 1) / inSamplesPerPeak;
    if (first == last) return Add(inEnd - inStart, inValues + first, 1);
    Add((first + 1) * inSamplesPerPeak - inStart, inValues + first, 1);
    Add(inSamplesPerPeak, inValues + first + 1, static_cast<std::size_t>(last - first - 1));
    Add(inEnd - last * inSamplesPerPeak, inValues + last, 1);
}

PeakChunk PeakChunk::Cut(std::int64_t inStart, std::int64_t inEnd) const {
    PeakChunk part;
    const PeakDatum* values = mValues.data();
    std::int64_t position = 0;
    for (const PeakDataSegment& segment : mSegments) {
        const std::int64_t length = segment.samplesPerPeak * segment.count;
        const std::int64_t start = std::max<std::int64_t>(inStart - position, 0);
        const std::int64_t end = std::min(inEnd - position, length);
        if (start < end) part.AddPart(segment.samplesPerPeak, values, start, end);
        values += segment.count;
        position += length;
    }
    part.Finish();
    return part;
}

PeakChunk PeakChunk::Join(const PeakChunk& inNext) const {
    PeakChunk joined;
    joined.mValues.reserve(GetCount() + inNext.GetCount());
    joined.mSegments.reserve(mSegments.size() + inNext.mSegments.size());
    for (const PeakChunk* chunk : {this, &inNext}) {
        const PeakDatum* values = chunk->mValues.data();
        for (const PeakDataSegment& segment : chunk->mSegments) {
            joined.Add(segment.samplesPerPeak, values, segment.count);
            values += segment.count;
        }
    }
    joined.Finish();
    return joined;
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
    for (; inPeak >= segment->count; ++segment) {
        inPeak -= segment->count;
        position += segment->samplesPerPeak * segment->count;
    }
    position += segment->samplesPerPeak * static_cast<std::int64_t>(inPeak);
    return {position, position + segment->samplesPerPeak};
}

std::size_t PeakChunk::Find(std::int64_t inPosition) const {
    std::size_t peak = 0;
    auto segment = mSegments.begin();
    for (; inPosition >= segment->samplesPerPeak * segment->count; ++segment) {
        inPosition -= segment->samplesPerPeak * segment->count;
        peak += segment->count;
    }
    return peak + static_cast<std::size_t>(inPosition / segment->samplesPerPeak);
}

}  // namespace vtb::pk
