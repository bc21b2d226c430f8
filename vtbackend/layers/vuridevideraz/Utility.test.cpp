#include "vtbackend/layers/vuridevideraz/Utility.h"

#include <gtest/gtest.h>
#include <cfloat>
#include <cmath>
#include <limits>
#include <random>
#include <vector>

using namespace vuridevideraz::utility;

namespace {

std::vector<float> MakeNoise(std::size_t inCount, unsigned inSeed) {
    std::mt19937 random(inSeed);
    std::vector<float> samples(inCount);
    for (auto& sample : samples) sample = static_cast<float>(static_cast<int>(random())) / 1e9f;
    return samples;
}

}  // namespace

// Lengths around every vector size, at odd addresses, against the plain loop; what lies behind the end stays.
TEST(VectorKernels, AgreeWithThePlainLoopAtEveryLength) {
    constexpr std::size_t kMost = 70;
    const auto a = MakeNoise(2 * kMost + 1, 1), b = MakeNoise(2 * kMost + 1, 2);
    using Kernel = void (*)(std::size_t, const float*, float*);                      // count, source, target
    using Sample = float (*)(std::size_t, const float*, const float*, std::size_t);  // count, source, old target, index
    struct Case {
        const char* name;
        Kernel kernel;
        Sample expected;
    };
    for (const auto& [name, kernel, expected] : std::vector<Case>{
             {"copy", [](auto n, auto s, auto t) { Copy(n, s, t); }, [](auto, auto s, auto, auto i) { return s[i]; }},
             {"zero", [](auto n, auto, auto t) { Zero(n, t); }, [](auto, auto, auto, auto) { return 0.0f; }},
             {"set", [](auto n, auto, auto t) { Set(n, 3.0f, t); }, [](auto, auto, auto, auto) { return 3.0f; }},
             {"add in place", Add_InPlace, [](auto, auto s, auto t, auto i) { return t[i] + s[i]; }},
             {"add", [](auto n, auto s, auto t) { Add(n, s, s, t); },
              [](auto, auto s, auto, auto i) { return s[i] + s[i]; }},
             {"multiply", Mul_InPlace, [](auto, auto s, auto t, auto i) { return t[i] * s[i]; }},
             {"scale", [](auto n, auto s, auto t) { MulConstant(n, s, 0.3f, t); },
              [](auto, auto s, auto, auto i) { return s[i] * 0.3f; }},
             {"scale in place", [](auto n, auto, auto t) { MulConstant_InPlace(n, t, 0.3f); },
              [](auto, auto, auto t, auto i) { return t[i] * 0.3f; }},
             {"add product", [](auto n, auto s, auto t) { AddConstantProduct(n, s, 0.3f, t); },
              [](auto, auto s, auto t, auto i) {
                  const volatile float product = s[i] * 0.3f;  // rounded, as on a machine without fused operations
                  return t[i] + product;
              }},
             {"reverse", [](auto n, auto, auto t) { Reverse_InPlace(n, t); },
              [](auto n, auto, auto t, auto i) { return t[n - 1 - i]; }},
             {"magnitude", Magnitude,
              [](auto, auto s, auto, auto i) { return std::sqrt(s[2 * i] * s[2 * i] + s[2 * i + 1] * s[2 * i + 1]); }},
         }) {
        for (std::size_t count = 0; count < kMost; ++count) {
            auto target = b;
            kernel(count, a.data() + 1, target.data() + 1);
            for (std::size_t i = 0; i < count; ++i)
                ASSERT_EQ(target[i + 1], expected(count, a.data() + 1, b.data() + 1, i))
                    << name << ' ' << count << ' ' << i;
            ASSERT_TRUE(target[0] == b[0] && target[count + 1] == b[count + 1]) << name << ' ' << count;
        }
    }
}

TEST(VectorKernels, ExtremesAreFoundAnywhereAndNaNIsLeftOut) {
    constexpr float kNaN = std::numeric_limits<float>::quiet_NaN();
    float minimum = 1, maximum = 1;
    MinMax(0, nullptr, minimum, maximum);
    EXPECT_TRUE(minimum == FLT_MAX && maximum == -FLT_MAX);
    for (std::size_t count = 3; count < 70; ++count) {
        for (std::size_t at = 0; at + 2 < count; ++at) {
            std::vector<float> samples(count, kNaN);
            EXPECT_EQ(MinMax(count, samples.data()), 0.0f);
            samples[at] = -3;
            samples[at + 2] = 2;
            MinMax(count, samples.data(), minimum, maximum);
            ASSERT_TRUE(minimum == -3 && maximum == 2) << count << ' ' << at;
            ASSERT_EQ(MinMax(count, samples.data()), 3.0f);
        }
    }
}

TEST(VectorKernels, OneSampleAnywhereIsOverALimitOrNaN) {
    for (std::size_t count = 1; count < 70; ++count) {
        for (std::size_t at = 0; at < count; ++at) {
            std::vector<float> samples(count, -2.0f);
            ASSERT_TRUE(IsWithin(count, samples.data(), 2.0f));
            for (const float damaged : {2.5f, -2.5f, std::numeric_limits<float>::quiet_NaN()}) {
                samples[at] = damaged;
                ASSERT_FALSE(IsWithin(count, samples.data(), 2.0f)) << count << ' ' << at << ' ' << damaged;
            }
        }
    }
}

TEST(VectorKernels, CopiesMayOverlapAndMemoryIsAligned) {
    std::vector<int> numbers = {1, 2, 3, 4, 5};
    Copy(4, numbers.data(), numbers.data() + 1);
    EXPECT_EQ(numbers, (std::vector<int>{1, 1, 2, 3, 4}));
    float* samples = Malloc_Float(3);
    EXPECT_EQ(reinterpret_cast<std::uintptr_t>(samples) % 64, 0u);
    Free(samples);
    Free(nullptr);
    EXPECT_EQ(Malloc_Float(std::numeric_limits<std::size_t>::max() / 4 + 2), nullptr);
    EXPECT_EQ(Malloc_Byte(std::numeric_limits<std::size_t>::max()), nullptr);
}
