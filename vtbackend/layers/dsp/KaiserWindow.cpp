/*
 * Computes the ideal low pass and the Kaiser window that is multiplied with it. An attenuation
 * becomes the window's shape once, in the constructor.
 */
#include "vtbackend/layers/dsp/KaiserWindow.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace dsp {

namespace {

/// The modified Bessel function I0 by its series; the standard library's takes ten times as long.
double GetBesselI0(double inValue) {
    const double square = inValue * inValue / 4.0;
    double sum = 1.0, term = 1.0;
    // Ends when a term is too small to change a double. For 2 the terms are 1, 1, 0.25, 0.028 and
    // so on, together 2.2796.
    for (double i = 1.0; term > sum * 1e-17; ++i) sum += term *= square / (i * i);
    return sum;
}

double GetBeta(double inAttenuation) {
    const double above = inAttenuation - 21.0;
    if (inAttenuation > 50.0) return 0.1102 * (inAttenuation - 8.7);
    // Up to 21 dB beta is 0, which makes the window 1 everywhere.
    return above > 0.0 ? 0.5842 * std::pow(above, 0.4) + 0.07886 * above : 0.0;
}

}  // namespace

double GetSinc(double inCutoff, double inDistance) {
    // The limit of the quotient below, which would be 0 / 0 here.
    if (inDistance == 0.0) return 2.0 * inCutoff;
    return std::sin(2.0 * std::numbers::pi * inCutoff * inDistance) / (std::numbers::pi * inDistance);
}

KaiserWindow::KaiserWindow(double inAttenuation) : mBeta(GetBeta(inAttenuation)), mPeak(GetBesselI0(mBeta)) {}

double KaiserWindow::operator()(double inPosition) const {
    // The maximum keeps a position rounded to just over 1 from giving the root of a negative
    // number.
    return GetBesselI0(mBeta * std::sqrt(std::max(0.0, 1.0 - inPosition * inPosition))) / mPeak;
}

}  // namespace dsp
