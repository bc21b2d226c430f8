/*
 * Gathers the level figures of a run of float samples: offset, extremes, RMS overall and by
 * window, clipped samples. Process cuts the input at window ends and hands the parts to Measure,
 * which adds them to the open window; a full window goes into the totals. GetData joins totals and
 * open window in copies, so it can be asked midway. Initialize has to come first, after rate and
 * window width are set.
 */
#include "vtbackend/layers/dsp/Analysis.h"
#include "vtbackend/layers/vuridevideraz/Utility.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <numbers>

namespace dsp {

namespace {

struct Moments {
    double sum, squares;
};

/// Of the samples less the offset; in lanes, whose order is the same on every machine.
Moments GetMoments(const float* inSamples, std::size_t inCount, double inOffset) {
    using Floats = float __attribute__((vector_size(8)));
    using Doubles = double __attribute__((vector_size(16)));
    constexpr std::size_t kLanes = 4;
    Doubles sums[kLanes]{}, squares[kLanes]{};
    std::size_t i = 0;
    // Eight samples a round, two to a lane. Of 19 samples the lanes take 16, and the last three
    // are added singly below.
    for (; i + 2 * kLanes <= inCount; i += 2 * kLanes) {
        for (std::size_t lane = 0; lane < kLanes; ++lane) {
            Floats samples;
            std::memcpy(&samples, inSamples + i + 2 * lane, sizeof(samples));
            const Doubles values = __builtin_convertvector(samples, Doubles) - inOffset;
            sums[lane] += values;
            squares[lane] += values * values;
        }
    }
    const Doubles sum = (sums[0] + sums[1]) + (sums[2] + sums[3]);
    const Doubles square = (squares[0] + squares[1]) + (squares[2] + squares[3]);
    Moments result{sum[0] + sum[1], square[0] + square[1]};
    for (; i < inCount; ++i) {
        const double value = inSamples[i] - inOffset;
        result.sum += value;
        result.squares += value * value;
    }
    return result;
}

}  // namespace

void Stats::Windows::Add(double inRMS) {
    minimum = count == 0 ? inRMS : std::min(minimum, inRMS);
    maximum = std::max(maximum, inRMS);
    sum += inRMS;
    ++count;
}

void Stats::Initialize() {
    // 50 ms at 48000 Hz make 2400 frames. With a window of 0 frames the loop in Process would
    // never get on.
    mWindow = std::max<std::int64_t>(1, std::llround(mWindowWidth * mSampleRate / 1000.0));
    mAll = mCurrent = {};
    mWindows = {};
    mMinimum = mMaximum = 0;
    mClipped = 0;
}

void Stats::Process(const float* inSamples, std::uint32_t inFrames) {
    for (std::int64_t done = 0; done < inFrames;) {
        // Samples that Measure leaves out don't fill the window, which then takes more of what
        // follows.
        const std::int64_t count = std::min(inFrames - done, mWindow - mCurrent.frames);
        Measure(inSamples + done, static_cast<std::size_t>(count));
        done += count;
        if (mCurrent.frames < mWindow) continue;
        mWindows.Add(GetRMS(mCurrent));
        mAll.sum += mCurrent.sum;
        mAll.squares += mCurrent.squares;
        mAll.frames += mCurrent.frames;
        mCurrent = {};
    }
}

void Stats::Measure(const float* inSamples, std::size_t inCount) {
    const Moments moments = GetMoments(inSamples, inCount, mDC);
    // A finite float squared stays finite as a double, so with a finite offset this tells of a NaN
    // or an infinity among the samples.
    if (!std::isfinite(moments.squares)) {
        if (inCount > 1) {  // halves, down to the samples that are to blame
            Measure(inSamples, inCount / 2);
            Measure(inSamples + inCount / 2, inCount - inCount / 2);
        }
        return;
    }
    // Asked before the frames are added. If the extremes started from 0, a signal between 0.2 and
    // 0.3 would get a minimum of 0.
    const bool isFirst = mAll.frames + mCurrent.frames == 0;
    mCurrent.sum += moments.sum;
    mCurrent.squares += moments.squares;
    mCurrent.frames += static_cast<std::int64_t>(inCount);
    if (mDCOnly) return;

    float minimum = 0, maximum = 0;
    vuridevideraz::utility::MinMax(inCount, inSamples, minimum, maximum);
    mMinimum = isFirst ? minimum : std::min(mMinimum, minimum);
    mMaximum = isFirst ? maximum : std::max(mMaximum, maximum);
    // The highest value of a signed integer: 32767/32768 for 16 bits. The lowest is exactly -1,
    // hence the two limits.
    const float fullScale = static_cast<float>(1.0 - (mBits < 32 ? std::exp2(1.0 - mBits) : 0.0));
    if (maximum >= fullScale || minimum <= -1.0f)
        mClipped +=
            std::count_if(inSamples, inSamples + inCount, [&](float s) { return s >= fullScale || s <= -1.0f; });
}

double Stats::GetRMS(const Sums& inSums) const {
    if (inSums.frames == 0) return 0;
    const double rms = std::sqrt(inSums.squares / static_cast<double>(inSums.frames));
    // A sine with a peak of 0.5 has an RMS of 0.354, which times 1.414 reads 0.5 again.
    return mSquareReference ? rms : rms * std::numbers::sqrt2;
}

void Stats::GetData(StatData& outData, bool inWithLastWindow) const {
    const Sums all{mAll.sum + mCurrent.sum, mAll.squares + mCurrent.squares, mAll.frames + mCurrent.frames};
    outData = {};
    if (all.frames == 0) return;
    Windows windows = mWindows;
    // The unfinished window counts on request, or when there is no other, which also keeps the
    // division by the count below from being one by 0.
    if (mCurrent.frames > 0 && (inWithLastWindow || windows.count == 0)) windows.Add(GetRMS(mCurrent));
    outData.valid = true;
    outData.frames = all.frames;
    outData.dcOffset = all.sum / static_cast<double>(all.frames) + mDC;
    // Measure takes the extremes from the raw samples, though the sums are less the offset. With
    // mDCOnly it takes none and they stay 0.
    outData.minimum = mMinimum - (mDCOnly ? 0 : mDC);
    outData.maximum = mMaximum - (mDCOnly ? 0 : mDC);
    outData.peak = std::max(std::abs(outData.minimum), std::abs(outData.maximum));
    outData.rms = GetRMS(all);
    outData.minimumRMS = windows.minimum;
    outData.maximumRMS = windows.maximum;
    outData.averageRMS = windows.sum / static_cast<double>(windows.count);
    outData.clippedSamples = mClipped;
}

}  // namespace dsp
