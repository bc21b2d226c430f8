#pragma once

#include "vtbackend/AudioSourceSequence/ChunkedRun.h"
#include "vtbackend/AudioSourceSequence/peaks/PeakGroup.h"
#include "vtbackend/layers/vidavad/FileSupport.h"
#include "vtbackend/layers/vidavad/RefCounting.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <cstddef>
#include <cstdint>
#include <iterator>
#include <utility>
#include <vector>

namespace vtb::pk {

class PeakData;

/// Walks over all peaks in the order of the samples. Peaks are read only: the groups know their extremes. Good until
/// the next edit.
class PeakDataIterator {
public:
    using iterator_category = std::bidirectional_iterator_tag;
    using difference_type = std::ptrdiff_t;
    using value_type = PeakDatum;
    using reference = const PeakDatum&;
    using pointer = const PeakDatum*;

    PeakDataIterator() = default;

    PeakDataIterator& operator++() { return *this += 1; }
    PeakDataIterator& operator--() { return *this -= 1; }
    PeakDataIterator operator++(int) { return std::exchange(*this, *this + 1); }
    PeakDataIterator operator--(int) { return std::exchange(*this, *this - 1); }
    PeakDataIterator& operator+=(difference_type inCount);
    PeakDataIterator& operator-=(difference_type inCount) { return *this += -inCount; }
    PeakDataIterator operator+(difference_type inCount) const { return PeakDataIterator(*this) += inCount; }
    PeakDataIterator operator-(difference_type inCount) const { return PeakDataIterator(*this) -= inCount; }
    reference operator*() const;
    pointer operator->() const { return &**this; }
    bool operator==(const PeakDataIterator&) const = default;

    std::int64_t GetStartOffset() const { return GetSpan().start; }
    std::int64_t GetEndOffset() const { return GetSpan().end; }
    PeakSpan GetSpan() const;

private:
    friend class PeakData;
    PeakDataIterator(const PeakData& inData, std::size_t inPlace, std::size_t inPeak)
        : mData(&inData), mPlace(inPlace), mPeak(inPeak) {}

    const PeakData* mData = nullptr;
    std::size_t mPlace = 0;  // behind the last group at the end
    std::size_t mPeak = 0;   // in the group
};

/// The overview of one stretch of a channel: peaks that follow each other without gaps. An edit moves, cuts and inserts
/// peaks instead of reading the audio again; a cut inside a peak makes two narrower ones of its value. Copies share
/// what they have in common.
///
/// Peaks made from audio cover 128 samples, or what was left of it; wider ones are silence, or not measured yet. An
/// edit carries along which peaks are outdated, also into a copy.
///
/// Not locked: its peak channel guards it.
class PeakData : public vidavad::utility::RefCountedObject {
public:
    using Ptr = boost::intrusive_ptr<PeakData>;

    explicit PeakData(std::int64_t inStartOffset = 0) : mStartOffset(inStartOffset) {}
    PeakData(const PeakData&) = default;
    ~PeakData() override;

    std::int64_t GetStartOffset() const { return mStartOffset; }
    std::int64_t GetEndOffset() const { return mStartOffset + mRun.GetLength(); }
    void SetStartOffset(std::int64_t inOffset) { mStartOffset = inOffset; }  // moves the whole run
    std::size_t size() const;                                                // peaks, not segments
    bool empty() const { return mRun.IsEmpty(); }
    void Clear() { mRun = {}; }  // the start offset stays

    PeakDataIterator begin() const { return {*this, 0, 0}; }
    PeakDataIterator end() const { return {*this, mRun.GetPlaces().size(), 0}; }
    /// The peak that covers the position; end() outside.
    PeakDataIterator Find(std::int64_t inPosition) const;

    /// inStart is the present end; anywhere else nothing happens.
    void Append(std::int64_t inStart, std::int64_t inSamplesPerPeak, const std::vector<PeakDatum>& inValues,
                PeakState inState = PeakState::Current);
    /// A peak that covers the position and begins before it becomes two.
    void Split(std::int64_t inPosition);

    // What lies in [inStart, inEnd); peaks that stick out are cut.
    Ptr GetRange(std::int64_t inStart, std::int64_t inEnd) const;
    /// What follows moves left. With inKeepFollowingPositions what comes before moves right instead.
    void RippleDelete(std::int64_t inStart, std::int64_t inEnd, bool inKeepFollowingPositions);
    void Zero(std::int64_t inStart, std::int64_t inEnd);  // one peak of silence

    /// At the other's start offset; what follows moves right.
    void Insert(const Ptr& inOther);
    /// Only inside the existing range.
    void Overwrite(const Ptr& inOther);

    void Outdate(std::int64_t inStart, std::int64_t inEnd);
    std::int64_t CountOutdated() const { return CountOutdated(mRun); }  // samples
    /// The first stretch of outdated peaks from the position on, cut to a length; empty when there is none.
    PeakSpan FindOutdated(std::int64_t inPosition, std::int64_t inMaximum) const;

    /// Folds the peaks from ioPeak on that start at or before inPosition into ioExtremes, and moves ioPeak behind them.
    void Fold(PeakDataIterator& ioPeak, std::int64_t inPosition, PeakDatum& ioExtremes) const;

    void WriteToStream(vidavad::filesupport::OPlatformByteStream& ioStream) const;
    /// The start offset stays. A damaged stream gives a file_exception, and leaves the peaks as they were.
    void LoadFromStream(vidavad::filesupport::IPlatformByteStream& ioStream);

private:
    friend class PeakDataIterator;
    using Run = ChunkedRun<PeakGroup>;

    static void Append(Run& ioRun, std::int64_t inSamplesPerPeak, const std::vector<PeakDatum>& inValues,
                       PeakState inState);
    static std::int64_t CountOutdated(const Run& inRun);
    std::int64_t ToRunPosition(std::int64_t inPosition) const;
    std::vector<PeakDataSegment> GetSegments() const;

    std::int64_t mStartOffset;
    Run mRun;
};

}  // namespace vtb::pk
