#pragma once

#include "vidavad/FileSupport.h"
#include "vidavad/RefCounting.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <cstddef>
#include <cstdint>
#include <iterator>
#include <type_traits>
#include <vector>

namespace vtb::pk {

/// The smallest and largest sample of a stretch.
struct PeakDatum {
    float minimum = 0.0f;
    float maximum = 0.0f;
    bool operator==(const PeakDatum&) const = default;
};

/// Peaks of equal width: peak k covers [start + k * samplesPerPeak, start + (k + 1) * samplesPerPeak).
struct PeakDataSegment {
    std::int64_t start = 0;
    std::int64_t samplesPerPeak = 0;
    std::vector<PeakDatum> values;
    std::int64_t GetEnd() const { return start + static_cast<std::int64_t>(values.size()) * samplesPerPeak; }
};

/// Walks over all peaks in the order of the samples, across segments.
template <bool IsConst>
class PeakDataIteratorBase {
public:
    using SegmentIterator = std::conditional_t<IsConst, std::vector<PeakDataSegment>::const_iterator,
                                               std::vector<PeakDataSegment>::iterator>;
    using SegmentVector = std::conditional_t<IsConst, const std::vector<PeakDataSegment>, std::vector<PeakDataSegment>>;
    using iterator_category = std::bidirectional_iterator_tag;
    using difference_type = std::ptrdiff_t;
    using value_type = PeakDatum;
    using reference = std::conditional_t<IsConst, const PeakDatum&, PeakDatum&>;
    using pointer = std::conditional_t<IsConst, const PeakDatum*, PeakDatum*>;

    PeakDataIteratorBase() = default;
    PeakDataIteratorBase(SegmentVector& inSegments, SegmentIterator inSegment, std::size_t inIndex);
    operator PeakDataIteratorBase<true>() const;

    PeakDataIteratorBase& operator++();
    PeakDataIteratorBase operator++(int);
    PeakDataIteratorBase& operator--();
    PeakDataIteratorBase operator--(int);
    PeakDataIteratorBase& operator+=(difference_type inCount);
    PeakDataIteratorBase& operator-=(difference_type inCount) { return *this += -inCount; }
    PeakDataIteratorBase operator+(difference_type inCount) const { return PeakDataIteratorBase(*this) += inCount; }
    PeakDataIteratorBase operator-(difference_type inCount) const { return PeakDataIteratorBase(*this) -= inCount; }
    reference operator*() const { return mSegment->values[mIndex]; }
    pointer operator->() const { return &**this; }
    bool operator==(const PeakDataIteratorBase& r) const { return mSegment == r.mSegment && mIndex == r.mIndex; }

    std::int64_t GetStartOffset() const;
    std::int64_t GetEndOffset() const;

private:
    friend class PeakData;
    template <bool>
    friend class PeakDataIteratorBase;

    SegmentIterator mBegin{};
    SegmentIterator mEnd{};
    SegmentIterator mSegment{};  // mEnd and index 0 at the end
    std::size_t mIndex = 0;
};
using PeakDataIterator = PeakDataIteratorBase<false>;
using PeakDataConstIterator = PeakDataIteratorBase<true>;

/// The overview of one stretch of a channel: segments of peaks that follow each other without gaps. An edit moves, cuts
/// and inserts peaks instead of reading the audio again; a cut inside a peak makes two narrower ones of its value.
///
/// Not locked: its peak channel guards it.
class PeakData : public vidavad::utility::RefCountedObject {
public:
    using Ptr = boost::intrusive_ptr<PeakData>;

    explicit PeakData(std::int64_t inStartOffset = 0);
    PeakData(const PeakData&) = default;
    ~PeakData() override;

    std::int64_t GetStartOffset() const { return mStartOffset; }
    std::int64_t GetEndOffset() const;
    void SetStartOffset(std::int64_t inOffset);  // moves the whole run
    std::size_t size() const;                    // peaks, not segments
    bool empty() const { return mSegments.empty(); }
    void Clear();  // the start offset stays

    PeakDataIterator begin();
    PeakDataIterator end();
    PeakDataConstIterator begin() const;
    PeakDataConstIterator end() const;
    /// The peak that covers the position; end() outside.
    PeakDataIterator Find(std::int64_t inPosition);
    PeakDataConstIterator Find(std::int64_t inPosition) const;

    /// inStart is the present end.
    void Append(std::int64_t inStart, std::int64_t inSamplesPerPeak, std::vector<PeakDatum> inValues);
    /// Makes the position the start of a segment; the cut stays until the next other change.
    void Split(std::int64_t inPosition);
    Ptr GetRange(PeakDataConstIterator inFirst, PeakDataConstIterator inLast) const;
    /// Both at segment starts. With inKeepFollowingPositions the peaks before the gap move right instead.
    void RippleDelete(PeakDataIterator inFirst, PeakDataIterator inLast, bool inKeepFollowingPositions);
    void Insert(const Ptr& inOther);
    /// Only inside the existing range.
    void Overwrite(const Ptr& inOther);
    void Zero(PeakDataIterator inFirst, PeakDataIterator inLast);

    void WriteToStream(vidavad::filesupport::OPlatformByteStream& ioStream) const;
    /// Throws file_exception for a damaged stream.
    void LoadFromStream(vidavad::filesupport::IPlatformByteStream& ioStream);

private:
    void FixStartOffsets();
    void Consolidate();

    std::int64_t mStartOffset;
    std::vector<PeakDataSegment> mSegments;
};

}  // namespace vtb::pk
