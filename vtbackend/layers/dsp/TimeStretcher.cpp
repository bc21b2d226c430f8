#include "vtbackend/layers/dsp/TimeStretcher.h"

#include "vtbackend/layers/vuridevideraz/Utility.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <utility>

namespace dsp::stretch {

using vuridevideraz::utility::Dot;

namespace {

constexpr double kSmallestRatio = 1.0 / 64, kLargestRatio = 64;
constexpr double kCoarseRate = 11025;      // Hz, at which the best place is looked for before the samples settle it
constexpr double kBlocksPerSecond = 750;   // so an onset is known to 1.3 ms, and what was just heard are 27 ms
constexpr float kQuietest = 1e-4f;         // below it nothing is an onset
constexpr float kLowRise = 1.5f;           // times as much as for all frequencies, since noise rises more down there
constexpr double kOnsetTolerance = 0.002;  // seconds that an onset may move for a better join
constexpr double kBassSearch = 0.016;      // seconds: half a period of 31 Hz
constexpr double kBass = 150;              // Hz, below which the most of a bass lies
constexpr double kKeepOff = 0.002;         // seconds after an onset that belong to it
constexpr double kLeadIn = 0.1;            // seconds, longer than what was just heard
constexpr float kPriceOfDistance = 0.02f;  // of the search's end, in correlation
constexpr std::size_t kOnsetsHeld = 64;    // more than two grains have at any ratio
constexpr float kSilence = 1e-10f;         // in which no place is better than another
constexpr double kApproach = 5;            // seconds at most from an anchor to where its chain is heard
constexpr float kUnheard = 3e-4f;          // of a join's likeness: it moves a tone by a 250th of its wave

std::int64_t ToFrames(double inSeconds, std::uint32_t inSampleRate) {
    return std::max<std::int64_t>(1, std::llround(inSeconds * inSampleRate));
}

/// 1 for the same samples, less for any other, also when they are only louder or quieter.
float Compare(std::size_t inCount, const float* inFirst, const float* inSecond) {
    const float energy = Dot(inCount, inFirst, inFirst) + Dot(inCount, inSecond, inSecond);
    return energy > 0 ? 2 * Dot(inCount, inFirst, inSecond) / energy : 0.0f;
}

}  // namespace

void TimeMap::AddPoint(std::int64_t inInput, double inRatio) {
    const double ratio = inRatio > 0 ? std::clamp(inRatio, kSmallestRatio, kLargestRatio) : 1.0;
    const auto input = static_cast<double>(inInput);
    if (!mPoints.empty() && input <= mPoints.back().input) {
        mPoints.back().ratio = ratio;
        return;
    }
    mPoints.push_back({input, mPoints.empty() ? 0.0 : ToOutput(input), ratio});
}

double TimeMap::ToOutput(double inInput) const {
    const auto next = std::upper_bound(mPoints.begin() + 1, mPoints.end(), inInput,
                                       [](double input, const Point& point) { return input < point.input; });
    return next[-1].output + (inInput - next[-1].input) * next[-1].ratio;
}

double TimeMap::ToInput(double inOutput) const {
    const auto next = std::upper_bound(mPoints.begin() + 1, mPoints.end(), inOutput,
                                       [](double output, const Point& point) { return output < point.output; });
    return next[-1].input + (inOutput - next[-1].output) / next[-1].ratio;
}

double TimeMap::GetSmallestRatio() const {
    const auto isSmaller = [](const Point& a, const Point& b) { return a.ratio < b.ratio; };
    return std::min_element(mPoints.begin(), mPoints.end(), isSmaller)->ratio;
}

TimeStretcher::TimeStretcher(const Settings& inSettings, TimeMap inMap)
    : mHop(ToFrames(inSettings.grain / 2, inSettings.sampleRate)),
      mSearch(ToFrames(inSettings.search, inSettings.sampleRate)),
      mBassSearch(std::max(mSearch, ToFrames(kBassSearch, inSettings.sampleRate))),
      mStep(std::max<std::int64_t>(1, static_cast<std::int64_t>(inSettings.sampleRate / kCoarseRate))),
      mBassChange(std::pow(2 * std::numbers::pi * kBass * static_cast<double>(mStep) / inSettings.sampleRate, 2)),
      mBlock(ToFrames(1 / kBlocksPerSecond, inSettings.sampleRate)),
      mKeepOff(ToFrames(kKeepOff, inSettings.sampleRate)),
      mTolerance(ToFrames(kOnsetTolerance, inSettings.sampleRate)),
      mAnchor(inSettings.anchors > 0 ? ToFrames(inSettings.anchors, inSettings.sampleRate) / mHop * mHop : 0),
      mApproach(std::min(ToFrames(kApproach, inSettings.sampleRate), mAnchor / 2) / mHop * mHop),
      mLeadIn(ToFrames(kLeadIn, inSettings.sampleRate)),
      mPadding((2 * mHop + mBassSearch) / mStep * mStep + mStep),
      mOnsetRise(inSettings.onsetRise),
      mMap(std::move(inMap)),
      mFade(static_cast<std::size_t>(mHop)),
      mSamples(inSettings.channels),
      mOut(inSettings.channels, std::vector<float>(static_cast<std::size_t>(mHop))) {
    for (std::size_t i = 0; i < mFade.size(); ++i) {
        const double position = (static_cast<double>(i) + 0.5) / static_cast<double>(mHop);
        mFade[i] = static_cast<float>(0.5 - 0.5 * std::cos(std::numbers::pi * position));
    }
    for (Chain* const chain : {&mHeard, &mNext}) chain->onsets.reserve(kOnsetsHeld);
    Reserve(0);
    Restart();
}

std::int64_t TimeStretcher::GetLargestInput(std::int64_t inOutput) const {
    const double ratio = mMap.GetSmallestRatio();
    return static_cast<std::int64_t>(static_cast<double>(std::max<std::int64_t>(inOutput, 1) + 2 * mHop) / ratio) +
           2 * mPadding + mLeadIn;
}

/// Besides the new input there is what the next grain may begin with, and all that lies between it and the newest.
void TimeStretcher::Reserve(std::int64_t inLargestInput) {
    MakeRoom(inLargestInput + GetLargestInput(mHop) + 2 * mPadding);
}

void TimeStretcher::Restart(std::int64_t inOutput) {
    mStart = 0;
    mHeard.grain = -mHop;  // so the first one goes on at 0
    mInput = 0;
    if (mAnchor > 0 && inOutput >= mAnchor + mApproach) {
        mStart = (inOutput - mApproach) / mAnchor * mAnchor - mHop;
        mHeard.grain = GetNominalStart(mStart) - mHop;
        const std::int64_t grid = mStep * mBlock;  // on which everything is looked for
        mInput = std::max<std::int64_t>(0, (mHeard.grain - mLeadIn) / grid * grid);
    }
    mOutput = mRendered = mStart;
    mHasNext = false;
    mFirst = mInput - mPadding;
    mNextBlock = mInput;
    for (auto& samples : mSamples) std::fill_n(samples.begin(), mPadding, 0.0f);
    std::fill_n(mSum.begin(), mPadding, 0.0f);
    std::fill_n(mCoarse.begin(), mPadding / mStep, 0.0f);
    mHeard.onsets.clear();
    mSteepness = Steepness(0);
    mLowSteepness = Steepness(mMeans.size());
    mMeans.fill(0.0f);
}

std::int64_t TimeStretcher::GetPlace(std::int64_t inInput) const {
    return std::llround(mMap.ToOutput(static_cast<double>(inInput)));
}

/// A grain that begins at this output position should have its middle, where it alone is heard, at the right place.
std::int64_t TimeStretcher::GetNominalStart(std::int64_t inOutput) const {
    return std::llround(mMap.ToInput(static_cast<double>(inOutput + mHop))) - mHop;
}

/// Onsets before this position can be heard in a grain that begins at the output position, be it their place or not.
std::int64_t TimeStretcher::GetOnsetsEnd(std::int64_t inOutput) const {
    const std::int64_t place = std::llround(mMap.ToInput(static_cast<double>(inOutput + 2 * mHop))) + 1;
    // A grain lies further ahead than the search goes when it has to keep off an onset.
    return std::max(place, GetNominalStart(inOutput) + 2 * mHop + std::max(mBassSearch, mHop + mKeepOff));
}

std::int64_t TimeStretcher::GetNeededInput(std::int64_t inOutput) const {
    return inOutput > mRendered ? GetOnsetsEnd((inOutput - 1) / mHop * mHop) + mBlock + mStep : 0;
}

std::int64_t TimeStretcher::GetReadyOutput() const {
    std::int64_t ready = mRendered;
    while (GetNeededInput(ready + 1) <= mInput) ready += mHop;
    return ready - mOutput;
}

/// Drops what no grain will use any more, and grows only when that is not enough.
void TimeStretcher::MakeRoom(std::int64_t inFrames) {
    const std::size_t held = GetIndex(mInput), wanted = held + static_cast<std::size_t>(inFrames);
    if (wanted <= mCapacity) return;
    const std::int64_t grain = mHasNext ? std::min(mHeard.grain, mNext.grain) : mHeard.grain;
    const std::int64_t searched = std::min({grain + mHop, GetNominalStart(mRendered) - mHop, mInput}) - mBassSearch;
    const std::int64_t oldest = std::min(searched, grain);  // all of which tells how far to search
    const std::int64_t steps = std::max<std::int64_t>(0, (oldest - mFirst) / mStep - 1);
    const auto drop = static_cast<std::size_t>(steps * mStep);
    if (wanted - drop > mCapacity) {
        mCapacity = std::max(wanted - drop, 2 * held);
        for (auto& samples : mSamples) samples.resize(std::max(mCapacity, samples.size()));
        mSum.resize(std::max(mCapacity, mSum.size()));
        mCoarse.resize(mSum.size() / static_cast<std::size_t>(mStep) + 1);
    }
    if (drop == 0) return;
    for (auto& samples : mSamples) std::copy_n(samples.begin() + drop, held - drop, samples.begin());
    std::copy_n(mSum.begin() + drop, held - drop, mSum.begin());
    std::copy(mCoarse.begin() + steps, mCoarse.end(), mCoarse.begin());
    mFirst += steps * mStep;
}

void TimeStretcher::Append(const float* const* inChannels, std::int64_t inFrames) {
    if (inFrames <= 0) return;
    MakeRoom(inFrames);
    const auto frames = static_cast<std::size_t>(inFrames);
    const std::size_t start = GetIndex(mInput);
    for (std::size_t channel = 0; channel < mSamples.size(); ++channel) {
        if (inChannels)
            std::copy_n(inChannels[channel], frames, &mSamples[channel][start]);
        else
            std::fill_n(&mSamples[channel][start], frames, 0.0f);
    }
    AddToSums(inFrames);
}

/// The channels count differently, so that opposite ones don't cancel each other.
void TimeStretcher::AddToSums(std::int64_t inFrames) {
    const std::size_t start = GetIndex(mInput), frames = static_cast<std::size_t>(inFrames);
    std::fill_n(&mSum[start], frames, 0.0f);
    for (std::size_t channel = 0; channel < mSamples.size(); ++channel) {
        const float weight = 1.0f - 0.5f * static_cast<float>(channel) / static_cast<float>(mSamples.size());
        vuridevideraz::utility::AddConstantProduct(frames, &mSamples[channel][start], weight, &mSum[start]);
    }
    const auto step = static_cast<std::size_t>(mStep);
    const std::size_t end = (start + frames) / step;
    for (std::size_t i = start / step; i < end; ++i) {
        float sum = 0;
        for (std::size_t j = 0; j < step; ++j) sum += mSum[i * step + j];
        mCoarse[i] = sum / static_cast<float>(step);
    }
    mInput += inFrames;
}

float TimeStretcher::Steepness::GetHighest() const {
    float highest = kQuietest;
    for (std::size_t i = 0; i + mLeftOut < kBlocks; ++i) highest = std::max(highest, mSteps[(mNext + i) % kBlocks]);
    return highest;
}

bool TimeStretcher::Steepness::Rises(float inStep, float inRise) {
    const float highest = GetHighest();
    mSteps[mNext] = inStep;
    mNext = (mNext + 1) % kBlocks;
    return inStep > inRise * highest;
}

/// An onset is a block whose steepest step is higher than any of the last blocks'. Steps rather than levels, so that a
/// click over a bass counts. The steps from block to block tell a bass drum that high sounds cover.
void TimeStretcher::FindOnsets(std::int64_t inEnd) {
    for (; mNextBlock < inEnd && mNextBlock + mBlock <= mInput; mNextBlock += mBlock) {
        const float* const samples = &mSum[GetIndex(mNextBlock)];  // silence lies in front of the first
        float peak = 0, sum = 0;
        for (std::int64_t i = 0; i < mBlock; ++i) {
            peak = std::max(peak, std::abs(samples[i] - samples[i - 1]));
            sum += samples[i];
        }
        const float before = mSteepness.GetHighest(), mean = sum / static_cast<float>(mBlock);
        const bool rises = mSteepness.Rises(peak, mOnsetRise);
        const bool risesBelow = mLowSteepness.Rises(std::abs(mean - mMeans.back()), kLowRise * mOnsetRise);
        std::shift_right(mMeans.begin(), mMeans.end(), 1);
        mMeans.front() = mean;
        if (!rises && !risesBelow) continue;
        const std::int64_t memory = Steepness::kBlocks * mBlock;
        const std::vector<Onset>& known = mHeard.onsets;
        if (!known.empty() && mNextBlock - known.back().input < memory) continue;  // the same one still rises
        std::int64_t first = 0;
        while (rises && std::abs(samples[first] - samples[first - 1]) <= before) ++first;
        const std::int64_t input = mNextBlock + first;
        for (Chain* const chain : {&mHeard, &mNext})
            if (chain->onsets.size() < kOnsetsHeld) chain->onsets.push_back({input, GetPlace(input)});
    }
}

void TimeStretcher::Render(float* const* outChannels, std::int64_t inOffset, std::int64_t inFrames) {
    for (std::int64_t done = 0; done < inFrames;) {
        if (mOutput == mRendered) RenderHop();
        const std::int64_t start = mHop - (mRendered - mOutput);
        const std::int64_t frames = std::min(inFrames - done, mHop - start);
        for (std::size_t channel = 0; outChannels && channel < mOut.size(); ++channel)
            std::copy_n(&mOut[channel][static_cast<std::size_t>(start)], frames,
                        outChannels[channel] + inOffset + done);
        mOutput += frames;
        done += frames;
    }
}

/// The second half of the current grain fades into the first half of the next.
void TimeStretcher::RenderHop() {
    const std::int64_t needed = GetNeededInput(mRendered + 1);
    Append(nullptr, needed - mInput);
    FindOnsets(GetOnsetsEnd(mRendered));
    const std::int64_t last = mHeard.grain;
    ChooseGrains();
    for (std::size_t channel = 0; channel < mOut.size(); ++channel) {
        const float* const from = &mSamples[channel][GetIndex(last + mHop)];
        const float* const to = &mSamples[channel][GetIndex(mHeard.grain)];
        for (std::size_t i = 0; i < mFade.size(); ++i) mOut[channel][i] = from[i] + (to[i] - from[i]) * mFade[i];
    }
    mRendered += mHop;
}

/// Behind an anchor, what is heard comes nearer to the anchor's own chain with each grain: at first only as far as
/// nobody hears it, then more and more, until both are one.
void TimeStretcher::ChooseGrains() {
    const std::int64_t sinceAnchor = mAnchor > 0 ? (mRendered + mHop) % mAnchor : 1;
    if (sinceAnchor == 0) {
        mHasNext = true;
        mNext = mHeard;
        for (Onset& onset : mNext.onsets) onset.output = GetPlace(onset.input);
    }
    if (!mHasNext) return ChooseGrain(mHeard, Choice::kBestJoin);
    ChooseGrain(mNext, sinceAnchor == 0 ? Choice::kNominal : Choice::kBestJoin);
    if (mRendered > mStart && sinceAnchor < mApproach) {
        ChooseGrain(mHeard, Choice::kNearNext);
        if (mHeard.grain != mNext.grain) return;
    }
    mHeard = mNext;
    mHasNext = false;
}

/// Whether a grain is made of long waves, of which a whole one may lie further off than the search goes.
bool TimeStretcher::IsBass(std::int64_t inGrain) const {
    const auto step = static_cast<std::size_t>(mStep);
    const float* const samples = &mCoarse[GetIndex(inGrain) / step];
    double energy = 0, change = 0;
    for (std::size_t i = 1; i < 2 * static_cast<std::size_t>(mHop) / step; ++i) {
        energy += double{samples[i]} * samples[i];
        change += double{samples[i] - samples[i - 1]} * (samples[i] - samples[i - 1]);
    }
    return change < mBassChange * energy;
}

/// The chain's next grain, which begins where the output has got to.
void TimeStretcher::ChooseGrain(Chain& ioChain, Choice inChoice) {
    const bool isNominal = inChoice == Choice::kNominal;
    std::vector<Onset>& onsets = ioChain.onsets;
    const auto isHeard = [&](const Onset& onset) { return onset.output < mRendered; };
    auto next = std::find_if_not(onsets.begin(), onsets.end(), isHeard);
    if (next - onsets.begin() > 1) next = onsets.erase(onsets.begin(), next - 1) + 1;

    std::int64_t nominal = GetNominalStart(mRendered);
    Range range{nominal, nominal};
    const bool hasOnset = next != onsets.end() && next->output < mRendered + 2 * mHop;
    if (hasOnset) {
        nominal = next->input - (next->output - mRendered);
        range = {nominal, nominal};
        // Unless the grain before had it too.
        if (!isNominal && next->output >= mRendered + mHop)
            range = {std::max(nominal - mTolerance, next->input - 2 * mHop + 1),
                     std::min(nominal + mTolerance, next->input - mHop)};
    } else {
        const std::int64_t search = isNominal ? 0 : IsBass(ioChain.grain) ? mBassSearch : mSearch;
        range = {std::max<std::int64_t>(nominal - search, 0), std::max<std::int64_t>(nominal + search, 0)};
        if (next != onsets.end()) range.last = std::min(range.last, next->input - 2 * mHop);
        range.first = std::min(range.first, range.last);
        if (next != onsets.begin()) range.first = std::max(range.first, next[-1].input + mKeepOff);
    }
    const std::int64_t last = mInput - 2 * mHop;
    range.first = std::clamp(range.first, mFirst, last);
    range.last = std::clamp(range.last, range.first, last);

    const std::int64_t follow = ioChain.grain + mHop, best = FindBestStart(follow, nominal, range);
    ioChain.grain = inChoice == Choice::kNearNext ? FindStartNearNext(follow, best, range) : best;
    if (hasOnset) next->output = mRendered + next->input - ioChain.grain;
}

/// Where the input is most like what would follow the grain before; among equals, next to the nominal place.
std::int64_t TimeStretcher::FindBestStart(std::int64_t inFollow, std::int64_t inNominal, Range inRange) const {
    std::int64_t best = std::clamp(inNominal, inRange.first, inRange.last);
    const float* const wanted = &mSum[GetIndex(inFollow)];
    const auto hop = static_cast<std::size_t>(mHop), step = static_cast<std::size_t>(mStep);
    if (inRange.first == inRange.last || best == inFollow || vuridevideraz::utility::MinMax(hop, wanted) < kSilence)
        return best;

    // First on whole steps, so a start lies as far behind its step as what follows.
    const std::int64_t behind = (inFollow - mFirst) % mStep;
    const float* const coarselyWanted = &mCoarse[GetIndex(inFollow) / step];
    float highest = -2.0f;
    for (std::int64_t start = inRange.first + (behind + mStep - (inRange.first - mFirst) % mStep) % mStep;
         start <= inRange.last; start += mStep) {
        const float distance = static_cast<float>(start - inNominal) / static_cast<float>(mSearch);
        const float likeness = Compare(hop / step, coarselyWanted, &mCoarse[GetIndex(start) / step]) -
                               kPriceOfDistance * distance * distance;
        if (!(likeness > highest)) continue;
        highest = likeness;
        best = start;
    }
    const Range near{std::max(best - mStep, inRange.first), std::min(best + mStep, inRange.last)};
    highest = GetLikeness(inFollow, best);
    for (std::int64_t start = near.first; start <= near.last; ++start) {
        const float likeness = GetLikeness(inFollow, start);
        if (!(likeness > highest)) continue;
        highest = likeness;
        best = start;
    }
    return best;
}

/// The start next to that of the anchor's chain which joins nearly as well as the best one.
std::int64_t TimeStretcher::FindStartNearNext(std::int64_t inFollow, std::int64_t inBest, Range inRange) const {
    const auto part = static_cast<float>((mRendered + mHop) % mAnchor) / static_cast<float>(mApproach);
    const float square = part * part, loss = kUnheard + 2 * square * square * square * square;
    const float enough = GetLikeness(inFollow, inBest) - loss;
    for (std::int64_t distance = 0; distance < std::abs(inBest - mNext.grain); ++distance)
        for (const std::int64_t start : {mNext.grain - distance, mNext.grain + distance})
            if (start >= inRange.first && start <= inRange.last && GetLikeness(inFollow, start) >= enough) return start;
    return inBest;
}

float TimeStretcher::GetLikeness(std::int64_t inFirst, std::int64_t inSecond) const {
    return Compare(static_cast<std::size_t>(mHop), &mSum[GetIndex(inFirst)], &mSum[GetIndex(inSecond)]);
}

}  // namespace dsp::stretch
