// Highway compiles the first part of this file once for each instruction set, and picks one when the program runs.
#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "vtbackend/AsyncOperations/analysis/speech/WarpCosts.cpp"
#include <hwy/foreach_target.h>

#include "vtbackend/AsyncOperations/analysis/speech/WarpCosts.h"

#include <hwy/highway.h>

HWY_BEFORE_NAMESPACE();
namespace vtb::HWY_NAMESPACE {

namespace hn = hwy::HWY_NAMESPACE;

template <class Floats>
HWY_INLINE void FindSteps(Floats inTag, const WarpColumn& inColumn, std::size_t inIndex, float* outCosts,
                          std::uint8_t* outSteps) {
    auto difference = hn::LoadU(inTag, inColumn.ones + inIndex);
    for (std::size_t value = 0; value < inColumn.featureCount; ++value) {
        const auto reference = hn::LoadU(inTag, inColumn.features[value] + inIndex);
        difference = hn::Sub(difference, hn::Mul(reference, hn::Set(inTag, inColumn.studioFeatures[value])));
    }
    difference = hn::Max(difference, hn::Zero(inTag));  // rounding would else make long steps cheap

    auto best = hn::Add(hn::LoadU(inTag, inColumn.costs[0] + inIndex),
                        hn::Mul(hn::Set(inTag, inColumn.weights[0]), difference));
    auto chosen = hn::Zero(inTag);
    for (std::size_t step = 1; step < inColumn.stepCount; ++step) {
        const auto cost = hn::Add(hn::LoadU(inTag, inColumn.costs[step] + inIndex),
                                  hn::Mul(hn::Set(inTag, inColumn.weights[step]), difference));
        const auto isCheaper = hn::Lt(cost, best);
        best = hn::IfThenElse(isCheaper, cost, best);
        chosen = hn::IfThenElse(isCheaper, hn::Set(inTag, static_cast<float>(step)), chosen);
    }
    hn::StoreU(best, inTag, outCosts + inIndex);
    const hn::RebindToSigned<Floats> integers;
    const hn::Rebind<std::uint8_t, Floats> bytes;
    hn::StoreU(hn::DemoteTo(bytes, hn::ConvertTo(integers, chosen)), bytes, outSteps + inIndex);
}

void FindStepsOfColumn(const WarpColumn& inColumn, float* outCosts, std::uint8_t* outSteps) {
    const hn::ScalableTag<float> vector;
    const hn::CappedTag<float, 1> single;
    std::size_t i = 0;
    for (; i + hn::Lanes(vector) <= inColumn.count; i += hn::Lanes(vector))
        FindSteps(vector, inColumn, i, outCosts, outSteps);
    for (; i < inColumn.count; ++i) FindSteps(single, inColumn, i, outCosts, outSteps);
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
