/// Vector kernels. Source and target may be one array; a count of 0 touches nothing.
#pragma once

#include <cstddef>
#include <cstdint>

namespace vuridevideraz {

namespace utility {  // count first, then source, then destination
template <class T>
void Copy(std::size_t inCount, const T* inSource, T* outTarget);
template <class T>
void Zero(std::size_t inCount, T* outTarget);
void Set(std::size_t inCount, float inValue, float* outTarget);
void Add_InPlace(std::size_t inCount, const float* inSource, float* ioTarget);  // target += source
void MulConstant(std::size_t inCount, const float* inSource, float inFactor, float* outTarget);
void MulConstant_InPlace(std::size_t inCount, float* ioSamples, float inFactor);  // this order in
void AddConstantProduct(std::size_t inCount, const float* inSource, float inFactor,
                        float* ioTarget);  // target += source x factor
void MinMax(std::size_t inCount, const float* inSource, float& outMinimum, float& outMaximum);
float MinMax(std::size_t inCount, const float* inSource);  // the largest magnitude
float* Malloc_Float(std::size_t inCount);                  // 64-byte aligned, null when it fails
std::uint8_t* Malloc_Byte(std::size_t inCount);
void Free(void* inBlock);  // null allowed

// Element-wise kernels of the processing operations.
void Reverse_InPlace(std::size_t inCount, float* ioSamples);
void Add(std::size_t inCount, const float* inA, const float* inB, float* outTarget);
void Mul_InPlace(std::size_t inCount, const float* inSource, float* ioTarget);
void Magnitude(std::size_t inCount, const float* inPairs, float* outTarget);  // sqrt(re^2 + im^2) of interleaved pairs
}  // namespace utility

}  // namespace vuridevideraz
namespace lumaccelerate = vuridevideraz;
