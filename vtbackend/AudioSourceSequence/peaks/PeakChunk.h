#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <vector>

namespace vtb::pk {

/// The smallest and largest sample of a stretch.
struct PeakDatum {
    float minimum = 0.0f;
    float maximum = 0.0f;

    void Include(const PeakDatum& inOther) {
        minimum = std::min(minimum, inOther.minimum);
        maximum = std::max(maximum, inOther.maximum);
    }
    bool operator==(const PeakDatum&) const = default;
};

/// Whether peaks say what the audio is now.
enum class PeakState : std::uint8_t {
    Current,
    Outdated  // not measured yet, or the audio has changed since: a scan is to measure them
};

/// So many peaks of equal width and state that follow each other.
struct PeakDataSegment {
    std::int64_t samplesPerPeak = 0;
    std::uint32_t count = 0;
    PeakState state = PeakState::Current;

    std::int64_t GetLength() const { return samplesPerPeak * count; }
};

/// The samples [start, end) that a peak stands for.
struct PeakSpan {
    std::int64_t start = 0;
    std::int64_t end = 0;
};

/// Up to a thousand peaks; positions count from its start.
class PeakChunk {
public:
    static constexpr std::size_t kMaxItems = 1024;  // an edit copies those around its place
    struct Summary {
        PeakDatum extremes;
        std::int64_t outdated = 0;  // samples
    };

    PeakChunk(std::int64_t inSamplesPerPeak, const PeakDatum* inValues, std::size_t inCount, PeakState inState);

    std::size_t GetCount() const { return mValues.size(); }
    std::int64_t GetLength() const { return mLength; }
    const Summary& GetSummary() const { return mSummary; }
    PeakChunk Cut(std::int64_t inStart, std::int64_t inEnd) const;
    PeakChunk Join(const PeakChunk& inNext) const;
    PeakChunk Outdate() const;  // the same peaks, outdated

    const std::vector<PeakDataSegment>& GetSegments() const { return mSegments; }
    const std::vector<PeakDatum>& GetValues() const { return mValues; }
    PeakDatum GetExtremes(std::size_t inFirst, std::size_t inEnd) const;
    PeakSpan GetSpan(std::size_t inPeak) const;
    std::size_t Find(std::int64_t inPosition) const;

private:
    PeakChunk() = default;
    void Add(const PeakDataSegment& inSegment);
    void Finish();
    void AddPart(const PeakDataSegment& inSegment, std::int64_t inStart, std::int64_t inEnd);

    std::vector<PeakDatum> mValues;
    std::vector<PeakDataSegment> mSegments;  // neighbours differ in width or state
    std::int64_t mLength = 0;
    Summary mSummary;
};

}  // namespace vtb::pk
