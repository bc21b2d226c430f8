/// The FFT sizes offered to the user.
#pragma once

#include <cstdint>

namespace vtb {

enum FFTSize : std::int32_t {
    kFFTSize_32 = 0,
    kFFTSize_64,
    kFFTSize_128,
    kFFTSize_256,
    kFFTSize_512,
    kFFTSize_1024,
    kFFTSize_2048,
    kFFTSize_4096,
    kFFTSize_8192,
    kFFTSize_16384,
    kFFTSize_32768,
    kFFTSize_65536
};

// 0 for any other value.
std::int32_t GetFFTSizeFromEnum(FFTSize inSize);          // in points
std::int32_t GetDatatSetSizeFromFFTSize(FFTSize inSize);  // values of a spectrum: half the points

}  // namespace vtb
