#pragma once

#include "vtbackend/layers/vidavad/RefCounting.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <cstdint>
#include <memory>

namespace dsp {
class FFTFilt;
}

namespace vtb::spectral {

class BitMask;

enum SpectralAlgorithms : std::uint32_t {
    kSpectralAlgorithm_MaskEdit = 0,
    kSpectralAlgorithm_Unchanged1,  // both let the frames pass as they are
    kSpectralAlgorithm_Unchanged2
};

/// Lets the selected part of one channel's audio pass: a frequency band, through a linear-phase filter, or the cells of
/// a mask, through overlapping Fourier transforms.
///
/// Make the settings, then call Initialize, give GetPreProcess() samples to PreProcess, and everything else to Process.
/// The output lags the input by GetLatency() samples. A change of settings ends the work; Initialize begins it anew.
///
/// One thread at a time.
class SpecEdit : public vidavad::utility::RefCountedObject {
public:
    SpecEdit();
    ~SpecEdit() override;

    // Settings. Latency and pre-process length follow at once.
    SpectralAlgorithms GetAlgorithm() const { return mSettings.algorithm; }
    void SetAlgorithm(SpectralAlgorithms inAlgorithm) { Set(mSettings.algorithm, inAlgorithm); }
    /// Transforms of 1024 points at most.
    void SetLimitedSize(bool inLimited) { Set(mSettings.isSizeLimited, inLimited); }
    /// Non-zero: the mask's rows stand at logarithmic distances.
    void SetLogMode(std::uint32_t inMode) { Set(mSettings.isLogarithmic, inMode != 0); }
    void SetLogScale(std::uint32_t) {}  // how a band without a mask would get its gains: its filter needs none
    /// Non-zero: a mask lets pass what it does not select.
    void SetInverseMode(std::uint32_t inOn) { Set(mSettings.isInverse, inOn != 0); }
    void SetBitMask(const boost::intrusive_ptr<BitMask>& inMask);  // copied; null: the whole band
    void SetSampleRate(double inRate);                             // above 0
    void SetFreqRange(double inLow, double inHigh);                // Hz; a high frequency of 0 means everything
    /// Length of the edited range, which the mask spans.
    void SetNumSamples(std::int64_t inCount) { Set(mSettings.sampleCount, inCount); }
    void SetGainLevels(double inUnselected, double inSelected);  // decibels, of the cells 0 and 255
    /// Length of the fades at the ends of the range.
    void SetCrossfadeSamples(std::uint32_t inCount) { mSettings.crossfade = inCount; }
    void SetFadeInOut(bool inFadeIn, bool inFadeOut);
    void TestSetBand(double inLow, double inHigh) { SetFreqRange(inLow, inHigh); }
    void TestSetNumSamples(std::int64_t inCount) { SetNumSamples(inCount); }

    std::uint32_t GetLatency() const { return mLatency; }
    std::uint32_t GetPreProcess() const { return mPreProcess; }
    std::uint32_t GetFFTSize() const { return mFFTSize; }  // or the length of the band's filter
    /// What begins so many samples later, or any multiple of them, gives the same output from then on.
    std::uint32_t GetRaster() const { return mSettings.mask ? 2 * (mFFTSize / mOverlap) : 1; }

    /// Begins at inStart on the mask's time axis, and inOutputPosition samples into the range, which places the fades.
    /// Does nothing while the work goes on.
    void Initialize(std::int64_t inStart, std::int64_t inOutputPosition = 0);
    void Deinitialize();
    int PanPhaseSamples() { return 0; }                            // there is no phase to pan
    int PreProcess(const float* inSamples, std::int32_t inCount);  // takes input without giving output: 0
    /// Returns the samples written: inCount, once pre-processed. The buffers must not overlap.
    int Process(const float* inSamples, float* outSamples, std::int32_t inCount);

private:
    struct Settings {
        SpectralAlgorithms algorithm = kSpectralAlgorithm_MaskEdit;
        bool isSizeLimited = false;
        bool isLogarithmic = false;
        bool isInverse = false;
        boost::intrusive_ptr<BitMask> mask;
        double sampleRate = 44100.0;
        double lowFrequency = 0.0;
        double highFrequency = 0.0;
        std::int64_t sampleCount = 441000;
        double unselectedLevel = -120.0;
        double selectedLevel = 0.0;
        std::uint32_t crossfade = 200;
        bool fadesIn = true;
        bool fadesOut = true;
    };
    class Work;
    class BandWork;
    class MaskWork;

    template <class T>
    void Set(T& outSetting, T inValue) {
        outSetting = inValue;
        CalculateInternals();
    }
    void CalculateInternals();
    dsp::FFTFilt MakeBandFilter() const;
    std::uint32_t ChooseFFTSize(double inLow, double inHigh) const;
    std::uint32_t ChooseOverlap() const;
    void HandleCrossfade(float* ioSamples, std::int32_t inCount) const;

    Settings mSettings;

    // What follows from them.
    double mLowCut = 0.0;
    double mHighCut = 0.0;
    std::uint32_t mFFTSize = 0;
    std::uint32_t mOverlap = 0;
    std::uint32_t mLatency = 0;
    std::uint32_t mPreProcess = 0;

    std::unique_ptr<Work> mWork;  // between Initialize and Deinitialize
    std::int64_t mOutputPosition = 0;
};

}  // namespace vtb::spectral
