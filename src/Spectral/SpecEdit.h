#pragma once

#include "vidavad/RefCounting.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <cstdint>
#include <memory>
#include <vector>

namespace dsp {
class FFTFilt;
}

namespace vtb::spectral {

class BitMask;

enum SpectralAlgorithms : std::uint32_t {
    kSpectralAlgorithm_MaskEdit = 0,
    kSpectralAlgorithm_Plain1,  // both let the frames pass as they are
    kSpectralAlgorithm_Plain2
};

/// Lets the selected part of one channel's audio pass: a frequency band, through a linear-phase filter, or the cells of
/// a mask, through overlapping Fourier transforms.
///
/// Give it the settings, then Initialize, GetPreProcess() samples through PreProcess, and the range through Process.
/// The output lags the input by GetLatency() samples. After a change of settings: Deinitialize, and again from the
/// start.
///
/// One thread at a time.
class SpecEdit : public vidavad::utility::RefCountedObject {
public:
    SpecEdit();
    ~SpecEdit() override;

    // Settings. Those that size the work recompute latency and pre-process length at once.
    SpectralAlgorithms GetAlgorithm() const { return mAlgorithm; }
    void SetAlgorithm(SpectralAlgorithms inAlgorithm);
    void SetLimitedSize(bool inLimited);  // at most 1024 points
    /// Non-zero: the mask's rows stand at logarithmic distances.
    void SetLogMode(std::uint32_t inMode);
    void SetLogScale(std::uint32_t inOn) { mLogScale = inOn != 0; }
    void SetInverseMode(std::uint32_t inOn) { mInverseMode = inOn != 0; }  // gives what is not selected
    void SetBitMask(const boost::intrusive_ptr<BitMask>& inMask);          // null: the whole band
    void SetSampleRate(double inRate);
    void SetFreqRange(double inLow, double inHigh);  // Hz; a high frequency of 0 means all
    void SetNumSamples(std::int64_t inCount);        // length of the edited range, which the mask spans
    void TestSetBand(double inLow, double inHigh) { SetFreqRange(inLow, inHigh); }
    void TestSetNumSamples(std::int64_t inCount) { SetNumSamples(inCount); }
    void SetGainLevels(double inUnselected, double inSelected);  // dB, of a cell of 0 and of 255
    void SetFactor(double inExponent) { mFactor = inExponent; }  // stands for the mask's exponent when there is none
    void SetCrossfadeSamples(std::uint32_t inCount) { mCrossfadeSamples = inCount; }
    void SetFadeInOut(bool inFadeIn, bool inFadeOut);

    std::uint32_t GetLatency() const { return mLatency; }
    std::uint32_t GetPreProcess() const { return mPreProcess; }

    /// The first sample of the range that Process is to give, on the mask's time axis, and how far into the range it
    /// lies, which places the fades. Does nothing while initialised.
    void Initialize(std::int64_t inStart, std::int64_t inOutputPosition = 0);
    void Deinitialize();
    int PreProcess(const float* inSamples, std::int32_t inCount);  // takes input without giving output: 0
    /// Returns the samples written. Output may be the input's buffer only for a band without mask.
    int Process(const float* inSamples, float* outSamples, std::int32_t inCount);

private:
    struct Work;

    void CalculateInternals();

    SpectralAlgorithms mAlgorithm = kSpectralAlgorithm_MaskEdit;
    bool mLimitedSize = false;
    std::uint32_t mLogMode = 0;
    bool mLogScale = true;
    bool mInverseMode = false;
    boost::intrusive_ptr<BitMask> mMask;
    double mSampleRate = 44100.0;
    double mLowFrequency = 0.0;
    double mHighFrequency = 0.0;
    std::int64_t mNumSamples = 441000;
    double mUnselectedLevel = -120.0;
    double mSelectedLevel = 0.0;
    double mFactor = 1.0;
    std::uint32_t mCrossfadeSamples = 200;
    bool mFadeIn = true;
    bool mFadeOut = true;

    std::uint32_t mLatency = 0;
    std::uint32_t mPreProcess = 0;
    std::unique_ptr<dsp::FFTFilt> mFilter;  // for a band without mask
    std::unique_ptr<Work> mWork;            // between Initialize and Deinitialize
};

}  // namespace vtb::spectral
