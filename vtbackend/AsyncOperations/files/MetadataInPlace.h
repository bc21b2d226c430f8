/// Metadata for a file that stays in its place, while documents may read their audio from it.
#pragma once

#include "vtbackend/layers/vidavad/Types.h"

#include <cstdint>
#include <shared_mutex>

namespace vtb {

class XmpMetadata;

/// The audio does not change, so an overview that was good before is good afterwards.
bool WriteMetadataInPlace(const XmpMetadata& inMetadata, const vidavad::UTF16String& inPath, std::uint32_t inHandlerID);

/// Held alone while a file is let go for such a write, for documents read silence from it then. Whoever writes what he
/// reads over a person's file shares it for each piece.
std::shared_mutex& GetQuietFilesMutex();

}  // namespace vtb
