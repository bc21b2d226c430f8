#include "vtbackend/layers/vidavad/LibraryFiles.h"

#include <dlfcn.h>

namespace vidavad::filesupport::commondirs {

namespace {

Dir LibraryDir() {
    Dl_info library{};
    if (!::dladdr(reinterpret_cast<const void*>(&LibraryDir), &library) || !library.dli_fname) return {};
    return Dir(File(FromNativePath(library.dli_fname)).Parent(), u"vtbackend");
}

}  // namespace

Dir BesideProgramOrLibrary(const UTF16String& inPath) {
    const Dir besideProgram(Dir::AppDir(), inPath);
    const Dir besideLibrary(LibraryDir(), inPath);
    return !besideProgram.Exists() && besideLibrary.Exists() ? besideLibrary : besideProgram;
}

File ProgramOfLibrary(const UTF16String& inName) {
    return File(LibraryDir(), inName);
}

std::vector<Dir> PluginsDirs() {
    const Dir first = PluginsDir(), besideLibrary(LibraryDir(), kPluginsFolder);
    const bool isProgramsOwn = first == Dir(Dir::AppDir(), kPluginsFolder);
    return isProgramsOwn && besideLibrary.Exists() ? std::vector{first, besideLibrary} : std::vector{first};
}

}  // namespace vidavad::filesupport::commondirs
