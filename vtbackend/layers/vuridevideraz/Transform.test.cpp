#include "vtbackend/layers/vuridevideraz/Transform.h"

#include <gtest/gtest.h>

#include <cmath>
#include <complex>
#include <numbers>
#include <vector>

using namespace vuridevideraz;

namespace {

using Spectrum = std::vector<std::complex<double>>;

constexpr std::uint32_t kSizes[] = {2, 4, 8, 64, 2048};

double Sample(std::size_t inIndex) {
    return std::sin(static_cast<double>(inIndex * inIndex) * 0.37);
}

Spectrum PlainTransform(const Spectrum& inSamples) {
    Spectrum result(inSamples.size());
    for (std::size_t k = 0; k < result.size(); ++k)
        for (std::size_t i = 0; i < result.size(); ++i)
            result[k] +=
                inSamples[i] * std::polar(1.0, -2.0 * std::numbers::pi * static_cast<double>(i * k % result.size()) /
                                                   static_cast<double>(result.size()));
    return result;
}

template <class State, class T>
void ExpectComplexTransform(double inTolerance) {
    transform::FFTImpl<State, T> transform;
    for (const std::uint32_t size : kSizes) {
        SCOPED_TRACE(size);
        transform.SetSize(size);
        std::vector<T> real(size), imaginary(size);
        Spectrum samples(size);
        for (std::uint32_t i = 0; i < size; ++i) samples[i] = {real[i] = T(Sample(i)), imaginary[i] = T(Sample(i + 7))};
        const Spectrum expected = PlainTransform(samples);

        transform.ProcessFwd(real.data(), imaginary.data(), real.data(), imaginary.data());
        for (std::uint32_t i = 0; i < size; ++i)
            ASSERT_LT(std::abs(expected[i] - std::complex<double>(real[i], imaginary[i])), inTolerance * size);
        transform.ProcessInv(real.data(), imaginary.data(), real.data(), imaginary.data());
        for (std::uint32_t i = 0; i < size; ++i)
            ASSERT_LT(std::abs(samples[i] - std::complex<double>(real[i], imaginary[i])), inTolerance);
    }
}

}  // namespace

TEST(Transform, RealSamplesGiveTheBinsFromNothingToHalfTheRateAndComeBack) {
    transform::FFTImpl<FFTState_Float, float> transform;
    for (const std::uint32_t size : kSizes) {
        SCOPED_TRACE(size);
        transform.SetSize(size);
        std::vector<float> samples(size), pairs(size + 2), back(size);
        for (std::uint32_t i = 0; i < size; ++i) samples[i] = static_cast<float>(Sample(i));
        const Spectrum expected = PlainTransform(Spectrum(samples.begin(), samples.end()));

        transform.ProcessFwd(samples.data(), pairs.data());
        for (std::uint32_t k = 0; k <= size / 2; ++k)
            ASSERT_LT(std::abs(expected[k] - std::complex<double>(pairs[2 * k], pairs[2 * k + 1])), 1e-6 * size);
        transform.ProcessInv(pairs.data(), back.data());
        for (std::uint32_t i = 0; i < size; ++i) ASSERT_NEAR(samples[i], back[i], 1e-6);
    }
}

TEST(Transform, ComplexSamplesAreTransformedInPlaceAndComeBack) {
    ExpectComplexTransform<FFTState_Complex_Double_Deinterleaved, double>(1e-13);
    ExpectComplexTransform<FFTState_Complex_Float_Deinterleaved, float>(1e-6);
}
