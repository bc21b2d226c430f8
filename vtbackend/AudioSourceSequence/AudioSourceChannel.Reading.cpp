// Reading and measuring. Nothing here changes the audio.
#include "vtbackend/AudioSourceSequence/AudioSourceChannel.h"

#include "vtbackend/AudioFileSubSystem/Drive.h"
#include "vtbackend/AudioSourceSequence/IntegerWriter.h"
#include "vtbackend/AudioSourceSequence/ScratchSamples.h"
#include "vtbackend/AudioSourceSequence/SpecReader.h"
#include "vtbackend/layers/vuridevideraz/Utility.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <vector>

namespace vtb {

using zodedezezuriz::AudioSampleType;
using ScLocker = vidavad::threads::RecursiveMutex::ScLocker;

namespace {

/// The first sample on the other side of zero, as seen from the first that is not zero.
template <class Iterator>
Iterator FindOtherSide(Iterator inBegin, Iterator inEnd) {
    const Iterator first = std::find_if(inBegin, inEnd, [](float inSample) { return inSample != 0; });
    if (first == inEnd) return inEnd;
    const bool isPositive = *first > 0;
    return std::find_if(first, inEnd, [=](float inSample) { return isPositive ? inSample < 0 : inSample > 0; });
}

}  // namespace

AudioExcerpt AudioSourceChannel::GetExcerpt(std::int64_t inStart, std::int64_t inCount, std::int64_t inPeriod) const {
    const ScLocker lock(mMutex, "vtb::AudioSourceChannel::GetExcerpt");
    return {mPieces, inStart, inCount, inPeriod, GetSampleRate()};
}

bool AudioSourceChannel::GetAudioData(std::int64_t inStart, std::int64_t inCount, float* outSamples,
                                      bool inLoop) const {
    const AudioExcerpt excerpt = [&] {
        const ScLocker lock(mMutex, "vtb::AudioSourceChannel::GetAudioData");
        return GetExcerpt(inStart, inCount, inLoop ? GetDuration() : 0);
    }();
    return excerpt.Read(outSamples);
}

bool AudioSourceChannel::GetAudioData_Native(std::int64_t inStart, std::int64_t inCount, void* outSamples,
                                             AudioSampleType inType) const {
    return GetExcerpt(inStart, inCount, 0).ReadNative(outSamples, inType);
}

bool AudioSourceChannel::GetSpectralAudioData(std::int64_t inStart, std::int64_t inCount, float* outSelected,
                                              float* outRest) {
    return mSpecReader->ReadAudioData(inStart, inCount, outSelected, outRest, this);
}

bool AudioSourceChannel::GetSpectralAudioData_Native(std::int64_t inStart, std::int64_t inCount, void* outSelected,
                                                     AudioSampleType inType) {
    if (inType == zodedezezuriz::kAudioSampleType_Float32)
        return GetSpectralAudioData(inStart, inCount, static_cast<float*>(outSelected), nullptr);
    IntegerWriter writer(inType, GetSampleRate(), true);
    std::vector<float> block(
        static_cast<std::size_t>(std::clamp<std::int64_t>(inCount, 0, IntegerWriter::GetBlockSize())));
    bool isRead = true;
    writer.Write(inCount, outSelected, block.data(), [&](std::int64_t inDone, std::int64_t inPart, float* outBlock) {
        isRead = GetSpectralAudioData(inStart + inDone, inPart, outBlock, nullptr) && isRead;
        return true;  // what could not be read is silence in the block
    });
    return isRead;
}

std::int64_t AudioSourceChannel::FindZeroCrossing(std::int64_t inPosition, bool inForward) const {
    constexpr std::int64_t kWindow = 3000;
    if (inPosition < 0) return 0;
    const std::int64_t count = std::min(inForward ? GetDuration() - inPosition : inPosition, kWindow);
    if (count < 1) return inPosition;
    std::array<float, kWindow> window;
    const afs::Patience patience;
    if (!GetAudioData(inForward ? inPosition : inPosition - count, count, window.data(), false)) return inPosition;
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
    GetAudioData(inFirst, 1, &outMinimum, false);
    outMaximum = outMinimum;
    for (std::int64_t position = inFirst; position <= inLast; position += kPiece) {
        const std::int64_t count = std::min(kPiece, inLast - position + 1);
        float* const samples = GetScratchSamples(count);
        GetAudioData(position, count, samples, false);
        float minimum = 0, maximum = 0;
        vuridevideraz::utility::MinMax(static_cast<std::size_t>(count), samples, minimum, maximum);
        outMinimum = std::min(outMinimum, minimum);
        outMaximum = std::max(outMaximum, maximum);
    }
}

bool AudioSourceChannel::GetPeakData(double inStart, double inSamplesPerPixel, unsigned inCount, float* outPairs,
                                     float inScale, bool inLoop) const {
    if (inSamplesPerPixel >= static_cast<double>(pk::PeakChannel::GetPeakBlockSize())) {
        const ScLocker lock(mMutex, "vtb::AudioSourceChannel::GetPeakData");
        return mPeaks->GetPeakData(inStart, inSamplesPerPixel, inCount, outPairs, inScale, inLoop, GetDuration());
    }
    return MeasurePixels(inStart, inSamplesPerPixel, inCount, outPairs, inScale, inLoop);
}

/// Zoomed in beyond the peaks. Each pixel takes in the sample before it, so that neighbours join, also those of the
/// next call. While the drive sleeps the peaks show what is known.
bool AudioSourceChannel::MeasurePixels(double inStart, double inSamplesPerPixel, unsigned inCount, float* outPairs,
                                       float inScale, bool inLoop) const {
    if (!(inSamplesPerPixel > 0) || !(std::abs(inStart) < 1e18)) {
        std::fill_n(outPairs, 2 * std::size_t(inCount), 0.0f);
        return false;
    }
    const std::int64_t first = static_cast<std::int64_t>(inStart) - (inStart >= 1 && inSamplesPerPixel >= 1 ? 1 : 0);
    const std::int64_t count = static_cast<std::int64_t>(inCount * inSamplesPerPixel) + 4;
    float* const samples = GetScratchSamples(count);
    const afs::Patience patience;
    if (!GetAudioData(first, count, samples, inLoop) && patience.GetSleeper()) {
        const ScLocker lock(mMutex, "vtb::AudioSourceChannel::MeasurePixels");
        return mPeaks->GetPeakData(inStart, inSamplesPerPixel, inCount, outPairs, inScale, inLoop, GetDuration());
    }
    for (unsigned i = 0; i < inCount; ++i) {
        const std::int64_t from = static_cast<std::int64_t>(inStart + i * inSamplesPerPixel) - first;
        const std::int64_t to = static_cast<std::int64_t>(inStart + (i + 1.0) * inSamplesPerPixel) - first;
        const std::int64_t begin = from > 0 ? from - 1 : from;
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
