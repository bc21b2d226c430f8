/*
 * Runs Fourier transforms on kissfft, real ones with interleaved pairs and complex ones with
 * separate real and imaginary arrays. SetSize builds the state and a work buffer of the size that
 * the state asks for; it must succeed before ProcessFwd or ProcessInv, which use both without a
 * check. Forward results are not scaled and inverse ones are divided by the size, so one after the
 * other gives the input back. The work buffer belongs to the object, so calls on one object must
 * not overlap.
 */
#include "vtbackend/layers/vuridevideraz/Transform.h"

#include "vtbackend/layers/vuridevideraz/Utility.h"

#include <kissfft/kissfft.hh>

#include <cmath>
#include <complex>
#include <new>
#include <numbers>
#include <vector>

namespace vuridevideraz {

/// A real transform is a complex one of half the length over neighbouring samples, taken apart afterwards.
struct FFTState_Float {
    // Angles are computed in double and only the results rounded to float. For size 8, half is 4
    // and twiddle 1 has the angle pi / 4, one eighth of a turn.
    explicit FFTState_Float(std::size_t inSize)
        : half(inSize / 2), forward(half, false), inverse(half, true), twiddles(half) {
        for (std::size_t k = 0; k < half; ++k)
            twiddles[k] = std::polar(1.0, std::numbers::pi * static_cast<double>(k) / static_cast<double>(half));
    }
    // Room for the half-length spectrum that ProcessInv puts together.
    std::size_t GetWorkSize() const { return half * sizeof(std::complex<float>); }

    std::size_t half;
    kissfft<float> forward;
    kissfft<float> inverse;
    std::vector<std::complex<float>> twiddles;  // of the inverse
};

namespace {

template <class T>
struct ComplexState {
    explicit ComplexState(std::size_t inSize) : size(inSize), forward(inSize, false), inverse(inSize, true) {}
    // kissfft does not work in place, hence two arrays.
    std::size_t GetWorkSize() const { return 2 * size * sizeof(std::complex<T>); }  // source and result

    std::size_t size;
    kissfft<T> forward;
    kissfft<T> inverse;
};

// All input is copied before any output is written, so the outputs may be the input arrays. ioWork
// must hold twice inSize complex values, as GetWorkSize says.
template <class T>
void TransformDeinterleaved(const kissfft<T>& inTransform, std::size_t inSize, T inScale, const T* inReal,
                            const T* inImaginary, T* outReal, T* outImaginary, std::uint8_t* ioWork) {
    auto* const source = reinterpret_cast<std::complex<T>*>(ioWork);
    auto* const result = source + inSize;
    for (std::size_t i = 0; i < inSize; ++i) source[i] = {inReal[i], inImaginary[i]};
    inTransform.transform(source, result);
    for (std::size_t i = 0; i < inSize; ++i) {
        outReal[i] = result[i].real() * inScale;
        outImaginary[i] = result[i].imag() * inScale;
    }
}

}  // namespace

struct FFTState_Complex_Double_Deinterleaved : ComplexState<double> {
    using ComplexState::ComplexState;
};
struct FFTState_Complex_Float_Deinterleaved : ComplexState<float> {
    using ComplexState::ComplexState;
};

namespace transform {

template <class State>
State* FFTInit(std::uint32_t inOrder) {
    constexpr std::uint32_t kLargestOrder = 17;
    // Sizes go from 2 to 131072; null for others.
    if (inOrder < 1 || inOrder > kLargestOrder) return nullptr;
    return new State(std::size_t(1) << inOrder);
}

template <class State>
std::size_t FFTGetBufSize(const State* inState) {
    return inState->GetWorkSize();
}

template <class State>
void FFTFree(State* inState) {
    // Null is allowed, as SetSize and the destructor may have no state.
    delete inState;
}

// Writes half + 1 pairs, two floats more than there are samples: size 8 fills 10 floats. The
// samples and the output must not overlap.
void FFTFwd(const float* inSamples, float* outPairs, const FFTState_Float* inState, std::uint8_t*) {
    inState->forward.transform_real(inSamples, reinterpret_cast<std::complex<float>*>(outPairs));
    const std::size_t last = 2 * inState->half;  // its value came in the place of the first one's imaginary part, 0
    // Has to come before the imaginary part is cleared, or the last value is lost.
    outPairs[last] = outPairs[1];
    outPairs[last + 1] = 0.0f;
    outPairs[1] = 0.0f;
}

template <class State, class T>
FFTImpl<State, T>::~FFTImpl() {
    FFTFree(mState);
    utility::Free(mWork);
}

// Expects a power of two, since ilogb keeps only the exponent: 1024 gives order 10. A size below 2
// or above the largest leaves the object empty with mSize 0.
template <class State, class T>
void FFTImpl<State, T>::SetSize(std::uint32_t inSize) {
    if (inSize == mSize) return;
    // The pointers are cleared as they are freed, so an exception further down cannot make the
    // destructor free them again.
    FFTFree(std::exchange(mState, nullptr));
    utility::Free(std::exchange(mWork, nullptr));
    mSize = 0;
    if (inSize < 2) return;
    mState = FFTInit<State>(static_cast<std::uint32_t>(std::ilogb(inSize)));
    if (!mState) return;
    mWork = utility::Malloc_Byte(FFTGetBufSize(mState));
    if (!mWork) throw std::bad_alloc();
    // Set last, so a size other than 0 means that state and buffer both exist.
    mSize = inSize;
}

template <class State, class T>
void FFTImpl<State, T>::ProcessFwd(const T* inSamples, T* outPairs) requires kIsReal<State> {
    FFTFwd(inSamples, outPairs, mState, mWork);
}

// Rebuilds the half-length spectrum whose inverse has even samples as real and odd ones as
// imaginary parts. It reads half + 1 pairs and leaves the input unchanged unless outSamples
// overlaps it.
template <class State, class T>
void FFTImpl<State, T>::ProcessInv(const T* inPairs, T* outSamples) requires kIsReal<State> {
    const std::size_t half = mState->half;
    const auto* const pairs = reinterpret_cast<const std::complex<T>*>(inPairs);
    auto* const spectrum = reinterpret_cast<std::complex<T>*>(mWork);
    // This is 1 / size: the sums below are twice too large, and the unscaled inverse adds a factor
    // of half.
    const T scale = T(0.5) / static_cast<T>(half);
    for (std::size_t k = 0; k < half; ++k) {
        const std::complex<T> mirrored = std::conj(pairs[half - k]);
        const std::complex<T> odd = (pairs[k] - mirrored) * mState->twiddles[k];
        const std::complex<T> even = pairs[k] + mirrored;
        // This is even + i * odd. For size 2 and the pairs (2, 0), (0, 0), both are 2 and the
        // scale is 0.5, so the value is (1, 1): two samples of 1.
        spectrum[k] = {(even.real() - odd.imag()) * scale, (even.imag() + odd.real()) * scale};
    }
    mState->inverse.transform(spectrum, reinterpret_cast<std::complex<T>*>(outSamples));
}

template <class State, class T>
void FFTImpl<State, T>::ProcessFwd(const T* inReal, const T* inImaginary, T* outReal,
                                   T* outImaginary) requires(!kIsReal<State>) {
    TransformDeinterleaved(mState->forward, mSize, T(1), inReal, inImaginary, outReal, outImaginary, mWork);
}

template <class State, class T>
void FFTImpl<State, T>::ProcessInv(const T* inReal, const T* inImaginary, T* outReal,
                                   T* outImaginary) requires(!kIsReal<State>) {
    // kissfft does not scale, so the division by the size happens here.
    TransformDeinterleaved(mState->inverse, mSize, T(1) / static_cast<T>(mSize), inReal, inImaginary, outReal,
                           outImaginary, mWork);
}

// The bodies stand in this file, so code elsewhere can link only to what is instantiated from here
// on. A new state needs its own lines.
template FFTState_Float* FFTInit(std::uint32_t);
template std::size_t FFTGetBufSize(const FFTState_Float*);
template void FFTFree(FFTState_Float*);
// Each function by itself: not every compiler leaves out those that a state does not have.
template FFTImpl<FFTState_Float, float>::~FFTImpl();
template void FFTImpl<FFTState_Float, float>::SetSize(std::uint32_t);
// The real state has the forms with pairs, the complex ones those with separate arrays; the
// requires clauses rule out the others.
template void FFTImpl<FFTState_Float, float>::ProcessFwd(const float*, float*);
template void FFTImpl<FFTState_Float, float>::ProcessInv(const float*, float*);
template FFTImpl<FFTState_Complex_Double_Deinterleaved, double>::~FFTImpl();
template void FFTImpl<FFTState_Complex_Double_Deinterleaved, double>::SetSize(std::uint32_t);
template void FFTImpl<FFTState_Complex_Double_Deinterleaved, double>::ProcessFwd(const double*, const double*, double*,
                                                                                 double*);
template void FFTImpl<FFTState_Complex_Double_Deinterleaved, double>::ProcessInv(const double*, const double*, double*,
                                                                                 double*);
template FFTImpl<FFTState_Complex_Float_Deinterleaved, float>::~FFTImpl();
template void FFTImpl<FFTState_Complex_Float_Deinterleaved, float>::SetSize(std::uint32_t);
template void FFTImpl<FFTState_Complex_Float_Deinterleaved, float>::ProcessFwd(const float*, const float*, float*,
                                                                               float*);
template void FFTImpl<FFTState_Complex_Float_Deinterleaved, float>::ProcessInv(const float*, const float*, float*,
                                                                               float*);

}  // namespace transform
}  // namespace vuridevideraz
