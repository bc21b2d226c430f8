/// A dynamic library loaded at run time.
#pragma once

#include "vtbackend/layers/vidavad/RefCounting.h"
#include "vtbackend/layers/vidavad/Types.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

namespace vtb {

/// Unloads the library with its last reference; whoever calls into the library holds one meanwhile.
class ModuleWrapper : public vidavad::utility::RefCountedObject {
public:
    using Function = void (*)();

    /// False, with outModule as it was, when the library can't be loaded.
    static bool Load(const vidavad::UTF16String& inPath, boost::intrusive_ptr<ModuleWrapper>& outModule);
    /// Null when the library exports no such function.
    Function GetProcAddress(const vidavad::UTF8String& inName) const;

private:
    explicit ModuleWrapper(void* inHandle) : mHandle(inHandle) {}
    ~ModuleWrapper() override;
    ModuleWrapper(const ModuleWrapper&) = delete;
    ModuleWrapper& operator=(const ModuleWrapper&) = delete;

    void* const mHandle;
};

}  // namespace vtb
