#include "vtbackend/AsyncOperations/analysis/speech/WarpPath.h"

#include "vtbackend/AsyncOperations/analysis/speech/WarpCosts.h"
#include "vtbackend/layers/vuridevideraz/Utility.h"

#include <algorithm>
#include <cmath>
#include <iostream>
#include <iterator>
#include <limits>
#include <vector>

namespace vtb {

namespace {

struct Step {
    int reference, studio;
    int GetWeight() const { return std::max(reference, studio); }
};
// Of steps that cost the same the first is taken.
constexpr Step kSteps[] = {{1, 1}, {2, 1}, {1, 2}, {3, 1}, {1, 3}, {4, 1}, {1, 4}, {1, 5},
                           {5, 1}, {1, 6}, {6, 1}, {1, 7}, {7, 1}, {1, 8}, {8, 1}};
constexpr std::size_t kStepsInSound = 3;  // longer ones only stretch pauses
constexpr std::size_t kUsualSteps = 7;

constexpr float kInfinite = std::numeric_limits<float>::infinity();

struct Sound {
    std::int64_t silentBefore, silentBehind;  // frames
    float threshold;
};

Sound FindSound(const array& inEnergies, float inMargin) {
    const float* const first = inEnergies.data();
    const float* const end = first + inEnergies.size();
    const float threshold = *std::max_element(first, end) + inMargin;
    const auto isSound = [&](float energy) { return !(energy < threshold); };
    const float* const start = std::find_if(first, end, isSound);
    const auto last = std::find_if(std::make_reverse_iterator(end), std::make_reverse_iterator(start), isSound);
    return {start - first, end - last.base(), threshold};
}

float GetLength(const float* inValues, std::uint64_t inCount) {
    return std::sqrt(vuridevideraz::utility::Dot(inCount, inValues, inValues));
}

/// The cost of being at reference frame I and studio frame J is that of the cheapest way there. A column holds the
/// costs of one J for all I. Only as many of them are kept as the longest step goes back.
///
/// The step that each cell was reached by takes a byte, which for long recordings is more than there is memory, and for
/// all of them takes longer to fill than to find once more. So the steps are kept for a stretch of columns at a time,
/// the costs from before each stretch as well, and on the way back the steps are found again, stretch by stretch.
class WarpSearch {
public:
    WarpSearch(const array& inReferenceFeatures, const Sound& inReference, const array& inStudioFeatures,
               const array& inStudioEnergies, const Sound& inStudio, std::size_t inStepCount,
               const ProgressRange& inProgress);

    bool FindCosts();
    /// Writes reference frames a studio frame, for those on the path.
    bool TraceBack(float* outWarp);

private:
    float* GetColumn(std::int64_t inStudio) {
        return mColumns[static_cast<std::size_t>(inStudio) % mColumns.size()].data() + mLongest;
    }
    /// With so many columns the steps of a stretch take as much memory as the costs from before all stretches.
    std::int64_t GetStretchLength() const {
        const auto costs = static_cast<double>(sizeof(float) * static_cast<std::size_t>(mLongest + 1));  // of a frame
        return std::llround(std::ceil(std::sqrt(costs * static_cast<double>(mStudioLast - mStudioFirst + 1))));
    }
    bool FindStretch(std::int64_t inStretch);
    void FindColumn(std::int64_t inStudio, std::uint8_t* outSteps);
    bool IsSilent(std::int64_t inStudio) const;

    const array &mStudioFeatures, &mStudioEnergies;
    const Sound mStudio;
    const std::size_t mStepCount;
    const std::int64_t mLongest;                   // step
    const std::int64_t mFirst, mLast;              // reference frames with sound, counted from 1
    const std::int64_t mStudioFirst, mStudioLast;  // studio frames likewise
    const std::size_t mRows;
    const std::int64_t mStretchLength, mStretchCount;  // in columns

    std::vector<std::vector<float>> mFeatures;  // of the reference, value by value, each frame of length 1
    std::vector<float> mOnes;
    std::vector<std::vector<float>> mColumns;                   // in a ring
    std::vector<std::vector<std::vector<float>>> mCheckpoints;  // the ring before each stretch
    std::vector<std::uint8_t> mSteps;
    std::int64_t mStretch = -1;  // that the steps belong to
    const ProgressRange mProgress;
    std::int64_t mColumnsFound = 0;
};

WarpSearch::WarpSearch(const array& inReferenceFeatures, const Sound& inReference, const array& inStudioFeatures,
                       const array& inStudioEnergies, const Sound& inStudio, std::size_t inStepCount,
                       const ProgressRange& inProgress)
    : mStudioFeatures(inStudioFeatures),
      mStudioEnergies(inStudioEnergies),
      mStudio(inStudio),
      mStepCount(inStepCount),
      mLongest(inStepCount > kUsualSteps ? 8 : 4),
      mFirst(inReference.silentBefore + 1),
      mLast(static_cast<std::int64_t>(inReferenceFeatures.cols()) - inReference.silentBehind),
      mStudioFirst(inStudio.silentBefore + 1),
      mStudioLast(static_cast<std::int64_t>(inStudioFeatures.cols()) - inStudio.silentBehind),
      mRows(static_cast<std::size_t>(mLast - mFirst + 1)),
      mStretchLength(GetStretchLength()),
      mStretchCount((mStudioLast - mStudioFirst) / mStretchLength + 1),
      mOnes(mRows),
      mProgress(inProgress) {
    const std::uint64_t values = inReferenceFeatures.rows();
    mFeatures.assign(values, std::vector<float>(mRows));
    for (std::size_t row = 0; row < mRows; ++row) {
        const float* const frame = inReferenceFeatures.column(row + static_cast<std::size_t>(mFirst - 1));
        const float length = GetLength(frame, values);
        if (length == 0.0f) continue;
        mOnes[row] = 1.0f;
        for (std::uint64_t value = 0; value < values; ++value) mFeatures[value][row] = frame[value] / length;
    }
    // In front of the first row as many are infinite as the longest step reaches back.
    const auto size = static_cast<std::size_t>(mLast + 1 + mLongest);
    mColumns.assign(static_cast<std::size_t>(mLongest + 1), std::vector<float>(size, kInfinite));
    GetColumn(mStudioFirst - 1)[mFirst - 1] = 0.0f;
    mSteps.resize(mRows * static_cast<std::size_t>(mStretchLength));
}

bool WarpSearch::FindCosts() {
    for (std::int64_t stretch = 0; stretch < mStretchCount; ++stretch) {
        mCheckpoints.push_back(mColumns);
        if (!FindStretch(stretch)) return false;
    }
    return true;
}

bool WarpSearch::FindStretch(std::int64_t inStretch) {
    const std::int64_t first = mStudioFirst + inStretch * mStretchLength;
    const std::int64_t end = std::min(first + mStretchLength, mStudioLast + 1);
    const auto frames = 2 * static_cast<double>(mStudioFeatures.cols() + 1);  // there and back
    for (std::int64_t studio = first; studio < end; ++studio) {
        if (mProgress.IsCancelled()) return false;
        FindColumn(studio, &mSteps[static_cast<std::size_t>(studio - first) * mRows]);
        mProgress.Set(static_cast<double>(mStudioFirst + ++mColumnsFound) / frames);
    }
    mStretch = inStretch;
    return true;
}

void WarpSearch::FindColumn(std::int64_t inStudio, std::uint8_t* outSteps) {
    const std::uint64_t values = mStudioFeatures.rows();
    std::vector<float> studio(mStudioFeatures.column(static_cast<std::uint64_t>(inStudio - 1)),
                              mStudioFeatures.column(static_cast<std::uint64_t>(inStudio)));
    const float length = GetLength(studio.data(), values);
    for (float& value : studio) value = length > 0.0f ? value / length : 0.0f;
    const std::vector<float> nothing(length > 0.0f ? 0 : mRows);  // then no frame differs

    std::vector<const float*> features;
    for (const auto& value : mFeatures) features.push_back(value.data());
    const float* costs[std::size(kSteps)];
    float weights[std::size(kSteps)];
    const std::size_t stepCount = IsSilent(inStudio) ? mStepCount : kStepsInSound;
    for (std::size_t i = 0; i < stepCount; ++i) {
        // Columns before the first are those of the ring that nothing was written to yet.
        const std::int64_t from = inStudio - kSteps[i].studio + mLongest + 1;
        costs[i] = GetColumn(from) + mFirst - kSteps[i].reference;
        weights[i] = static_cast<float>(kSteps[i].GetWeight());
    }
    float* const column = GetColumn(inStudio);
    column[mFirst - 1] = kInfinite;
    FindCheapestSteps({.count = mRows,
                       .features = features.data(),
                       .studioFeatures = studio.data(),
                       .featureCount = features.size(),
                       .ones = length > 0.0f ? mOnes.data() : nothing.data(),
                       .costs = costs,
                       .weights = weights,
                       .stepCount = stepCount},
                      column + mFirst, outSteps);
}

/// The frame itself and those beside it. Behind the last one there is no sound.
bool WarpSearch::IsSilent(std::int64_t inStudio) const {
    if (inStudio < 2) return false;
    const auto end = std::min(static_cast<std::uint64_t>(inStudio) + 1, mStudioEnergies.size());
    return std::all_of(mStudioEnergies.data() + inStudio - 2, mStudioEnergies.data() + end,
                       [&](float energy) { return energy < mStudio.threshold; });
}

bool WarpSearch::TraceBack(float* outWarp) {
    if (std::isinf(GetColumn(mStudioLast)[mLast])) return true;  // one is too long for any path
    for (std::int64_t reference = mLast, studio = mStudioLast; reference > mFirst && studio > mStudioFirst;) {
        const std::int64_t stretch = (studio - mStudioFirst) / mStretchLength;
        if (stretch != mStretch) {
            mColumns = mCheckpoints[static_cast<std::size_t>(stretch)];
            if (!FindStretch(stretch)) return false;
        }
        const std::int64_t column = studio - mStudioFirst - stretch * mStretchLength;
        const Step& step =
            kSteps[mSteps[static_cast<std::size_t>(column) * mRows + static_cast<std::size_t>(reference - mFirst)]];
        reference -= step.reference;
        studio -= step.studio;
        std::fill_n(outWarp + studio, step.studio,
                    static_cast<float>(step.reference) / static_cast<float>(step.studio));
    }
    return true;
}

/// Weighs the neighbours by a row of Pascal's triangle; at the ends only those that are there.
void Smooth(int inRadius, array& ioValues) {
    if (inRadius < 1) return;
    std::vector<double> kernel{1.0};
    for (int i = 1; i <= 2 * inRadius; ++i) kernel.push_back(kernel.back() * (2 * inRadius - i + 1) / i);
    const std::vector<float> source(ioValues.data(), ioValues.data() + ioValues.size());
    const auto count = static_cast<std::int64_t>(source.size());
    for (std::int64_t i = 0; i < count; ++i) {
        double sum = 0, weights = 0;
        for (std::int64_t tap = std::max<std::int64_t>(-inRadius, -i); tap <= inRadius && i + tap < count; ++tap) {
            const double weight = kernel[static_cast<std::size_t>(tap + inRadius)];
            sum += weight * source[static_cast<std::size_t>(i + tap)];
            weights += weight;
        }
        ioValues.data()[i] = static_cast<float>(sum / weights);
    }
}

}  // namespace

bool FindWarpPath(const array& inReferenceFeatures, const array& inReferenceEnergies, const array& inStudioFeatures,
                  const array& inStudioEnergies, float inEnergyMargin, bool inLongStretches, int inFilterRadius,
                  array& outWarp, std::int32_t& outFrameOffset, const ProgressRange& inProgress) {
    constexpr int kLargestRadius = 5;
    const Sound reference = FindSound(inReferenceEnergies, inEnergyMargin);
    const Sound studio = FindSound(inStudioEnergies, inEnergyMargin);
    const std::size_t stepCount = inLongStretches ? std::size(kSteps) : kUsualSteps;
    std::cout << "(" << stepCount << " paths) ... " << std::flush;
    WarpSearch search(inReferenceFeatures, reference, inStudioFeatures, inStudioEnergies, studio, stepCount,
                      inProgress);
    if (!search.FindCosts()) return false;
    std::cout << "phi is " << inReferenceFeatures.cols() + 1 << " by " << inStudioFeatures.cols() + 1 << "\n";

    outWarp.resize(inStudioFeatures.cols(), 1);
    outWarp.fill(1.0f);
    if (!search.TraceBack(outWarp.data())) return false;
    if (inFilterRadius >= 1) std::cout << "filtering ... " << std::flush;
    Smooth(std::min(inFilterRadius, kLargestRadius), outWarp);
    outFrameOffset = static_cast<std::int32_t>(reference.silentBefore - studio.silentBefore);
    return !inProgress.IsCancelled();
}

}  // namespace vtb
