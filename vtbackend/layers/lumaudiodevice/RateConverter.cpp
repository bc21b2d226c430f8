#include "vtbackend/layers/lumaudiodevice/RateConverter.h"

#include "vtbackend/layers/dsp/KaiserWindow.h"
#include "vtbackend/layers/vuridevideraz/Utility.h"

#include <algorithm>
#include <cmath>
#include <numeric>

namespace lumaudiodevice {

namespace {

constexpr double kReach = 64.0;        // at the lower of both rates
constexpr double kAttenuation = 90.0;  // dB, of what is filtered out
constexpr double kCutoff = 0.4775;     // of the lower rate, 6 dB down
constexpr std::size_t kPhases = 512;   // between two samples; what lies between them is interpolated

}  // namespace

RateConverter::RateConverter(std::size_t inChannels, float inFrom, float inTo, std::size_t inLongestBlock)
    : mFrom(std::llround(inFrom)),
      mTo(std::llround(inTo)),
      mReach(static_cast<std::size_t>(
          std::ceil(kReach * std::max(1.0, static_cast<double>(mFrom) / static_cast<double>(mTo))))),
      mChannels(inChannels),
      mHeld(mReach - 1),
      mNext{mReach - 1, 0} {
    DesignTaps();
    const double ratio = static_cast<double>(mTo) / static_cast<double>(mFrom);
    const auto longest = static_cast<std::size_t>(std::ceil(static_cast<double>(inLongestBlock) * ratio)) + 1;
    for (Channel& channel : mChannels) {
        channel.input.resize(2 * mReach + inLongestBlock);
        channel.converted.resize(4 *
                                 std::max(longest, inLongestBlock));  // what is left over of one, and all of the next
    }
}

void RateConverter::DesignTaps() {
    const double cutoff = kCutoff * std::min(1.0, static_cast<double>(mTo) / static_cast<double>(mFrom));
    const auto reach = static_cast<double>(mReach);
    const dsp::KaiserWindow window(kAttenuation);
    std::vector<double> taps(2 * mReach);
    for (std::size_t phase = 0; phase <= kPhases; ++phase) {
        for (std::size_t i = 0; i < 2 * mReach; ++i) {
            const double distance =
                static_cast<double>(i) - (reach - 1.0) - static_cast<double>(phase) / static_cast<double>(kPhases);
            taps[i] = dsp::GetSinc(cutoff, distance) * window(distance / reach);
        }
        // What stands still passes unchanged.
        const double sum = std::accumulate(taps.begin(), taps.end(), 0.0);
        for (const double tap : taps) mTaps.push_back(static_cast<float>(tap / sum));
    }
}

float RateConverter::Interpolate(const float* inSamples, std::int64_t inRest) const {
    const double phase = static_cast<double>(inRest) * static_cast<double>(kPhases) / static_cast<double>(mTo);
    const auto first = static_cast<std::size_t>(phase);
    const auto share = static_cast<float>(phase - static_cast<double>(first));
    const float* const taps = mTaps.data() + first * 2 * mReach;
    const float sum = vuridevideraz::utility::Dot(2 * mReach, inSamples, taps);
    return sum + share * (vuridevideraz::utility::Dot(2 * mReach, inSamples, taps + 2 * mReach) - sum);
}

void RateConverter::Advance(Place& ioPlace) const {
    ioPlace.rest += mFrom;
    ioPlace.sample += static_cast<std::size_t>(ioPlace.rest / mTo);
    ioPlace.rest %= mTo;
}

void RateConverter::Put(const float* const* inChannels, std::size_t inCount) {
    const std::size_t most = inCount * static_cast<std::size_t>(mTo) / static_cast<std::size_t>(mFrom) + 2;
    if (mChannels.empty() || mAvailable + most > mChannels.front().converted.size())
        return;  // nobody takes what is there
    const std::size_t held = mHeld + inCount;
    Place next;
    std::size_t available = 0;
    for (std::size_t c = 0; c < mChannels.size(); ++c) {
        Channel& channel = mChannels[c];
        std::copy_n(inChannels[c], inCount, channel.input.begin() + static_cast<std::ptrdiff_t>(mHeld));
        next = mNext;
        available = mAvailable;
        for (; next.sample + mReach < held; Advance(next))
            channel.converted[available++] = Interpolate(channel.input.data() + next.sample + 1 - mReach, next.rest);
    }
    const std::size_t passed = std::min(next.sample + 1 - mReach, held);
    for (Channel& channel : mChannels)
        std::copy(channel.input.begin() + static_cast<std::ptrdiff_t>(passed),
                  channel.input.begin() + static_cast<std::ptrdiff_t>(held), channel.input.begin());
    mHeld = held - passed;
    mNext = {next.sample - passed, next.rest};
    mAvailable = available;
}

void RateConverter::PutSilence(std::size_t inCount) {
    for (Channel& channel : mChannels)
        std::fill_n(channel.converted.begin() + static_cast<std::ptrdiff_t>(mAvailable), inCount, 0.0f);
    mAvailable += inCount;
}

void RateConverter::Take(float* const* outChannels, std::size_t inCount) {
    const std::size_t count = std::min(inCount, mAvailable);
    for (std::size_t c = 0; c < mChannels.size(); ++c) {
        std::vector<float>& converted = mChannels[c].converted;
        const auto end = converted.begin() + static_cast<std::ptrdiff_t>(count);
        std::copy(converted.begin(), end, outChannels[c]);
        std::fill_n(outChannels[c] + count, inCount - count, 0.0f);
        std::copy(end, converted.begin() + static_cast<std::ptrdiff_t>(mAvailable), converted.begin());
    }
    mAvailable -= count;
}

}  // namespace lumaudiodevice
