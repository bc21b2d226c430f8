#pragma once

#include <cmath>
#include <concepts>

namespace dsp {

/// For amplitudes: twice as much is 6 dB.
template <std::floating_point T>
T DecibelsToGain(T inDecibels) {
    return std::pow(T(10), inDecibels / T(20));
}
template <std::floating_point T>
T GainToDecibels(T inGain) {
    return T(20) * std::log10(inGain);
}

}  // namespace dsp
