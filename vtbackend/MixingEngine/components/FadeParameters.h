#pragma once

#include <cstdint>

namespace vtb {

/// One fade of a waveform document or a clip. No fade while start and end are equal.
struct FadeParameters {
    std::int64_t start = 0;  ///< first sample; negative when the beginning was cut off
    std::int64_t end = 0;    ///< behind the last one
    bool fadeIn = false;
    bool logarithmic = false;  ///< else a cosine curve
    std::int32_t type = 0;     ///< carried for the owner
    float curve = 0.0f;
    bool flag1 = false, flag2 = false, flag3 = false;  ///< carried for the owner
    std::int64_t silenceEnd = 0;                       ///< what follows a fade-out is silent up to here; 0: all of it

    bool operator==(const FadeParameters&) const = default;
};

}  // namespace vtb
