/*
 * Loads the burning library and hands out its functions as one table. The first call of either
 * public function runs the whole load: a trial of the file, the load itself, then a look-up of
 * each function by name. The module is kept only when all of this succeeds, so a non-null module
 * is the one sign that the table may be used. A failure leaves a line in the trace and is
 * remembered just like a success.
 */
#include "vtbackend/IO/CD/LoadOBStorage.h"

#include "vtbackend/core/ModuleTrial.h"
#include "vtbackend/core/ModuleWrapper.h"
#include "vtbackend/layers/vidavad/Config.h"
#include "vtbackend/layers/vidavad/Debug.h"
#include "vtbackend/layers/vidavad/FileSupport.h"
#include "vtbackend/plugin/OBStorage.h"

namespace vtb {

namespace {

struct Storage {
    boost::intrusive_ptr<ModuleWrapper> module;
    ob::OBStorageFunctions functions{};
};

void TraceFailure(const vidavad::UTF8String& inText) {
    static vidavad::debug::TraceSite trace("LoadOBStorage", 5);
    if (trace.Enabled()) trace.Write(inText);
}

bool FindFunctions(const ModuleWrapper& inModule, ob::OBStorageFunctions& outFunctions) {
    bool hasAll = true;
    const auto find = [&](const char* inName, auto& outFunction) {
        // The table's member gives the type to cast to, so a signature is written down only in
        // OBStorage.h.
        outFunction = reinterpret_cast<std::remove_reference_t<decltype(outFunction)>>(inModule.GetProcAddress(inName));
        hasAll &= outFunction != nullptr;
    };
// One name serves twice: VT_FIND(Volume_Flush) asks for "OB_Volume_Flush" and fills
// outFunctions.Volume_Flush.
#define VT_FIND(name) find("OB_" #name, outFunctions.name)
    VT_FIND(GetStorageDeviceCount);
    VT_FIND(SetStorageDeviceCallback);
    VT_FIND(StorageDevice_GetDeviceProperty);
    VT_FIND(OpenStorageDevice);
    VT_FIND(StorageDevice_Close);
    VT_FIND(Storage_SetProperty);
    VT_FIND(StorageDevice_ExclusiveAccess);
    VT_FIND(StorageDevice_GetState);
    VT_FIND(StorageDevice_GetMediaProperty);
    VT_FIND(StorageDevice_SetMediaProperty);
    VT_FIND(Format_AddAudioTrackFromStream2);
    VT_FIND(Format_SetAudioTrackProperty);
    VT_FIND(Format_Close);
    VT_FIND(Format_Create);
    VT_FIND(StorageDevice_OpenFormat);
    VT_FIND(StorageDevice_TrayControl);
    VT_FIND(Volume_Flush);
    VT_FIND(Volume_Prepare);
#undef VT_FIND
    return hasAll;
}

Storage LoadOBStorageWrapped() {
    using namespace vidavad::filesupport;
    const File library(Dir::AppDir(), u"OB_Storage_w64.dll");
    Storage storage;
    boost::intrusive_ptr<ModuleWrapper> module;
    // A missing file skips the trial and is left to Load to turn down.
    if (library.Exists() && !SurvivesLoading(library.FullPath())) {
        TraceFailure("Caught exception when trying to load library");
    } else if (!ModuleWrapper::Load(library.FullPath(), module)) {
        TraceFailure("Failed to load library");
    } else if (!FindFunctions(*module, storage.functions)) {
        TraceFailure("Failed to find all necessary functions in library");
    } else {
        storage.module = module;
    }
    return storage;
}

const Storage& GetStorage() {
    // The language runs this once, even when several threads ask together; the others wait for the
    // result.
    static const Storage sStorage = LoadOBStorageWrapped();
    return sStorage;
}

}  // namespace

bool IsCDBurningAvailable() {
    return GetStorage().module != nullptr;
}

const ob::OBStorageFunctions& GetOBStorage() {
    if (!IsCDBurningAvailable())
        throw vidavad::config::lum_exception("LoadOBStorage API not functional. You can't use it.");
    return GetStorage().functions;
}

}  // namespace vtb
