#pragma once

#include "vtbackend/AsyncOperations/analysis/AudioStatisticsAnalyzer.h"
#include "vtbackend/AsyncOperations/analysis/RMSCurve.h"

namespace vtb {

/// Makes a curve of the sums of the levels so far, one value a step. It serves one analysis; a second one goes on with
/// the same curve.
class RMSCurveAnalyzer : public AudioAnalyzer {
public:
    explicit RMSCurveAnalyzer(const dsp::RMSCurve::Ratio& inStep = {10, 1000});  // seconds

    RMSCurve GetRMSCurve() const { return RMSCurve(mCurve); }

    bool Analyze(std::int64_t inPosition, dsp::AudioBuffer& ioChunk) override;
    void FinalizeIteration(int) override;
    void Finalize() override {}
    std::int64_t GetStepSize() const override;  // at least a frame

private:
    double MeasureLevel(dsp::AudioBuffer& ioChunk) const;

    const dsp::RMSCurve::Ratio mStep;
    dsp::RMSCurve mCurve;
    bool mIsStartPending = true;
    std::int64_t mFramesAnalysed = 0;
    double mSum = 0;  // the curve's last value; a float would lose quiet steps late in a long recording
};

}  // namespace vtb
