// Reading and measuring. Nothing here changes the audio.
#include "vtbackend/AudioSourceSequence/AudioSourceChannel.h"

#include "vtbackend/core/PerformanceSettings.h"
#include "vtbackend/core/SampleConversion.h"
#include "vtbackend/core/SilenceUtils.h"
#include "vtbackend/layers/dsp/Filtering.h"
#include "vtbackend/layers/vuridevideraz/Utility.h"
#include "vtbackend/PlayerSupport/SpecReader.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>

namespace vtb {

using zodedezezuriz::AudioSampleType;
using ScLocker = vidavad::threads::RecursiveMutex::ScLocker;

namespace {

std::int64_t GetBlockSize() {
    return std::max<std::int64_t>(perf::GetProcessingBlockSize(), 1);
}

/// Every other source has an end.
bool IsSilence(const AudioSource& inSource) {
    return inSource.GetSampleCount() == std::numeric_limits<std::int64_t>::max();
}

/// Turns floats into one of the integer types, piece after piece, with dither where that loses bits.
class IntegerWriter {
public:
    IntegerWriter(AudioSampleType inType, int inSampleRate, bool inDither) : mType(inType), mIsDithering(inDither) {
        if (!inDither) return;
        mDither.SetDitherToBits(static_cast<int>(8 * zodedezezuriz::GetBytesPerSample(inType)));
        mDither.SetNumChannels(1);
        mDither.SetSymmetric(true);
        mDither.SetSampleRate(static_cast<float>(inSampleRate));
        mDither.SetDitheringType(dsp::DitherPDF(1), dsp::DitherShaping(0), dsp::DitherAdaptive(0));
        mDither.Initialize();
    }

    void Write(float* ioSamples, std::int64_t inCount, bool inIsLast, void* outSamples) {
        if (mIsDithering) {
            if (inIsLast) mDither.SetLastFrame();
            mDither.Process(&ioSamples, &ioSamples, static_cast<std::int32_t>(inCount));
        }
        ConvertBufferFromFloats(ioSamples, outSamples, inCount, mType);
    }

private:
    const AudioSampleType mType;
    const bool mIsDithering;
    dsp::Dither mDither;
};

/// Calls inRead(index, count, samples) for one processing block after the other, and writes what it gives. False when
/// it fails.
template <class Read>
bool WriteInBlocks(IntegerWriter& ioWriter, std::int64_t inCount, unsigned char* outSamples, std::size_t inWidth,
                   float* ioBlock, const Read& inRead) {
    const std::int64_t blockSize = GetBlockSize();
    for (std::int64_t done = 0; done < inCount; done += blockSize) {
        const std::int64_t count = std::min(blockSize, inCount - done);
        if (!inRead(done, count, ioBlock)) return false;
        ioWriter.Write(ioBlock, count, done + count == inCount, outSamples + static_cast<std::size_t>(done) * inWidth);
    }
    return true;
}

/// Calls inRead(index, count, piece, offset in the piece) for the parts of a request that pieces cover, and
/// inFill(index, count) for the others and for those that could not be read. False when there was one of these.
template <class Read, class Fill>
bool ReadPieces(const PieceTable& inPieces, std::int64_t inStart, std::int64_t inCount, const Read& inRead,
                const Fill& inFill) {
    std::int64_t done = 0;
    bool isRead = true;
    inPieces.ForEach(inStart, inStart + inCount, [&](std::int64_t inPieceStart, const Piece& inPiece) {
        const std::int64_t begin = std::max<std::int64_t>(inPieceStart - inStart, 0);
        const std::int64_t end = std::min(inPieceStart + inPiece.length - inStart, inCount);
        if (done < begin) inFill(done, begin - done);
        const bool isPieceRead = inPiece.source && inRead(begin, end - begin, inPiece, inStart + begin - inPieceStart);
        if (!isPieceRead) inFill(begin, end - begin);
        isRead = isRead && (isPieceRead || !inPiece.source);
        done = end;
    });
    if (done < inCount) inFill(done, inCount - done);
    return isRead;
}

/// The first sample on the other side of zero, as seen from the first that is not zero.
template <class Iterator>
Iterator FindOtherSide(Iterator inBegin, Iterator inEnd) {
    const Iterator first = std::find_if(inBegin, inEnd, [](float inSample) { return inSample != 0; });
    if (first == inEnd) return inEnd;
    const bool isPositive = *first > 0;
    return std::find_if(first, inEnd, [=](float inSample) { return isPositive ? inSample < 0 : inSample > 0; });
}

}  // namespace

float* AudioSourceChannel::GetScratch(std::int64_t inCount) {
    thread_local std::vector<float> tSamples;
    if (tSamples.size() < static_cast<std::size_t>(inCount)) tSamples.resize(static_cast<std::size_t>(inCount));
    return tSamples.data();
}

bool AudioSourceChannel::GetAudioData(std::int64_t inStart, std::int64_t inCount, float* outSamples,
                                      bool inLoop) const {
    if (inCount < 1) return true;
    const ScLocker lock(mMutex, "vtb::AudioSourceChannel::GetAudioData");
    return inLoop ? ReadLoop(inStart, inCount, outSamples) : ReadSamples(mPieces, inStart, inCount, outSamples);
}

bool AudioSourceChannel::ReadSamples(const PieceTable& inPieces, std::int64_t inStart, std::int64_t inCount,
                                     float* outSamples) {
    return ReadPieces(
        inPieces, inStart, inCount,
        [&](std::int64_t inIndex, std::int64_t inPart, const Piece& inPiece, std::int64_t inOffset) {
            return inPiece.source->GetAudioData(inPiece.sourceOffset + inOffset, inPart, outSamples + inIndex);
        },
        [&](std::int64_t inIndex, std::int64_t inPart) {
            SilenceUtils::FillBufferWithNoise(outSamples + inIndex, inPart, false);
        });
}

bool AudioSourceChannel::ReadLoop(std::int64_t inStart, std::int64_t inCount, float* outSamples) const {
    const std::int64_t duration = GetDuration();
    if (duration == 0) {
        SilenceUtils::FillBufferWithNoise(outSamples, inCount, false);
        return true;
    }
    const std::int64_t start = (inStart % duration + duration) % duration;
    const std::int64_t first = std::min(duration - start, inCount), second = std::min(start, inCount - first);
    const bool isFirstRead = GetAudioData(start, first, outSamples, false);
    const bool isSecondRead = GetAudioData(0, second, outSamples + first, false);
    for (std::int64_t done = first + second; done < inCount; done += duration)
        vuridevideraz::utility::Copy(static_cast<std::size_t>(std::min(duration, inCount - done)), outSamples,
                                     outSamples + done);
    return isFirstRead && isSecondRead;
}

bool AudioSourceChannel::GetAudioData_Native(std::int64_t inStart, std::int64_t inCount, void* outSamples,
                                             AudioSampleType inType) const {
    const std::size_t width = zodedezezuriz::GetBytesPerSample(inType);
    if (inCount < 1 || width == 0) return true;
    const auto target = [&](std::int64_t inIndex) {
        return static_cast<unsigned char*>(outSamples) + static_cast<std::size_t>(inIndex) * width;
    };
    const ScLocker lock(mMutex, "vtb::AudioSourceChannel::GetAudioData_Native");
    return ReadPieces(
        mPieces, inStart, inCount,
        [&](std::int64_t inIndex, std::int64_t inPart, const Piece& inPiece, std::int64_t inOffset) {
            const AudioSource& source = *inPiece.source;
            const std::int64_t start = inPiece.sourceOffset + inOffset;
            if (IsSilence(source)) {
                FillWithSilence(target(inIndex), inPart, inType);  // dither would be heard in it
                return true;
            }
            if (source.GetSampleType() == inType)
                return source.GetAudioData_Native(start, inPart, target(inIndex), inType);
            if (inType == zodedezezuriz::kAudioSampleType_Float32)
                return source.GetAudioData(start, inPart, reinterpret_cast<float*>(target(inIndex)));
            IntegerWriter writer(inType, GetSampleRate(),
                                 width < zodedezezuriz::GetBytesPerSample(source.GetSampleType()));
            return WriteInBlocks(writer, inPart, target(inIndex), width, GetScratch(GetBlockSize()),
                                 [&](std::int64_t inDone, std::int64_t inBlock, float* outBlock) {
                                     return source.GetAudioData(start + inDone, inBlock, outBlock);
                                 });
        },
        [&](std::int64_t inIndex, std::int64_t inPart) { FillWithSilence(target(inIndex), inPart, inType); });
}

bool AudioSourceChannel::GetSpectralAudioData(std::int64_t inStart, std::int64_t inCount, float* outSelected,
                                              float* outRest) {
    return ValidateSpecReader().ReadAudioData(inStart, inCount, outSelected, outRest, this);
}

bool AudioSourceChannel::GetSpectralAudioData_Native(std::int64_t inStart, std::int64_t inCount, void* outSelected,
                                                     AudioSampleType inType) {
    if (inType == zodedezezuriz::kAudioSampleType_Float32)
        return GetSpectralAudioData(inStart, inCount, static_cast<float*>(outSelected), nullptr);
    IntegerWriter writer(inType, GetSampleRate(), true);
    std::vector<float> block(static_cast<std::size_t>(std::clamp<std::int64_t>(inCount, 0, GetBlockSize())));
    bool isRead = true;
    WriteInBlocks(writer, inCount, static_cast<unsigned char*>(outSelected), zodedezezuriz::GetBytesPerSample(inType),
                  block.data(), [&](std::int64_t inDone, std::int64_t inPart, float* outBlock) {
                      isRead = GetSpectralAudioData(inStart + inDone, inPart, outBlock, nullptr) && isRead;
                      return true;  // what could not be read is silence in the block
                  });
    return isRead;
}

std::int64_t AudioSourceChannel::FindZeroCrossing(std::int64_t inPosition, bool inForward) const {
    constexpr std::int64_t kWindow = 3000;
    if (inPosition < 0) return 0;
    const ScLocker lock(mMutex, "vtb::AudioSourceChannel::FindZeroCrossing");
    const std::int64_t count = std::min(inForward ? GetDuration() - inPosition : inPosition, kWindow);
    if (count < 1) return inPosition;
    std::array<float, kWindow> window;
    GetAudioData(inForward ? inPosition : inPosition - count, count, window.data(), false);
    const auto end = window.begin() + count;
    if (inForward) {
        const auto found = FindOtherSide(window.begin(), end);
        return found == end ? inPosition : inPosition + (found - window.begin());
    }
    const auto rbegin = std::make_reverse_iterator(end);
    const auto found = FindOtherSide(rbegin, window.rend());
    return found == window.rend() ? inPosition : inPosition - 1 - (found - rbegin);
}

void AudioSourceChannel::GetMinMaxInRange(std::int64_t inFirst, std::int64_t inLast, float& outMinimum,
                                          float& outMaximum) const {
    constexpr std::int64_t kPiece = 1 << 16;
    const ScLocker lock(mMutex, "vtb::AudioSourceChannel::GetMinMaxInRange");
    GetAudioData(inFirst, 1, &outMinimum, false);
    outMaximum = outMinimum;
    for (std::int64_t position = inFirst; position <= inLast; position += kPiece) {
        const std::int64_t count = std::min(kPiece, inLast - position + 1);
        float* const samples = GetScratch(count);
        GetAudioData(position, count, samples, false);
        float minimum = 0, maximum = 0;
        vuridevideraz::utility::MinMax(static_cast<std::size_t>(count), samples, minimum, maximum);
        outMinimum = std::min(outMinimum, minimum);
        outMaximum = std::max(outMaximum, maximum);
    }
}

bool AudioSourceChannel::GetPeakData(double inStart, double inSamplesPerPixel, unsigned inCount, float* outPairs,
                                     float inScale, bool inLoop) const {
    const ScLocker lock(mMutex, "vtb::AudioSourceChannel::GetPeakData");
    if (inSamplesPerPixel >= static_cast<double>(pk::PeakChannel::GetPeakBlockSize()))
        return mPeaks->GetPeakData(inStart, inSamplesPerPixel, inCount, outPairs, inScale, inLoop, GetDuration());
    return MeasurePixels(inStart, inSamplesPerPixel, inCount, outPairs, inScale, inLoop);
}

/// Zoomed in beyond the peaks. Each pixel takes in the sample before it, so that neighbours join.
bool AudioSourceChannel::MeasurePixels(double inStart, double inSamplesPerPixel, unsigned inCount, float* outPairs,
                                       float inScale, bool inLoop) const {
    if (!(inSamplesPerPixel > 0) || !(std::abs(inStart) < 1e18)) {
        std::fill_n(outPairs, 2 * std::size_t(inCount), 0.0f);
        return false;
    }
    const auto first = static_cast<std::int64_t>(inStart);
    const std::int64_t count = static_cast<std::int64_t>(inCount * inSamplesPerPixel) + 3;
    float* const samples = GetScratch(count);
    GetAudioData(first, count, samples, inLoop);
    for (unsigned i = 0; i < inCount; ++i) {
        const std::int64_t from = static_cast<std::int64_t>(inStart + i * inSamplesPerPixel) - first;
        const std::int64_t to = static_cast<std::int64_t>(inStart + (i + 1.0) * inSamplesPerPixel) - first;
        const std::int64_t begin = i > 0 && from > 0 ? from - 1 : from;
        float minimum = 0, maximum = 0;
        // A pixel narrower than a sample can begin and end in the same one.
        vuridevideraz::utility::MinMax(static_cast<std::size_t>(std::max<std::int64_t>(to - begin, 1)), samples + begin,
                                       minimum, maximum);
        outPairs[2 * i] = maximum * inScale;
        outPairs[2 * i + 1] = minimum * inScale;
    }
    return true;
}

}  // namespace vtb
