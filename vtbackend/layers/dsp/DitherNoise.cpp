#include "vtbackend/layers/dsp/DitherNoise.h"

#include <algorithm>
#include <cstddef>

// Compiles what stands before HWY_ONCE once for every kind of processor; the best one is chosen when the program runs.
// All give the same results: what is not done in integers only multiplies by powers of two.
#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "vtbackend/layers/dsp/DitherNoise.cpp"
#include <hwy/foreach_target.h>
#include <hwy/highway.h>

HWY_BEFORE_NAMESPACE();
namespace dsp::HWY_NAMESPACE {

namespace hn = hwy::HWY_NAMESPACE;

using Floats = hn::ScalableTag<float>;
using Ints = hn::RebindToSigned<Floats>;
using Words = hn::RebindToUnsigned<Floats>;

/// Spreads each bit of a number over all of them, so that neighbours have nothing in common.
HWY_INLINE hn::Vec<Words> Scramble(hn::Vec<Words> inNumbers) {
    constexpr Words kTag;
    auto bits = hn::Xor(inNumbers, hn::ShiftRight<16>(inNumbers));
    bits = hn::Mul(bits, hn::Set(kTag, 0x7FEB352Du));
    bits = hn::Xor(bits, hn::ShiftRight<15>(bits));
    bits = hn::Mul(bits, hn::Set(kTag, 0x846CA68Bu));
    return hn::Xor(bits, hn::ShiftRight<16>(bits));
}

/// Samples become whole numbers whose lowest bits are fractions of a step: as many as there is room for, since samples
/// reach up to twice full scale, but no more than the 16 of the noise.
class Rounding {
public:
    explicit Rounding(const DitherNoise& inNoise)
        : mFractionBits(std::min(30 - inNoise.bits, kNoiseBits)),
          mSteps(static_cast<float>(1 << (inNoise.bits - 1))),
          mScale(mSteps * static_cast<float>(1 << mFractionBits)),
          mOffset(inNoise.isSymmetric ? 1 << (mFractionBits - 1) : 0),
          mIsTriangular(inNoise.isTriangular) {}

    HWY_INLINE hn::Vec<Floats> Apply(hn::Vec<Floats> inSamples, hn::Vec<Words> inNumbers) const {
        constexpr Floats kFloats;
        constexpr Ints kInts;
        const auto limited = hn::Min(hn::Max(inSamples, hn::Set(kFloats, -2.0f)), hn::Set(kFloats, 2.0f));
        const auto sample = hn::IfThenElseZero(hn::Eq(inSamples, inSamples), limited);  // what is no number is silence
        const auto wanted = hn::ConvertTo(kInts, hn::Mul(sample, hn::Set(kFloats, mScale)));

        const auto bits = Scramble(inNumbers);
        const auto first = hn::BitCast(kInts, hn::ShiftRight<16>(bits));
        const auto second = mIsTriangular ? hn::BitCast(kInts, hn::And(bits, hn::Set(Words(), 0xFFFFu)))
                                          : hn::Set(kInts, 1 << (kNoiseBits - 1));
        const auto noise = hn::ShiftRightSame(hn::Sub(first, second), kNoiseBits - mFractionBits);

        const auto sum = hn::Add(hn::Add(wanted, noise), hn::Set(kInts, mOffset));
        const auto rounded = hn::ConvertTo(kFloats, hn::ShiftRightSame(sum, mFractionBits));
        const auto inRange = hn::Min(hn::Max(rounded, hn::Set(kFloats, -mSteps)), hn::Set(kFloats, mSteps - 1.0f));
        return hn::Mul(inRange, hn::Set(kFloats, 1.0f / mSteps));
    }

private:
    static constexpr int kNoiseBits = 16;

    const int mFractionBits;
    const float mSteps, mScale;
    const std::int32_t mOffset;
    const bool mIsTriangular;
};

void RoundAll(const DitherNoise& inNoise, std::uint32_t inFirst, const float* inSamples, float* outSamples,
              std::size_t inCount) {
    constexpr Floats kFloats;
    const std::size_t lanes = hn::Lanes(kFloats);
    const Rounding rounding(inNoise);
    auto numbers = hn::Iota(Words(), inFirst);
    std::size_t i = 0;
    for (; i + lanes <= inCount; i += lanes) {
        hn::StoreU(rounding.Apply(hn::LoadU(kFloats, inSamples + i), numbers), kFloats, outSamples + i);
        numbers = hn::Add(numbers, hn::Set(Words(), static_cast<std::uint32_t>(lanes)));
    }
    if (i == inCount) return;
    HWY_ALIGN float rest[hn::MaxLanes(kFloats)] = {};
    std::copy(inSamples + i, inSamples + inCount, rest);
    hn::Store(rounding.Apply(hn::Load(kFloats, rest), numbers), kFloats, rest);
    std::copy_n(rest, inCount - i, outSamples + i);
}

}  // namespace dsp::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace dsp {

HWY_EXPORT(RoundAll);

void RoundWithNoise(const DitherNoise& inNoise, std::uint32_t inFirst, const float* inSamples, float* outSamples,
                    std::int32_t inCount) {
    if (inCount > 0)
        HWY_DYNAMIC_DISPATCH(RoundAll)(inNoise, inFirst, inSamples, outSamples, static_cast<std::size_t>(inCount));
}

}  // namespace dsp
#endif  // HWY_ONCE
