/// What the library brings along, such as plug-ins and sounds.
#pragma once

#include "vtbackend/layers/vidavad/FileSupport.h"

namespace vidavad::filesupport::commondirs {

inline constexpr char16_t kPluginsFolder[] = u"Plug-Ins";

/// A folder below the program's; when that is missing, the one in the folder "vtbackend" beside the library.
Dir BesideProgramOrLibrary(const UTF16String& inPath);

/// A program that the library itself starts: one of its own, wherever the host's lies.
File ProgramOfLibrary(const UTF16String& inName);

/// Where plug-ins lie: the program's folder, then the library's own. One that was set with Set is the only one.
std::vector<Dir> PluginsDirs();

}  // namespace vidavad::filesupport::commondirs
