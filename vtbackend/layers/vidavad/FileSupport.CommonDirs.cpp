// The folders that a program has for its files.
#include "vtbackend/layers/vidavad/FileSupport.Internal.h"
#include "vtbackend/layers/vidavad/LibraryFiles.h"
#include "vtbackend/layers/vidavad/ProcessWide.h"

#include <pwd.h>
#include <unistd.h>
#include <cerrno>
#include <cstdlib>
#include <mutex>

namespace vidavad::filesupport::commondirs {

namespace {

struct Overrides {
    std::mutex lock;
    Dir folders[kResourcesDir + 1];
};

Dir ProgramDir() {
    UTF8String path(4096, '\0');
    const auto length = ::readlink("/proc/self/exe", path.data(), path.size());
    if (length < 0) Fail("cannot find the program's folder", errno);
    path.resize(static_cast<std::size_t>(length));
    return File(FromNativePath(path)).Parent();
}

Dir HomeCacheDir() {
    const char* cache = std::getenv("XDG_CACHE_HOME");
    if (cache && cache[0] == '/') return Dir(FromNativePath(cache));
    const char* home = std::getenv("HOME");
    if (!home || !*home) {
        const passwd* user = ::getpwuid(::getuid());
        home = user ? user->pw_dir : "/tmp";
    }
    return Dir(Dir(FromNativePath(home)), u".cache");
}

}  // namespace

Dir Get(Kind inKind) {
    {
        auto& overrides = utility::TheOne<Overrides>();
        std::lock_guard lock(overrides.lock);
        if (!overrides.folders[inKind].FullPath().empty()) return overrides.folders[inKind];
    }
    switch (inKind) {
        case kAppDir:
            return ProgramDir();
        case kUserCacheDir:
            return HomeCacheDir();
        case kPluginsDir:
            return BesideProgramOrLibrary(kPluginsFolder);
        case kResourcesDir:
            return BesideProgramOrLibrary(u"Resources");
    }
    return {};
}

void Set(Kind inKind, const Dir& inFolder) {
    auto& overrides = utility::TheOne<Overrides>();
    std::lock_guard lock(overrides.lock);
    overrides.folders[inKind] = inFolder;
}

Dir UserCacheDir() {
    return Get(kUserCacheDir);
}
Dir PluginsDir() {
    return Get(kPluginsDir);
}
Dir ResourcesDir() {
    return Get(kResourcesDir);
}

}  // namespace vidavad::filesupport::commondirs
