#pragma once

#include <cstdint>

namespace vtb::spectral {

/// The analysis windows of the spectrogram. Documents store the numbers.
enum FFTWindowType : std::int32_t {
    kFFTWindowType_Bartlett = 0,
    kFFTWindowType_Hann,
    kFFTWindowType_Hamming,
    kFFTWindowType_Blackman,
    kFFTWindowType_Welch,
    kFFTWindowType_BlackmanHarris
};

}  // namespace vtb::spectral
