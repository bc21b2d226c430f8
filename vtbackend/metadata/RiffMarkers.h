/// Markers and playlists in the chunks of WAVE files: "cue " with their places, the list "adtl" with their names,
/// descriptions and lengths, and "plst".
#pragma once

#include "vtbackend/Markers/PlayListItem.h"
#include "vtbackend/metadata/ChunkBytes.h"

#include <vector>

namespace vtb {

/// Replace the contents of the vectors. Damaged chunks are read as far as they make sense.
void ExtractMarkersFromRiffData(const MetadataResourceList& inResources, std::vector<Marker::Ptr>& outMarkers,
                                std::vector<PlayListItem::Ptr>& outItems);
/// Replaces the marker chunks among the resources; all others stay as they are. Cart and subclip markers, and places
/// that do not fit into 32 bits, are not written.
void InsertMarkersIntoRiffData(MetadataResourceList& ioResources, const std::vector<Marker::Ptr>& inMarkers,
                               const std::vector<PlayListItem::Ptr>& inItems);

}  // namespace vtb
