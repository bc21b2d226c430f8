/// What the library brings along, such as plug-ins and sounds.
#pragma once

#include "vtbackend/layers/vidavad/FileSupport.h"

namespace vidavad::filesupport::commondirs {

/// A folder below the program's; when that is missing, the one in the folder "vtbackend" beside the library.
Dir BesideProgramOrLibrary(const UTF16String& inPath);

}  // namespace vidavad::filesupport::commondirs
