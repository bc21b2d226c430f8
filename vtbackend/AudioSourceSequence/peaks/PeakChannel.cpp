/*
 * Measures audio as peaks of up to 128 samples, keeps them in step with edits and draws pixels
 * from them. New samples are measured without the lock into peaks of their own, which AddPeaks
 * then joins to the channel's. Edits change the peaks under the lock and return the stretches
 * around their seams where cut peaks are no longer exact. Drawing holds the same lock while a
 * PixelReader walks over the peaks; it remembers what it has shown, so pixels must be asked for
 * from left to right.
 */
#include "vtbackend/AudioSourceSequence/peaks/PeakChannel.h"

#include "vtbackend/layers/vuridevideraz/Utility.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace vtb::pk {

using ScLocker = vidavad::threads::RecursiveMutex::ScLocker;

namespace {

constexpr std::int64_t kBlockSize = PeakChannel::GetPeakBlockSize();

PeakDatum MeasurePeak(const float* inSamples, std::int64_t inCount) {
    PeakDatum peak;
    vuridevideraz::utility::MinMax(static_cast<std::size_t>(inCount), inSamples, peak.minimum, peak.maximum);
    return peak.minimum <= peak.maximum ? peak : PeakDatum();  // not one number among them
}

// AddAudioData makes no peak longer than a block, so a longer one is taken for silence, which
// stays exact when cut.
bool IsWide(const PeakSpan& inPeak) {
    return inPeak.end - inPeak.start > kBlockSize;
}

/// Cut to what a sample position can be.
std::int64_t ToPosition(double inPosition) {
    // Stays below the largest 64-bit value, about 9.2e18, so that the cast is defined. NaN would
    // come through the clamp and is caught before it.
    constexpr double kFarthest = 4e18;
    return std::isnan(inPosition) ? 0 : static_cast<std::int64_t>(std::clamp(inPosition, -kFarthest, kFarthest));
}

/// Moves a position outside the loop into it.
double WrapStart(double inStart, std::int64_t inLoopLength) {
    // With a loop of 512, 1300 becomes 276, -128 becomes 384 and 500 stays. An exact multiple such
    // as -512 gives 0, not 512.
    const auto length = static_cast<double>(inLoopLength);
    if (inStart >= length) return inStart - std::trunc(inStart / length) * length;
    if (inStart >= 0) return inStart;
    const double rest = std::trunc(inStart - std::trunc(inStart / length) * length);
    return rest < 0 ? rest + length : 0;
}

/// Draws pixel after pixel. A pixel shows all peaks that begin before its end and that none has shown; when there are
/// none, it shows the next one, so that narrow pixels join.
class PixelReader {
public:
    PixelReader(const PeakData& inData, std::int64_t inLoopLength)
        : mData(inData), mNext(inData.end()), mLoopLength(inLoopLength) {}

    /// False when all peaks had been shown before.
    bool Read(double inStart, double inEnd, PeakDatum& outExtremes) {
        outExtremes = {};
        if (mHasShown) {
            if (StaysInWidePeak(inStart, inEnd, outExtremes)) return true;
            if (mNext == mData.end()) return false;
        } else {
            // The first pixel sets the round: with a loop of 512, position 896 lies in the round
            // that begins at 512, at 384 within it.
            const std::int64_t position = ToPosition(inStart);
            if (mLoopLength > 0) mOffset = position / mLoopLength * mLoopLength;
            // A pixel that begins before the peaks may reach into them.
            const bool reachesIn = position - mOffset < mData.GetStartOffset() &&
                                   inEnd - static_cast<double>(mOffset) > static_cast<double>(mData.GetStartOffset());
            mNext = reachesIn ? mData.begin() : mData.Find(position - mOffset);
            // No peak here, so the pixel is silent. mHasShown stays false and the next pixel
            // searches again, which lets a picture begin before the audio.
            if (mNext == mData.end()) return true;
        }
        // Taken even if it begins after the pixel's end. Fold moves mNext only as far as the pixel
        // reaches, so the next narrow pixel may show the same peak again.
        outExtremes = *mNext;
        mHasShown = true;
        const std::int64_t end = ToPosition(std::floor(inEnd));
        mData.Fold(mNext, end - mOffset, outExtremes);
        // Once the peaks are used up the next round is set up, even if the pixel ends before it,
        // so that the pixel after finds the first peak waiting.
        while (mNext == mData.end() && mLoopLength > 0) {
            mNext = mData.begin();
            mOffset += mLoopLength;
            if (end - mOffset >= mLoopLength) {  // the pixel spans whole rounds: one of them shows all there is
                // Jumps over whole rounds at once: 1e12 samples in a loop of 512 would take about
                // two billion turns. A copy of the iterator folds in all peaks, while mNext stays
                // at the beginning for the part of a round that is left.
                mOffset += (end - mOffset) / mLoopLength * mLoopLength;
                PeakDataIterator all = mNext;
                mData.Fold(all, std::numeric_limits<std::int64_t>::max() / 2, outExtremes);
            }
            mData.Fold(mNext, end - mOffset, outExtremes);
        }
        return true;
    }

private:
    /// Silence is one wide peak. Pixels inside it must not look like the sound that follows.
    bool StaysInWidePeak(double inStart, double inEnd, PeakDatum& outExtremes) const {
        // After a wrap mNext is the first peak again. The one shown last then is the last of the
        // round before, whose offset is one loop less.
        const bool isNewRound = mNext == mData.begin();
        const PeakDataIterator shown = (isNewRound ? mData.end() : mNext) - 1;
        const std::int64_t offset = isNewRound ? mOffset - mLoopLength : mOffset;
        const PeakSpan span = shown.GetSpan();
        // With silence from 1280 to 49280, a pixel from 1440 to 1920 shows silence although mNext
        // already is the sound after it. A pixel that sticks out on either side goes on to mNext.
        if (!IsWide(span) || inStart < static_cast<double>(span.start + offset) ||
            inEnd > static_cast<double>(span.end + offset)) {
            return false;
        }
        outExtremes = *shown;
        return true;
    }

    // Only borrowed: the channel's lock must be held for as long as the reader lives.
    const PeakData& mData;
    PeakDataIterator mNext;  // the first that no pixel has shown
    bool mHasShown = false;
    const std::int64_t mLoopLength;  // 0: no loop
    std::int64_t mOffset = 0;        // of the present round
};

}  // namespace

PeakChannel::PeakChannel() : mData(new PeakData) {}

// Null becomes empty data here, since the methods use mData without a check.
PeakChannel::PeakChannel(PeakData::Ptr inData) : mData(inData ? std::move(inData) : PeakData::Ptr(new PeakData)) {}

PeakChannel::PeakChannel(const PeakChannel& inOther) : RefCountedObject(inOther), mData(inOther.CopyData()) {}

PeakData::Ptr PeakChannel::CopyData() const {
    const ScLocker lock(mMutex, "vtb::pk::PeakChannel::CopyData");
    return new PeakData(*mData);
}

PeakChannel& PeakChannel::operator=(const PeakChannel& inOther) {
    const PeakData::Ptr copy = inOther.CopyData();  // never both locks at once
    const ScLocker lock(mMutex, "vtb::pk::PeakChannel::operator=");
    mData = copy;
    return *this;
}

PeakChannel::~PeakChannel() = default;

void PeakChannel::Clear() {
    const ScLocker lock(mMutex, "vtb::pk::PeakChannel::Clear");
    mData->Clear();
}

std::int64_t PeakChannel::GetDuration() const {
    const ScLocker lock(mMutex, "vtb::pk::PeakChannel::GetDuration");
    return mData->GetEndOffset();
}

std::int64_t PeakChannel::GetStartOffset() const {
    const ScLocker lock(mMutex, "vtb::pk::PeakChannel::GetStartOffset");
    return mData->GetStartOffset();
}

void PeakChannel::SetStartOffset(std::int64_t inOffset) {
    const ScLocker lock(mMutex, "vtb::pk::PeakChannel::SetStartOffset");
    mData->SetStartOffset(inOffset);
}

void PeakChannel::WriteToStream(vidavad::filesupport::OPlatformByteStream& ioStream) const {
    const ScLocker lock(mMutex, "vtb::pk::PeakChannel::WriteToStream");
    mData->WriteToStream(ioStream);
}

void PeakChannel::LoadFromStream(vidavad::filesupport::IPlatformByteStream& ioStream) {
    const ScLocker lock(mMutex, "vtb::pk::PeakChannel::LoadFromStream");
    mData->LoadFromStream(ioStream);
}

PeakChannel::Ranges PeakChannel::AddAudioData(std::int64_t inStart, std::int64_t inCount, const float* inSamples) {
    if (inCount < 1) return {};
    std::vector<PeakDatum> peaks;
    // Of 300 samples, 256 go into two blocks and the last 44 get a shorter peak.
    const std::int64_t whole = inCount / kBlockSize * kBlockSize;
    peaks.reserve(static_cast<std::size_t>(whole / kBlockSize));
    for (std::int64_t i = 0; i < whole; i += kBlockSize) peaks.push_back(MeasurePeak(inSamples + i, kBlockSize));

    const PeakData::Ptr data = new PeakData(inStart);
    data->Append(inStart, kBlockSize, peaks);
    if (whole < inCount)
        data->Append(inStart + whole, inCount - whole, {MeasurePeak(inSamples + whole, inCount - whole)});
    return AddPeaks(data);
}

PeakChannel::Ranges PeakChannel::AddSilentAudioData(std::int64_t inStart, std::int64_t inCount) {
    if (inCount < 1) return {};
    const PeakData::Ptr data = new PeakData(inStart);
    // One peak for the whole length, however long the silence is.
    data->Append(inStart, inCount, {PeakDatum()});
    return AddPeaks(data);
}

/// Returns what is left of the peaks that were cut.
PeakChannel::Ranges PeakChannel::AddPeaks(const PeakData::Ptr& inPeaks) {
    const ScLocker lock(mMutex, "vtb::pk::PeakChannel::AddPeaks");
    const std::int64_t start = inPeaks->GetStartOffset(), end = inPeaks->GetEndOffset();
    if (start == mData->GetEndOffset()) {
        mData->Insert(inPeaks);
        return {};
    }
    if (start < mData->GetStartOffset() || end > mData->GetEndOffset()) return {};
    Ranges ranges;
    // Looked up before the overwrite, while the old peaks are still whole. With peaks of 128, new
    // ones from 200 to 300 leave 128 to 200 and 300 to 384 only roughly right. The sample at end
    // already belongs to what stays, hence end - 1.
    const PeakSpan first = mData->Find(start).GetSpan(), last = mData->Find(end - 1).GetSpan();
    if (first.start < start && !IsWide(first)) ranges.emplace_back(first.start, start);
    if (last.end > end && !IsWide(last)) ranges.emplace_back(end, last.end);
    mData->Overwrite(inPeaks);
    return ranges;
}

PeakChannel::Ranges PeakChannel::DeletePeak(std::int64_t inStart, std::int64_t inLength) {
    const ScLocker lock(mMutex, "vtb::pk::PeakChannel::DeletePeak");
    if (inStart < mData->GetStartOffset() || inStart >= mData->GetEndOffset() || inLength < 1) return {};
    // The length is cut before it is added, so a huge one cannot overflow.
    mData->RippleDelete(inStart, inStart + std::min(inLength, mData->GetEndOffset() - inStart), false);
    // What stood on both sides now meets at inStart. Deleting 200 samples at 150 from peaks of 128
    // leaves 22 samples before it and 34 after it, so 128 to 184 is returned.
    return GetInvalidationRanges(inStart, inStart);
}

PeakChannel::Ranges PeakChannel::InsertPeak(const PeakData::Ptr& inOther) {
    const ScLocker lock(mMutex, "vtb::pk::PeakChannel::InsertPeak");
    if (!inOther || inOther->empty()) return {};
    mData->Insert(inOther);
    return GetInvalidationRanges(inOther->GetStartOffset(), inOther->GetEndOffset());
}

PeakChannel::Ranges PeakChannel::ZeroPeak(std::int64_t inStart, std::int64_t inLength) {
    const ScLocker lock(mMutex, "vtb::pk::PeakChannel::ZeroPeak");
    const std::int64_t start = std::max(inStart, mData->GetStartOffset());
    const std::int64_t end = inStart + std::min(inLength, mData->GetEndOffset() - inStart);
    if (start >= end) return {};
    mData->Zero(start, end);
    return GetInvalidationRanges(start, end);
}

void PeakChannel::Outdate(std::int64_t inStart, std::int64_t inEnd) {
    const ScLocker lock(mMutex, "vtb::pk::PeakChannel::Outdate");
    std::int64_t start = std::max(inStart, mData->GetStartOffset()), end = std::min(inEnd, mData->GetEndOffset());
    if (start >= end) return;
    const PeakSpan first = mData->Find(start).GetSpan(), last = mData->Find(end - 1).GetSpan();
    // A measured peak is outdated as a whole, for its extremes may come from the part that
    // changed. Silence is cut at the exact position, which spares a scan the rest of it.
    if (!IsWide(first)) start = first.start;
    if (!IsWide(last)) end = last.end;
    mData->Outdate(start, end);
}

std::int64_t PeakChannel::CountOutdated() const {
    const ScLocker lock(mMutex, "vtb::pk::PeakChannel::CountOutdated");
    return mData->CountOutdated();
}

PeakSpan PeakChannel::FindOutdated(std::int64_t inPosition, std::int64_t inMaximum) const {
    const ScLocker lock(mMutex, "vtb::pk::PeakChannel::FindOutdated");
    return mData->FindOutdated(inPosition, inMaximum);
}

/// The peaks that meet at the position, unless they are silence.
PeakChannel::Range PeakChannel::GetInvalidationRange(std::int64_t inPosition) const {
    Range range(inPosition, inPosition);
    const PeakDataIterator after = mData->Find(inPosition);
    // Only past the start offset is there a peak before. At the end offset Find gives end(), and
    // the one before that is the last peak.
    if (inPosition > mData->GetStartOffset()) {
        const PeakSpan before = (after - 1).GetSpan();
        if (!IsWide(before)) range.start = before.start;
    }
    if (after != mData->end() && !IsWide(after.GetSpan())) range.end = after.GetEndOffset();
    return range;
}

/// Around both positions, as one where they overlap.
PeakChannel::Ranges PeakChannel::GetInvalidationRanges(std::int64_t inStart, std::int64_t inEnd) const {
    const auto first = GetInvalidationRange(inStart), second = GetInvalidationRange(inEnd);
    Ranges ranges;
    if (second.start < first.end) {
        ranges.emplace_back(first.start, second.end);
        return ranges;
    }
    for (const auto& range : {first, second})
        if (range.start < range.end) ranges.push_back(range);
    return ranges;
}

PeakData::Ptr PeakChannel::GetRange(std::int64_t inStart, std::int64_t inLength) const {
    const ScLocker lock(mMutex, "vtb::pk::PeakChannel::GetRange");
    if (inStart < mData->GetStartOffset() || inStart >= mData->GetEndOffset()) return new PeakData(inStart);
    return mData->GetRange(inStart, inStart + std::min(inLength, mData->GetEndOffset() - inStart));
}

bool PeakChannel::GetPeakData(double inStart, double inSamplesPerPixel, unsigned inCount, float* outPairs,
                              float inScale, bool inLoop, std::int64_t inLoopLength) const {
    // Filled first, so that pixels past the peaks are silent, and all of them when the call fails.
    std::fill_n(outPairs, 2 * std::size_t(inCount), 0.0f);
    if (inLoop && inLoopLength < 1) return false;
    // In a loop of 512, -128 wraps to 384, and the extra round makes it 896. The pixel read ahead
    // below can thus find peaks of the round before.
    double start = inLoop ? WrapStart(inStart, inLoopLength) : inStart;
    if (inLoop && start != inStart) start += static_cast<double>(inLoopLength);  // there are rounds before this one

    const ScLocker lock(mMutex, "vtb::pk::PeakChannel::GetPeakData");
    PixelReader reader(*mData, inLoop ? inLoopLength : 0);
    PeakDatum extremes;
    // A strip goes on where the pixel before it ends, so that it fits into the picture around it.
    if (start > 0 && inSamplesPerPixel >= static_cast<double>(kBlockSize))
        reader.Read(start - inSamplesPerPixel, start, extremes);
    // Each edge is computed from its index, so neighbours share it exactly and rounding errors do
    // not add up.
    for (unsigned i = 0; i < inCount; ++i) {
        if (!reader.Read(start + i * inSamplesPerPixel, start + (i + 1.0) * inSamplesPerPixel, extremes)) break;
        outPairs[2 * i] = extremes.maximum * inScale;
        outPairs[2 * i + 1] = extremes.minimum * inScale;
    }
    return true;
}

std::vector<PeakChannel::Ptr> CreatePeakChannels(std::uint64_t inCount, std::int64_t inStartOffset) {
    std::vector<PeakChannel::Ptr> channels;
    // A channel shares the data it is given, so each needs its own.
    for (std::uint64_t i = 0; i < inCount; ++i)
        channels.push_back(new PeakChannel(PeakData::Ptr(new PeakData(inStartOffset))));
    return channels;
}

}  // namespace vtb::pk
