#pragma once

#include "vtbackend/layers/vidavad/Types.h"

#include <chrono>

namespace vtb {

/// Has a module loaded by a program of ours and says whether that came through its start-up code. A crash in there
/// cannot be caught in this process: the loader would stay locked. True also when the module can't be loaded at all,
/// which the real attempt will tell, or the program can't be started. A module that does nothing for so long hangs; one
/// that an overloaded machine holds up is waited for.
bool SurvivesLoading(const vidavad::UTF16String& inModulePath,
                     std::chrono::milliseconds inLongestRest = std::chrono::seconds(30));

}  // namespace vtb
