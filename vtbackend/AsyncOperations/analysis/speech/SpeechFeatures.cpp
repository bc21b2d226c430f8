/*
 * Turns a recording into a matrix of features, one column a frame, and a list of energies.
 * AnalyzeSignal has ExtractFrames go through the recording by hops; ReadChannelWindow supplies
 * each window from a block read ahead, and audfeat_t turns it into band levels or cepstral
 * coefficients. For learned bases the levels go on to LearnBases, whose activations become the
 * features. ChannelWindows keeps the block between calls, so windows have to be asked for from
 * front to back.
 */
#include "vtbackend/AsyncOperations/analysis/speech/SpeechFeatures.h"

#include "vtbackend/AsyncOperations/analysis/Factorization.h"
#include "vtbackend/core/PerformanceSettings.h"
#include "vtbackend/layers/dsp/Windowing.h"
#include "vtbackend/layers/vidavad/Config.h"
#include "vtbackend/layers/vuridevideraz/Utility.h"
#include "vtbackend/queues/AsyncOperationError.h"

#include <algorithm>
#include <cmath>
#include <iostream>
#include <numbers>
#include <random>
#include <stdexcept>
#include <utility>

namespace vtb {

namespace {

// Also the row where the activations of the fixed bases begin. AnalyzeSignal copies as many rows
// from there, so there must be either no fixed bases or at least this many.
constexpr std::uint64_t kLearnedBases = 40;

constexpr double kMelScale = 1127.0105, kMelCorner = 700.0;

double ToMel(double inFrequency) {
    return kMelScale * std::log(1.0 + inFrequency / kMelCorner);
}

double FromMel(double inMel) {
    return kMelCorner * (std::exp(inMel / kMelScale) - 1.0);
}

// Cuts a slope off beyond its two ends. The infinity that two equal edges lead to becomes zero
// too, as does NaN, which fails the comparison.
double KeepWithinOne(double inValue) {
    return inValue >= 0.0 && inValue <= 1.0 ? inValue : 0.0;
}

}  // namespace

audfeat_t::audfeat_t(float inSampleRate, std::uint32_t inFFTSize, std::uint32_t inBands, std::uint32_t inCoefficients,
                     float inLowestFrequency, float inHighestFrequency, std::string_view inOptions)
    : mTakesLogarithms(inOptions.find('l') != inOptions.npos) {
    const float half = inSampleRate / 2;
    if (inHighestFrequency > half) {
        std::cout << "Maximum frequency (" << inHighestFrequency << "Hz) more than sr/2 (" << half
                  << "Hz), clipping to Nyquist instead\n";
        inHighestFrequency = half;
    }
    mTransform.SetSize(inFFTSize);
    mSamples.resize(inFFTSize);
    mPairs.resize(inFFTSize + 2);
    mMagnitudes.resize(inFFTSize / 2 + 1);
    // The cosine starts half a turn back, so the window is 0 at the first sample and 1 in the
    // middle.
    for (std::uint32_t i = 0; i < inFFTSize; ++i)
        mWindow.push_back(
            static_cast<float>(0.5 + 0.5 * std::cos(2 * std::numbers::pi * i / inFFTSize - std::numbers::pi)));
    // Rounds to the nearest bin. At 48000 Hz with a transform of 1024, 70 Hz is 1.49 and becomes
    // 1, and 8000 Hz is 170.67 and becomes 171.
    const auto toBin = [&](float frequency) {
        return static_cast<std::uint64_t>(frequency * static_cast<float>(inFFTSize) / inSampleRate + 0.5f);
    };
    mFirstBin = toBin(inLowestFrequency);
    mLastBin = toBin(inHighestFrequency);
    // The order matters: the filters take their rows from mMagnitudes, and mLevels and the cosines
    // take their size from the filters.
    MakeFilters(inSampleRate, inBands, inLowestFrequency, inHighestFrequency);
    mLevels.resize(mFilters.cols());
    if (inOptions.find('c') != inOptions.npos) MakeCosines(inCoefficients, inOptions.find('0') != inOptions.npos);
}

/// Triangles, each from the peak of the one before to that of the next.
void audfeat_t::MakeFilters(float inSampleRate, std::uint32_t inBands, float inLowestFrequency,
                            float inHighestFrequency) {
    const double lowest = ToMel(inLowestFrequency), highest = ToMel(inHighestFrequency);
    std::vector<double> edges{0.0};  // in bins
    // Equal distances in mel, turned back into bins. With the leading 0 there are inBands + 1
    // edges; each triangle takes three in a row, which leaves inBands - 1 triangles. inBands has
    // to be at least 2.
    for (std::uint32_t i = 0; i < inBands; ++i)
        edges.push_back(FromMel(lowest + (highest - lowest) * i / (inBands - 1)) * GetFFTSize() / inSampleRate);
    mFilters.resize(mMagnitudes.size(), inBands - 1);
    for (std::uint32_t band = 1; band < inBands; ++band) {
        float* const weights = mFilters.column(band - 1);
        for (std::size_t bin = 0; bin < mMagnitudes.size(); ++bin) {
            const double place = static_cast<double>(bin) + 1;
            // With edges at 10, 20 and 40, place 15 has a rise of 0.5 and a fall of 1.25, which is
            // dropped, so its weight is 1.
            const double rise = (place - edges[band - 1]) / (edges[band] - edges[band - 1]);
            const double fall = (edges[band + 1] - place) / (edges[band + 1] - edges[band]);
            weights[bin] = static_cast<float>(2 * (KeepWithinOne(rise) + KeepWithinOne(fall)));
        }
    }
}

// Fills the columns with an orthonormal discrete cosine transform, whose constant column needs a
// smaller scale for unit length. Without the constant, 8 coefficients make 7 columns, of orders 1
// to 7, so inCoefficients must not be 0.
void audfeat_t::MakeCosines(std::uint32_t inCoefficients, bool inWithConstant) {
    const std::uint64_t bands = mFilters.cols(), first = inWithConstant ? 0 : 1;
    mCosines.resize(bands, inCoefficients - first);
    for (std::uint64_t i = 0; i < mCosines.cols(); ++i) {
        const auto order = static_cast<double>(i + first);
        for (std::uint64_t band = 0; band < bands; ++band) {
            const auto count = static_cast<double>(bands);
            const double angle = std::numbers::pi / count * (static_cast<double>(band) + 0.5) * order;
            const double scale = std::sqrt((order == 0 ? 1.0 : 2.0) / count);
            mCosines.column(i)[band] = static_cast<float>(std::cos(angle) * scale);
        }
    }
}

float audfeat_t::extract(const array& inWindow, float* outFeatures) {
    using vuridevideraz::utility::Dot;
    if (inWindow.size() != GetFFTSize())
        throw std::runtime_error("audfeat_t::extract(): Input array size more than transform size");
    dsp::ApplyWindow(mWindow, inWindow.data(), mSamples.data());
    mTransform.ProcessFwd(mSamples.data(), mPairs.data());
    vuridevideraz::utility::Magnitude(mMagnitudes.size(), mPairs.data(), mMagnitudes.data());

    const float* const heard = mMagnitudes.data() + mFirstBin;
    // The sum of squared magnitudes. The bins are unsigned, so without the check a last bin below
    // the first would give a huge count.
    const float energy = mLastBin > mFirstBin ? Dot(mLastBin - mFirstBin, heard, heard) : 0.0f;
    if (vuridevideraz::utility::MinMax(inWindow.size(), inWindow.data()) == 0.0f) {
        std::fill_n(outFeatures, GetDimension(), 0.0f);
        return energy;
    }
    // Without cosines the levels are the features and go straight to the caller's array. Otherwise
    // they pass through mLevels, which each call overwrites, so calls on one extractor must not
    // overlap.
    float* const levels = mCosines.size() > 0 ? mLevels.data() : outFeatures;
    for (std::uint64_t band = 0; band < mFilters.cols(); ++band) {
        levels[band] = Dot(mFilters.rows(), mFilters.column(band), mMagnitudes.data());
        if (mTakesLogarithms) levels[band] = std::log(levels[band] + Factorization::kEpsilon);
    }
    for (std::uint64_t i = 0; i < mCosines.cols(); ++i)
        outFeatures[i] = Dot(mCosines.rows(), mCosines.column(i), levels);
    return energy;
}

// The buffer holds at least one whole window, however small the processing block is, or
// ReadChannelWindow could not serve it.
ChannelWindows::ChannelWindows(boost::intrusive_ptr<BasicIAudioInterface> inInput, std::int32_t inChannel,
                               std::int64_t inLength, std::uint32_t inWindow)
    : input(std::move(inInput)),
      channel(inChannel),
      length(inLength),
      buffer(static_cast<std::uint32_t>(input->GetChannelCount()), std::max(perf::GetProcessingBlockSize(), inWindow)) {
}

/// Digital silence has no features, and so would pass for any word. A room is never that quiet.
void FillDigitalSilence(float* ioSamples, std::int64_t inPosition, std::int64_t inCount) {
    constexpr float kLevel = 5e-5f;
    for (std::int64_t i = 0; i < inCount; ++i) {
        if (ioSamples[i] != 0) continue;
        // The seed depends on the position alone, so a sample that is read again with the next
        // block gets the same value, and the features do not change with the block size.
        std::minstd_rand random(static_cast<std::uint32_t>(inPosition + i) * 2654435761u);
        random.discard(1);
        ioSamples[i] = kLevel * (static_cast<float>(random()) / static_cast<float>(std::minstd_rand::max()) - 0.5f);
    }
}

bool ReadChannelWindow(ChannelWindows& ioWindows, std::int64_t inPosition, std::int64_t inCount, array& outWindow) {
    // Only the end is compared, so positions must not go back. With frames 0 to 4095 held, a
    // window of 1024 at 3072 still fits; one at 3328 would end at 4352, so a new block is read
    // from 3328 on.
    if (inPosition + inCount > ioWindows.start + ioWindows.count) {
        ioWindows.start = inPosition;
        ioWindows.count = std::min<std::int64_t>(ioWindows.length - inPosition, ioWindows.buffer.GetCapacity());
        if (!ioWindows.input->GetAudio(ioWindows.buffer.GetBuffersAsFloats(), ioWindows.buffer.GetChannelCount(),
                                       inPosition, ioWindows.count))
            throw AsyncOperationException(CreateAudioReadError());
        FillDigitalSilence(ioWindows.buffer.GetBuffersAsFloats()[ioWindows.channel], inPosition, ioWindows.count);
    }
    outWindow = array(ioWindows.buffer.GetBuffersAsFloats(inPosition - ioWindows.start)[ioWindows.channel],
                      static_cast<std::uint64_t>(inCount), 1);
    return true;
}

bool ExtractFrames(audfeat_t& ioExtractor, std::int64_t inHop, array& outFeatures, array& outEnergies,
                   ChannelWindows& ioWindows, const ProgressRange& inProgress) {
    const std::int64_t window = ioExtractor.GetFFTSize(), length = ioWindows.length;
    if (length < window)
        FailOperation(
            vidavad::ZString("$$$/VtBackEnd/MarliskAnalyzeOperation/TooShort=The recording is too short to be "
                             "aligned."));
    // With 1000 samples after the first window and a hop of 256 there are 4 frames, at 0, 256, 512
    // and 768. The remainder, shorter than a hop, gets none.
    const auto frames = static_cast<std::uint64_t>((length - window) / inHop + 1);
    outFeatures.resize(ioExtractor.GetDimension(), frames);
    outFeatures.fill(0.0f);
    outEnergies.resize(frames, 1);
    outEnergies.fill(0.0f);
    inProgress.Set(0.0);
    std::uint64_t frame = 0;
    for (std::int64_t position = 0; position < length - window; position += inHop, ++frame) {
        array samples;
        if (inProgress.IsCancelled() || !ReadChannelWindow(ioWindows, position, window, samples)) return false;
        outEnergies.data()[frame] = ioExtractor.extract(samples, outFeatures.column(frame));
        inProgress.Set(static_cast<double>(position) / static_cast<double>(length));
    }
    inProgress.Set(1.0);
    return true;
}

bool AnalyzeSignal(const SpeechAnalysisSettings& inSettings, array& outFeatures, array& outEnergies,
                   const array& inFixedBases, array& outLearnedBases, ChannelWindows& ioWindows,
                   const ProgressRange& inProgress) {
    const bool learns = inSettings.kind == SpeechFeatureKind::kLearnedBases;
    // Learned bases get neither 'l' nor 'c', so LearnBases receives plain levels, not logarithms,
    // which could be negative. The cepstral kind uses neither inFixedBases nor outLearnedBases.
    audfeat_t extractor(inSettings.sampleRate, inSettings.fftSize, inSettings.bands, inSettings.coefficients,
                        inSettings.lowestFrequency, inSettings.highestFrequency, learns ? "m0" : "mlc0");
    if (!learns) return ExtractFrames(extractor, inSettings.hop, outFeatures, outEnergies, ioWindows, inProgress);

    array levels, activations;
    if (!ExtractFrames(extractor, inSettings.hop, levels, outEnergies, ioWindows, inProgress.GetPart(0.0f, 0.5f)))
        return false;
    std::cout << "Learning bases ... " << std::flush;
    if (!LearnBases(levels, inFixedBases, outLearnedBases, activations, inProgress.GetPart(0.5f, 1.0f))) return false;
    if (activations.rows() <= kLearnedBases) {
        outFeatures = std::move(activations);
        return true;
    }
    std::cout << "Selecting speech rows from h1 ... " << std::flush;
    outFeatures.resize(kLearnedBases, activations.cols());
    // The first 40 rows belong to the bases learned just now and are left out. With 40 fixed
    // bases, rows 40 to 79 of 80 are kept.
    for (std::uint64_t frame = 0; frame < activations.cols(); ++frame)
        std::copy_n(activations.column(frame) + kLearnedBases, kLearnedBases, outFeatures.column(frame));
    return true;
}

bool LearnBases(const array& inLevels, const array& inFixedBases, array& outBases, array& outActivations,
                const ProgressRange& inProgress) {
    constexpr int kIterations = 100;
    Factorization factors(inLevels, kLearnedBases + inFixedBases.cols(), 1.0f, inProgress.cancel);
    array &bases = factors.GetW(), &activations = factors.GetH();
    Factorization::FillWithRandomValues(bases.data(), kLearnedBases * bases.rows());
    // The fixed bases need as many rows as inLevels, since they are copied as one block behind the
    // new ones. Only the new columns are normalized next, so the fixed ones keep their scale.
    std::copy_n(inFixedBases.data(), inFixedBases.size(), bases.column(kLearnedBases));
    Factorization::NormalizeColumns(bases, kLearnedBases);
    Factorization::FillWithRandomValues(activations.data(), activations.size());
    Factorization::NormalizeColumns(activations, activations.cols());
    for (int i = 0; i < kIterations; ++i) {
        inProgress.Set(static_cast<double>(i) / kIterations);
        if (inProgress.IsCancelled() || !factors.Improve(kLearnedBases)) return false;
        Factorization::NormalizeColumns(activations, activations.cols());
    }
    inProgress.Set(1.0);
    // Handed over only after the last round, so a cancelled run leaves both results as they were.
    // factors has lost its matrices after this.
    outBases = std::move(bases);
    outActivations = std::move(activations);
    return true;
}

}  // namespace vtb
