#include "vtbackend/AsyncOperations/analysis/RMSCurveAnalyzer.h"

#include <algorithm>
#include <numeric>

namespace vtb {

RMSCurveAnalyzer::RMSCurveAnalyzer(const dsp::RMSCurve::Ratio& inStep) : mStep(inStep), mCurve(0, 0) {}

std::int64_t RMSCurveAnalyzer::GetStepSize() const {
    const std::int64_t rate = GetProvidedFormat().GetSampleRate();
    const std::int64_t common = std::gcd(rate, mStep.denominator());
    return std::max<std::int64_t>(1, rate / common * mStep.numerator() / (mStep.denominator() / common));
}

bool RMSCurveAnalyzer::Analyze(std::int64_t inPosition, dsp::AudioBuffer& ioChunk) {
    if (mIsStartPending) mCurve.SetContentStartTime({inPosition, GetProvidedFormat().GetSampleRate()});
    mIsStartPending = false;
    mSum += MeasureLevel(ioChunk);
    mCurve.Push(static_cast<float>(mSum));
    mFramesAnalysed += ioChunk.GetFrameCount();
    return true;
}

/// The average over the channels of their levels against a full-scale square wave.
double RMSCurveAnalyzer::MeasureLevel(dsp::AudioBuffer& ioChunk) const {
    const double window = ioChunk.GetFrameCount() * 1000.0 / GetProvidedFormat().GetSampleRate();
    AudioStatisticsAnalyzer statistics(window, true, false, false, false);
    statistics.Init(GetProvidedFormat(), GetProvidedAudioChannelIndices());
    statistics.InitIteration(0);
    statistics.Analyze(0, ioChunk);
    statistics.FinalizeIteration(0);
    statistics.Finalize();
    double sum = 0;
    int count = 0;
    const dsp::StatisticResultData results = statistics.GetStatisticResultData();
    for (const auto& [channel, data] : results.channels) {
        if (!data.IsValid()) continue;
        sum += data.averageRMS;
        ++count;
    }
    return count > 0 ? sum / count : 0.0;
}

void RMSCurveAnalyzer::FinalizeIteration(int) {
    if (mFramesAnalysed > 0) mCurve.SetDuration({mFramesAnalysed, GetProvidedFormat().GetSampleRate()});
}

}  // namespace vtb
