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

struct StatData {  // linear values, 1.0 full scale
    bool valid = false;
    double minimum = 0, maximum = 0, peak = 0, dcOffset = 0, rms = 0, minimumRMS = 0, maximumRMS = 0, averageRMS = 0;
    std::int64_t clippedSamples = 0, frames = 0;
    bool IsValid() const { return valid; }
};
struct StatisticResultData {
    std::map<std::uint32_t, StatData> channels;
    float loudness = 0.0f;  // LKFS
    bool loudnessValid = false;
    void Clear();
};
class Stats {  // one channel
public:
    void SetSampleRate(std::uint32_t);
    void SetRMSHasSquareWaveAsReference(bool);  // false: sine reference, rms x sqrt(2)
    void SetRMSWindowWidth(double inMilliseconds);
    void SetDC(double);  // taken off every sample
    void SetBitsPerSample(std::uint32_t);
    void SetCalculateDCOnly(bool);
    void SetMaximumBlockSize(std::uint32_t);
    void Initialize();  // clears the measurement, keeps the settings
    void Process(const float* inSamples, std::uint32_t inFrames);
    void GetData(StatData& outData, bool inFlag);  // may be called at any time
    void Deinitialize();
};
class Itu1770 {  // copyable
public:
    void Init(std::uint32_t inBlockSize, std::uint32_t inSampleRate, const std::vector<std::uint32_t>& inKinds);
    void Process(const float* const* inChannels, std::uint32_t inFrames);
    float GetLKFS() const;
    bool IsValid() const;

private:
    std::shared_ptr<void> mState;
};
class RMSCurve {  // copyable, movable
public:
    using Ratio = boost::rational<std::int64_t>;
    RMSCurve(const Ratio& inStart, const Ratio& inIntegrationSize);
    void Push(float);
    float Back() const;  // 0 when empty
    void SetContentStartTime(const Ratio&);
    void SetDuration(const Ratio&);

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
    void SetChannels(int);
    void SetSampleRate(int);
    void SetDuration(std::int64_t);
    void SetParameter(int inIndex, float inValue);  // 1 FFT size (1024 to 4096), 0 reference channel
    void Resume();
    bool Initialize(bool, bool);    // (true, false); takes the settings over
    unsigned GetBlockSize() const;  // samples per profile value, never 0 after Initialize
    void ProcessProfile(const float* const* inChannels, int inCount, bool);  // false; any count
    void ProcessFinished();
    void GetPitchProfile(std::vector<float>& outProfile);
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
