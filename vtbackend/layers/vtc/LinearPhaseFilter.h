#pragma once

#include "vtbackend/layers/dsp/Analysis.h"
#include "vtbackend/layers/dsp/Filtering.h"

#include <vector>

namespace vtc {

/// Lets a band of frequencies pass; at first all of them. The factory makes it as kID.
class LinearPhaseFilter : public dsp::DSPProcess {
public:
    static constexpr const char* kID = "Builtin.LinearPhaseFilter";

    LinearPhaseFilter(float inSampleRate, int inChannels);
    void SetBand(double inLowFrequency, double inHighFrequency);  // hertz; from the next Start

    void Start(std::int64_t, std::int64_t) override { Reset(); }
    void Reset() override {
        for (dsp::FFTFilt& filter : mFilters) filter.Initialize();
    }
    void Process(const float* const* inChannels, float* const* outChannels, std::uint32_t inChannelCount,
                 int inFrames) override;
    void Finish() override {}
    int GetLatency() override { return mFilters.front().GetLatency(); }

private:
    const double mSampleRate;
    std::vector<dsp::FFTFilt> mFilters;  // by channel
};

}  // namespace vtc
