/*
 * Loads a format plug-in from its module, asks it what it is, starts it, and sends it commands
 * along one guarded path. A command goes from CallPlugIn through CallPlugInMachineExceptionGuarded
 * to EntryPointCall, which runs the entry point; exceptions and crashes become return codes on the
 * way back. The module and its entry point are shared between threads, so they are swapped or
 * copied under mMutex and used after it is released. GetInfo must come first, then Startup;
 * Shutdown is sent at most once, when the module is taken away.
 */
#include "vtbackend/FerroHost/FerroPlugin.h"

#include "vtbackend/core/ModuleTrial.h"
#include "vtbackend/FerroHost/FerroGetFerroInfoHandler.h"
#include "vtbackend/FerroHost/FerroPluginImpl.h"
#include "vtbackend/FerroHost/FerroSessionState.h"
#include "vtbackend/layers/vidavad/Config.h"
#include "vtbackend/layers/vidavad/Debug.h"
#include "vtbackend/layers/vidavad/FileSupport.h"
#include "vtbackend/metadata/XmpMetadata.h"

#include <boost/date_time/posix_time/posix_time.hpp>

#include <cxxabi.h>
#include <dlfcn.h>
#include <atomic>
#include <cstdlib>
#include <optional>

using namespace vidavad;
using namespace ferro;

namespace vtb {

namespace {

/// Stands in the trace for an exception that is no std::exception.
constexpr std::int32_t kForeignExceptionCode = -529697949;

/// One call of an entry point. Nothing in it is destroyed when a crash cuts the call short.
struct EntryPointCall {
    FerroInterfaceFunction entryPoint;
    FerroInterfaceCommand command;
    void* sessionData;
    void* interface;
    // Holds the failure from the start: when the entry point throws, the assignment never happens
    // and this value is what the caller gets.
    std::int32_t result = kFerroInterfaceReturnCode_PlugInException;
    // Set only by a std::exception, so that one with an empty text still differs from none.
    std::optional<UTF8String> thrownText = {};

    // A plain function with a void pointer, the form in which CallGuardingMachineFaults takes its
    // work.
    static void Run(void* ioCall) { static_cast<EntryPointCall*>(ioCall)->CallPlugInExceptionGuarded(); }
    void CallPlugInExceptionGuarded() {
        try {
            result = entryPoint(command, sessionData, interface);
        } catch (const std::exception& exception) {
            // Only std::exception ends here. Anything else, such as a thrown int, goes on to the
            // catch clauses of CallPlugInMachineExceptionGuarded.
            thrownText = exception.what();
        }
    }
};

/// A program may end without Terminate, as after an error, and lets go of its files even later. By then the static
/// objects of the plug-ins are gone.
std::atomic<bool> sAreStaticObjectsEnding{false};

/// The system goes through such calls from the last one to the first, and through static objects with them: this one
/// comes before those that exist by now.
void EndCallsBeforeStaticObjects() {
    // Registered again for each plug-in that starts. A single call from the first load would run
    // too late for a second plug-in: its static objects are newer and would go before the flag is
    // set.
    std::atexit([] { sAreStaticObjectsEnding = true; });
}

// One direction is enough: a plug-in that only imports or only exports is usable.
bool IsUsable(const FerroInfo& inInfo) {
    return !inInfo.id.IsNull() && (!inInfo.importFileTypes.empty() || !inInfo.exportFileTypes.empty());
}

}  // namespace

void FerroPlugin::Impl::SetModule(Module inModule) {
    std::lock_guard lock(mMutex);
    mModule = std::move(inModule);
}

FerroPlugin::Impl::Module FerroPlugin::Impl::GetModule() const {
    std::lock_guard lock(mMutex);
    return mModule;
}

void FerroPlugin::Impl::Shutdown() {
    Module module;
    {
        std::lock_guard lock(mMutex);
        // Taking the module out under the lock lets just one caller have it. A second Shutdown, or
        // the destructor after it, swaps out an empty one, and CallPlugIn then sends nothing.
        std::swap(module, mModule);
    }
    // Sent without the lock, so that GetModule does not wait for the plug-in to finish. The local
    // module lives until the command has returned.
    CallPlugIn(module, kFerroInterfaceCommand_Shutdown, {}, nullptr);
}

std::int32_t FerroPlugin::Impl::CallPlugIn(const Module& inModule, FerroInterfaceCommand inCommand,
                                           const Session& inSession, void* inInterface) const {
    static debug::TraceSite trace("FerroPlugin", 5);
    // Comes before the session is touched. A module that was shut down and a program that is
    // ending look alike to the caller: a general error without a call.
    if (!inModule.library || sAreStaticObjectsEnding) return kFerroInterfaceReturnCode_GeneralError;

    void* const sessionData = inSession ? inSession->GetSessionData() : nullptr;
    const std::int32_t result =
        CallPlugInMachineExceptionGuarded(inModule.entryPoint, inCommand, sessionData, inInterface);
    if (result == kFerroInterfaceReturnCode_PlugInException && trace.Enabled())
        trace.Write("Caught Ferro Plug-In Exception when calling command: " + std::to_string(inCommand));
    return result;
}

std::int32_t FerroPlugin::Impl::CallPlugInMachineExceptionGuarded(FerroInterfaceFunction inEntryPoint,
                                                                  FerroInterfaceCommand inCommand, void* inSessionData,
                                                                  void* inInterface) const {
    static debug::TraceSite thrownTrace("FerroPlugin", 5), machineTrace("FerroPlugin", 5);
    EntryPointCall call{inEntryPoint, inCommand, inSessionData, inInterface};
    std::int32_t faultCode = 0;
    bool returned = false;
    try {
        returned = utility::exceptions::CallGuardingMachineFaults(&EntryPointCall::Run, &call, faultCode);
    } catch (abi::__forced_unwind&) {
        // Swallowing this would make the runtime end the whole process, so it has to be caught
        // ahead of the catch-all.
        throw;  // the thread is being ended, which must not be stopped
    } catch (...) {
        faultCode = kForeignExceptionCode;
    }
    if (!returned && machineTrace.Enabled())
        machineTrace.Write("An unknown exception was caught (Code " + std::to_string(faultCode) + ").");
    if (call.thrownText && thrownTrace.Enabled())
        thrownTrace.Write("An unknown exception was caught from \"" + utility::UTF16to8(mInfo.name) + "\"\n" +
                          *call.thrownText);
    // After a std::exception the call did return, and call.result still has its initial failure;
    // after a crash or a foreign exception it did not, and the code is given here.
    return returned ? call.result : kFerroInterfaceReturnCode_PlugInException;
}

FerroPlugin::ExtendedExportSettingsInfo::ExtendedExportSettingsInfo()
    : xmpHandlerId(XmpMetadata::XmpHandlerIdUnknown()) {}

UTF16String FerroPlugin::GetModificationTime(const UTF16String& inModulePath) {
    const filesupport::File file(inModulePath);
    // An empty text stands for a missing file.
    if (!file.Exists()) return {};
    return utility::AsciiToUTF16(boost::posix_time::to_simple_string(file.Modified()));
}

boost::intrusive_ptr<FerroPlugin> FerroPlugin::Load(const UTF16String& inModulePath, UTF8String* outReason) {
    const auto refuse = [&](const char* inReason) {
        if (outReason) *outReason = inReason;
        return boost::intrusive_ptr<FerroPlugin>();
    };
    boost::intrusive_ptr<ModuleWrapper> module;
    // Start-up code of a module runs while it is being loaded, before there is an entry point that
    // CallPlugIn could guard. So this is asked first.
    if (!SurvivesLoading(inModulePath)) return refuse("its start-up code crashes");
    if (!ModuleWrapper::Load(inModulePath, module) || !module) {
        // Asked once and kept, since dlerror forgets its message when it has delivered it; a
        // second call would give null.
        const char* const reason = ::dlerror();
        return refuse(reason ? reason : "it cannot be loaded");
    }
    const auto entryPoint = reinterpret_cast<FerroInterfaceFunction>(module->GetProcAddress(kFerroInterfaceName));
    if (!entryPoint) return refuse("it has no entry point");

    // From here on the plug-in is told to shut down, also when it is refused: the release does it.
    boost::intrusive_ptr plugIn(new FerroPlugin);
    Impl& impl = *plugIn->mImpl;
    impl.SetModule({std::move(module), entryPoint});

    FerroInfo info;
    // Title and time come from the file and not from the plug-in, which adds the rest through the
    // handler.
    info.fileTitle = filesupport::File(inModulePath).GetTitle();
    info.modificationTime = GetModificationTime(inModulePath);
    FerroGetFerroInfoHandler handler(info);
    const std::int32_t result =
        impl.CallPlugIn(kFerroInterfaceCommand_GetInfo, {}, static_cast<FerroGetFerroInfoInterface*>(&handler));
    if (result != kFerroInterfaceReturnCode_Success) return refuse("it does not say what it is");
    if (!IsUsable(info)) return refuse("it has no id or no file types");
    // Kept before the version check and Startup, so that a trace of an exception in Startup can
    // name the plug-in. During GetInfo the name is still empty.
    impl.mInfo = std::move(info);

    if (handler.GetFirstVersionNumber() != kFerroInterfaceVersion_First)
        return refuse("it is made for another version of the interface");
    if (impl.CallPlugIn(kFerroInterfaceCommand_Startup, {}) != kFerroInterfaceReturnCode_Success)
        return refuse("it does not start");
    // Only now, after loading and Startup, so that static objects made in either are older than
    // the exit call and outlast it.
    EndCallsBeforeStaticObjects();
    return plugIn;
}

UTF16String FerroPlugin::GetReturnCodeText(std::int32_t inCode) {
    static constexpr struct {
        std::int32_t code;
        const char* text;
    } kTexts[] = {
        {kFerroInterfaceReturnCode_Success, "$$$/VtBackEnd/FerroPlugIn/kFerroInterfaceReturnCode_Success=No Error"},
        {kFerroInterfaceReturnCode_GeneralError,
         "$$$/VtBackEnd/FerroPlugIn/kFerroInterfaceReturnCode_GeneralError=General FERRO Error"},
        {kFerroInterfaceReturnCode_UnknownCommand,
         "$$$/VtBackEnd/FerroPlugIn/kFerroInterfaceReturnCode_UnknownCommand=The plug-in does not know about the given "
         "command"},
        {kFerroInterfaceReturnCode_UnsupportedCommand,
         "$$$/VtBackEnd/FerroPlugIn/kFerroInterfaceReturnCode_UnsupportedCommand=The plug-in does not support the "
         "given command"},
        {kFerroInterfaceReturnCode_CorruptOrUnsupported,
         "$$$/VtBackEnd/FerroPlugIn/kFerroInterfaceReturnCode_CorruptOrUnsupported=The file is either corrupt or using "
         "an unsupported format"},
        {kFerroInterfaceReturnCode_NoSuchItem,
         "$$$/VtBackEnd/FerroPlugIn/kFerroInterfaceReturnCode_NoSuchItem=A request was given for an unknown item"},
        {kFerroInterfaceReturnCode_ParameterOutOfRange,
         "$$$/VtBackEnd/FerroPlugIn/kFerroInterfaceReturnCode_ParameterOutOfRange=A size or other parameter is beyond "
         "a valid range"},
        {kFerroInterfaceReturnCode_PlugInException,
         "$$$/VtBackEnd/FerroPlugIn/kFerroInterfaceReturnCode_PlugInException=The plug-in generated an exception"},
    };
    // A code that is not in the table falls through to the general text. The part before the
    // equals sign is a key: for -7 the user reads only "The plug-in generated an exception".
    for (const auto& [code, text] : kTexts)
        if (code == inCode) return ZString(text);
    return ZString("$$$/VtBackEnd/FerroPlugIn/Unknown=Unknown FERRO plug-in error");
}

FerroPlugin::FerroPlugin() : mImpl(std::make_unique<Impl>()) {}

FerroPlugin::~FerroPlugin() {
    // Reaches refused plug-ins as well, because Load drops its last reference on the way out.
    Shutdown();
}

void FerroPlugin::Shutdown() {
    mImpl->Shutdown();
}

const FerroInfo& FerroPlugin::GetInfo() const {
    return mImpl->mInfo;
}

}  // namespace vtb
