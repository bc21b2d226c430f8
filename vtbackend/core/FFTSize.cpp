/*
 * Turns a size's ordinal into points by shifting: 5 gives 32 << 5 = 1024.
 */
#include "vtbackend/core/FFTSize.h"

namespace vtb {

std::int32_t GetFFTSizeFromEnum(FFTSize inSize) {
    return inSize >= kFFTSize_32 && inSize <= kFFTSize_65536 ? 32 << inSize : 0;
}

std::int32_t GetDatatSetSizeFromFFTSize(FFTSize inSize) {
    return GetFFTSizeFromEnum(inSize) / 2;
}

}  // namespace vtb
