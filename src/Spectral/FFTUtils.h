#pragma once

#include "Spectral/FFTWindowType.h"
#include "vuridevideraz/Transform.h"

#include <boost/shared_array.hpp>

#include <cstdint>
#include <vector>

namespace vtb::spectral {

/// Turns 2 x N samples into the N values of one spectrogram column: window, Fourier transform, magnitudes, scale.
///
/// One thread at a time.
class FFTUtils {
public:
    /// The level of the samples above the scale's floor, in decibels, and the number of steps, that a spectrogram has.
    static constexpr float kSpectrogramRange = 455.1111f;
    static constexpr std::int32_t kSpectrogramLevels = 16384;

    virtual ~FFTUtils() = default;

    /// inValuesPerColumn (N) is a power of two from 2 on. The window covers inFactor (above 0, up to 1) of the samples.
    bool Init(FFTWindowType inWindow, std::uint32_t inValuesPerColumn, double inFactor);

    /// The first N values of ioSamples become magnitudes from 0 to inLevels - 1, inRange decibels apart; with a range
    /// of 0 or less they are linear. What follows them is left undefined. Without Init: Blackman-Harris and N = 512.
    void ComputeMagnitudes(float* ioSamples, float inRange, std::int32_t inLevels);

    void SetWindow(FFTWindowType inWindow, double inFactor);
    void ApplyWindow(float* ioSamples) const;  // 2 x N
    /// Puts N plain magnitudes on the scale.
    void MapMagnitudes(float* ioMagnitudes, float inRange, std::int32_t inLevels) const;
    void Release();

    const float* GetWindow() const { return mWindow.get(); }  // 2 x N

private:
    bool mInitialized = false;
    boost::shared_array<float> mWindow;
    std::uint32_t mValuesPerColumn = 0;
    std::vector<float> mSpectrum;  // interleaved pairs
    vuridevideraz::transform::FFTImpl<vuridevideraz::FFTState_Float, float> mTransform;
};

}  // namespace vtb::spectral
