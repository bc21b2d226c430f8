/*
 * Reads a range of a piece table, looped if a period is given, into one buffer. The constructor
 * folds the range into at most two stretches; ReadParts reads these and copies them for further
 * repeats, and ReadPieces splits each stretch into pieces and gaps. A piece that cannot be read is
 * filled in and turns the result false, while the rest is still read.
 */
#include "vtbackend/AudioSourceSequence/AudioExcerpt.h"

#include "vtbackend/AudioSourceSequence/IntegerWriter.h"
#include "vtbackend/AudioSourceSequence/ScratchSamples.h"
#include "vtbackend/core/SampleConversion.h"
#include "vtbackend/core/SilenceUtils.h"

#include <algorithm>
#include <cstring>

namespace vtb {

using zodedezezuriz::AudioSampleType;
using zodedezezuriz::GetBytesPerSample;

namespace {

/// Calls inRead(index, count, piece, offset in the piece) for the parts of a request that pieces cover, and
/// inFill(index, count) for the others and for those that could not be read. False when there was one of these.
template <class Read, class Fill>
bool ReadPieces(const PieceTable& inPieces, std::int64_t inStart, std::int64_t inCount, const Read& inRead,
                const Fill& inFill) {
    // Everything before done has been written, so a gap is what lies between it and the next
    // piece. This relies on ForEach going in ascending order. For 50 samples from 100 and a piece
    // of 10 at 120, 0 to 20 is filled, 20 to 30 read and 30 to 50 filled.
    std::int64_t done = 0;
    bool isRead = true;
    inPieces.ForEach(inStart, inStart + inCount, [&](std::int64_t inPieceStart, const Piece& inPiece) {
        const std::int64_t begin = std::max<std::int64_t>(inPieceStart - inStart, 0);
        const std::int64_t end = std::min(inPieceStart + inPiece.length - inStart, inCount);
        if (done < begin) inFill(done, begin - done);
        const bool isPieceRead = inPiece.source && inRead(begin, end - begin, inPiece, inStart + begin - inPieceStart);
        if (!isPieceRead) inFill(begin, end - begin);
        // A piece without a source is filled too, but does not count as a failure.
        isRead = isRead && (isPieceRead || !inPiece.source);
        done = end;
    });
    if (done < inCount) inFill(done, inCount - done);
    return isRead;
}

/// Samples of a source in another of the integer types.
bool ReadConverted(const AudioSource& inSource, std::int64_t inStart, std::int64_t inCount, int inSampleRate,
                   AudioSampleType inType, unsigned char* outSamples) {
    // Byte widths are compared: from 4 bytes to 2 gives true, from 2 to 4 false.
    const bool losesBits = GetBytesPerSample(inType) < GetBytesPerSample(inSource.GetSampleType());
    IntegerWriter writer(inType, inSampleRate, losesBits);
    // The samples pass through floats block by block, so the scratch memory does not grow with
    // inCount.
    return writer.Write(inCount, outSamples, GetScratchSamples(IntegerWriter::GetBlockSize()),
                        [&](std::int64_t inDone, std::int64_t inBlock, float* outBlock) {
                            return inSource.GetAudioData(inStart + inDone, inBlock, outBlock);
                        });
}

bool ReadSource(const AudioSource& inSource, std::int64_t inStart, std::int64_t inCount, int inSampleRate,
                AudioSampleType inType, unsigned char* outSamples) {
    if (IsEndlessSilence(inSource)) {
        FillWithSilence(outSamples, inCount, inType);  // dither would be heard in it
        return true;
    }
    if (inSource.GetSampleType() == inType) return inSource.GetAudioData_Native(inStart, inCount, outSamples, inType);
    if (inType == zodedezezuriz::kAudioSampleType_Float32)
        return inSource.GetAudioData(inStart, inCount, reinterpret_cast<float*>(outSamples));
    return ReadConverted(inSource, inStart, inCount, inSampleRate, inType, outSamples);
}

}  // namespace

// The double remainder also brings negative starts into the period: with period 100, -30 becomes
// 70. Start 250 and count 180 give mStart 50 and two parts of 50; the last 80 samples are repeats.
// The members must stay declared in this order, because the later ones are computed from mStart,
// mCount and the parts. The whole table is kept only when the range runs on from 0.
AudioExcerpt::AudioExcerpt(const PieceTable& inAudio, std::int64_t inStart, std::int64_t inCount, std::int64_t inPeriod,
                           int inSampleRate)
    : mStart(inPeriod > 0 ? (inStart % inPeriod + inPeriod) % inPeriod : inStart),
      mCount(std::max<std::int64_t>(inCount, 0)),
      mPeriod(inPeriod),
      mFirstPart(inPeriod > 0 ? std::min(inPeriod - mStart, mCount) : mCount),
      mSecondPart(inPeriod > 0 ? std::min(mStart, mCount - mFirstPart) : 0),
      mSampleRate(inSampleRate),
      mPieces(mSecondPart > 0 ? inAudio : inAudio.GetPart(mStart, mStart + mFirstPart)) {}

// The part must lie within this range, as mPieces may hold no more than that. The constructor
// wraps the sum again, so mStart 50 and inStart 60 with period 100 begin at 10.
AudioExcerpt AudioExcerpt::GetPart(std::int64_t inStart, std::int64_t inCount) const {
    return {mPieces, mStart + inStart, inCount, mPeriod, mSampleRate};
}

/// Calls inReadPart(start, count, samples) for the two parts.
template <class ReadPart>
bool AudioExcerpt::ReadParts(void* outSamples, std::size_t inWidth, const ReadPart& inReadPart) const {
    if (mCount == 0) return true;
    const auto target = [&](std::int64_t inIndex) {
        return static_cast<unsigned char*>(outSamples) + static_cast<std::size_t>(inIndex) * inWidth;
    };
    bool isRead = inReadPart(mStart, mFirstPart, target(0));
    // The call stands before isRead, so the second part is read even when the first has failed.
    if (mSecondPart > 0) isRead = inReadPart(0, mSecondPart, target(mFirstPart)) && isRead;
    const std::int64_t period = mFirstPart + mSecondPart;
    // Repeats are copied from the start of the buffer instead of being read again. With period 100
    // and mCount 180, one copy of 80 samples goes to 100. The step is at least 1, since a count
    // above 0 makes mFirstPart at least 1.
    for (std::int64_t done = period; done < mCount; done += period)
        std::memcpy(target(done), outSamples, static_cast<std::size_t>(std::min(period, mCount - done)) * inWidth);
    return isRead;
}

bool AudioExcerpt::Read(float* outSamples) const {
    return ReadParts(
        outSamples, sizeof(float), [&](std::int64_t inStart, std::int64_t inCount, unsigned char* outBytes) {
            float* const samples = reinterpret_cast<float*>(outBytes);
            return ReadPieces(
                mPieces, inStart, inCount,
                [&](std::int64_t inIndex, std::int64_t inPart, const Piece& inPiece, std::int64_t inOffset) {
                    return inPiece.source->GetAudioData(inPiece.sourceOffset + inOffset, inPart, samples + inIndex);
                },
                [&](std::int64_t inIndex, std::int64_t inPart) {
                    SilenceUtils::FillBufferWithNoise(samples + inIndex, inPart, false);
                });
        });
}

bool AudioExcerpt::ReadNative(void* outSamples, AudioSampleType inType) const {
    const std::size_t width = GetBytesPerSample(inType);
    // A type without a width has no samples to write, so the buffer stays untouched.
    if (width == 0) return true;
    return ReadParts(outSamples, width, [&](std::int64_t inStart, std::int64_t inCount, unsigned char* outBytes) {
        return ReadPieces(
            mPieces, inStart, inCount,
            [&](std::int64_t inIndex, std::int64_t inPart, const Piece& inPiece, std::int64_t inOffset) {
                return ReadSource(*inPiece.source, inPiece.sourceOffset + inOffset, inPart, mSampleRate, inType,
                                  outBytes + static_cast<std::size_t>(inIndex) * width);
            },
            [&](std::int64_t inIndex, std::int64_t inPart) {
                FillWithSilence(outBytes + static_cast<std::size_t>(inIndex) * width, inPart, inType);
            });
    });
}

}  // namespace vtb
