/// Finds the burning library, "OB_Storage_w64.dll" in the program's folder. It is looked for once in the life of a
/// process, at the first question, and then stays loaded. The first question belongs to the main thread.
#pragma once

namespace vtb {

namespace ob {
struct OBStorageFunctions;
}

bool IsCDBurningAvailable();

/// Throws vidavad::config::lum_exception when burning is not available.
const ob::OBStorageFunctions& GetOBStorage();

}  // namespace vtb
