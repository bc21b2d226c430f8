#pragma once

#include "vtbackend/layers/vidavad/Types.h"

namespace vidavad::utility {

/// Text that another program left in a file without saying how, as UTF-8: bytes that are none are Windows-1252.
UTF8String ReadLegacyText(const UTF8String& inBytes);

}  // namespace vidavad::utility
