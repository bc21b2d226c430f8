#pragma once

#include "vtbackend/MixingEngine/components/AudioComponent.h"
#include "vtbackend/MixingEngine/components/ComponentPlacement.h"

#include <list>

namespace vtb {

/// What a change takes out of a running chain. The render side may be inside these components until the change has gone
/// through, so they are the change's until then. With it their run ends, except where a chain has taken one meanwhile.
class LeavingComponents {
public:
    LeavingComponents() = default;
    ~LeavingComponents() { Stop(); }
    LeavingComponents(const LeavingComponents&) = delete;
    LeavingComponents& operator=(const LeavingComponents&) = delete;

    void Add(const AudioComponent::Ptr& inComponent, ComponentPlacement::Chain inFrom);
    /// To be called when the render side has let go of them. Returns those that stand in no other chain by now.
    std::list<AudioComponent::Ptr> Stop();

private:
    std::list<AudioComponent::Ptr> mComponents;
};

}  // namespace vtb
