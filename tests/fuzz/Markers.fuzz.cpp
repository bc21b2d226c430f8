/// Markers in the chunks of WAVE and AIFF files, and in tables.
#include "fuzz/Fuzzer.h"
#include "vtbackend/core/Csv.h"
#include "vtbackend/Markers/MarkerCsv.h"
#include "vtbackend/metadata/AiffMarkers.h"
#include "vtbackend/metadata/RiffMarkers.h"

#include <fstream>
#include <iterator>

using namespace vtb;

namespace {

// An input is a table, or chunks one after the other, each behind a mark: their own sizes may be damaged.
constexpr char kMark[] = "\x01\x02";

// Chunks "AB" and "C" become 7 bytes: mark, AB, mark, C. An empty list gives an empty text.
std::string Join(const MetadataResourceList& inChunks) {
    std::string text;
    for (const MetadataResourcePtr& chunk : inChunks) {
        std::string bytes(chunk->GetSize(), '\0');
        chunk->ReadBytes(0, static_cast<std::int64_t>(bytes.size()), bytes.data());
        text += kMark + bytes;
    }
    return text;
}

// Undoes Join as long as no chunk holds the mark itself. What stands before the first mark is
// dropped, and a text without a mark gives no chunks.
MetadataResourceList Split(const std::string& inText, const vidavad::utility::Guid& inType) {
    MetadataResourceList chunks;
    for (std::size_t start = inText.find(kMark); start != inText.npos;) {
        const std::size_t end = inText.find(kMark, start + 2);
        // Without a further mark, npos as the length takes all the rest. Otherwise the 2 bytes of
        // the mark are taken off: marks at 0 and 4 enclose 2 bytes.
        const std::string bytes = inText.substr(start + 2, end == inText.npos ? end : end - start - 2);
        chunks.push_back(new MetadataResourceBuffer(inType, bytes.data(), bytes.size()));
        start = end;
    }
    return chunks;
}

}  // namespace

std::vector<std::string> fuzz::MakeSamples() {
    const std::vector<Marker::Ptr> markers = {new Marker(u"a", kMarkerType_Cue, 1000, 0, u"b"),
                                              new Marker(u"ü\t", kMarkerType_Track, 4000, 48000, u"two\nlines")};
    MetadataResourceList riff, aiff;
    InsertMarkersIntoRiffData(riff, markers, {new PlayListItem(markers[1], 3)});
    InsertMarkersIntoAiffData(aiff, markers);
    csv::Document table;
    BuildCSVDocumentFromMarkers(table, markers, vtcore::utility::kTimecode_Frames, 48000, 25);
    csv::WriteDocumentToFile(vidavad::filesupport::File(u"sample.csv"), table);
    std::ifstream file("sample.csv", std::ios::binary);
    // The row of tabs is longer than kLongestInput, so the main function reads it once as it is
    // and leaves it out of the damaging.
    return {Join(riff), Join(aiff), {std::istreambuf_iterator<char>(file), {}}, std::string(5'000'000, '\t')};
}

void fuzz::Read(const std::string& inInput, const std::u16string& inPath) {
    std::vector<Marker::Ptr> markers;
    std::vector<PlayListItem::Ptr> items;
    MetadataResourceList riff = Split(inInput, MetadataResource::GetGenericWaveMetadataResourceID());
    ExtractMarkersFromRiffData(riff, markers, items);
    // Goes back into the list it was extracted from, so that inserting has to cope with the
    // damaged chunks as well.
    InsertMarkersIntoRiffData(riff, markers, items);
    MetadataResourceList aiff = Split(inInput, MetadataResource::GetGenericAiffMetadataResourceID());
    // The markers are not emptied here between the steps, so what the chunks gave can still be in
    // the list when the table is read.
    ExtractMarkersFromAiffData(aiff, markers);
    InsertMarkersIntoAiffData(aiff, markers);
    csv::Document table;
    // Reads the file, not the string: the table parser takes a path, and both hold the same bytes.
    csv::ParseDocumentFromFile(vidavad::filesupport::File(inPath), table);
    BuildMarkersFromCSVDocument(markers, table, 48000);
}
