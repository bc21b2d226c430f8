#pragma once

#include <cstdint>

namespace vtb {

/// What playback does with the automation of a parameter, component, clip or track.
enum AutomationMode : std::uint32_t {
    kAutomationMode_Off = 0,
    kAutomationMode_Read = 1,
    kAutomationMode_Write = 2,  ///< overwrites from the start of the pass
    kAutomationMode_Latch = 3,  ///< overwrites from the first touch to the end of the pass
    kAutomationMode_Touch = 4   ///< overwrites while the control is held
};

}  // namespace vtb
