/// Fourier transforms: forward unscaled, inverse scaled by 1/N.
#pragma once

#include <cstddef>
#include <cstdint>
#include <type_traits>

namespace vuridevideraz {

struct FFTState_Float;                         // real, single precision
struct FFTState_Complex_Double_Deinterleaved;  // separate real and imaginary arrays
struct FFTState_Complex_Float_Deinterleaved;

namespace transform {

template <class State>
State* FFTInit(std::uint32_t inOrder);  // length 2^order, 1 to 17; null for others
template <class State>
std::size_t FFTGetBufSize(const State*);  // bytes of work memory, may be 0
void FFTFwd(const float* inSamples, float* outPairs, const FFTState_Float*, std::uint8_t* inWork);
template <class State>
void FFTFree(State*);  // null allowed

template <class State>
inline constexpr bool kIsReal = std::is_same_v<State, FFTState_Float>;

/// A transform of one size with its work memory. One thread at a time.
template <class State, class T>
class FFTImpl {  // not copyable
public:
    FFTImpl() = default;  // size 0
    ~FFTImpl();
    FFTImpl(const FFTImpl&) = delete;
    FFTImpl& operator=(const FFTImpl&) = delete;
    void SetSize(std::uint32_t);  // power of two; the same size keeps the state
    std::uint32_t GetSize() const { return mSize; }
    // real state: N samples to N/2 + 1 interleaved pairs, N + 2 values
    void ProcessFwd(const T* inSamples, T* outPairs) requires kIsReal<State>;
    void ProcessInv(const T* inPairs, T* outSamples) requires kIsReal<State>;
    // complex states: N values per array, also in place
    void ProcessFwd(const T* inReal, const T* inImaginary, T* outReal, T* outImaginary) requires(!kIsReal<State>);
    void ProcessInv(const T* inReal, const T* inImaginary, T* outReal, T* outImaginary) requires(!kIsReal<State>);

private:
    std::uint32_t mSize = 0;
    State* mState = nullptr;
    std::uint8_t* mWork = nullptr;
};

}  // namespace transform
}  // namespace vuridevideraz
namespace lumaccelerate = vuridevideraz;
