/// What speech sounds like, frame by frame, so that two recordings of the same words can be compared.
#pragma once

#include "vtbackend/AsyncOperations/analysis/Array.h"
#include "vtbackend/AsyncOperations/analysis/speech/ProgressRange.h"
#include "vtbackend/core/BasicAudioInterface.h"
#include "vtbackend/layers/dsp/Samples.h"
#include "vtbackend/layers/vuridevideraz/Transform.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <cstdint>
#include <string_view>
#include <vector>

namespace vtb {

/// Features of one window of samples: the levels of overlapping bands, which lie as the ear hears pitches.
class audfeat_t {
public:
    /// There is a band less than inBands. The letters say what becomes of their levels: 'l' logarithms; 'c' as many
    /// coefficients of their cosine transform, the constant one only with '0'.
    audfeat_t(float inSampleRate, std::uint32_t inFFTSize, std::uint32_t inBands, std::uint32_t inCoefficients,
              float inLowestFrequency, float inHighestFrequency, std::string_view inOptions);

    std::uint32_t GetFFTSize() const { return mTransform.GetSize(); }
    std::uint64_t GetDimension() const { return mCosines.size() > 0 ? mCosines.cols() : mFilters.cols(); }
    /// Returns the energy of the window between the two frequencies.
    float extract(const array& inWindow, float* outFeatures);

private:
    void MakeFilters(float inSampleRate, std::uint32_t inBands, float inLowestFrequency, float inHighestFrequency);
    void MakeCosines(std::uint32_t inCoefficients, bool inWithConstant);

    vuridevideraz::transform::FFTImpl<vuridevideraz::FFTState_Float, float> mTransform;
    std::uint64_t mFirstBin = 0, mLastBin = 0;  // of the energy; the last is not part of it
    bool mTakesLogarithms = false;
    std::vector<float> mWindow, mSamples, mPairs, mMagnitudes, mLevels;
    array mFilters;  // a column a band
    array mCosines;  // a column a coefficient; none without them
};

/// Reads one channel of a recording in overlapping windows; each sample is read from the input once.
struct ChannelWindows {
    ChannelWindows(boost::intrusive_ptr<BasicIAudioInterface> inInput, std::int32_t inChannel, std::int64_t inLength,
                   std::uint32_t inWindow);

    const boost::intrusive_ptr<BasicIAudioInterface> input;
    const std::int32_t channel;
    const std::int64_t length;
    dsp::AudioBuffer buffer;
    std::int64_t start = 0, count = 0;  // frames held
};
/// The array views the samples until the next call. Throws what cannot be read.
bool ReadChannelWindow(ChannelWindows& ioWindows, std::int64_t inPosition, std::int64_t inCount, array& outWindow);

/// Fills a column a frame, and the energies as one column. False when cancelled.
bool ExtractFrames(audfeat_t& ioExtractor, std::int64_t inHop, array& outFeatures, array& outEnergies,
                   ChannelWindows& ioWindows, const ProgressRange& inProgress);

enum class SpeechFeatureKind { kCepstral, kLearnedBases };
struct SpeechAnalysisSettings {
    SpeechFeatureKind kind = SpeechFeatureKind::kCepstral;
    float sampleRate = 0;
    std::uint32_t fftSize = 0, hop = 0, bands = 0, coefficients = 8;
    float lowestFrequency = 70, highestFrequency = 8000;
};
/// With learned bases the features say how loud the fixed ones are, or those learned here if there are none.
bool AnalyzeSignal(const SpeechAnalysisSettings& inSettings, array& outFeatures, array& outEnergies,
                   const array& inFixedBases, array& outLearnedBases, ChannelWindows& ioWindows,
                   const ProgressRange& inProgress);
/// Explains band levels by 40 new bases beside the fixed ones, which follow them in the result.
bool LearnBases(const array& inLevels, const array& inFixedBases, array& outBases, array& outActivations,
                const ProgressRange& inProgress);

}  // namespace vtb
