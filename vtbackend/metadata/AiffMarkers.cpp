/*
 * Converts between the MARK and COMT chunks of AIFF files and a list of cue markers. Reading sorts
 * the resources by chunk code, gathers the markers in a map by id, hangs the comments on them
 * through the same ids, and builds one Marker from each entry. Writing numbers the markers, builds
 * both chunks from that one list, and puts them behind the resources that are left over. The ids
 * join the two chunks in both directions, so markers must be read before comments.
 */
#include "vtbackend/metadata/AiffMarkers.h"

#include "vtbackend/layers/vidavad/Debug.h"
#include "vtbackend/layers/vidavad/LegacyText.h"
#include "vtbackend/layers/vidavad/Text.h"

#include <algorithm>
#include <limits>
#include <map>
#include <string>

namespace vtb {

namespace {

using vidavad::utility::ReadLegacyText;
using vidavad::utility::UTF16to8;
using vidavad::utility::UTF8to16;

// MARK: count (2), then for each marker: id (2), position (4), length of the name (1), the name, and a zero where that
// makes the count even. COMT: count (2), then for each comment: time (4), id of its marker (2), length of the text (2),
// the text, and a zero after an odd length.
constexpr std::int64_t kCountOffset = 8, kFirstEntry = 10;
// A comment may have 65534 bytes rather than 65535, since WriteComments counts the zero after an
// odd text in its length: 65535 + 1 would no longer fit into two bytes.
constexpr std::size_t kMostNameBytes = 255, kMostCommentBytes = 65534, kMostMarkers = 65535;
constexpr std::int64_t kLargestPosition = std::numeric_limits<std::uint32_t>::max();

struct RawMarkerData {
    std::uint32_t id = 0;
    std::uint32_t position = 0;
    std::string name, comment;
};

struct Chunks {
    MetadataResourcePtr markers, comments;
    MetadataResourceList others;
};

vidavad::utility::Guid GetType() {
    return MetadataResource::GetGenericAiffMetadataResourceID();
}

/// Of several chunks of one kind the last counts. Those of fewer bytes are foreign ones.
Chunks Sort(const MetadataResourceList& inResources, std::uint64_t inFewestBytes) {
    Chunks chunks;
    for (const MetadataResourcePtr& resource : inResources) {
        const bool isLongEnough = resource->GetSize() >= inFewestBytes;
        const std::string code = isLongEnough ? GetChunkCode(*resource, GetType()) : std::string();
        if (code == "MARK") {
            // A chunk that is displaced here is in no list any more, so InsertMarkersIntoAiffData
            // drops earlier duplicates from the resources.
            chunks.markers = resource;
        } else if (code == "COMT") {
            chunks.comments = resource;
        } else {
            chunks.others.push_back(resource);
        }
    }
    return chunks;
}

// Cuts at the first zero, which also removes the padding that WriteComments counts in a text's
// length. Without a zero, find gives npos and the whole text stays.
vidavad::UTF16String ReadText(const std::string& inText) {
    return UTF8to16(ReadLegacyText(inText.substr(0, inText.find('\0'))));
}

using RawMarkers = std::map<std::int16_t, RawMarkerData>;  // by id

/// False when the chunk ended before its time.
bool ReadMarkers(const MetadataResource& inChunk, RawMarkers& outMarkers) {
    const ChunkReader chunk(inChunk, std::endian::big);
    const auto count = chunk.GetNumber(kCountOffset, 2);
    if (!count) return false;
    std::int64_t entry = kFirstEntry;
    for (std::uint32_t i = 0; i < *count; ++i) {
        const auto id = chunk.GetNumber(entry, 2), position = chunk.GetNumber(entry + 2, 4);
        const auto length = chunk.GetNumber(entry + 6, 1);
        // An empty name is a text too, so it doesn't end the reading. A name implies a length,
        // which may therefore be used below.
        const auto name = length ? chunk.GetText(entry + 7, *length) : std::nullopt;
        if (!id || !position || !name) return false;
        // Of markers with the same id the last one stays. Ids are signed as keys, so 65535 becomes
        // -1 and sorts before 1.
        outMarkers[static_cast<std::int16_t>(*id)] = {*id, *position, *name, {}};
        // The length byte counts in the padding: a name of 4 bytes takes 1 + 4 + 1, one of 5 takes
        // 1 + 5, and both entries are 12 bytes long.
        entry += 7 + *length + (*length % 2 == 0);
    }
    return true;
}

void TraceDropped(const std::string& inComment) {
    static vidavad::debug::TraceSite trace("VtBackEnd::Markers::AiffMarkerSupport", 5);
    if (trace.Enabled()) trace.Write("Dropping Comment that doesn't relate to a marker: " + inComment);
}

void ReadComments(const MetadataResource& inChunk, RawMarkers& ioMarkers) {
    const ChunkReader chunk(inChunk, std::endian::big);
    const std::uint32_t count = chunk.GetNumber(kCountOffset, 2).value_or(0);
    std::int64_t entry = kFirstEntry;
    for (std::uint32_t i = 0; i < count; ++i) {
        const auto id = chunk.GetNumber(entry + 4, 2), length = chunk.GetNumber(entry + 6, 2);
        const auto text = length ? chunk.GetText(entry + 8, *length) : std::nullopt;
        if (!id || !text) return;
        const auto marker = ioMarkers.find(static_cast<std::int16_t>(*id));
        if (marker == ioMarkers.end()) {
            TraceDropped(*text);
        } else {
            marker->second.comment = *text;
        }
        entry += 8 + *length + *length % 2;
    }
}

/// A marker's id is its number among all that were given.
std::vector<RawMarkerData> MakeRawMarkers(const std::vector<Marker::Ptr>& inMarkers) {
    std::vector<RawMarkerData> markers;
    std::uint32_t number = 0;
    for (const Marker::Ptr& marker : inMarkers) {
        // Markers that are skipped below use up a number too: a cue, another kind and a cue leave
        // the ids 1 and 3. Stopping at 65535 keeps ids and the count within two bytes.
        if (++number > kMostMarkers) break;
        const std::int64_t start = marker->GetStart();
        if (marker->GetMarkerType() != kMarkerType_Cue || start < 0 || start > kLargestPosition ||
            marker->GetLength() > kLargestPosition)
            continue;
        markers.push_back({number, static_cast<std::uint32_t>(start),
                           ShortenText(UTF16to8(marker->GetName()), kMostNameBytes),
                           ShortenText(UTF16to8(marker->GetDescription(false)), kMostCommentBytes)});
    }
    return markers;
}

MetadataResourcePtr WriteMarkers(const std::vector<RawMarkerData>& inMarkers, const MetadataResourcePtr& inOld) {
    ChunkWriter chunk("MARK", std::endian::big);
    chunk.Add(static_cast<std::uint32_t>(inMarkers.size()), 2);
    for (const RawMarkerData& marker : inMarkers) {
        chunk.Add(marker.id, 2);
        chunk.Add(marker.position, 4);
        chunk.Add(static_cast<std::uint32_t>(marker.name.size()), 1);
        chunk.Add(marker.name);
        chunk.AddZeros(marker.name.size() % 2 == 0);
    }
    return chunk.Finish(GetType(), inOld);
}

MetadataResourcePtr WriteComments(const std::vector<RawMarkerData>& inMarkers, const MetadataResourcePtr& inOld) {
    // The count must leave out just the markers that the loop skips, or a reader would look for
    // entries that aren't there.
    const auto count = std::count_if(inMarkers.begin(), inMarkers.end(),
                                     [](const RawMarkerData& inMarker) { return !inMarker.comment.empty(); });
    ChunkWriter chunk("COMT", std::endian::big);
    chunk.Add(static_cast<std::uint32_t>(count), 2);
    for (const RawMarkerData& marker : inMarkers) {
        if (marker.comment.empty()) continue;
        const std::size_t pad = marker.comment.size() % 2;
        chunk.AddZeros(4);
        chunk.Add(marker.id, 2);
        chunk.Add(static_cast<std::uint32_t>(marker.comment.size() + pad), 2);
        chunk.Add(marker.comment);
        chunk.AddZeros(pad);
    }
    return chunk.Finish(GetType(), inOld);
}

}  // namespace

void ExtractMarkersFromAiffData(const MetadataResourceList& inResources, std::vector<Marker::Ptr>& outMarkers) {
    outMarkers.clear();
    const Chunks chunks = Sort(inResources, kFirstEntry + 1);  // an empty one would hide another program's
    RawMarkers markers;
    // Markers from before a break in the chunk are kept, but then no comments are read.
    if (chunks.markers && ReadMarkers(*chunks.markers, markers) && chunks.comments)
        ReadComments(*chunks.comments, markers);
    for (const auto& [id, marker] : markers)
        outMarkers.push_back(
            new Marker(ReadText(marker.name), kMarkerType_Cue, marker.position, 0, ReadText(marker.comment)));
}

void InsertMarkersIntoAiffData(MetadataResourceList& ioResources, const std::vector<Marker::Ptr>& inMarkers) {
    Chunks chunks = Sort(ioResources, 0);  // the empty ones too, which earlier saves left
    const std::vector<RawMarkerData> markers = MakeRawMarkers(inMarkers);
    // Without markers to write, both chunks disappear. Otherwise the old ones serve only to pass
    // on their place in the file.
    if (!markers.empty()) {
        chunks.others.push_back(WriteMarkers(markers, chunks.markers));
        chunks.others.push_back(WriteComments(markers, chunks.comments));
    }
    // The caller's list changes only here, so an exception while the chunks are built leaves it as
    // it was.
    ioResources.swap(chunks.others);
}

}  // namespace vtb
