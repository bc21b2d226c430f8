#include "vtbackend/layers/vidavad/FaderTranslator.h"

#include <algorithm>
#include <cmath>

namespace vidavad::utility {

namespace {

/// No position is quieter than this, so no infinity reaches the callers.
constexpr double kFloorDecibels = -300;

}  // namespace

// With zero position z, maximum M and exponent k, the curve is
//   below z: 20 k log10(x / z)        above z: -20 k log10((2z - x) / z)
// and k is chosen so that the top of the fader gives exactly M.
template <class T>
FaderTranslator<T>::FaderTranslator(T inZeroPosition, T inMaximumDecibels)
    : mZeroPosition(std::clamp(inZeroPosition, kMinZeroPosition, kMaxZeroPosition)),
      mMaximumDecibels(std::clamp(inMaximumDecibels, kMinDecibels, kMaxDecibels)),
      mExponent(std::log(std::pow(T(10), -mMaximumDecibels / 20)) / std::log((2 * mZeroPosition - 1) / mZeroPosition)) {
}

template <class T>
T FaderTranslator<T>::GetNormalizedValue(T inDecibels) const {
    const T ratio = std::pow(T(10), -std::abs(inDecibels) / (20 * mExponent));
    const T position = inDecibels <= 0 ? mZeroPosition * ratio : 2 * mZeroPosition - mZeroPosition * ratio;
    return std::clamp(position, T(0), T(1));
}

template <class T>
T FaderTranslator<T>::GetDecibelValue(T inPosition) const {
    const T position = std::clamp(inPosition, T(0), T(1));
    if (position > mZeroPosition) return -20 * mExponent * std::log10((2 * mZeroPosition - position) / mZeroPosition);
    return std::max(T(kFloorDecibels), 20 * mExponent * std::log10(position / mZeroPosition));
}

template class FaderTranslator<float>;
template class FaderTranslator<double>;

}  // namespace vidavad::utility
