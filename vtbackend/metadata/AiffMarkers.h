/// Cue markers in the chunks of AIFF files: "MARK" with their places and names, "COMT" with their descriptions. They
/// are points there, and other kinds of markers have no place.
#pragma once

#include "vtbackend/Markers/Marker.h"
#include "vtbackend/metadata/ChunkBytes.h"

#include <vector>

namespace vtb {

/// Replaces the contents of outMarkers. Damaged chunks are read as far as they make sense.
void ExtractMarkersFromAiffData(const MetadataResourceList& inResources, std::vector<Marker::Ptr>& outMarkers);
/// Replaces the marker chunks among the resources; all others stay as they are.
void InsertMarkersIntoAiffData(MetadataResourceList& ioResources, const std::vector<Marker::Ptr>& inMarkers);

}  // namespace vtb
