/// Resampling, linear-phase filtering, dither and repair.
#pragma once

#include "vtbackend/layers/dsp/Convolution.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

namespace dsp {

/// Changes the sample rate of one channel. After GetLatency frames the first output frame lies on the first input
/// frame; how many frames come out depends only on how many went in, so all channels give the same count.
class Resample {
public:
    Resample();
    Resample(Resample&&) noexcept;
    Resample& operator=(Resample&&) noexcept;
    ~Resample();

    void SetSampleRates(double inSource, double inTarget);                 // whole numbers
    bool Initialize();                                                     // from silence
    std::uint32_t GetOutputBufferSize(std::uint32_t inInputFrames) const;  // most that one Process gives
    std::int32_t GetLatency() const;                                       // output frames
    std::int32_t Process(const float* inSamples, float* outSamples, std::int32_t inFrames);  // frames written

private:
    struct Impl;
    std::unique_ptr<Impl> mImpl;
};

/// A linear-phase filter of one channel. Its edges are 6 dB down, and everything comes out later by the latency. What a
/// call costs follows the number of its frames.
class FFTFilt {
public:
    void SetNoiseFloor(double inDecibels) { mNoiseFloor = inDecibels; }  // how far down what is filtered out lies
    /// The higher, the steeper.
    void SetFilterOrder(std::uint32_t inOrder) { mOrder = std::clamp(inOrder, 64u, 32768u); }
    void SetLowPassCutoff(double inCutoff) { SetBandPassCutoffs(0.0, inCutoff, false); }  // fraction of the sample rate
    void SetBandPassCutoffs(double inLow, double inHigh, bool);                           // fractions; false
    void Initialize() { mConvolution = Convolution(DesignTaps()); }  // takes the settings, from silence
    std::int32_t GetLatency() const { return static_cast<std::int32_t>(GetTapCount() / 2); }
    std::int32_t Process(const float* inSamples, float* outSamples, std::int32_t inFrames);  // inFrames; also in place

private:
    std::uint32_t GetTapCount() const { return (mOrder - 1) | 1; }
    std::vector<float> DesignTaps() const;

    double mNoiseFloor = 120.0;
    std::uint32_t mOrder = 1024;
    double mLowCutoff = 0.0;
    double mHighCutoff = 0.5;
    Convolution mConvolution;
};

enum DitherPDF : std::int32_t {};       // 1 triangular, else rectangular
enum DitherShaping : std::int32_t {};   // 0 and -1 none; others shape
enum DitherAdaptive : std::int32_t {};  // 1, 2 adaptive; others off
/// Rounds samples to the steps of an integer type, with noise that keeps the error from following the signal. Results
/// stay below full scale, so a conversion that cuts toward zero gets them exactly. The noise also follows from how the
/// sound starts, so that none is added twice to what is opened, changed and stored day after day.
///
/// Shaping moves the noise above the crossover, or without one to where the ear hears least, until it is as loud there
/// as the boost allows or as low elsewhere as the cut allows. When adaptive, the boost also stays below the signal.
/// Setters take effect with the next Process.
class Dither {
public:
    void SetDitherToBits(int inBits) { mBits = inBits; }  // 8, 16, 24; 25 and more: samples pass unchanged
    void SetNumChannels(int inCount) { mChannelCount = inCount; }
    void SetSymmetric(bool inIsSymmetric) { mIsSymmetric = inIsSymmetric; }  // to the nearest step, not the next lower
    void SetSampleRate(float inRate) { mSampleRate = inRate; }
    void SetDitheringType(DitherPDF inPDF, DitherShaping inShaping, DitherAdaptive inAdaptive) {
        mPDF = inPDF;
        mShaping = inShaping;
        mAdaptive = inAdaptive;
    }
    void SetCrossoverHz(double inFrequency) { mCrossover = inFrequency; }  // 0: none
    void SetBoostBy(double inDecibels) { mBoost = inDecibels; }
    void SetCutBy(double inDecibels) { mCut = inDecibels; }
    void SetStrength(double inStrength) { mStrength = inStrength; }             // of the shaping, 0 to 1
    void SetAdaptiveParams(double inNoiseBelowSignal, double inMaxSafeLevel) {  // decibels
        mNoiseBelowSignal = inNoiseBelowSignal;
        mMaxSafeLevel = inMaxSafeLevel;
    }
    double GetBoostBy() const { return mBoost; }
    double GetCutBy() const { return mCut; }
    double GetStrength() const { return mStrength; }
    void Initialize();
    bool IsInitialized() const { return !mChannels.empty(); }
    void SetLastFrame() { mIsLastFrame = true; }  // the next Process ends the signal
    void Process(const float* const* inChannels, float* const* outChannels, std::int32_t inFrames);  // also in place

private:
    static constexpr std::size_t kOrder = 12;

    struct Channel {
        void Forget() { errors = {}, feedback = 0; }

        std::uint32_t random;
        std::uint32_t start = 0;              // of the samples at the start of the sound
        std::int32_t heard = 0;               // of these, from the first that isn't silent on
        std::array<double, kOrder> errors{};  // of the last samples, in steps, the newest first
        double feedback = 0;                  // what shaping added to the last one
    };
    /// How much of the errors, and of what was added before, is added to a sample.
    struct Shape {
        bool operator==(const Shape&) const = default;

        double pole = 0;
        std::array<double, kOrder> weights{};
    };

    double GetAllowedBoost(const float* inSamples, std::int32_t inFrames) const;
    Shape GetShape(double inBoost) const;
    Shape GetShelf(double inStrength, double inBoost, double inCut) const;
    Shape GetShapeForEar(double inStrength, double inBoost, double inCut) const;
    static std::int32_t HearStart(Channel& ioChannel, const float* inSamples, std::int32_t inFrames);
    void ProcessChannel(Channel& ioChannel, const float* inSamples, float* outSamples, std::int32_t inFrames) const;

    int mBits = 16, mChannelCount = 1;
    bool mIsSymmetric = true, mIsLastFrame = false;
    double mSampleRate = 0, mCrossover = 0, mBoost = 24, mCut = 24, mStrength = 1;
    double mNoiseBelowSignal = 10, mMaxSafeLevel = 20;
    DitherPDF mPDF{1};
    DitherShaping mShaping{};
    DitherAdaptive mAdaptive{};
    std::vector<Channel> mChannels;  // empty until Initialize
};

/// Fills a gap from the audio on both sides, which is continued into it and crossfaded.
class CFillIn {
public:
    static std::int64_t GetMaximumLength() { return 32768; }
    /// How many samples it hears on each side; one of them may have none.
    void Init(std::int64_t inBefore, std::int64_t inBehind) {
        mBefore = inBefore;
        mBehind = inBehind;
    }
    /// Changes [inGapStart, inGapEnd) alone, and only when all of it could be done: false when it was cancelled, or the
    /// gap is too long. The progress goes from the base on by the span.
    bool FillInNow(std::int64_t inGapStart, std::int64_t inGapEnd, float* ioSamples, volatile float& outProgress,
                   float inProgressBase, float inProgressSpan, const std::atomic<bool>* inCancel);

private:
    std::int64_t mBefore = 0, mBehind = 0;
};

/// A Kaiser window whose side lobes lie inAttenuation dB down, inPeak high in the middle and nowhere 0.
void GetFFTWindow(double* outWindow, std::uint32_t inLength, double inPeak, int inType, double inAttenuation);

}  // namespace dsp
