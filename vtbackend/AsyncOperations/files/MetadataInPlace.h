/// Metadata for a file that stays in its place, while documents may read their audio from it.
#pragma once

#include "vtbackend/layers/vidavad/Types.h"

#include <cstdint>

namespace vtb {

class XmpMetadata;

/// The audio neither changes nor moves: documents go on reading, and an overview that was good before is good
/// afterwards.
bool WriteMetadataInPlace(const XmpMetadata& inMetadata, const vidavad::UTF16String& inPath, std::uint32_t inHandlerID);

}  // namespace vtb
