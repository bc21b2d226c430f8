/// The module behind a FerroPlugin and the guarded way into it.
#pragma once

#include "vtbackend/core/ModuleWrapper.h"
#include "vtbackend/FerroHost/FerroErrorHandler.h"
#include "vtbackend/FerroHost/FerroPlugin.h"
#include "vtbackend/plugin/ferro.h"

#include <mutex>

namespace vtb {

class FerroPlugin::Impl {
public:
    /// Neither is set before Load and after Shutdown.
    struct Module {
        boost::intrusive_ptr<ModuleWrapper> library;
        ferro::FerroInterfaceFunction entryPoint = nullptr;
    };

    void SetModule(Module inModule);
    bool IsLoaded() const { return GetModule().library != nullptr; }
    /// Commands fail from now on. One that another thread is just sending may still reach the plug-in behind this one.
    void Shutdown();

    /// Sends a command and gives the plug-in's return code; GeneralError without a module, PlugInException when the
    /// plug-in threw or crashed. A missing or invalid session goes out as null.
    std::int32_t CallPlugIn(ferro::FerroInterfaceCommand inCommand, const Session& inSession,
                            void* inInterface = nullptr) const {
        return CallPlugIn(GetModule(), inCommand, inSession, inInterface);
    }
    /// The plug-in gets a pointer to just the interface in the host's object.
    template <class Interface>
    std::int32_t CallPlugIn(ferro::FerroInterfaceCommand inCommand, const Session& inSession,
                            FerroHandler<Interface>& ioHandler) const {
        return CallPlugIn(inCommand, inSession, static_cast<void*>(static_cast<Interface*>(&ioHandler)));
    }

    FerroInfo mInfo;

private:
    Module GetModule() const;
    /// The caller's copy of the module keeps the code loaded while it runs.
    std::int32_t CallPlugIn(const Module& inModule, ferro::FerroInterfaceCommand inCommand, const Session& inSession,
                            void* inInterface) const;
    std::int32_t CallPlugInMachineExceptionGuarded(ferro::FerroInterfaceFunction inEntryPoint,
                                                   ferro::FerroInterfaceCommand inCommand, void* inSessionData,
                                                   void* inInterface) const;

    mutable std::mutex mMutex;  // guards mModule: files may still be read while the host shuts down
    Module mModule;
};

}  // namespace vtb
