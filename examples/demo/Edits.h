/// The recording is cleaned up.
#pragma once

#include "host/Host.h"

#include <cstdint>
#include <string>
#include <vector>

/// What happened to a stretch of the recording, for the picture.
struct Edit {
    std::string name, colour;
    std::int64_t start, end;  // where it was before all edits
};

std::vector<Edit> EditTake(const host::Media& inTake);
