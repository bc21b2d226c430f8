/// Vector kernels. Source and target may be one array; a count of 0 touches nothing. Results are the same on every
/// machine, whatever instructions it has.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <type_traits>

namespace vuridevideraz {

namespace utility {  // count first, then source, then destination
template <class T>
requires std::is_trivially_copyable_v<T>
void Copy(std::size_t inCount, const T* inSource, T* outTarget) {  // the two may overlap
    if (inCount > 0) std::memmove(outTarget, inSource, inCount * sizeof(T));
}
template <class T>
requires std::is_arithmetic_v<T>
void Zero(std::size_t inCount, T* outTarget) {
    if (inCount > 0) std::memset(outTarget, 0, inCount * sizeof(T));
}
void Set(std::size_t inCount, float inValue, float* outTarget);
void Add_InPlace(std::size_t inCount, const float* inSource, float* ioTarget);  // target += source
void MulConstant(std::size_t inCount, const float* inSource, float inFactor, float* outTarget);
void MulConstant_InPlace(std::size_t inCount, float* ioSamples, float inFactor);
void AddConstantProduct(std::size_t inCount, const float* inSource, float inFactor,
                        float* ioTarget);  // target += source x factor
// NaN is left out. Without a number the minimum is FLT_MAX, the maximum -FLT_MAX, and the largest magnitude 0.
void MinMax(std::size_t inCount, const float* inSource, float& outMinimum, float& outMaximum);
float MinMax(std::size_t inCount, const float* inSource);  // the largest magnitude
/// Whether no magnitude is larger, and none is NaN.
bool IsWithin(std::size_t inCount, const float* inSource, float inLimit);
float Dot(std::size_t inCount, const float* inA, const float* inB);  // the sum of the products
float* Malloc_Float(std::size_t inCount);                            // 64-byte aligned, null when it fails
std::uint8_t* Malloc_Byte(std::size_t inCount);
void Free(void* inBlock);  // null allowed

// Element-wise kernels of the processing operations.
void Reverse_InPlace(std::size_t inCount, float* ioSamples);
void Add(std::size_t inCount, const float* inA, const float* inB, float* outTarget);
void Mul_InPlace(std::size_t inCount, const float* inSource, float* ioTarget);
/// Complex numbers as interleaved pairs: target += a x b.
void AddProductOfPairs(std::size_t inCount, const float* inA, const float* inB, float* ioTarget);
void Magnitude(std::size_t inCount, const float* inPairs, float* outTarget);  // sqrt(re^2 + im^2) of interleaved pairs
}  // namespace utility

}  // namespace vuridevideraz
namespace lumaccelerate = vuridevideraz;
