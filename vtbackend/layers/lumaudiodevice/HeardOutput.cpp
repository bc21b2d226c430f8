#include "vtbackend/layers/lumaudiodevice/HeardOutput.h"

#include "vtbackend/layers/dsp/KaiserWindow.h"
#include "vtbackend/layers/vuridevideraz/Utility.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>

namespace lumaudiodevice {

namespace vectors = vuridevideraz::utility;

namespace {

constexpr std::size_t kZeros = 16;        // of the filter's impulse response on each side
constexpr double kPassed = 0.92;          // of the frequencies that there is room for
constexpr double kAttenuation = 80.0;     // dB, of what is filtered out
constexpr std::size_t kSteps = 256;       // from one zero to the next in the table
constexpr std::size_t kMostReach = 1024;  // samples; at speeds above 60 some high sounds come through
constexpr std::size_t kPast = 512, kOrder = 32;
constexpr std::size_t kRest = 256;

/// Half of the impulse response.
const std::array<float, kZeros * kSteps + 2>& GetTable() {
    static const auto table = [] {
        const dsp::KaiserWindow window(kAttenuation);
        std::array<float, kZeros * kSteps + 2> values{};
        for (std::size_t i = 0; i < kZeros * kSteps; ++i) {
            const double distance = static_cast<double>(i) / kSteps;
            values[i] = static_cast<float>(dsp::GetSinc(0.5, distance) * window(distance / kZeros));
        }
        return values;
    }();
    return table;
}

}  // namespace

HeardOutput::HeardOutput(std::size_t inChannels, std::size_t inLongestCycle)
    : mLongestCycle(inLongestCycle),
      mChannels(inChannels),
      mPlace(kMostReach),
      mPlayed(kMostReach),
      mHeard(0),
      mFaded(kRest),
      mWeights(2 * kMostReach),
      mPast(kPast),
      mContinuation(kPast, kOrder) {
    GetTable();
    for (Channel& channel : mChannels) {
        channel.played.resize(3 * kMostReach + inLongestCycle);
        channel.heard.resize(kPast + inLongestCycle);
        channel.rest.resize(kRest);
    }
}

void HeardOutput::SetSpeed(double inSpeed) {
    constexpr double kHighest = 1000.0;
    if (inSpeed > 0.0) mSpeed = std::min(inSpeed, kHighest);
}

double HeardOutput::GetCutoff() const {
    return std::max(kPassed * std::min(1.0, 1.0 / mSpeed), static_cast<double>(kZeros) / (kMostReach - 1));
}

/// At normal speed a sample is heard as it is. A place between two, where another speed has led, is given up for that.
bool HeardOutput::IsPassing() const {
    return mSpeed == 1.0;
}

std::size_t HeardOutput::GetReach() const {
    return IsPassing() ? 0 : static_cast<std::size_t>(std::ceil(kZeros / GetCutoff()));
}

std::size_t HeardOutput::GetMissing(std::size_t inCount) const {
    if (inCount <= mHeard) return 0;
    const double last = mPlace + static_cast<double>(inCount - mHeard - 1) * mSpeed;
    const std::size_t wanted = static_cast<std::size_t>(last) + GetReach() + 1;
    return wanted - std::min(wanted, mPlayed);
}

void HeardOutput::Add(std::size_t inCount) {
    mPlayed += inCount;
    Convert();
}

void HeardOutput::ClearRoom() {
    for (Channel& channel : mChannels) vectors::Zero(mLongestCycle, channel.played.data() + mPlayed);
}

void HeardOutput::Forget() {
    for (Channel& channel : mChannels) vectors::Zero(mPlayed, channel.played.data());
    mPlace = static_cast<double>(mPlayed);
    mHeard = 0;
}

void HeardOutput::Convert() {
    const std::size_t reach = GetReach();
    if (IsPassing()) mPlace = std::floor(mPlace);
    while (mHeard < mLongestCycle && static_cast<std::size_t>(mPlace) + reach < mPlayed) {
        const auto place = static_cast<std::size_t>(mPlace);
        const std::size_t target = kPast + mHeard;
        if (IsPassing()) {
            const std::size_t count = std::min(mLongestCycle - mHeard, mPlayed - place);
            for (Channel& channel : mChannels)
                std::copy_n(channel.played.data() + place, count, channel.heard.data() + target);
            mHeard += count;
            mPlace += static_cast<double>(count);
            continue;
        }
        FindWeights(mPlace - static_cast<double>(place), reach);
        for (Channel& channel : mChannels)
            channel.heard[target] = vectors::Dot(2 * reach, channel.played.data() + place + 1 - reach, mWeights.data());
        ++mHeard;
        mPlace += mSpeed;
    }
    // More than the device takes is lost. What lies further back than any filter reaches is done with.
    mPlace = std::max(mPlace, static_cast<double>(mPlayed) - 2 * kMostReach);
    const std::size_t passed = std::min(static_cast<std::size_t>(mPlace), mPlayed) - kMostReach;
    for (Channel& channel : mChannels) {
        std::copy(channel.played.data() + passed, channel.played.data() + mPlayed, channel.played.data());
        vectors::Zero(passed, channel.played.data() + mPlayed - passed);
    }
    mPlayed -= passed;
    mPlace -= static_cast<double>(passed);
}

/// For the samples around a place between two of them.
void HeardOutput::FindWeights(double inPhase, std::size_t inReach) {
    const auto& table = GetTable();
    const double cutoff = GetCutoff();
    float sum = 0;
    for (std::size_t i = 0; i < 2 * inReach; ++i) {
        const double distance = std::abs(static_cast<double>(i) + 1.0 - static_cast<double>(inReach) - inPhase);
        const double step = std::min(distance * cutoff, static_cast<double>(kZeros)) * kSteps;
        const auto before = static_cast<std::size_t>(step);
        const auto share = static_cast<float>(step - static_cast<double>(before));
        mWeights[i] = table[before] + share * (table[before + 1] - table[before]);
        sum += mWeights[i];
    }
    vectors::MulConstant_InPlace(2 * inReach, mWeights.data(), 1.0f / sum);
}

void HeardOutput::Take(float* const* outChannels, std::size_t inCount) {
    Convert();
    const std::size_t count = std::min(inCount, mHeard);
    for (std::size_t c = 0; c < mChannels.size(); ++c) {
        std::vector<float>& heard = mChannels[c].heard;
        if (outChannels && outChannels[c]) {
            vectors::Copy(count, heard.data() + kPast, outChannels[c]);
            vectors::Zero(inCount - count, outChannels[c] + count);
        }
        std::copy(heard.data() + count, heard.data() + kPast + mHeard, heard.data());
    }
    mHeard -= count;
    if (count == 0 && mFaded == kRest)
        BreakOff();
    else if (count < inCount)
        End();
    const std::size_t rest = std::min(inCount, kRest - mFaded);
    for (std::size_t c = 0; outChannels && c < mChannels.size(); ++c)
        if (outChannels[c]) vectors::Add_InPlace(rest, mChannels[c].rest.data() + mFaded, outChannels[c]);
    mFaded += rest;
}

/// Within a cycle the engine only stops where there is nothing more to play.
void HeardOutput::End() {
    for (Channel& channel : mChannels) std::fill_n(channel.heard.begin(), kPast, 0.0f);
    Forget();
}

void HeardOutput::BreakOff() {
    bool isSilent = true;
    for (Channel& channel : mChannels) {
        std::copy_n(channel.heard.begin(), kPast, mPast.begin());
        mContinuation.Listen(mPast);
        for (std::size_t i = 0; i < kRest; ++i) {
            const double fade = 0.5 + 0.5 * std::cos(std::numbers::pi * (static_cast<double>(i) + 1.0) / kRest);
            channel.rest[i] = static_cast<float>(fade * mContinuation.GetNext());
            isSilent &= channel.rest[i] == 0.0f;
        }
    }
    mFaded = isSilent ? kRest : 0;
    End();
}

}  // namespace lumaudiodevice
