#pragma once

#include "vtbackend/AsyncOperations/analysis/AudioAnalyzer.h"
#include "vtbackend/layers/dsp/Analysis.h"

#include <boost/shared_ptr.hpp>

#include <vector>

namespace vtb {

/// Measures the levels of every channel, and the loudness of all. With a DC pass first, levels are those of the audio
/// without its DC offset. A copy shares the measurement that goes on.
class AudioStatisticsAnalyzer : public AudioAnalyzer {
public:
    /// The window's width in milliseconds. The last flag lets the last window count though it isn't full.
    AudioStatisticsAnalyzer(double inRMSWindowWidth, bool inSquareWaveReference, bool inDCPassFirst, bool inLoudness,
                            bool inWithLastWindow);

    /// By the source's channel indices. Complete after Finalize.
    dsp::StatisticResultData GetStatisticResultData() const { return mResults; }

    void Init(const zodedezezuriz::AudioFormat& inFormat, const std::vector<std::uint64_t>& inChannels) override;
    void InitIteration(int inPass) override;
    bool Analyze(std::int64_t inPosition, dsp::AudioBuffer& ioChunk) override;
    void FinalizeIteration(int) override {}
    void Finalize() override;
    int GetNumIterations() const override { return mDCPassFirst ? 2 : 1; }
    std::int64_t GetStepSize() const override { return 4096; }

private:
    const double mRMSWindowWidth;
    const bool mSquareWaveReference, mDCPassFirst, mLoudness, mWithLastWindow;
    dsp::Itu1770 mLoudnessMeter;
    dsp::StatisticResultData mResults;
    std::vector<boost::shared_ptr<dsp::Stats>> mEngines;  // one a delivered channel
};

}  // namespace vtb
