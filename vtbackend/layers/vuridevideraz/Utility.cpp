// Highway compiles the first part of this file once for each instruction set, and picks one when the program runs.
// Products are rounded before they are added: a fused operation would give other results where there is none.
#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "vtbackend/layers/vuridevideraz/Utility.cpp"
#include <hwy/foreach_target.h>

#include "vtbackend/layers/vuridevideraz/Utility.h"

#include <hwy/highway.h>
#include <algorithm>
#include <cfloat>
#include <cmath>
#include <cstdlib>
#include <limits>

HWY_BEFORE_NAMESPACE();
namespace vuridevideraz::utility::HWY_NAMESPACE {

namespace hn = hwy::HWY_NAMESPACE;
using Floats = hn::ScalableTag<float>;

/// Calls inKernel (tag, index) for whole vectors, then for the single samples that are left.
template <class Kernel>
HWY_INLINE void ForEachVector(std::size_t inCount, const Kernel& inKernel) {
    const Floats vector;
    const hn::CappedTag<float, 1> single;
    const std::size_t lanes = hn::Lanes(vector);
    std::size_t i = 0;
    for (; i + lanes <= inCount; i += lanes) inKernel(vector, i);
    for (; i < inCount; ++i) inKernel(single, i);
}

void SetKernel(std::size_t inCount, float inValue, float* outTarget) {
    ForEachVector(inCount, [=](auto d, std::size_t i) HWY_ATTR { hn::StoreU(hn::Set(d, inValue), d, outTarget + i); });
}

void AddKernel(std::size_t inCount, const float* inA, const float* inB, float* outTarget) {
    ForEachVector(inCount, [=](auto d, std::size_t i) HWY_ATTR {
        hn::StoreU(hn::Add(hn::LoadU(d, inA + i), hn::LoadU(d, inB + i)), d, outTarget + i);
    });
}

void MulKernel(std::size_t inCount, const float* inSource, float* ioTarget) {
    ForEachVector(inCount, [=](auto d, std::size_t i) HWY_ATTR {
        hn::StoreU(hn::Mul(hn::LoadU(d, ioTarget + i), hn::LoadU(d, inSource + i)), d, ioTarget + i);
    });
}

void MulConstantKernel(std::size_t inCount, const float* inSource, float inFactor, float* outTarget) {
    ForEachVector(inCount, [=](auto d, std::size_t i) HWY_ATTR {
        hn::StoreU(hn::Mul(hn::LoadU(d, inSource + i), hn::Set(d, inFactor)), d, outTarget + i);
    });
}

void AddConstantProductKernel(std::size_t inCount, const float* inSource, float inFactor, float* ioTarget) {
    ForEachVector(inCount, [=](auto d, std::size_t i) HWY_ATTR {
        const auto product = hn::Mul(hn::LoadU(d, inSource + i), hn::Set(d, inFactor));
        hn::StoreU(hn::Add(hn::LoadU(d, ioTarget + i), product), d, ioTarget + i);
    });
}

void MinMaxKernel(std::size_t inCount, const float* inSource, float* outMinimum, float* outMaximum) {
    const Floats d;
    const std::size_t lanes = hn::Lanes(d);
    // Two of each, because every comparison waits for the one before.
    auto low = hn::Set(d, FLT_MAX), high = hn::Set(d, -FLT_MAX), otherLow = low, otherHigh = high;
    const auto fold = [d](const float* inSamples, auto& ioLow, auto& ioHigh) HWY_ATTR {
        const auto samples = hn::LoadU(d, inSamples);
        ioLow = hn::IfThenElse(hn::Lt(samples, ioLow), samples, ioLow);
        ioHigh = hn::IfThenElse(hn::Gt(samples, ioHigh), samples, ioHigh);
    };
    std::size_t i = 0;
    for (; i + 2 * lanes <= inCount; i += 2 * lanes) {
        fold(inSource + i, low, high);
        fold(inSource + i + lanes, otherLow, otherHigh);
    }
    for (; i + lanes <= inCount; i += lanes) fold(inSource + i, low, high);
    float minimum = hn::GetLane(hn::MinOfLanes(d, hn::Min(low, otherLow)));
    float maximum = hn::GetLane(hn::MaxOfLanes(d, hn::Max(high, otherHigh)));
    for (; i < inCount; ++i) {
        if (inSource[i] < minimum) minimum = inSource[i];
        if (inSource[i] > maximum) maximum = inSource[i];
    }
    *outMinimum = minimum;
    *outMaximum = maximum;
}

float PeakKernel(std::size_t inCount, const float* inSource) {
    const Floats d;
    const std::size_t lanes = hn::Lanes(d);
    auto peak = hn::Zero(d), otherPeak = peak;  // two, as above
    const auto fold = [d](const float* inSamples, auto& ioPeak) HWY_ATTR {
        const auto magnitudes = hn::Abs(hn::LoadU(d, inSamples));
        ioPeak = hn::IfThenElse(hn::Gt(magnitudes, ioPeak), magnitudes, ioPeak);
    };
    std::size_t i = 0;
    for (; i + 2 * lanes <= inCount; i += 2 * lanes) {
        fold(inSource + i, peak);
        fold(inSource + i + lanes, otherPeak);
    }
    for (; i + lanes <= inCount; i += lanes) fold(inSource + i, peak);
    float result = hn::GetLane(hn::MaxOfLanes(d, hn::Max(peak, otherPeak)));
    for (; i < inCount; ++i)
        if (std::fabs(inSource[i]) > result) result = std::fabs(inSource[i]);
    return result;
}

bool IsWithinKernel(std::size_t inCount, const float* inSource, float inLimit) {
    bool isWithin = true;
    ForEachVector(inCount, [&](auto d, std::size_t i) HWY_ATTR {
        isWithin &= hn::AllTrue(d, hn::Le(hn::Abs(hn::LoadU(d, inSource + i)), hn::Set(d, inLimit)));
    });
    return isWithin;
}

void ReverseKernel(std::size_t inCount, float* ioSamples) {
    const Floats d;
    const std::size_t lanes = hn::Lanes(d);
    std::size_t first = 0, end = inCount;
    for (; end - first >= 2 * lanes; first += lanes, end -= lanes) {
        const auto front = hn::LoadU(d, ioSamples + first), back = hn::LoadU(d, ioSamples + end - lanes);
        hn::StoreU(hn::Reverse(d, back), d, ioSamples + first);
        hn::StoreU(hn::Reverse(d, front), d, ioSamples + end - lanes);
    }
    std::reverse(ioSamples + first, ioSamples + end);
}

void AddProductOfPairsKernel(std::size_t inCount, const float* inA, const float* inB, float* ioTarget) {
    ForEachVector(inCount, [=](auto d, std::size_t i) HWY_ATTR {
        hn::Vec<decltype(d)> a, ai, b, bi, sum, sumI;
        hn::LoadInterleaved2(d, inA + 2 * i, a, ai);
        hn::LoadInterleaved2(d, inB + 2 * i, b, bi);
        hn::LoadInterleaved2(d, ioTarget + 2 * i, sum, sumI);
        sum = hn::Add(sum, hn::Sub(hn::Mul(a, b), hn::Mul(ai, bi)));
        sumI = hn::Add(sumI, hn::Add(hn::Mul(a, bi), hn::Mul(ai, b)));
        hn::StoreInterleaved2(sum, sumI, d, ioTarget + 2 * i);
    });
}

void MagnitudeKernel(std::size_t inCount, const float* inPairs, float* outTarget) {
    const Floats d;
    std::size_t i = 0;
    for (; i + hn::Lanes(d) <= inCount; i += hn::Lanes(d)) {
        hn::Vec<Floats> real, imaginary;
        hn::LoadInterleaved2(d, inPairs + 2 * i, real, imaginary);
        hn::StoreU(hn::Sqrt(hn::Add(hn::Mul(real, real), hn::Mul(imaginary, imaginary))), d, outTarget + i);
    }
    for (; i < inCount; ++i) {
        const float real = inPairs[2 * i], imaginary = inPairs[2 * i + 1];
        outTarget[i] = std::sqrt(real * real + imaginary * imaginary);
    }
}

}  // namespace vuridevideraz::utility::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace vuridevideraz::utility {

HWY_EXPORT(SetKernel);
HWY_EXPORT(AddKernel);
HWY_EXPORT(MulKernel);
HWY_EXPORT(MulConstantKernel);
HWY_EXPORT(AddConstantProductKernel);
HWY_EXPORT(MinMaxKernel);
HWY_EXPORT(PeakKernel);
HWY_EXPORT(IsWithinKernel);
HWY_EXPORT(ReverseKernel);
HWY_EXPORT(AddProductOfPairsKernel);
HWY_EXPORT(MagnitudeKernel);

void Set(std::size_t inCount, float inValue, float* outTarget) {
    HWY_DYNAMIC_DISPATCH(SetKernel)(inCount, inValue, outTarget);
}

void Add(std::size_t inCount, const float* inA, const float* inB, float* outTarget) {
    HWY_DYNAMIC_DISPATCH(AddKernel)(inCount, inA, inB, outTarget);
}

void Add_InPlace(std::size_t inCount, const float* inSource, float* ioTarget) {
    Add(inCount, ioTarget, inSource, ioTarget);
}

void Mul_InPlace(std::size_t inCount, const float* inSource, float* ioTarget) {
    HWY_DYNAMIC_DISPATCH(MulKernel)(inCount, inSource, ioTarget);
}

void MulConstant(std::size_t inCount, const float* inSource, float inFactor, float* outTarget) {
    HWY_DYNAMIC_DISPATCH(MulConstantKernel)(inCount, inSource, inFactor, outTarget);
}

void MulConstant_InPlace(std::size_t inCount, float* ioSamples, float inFactor) {
    MulConstant(inCount, ioSamples, inFactor, ioSamples);
}

void AddConstantProduct(std::size_t inCount, const float* inSource, float inFactor, float* ioTarget) {
    HWY_DYNAMIC_DISPATCH(AddConstantProductKernel)(inCount, inSource, inFactor, ioTarget);
}

void MinMax(std::size_t inCount, const float* inSource, float& outMinimum, float& outMaximum) {
    HWY_DYNAMIC_DISPATCH(MinMaxKernel)(inCount, inSource, &outMinimum, &outMaximum);
}

float MinMax(std::size_t inCount, const float* inSource) {
    return HWY_DYNAMIC_DISPATCH(PeakKernel)(inCount, inSource);
}

bool IsWithin(std::size_t inCount, const float* inSource, float inLimit) {
    return HWY_DYNAMIC_DISPATCH(IsWithinKernel)(inCount, inSource, inLimit);
}

float Dot(std::size_t inCount, const float* inA, const float* inB) {
    // Sixteen sums, added up in one order: so it is fast, and the result doesn't depend on the size of a vector.
    using Four = float __attribute__((vector_size(16)));
    const auto multiply = [&](std::size_t i) {
        Four a, b;
        std::memcpy(&a, inA + i, sizeof(a));
        std::memcpy(&b, inB + i, sizeof(b));
        return a * b;
    };
    Four first{}, second{}, third{}, fourth{};
    std::size_t i = 0;
    for (; i + 16 <= inCount; i += 16) {
        first += multiply(i);
        second += multiply(i + 4);
        third += multiply(i + 8);
        fourth += multiply(i + 12);
    }
    const Four sums = (first + second) + (third + fourth);
    float sum = (sums[0] + sums[1]) + (sums[2] + sums[3]);
    for (; i < inCount; ++i) sum += inA[i] * inB[i];
    return sum;
}

void Reverse_InPlace(std::size_t inCount, float* ioSamples) {
    HWY_DYNAMIC_DISPATCH(ReverseKernel)(inCount, ioSamples);
}

void AddProductOfPairs(std::size_t inCount, const float* inA, const float* inB, float* ioTarget) {
    HWY_DYNAMIC_DISPATCH(AddProductOfPairsKernel)(inCount, inA, inB, ioTarget);
}

void Magnitude(std::size_t inCount, const float* inPairs, float* outTarget) {
    HWY_DYNAMIC_DISPATCH(MagnitudeKernel)(inCount, inPairs, outTarget);
}

std::uint8_t* Malloc_Byte(std::size_t inCount) {
    constexpr std::size_t kAlignment = 64;
    if (inCount > std::numeric_limits<std::ptrdiff_t>::max() - kAlignment) return nullptr;  // no array is larger
    const std::size_t size = (inCount / kAlignment + 1) * kAlignment;  // the system wants whole multiples
    return static_cast<std::uint8_t*>(std::aligned_alloc(kAlignment, size));
}

float* Malloc_Float(std::size_t inCount) {
    if (inCount > std::numeric_limits<std::size_t>::max() / sizeof(float)) return nullptr;
    return reinterpret_cast<float*>(Malloc_Byte(inCount * sizeof(float)));
}

void Free(void* inBlock) {
    std::free(inBlock);
}

}  // namespace vuridevideraz::utility
#endif
