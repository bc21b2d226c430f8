/*
 * Turns the marker chunks of a WAVE file into Marker and PlayListItem objects and back. When
 * reading, Sort splits the resources by kind, ReadCues collects the points by id, ReadLabels adds
 * texts and lengths to them, and the play list then finds its markers by the same ids. When
 * writing, MakeRawCues numbers the markers, and the table of these numbers ties the new play list
 * to the new cues. The old marker chunks drop out because only the remaining resources and the new
 * chunks go back into the list.
 */
#include "vtbackend/metadata/RiffMarkers.h"

#include "vtbackend/layers/vidavad/LegacyText.h"
#include "vtbackend/layers/vidavad/Text.h"

#include <algorithm>
#include <iterator>
#include <limits>
#include <map>
#include <set>
#include <string>
#include <unordered_map>
#include <utility>

namespace vtb {

namespace {

using vidavad::utility::ReadLegacyText;
using vidavad::utility::UTF16to8;
using vidavad::utility::UTF8to16;

// cue : count, then for each point: id, position, "data", 0, 0, position.
// LIST: "adtl", then parts with code and size: labl and note hold id and text with a zero at the end, ltxt holds id,
//       length, purpose ("trak" or "rgn ") and four numbers of two bytes. Odd parts are filled up with a zero.
// plst: count, then for each entry: id of its marker, length, loops.
constexpr std::int64_t kCountOffset = 8, kFirstEntry = 12, kPointBytes = 24, kPlayListBytes = 12;
constexpr std::int64_t kLargestNumber = std::numeric_limits<std::uint32_t>::max();

// MakeRawCues fills this by position, so a change in the order of the fields must be made there
// too.
struct RawCueData {
    std::uint32_t id = 0;
    std::string name, note;
    std::uint32_t position = 0, length = 0;
    bool isTrack = false;

    // A cue for which this is false needs no parts in the label list: without them it reads back
    // as a plain cue with empty texts and length 0.
    bool HasLabels() const { return length || isTrack || !name.empty() || !note.empty(); }
};

struct RawPlayListData {
    std::uint32_t id, length, loops;
};

// The others keep their order, since they are handed back to the caller. playList stays null when
// there is no "plst".
struct Chunks {
    MetadataResourceList cues, labels, others;
    MetadataResourcePtr playList;
};

vidavad::utility::Guid GetType() {
    return MetadataResource::GetGenericWaveMetadataResourceID();
}

Chunks Sort(const MetadataResourceList& inResources) {
    Chunks chunks;
    for (const MetadataResourcePtr& resource : inResources) {
        const std::string code = GetChunkCode(*resource, GetType());
        if (code == "cue ") {
            chunks.cues.push_back(resource);
        } else if (code == "plst") {
            // The last "plst" wins. An earlier one is in none of the lists, so it is gone after
            // the next insertion.
            chunks.playList = resource;
        } else if (code == "LIST" && GetChunkCode(*resource, GetType(), 8) == "adtl") {
            // A "LIST" of another type, whose four characters follow the size at offset 8, goes to
            // the others and so survives a change of the markers.
            chunks.labels.push_back(resource);
        } else {
            chunks.others.push_back(resource);
        }
    }
    return chunks;
}

/// By id. Careless programs give one to several points, whose names then follow each other as the points do.
class RawCues {
public:
    using Points = std::multimap<std::uint32_t, RawCueData>;
    const Points& GetAll() const { return mPoints; }

    void Add(std::uint32_t inID, std::uint32_t inPosition) {
        // Only an exact repetition of id and place is dropped. Points (1, 100), (1, 100), (1, 500)
        // leave two entries under id 1, in the order of the file, which a multimap keeps for equal
        // keys.
        if (mKnown.emplace(inID, inPosition).second)
            mPoints.emplace(inID, RawCueData{.id = inID, .name = {}, .note = {}, .position = inPosition});
    }
    /// The point that the next label of this kind belongs to.
    RawCueData& GetNext(const std::string& inKind, std::uint32_t inID) {
        // Each kind of label counts on its own. With id 1 at 100 and at 500, the first "labl"
        // names the point at 100 and the second the one at 500; a third would overwrite the
        // second, because the last point is never passed. The first "note" starts at 100 again.
        const auto [first, end] = mPoints.equal_range(inID);
        if (first == end) return mUnknown;
        const auto [next, isFirst] = mNext.try_emplace({inKind, inID}, first);
        if (!isFirst && std::next(next->second) != end) ++next->second;
        return next->second->second;
    }

private:
    Points mPoints;
    std::set<std::pair<std::uint32_t, std::uint32_t>> mKnown;
    // The iterators stay valid when more points are added, but in a copy of this object they would
    // still lead into the original. The object is therefore handed on by reference.
    std::map<std::pair<std::string, std::uint32_t>, Points::iterator> mNext;
    // Takes the labels whose id has no point. It is not part of GetAll, so they never become
    // markers.
    RawCueData mUnknown;
};

/// False when the chunk ended before its time.
bool ReadCues(const MetadataResource& inChunk, RawCues& ioCues) {
    const ChunkReader chunk(inChunk, std::endian::little);
    const auto count = chunk.GetNumber(kCountOffset, 4);
    if (!count) return false;
    // The count comes from the file and may be far too large; the loop ends at the first number
    // that is not there. Points added before that stay in ioCues.
    for (std::int64_t i = 0; i < *count; ++i) {
        const std::int64_t point = kFirstEntry + i * kPointBytes;
        // The place is the last of the six fields, at offset 20, and not the one behind the id.
        // For the third point, i is 2, the point begins at 12 + 2 * 24 = 60 and its place is read
        // at 80.
        const auto id = chunk.GetNumber(point, 4), position = chunk.GetNumber(point + 20, 4);
        if (!id || !position) return false;
        ioCues.Add(*id, *position);
    }
    return true;
}

/// One part of a label list, behind its size; false when it is cut short.
bool ReadLabel(const ChunkReader& inChunk, const std::string& inCode, std::int64_t inPart, std::uint32_t inSize,
               RawCues& ioCues) {
    const auto id = inChunk.GetNumber(inPart, 4);
    if (!id) return false;
    if (inCode == "ltxt" && inSize >= 8) {
        RawCueData& cue = ioCues.GetNext(inCode, *id);
        const auto length = inChunk.GetNumber(inPart + 4, 4);
        // Stored before the purpose is read, so a part that is cut off in between still gives its
        // length.
        if (length) cue.length = *length;
        const auto purpose = inChunk.GetText(inPart + 8, 4);
        if (!purpose) return false;
        // Once a cue is a track, a later "ltxt" with another purpose does not undo it.
        cue.isTrack |= *purpose == "trak";
    } else if ((inCode == "labl" || inCode == "note") && inSize > 4) {
        // The size counts the id as well, so a part of size 10 has 6 bytes of text. The text ends
        // at its first zero, or with the part when it has none.
        const auto text = inChunk.GetText(inPart + 4, std::int64_t(inSize) - 4);
        if (!text) return false;
        RawCueData& cue = ioCues.GetNext(inCode, *id);
        (inCode == "labl" ? cue.name : cue.note) = text->substr(0, text->find('\0'));
    }
    return true;
}

/// Behind one that is odd. Careless programs leave out the byte that fills it up.
bool IsLabel(const ChunkReader& inChunk, std::int64_t inPart) {
    // Behind the end of the chunk there is no text, and an empty optional equals none of the three
    // codes, so the answer is false.
    const auto code = inChunk.GetText(inPart, 4);
    return code == "labl" || code == "note" || code == "ltxt";
}

void ReadLabels(const MetadataResource& inList, RawCues& ioCues) {
    const ChunkReader chunk(inList, std::endian::little);
    // The size leaves out code and size themselves, hence the 8. A list that declares 100 bytes
    // would end at 108, but if the resource holds only 90, reading ends at 90.
    const std::int64_t declared = std::int64_t(chunk.GetNumber(4, 4).value_or(0)) + 8;
    const std::int64_t end = std::min(declared, static_cast<std::int64_t>(inList.GetSize()));
    // Code, size and id take 12 bytes; what is left must be longer than that to be looked at.
    for (std::int64_t part = kFirstEntry; part + 12 < end;) {
        const auto code = chunk.GetText(part, 4);
        const auto size = chunk.GetNumber(part + 4, 4);
        // A part that is cut short ends this list only. What earlier parts gave the cues is kept.
        if (!code || !size || !ReadLabel(chunk, *code, part + 8, *size, ioCues)) return;
        part += 8 + std::int64_t(*size);
        // A part at 12 with size 7 ends at 27. If a known code begins there, the filling byte was
        // left out and reading goes on at 27, otherwise at 28.
        if (*size % 2 == 1 && !IsLabel(chunk, part)) ++part;
    }
}

std::vector<RawPlayListData> ReadPlayList(const MetadataResource& inChunk) {
    const ChunkReader chunk(inChunk, std::endian::little);
    std::vector<RawPlayListData> entries;
    const std::int64_t count = chunk.GetNumber(kCountOffset, 4).value_or(0);
    for (std::int64_t i = 0; i < count; ++i) {
        const std::int64_t entry = kFirstEntry + i * kPlayListBytes;
        const auto id = chunk.GetNumber(entry, 4), length = chunk.GetNumber(entry + 4, 4);
        const auto loops = chunk.GetNumber(entry + 8, 4);
        // Entries in front of the damaged one are still returned.
        if (!id || !length || !loops) break;
        entries.push_back({*id, *length, *loops});
    }
    return entries;
}

/// A marker's id is its number among all that were given.
std::vector<RawCueData> MakeRawCues(const std::vector<Marker::Ptr>& inMarkers,
                                    std::unordered_map<const Marker*, std::uint32_t>& outIDs) {
    std::vector<RawCueData> cues;
    std::uint32_t number = 0;
    for (const Marker::Ptr& marker : inMarkers) {
        // Counted before the check below, so markers that are left out use up a number too: cue,
        // cart, cue gives the ids 1 and 3.
        ++number;
        const MarkerType type = marker->GetMarkerType();
        const std::int64_t start = marker->GetStart(), length = std::max<std::int64_t>(0, marker->GetLength());
        if (type == kMarkerType_Cart || type == kMarkerType_Subclip || start < 0 || start > kLargestNumber ||
            length > kLargestNumber)
            continue;
        cues.push_back({number, UTF16to8(marker->GetName()), UTF16to8(marker->GetDescription(false)),
                        static_cast<std::uint32_t>(start), static_cast<std::uint32_t>(length),
                        type == kMarkerType_Track});
        // Only markers that are written get an entry, which is how the play list later knows which
        // of them it may refer to. The keys are plain pointers and hold only while the caller's
        // markers live.
        outIDs.emplace(marker.get(), number);
    }
    return cues;
}

// Each point takes 4 + 4 + 4 + 8 + 4 = 24 bytes, which must stay equal to kPointBytes. The place
// is written twice; ReadCues takes the second.
MetadataResourcePtr WriteCues(const std::vector<RawCueData>& inCues, const MetadataResourceList& inOld) {
    ChunkWriter chunk("cue ", std::endian::little);
    chunk.Add(static_cast<std::uint32_t>(inCues.size()), 4);
    for (const RawCueData& cue : inCues) {
        chunk.Add(cue.id, 4);
        chunk.Add(cue.position, 4);
        chunk.Add("data");
        chunk.AddZeros(8);
        chunk.Add(cue.position, 4);
    }
    return chunk.Finish(GetType(), inOld.empty() ? nullptr : inOld.front());
}

void AddText(ChunkWriter& ioChunk, const char* inCode, std::uint32_t inID, const std::string& inText) {
    const std::size_t size = inText.size() + 1;
    ioChunk.Add(inCode);
    ioChunk.Add(static_cast<std::uint32_t>(4 + size), 4);
    ioChunk.Add(inID, 4);
    ioChunk.Add(inText);
    // One zero ends the text and another fills up an odd part without being counted in its size.
    // "Intro" gives size 10 and one zero, "Verse1" gives size 11 and two.
    ioChunk.AddZeros(1 + size % 2);
}

// A cue with any label gets all three parts, even with empty texts. When no cue has one, the list
// is still written, with nothing behind "adtl".
MetadataResourcePtr WriteLabels(const std::vector<RawCueData>& inCues, const MetadataResourceList& inOld) {
    std::vector<RawCueData> cues;
    std::copy_if(inCues.begin(), inCues.end(), std::back_inserter(cues),
                 [](const RawCueData& inCue) { return inCue.HasLabels(); });
    ChunkWriter chunk("LIST", std::endian::little);
    chunk.Add("adtl");
    for (const RawCueData& cue : cues) AddText(chunk, "labl", cue.id, cue.name);
    for (const RawCueData& cue : cues) AddText(chunk, "note", cue.id, cue.note);
    for (const RawCueData& cue : cues) {
        chunk.Add("ltxt");
        // The size of what follows: id, length and purpose of 4 bytes each, and 8 zeros.
        chunk.Add(20, 4);
        chunk.Add(cue.id, 4);
        chunk.Add(cue.length, 4);
        chunk.Add(cue.isTrack ? "trak" : "rgn ");
        chunk.AddZeros(8);
    }
    return chunk.Finish(GetType(), inOld.empty() ? nullptr : inOld.front());
}

MetadataResourcePtr WritePlayList(const std::vector<RawPlayListData>& inEntries, const MetadataResourcePtr& inOld) {
    ChunkWriter chunk("plst", std::endian::little);
    chunk.Add(static_cast<std::uint32_t>(inEntries.size()), 4);
    for (const RawPlayListData& entry : inEntries) {
        for (const std::uint32_t number : {entry.id, entry.length, entry.loops}) chunk.Add(number, 4);
    }
    return chunk.Finish(GetType(), inOld);
}

}  // namespace

void ExtractMarkersFromRiffData(const MetadataResourceList& inResources, std::vector<Marker::Ptr>& outMarkers,
                                std::vector<PlayListItem::Ptr>& outItems) {
    outMarkers.clear();
    outItems.clear();
    const Chunks chunks = Sort(inResources);
    RawCues cues;
    const bool isWhole = std::all_of(chunks.cues.begin(), chunks.cues.end(),
                                     [&](const MetadataResourcePtr& inChunk) { return ReadCues(*inChunk, cues); });
    // Labels of a repeated id are dealt out by the order of the points, so with points missing
    // they could land on the wrong one. The markers read so far then keep their places, but have
    // no texts and length 0.
    if (isWhole) {
        for (const MetadataResourcePtr& list : chunks.labels) ReadLabels(*list, cues);
    }
    std::unordered_map<std::uint32_t, Marker::Ptr> markers;
    for (const auto& [id, cue] : cues.GetAll()) {
        outMarkers.push_back(new Marker(UTF8to16(ReadLegacyText(cue.name)),
                                        cue.isTrack ? kMarkerType_Track : kMarkerType_Cue, cue.position, cue.length,
                                        UTF8to16(ReadLegacyText(cue.note))));
        // For a repeated id the first point stays, so play list entries refer to that one. The
        // markers come out ordered by id, not by place.
        markers.emplace(id, outMarkers.back());
    }
    if (markers.empty() || !chunks.playList) return;
    for (const RawPlayListData& entry : ReadPlayList(*chunks.playList)) {
        const auto marker = markers.find(entry.id);
        // The length in the entry is not used; the marker has its own. Entries with an unknown id
        // are skipped.
        if (marker != markers.end()) outItems.push_back(new PlayListItem(marker->second, entry.loops));
    }
}

void InsertMarkersIntoRiffData(MetadataResourceList& ioResources, const std::vector<Marker::Ptr>& inMarkers,
                               const std::vector<PlayListItem::Ptr>& inItems) {
    Chunks chunks = Sort(ioResources);
    std::unordered_map<const Marker*, std::uint32_t> ids;
    const std::vector<RawCueData> cues = MakeRawCues(inMarkers, ids);
    // Without a marker to write, no new chunks are made and the old cues and labels disappear.
    if (!cues.empty()) {
        chunks.others.push_back(WriteCues(cues, chunks.cues));
        chunks.others.push_back(WriteLabels(cues, chunks.labels));
    }
    std::vector<RawPlayListData> entries;
    for (const PlayListItem::Ptr& item : inItems) {
        const auto id = ids.find(item->GetMarker().get());
        if (id == ids.end()) continue;
        // The cast loses nothing: a marker in ids has passed the check of its length in
        // MakeRawCues.
        const auto length = static_cast<std::uint32_t>(std::max<std::int64_t>(0, item->GetMarker()->GetLength()));
        entries.push_back({id->second, length, item->GetNumLoops()});
    }
    if (!entries.empty()) chunks.others.push_back(WritePlayList(entries, chunks.playList));
    // The caller's list is exchanged only here, when the new chunks are complete. They stand
    // behind the other resources.
    ioResources.swap(chunks.others);
}

}  // namespace vtb
