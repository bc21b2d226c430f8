#pragma once

#include "vtbackend/layers/vidavad/Types.h"

namespace lumaudiofilterhost {
class PresetData;
}

/// Effects of another maker that were once separate plug-ins and are built in now: racks and documents saved with the
/// old ids load the built-in ones.
namespace vtb::effects {

/// The built-in id for a saved one, or the id itself.
vidavad::UTF16String GetMappedPartnerFilterID(const vidavad::UTF16String& inID);
bool IsBuildInThirdPartyEffect(const vidavad::UTF16String& inID);
/// Rewrites the chunk of a plug-in into the form that the built-in effect reads.
void ConvertPresetDataForMappedPartner(lumaudiofilterhost::PresetData& ioPreset);

}  // namespace vtb::effects
