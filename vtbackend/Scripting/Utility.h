/// For script objects that hand the engine's values to scripts.
#pragma once

#include "vtbackend/layers/vidavad/Text.h"
#include "vtbackend/layers/vidavad/Types.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <cstdint>

namespace vtb {
class Clip;
}

namespace vts::dom::utility {

/// Throws above 2^53, where a script's numbers have gaps. Negative values are not tested.
double ConvertInt64ToDouble(std::int64_t inValue);

/// A clip without an id gets one first.
vidavad::utility::Guid GetAudioClipID(const boost::intrusive_ptr<vtb::Clip>& inClip);

/// Installed effects by their names and unique ids, compared letter by letter; empty for unknown ones. The list of
/// effects has no lock: they must be registered before scripts run.
vidavad::UTF16String GetComponentID(const vidavad::UTF16String& inName);
vidavad::UTF16String GetComponentName(const vidavad::UTF16String& inID);
bool IsComponentID(const vidavad::UTF16String& inID);

}  // namespace vts::dom::utility
