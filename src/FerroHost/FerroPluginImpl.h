/// The module behind a FerroPlugin and the guarded way into it.
#pragma once

#include "core/ModuleWrapper.h"
#include "FerroHost/FerroPlugin.h"
#include "plugin/ferro.h"

#include <type_traits>

namespace vtb {

class FerroPlugin::Impl {
public:
    bool IsLoaded() const { return mModule && mEntryPoint; }

    /// Sends a command and gives the plug-in's return code; GeneralError without a module, PlugInException when the
    /// plug-in threw or crashed. A missing or invalid session goes out as null.
    std::int32_t CallPlugIn(ferro::FerroInterfaceCommand inCommand, const Session& inSession,
                            void* inInterface = nullptr) const;
    /// For commands with an interface. Callers name its type, so that the plug-in gets a pointer to just that part of
    /// the host's object.
    template <class Interface>
    std::int32_t CallPlugIn(ferro::FerroInterfaceCommand inCommand, const Session& inSession,
                            std::type_identity_t<Interface>& inInterface) const {
        return CallPlugIn(inCommand, inSession, static_cast<void*>(&inInterface));
    }

    boost::intrusive_ptr<ModuleWrapper> mModule;  // null before Load and after Shutdown, as the entry point
    ferro::FerroInterfaceFunction mEntryPoint = nullptr;
    FerroInfo mInfo;

private:
    std::int32_t CallPlugInMachineExceptionGuarded(ferro::FerroInterfaceCommand inCommand, void* inSessionData,
                                                   void* inInterface) const;
};

}  // namespace vtb
