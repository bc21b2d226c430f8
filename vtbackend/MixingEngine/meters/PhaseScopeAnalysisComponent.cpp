#include "vtbackend/MixingEngine/meters/PhaseScopeAnalysisComponent.h"

#include "vtbackend/MixingEngine/components/RenderingContext.h"

namespace vtb {

PhaseScopeAnalysisComponent::PhaseScopeAnalysisComponent(const zodedezezuriz::AudioFormat& inFormat)
    : AnalysisTapComponent(inFormat) {}

vidavad::UTF16String PhaseScopeAnalysisComponent::GetCompID() const {
    return u"Velto.PhaseScopeAnalysis";
}

float** PhaseScopeAnalysisComponent::RequestAudioBuffers(int inCount) {
    return Read({}, inCount);
}

float** PhaseScopeAnalysisComponent::RequestAudioBuffers(std::int64_t inPosition, int inCount) {
    return Read(inPosition, inCount);
}

float** PhaseScopeAnalysisComponent::Read(std::optional<std::int64_t> inPosition, int inCount) {
    const bool isRead = inCount > 0 && ReadWindow(inPosition, static_cast<std::uint32_t>(inCount), mWindow);
    return isRead ? mWindow.GetBuffersAsFloats() : nullptr;
}

}  // namespace vtb
