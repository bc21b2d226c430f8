#include "vtbackend/core/ModuleWrapper.h"

#include "vtbackend/layers/vidavad/FileSupport.h"

#include <dlfcn.h>
#include <link.h>

namespace vtb {

bool ModuleWrapper::Load(const vidavad::UTF16String& inPath, boost::intrusive_ptr<ModuleWrapper>& outModule) {
    // An empty path would give the program itself, and a zero cuts a path short.
    if (inPath.empty() || inPath.find(u'\0') != inPath.npos) return false;
    void* handle = ::dlopen(vidavad::filesupport::ToNativePath(inPath).c_str(), RTLD_NOW | RTLD_LOCAL);
    if (!handle) return false;
    outModule = new ModuleWrapper(handle);
    return true;
}

ModuleWrapper::~ModuleWrapper() {
    ::dlclose(mHandle);
}

ModuleWrapper::Function ModuleWrapper::GetProcAddress(const vidavad::UTF8String& inName) const {
    void* const function = ::dlsym(mHandle, inName.c_str());
    // The system also looks in the libraries that the module links.
    const link_map* module = nullptr;
    link_map* owner = nullptr;
    Dl_info info;
    const bool isKnown = function && ::dlinfo(mHandle, RTLD_DI_LINKMAP, &module) == 0 &&
                         ::dladdr1(function, &info, reinterpret_cast<void**>(&owner), RTLD_DL_LINKMAP) != 0;
    return isKnown && module == owner ? reinterpret_cast<Function>(function) : nullptr;
}

}  // namespace vtb
