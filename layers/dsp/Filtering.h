/// Resampling, linear-phase filtering, dither and repair.
#pragma once

#include "vuridevideraz/Transform.h"

#include <atomic>
#include <cstdint>
#include <memory>
#include <vector>

namespace dsp {

class Resample {  // one channel
public:
    void SetSampleRates(double inSource, double inTarget);
    void SetNoiseFloor(double inDecibels);  // 60 to 150
    void SetOrder(int);                     // 29 to 249: quality 0 to 100
    void SetNyquistShift(double);           // 1.0: no pass-band limit of its own
    bool Initialize();
    std::uint32_t GetOutputBufferSize(std::uint32_t inInputFrames) const;  // most that one Process gives
    std::int32_t GetLatency() const;                                       // output frames
    std::int32_t Process(const float* inSamples, float* outSamples, std::int32_t inFrames);  // frames written
};

/// A linear-phase filter of one channel. Its edges are 6 dB down, and everything comes out later by the latency.
class FFTFilt {
public:
    void SetNoiseFloor(double inDecibels);                       // how far down what is filtered out lies
    void SetFilterOrder(std::uint32_t);                          // 64 to 32768: the higher, the steeper
    void SetLowPassCutoff(double);                               // fraction of the sample rate
    void SetBandPassCutoffs(double inLow, double inHigh, bool);  // fractions; false
    void Initialize();                                           // takes the settings, from silence
    std::int32_t GetLatency() const;
    std::int32_t Process(const float* inSamples, float* outSamples, std::int32_t inFrames);  // inFrames; also in place

private:
    using Transform = vuridevideraz::transform::FFTImpl<vuridevideraz::FFTState_Float, float>;

    std::uint32_t GetTapCount() const { return (mOrder - 1) | 1; }
    std::vector<float> DesignTaps() const;
    void FilterBlock(const float* inSamples, float* outSamples, std::size_t inFrames);

    double mNoiseFloor = 120.0;
    std::uint32_t mOrder = 1024;
    double mLowCutoff = 0.0;
    double mHighCutoff = 0.5;

    std::unique_ptr<Transform> mTransform;
    std::vector<float> mResponse;  // spectrum of the taps
    std::vector<float> mFrame;     // the last samples, as many as there are taps but one, then the new ones
    std::vector<float> mSpectrum;
    std::vector<float> mFiltered;
};

enum DitherPDF : std::int32_t {};       // 1 triangular
enum DitherShaping : std::int32_t {};   // 0 and -1 none; others shape
enum DitherAdaptive : std::int32_t {};  // 1, 2 adaptive; others off
class Dither {
public:
    void SetDitherToBits(int);  // 8, 16, 24; 25 and more: samples pass unchanged
    void SetNumChannels(int);
    void SetSymmetric(bool);
    void SetSampleRate(float);
    void SetDitheringType(DitherPDF, DitherShaping, DitherAdaptive);
    void SetCrossoverHz(double);
    void SetBoostBy(double);
    void SetCutBy(double);
    void SetStrength(double);
    void SetAdaptiveParams(double inNoiseBelowSignal, double inMaxSafeLevel);
    double GetBoostBy() const;
    double GetCutBy() const;
    double GetStrength() const;
    void Initialize();
    bool IsInitialized() const;
    void SetLastFrame();
    void Process(const float* const* inChannels, float* const* outChannels, std::int32_t inFrames);  // also in place
};

class CFillIn {
public:
    static std::int64_t GetMaximumLength();                    // 4000 or more
    void Init(std::uint32_t inFFTSize, std::uint32_t inHalf);  // 's N and H
    bool FillInNow(std::int64_t inGapStart, std::int64_t inGapEnd, float* ioSamples, volatile float& outProgress,
                   float inProgressBase, float inProgressSpan, const std::atomic<bool>* inCancel);
};

/// A Kaiser window whose side lobes lie inAttenuation dB down, inPeak high in the middle and nowhere 0.
void GetFFTWindow(double* outWindow, std::uint32_t inLength, double inPeak, int inType, double inAttenuation);

}  // namespace dsp
