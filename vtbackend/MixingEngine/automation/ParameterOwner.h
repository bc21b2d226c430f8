#pragma once

#include <cstdint>

namespace vtb {

/// The component that a list of parameters belongs to.
class ParameterOwner {
public:
    /// Told on the thread of the change, before the list's signal is raised.
    virtual void OnParameterChanged(std::uint32_t inIndex, bool inDefaultValueOnly) = 0;
    virtual void OnAutomationModeChanged() = 0;  ///< of any parameter

protected:
    ~ParameterOwner() = default;
};

}  // namespace vtb
