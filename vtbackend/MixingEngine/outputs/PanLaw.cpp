/*
 * Converts pan and volume to left and right gains under one of two laws, and back again. Mode,
 * centre level and the volume scaling derived from them are shared by the whole process and held
 * in atomics; both setters recompute the scaling. The two public conversions pick the law from the
 * mode at each call. The inverse clamps its gains first, so that the logarithms and divisions
 * behind it get positive, finite input.
 */
#include "vtbackend/MixingEngine/outputs/PanLaw.h"
#include "vtbackend/layers/dsp/Decibels.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <numbers>

namespace vtb {

namespace {

constexpr double kUsualPanPower = -3.0;  // dB; taken as a factor of exactly 2, which 10^0.3 is not
constexpr double kUsualVolumeScaling = 0.7071067811865475;

// Logarithmic law
constexpr double kFullPanAttenuation = 61.0;  // dB, before the part above the knee is expanded
constexpr double kExpansionKnee = 55.0;       // dB
constexpr double kExpansion = 10.0;

// The lower bound is -1800 dB, low enough to stand for silence while its logarithm stays finite.
constexpr double kLowestGain = 1e-90, kHighestGain = 65000.0;

std::atomic<PANMODE> sPanMode{kPanMode_ConstantPower};
std::atomic<double> sPanPower{kUsualPanPower};
std::atomic<double> sVolumeScaling{kUsualVolumeScaling};

// Stores the inverse of the gain at a full pan. At -3 dB a full pan gives 1.4142, and 1.4142 *
// 0.7071 = 1. Has to follow every change of mode or power, since readers take the stored value.
void UpdateVolumeScaling() {
    if (sPanMode != kPanMode_ConstantPower)
        sVolumeScaling = 1.0;
    else
        sVolumeScaling = sPanPower == kUsualPanPower ? kUsualVolumeScaling : dsp::DecibelsToGain(sPanPower.load());
}

// Works with powers and takes roots at the end: sum and difference stand for right² + left² and
// right² - left². At -3 dB, volume 0 and pan 50, shape is 2 / 1.25 - 1 = 0.6, difference 1.2 and
// sum 2, so left is sqrt(0.4) = 0.632 and right sqrt(1.6) = 1.265. The sum remains 2 at any pan
// with this power, which keeps the loudness even.
void ConstantPowerToGains(double inPan, double inVolume, double* outLeft, double* outRight) {
    const double power = sPanPower;
    const double centre = std::pow(10.0, inVolume / 10.0);
    const double full = power == kUsualPanPower ? 2.0 * centre : std::pow(10.0, -power / 10.0) * centre;
    const double pan = inPan / 100.0;
    // -1 at the left end, 0 in the centre, 1 at the right end
    const double shape =
        pan <= 0.0 ? 1.0 - 2.0 / ((pan + 1.0) * (pan + 1.0) + 1.0) : 2.0 / ((1.0 - pan) * (1.0 - pan) + 1.0) - 1.0;
    const double difference = full * shape;
    const double sum = (full - 2.0 * centre) * shape * shape + 2.0 * centre;
    // A pan power below -6.02 dB asks for less than nothing on the far side.
    *outLeft = std::sqrt(std::max(sum - difference, 0.0)) / std::numbers::sqrt2;
    *outRight = std::sqrt(std::max(sum + difference, 0.0)) / std::numbers::sqrt2;
}

// The near side stays at the given volume and the far side drops with the square of the pan. Pan
// 50 lowers it by 61 * 0.25 = 15.25 dB; pan 100 by 61 dB, whose 6 dB above the knee count tenfold:
// 55 + 60 = 115 dB.
void LogarithmicToGains(double inPan, double inVolume, double* outLeft, double* outRight) {
    const double attenuation = kFullPanAttenuation * (inPan / 100.0) * (inPan / 100.0);
    double left = inPan > 0.0 ? inVolume - attenuation : inVolume;
    double right = inPan > 0.0 ? inVolume : inVolume - attenuation;
    const double difference = left - right;
    if (difference < -kExpansionKnee)
        left = right - kExpansionKnee - kExpansion * (-kExpansionKnee - difference);
    else if (difference > kExpansionKnee)
        right = left - kExpansionKnee - kExpansion * (difference - kExpansionKnee);
    *outLeft = dsp::DecibelsToGain(left);
    *outRight = dsp::DecibelsToGain(right);
}

void GainsToConstantPower(double inLeft, double inRight, double* outPan, double* outVolume) {
    const double power = sPanPower;
    const double difference = inRight * inRight - inLeft * inLeft;
    const double sum = inRight * inRight + inLeft * inLeft;
    const double half = std::pow(10.0, -power / 10.0) / 2.0;
    const double excess = half - 1.0;

    // Equal gains keep shape 0, the centre. Here full is twice the centre power, unlike in the
    // forward direction, which is why the volume is taken from its half.
    double shape = 0.0, full = sum;
    // With the usual power, or when half is exactly 1, the quadratic term vanishes and the
    // division by excess below would fail. The usual power needs its own test because 10^0.3 / 2
    // is not exactly 1.
    if (power == kUsualPanPower || excess == 0.0) {
        if (difference != 0.0) shape = difference / sum;
    } else if (difference != 0.0) {
        // Solves difference * excess * shape² - half * sum * shape + difference = 0, which follows
        // from eliminating full. The smaller root is the one that stays within -1 to 1; the root's
        // argument is kept from going negative.
        const double root = half * half * sum * sum - 4.0 * difference * difference * excess;
        shape = (half * sum - std::sqrt(std::max(root, 0.0))) / (2.0 * difference * excess);
        full = difference / shape / half;
    }
    shape = std::clamp(shape, -1.0, 1.0);  // rounding can carry a full pan just outside
    *outVolume = 10.0 * std::log10(full / 2.0);
    *outPan = shape > 0.0 ? 100.0 * (1.0 - std::sqrt((1.0 - shape) / (1.0 + shape)))
                          : 100.0 * (std::sqrt((1.0 + shape) / (1.0 - shape)) - 1.0);
}

// Compresses the part above the knee first, the reverse of the expansion: 115 dB goes back to 55 +
// 60 / 10 = 61 dB, and so to pan 100. The louder side is the volume.
void GainsToLogarithmic(double inLeft, double inRight, double* outPan, double* outVolume) {
    double left = dsp::GainToDecibels(inLeft);
    double right = dsp::GainToDecibels(inRight);
    const double expanded = left - right;
    if (expanded < -kExpansionKnee)
        left = right - kExpansionKnee - (-kExpansionKnee - expanded) / kExpansion;
    else if (expanded > kExpansionKnee)
        right = left - kExpansionKnee - (expanded - kExpansionKnee) / kExpansion;
    const double difference = right - left;
    *outVolume = std::max(left, right);
    // The cap at 61 dB holds the pan within 100 for gains that lie further apart than the law
    // itself produces.
    const double pan = 100.0 * std::sqrt(std::min(std::fabs(difference), kFullPanAttenuation) / kFullPanAttenuation);
    *outPan = difference < 0.0 ? -pan : pan;
}

double ClampGain(double inGain) {
    if (!(inGain > kLowestGain)) return kLowestGain;  // NaN too
    return std::min(inGain, kHighestGain);
}

}  // namespace

void SetPanMode(PANMODE inMode) {
    sPanMode = inMode;
    UpdateVolumeScaling();
}

void SetPanPower(double inDecibels) {
    sPanPower = inDecibels;
    UpdateVolumeScaling();
}

double GetPanLawVolumeScaling() {
    return sVolumeScaling;
}

void PanVolToLeftRight(double inPan, double inVolume, double* outLeft, double* outRight) {
    if (sPanMode == kPanMode_ConstantPower)
        ConstantPowerToGains(inPan, inVolume, outLeft, outRight);
    else
        LogarithmicToGains(inPan, inVolume, outLeft, outRight);
}

void LeftRightToPanVol(double inLeft, double inRight, double* outPan, double* outVolume) {
    // Clamping happens here, ahead of both laws: two silent channels would otherwise give 0 / 0 or
    // the logarithm of zero.
    if (sPanMode == kPanMode_ConstantPower)
        GainsToConstantPower(ClampGain(inLeft), ClampGain(inRight), outPan, outVolume);
    else
        GainsToLogarithmic(ClampGain(inLeft), ClampGain(inRight), outPan, outVolume);
}

}  // namespace vtb
