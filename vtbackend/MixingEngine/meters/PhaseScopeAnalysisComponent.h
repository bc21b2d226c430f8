#pragma once

#include "vtbackend/MixingEngine/meters/AnalysisTapComponent.h"

#include <cstdint>
#include <optional>

namespace vtb {

/// Hands out the samples around a position, for a display of one channel against another.
class PhaseScopeAnalysisComponent : public AnalysisTapComponent {
public:
    using Ptr = boost::intrusive_ptr<PhaseScopeAnalysisComponent>;

    using AnalysisTapComponent::AnalysisTapComponent;
    vidavad::UTF16String GetCompID() const override { return u"Velto.PhaseScopeAnalysis"; }

    // One array a channel, good until the next request; null when the history does not hold that many samples.
    float** RequestAudioBuffers(int inCount) { return Read({}, inCount); }  // the newest samples
    float** RequestAudioBuffers(std::int64_t inPosition, int inCount) { return Read(inPosition, inCount); }

private:
    float** Read(std::optional<std::int64_t> inPosition, int inCount);

    dsp::AudioBuffer mWindow;
};

}  // namespace vtb
