/// The fader law: position of a fader to decibels and back.
#pragma once

#include "vtbackend/layers/vidavad/RefCounting.h"

namespace vidavad::utility {

template <class T>
class FaderTranslator : public RefCountedObject {
public:
    static constexpr T kMinZeroPosition = T(0.51), kMaxZeroPosition = T(0.9);
    static constexpr T kMinDecibels = T(3), kMaxDecibels = T(96);
    FaderTranslator(T inZeroPosition, T inMaximumDecibels);  // clamps both, computes the exponent
    T GetNormalizedValue(T inDecibels) const;                // dB to position 0..1
    T GetDecibelValue(T inPosition) const;                   // position to dB
    T GetZeroPosition() const { return mZeroPosition; }
    T GetMaximumDecibels() const { return mMaximumDecibels; }
    T GetExponent() const { return mExponent; }

private:
    T mZeroPosition, mMaximumDecibels, mExponent;  // this order
};

}  // namespace vidavad::utility
