#pragma once

#include "vtbackend/MixingEngine/components/AudioComponent.h"

namespace vtb {

/// Base of the components that change a block where it lies. Chains never ask them to go from one buffer to another.
class AudioInplaceComponent : public AudioComponent {
public:
    using AudioComponent::AudioComponent;

    bool CanDoInplace() const final { return true; }
    void ProcessInplace(std::int64_t inPosition, AudioBuffer* ioBuffer, std::int64_t inCount,
                        std::int64_t inSequencePosition) override = 0;
    void Process(std::int64_t, AudioBuffer*, AudioBuffer*, std::int64_t, std::int64_t) final {}
};

}  // namespace vtb
