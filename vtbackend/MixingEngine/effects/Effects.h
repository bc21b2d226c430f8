#pragma once

#include "vtbackend/layers/vidavad/Types.h"

namespace lumaudiofilterhost {
class PresetData;
}

/// Effects of another maker that have a second id: racks and documents saved with the old ones load those that
/// applications register under the new ones.
namespace vtb::effects {

/// The new id for a saved one, or the id itself.
vidavad::UTF16String GetMappedPartnerFilterID(const vidavad::UTF16String& inID);
bool IsBuildInThirdPartyEffect(const vidavad::UTF16String& inID);
/// Rewrites the chunk of a plug-in into the form that the new effect reads.
void ConvertPresetDataForMappedPartner(lumaudiofilterhost::PresetData& ioPreset);

}  // namespace vtb::effects
