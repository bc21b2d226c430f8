#include "vtbackend/MixingEngine/components/LeavingComponents.h"

#include <utility>

namespace vtb {

void LeavingComponents::Add(const AudioComponent::Ptr& inComponent, ComponentPlacement::Chain inFrom) {
    ComponentPlacement& placement = inComponent->GetPlacement();
    const std::lock_guard lock(placement.mLock);
    mComponents.push_back(inComponent);
    if (placement.mChain == inFrom) placement.mChain = this;
    if (placement.mRunner == inFrom) placement.mRunner = this;
}

std::list<AudioComponent::Ptr> LeavingComponents::Stop() {
    std::list<AudioComponent::Ptr> left = std::exchange(mComponents, {});
    std::erase_if(left, [this](const AudioComponent::Ptr& inComponent) {
        ComponentPlacement& placement = inComponent->GetPlacement();
        const std::lock_guard lock(placement.mLock);
        placement.Stop(this);
        if (placement.mChain != this) return true;
        placement.mChain = nullptr;
        return false;
    });
    return left;
}

}  // namespace vtb
