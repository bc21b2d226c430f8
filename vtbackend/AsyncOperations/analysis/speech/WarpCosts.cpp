// Highway compiles the first part of this file once for each instruction set, and picks one when the program runs.
#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "vtbackend/AsyncOperations/analysis/speech/WarpCosts.cpp"
#include <hwy/foreach_target.h>

#include "vtbackend/AsyncOperations/analysis/speech/WarpCosts.h"

#include <hwy/highway.h>

#include <algorithm>

HWY_BEFORE_NAMESPACE();
namespace vtb::HWY_NAMESPACE {

namespace hn = hwy::HWY_NAMESPACE;

/// What a column has in common for all frames, where no store can be thought to change it.
struct Constants {
    explicit Constants(const WarpColumn& inColumn)
        : featureCount(std::min(inColumn.featureCount, kMostFeatures)), stepCount(inColumn.stepCount) {
        std::copy_n(inColumn.features, featureCount, features);
        std::copy_n(inColumn.studioFeatures, featureCount, studioFeatures);
        std::copy_n(inColumn.costs, stepCount, costs);
        std::copy_n(inColumn.weights, stepCount, weights);
    }

    static constexpr std::size_t kMostFeatures = 64, kMostSteps = 16;
    const std::size_t featureCount, stepCount;
    const float *features[kMostFeatures], *costs[kMostSteps];
    float studioFeatures[kMostFeatures], weights[kMostSteps];
};

/// Of unit vectors that were computed from the same sound. Different sounds are thousands of times as far apart.
constexpr float kRounding = 1e-5f;

/// For two vectors of frames at once, which share what is loaded for both.
template <class Floats>
HWY_INLINE void FindSteps(Floats inTag, const Constants& inColumn, const float* inOnes, std::size_t inFirst,
                          std::size_t inSecond, float* HWY_RESTRICT outCosts, std::uint8_t* HWY_RESTRICT outSteps) {
    auto difference = hn::LoadU(inTag, inOnes + inFirst), otherDifference = hn::LoadU(inTag, inOnes + inSecond);
    for (std::size_t value = 0; value < inColumn.featureCount; ++value) {
        const auto studio = hn::Set(inTag, inColumn.studioFeatures[value]);
        const float* const reference = inColumn.features[value];
        difference = hn::Sub(difference, hn::Mul(hn::LoadU(inTag, reference + inFirst), studio));
        otherDifference = hn::Sub(otherDifference, hn::Mul(hn::LoadU(inTag, reference + inSecond), studio));
    }
    // The frames of a steady tone differ by rounding only, and the search would follow that.
    const auto rounding = hn::Set(inTag, kRounding);
    difference = hn::IfThenElseZero(hn::Gt(difference, rounding), difference);
    otherDifference = hn::IfThenElseZero(hn::Gt(otherDifference, rounding), otherDifference);

    const auto getCost = [&](std::size_t inStep, std::size_t inIndex, auto inDifference) HWY_ATTR {
        return hn::Add(hn::LoadU(inTag, inColumn.costs[inStep] + inIndex),
                       hn::Mul(hn::Set(inTag, inColumn.weights[inStep]), inDifference));
    };
    auto best = getCost(0, inFirst, difference), otherBest = getCost(0, inSecond, otherDifference);
    auto chosen = hn::Zero(inTag), otherChosen = chosen;
    for (std::size_t step = 1; step < inColumn.stepCount; ++step) {
        const auto number = hn::Set(inTag, static_cast<float>(step));
        const auto take = [&](auto inCost, auto& ioBest, auto& ioChosen) HWY_ATTR {
            const auto isCheaper = hn::Lt(inCost, ioBest);
            ioBest = hn::IfThenElse(isCheaper, inCost, ioBest);
            ioChosen = hn::IfThenElse(isCheaper, number, ioChosen);
        };
        take(getCost(step, inFirst, difference), best, chosen);
        take(getCost(step, inSecond, otherDifference), otherBest, otherChosen);
    }
    const hn::RebindToSigned<Floats> integers;
    const hn::Rebind<std::uint8_t, Floats> bytes;
    hn::StoreU(best, inTag, outCosts + inFirst);
    hn::StoreU(otherBest, inTag, outCosts + inSecond);
    hn::StoreU(hn::DemoteTo(bytes, hn::ConvertTo(integers, chosen)), bytes, outSteps + inFirst);
    hn::StoreU(hn::DemoteTo(bytes, hn::ConvertTo(integers, otherChosen)), bytes, outSteps + inSecond);
}

void FindStepsOfColumn(const WarpColumn& inColumn, float* outCosts, std::uint8_t* outSteps) {
    const Constants constants(inColumn);
    const hn::ScalableTag<float> vector;
    const hn::CappedTag<float, 1> single;
    const std::size_t lanes = hn::Lanes(vector);
    std::size_t i = 0;
    for (; i + 2 * lanes <= inColumn.count; i += 2 * lanes)
        FindSteps(vector, constants, inColumn.ones, i, i + lanes, outCosts, outSteps);
    for (; i < inColumn.count; ++i) FindSteps(single, constants, inColumn.ones, i, i, outCosts, outSteps);
}

}  // namespace vtb::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace vtb {

HWY_EXPORT(FindStepsOfColumn);

void FindCheapestSteps(const WarpColumn& inColumn, float* outCosts, std::uint8_t* outSteps) {
    HWY_DYNAMIC_DISPATCH(FindStepsOfColumn)(inColumn, outCosts, outSteps);
}

}  // namespace vtb
#endif
