#pragma once

#include "vtbackend/layers/vuridevideraz/Transform.h"
#include "vtbackend/Spectral/FFTWindowType.h"

#include <boost/shared_array.hpp>

#include <cstdint>
#include <vector>

namespace vtb::spectral {

/// Turns 2 x N samples into the N values of one spectrogram column: window, Fourier transform, magnitudes, scale.
///
/// One thread at a time.
class FFTUtils {
public:
    /// The scale of spectrograms: decibels from its floor to its top, and its steps.
    static constexpr float kSpectrogramRange = 455.1111f;
    static constexpr std::int32_t kSpectrogramLevels = 16384;

    virtual ~FFTUtils() = default;

    /// inValuesPerColumn (N) is a power of two from 2 to 65536; false, and not initialised, for others. The window
    /// covers inFactor (above 0, up to 1) of the samples.
    bool Init(FFTWindowType inWindow, std::uint32_t inValuesPerColumn, double inFactor);
    bool IsInitialized() const { return !mSpectrum.empty(); }
    void Release() { mSpectrum.clear(); }

    /// The first N values of ioSamples become steps from 0 to inLevels - 1 on a scale of inRange decibels; with a range
    /// of 0 or less they are linear. The rest holds windowed samples. Without Init: Blackman-Harris and N = 512.
    void ComputeMagnitudes(float* ioSamples, float inRange, std::int32_t inLevels);

    // Its steps.
    void SetWindow(FFTWindowType inWindow, double inFactor);
    void ApplyWindow(float* ioSamples) const;
    void MapMagnitudes(float* ioMagnitudes, float inRange, std::int32_t inLevels) const;

    const float* GetWindow() const { return mWindow.get(); }  // 2 x N

private:
    boost::shared_array<float> mWindow;
    std::uint32_t mValuesPerColumn = 0;
    std::vector<float> mSpectrum;  // interleaved pairs; empty until Init
    vuridevideraz::transform::FFTImpl<vuridevideraz::FFTState_Float, float> mTransform;
};

}  // namespace vtb::spectral
