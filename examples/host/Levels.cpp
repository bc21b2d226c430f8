#include "Levels.h"

#include "Engine.h"
#include "vtbackend/AsyncOperations/analysis/AnalyzeAudioSourceSequenceOperation.h"
#include "vtbackend/AsyncOperations/analysis/AudioStatisticsAnalyzer.h"
#include "vtbackend/layers/dsp/Decibels.h"

#include <algorithm>
#include <cmath>

namespace host {

using namespace vtb;

namespace {

void Analyze(const Document& inDocument, const AudioAnalyzer::Ptr& inAnalyzer) {
    Run(new AnalyzeAudioSourceSequenceOperation(u"Measure " + inDocument->GetName(), inDocument->GetName(), inDocument,
                                                /*inChannels: all*/ {}, inAnalyzer));
}

/// Gets the audio piece by piece, on a thread of the engine.
class PauseFinder : public AudioAnalyzer {
public:
    explicit PauseFinder(double inLoudest) : mLoudest(inLoudest) {}

    bool Analyze(std::int64_t inPosition, dsp::AudioBuffer& ioChunk) override {
        if (IsLoud(ioChunk)) return true;
        if (pauses.empty() || pauses.back().end != inPosition) pauses.emplace_back(inPosition, inPosition);
        pauses.back().end += ioChunk.GetFrameCount();
        return true;
    }
    void FinalizeIteration(int) override {}
    void Finalize() override {}
    std::int64_t GetStepSize() const override { return 512; }

    std::vector<vidavad::value_range<std::int64_t>> pauses;

private:
    bool IsLoud(dsp::AudioBuffer& ioChunk) const {
        float** const channels = ioChunk.GetBuffersAsFloats();
        return std::any_of(channels, channels + ioChunk.GetChannelCount(), [&](const float* inSamples) {
            return std::any_of(inSamples, inSamples + ioChunk.GetFrameCount(),
                               [&](float inSample) { return std::abs(inSample) > mLoudest; });
        });
    }

    const double mLoudest;
};

}  // namespace

dsp::StatisticResultData MeasureLevels(const Document& inDocument) {
    constexpr double kWindow = 50;  // milliseconds
    const boost::intrusive_ptr<AudioStatisticsAnalyzer> levels(
        new AudioStatisticsAnalyzer(kWindow, /*inSquareWaveReference*/ false, /*inDCPassFirst*/ false,
                                    /*inLoudness*/ true, /*inWithLastWindow*/ true));
    Analyze(inDocument, levels);
    return levels->GetStatisticResultData();
}

std::vector<vidavad::value_range<std::int64_t>> FindPauses(const Document& inDocument, double inLoudest,
                                                           std::int64_t inShortest) {
    const boost::intrusive_ptr<PauseFinder> finder(new PauseFinder(dsp::DecibelsToGain(inLoudest)));
    Analyze(inDocument, finder);
    std::erase_if(finder->pauses, [&](const auto& inPause) { return inPause.end - inPause.start < inShortest; });
    return finder->pauses;
}

}  // namespace host
