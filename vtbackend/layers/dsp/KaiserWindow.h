/// What impulse responses of linear-phase filters are made of: the ideal one, and a window that ends it.
#pragma once

namespace dsp {

/// The ideal low pass at a distance from its middle, in samples. The cutoff is a part of the sample rate.
double GetSinc(double inCutoff, double inDistance);

/// A window whose side lobes lie so many decibels down, over positions from -1 to 1.
class KaiserWindow {
public:
    explicit KaiserWindow(double inAttenuation);
    double operator()(double inPosition) const;

private:
    double mBeta;
    double mPeak;
};

}  // namespace dsp
