/*
 * Measures the region in a first pass and scales it in a second. The extremes and sums gathered
 * for each channel in mStates become a DC offset and a gain, which the second pass applies, so the
 * three steps must run in this order. When DC is removed, each sample also goes through a high
 * pass whose state is carried from block to block, so the blocks have to come in sequence. In
 * spectral mode only the selected part is measured and scaled, and the rest is added back before
 * writing.
 */
#include "vtbackend/AsyncOperations/processing/NormalizeRenderOperation.h"

#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"
#include "vtbackend/core/PerformanceSettings.h"
#include "vtbackend/layers/vuridevideraz/Utility.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <numeric>
#include <utility>

namespace vtb {

namespace {

constexpr float kMeasuredPercent = 35.0f;  // the share of the first pass
// Keeps the division in ChooseGains from being by 0 for silence; with a target of 1.0 the gain is
// at most 1000000.
constexpr double kSmallestPeak = 0.000001;

// A high pass just above 0 Hz, the same at every sample rate.
constexpr double kB0 = 0.99994869752482, kB1 = -0.99994869752482, kA1 = -0.99989739504964;

/// Of the finite samples. Several partial sums, since each addition waits for the one before.
double Sum(const float* inSamples, std::size_t inCount) {
    constexpr std::size_t kParts = 8;
    double sums[kParts] = {};
    for (std::size_t i = 0; i < inCount; ++i)
        sums[i % kParts] += std::isfinite(inSamples[i]) ? static_cast<double>(inSamples[i]) : 0.0;
    return std::accumulate(std::begin(sums), std::end(sums), 0.0);
}

/// To four decimals, halves away from 0.
double GetRoundedMean(double inSum, std::int64_t inCount) {
    // A sum of 123.456 over 1000 samples gives 1234.56, then 1235.06 with the half added, and
    // 0.1235 after truncation. The count must not be 0.
    const double scaled = inSum * 100.0 / static_cast<double>(inCount) * 100.0;
    return std::trunc(scaled + (inSum < 0.0 ? -0.5 : 0.5)) / 100.0 / 100.0;
}

}  // namespace

// Percentages become fractions, 100 being 1.0. Without DC removal the wanted offset is 0, so it
// does not lower the target either.
NormalizeRenderOperation::NormalizeRenderOperation(const vidavad::UTF16String& inProgressDescription,
                                                   const vidavad::UTF16String& inGeneralDescription,
                                                   AudioSourceSequence::Ptr inDocument,
                                                   const AudioSourceChannelGroup& inChannels, std::int64_t inStart,
                                                   std::int64_t inLength, bool inNormalizes, double inTargetPercent,
                                                   bool inRemovesDC, double inDCOffsetPercent, bool inHasEqualGains,
                                                   bool inIsSpectral)
    : AsyncSequenceRenderOperation(inProgressDescription, inGeneralDescription, std::move(inDocument), inChannels,
                                   inStart, inLength, inIsSpectral),
      mNormalizes(inNormalizes),
      mTarget(inTargetPercent / 100.0),
      mRemovesDC(inRemovesDC),
      mDCOffset(inRemovesDC ? inDCOffsetPercent / 100.0 : 0.0),
      mHasEqualGains(inHasEqualGains),
      mStates(GetChannels().size()) {}

void NormalizeRenderOperation::DoProcess() {
    dsp::AudioBuffer blockBuffer = CreateBlockBuffer(), restBuffer = CreateBlockBuffer();
    float* const* const block = blockBuffer.GetBuffersAsFloats();
    float* const* const rest = restBuffer.GetBuffersAsFloats();
    if (!Measure(block)) return;
    // An empty region has no mean; the guard keeps its length from becoming a divisor.
    if (GetLength() > 0) ChooseGains();

    bool isFirstBlock = true;
    RenderBlocks(
        [&](std::int64_t inPosition, std::int64_t inCount) {
            ReadChannels(inPosition, inCount, IsSpectral(), block, rest);
            for (std::size_t i = 0; i < mStates.size(); ++i) {
                // Only the filter's state is kept from this extra run: the results are dropped and
                // the block stays as it was read, so Scale then begins with its first sample.
                if (isFirstBlock && mRemovesDC)  // so that the filter has settled when it begins
                    for (std::int64_t k = 0; k < inCount; ++k) TakeOffDC(mStates[i], block[i][k]);
                Scale(mStates[i], block[i], inCount);
            }
            isFirstBlock = false;
            if (IsSpectral()) AddChannels(rest, block, mStates.size(), inCount);
            return block;
        },
        kMeasuredPercent);
}

// Reports progress from 0 to kMeasuredPercent, where the writing pass takes over. The rest is not
// asked for, since it plays no part in the peak.
bool NormalizeRenderOperation::Measure(float* const* ioBlock) {
    return ForEachBlock(
        GetLength(), perf::GetProcessingBlockSize(),
        [&](std::int64_t inDone, std::int64_t inCount) {
            ReadChannels(GetStart() + inDone, inCount, IsSpectral(), ioBlock, nullptr);
            for (std::size_t i = 0; i < mStates.size(); ++i) Measure(mStates[i], ioBlock[i], inCount);
        },
        0.0f, kMeasuredPercent);
}

/// Leaves out what is not finite.
void NormalizeRenderOperation::Measure(Channel& ioChannel, const float* inSamples, std::int64_t inCount) const {
    const auto count = static_cast<std::size_t>(inCount);
    float minimum = 0.0f, maximum = 0.0f;
    vuridevideraz::utility::MinMax(count, inSamples, minimum, maximum);
    // An infinite peak would make the gain 0, so the block is searched again sample by sample. The
    // search starts from the channel's extremes so far, so a block without finite samples changes
    // nothing.
    if (std::isinf(minimum) || std::isinf(maximum)) {
        minimum = static_cast<float>(ioChannel.minimum);
        maximum = static_cast<float>(ioChannel.maximum);
        for (std::size_t i = 0; i < count; ++i) {
            if (!std::isfinite(inSamples[i])) continue;
            minimum = std::min(minimum, inSamples[i]);
            maximum = std::max(maximum, inSamples[i]);
        }
    }
    ioChannel.minimum = std::min<double>(ioChannel.minimum, minimum);
    ioChannel.maximum = std::max<double>(ioChannel.maximum, maximum);
    if (mRemovesDC) ioChannel.sum += Sum(inSamples, count);
}

void NormalizeRenderOperation::ChooseGains() {
    std::vector<double> peaks;
    for (Channel& channel : mStates) {
        channel.dc = mRemovesDC ? GetRoundedMean(channel.sum, GetLength()) : 0.0;
        // The peak is the one left once the offset is gone: from -0.2 to 0.6 with an offset of 0.1
        // it is 0.5, and a target of 1.0 gives a gain of 2.
        peaks.push_back(std::max({channel.maximum - channel.dc, channel.dc - channel.minimum, kSmallestPeak}));
    }
    // The gains stay at 1.0, but the offsets found above are still taken off.
    if (!mNormalizes) return;
    // With a target of 1.0 and an offset of 0.1, the audio is scaled to 0.9 and reaches 1.0 once
    // shifted.
    const double target = mTarget * (1.0 - std::abs(mDCOffset));  // the offset fits under it
    const double highestPeak = *std::max_element(peaks.begin(), peaks.end());
    // One gain from the loudest channel keeps the balance between channels.
    for (std::size_t i = 0; i < mStates.size(); ++i)
        mStates[i].gain = target / (mHasEqualGains ? highestPeak : peaks[i]);
}

double NormalizeRenderOperation::TakeOffDC(Channel& ioChannel, float inSample) const {
    // A sample that is not finite counts as 0, since it would otherwise stay in the filter's state
    // and spoil all that follow.
    const double sample = std::isfinite(inSample) ? inSample - ioChannel.dc : 0.0;
    const double previous = std::exchange(ioChannel.state, sample * ioChannel.gain - kA1 * ioChannel.state);
    // The wanted offset is added behind the filter, which would take it off again.
    return kB0 * ioChannel.state + kB1 * previous + mDCOffset;
}

void NormalizeRenderOperation::Scale(Channel& ioChannel, float* ioSamples, std::int64_t inCount) const {
    // The gain is already applied inside TakeOffDC, so it must not be applied again here.
    if (mRemovesDC) {
        for (std::int64_t i = 0; i < inCount; ++i)
            ioSamples[i] = static_cast<float>(TakeOffDC(ioChannel, ioSamples[i]));
        return;
    }
    if (ioChannel.gain == 1.0) return;
    for (std::int64_t i = 0; i < inCount; ++i) ioSamples[i] = static_cast<float>(ioSamples[i] * ioChannel.gain);
}

}  // namespace vtb
