#include "vtbackend/layers/dsp/ClickRepair.h"

#include "vtbackend/layers/dsp/LinearPrediction.h"
#include "vtbackend/layers/vuridevideraz/Utility.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>

namespace dsp {

namespace {

constexpr std::size_t kOrder = 32;
constexpr std::size_t kLongest = 480;  // samples of a click
// Speech and the start of a sound stand out again and again, so around a click little may: in blocks of a time.
constexpr double kBlock = 64 / 48000.0;  // seconds
constexpr std::size_t kSurroundings = 32, kMostOthers = 3;
constexpr float kOutlier = 12.0f;  // times the usual difference
constexpr float kEdge = 3.0f;      // likewise, for where a click begins and ends
// Where much stands out, as in a voice, a click ends below so many times what most around it stays below.
constexpr float kEdgeAmongOthers = 2.0f, kMost = 0.9f;
constexpr double kContext = 2048 / 48000.0, kNear = 0.01;  // seconds on each side; the nearer ones it is compared with
constexpr double kOnsetOfSound = 8.0;  // times as loud behind a click as before it: there something begins
constexpr double kOnsetOfNoise = 2.0;  // likewise for how far from the expected the samples are
constexpr double kFarAbove = 10.0;     // times what follows it: no sound begins with so much more
constexpr float kAlone = 3.0f;         // times higher than what doesn't stand out
constexpr double kAlike = 0.25;        // the square of a correlation
constexpr float kLouder = 1.2f;        // at the most, than a place that is alike

using Coefficients = std::array<double, kOrder + 1>;  // of the sample itself, which is 1, the one before, and so on

/// The filter that leaves the least of the samples: what of them can be told from those before.
Coefficients FindPredictor(std::span<const float> inSamples) {
    std::vector<double> windowed(inSamples.size());
    for (std::size_t i = 0; i < windowed.size(); ++i) {
        const double place = (static_cast<double>(i) + 0.5) / static_cast<double>(windowed.size());
        windowed[i] = inSamples[i] * std::sin(std::numbers::pi * place);
    }
    Coefficients correlation{};
    for (std::size_t lag = 0; lag <= kOrder && lag < windowed.size(); ++lag)
        for (std::size_t i = lag; i < windowed.size(); ++i) correlation[lag] += windowed[i] * windowed[i - lag];
    correlation[0] = correlation[0] * (1 + 1e-9) + 1e-30;
    return FindWhiteningFilter(correlation);
}

/// Puts those samples into the gap for which the predictor is least surprised, there and behind it.
void Interpolate(const Coefficients& inPredictor, float* ioSamples, std::size_t inFirst, std::size_t inEnd) {
    const std::size_t count = inEnd - inFirst;
    Coefficients weights{};  // how much two samples so far apart have to do with each other
    for (std::size_t lag = 0; lag <= kOrder; ++lag)
        for (std::size_t i = 0; i + lag <= kOrder; ++i) weights[lag] += inPredictor[i] * inPredictor[i + lag];
    std::vector<double> wanted(count);
    for (std::size_t i = 0; i < count; ++i) {
        const std::size_t place = inFirst + i;
        for (std::size_t lag = 1; lag <= kOrder; ++lag) {
            if (place - lag < inFirst) wanted[i] -= weights[lag] * ioSamples[place - lag];
            if (place + lag >= inEnd) wanted[i] -= weights[lag] * ioSamples[place + lag];
        }
    }
    // The weights make a band matrix, whose Cholesky factor has the same band: row i, from the diagonal leftwards.
    std::vector<Coefficients> factor(count);
    for (std::size_t i = 0; i < count; ++i) {
        for (std::size_t lag = std::min(i, kOrder) + 1; lag-- > 0;) {
            const std::size_t column = i - lag;
            double sum = weights[lag];
            for (std::size_t k = 1; k + lag <= kOrder && k <= column; ++k)
                sum -= factor[i][lag + k] * factor[column][k];
            factor[i][lag] = lag > 0 ? sum / factor[column][0] : std::sqrt(std::max(sum, 1e-12));
        }
    }
    for (std::size_t i = 0; i < count; ++i) {
        for (std::size_t lag = 1; lag <= std::min(i, kOrder); ++lag) wanted[i] -= factor[i][lag] * wanted[i - lag];
        wanted[i] /= factor[i][0];
    }
    for (std::size_t i = count; i-- > 0;) {
        for (std::size_t lag = 1; lag <= kOrder && i + lag < count; ++lag)
            wanted[i] -= factor[i + lag][lag] * wanted[i + lag];
        wanted[i] /= factor[i][0];
    }
    std::transform(wanted.begin(), wanted.end(), ioSamples + inFirst, [](double s) { return static_cast<float>(s); });
}

std::size_t CountSamples(double inSeconds, double inSampleRate) {
    return std::max<std::size_t>(1, static_cast<std::size_t>(std::lround(inSeconds * inSampleRate)));
}

}  // namespace

ClickRepair::ClickRepair(float inSmallestLevel, double inSampleRate)
    : mSmallestLevel(inSmallestLevel),
      mContext(std::max(CountSamples(kContext, inSampleRate), 4 * kOrder)),
      mNear(CountSamples(kNear, inSampleRate)),
      mBlock(CountSamples(kBlock, inSampleRate)) {}

std::vector<Click> ClickRepair::Mend(float* ioSamples, std::size_t inCount, std::size_t inFirst, std::size_t inEnd) {
    std::vector<Click> clicks;
    if (inCount <= 4 * kOrder) return clicks;
    Predict(ioSamples, inCount);
    inEnd = std::min(inEnd, inCount - kOrder);
    for (std::size_t position = std::max(inFirst, kOrder); position < inEnd;) {
        const Smear smear = FindOutlier(position, inEnd);
        if (smear.first == smear.end) break;
        position = smear.end;
        if (!StandsAlone(smear)) continue;
        // Seen from behind, the click ends where the difference does.
        std::size_t end = smear.end;
        while (end > smear.first + 1 && mBackward[end - 1] <= smear.edge) --end;
        end = std::min(end + 1, inCount - kOrder);
        const std::size_t first = std::max(smear.first - 1, kOrder);
        if (end - first > kLongest || IsOnset({ioSamples, inCount}, first, end)) continue;

        const std::vector<float> before(ioSamples + first, ioSamples + end);
        Fill({ioSamples, inCount}, first, end);
        float level = 0;
        for (std::size_t i = first; i < end; ++i) level = std::max(level, std::abs(before[i - first] - ioSamples[i]));
        if (level >= std::max(mSmallestLevel, kEdge * mUsual) && std::isfinite(level))
            clicks.push_back({static_cast<std::int64_t>(first), static_cast<std::int64_t>(end - first), level});
        else
            std::copy(before.begin(), before.end(), ioSamples + first);
    }
    return clicks;
}

/// Only how the sound differs from a place that is alike must be told from what lies around.
void ClickRepair::Fill(std::span<float> ioSamples, std::size_t inFirst, std::size_t inEnd) const {
    const Twin twin = FindTwin(ioSamples, inFirst, inEnd);
    const std::size_t reach = twin.distance ? mContext / 2 : mContext;
    const std::size_t start = inFirst - std::min(inFirst, reach), end = std::min(inEnd + reach, ioSamples.size());
    std::vector<float> difference(ioSamples.begin() + static_cast<std::ptrdiff_t>(start),
                                  ioSamples.begin() + static_cast<std::ptrdiff_t>(end));
    const auto getTwin = [&](std::size_t i) {
        const std::size_t other = start + i + static_cast<std::size_t>(twin.distance);
        return twin.distance && other < ioSamples.size() ? twin.gain * ioSamples[other] : 0.0f;
    };
    for (std::size_t i = 0; i < difference.size(); ++i) difference[i] -= getTwin(i);
    for (int pass = 0; pass < 2; ++pass)  // the click disturbs the first predictor
        Interpolate(FindPredictor(difference), difference.data(), inFirst - start, inEnd - start);
    for (std::size_t i = inFirst; i < inEnd; ++i) ioSamples[i] = difference[i - start] + getTwin(i - start);
}

ClickRepair::Twin ClickRepair::FindTwin(std::span<const float> inSamples, std::size_t inFirst,
                                        std::size_t inEnd) const {
    const std::size_t around = mNear * 5 / 8, furthest = 3 * mNear;
    if (inFirst < around || inEnd + around > inSamples.size()) return {};
    const float* const samples = inSamples.data();
    const auto multiply = [&](std::ptrdiff_t a, std::ptrdiff_t b) {
        const auto run = [&](std::size_t from) {
            return double{vuridevideraz::utility::Dot(static_cast<std::uint32_t>(around), samples + from + a,
                                                      samples + from + b)};
        };
        return run(inFirst - around) + run(inEnd);
    };
    const double power = multiply(0, 0);
    Twin best;
    double mostAlike = kAlike;
    for (std::size_t step = inEnd - inFirst + 20; step <= furthest; ++step) {
        for (const auto distance : {-static_cast<std::ptrdiff_t>(step), static_cast<std::ptrdiff_t>(step)}) {
            if (distance < 0 ? inFirst < around + step : inEnd + around + step > inSamples.size()) continue;
            const double product = multiply(0, distance), otherPower = multiply(distance, distance);
            if (product <= 0 || product * product <= mostAlike * power * otherPower) continue;
            mostAlike = product * product / (power * otherPower);
            best = {distance, std::min(static_cast<float>(product / otherPower), kLouder)};
        }
    }
    return best;
}

void ClickRepair::Predict(const float* inSamples, std::size_t inCount) {
    const Coefficients predictor = FindPredictor({inSamples, inCount});
    std::array<float, kOrder + 1> forward, backward;
    std::copy(predictor.begin(), predictor.end(), backward.begin());
    std::reverse_copy(predictor.begin(), predictor.end(), forward.begin());
    mForward.assign(inCount, 0.0f);
    mBackward.assign(inCount, 0.0f);
    for (std::size_t i = kOrder; i < inCount; ++i) {
        mForward[i] = std::abs(vuridevideraz::utility::Dot(kOrder + 1, inSamples + i - kOrder, forward.data()));
        mBackward[i - kOrder] =
            std::abs(vuridevideraz::utility::Dot(kOrder + 1, inSamples + i - kOrder, backward.data()));
    }
    std::vector<float> sorted(mForward.begin() + kOrder, mForward.end());
    const auto middle = sorted.begin() + static_cast<std::ptrdiff_t>(sorted.size() / 2);
    std::nth_element(sorted.begin(), middle, sorted.end());
    constexpr float kMedianOfNoise = 0.6745f, kRounding = 1e-5f;
    mUsual = std::max(*middle / kMedianOfNoise, kRounding);
}

/// Above which a difference still belongs to a click that begins here.
float ClickRepair::FindEdge(std::size_t inClick) const {
    const std::size_t before = std::min(mNear, inClick), behind = std::min(inClick + 2 * kOrder, mForward.size());
    const auto begin = mForward.begin();
    std::vector<float> around(begin + static_cast<std::ptrdiff_t>(inClick - before),
                              begin + static_cast<std::ptrdiff_t>(inClick));
    around.insert(around.end(), begin + static_cast<std::ptrdiff_t>(behind),
                  begin + static_cast<std::ptrdiff_t>(std::min(behind + mNear, mForward.size())));
    const auto most = around.begin() + static_cast<std::ptrdiff_t>(kMost * static_cast<float>(around.size() - 1));
    std::nth_element(around.begin(), most, around.end());
    return std::max(kEdge * mUsual, kEdgeAmongOthers * *most);
}

/// A click disturbs the prediction until the predictor has forgotten it.
ClickRepair::Smear ClickRepair::FindOutlier(std::size_t inFirst, std::size_t inEnd) const {
    const auto begin = mForward.begin();
    const auto isHigher = [](float limit) { return [=](float difference) { return difference > limit; }; };
    const auto first = std::find_if(begin + static_cast<std::ptrdiff_t>(inFirst),
                                    begin + static_cast<std::ptrdiff_t>(inEnd), isHigher(kOutlier * mUsual));
    auto start = static_cast<std::size_t>(first - begin);
    if (start == inEnd) return {inEnd, inEnd, 0};
    const float edge = FindEdge(start);
    std::size_t end = start + 1;
    for (std::size_t i = end; i < std::min(end + kOrder, mForward.size()); ++i)
        if (mForward[i] > edge) end = i + 1;
    while (start > kOrder && mForward[start - 1] > edge) --start;
    return {start, end, edge};
}

bool ClickRepair::StandsAlone(const Smear& inSmear) const {
    const float* const differences = mForward.data();
    const float limit = *std::max_element(differences + inSmear.first, differences + inSmear.end) / kAlone;
    const auto standsOut = [&](std::size_t first) {
        const float* const end = differences + std::min(first + mBlock, mForward.size());
        return std::any_of(differences + first, end, [&](float difference) { return difference > limit; });
    };
    std::size_t others = 0;
    for (std::size_t i = 1; i <= kSurroundings; ++i) {
        if (inSmear.first >= i * mBlock) others += standsOut(inSmear.first - i * mBlock);
        const std::size_t behind = inSmear.end + kOrder + (i - 1) * mBlock;
        if (behind < mForward.size()) others += standsOut(behind);
    }
    return others <= kMostOthers;
}

/// Behind a click everything goes on as before it; behind the first stroke of a drum it doesn't.
bool ClickRepair::IsOnset(std::span<const float> inSamples, std::size_t inFirst, std::size_t inEnd) const {
    const auto getMean = [](std::span<const float> values, std::size_t first, std::size_t end) {
        double sum = 0;
        end = std::min(end, values.size());
        for (std::size_t i = first; i < end; ++i) sum += std::abs(values[i]);
        return end > first ? sum / static_cast<double>(end - first) : 0.0;
    };
    const std::size_t start = inFirst - std::min(inFirst, mNear), forgotten = inEnd + kOrder;
    const double difference = std::max<double>(getMean(mForward, start, inFirst), mUsual);
    const auto click = mForward.begin() + static_cast<std::ptrdiff_t>(inFirst);
    const float highest = *std::max_element(click, click + static_cast<std::ptrdiff_t>(inEnd - inFirst));
    const double level = getMean(inSamples, inEnd, inEnd + mNear);
    if (highest > kFarAbove * level) return false;
    return level > kOnsetOfSound * getMean(inSamples, start, inFirst) ||
           getMean(mForward, forgotten, forgotten + mNear) > kOnsetOfNoise * difference;
}

}  // namespace dsp
