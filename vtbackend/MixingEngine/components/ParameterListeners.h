#pragma once

#include "vtbackend/MixingEngine/components/AudioComponent.h"

#include <boost/signals2.hpp>

#include <cstdint>
#include <map>
#include <memory>

namespace vtb {

template <class T>
class WeakLink;

/// Tells listeners on the main thread which of a component's parameters have changed: at once when asked to, else with
/// the next tick of the timer. A component makes one when somebody first listens. Main thread, but for the destructor.
class ParameterListeners {
public:
    using Signal = AudioComponent::ParameterChangedSignal;

    explicit ParameterListeners(AudioComponent& ioComponent);
    ~ParameterListeners();
    ParameterListeners(const ParameterListeners&) = delete;
    ParameterListeners& operator=(const ParameterListeners&) = delete;

    /// The parameter must exist.
    boost::signals2::connection Connect(std::uint32_t inIndex, const Signal::slot_type& inSlot);
    /// Tells a parameter's listeners, unless they know its value already.
    void Publish(std::uint32_t inIndex);

private:
    struct Entry {
        Signal signal;
        float lastValue = 0.0f;  // as last told to the listeners
    };

    void OnTimerTick();
    float GetValue(std::uint32_t inIndex) const;

    AudioComponent& mComponent;
    std::map<std::uint32_t, std::shared_ptr<Entry>> mEntries;
    std::shared_ptr<WeakLink<AudioComponent>> mTimerLink;
    boost::signals2::connection mTimerConnection;
};

}  // namespace vtb
