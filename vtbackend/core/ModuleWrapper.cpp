#include "vtbackend/core/ModuleWrapper.h"

#include "vtbackend/layers/vidavad/FileSupport.h"

#include <dlfcn.h>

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
    return reinterpret_cast<Function>(::dlsym(mHandle, inName.c_str()));
}

}  // namespace vtb
