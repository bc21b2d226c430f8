/// Finds the burning library, "OB_Storage_w64.dll" in the program's folder. It is looked for once in the life of a
/// process, at the first question, and then stays loaded. The first question belongs to the main thread.
#pragma once

#include "vtbackend/plugin/OBStorage.h"

#include <cstdint>

namespace vtb {

bool IsCDBurningAvailable();

/// Throws vidavad::config::lum_exception when burning is not available.
const ob::OBStorageFunctions& GetOBStorage();

/// False when the library doesn't tell it.
template <class T>
bool GetDeviceProperty(ob::DeviceRecord& ioDevice, std::uint32_t inID, T& outValue) {
    std::uint32_t size = 0;
    return GetOBStorage().StorageDevice_GetDeviceProperty(&ioDevice, inID, sizeof outValue, &outValue, &size, 0, 0, 0,
                                                          0) == 0;
}

}  // namespace vtb
