/*
 * Holds the choices for one paste; the defaults insert a single copy at full volume without fades.
 */
#pragma once

#include <cstdint>

namespace vtb {

struct MixPasteSettings {
    enum Mode : std::int32_t { kMode_Insert = 0, kMode_Mix = 1, kMode_Replace = 2, kMode_Modulate = 3 };

    double copiedVolume = 1.0;
    double existingVolume = 1.0;
    bool invertCopied = false;
    // A plain number, so it can hold values outside Mode.
    std::int32_t mode = kMode_Insert;
    bool crossfade = false;
    double crossfadeTime = 0.0;  ///< milliseconds
    bool repeat = false;
    std::int32_t repeatCount = 1;  ///< counts only with repeat
};

}  // namespace vtb
