/*
 * Reads samples into one kept buffer and hands out its channel pointers, or null when the read
 * fails.
 */
#include "vtbackend/MixingEngine/meters/PhaseScopeAnalysisComponent.h"

namespace vtb {

float** PhaseScopeAnalysisComponent::Read(std::optional<std::int64_t> inPosition, int inCount) {
    // The count is tested before the cast, which would turn -1 into 4294967295.
    const bool isRead = inCount > 0 && ReadWindow(inPosition, static_cast<std::uint32_t>(inCount), mWindow);
    return isRead ? mWindow.GetBuffersAsFloats() : nullptr;
}

}  // namespace vtb
