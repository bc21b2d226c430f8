/*
 * Keeps the peaks of a stretch in a run of groups, and edits, searches, folds and stores them.
 * Positions from outside are absolute; without mStartOffset they become positions in mRun, which
 * begin at 0. Edits inside the run go through Replace, where an equal start and end insert and an
 * empty run deletes. Searches pick a group by its place first and then a peak inside it. Loading
 * fills a separate run, which takes the place of mRun once the stream has passed the checks.
 */
#include "vtbackend/AudioSourceSequence/peaks/PeakData.h"

#include <algorithm>
#include <cerrno>
#include <cstring>

namespace vtb::pk {

using vidavad::filesupport::BufferedByteStream;
using vidavad::filesupport::file_exception;
using vidavad::filesupport::IPlatformByteStream;
using vidavad::filesupport::OPlatformByteStream;

// Treats the step as an index relative to the current group: a negative one is made up with the
// counts of earlier groups, one too large is reduced by the counts of the groups passed. From the
// end, -1 becomes the last group's count - 1. A step to before the first peak stops at the first.
PeakDataIterator& PeakDataIterator::operator+=(difference_type inCount) {
    const auto& places = mData->mRun.GetPlaces();
    difference_type peak = static_cast<difference_type>(mPeak) + inCount;
    while (peak < 0 && mPlace > 0) peak += static_cast<difference_type>(places[--mPlace].chunk->GetCount());
    while (mPlace < places.size() && peak >= static_cast<difference_type>(places[mPlace].chunk->GetCount()))
        peak -= static_cast<difference_type>(places[mPlace++].chunk->GetCount());
    // The end has to be (places.size(), 0) however it was reached, since iterators are compared
    // member by member.
    mPeak = mPlace < places.size() ? static_cast<std::size_t>(std::max<difference_type>(peak, 0)) : 0;
    return *this;
}

PeakDataIterator::reference PeakDataIterator::operator*() const {
    return mData->mRun.GetPlaces()[mPlace].chunk->GetValue(mPeak);
}

PeakSpan PeakDataIterator::GetSpan() const {
    const auto& place = mData->mRun.GetPlaces()[mPlace];
    const PeakSpan span = place.chunk->GetSpan(mPeak);
    // Three origins add up: the peak counts from its group, the group from the run, and the run
    // from mStartOffset.
    const std::int64_t offset = mData->mStartOffset + place.start;
    return {offset + span.start, offset + span.end};
}

PeakData::~PeakData() = default;

std::size_t PeakData::size() const {
    std::size_t count = 0;
    for (const auto& place : mRun.GetPlaces()) count += place.chunk->GetCount();
    return count;
}

PeakDataIterator PeakData::Find(std::int64_t inPosition) const {
    // An empty run has equal start and end offsets, so it always leaves here, and the lookup below
    // has a group to find.
    if (inPosition < GetStartOffset() || inPosition >= GetEndOffset()) return end();
    const std::int64_t position = inPosition - mStartOffset;
    const std::size_t i = mRun.Find(position);
    const auto& place = mRun.GetPlaces()[i];
    return {*this, i, place.chunk->Find(position - place.start)};
}

/// Counted from the first peak, and cut to what there is.
std::int64_t PeakData::ToRunPosition(std::int64_t inPosition) const {
    return std::clamp(inPosition, GetStartOffset(), GetEndOffset()) - mStartOffset;
}

void PeakData::Append(Run& ioRun, std::int64_t inSamplesPerPeak, const std::vector<PeakDatum>& inValues,
                      PeakState inState) {
    ioRun.Append(inValues.size(), [&](std::size_t inFirst, std::size_t inCount) {
        return PeakGroup(inSamplesPerPeak, &inValues[inFirst], inCount, inState);
    });
}

void PeakData::Append(std::int64_t inStart, std::int64_t inSamplesPerPeak, const std::vector<PeakDatum>& inValues,
                      PeakState inState) {
    if (inStart == GetEndOffset() && inSamplesPerPeak > 0) Append(mRun, inSamplesPerPeak, inValues, inState);
}

void PeakData::Split(std::int64_t inPosition) {
    const std::int64_t position = ToRunPosition(inPosition);
    // Nothing is replaced by nothing; what remains is the cut that Replace makes at its borders.
    mRun.Replace(position, position, {});
}

PeakData::Ptr PeakData::GetRange(std::int64_t inStart, std::int64_t inEnd) const {
    // The range begins where its peaks do, not at inStart: asked for [0, 150), a run that starts
    // at 100 gives a range that starts at 100.
    const std::int64_t start = ToRunPosition(inStart);
    const Ptr range = new PeakData(mStartOffset + start);
    range->mRun = mRun.Copy(start, ToRunPosition(inEnd));
    return range;
}

void PeakData::RippleDelete(std::int64_t inStart, std::int64_t inEnd, bool inKeepFollowingPositions) {
    const std::int64_t start = ToRunPosition(inStart), end = ToRunPosition(inEnd);
    // Also catches a range outside the run, as clamping has made both ends equal.
    if (start >= end) return;
    mRun.Replace(start, end, {});
    // Moving the run by the deleted length puts what followed back in its place. Without [100,
    // 228), a run on [100, 356) has 128 samples left, and its start goes to 228.
    if (inKeepFollowingPositions) mStartOffset += end - start;
}

void PeakData::Zero(std::int64_t inStart, std::int64_t inEnd) {
    const std::int64_t start = ToRunPosition(inStart), end = ToRunPosition(inEnd);
    if (start >= end) return;
    Run silence;
    // The one peak is as wide as the whole clamped range. Its value is known without a scan, so it
    // is Current even where the old peaks were outdated.
    Append(silence, end - start, {PeakDatum()}, PeakState::Current);
    mRun.Replace(start, end, silence);
}

void PeakData::Insert(const Ptr& inOther) {
    // A start offset outside the run is clamped, so the new peaks go to the nearer end and no gap
    // arises. inOther must not be null.
    const std::int64_t position = ToRunPosition(inOther->mStartOffset);
    mRun.Replace(position, position, inOther->mRun);
}

void PeakData::Overwrite(const Ptr& inOther) {
    // What sticks out is refused whole instead of clamped: a clamped stretch would be shorter than
    // inOther, and what follows would move.
    if (!inOther || inOther->empty() || inOther->GetStartOffset() < GetStartOffset() ||
        inOther->GetEndOffset() > GetEndOffset()) {
        return;
    }
    mRun.Replace(inOther->GetStartOffset() - mStartOffset, inOther->GetEndOffset() - mStartOffset, inOther->mRun);
}

void PeakData::Outdate(std::int64_t inStart, std::int64_t inEnd) {
    const std::int64_t start = ToRunPosition(inStart), end = ToRunPosition(inEnd);
    if (start >= end) return;
    Run outdated = mRun.Copy(start, end);
    // Leaving before Replace keeps a stretch that is outdated already from being cut at its
    // borders again and again.
    if (CountOutdated(outdated) == end - start) return;
    outdated.ChangeAll([](const PeakGroup& inGroup) { return inGroup.Outdate(); });
    mRun.Replace(start, end, outdated);
}

std::int64_t PeakData::CountOutdated(const Run& inRun) {
    std::int64_t count = 0;
    for (const auto& place : inRun.GetPlaces()) count += place.summary.outdated;
    return count;
}

// Gathers outdated segments that touch, also across groups, until a current one follows or
// inMaximum is reached. With a start offset of 0, current peaks on [0, 128) and outdated ones on
// [128, 384), position 200 and maximum 100 find [200, 384) and return [200, 300). When nothing is
// found, both ends equal mStartOffset.
PeakSpan PeakData::FindOutdated(std::int64_t inPosition, std::int64_t inMaximum) const {
    const std::int64_t position = ToRunPosition(inPosition);
    PeakSpan found;  // its end is above 0 once there is one
    const auto getCut = [&] {
        return PeakSpan{mStartOffset + found.start, mStartOffset + std::min(found.end, found.start + inMaximum)};
    };
    const auto& places = mRun.GetPlaces();
    for (std::size_t i = mRun.Find(position); i < places.size() && found.end - found.start < inMaximum; ++i) {
        // Such a group may be skipped only while nothing is found. Later its first segment has to
        // be seen, as it ends the stretch.
        if (places[i].summary.outdated == 0 && found.end == 0) continue;
        std::int64_t start = places[i].start;
        for (const PeakDataSegment& segment : places[i].chunk->GetSegments()) {
            const std::int64_t end = start + segment.GetLength();
            const bool isMeant = segment.state == PeakState::Outdated && end > position;
            if (!isMeant && found.end > 0) return getCut();
            if (isMeant && found.end == 0) found.start = std::max(start, position);
            if (isMeant) found.end = end;
            start = end;
        }
    }
    return getCut();
}

// Serves calls with rising positions, where ioPeak is the next peak not folded yet. A group that
// ends at or before inPosition and is still untouched gives its summary, without a look at its
// peaks. ioExtremes is widened, not set, so it has to begin with a real value: zeros would stay in
// the result.
void PeakData::Fold(PeakDataIterator& ioPeak, std::int64_t inPosition, PeakDatum& ioExtremes) const {
    const auto& places = mRun.GetPlaces();
    for (; ioPeak.mPlace < places.size(); ++ioPeak.mPlace, ioPeak.mPeak = 0) {
        const auto& place = places[ioPeak.mPlace];
        const std::int64_t position = inPosition - mStartOffset;
        if (position < place.start) return;
        if (position < mRun.GetEnd(ioPeak.mPlace)) {
            const std::size_t end = place.chunk->Find(position - place.start) + 1;
            // The peak at inPosition was folded by an earlier call, as happens when several
            // positions fall on one wide peak.
            if (end <= ioPeak.mPeak) return;
            ioExtremes.Include(place.chunk->GetExtremes(ioPeak.mPeak, end));
            // The loop's own step goes to the next group and sets mPeak to 0, so the iterator does
            // not rest behind the last peak of a group.
            if (end == place.chunk->GetCount()) continue;
            ioPeak.mPeak = end;
            return;
        }
        ioExtremes.Include(ioPeak.mPeak == 0 ? place.summary.extremes
                                             : place.chunk->GetExtremes(ioPeak.mPeak, place.chunk->GetCount()));
    }
}

// The stored form, little-endian and without padding. It says nothing of positions.
//
//     u32 segments
//     for each segment:
//         u32 peaks
//         u64 samples per peak
//         peaks x { f32 minimum, f32 maximum }

namespace {

constexpr std::size_t kSegmentHeaderBytes = 12;
constexpr std::size_t kReadAhead = 1 << 16;

/// Reads ahead. Callers ask for no more than there is.
class BufferedReader {
public:
    explicit BufferedReader(IPlatformByteStream& ioStream)
        : mStream(ioStream),
          mLeft(static_cast<std::uint64_t>(std::max<std::int64_t>(ioStream.Length() - ioStream.CurPos(), 0))) {}

    std::uint64_t GetBytesLeft() const { return mLeft + mBytes.size() - mUsed; }
    template <class T>
    void Read(T* outValues, std::size_t inCount) {
        auto* target = reinterpret_cast<char*>(outValues);
        // Once the stream is used up, Refill brings nothing and this loop would not end, so
        // callers compare with GetBytesLeft first.
        for (std::size_t left = inCount * sizeof(T); left > 0;) {
            if (mUsed == mBytes.size()) Refill();
            const std::size_t count = std::min(left, mBytes.size() - mUsed);
            std::memcpy(target, mBytes.data() + mUsed, count);
            target += count;
            left -= count;
            mUsed += count;
        }
    }
    template <class T>
    T Read() {
        T value;
        Read(&value, 1);
        return value;
    }
    /// Puts the stream behind what was read.
    void Finish() { mStream.CurPos(mStream.CurPos() - static_cast<std::int64_t>(mBytes.size() - mUsed)); }

private:
    void Refill() {
        // Runs when the buffer is used up, so no unread byte is overwritten.
        mBytes.resize(std::min<std::uint64_t>(mLeft, kReadAhead));
        mUsed = 0;
        mStream.ReadBlock(mBytes.data(), mBytes.size());
        mLeft -= mBytes.size();
    }

    IPlatformByteStream& mStream;
    std::uint64_t mLeft;  // not read yet
    std::vector<char> mBytes;
    std::size_t mUsed = 0;
};

void Check(bool inCondition) {
    if (!inCondition) throw file_exception("the waveform overview is damaged", EBADMSG);
}

}  // namespace

/// Of the whole run: neighbours differ in width.
std::vector<PeakDataSegment> PeakData::GetSegments() const {
    std::vector<PeakDataSegment> segments;
    for (const auto& place : mRun.GetPlaces()) {
        for (const PeakDataSegment& segment : place.chunk->GetSegments()) {
            // The state is not compared, as the stored form has no field for it: neighbours of 128
            // samples that differ in state alone become one segment.
            if (segments.empty() || segments.back().samplesPerPeak != segment.samplesPerPeak)
                segments.push_back(segment);
            else
                segments.back().count += segment.count;
        }
    }
    return segments;
}

void PeakData::WriteToStream(OPlatformByteStream& ioStream) const {
    BufferedByteStream stream(ioStream, kReadAhead, kReadAhead);
    const auto write = [&](const auto& inValue) { stream.WriteBlock(&inValue, sizeof(inValue)); };
    const std::vector<PeakDataSegment> segments = GetSegments();
    write(static_cast<std::uint32_t>(segments.size()));
    PeakDataIterator peak = begin();
    for (const PeakDataSegment& segment : segments) {
        write(segment.count);
        write(segment.samplesPerPeak);
        // The iterator runs on from one segment to the next, which works because the segments keep
        // the order of the run and their counts cover its peaks.
        for (std::uint32_t i = 0; i < segment.count; ++i) write(*peak++);
    }
    stream.Flush();
}

void PeakData::LoadFromStream(IPlatformByteStream& ioStream) {
    BufferedReader stream(ioStream);
    Check(stream.GetBytesLeft() >= sizeof(std::uint32_t));
    const auto segments = stream.Read<std::uint32_t>();
    // Limits the loop before it starts, as a segment needs at least its header: a stream of 10
    // bytes has 6 left here and cannot hold one.
    Check(segments <= stream.GetBytesLeft() / kSegmentHeaderBytes);
    Run run;
    for (std::uint32_t i = 0; i < segments; ++i) {
        Check(stream.GetBytesLeft() >= kSegmentHeaderBytes);
        const auto count = stream.Read<std::uint32_t>();
        const auto samplesPerPeak = stream.Read<std::int64_t>();
        std::int64_t length = 0;
        // The count is held against the bytes left before values are read for it. Width times
        // count, and the sum with what is loaded already, must fit in 64 bits, since positions in
        // the run are such sums. A width of 0 would later be a divisor.
        Check(samplesPerPeak > 0 && count <= stream.GetBytesLeft() / sizeof(PeakDatum) &&
              !__builtin_mul_overflow(samplesPerPeak, std::int64_t(count), &length) &&
              !__builtin_add_overflow(run.GetLength(), length, &length));
        std::vector<PeakDatum> values;
        for (std::size_t left = count; left > 0; left -= values.size()) {  // in pieces that the processor's cache holds
            values.resize(std::min(left, PeakGroup::kMaxItems));
            stream.Read(values.data(), values.size());
            // NaN fails this comparison too. PeakChunk::GetExtremes relies on the order, as it
            // looks through minima and maxima together.
            Check(std::all_of(values.begin(), values.end(), [](const PeakDatum& v) { return v.minimum <= v.maximum; }));
            Append(run, samplesPerPeak, values, PeakState::Current);
        }
    }
    // The buffer may have taken in bytes that follow the peaks; whoever reads the stream next has
    // to find them.
    stream.Finish();
    mRun = std::move(run);
}

}  // namespace vtb::pk
