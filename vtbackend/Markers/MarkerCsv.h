/// Markers as records of a text file, which core/Csv.h writes and reads: a header, then a line for each marker. Every
/// line names the format of its times.
#pragma once

#include "vtbackend/core/Csv.h"
#include "vtbackend/layers/vtcore/Utility.h"
#include "vtbackend/Markers/Marker.h"

#include <cstdint>
#include <vector>

namespace vtb {

/// Replaces the document's records; always true.
bool BuildCSVDocumentFromMarkers(csv::Document& outDocument, const std::vector<Marker::Ptr>& inMarkers,
                                 vtcore::utility::TimecodeFormat inFormat, std::int32_t inSampleRate,
                                 std::int32_t inFrameRate);

/// Positions come at the sample rate of the document that gets the markers. False, and no change, without any marker,
/// and when a time format is not known. Incomplete records are left out; a time that can't be read is -1.
bool BuildMarkersFromCSVDocument(std::vector<Marker::Ptr>& outMarkers, const csv::Document& inDocument,
                                 std::int32_t inSampleRate);

}  // namespace vtb
