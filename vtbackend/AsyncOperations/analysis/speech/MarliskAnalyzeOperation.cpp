#include "vtbackend/AsyncOperations/analysis/speech/MarliskAnalyzeOperation.h"

#include "vtbackend/AsyncOperations/analysis/Factorization.h"
#include "vtbackend/AsyncOperations/analysis/speech/WarpPath.h"
#include "vtbackend/core/BufferUtils.h"
#include "vtbackend/core/DebugFlags.h"
#include "vtbackend/core/PerformanceSettings.h"
#include "vtbackend/core/SilenceUtils.h"
#include "vtbackend/layers/dsp/Stretch.h"
#include "vtbackend/layers/vidavad/Config.h"
#include "vtbackend/layers/vidavad/Debug.h"
#include "vtbackend/layers/vidavad/System.h"

#include <algorithm>
#include <cmath>
#include <iostream>
#include <memory>
#include <utility>

namespace vtb {

using dsp::stretch::radius::RadiusEngine;
using dsp::stretch::radius::RadiusStream;

namespace {

constexpr float kLowestFrequency = 70.0f, kEnergyMargin = -25.0f;
constexpr int kFilterRadius = 5;
constexpr std::uint32_t kCoefficients = 8;
constexpr unsigned kSeed = 51560;

void ToDecibels(array& ioEnergies) {
    float* const end = ioEnergies.data() + ioEnergies.size();
    std::transform(ioEnergies.data(), end, ioEnergies.data(),
                   [](float energy) { return 10.0f * std::log10(energy + Factorization::kEpsilon); });
}

/// What the analysis finds in a recording.
struct Speech {
    array features, energies, bases;  // energies in decibels
};

struct SpeechName {
    const char *name, *number;  // in the log
};

/// False when it was cancelled.
bool Analyze(const SpeechAnalysisSettings& inSettings, const SpeechName& inName, const array& inFixedBases,
             ChannelWindows& ioWindows, Speech& outSpeech, const ProgressRange& inProgress) {
    std::cout << "Analyzing " << inName.name << " signal ... " << std::flush;
    auto& [features, energies, bases] = outSpeech;
    if (!AnalyzeSignal(inSettings, features, energies, inFixedBases, bases, ioWindows, inProgress)) return false;
    std::cout << "done.\n"
              << "  f" << inName.number << " is " << features.rows() << " x " << features.cols() << "\n"
              << "  e" << inName.number << " is " << energies.size() << " x 1\n";
    ToDecibels(energies);
    return true;
}

}  // namespace

struct MarliskAnalyzeOperation::Settings {
    float sampleRate, window, adaptiveWindow, highestFrequency, transientSensitivity;
    std::uint32_t fftSize, hop;
    bool longStretches, solo, vocoder, maximumQuality;
};

MarliskAnalyzeOperation::MarliskAnalyzeOperation(boost::intrusive_ptr<BasicIAudioInterface> inReference,
                                                 boost::intrusive_ptr<BasicIAudioInterface> inStudio,
                                                 boost::intrusive_ptr<BasicOAudioInterface> inOutput,
                                                 std::int64_t inReferenceLength, std::int64_t inStudioLength,
                                                 std::int32_t inReferenceChannel, std::int32_t inStudioChannel,
                                                 std::int32_t inPreset, bool inUseLearnedBases)
    : AsyncOperation(vidavad::ZString("$$$/vtb/MarliskRenderOperation/Progress=Aligning Speech..."),
                     vidavad::ZString("$$$/vtb/MarliskRenderOperation/Description=Automatic Speech Alignment")),
      mReference(std::move(inReference)),
      mStudio(std::move(inStudio)),
      mOutput(std::move(inOutput)),
      mReferenceLength(inReferenceLength),
      mStudioLength(inStudioLength),
      mReferenceChannel(inReferenceChannel),
      mStudioChannel(inStudioChannel),
      mPreset(inPreset),
      mUseLearnedBases(inUseLearnedBases) {}

MarliskAnalyzeOperation::Settings MarliskAnalyzeOperation::ReadSettings(std::int32_t inPreset, float inSampleRate) {
    const auto& database = vidavad::debug::DebugDatabase::Instance();
    const auto readFloat = [&](const char* key, double value) {
        return static_cast<float>(GetDebugDatabaseFloat(database, key, value));
    };
    const float window = inPreset == 2 ? 0.06f : 0.03f;
    const std::uint32_t fftSize = 1u << static_cast<int>(std::log2(inSampleRate * window) + 0.5f);
    return {.sampleRate = inSampleRate,
            .window = window,
            .adaptiveWindow = inPreset == 2 ? 37.0f : 30.0f,
            .highestFrequency = std::min(readFloat("Marlisk_MaxFrequency", 8000), inSampleRate * 0.5f),
            .transientSensitivity = readFloat("Marlisk_TransientSensitivity", 1.0),
            .fftSize = fftSize,
            .hop = fftSize / (inPreset == 0 ? 4 : 2),
            .longStretches = GetDebugDatabaseFlag(database, "Marlisk_LongStretches", false),
            .solo = GetDebugDatabaseFlag(database, "Marlisk_SoloMode", true),
            .vocoder = GetDebugDatabaseFlag(database, "Marlisk_VocoderMode", false),
            .maximumQuality = GetDebugDatabaseFlag(database, "Marlisk_WarpQualityMax", true)};
}

void MarliskAnalyzeOperation::PrintSettings(const Settings& inSettings) const {
    const float kilohertz = inSettings.sampleRate / 1000;
    std::cout << "analysis window size: " << inSettings.window << "s.\n"
              << "fft window size: " << inSettings.fftSize << ".\n"
              << "hop size: " << inSettings.hop << ".\n"
              << "long stretches: " << inSettings.longStretches << ".\n"
              << "stretch filter radius: " << kFilterRadius << ".\n"
              << "adaptive window size: " << inSettings.adaptiveWindow << ".\n"
              << "solo mode: " << inSettings.solo << ".\n"
              << "vocoder mode: " << inSettings.vocoder << ".\n"
              << "max quality: " << inSettings.maximumQuality << ".\n"
              << "transient sensitivity: " << inSettings.transientSensitivity << ".\n"
              << "input1: " << mReferenceLength << " samples @ " << kilohertz << " khz\n"
              << "input2: " << mStudioLength << " samples @ " << kilohertz << " khz\n";
}

void MarliskAnalyzeOperation::TakeSnapshot() {
    mReference->TakeSnapshot();
    mStudio->TakeSnapshot();
}

void MarliskAnalyzeOperation::ReleaseSnapshot() {
    mReference.reset();
    mStudio.reset();
    mOutput.reset();
}

void MarliskAnalyzeOperation::Process() {
    const auto referenceChannels = static_cast<std::int64_t>(mReference->GetChannelCount());
    const auto studioChannels = static_cast<std::int64_t>(mStudio->GetChannelCount());
    if (referenceChannels == 0 || studioChannels == 0) return;
    const auto outputChannels = static_cast<std::uint32_t>(mOutput->GetChannelCount());
    const auto isOneOf = [](std::int32_t channel, std::int64_t count) { return channel >= 0 && channel < count; };
    if (outputChannels > studioChannels || !isOneOf(mReferenceChannel, referenceChannels) ||
        !isOneOf(mStudioChannel, studioChannels))
        FailOperation(
            vidavad::ZString("$$$/VtBackEnd/MarliskAnalyzeOperation/Channels=A recording has fewer channels than are "
                             "to be aligned."));
    const std::int32_t referenceRate = mReference->GetSampleRate(), studioRate = mStudio->GetSampleRate();
    if (studioRate != referenceRate) throw AsyncOperationException(CreateSampleRateError(studioRate, referenceRate));

    std::cout << "Preset: " << mPreset << ".\n";
    const Settings settings = ReadSettings(mPreset, static_cast<float>(referenceRate));
    PrintSettings(settings);
    array warp;
    std::int32_t offset = 0;
    if (!ComputeSpeechWarp(settings, warp, offset)) return;

    const std::uint32_t blockSize = std::max(8u, perf::GetProcessingBlockSize()), pieceSize = blockSize / 8;
    mResult.Init(outputChannels, blockSize);
    const std::unique_ptr<RadiusEngine, void (*)(RadiusEngine*)> engine(RadiusEngine::Create(), RadiusEngine::Destroy);
    RadiusStream& stream = *engine->Open({.channels = outputChannels,
                                          .sampleRate = static_cast<std::uint32_t>(settings.sampleRate),
                                          .quality = settings.maximumQuality ? 3u : 2u,
                                          .vocoder = settings.vocoder,
                                          .solo = settings.solo,
                                          .adaptiveWindow = settings.adaptiveWindow,
                                          .pieceSize = pieceSize});
    stream.SetTransientSensitivity(settings.transientSensitivity);
    AddStretchPoints(settings, warp, offset, stream);

    std::cout << "Warping ... " << std::flush;
    SetProgress(70.0f);
    mWritePosition = 0;
    // Where one recording begins later, its first window is left out as well.
    const std::int64_t lead = offset == 0 ? 0 : std::abs(std::int64_t(offset)) * settings.hop + settings.fftSize / 2;
    if (offset > 0) WriteNoise(lead);
    Stretch(stream, pieceSize, offset < 0 ? lead : 0);
    stream.Close();
    std::cout << "done.\n";
    if (!mCancelRequested) SetProgress(100.0f);
}

SpeechAnalysisSettings MarliskAnalyzeOperation::PrepareAnalysis(const Settings& inSettings) const {
    SpeechAnalysisSettings analysis{
        .kind = mUseLearnedBases ? SpeechFeatureKind::kLearnedBases : SpeechFeatureKind::kCepstral,
        .sampleRate = inSettings.sampleRate,
        .fftSize = inSettings.fftSize,
        .hop = inSettings.hop,
        .bands = static_cast<std::uint32_t>(std::lround(3 * std::log(inSettings.sampleRate))),
        .coefficients = kCoefficients,
        .lowestFrequency = kLowestFrequency,
        .highestFrequency = inSettings.highestFrequency};
    if (mUseLearnedBases) {
        analysis.bands = inSettings.fftSize / 5;
        vidavad::utility::SeedRand(kSeed);
    }
    std::cout << "Features: " << (mUseLearnedBases ? "plca" : "mfcc") << "\n"
              << "FFT window size: " << analysis.fftSize << ".\n"
              << "Hop size: " << analysis.hop << ".\n"
              << "Using feature vector size: " << analysis.bands << ".\n"
              << "Using number of MEL coeffs: " << kCoefficients << ".\n"
              << "Min,max frequency: " << kLowestFrequency << ", " << analysis.highestFrequency << ".\n";
    return analysis;
}

bool MarliskAnalyzeOperation::ComputeSpeechWarp(const Settings& inSettings, array& outWarp, std::int32_t& outOffset) {
    const SpeechAnalysisSettings analysis = PrepareAnalysis(inSettings);
    const ProgressRange progress{0.0f, 70.0f, &mCancelRequested, &GetProgressRef()};
    Speech studio, reference;
    ChannelWindows studioWindows(mStudio, mStudioChannel, mStudioLength, inSettings.fftSize);
    if (!Analyze(analysis, {"studio", "2"}, {}, studioWindows, studio, progress.GetPart(0.0f, 0.25f))) return false;
    ChannelWindows referenceWindows(mReference, mReferenceChannel, mReferenceLength, inSettings.fftSize);
    if (!Analyze(analysis, {"reference", "1"}, studio.bases, referenceWindows, reference,
                 progress.GetPart(0.25f, 0.5f)))
        return false;
    const auto [quietest, loudest] =
        std::minmax_element(studio.energies.data(), studio.energies.data() + studio.energies.size());
    std::cout << "e2 range is now " << *quietest << " to " << *loudest << " or " << *loudest - *quietest << " dB.\n";

    std::cout << "Calculating warp ... " << std::flush;
    if (!FindWarpPath(reference.features, reference.energies, studio.features, studio.energies, kEnergyMargin,
                      inSettings.longStretches, kFilterRadius, outWarp, outOffset, progress.GetPart(0.5f, 1.0f)))
        return false;
    const auto [smallest, largest] = std::minmax_element(outWarp.data(), outWarp.data() + outWarp.size());
    std::cout << "done.\n  warp vector is " << outWarp.size() << " x 1\n  range " << *smallest << " to " << *largest
              << "\n";
    return true;
}

void MarliskAnalyzeOperation::AddStretchPoints(const Settings& inSettings, const array& inWarp, std::int32_t inOffset,
                                               RadiusStream& ioStream) const {
    ioStream.AddStretchPoint(0, 1.0f);
    const auto skipped = static_cast<std::uint64_t>(std::max(0, -inOffset));
    const float* const ratios = inWarp.data();
    for (std::uint64_t i = skipped; i < inWarp.size(); ++i) {
        if (i > skipped && ratios[i] == ratios[i - 1]) continue;
        ioStream.AddStretchPoint(inSettings.fftSize / 2 + static_cast<std::int64_t>((i - skipped) * inSettings.hop),
                                 ratios[i]);
    }
}

void MarliskAnalyzeOperation::Stretch(RadiusStream& ioStream, std::int64_t inPieceSize, std::int64_t inReadPosition) {
    const std::uint64_t channelCount = mStudio->GetChannelCount();
    dsp::AudioBuffer piece(static_cast<std::uint32_t>(channelCount), static_cast<std::uint32_t>(inPieceSize));
    float** const channels = piece.GetBuffersAsFloats();
    float* const* const results = mResult.GetBuffersAsFloats();
    for (std::int64_t position = inReadPosition; !ioStream.IsFinished() && !mCancelRequested;) {
        // Behind the end nothing is read, but there is still something to fetch.
        const std::int64_t count = std::clamp<std::int64_t>(mStudioLength - position, 0, inPieceSize);
        if (count > 0 && !mStudio->GetAudio(channels, channelCount, position, count))
            throw AsyncOperationException(CreateAudioReadError());
        if (!BufferUtils::IsDataValid(channels, static_cast<std::int32_t>(channelCount),
                                      static_cast<std::int32_t>(count)))
            FailOperation();
        position += count;
        std::int32_t produced = 0;
        if (!ioStream.Process(channels, results, static_cast<std::int32_t>(mResult.GetCapacity()),
                              count == inPieceSize ? -1 : static_cast<std::int32_t>(count), produced))
            FailOperation();
        Write(produced);
        SetProgress(70.0f +
                    30.0f * static_cast<float>(std::min(position, mStudioLength)) / static_cast<float>(mStudioLength));
    }
}

void MarliskAnalyzeOperation::WriteNoise(std::int64_t inCount) {
    for (std::int64_t done = 0; done < inCount && !mCancelRequested;) {
        const std::int64_t count = std::min<std::int64_t>(inCount - done, mResult.GetCapacity());
        SilenceUtils::FillBuffersWithNoise(mResult.GetBuffersAsFloats(), mResult.GetChannelCount(), count, 0, false);
        Write(count);
        done += count;
    }
}

void MarliskAnalyzeOperation::Write(std::int64_t inCount) {
    if (inCount == 0) return;
    if (!mOutput->PutAudio_Optimized(mResult.GetBuffersAsFloats(), mResult.GetChannelCount(), mWritePosition, inCount))
        throw AsyncOperationException(CreateTempFileWriteError());
    mWritePosition += inCount;
}

}  // namespace vtb
