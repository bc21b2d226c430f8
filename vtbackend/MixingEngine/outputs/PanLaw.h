#pragma once

#include <cstdint>

/// The pan law of the whole process: pan position and volume to the gains of a left and a right output, and back.
///
/// Pan is a percentage from -100 (left) to 100 (right), volume is in dB, gains are linear. The host sets the law at any
/// time and from any thread; it takes effect wherever gains are computed next.
namespace vtb {

enum PANMODE : std::int32_t {
    kPanMode_Logarithmic = 0,  ///< any value but 1
    kPanMode_ConstantPower = 1
};

void SetPanMode(PANMODE inMode);
/// Level of the centre against a full pan in dB, -3 at first. Only the constant-power law reads it.
void SetPanPower(double inDecibels);
/// The factor that brings a full pan of the constant-power law back to unity; 1 in the logarithmic law.
double GetPanLawVolumeScaling();

void PanVolToLeftRight(double inPan, double inVolume, double* outLeft, double* outRight);
void LeftRightToPanVol(double inLeft, double inRight, double* outPan, double* outVolume);

}  // namespace vtb
