/// Frequency analysis, statistics, loudness and pitch.
#pragma once

#include "vtbackend/layers/vuridevideraz/Transform.h"

#include <boost/rational.hpp>

#include <cstdint>
#include <map>
#include <memory>
#include <vector>

namespace dsp {

enum FFTWindowType : std::int32_t {
    kFFTWindow_Default = 0,
    kFFTWindow_Triangular,
    kFFTWindow_Hann,
    kFFTWindow_Hamming,
    kFFTWindow_Blackman,
    kFFTWindow_Welch,
    kFFTWindow_BlackmanHarris,
    kFFTWindow_Rectangular
};
/// Magnitudes are linear: a full-scale sine in the middle of a bin reads 1. One thread at a time.
class FrequencyAnalysisWorker {
public:
    /// The size is brought to a power of two from 32 to 65536.
    FrequencyAnalysisWorker(std::uint32_t inFFTSize, FFTWindowType inWindow, std::uint32_t inSampleRate);
    std::uint32_t GetFFTSize() const { return mTransform.GetSize(); }          // N
    std::uint32_t GetAnalysisDataSetSize() const { return GetFFTSize() / 2; }  // values of a spectrum, from 0 Hz on
    std::uint32_t GetSampleRate() const { return mSampleRate; }
    void Analyze(const float* inSamples, float* outSpectrum);
    // The average over many windows: their sums, which begin with zeros, and then the spectrum.
    void AnalyzeMultipleChunks_AddNextDataSet(const float* inSamples, double* ioSums);
    void AnalyzeMultipleChunks_GetFinalData(const double* inSums, std::uint32_t inWindows, float* outSpectrum);
    /// The dominant frequency in hertz; 0 for silence.
    double FindOverallFrequency(const float* inSamples);
    void ComputeAnalysisAverage(const float* const* inSpectra, std::uint32_t inCount, float* outSpectrum);

private:
    // Both leave their result in mMagnitudes.
    void Transform(const float* inSamples, const std::vector<float>& inWindow);
    void ComputeSpectrum(const float* inSamples);

    const std::uint32_t mSampleRate;
    vuridevideraz::transform::FFTImpl<vuridevideraz::FFTState_Float, float> mTransform;
    std::vector<float> mWindow;      // brings a sine to its amplitude
    std::vector<float> mToneWindow;  // of the search for the dominant frequency
    std::vector<float> mWindowed, mPairs, mMagnitudes;
};

struct StatData {  // linear values, 1.0 full scale; never infinite, and no NaN
    bool valid = false;
    double minimum = 0, maximum = 0, peak = 0;
    double dcOffset = 0;                                    // of the audio itself, whatever DC is taken off it
    double rms = 0;                                         // of everything
    double minimumRMS = 0, maximumRMS = 0, averageRMS = 0;  // of the windows
    std::int64_t clippedSamples = 0, frames = 0;
    bool IsValid() const { return valid; }
};
struct StatisticResultData {
    std::map<std::uint32_t, StatData> channels;
    float loudness = 0.0f;  // LKFS
    bool loudnessValid = false;
    void Clear() { *this = {}; }
};
/// Measures the levels of one channel. Samples that are no finite number are left out. One thread at a time.
class Stats {
public:
    void SetSampleRate(std::uint32_t inRate) { mSampleRate = inRate; }
    /// True: a full-scale square wave has an RMS of 1; false: a full-scale sine has.
    void SetRMSHasSquareWaveAsReference(bool inSquare) { mSquareReference = inSquare; }
    void SetRMSWindowWidth(double inMilliseconds) { mWindowWidth = inMilliseconds; }
    void SetDC(double inDC) { mDC = inDC; }                          // taken off every sample
    void SetBitsPerSample(std::uint32_t inBits) { mBits = inBits; }  // say from where on a sample is clipped
    void SetCalculateDCOnly(bool inOnly) { mDCOnly = inOnly; }
    void Initialize();  // clears the measurement, keeps the settings
    void Process(const float* inSamples, std::uint32_t inFrames);
    /// May be called at any time. The last window counts, though it isn't full yet, with inWithLastWindow or when it
    /// is the only one.
    void GetData(StatData& outData, bool inWithLastWindow) const;

private:
    struct Sums {
        double sum = 0, squares = 0;
        std::int64_t frames = 0;
    };
    struct Windows {
        double minimum = 0, maximum = 0, sum = 0;
        std::int64_t count = 0;
        void Add(double inRMS);
    };

    void Measure(const float* inSamples, std::size_t inCount);
    double GetRMS(const Sums& inSums) const;

    std::uint32_t mSampleRate = 44100, mBits = 32;
    bool mSquareReference = false, mDCOnly = false;
    double mWindowWidth = 50, mDC = 0;

    std::int64_t mWindow = 1;  // frames
    Sums mAll, mCurrent;       // without the current window; it
    Windows mWindows;
    float mMinimum = 0, mMaximum = 0;
    std::int64_t mClipped = 0;
};
/// Integrated loudness with both gates. A copy goes on with the same measurement until either is initialised anew.
class Itu1770 {
public:
    /// One kind a channel: 1 left, 2 right, 3 centre, 4 low frequencies (left out), 5 and 6 surround (count more), 0
    /// any other.
    void Init(std::uint32_t inBlockSize, std::uint32_t inSampleRate, const std::vector<std::uint32_t>& inKinds);
    void Process(const float* const* inChannels, std::uint32_t inFrames);
    float GetLKFS() const;  // -70 when nothing can be said
    bool IsValid() const;

private:
    std::shared_ptr<void> mState;  // null: nothing to measure
};
/// A level for every step of some audio.
class RMSCurve {
public:
    using Ratio = boost::rational<std::int64_t>;  // seconds
    RMSCurve(const Ratio& inStart, const Ratio& inIntegrationSize)
        : mContentStartTime(inStart), mIntegrationSize(inIntegrationSize) {}
    void Push(float inValue) { mValues.push_back(inValue); }
    float Back() const { return mValues.empty() ? 0.0f : mValues.back(); }
    void SetContentStartTime(const Ratio& inTime) { mContentStartTime = inTime; }
    void SetDuration(const Ratio& inDuration) { mDuration = inDuration; }

protected:
    std::vector<float> mValues;
    Ratio mContentStartTime, mDuration, mIntegrationSize;
};
/// Follows the pitch of one channel: the period in samples for each block of a quarter of the FFT size, 0 where nothing
/// has a pitch between 50 and 1500 Hz.
class PitchCorrectDSP {
public:
    PitchCorrectDSP();
    ~PitchCorrectDSP();
    void SetChannels(int inCount) { mChannelCount = inCount; }
    void SetSampleRate(int inRate) { mSampleRate = inRate; }
    void SetDuration(std::int64_t inDuration) { mDuration = inDuration; }
    void SetParameter(int inIndex, float inValue);  // 1 FFT size (1024 to 4096), 0 reference channel
    void Resume();
    bool Initialize(bool, bool);                            // (true, false); takes the settings over
    unsigned GetBlockSize() const { return mFFTSize / 4; }  // samples per profile value, never 0 after Initialize
    void ProcessProfile(const float* const* inChannels, int inCount, bool);  // false; any count
    void ProcessFinished();
    void GetPitchProfile(std::vector<float>& outProfile) { outProfile = mProfile; }
    void Suspend();

private:
    class PeriodFinder;
    void AnalyzeBlocks();

    int mChannelCount = 1, mSampleRate = 48000;
    int mReferenceChannel = 0;  // one that does not exist stands for the first
    unsigned mFFTSize = 1024;
    std::int64_t mDuration = 0;

    std::unique_ptr<PeriodFinder> mFinder;  // while it runs
    std::vector<float> mSamples;            // from the start of the next block's window on
    std::int64_t mReceived = 0;
    std::vector<float> mProfile;
};
class DSPAnalyzer {  // slots in this order
public:
    virtual ~DSPAnalyzer() = default;
    virtual bool Start(std::int64_t inStart, std::int64_t inLength) = 0;  // false: nothing to do
    virtual int GetExtraFrames() = 0;
    virtual int GetBlockSize() = 0;  // at least 1
    virtual bool IsFinished() = 0;
    virtual float GetProgress() = 0;  // percent
    virtual void SetProgressTarget(volatile float&) = 0;
    virtual std::int64_t Process(const float* const* inChannels, int inChannelCount,
                                 int inFrames) = 0;  // frames consumed
    virtual void End() = 0;
};
class DSPProcess {  // slots 2 and 5 unused
public:
    virtual ~DSPProcess() = default;
    virtual void Start(std::int64_t inStart, std::int64_t inLength) = 0;  // 1
    virtual void Reserved2() {}
    virtual void Reset() = 0;  // 3
    virtual void Process(const float* const* inChannels, float* const* outChannels, std::uint32_t inChannelCount,
                         int inFrames) = 0;  // 4
    virtual void Reserved5() {}
    virtual void Finish() = 0;     // 6
    virtual int GetLatency() = 0;  // 7, frames
};

}  // namespace dsp
