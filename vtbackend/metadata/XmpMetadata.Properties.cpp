/*
 * Reads and writes the properties of one packet: texts, numbers, the recorder's track list,
 * identity and project path, and beside them the image record. Most accessors build a path from
 * schema and property name and hand it to lummetadata together with GetXMPMetaRef(), while
 * identity and project path go to mImpl->meta directly. Text is UTF-16 for callers and UTF-8 in
 * the packet. Plain setters send no signal, but the title padding, the broadcast time and date,
 * and the setting or deleting of arbitrary items end with SendMetadataChanged. Images live in
 * mImpl->albumArts, outside the packet, and have a signal of their own.
 */
#include "vtbackend/layers/vidavad/Text.h"
#include "vtbackend/layers/xmp/Namespaces.h"
#include "vtbackend/metadata/CreatorAtom.h"
#include "vtbackend/metadata/CreatorNamespace.h"
#include "vtbackend/metadata/XmpMetadataImpl.h"

#include <algorithm>
#include <ctime>
#include <functional>
#include <stdexcept>

namespace vtb {

namespace {

using vidavad::UTF16String;
using vidavad::utility::UTF16to8;
using vidavad::utility::UTF8to16;

// outID is written only when the property exists, so after false the caller still has its old
// value.
bool GetIdentity(const TXMPMeta& inMeta, const char* inProperty, XmpMetadata::ByteString& outID) {
    std::string id;
    if (!inMeta.GetProperty(xmp::ns::kMediaManagement, inProperty, &id)) return false;
    outID.assign(id.begin(), id.end());
    return true;
}

// windowsAtom is a structure and the path names a field in it. Getter and setter both take the
// path from here and so can't drift apart.
std::string GetProjectPathField() {
    return TXMPMeta::ComposeStructFieldPath("windowsAtom", kCreatorAtomNamespace, "uncProjectPath");
}

// Copies the bytes, so the record doesn't depend on the life of inAlbumArt.imageData. That pointer
// is used unchecked: SetAlbumArt asks IsValid first. A type above 2 is stored as 0, which
// GetAlbumArt later answers without an image.
TXMPAlbumArt MakeRecord(const AlbumArt& inAlbumArt) {
    const auto* const bytes = static_cast<const std::uint8_t*>(inAlbumArt.imageData->GetData());
    TXMPAlbumArt record;
    record.format = inAlbumArt.type <= 2 ? static_cast<std::uint8_t>(inAlbumArt.type) : 0;
    record.description = inAlbumArt.description;
    record.image.assign(bytes, bytes + inAlbumArt.imageData->GetSize());
    return record;
}

}  // namespace

// The result of GetValue is dropped; the converted text alone decides, so a property that is there
// but empty counts as missing.
bool XmpMetadata::GetText(Schema inSchema, const char* inProperty, UTF16String& outText) const {
    std::string text;
    lummetadata::GetValue(GetXMPMetaRef(), CreatePathFromPropertyName(inSchema, inProperty), text);
    outText = UTF8to16(text);
    return !outText.empty();
}

void XmpMetadata::SetText(Schema inSchema, const char* inProperty, const UTF16String& inText) {
    lummetadata::SetValue(GetXMPMetaRef(), CreatePathFromPropertyName(inSchema, inProperty), UTF16to8(inText));
}

bool XmpMetadata::GetTrackNumber(std::uint32_t& outNumber) const {
    std::int32_t number = 0;
    const bool isFound =
        lummetadata::GetValue(GetXMPMetaRef(), CreatePathFromPropertyName(kDynamicMedia, "trackNumber"), number);
    outNumber = static_cast<std::uint32_t>(number);
    return isFound;
}

// The packet gets a signed number and GetTrackNumber casts it back: 4294967295 is handed over as
// -1 and returns as 4294967295.
void XmpMetadata::SetTrackNumber(std::uint32_t inNumber) {
    lummetadata::SetValue(GetXMPMetaRef(), CreatePathFromPropertyName(kDynamicMedia, "trackNumber"),
                          static_cast<std::int32_t>(inNumber));
}

bool XmpMetadata::GetPartOfCompilation(bool& outIsPart) const {
    // Reset first, or a missing property could leave the caller's old value standing.
    outIsPart = false;
    return lummetadata::GetValue(GetXMPMetaRef(), CreatePathFromPropertyName(kDynamicMedia, "partOfCompilation"),
                                 outIsPart);
}

void XmpMetadata::SetPartOfCompilation(bool inIsPart) {
    lummetadata::SetValue(GetXMPMetaRef(), CreatePathFromPropertyName(kDynamicMedia, "partOfCompilation"), inIsPart);
}

void XmpMetadata::PadTitleFieldIfNeeded() {
    const lummetadata::Path path = CreatePathFromPropertyName(kDublinCore, "title");
    std::string title;
    if (!lummetadata::GetValue(GetXMPMetaRef(), path, title) || title.size() % 2 != 0) return;
    lummetadata::SetValue(GetXMPMetaRef(), path, title + " ");
    mImpl->SendMetadataChanged();
}

// Broadcast recordings

void XmpMetadata::SetBwfTimeOffset(std::int64_t inSamples) {
    // A negative offset is dropped without a signal; the old value stays.
    if (inSamples < 0) return;
    // Written as decimal text because a count of samples outgrows 32 bits: a day at 48000 per
    // second has 4147200000, and an int32 ends at 2147483647.
    lummetadata::SetValue(GetXMPMetaRef(), CreatePathFromPropertyName(kBroadcastWave, "timeReference"),
                          std::to_string(inSamples));
    mImpl->SendMetadataChanged();
}

bool XmpMetadata::GetBwfTimeOffset(std::int64_t& outSamples) const {
    // Zero is what the caller gets along with false.
    outSamples = 0;
    UTF16String text;
    if (!GetText(kBroadcastWave, "timeReference", text)) return false;
    vidavad::utility::StringToNumber(text, outSamples, vidavad::utility::kStringToNumber_IntegerOnly);
    return true;
}

void XmpMetadata::SetBwfCreationDate() {
    const std::time_t now = std::time(nullptr);  // once, or midnight might fall between date and time
    std::tm time{};
    // localtime_r gives null when the time can't be expressed as a calendar date. Throwing here
    // leaves both properties as they were, since nothing has been written yet.
    if (!::localtime_r(&now, &time)) throw std::runtime_error("could not convert calendar time to local time");
    // A date such as 2020-02-03 needs 11 bytes with its end and a clock time 9, so 16 hold either.
    char date[16], clock[16];
    std::strftime(date, sizeof date, "%Y-%m-%d", &time);
    std::strftime(clock, sizeof clock, "%H:%M:%S", &time);
    lummetadata::SetValue(GetXMPMetaRef(), CreatePathFromPropertyName(kBroadcastWave, "originationDate"), date);
    lummetadata::SetValue(GetXMPMetaRef(), CreatePathFromPropertyName(kBroadcastWave, "originationTime"), clock);
    mImpl->SendMetadataChanged();
}

// Where the file comes from

void XmpMetadata::SetOriginationApp() {
    EditOriginal::EmbedVeltoCreatorAtom(GetXMPMetaRef());
}

bool XmpMetadata::GetDocumentID(ByteString& outID) const {
    return GetIdentity(mImpl->meta, "DocumentID", outID);
}

bool XmpMetadata::GetOriginalDocumentID(ByteString& outID) const {
    return GetIdentity(mImpl->meta, "OriginalDocumentID", outID);
}

void XmpMetadata::EmbedProjectPath(const UTF16String& inPath) {
    mImpl->meta.SetProperty(kCreatorAtomNamespace, GetProjectPathField(), UTF16to8(inPath));
}

UTF16String XmpMetadata::GetEmbeddedProjectPath() const {
    // Stays empty when there is no such field, which is what HasEmbeddedProjectPath relies on.
    std::string path;
    mImpl->meta.GetProperty(kCreatorAtomNamespace, GetProjectPathField(), &path);
    return UTF8to16(path);
}

// Any property

bool XmpMetadata::SetItems(const std::vector<lummetadata::Path>& inPaths,
                           const std::list<vidavad::UTF8String>& inValues) {
    // Checked before the first write, so a mismatch changes nothing, and the list iterator below
    // can't run past its end.
    if (inPaths.empty() || inPaths.size() != inValues.size()) return false;
    auto value = inValues.begin();
    for (const lummetadata::Path& path : inPaths) lummetadata::SetValue(GetXMPMetaRef(), path, *value++);
    // Set before the signal: on the main thread the listeners run inside SendMetadataChanged and
    // already find the flag.
    mImpl->hasMetadataChanged = true;
    mImpl->SendMetadataChanged();
    return true;
}

bool XmpMetadata::DeleteItems(const std::vector<lummetadata::Path>& inPaths) {
    if (inPaths.empty()) return false;
    // A copy, since the caller's order is const. With items a, b, c, d and the paths of 1 and 3,
    // sorting deletes c and then a, leaving b and d. In the given order a would go first, d would
    // move to place 3 and be deleted instead of c.
    std::vector<lummetadata::Path> paths = inPaths;
    // Of the items of one array the last goes first, or the others would move away under their paths.
    std::ranges::stable_sort(paths, std::greater(), &lummetadata::Path::steps);
    for (const lummetadata::Path& path : paths) lummetadata::DeleteValue(GetXMPMetaRef(), path);
    mImpl->hasMetadataChanged = true;
    mImpl->SendMetadataChanged();
    return true;
}

// Images

boost::optional<AlbumArt> XmpMetadata::GetAlbumArt() const {
    if (mImpl->albumArts.empty()) return {};
    const TXMPAlbumArt& record = mImpl->albumArts.front();
    AlbumArt albumArt;
    // A record of another format gives a default AlbumArt, not an empty optional: the caller still
    // learns that a record is there, in agreement with HasAlbumArt.
    if (record.format != 1 && record.format != 2) return albumArt;
    albumArt.type = record.format;
    albumArt.description = record.description;
    SetImageData(albumArt, record.image.data(), record.image.size());
    return albumArt;
}

bool XmpMetadata::HasAlbumArt() const {
    return !mImpl->albumArts.empty();
}

void XmpMetadata::SetAlbumArt(const AlbumArt& inAlbumArt) {
    if (!IsValid(inAlbumArt)) return;
    // Only the first record is replaced; further images of the file stay behind it.
    if (mImpl->albumArts.empty()) mImpl->albumArts.emplace_back();
    mImpl->albumArts.front() = MakeRecord(inAlbumArt);
    mImpl->isAlbumArtSet = true;
    mImpl->SendAlbumArtChanged();
}

void XmpMetadata::RemoveAlbumArt() {
    if (!mImpl->albumArts.empty()) {
        // Takes away the first record alone. If there was a second, it moves to the front and is
        // what GetAlbumArt returns next.
        mImpl->albumArts.erase(mImpl->albumArts.begin());
        mImpl->isAlbumArtSet = true;  // else it would be back with the next opening
    }
    mImpl->SendAlbumArtChanged();
}

// Tracks of a recorder

bool XmpMetadata::GetiXMLTrackList(std::vector<iXMLTrack>& outTracks) const {
    __XMPMeta__* const meta = GetXMPMetaRef();
    const lummetadata::Path list = CreatePathFromPropertyName(kIXML, "trackList");
    // The items are counted only if the property is an array; one of another kind gives 0 and so
    // false.
    const int count = lummetadata::IsPathAnArray(meta, list, false) ? lummetadata::CountArrayItems(meta, list) : 0;
    if (count < 1) return false;
    std::vector<iXMLTrack> tracks;
    // XMP counts array items from 1.
    for (int i = 1; i <= count; ++i) {
        const lummetadata::Path item = lummetadata::CreatePathFromArrayItem(list, i);
        std::int32_t interleaveIndex = -1, channelIndex = -1;
        // A track can't be placed without its interleave index, so such an item is skipped; the
        // other fields are optional.
        if (!lummetadata::GetValue(meta, CreatePathFromFieldName(item, "interleaveIndex"), interleaveIndex)) continue;
        lummetadata::GetValue(meta, CreatePathFromFieldName(item, "channelIndex"), channelIndex);
        std::string name, function;
        lummetadata::GetValue(meta, CreatePathFromFieldName(item, "name"), name);
        lummetadata::GetValue(meta, CreatePathFromFieldName(item, "function"), function);
        // The packet counts from 1 and iXMLTrack from 0, so a stored 1 becomes 0. Widening before
        // the subtraction keeps the smallest int32 from overflowing.
        tracks.push_back(
            {std::int64_t(channelIndex) - 1, std::int64_t(interleaveIndex) - 1, UTF8to16(name), UTF8to16(function)});
    }
    // Replaces the caller's list and doesn't append. The returns of false come earlier and leave
    // it alone, whereas true may come with an empty list if all items were skipped.
    outTracks.swap(tracks);
    return true;
}

void XmpMetadata::SetiXMLTrackList(const std::vector<iXMLTrack>& inTracks) {
    __XMPMeta__* const meta = GetXMPMetaRef();
    const lummetadata::Path list = CreatePathFromPropertyName(kIXML, "trackList");
    // The old list goes first, or a shorter new one would leave its last items behind. An empty
    // vector thus removes the list.
    lummetadata::DeleteValue(meta, list);
    for (int i = 0; i < static_cast<int>(inTracks.size()); ++i) {
        // The item has to exist before its fields can be set.
        if (!lummetadata::AddArrayItem(meta, list, i)) continue;
        const iXMLTrack& track = inTracks[static_cast<std::size_t>(i)];
        // Track i is item i + 1, the numbering that GetiXMLTrackList walks.
        const lummetadata::Path item = lummetadata::CreatePathFromArrayItem(list, i + 1);
        // Generic because the indices go in as int32 and the texts as UTF-8 strings. Both indices
        // are raised by one, which GetiXMLTrackList takes off again.
        const auto set = [&](const char* inField, const auto& inValue) {
            lummetadata::SetValue(meta, CreatePathFromFieldName(item, inField), inValue);
        };
        set("interleaveIndex", static_cast<std::int32_t>(track.interleaveIndex + 1));
        set("channelIndex", static_cast<std::int32_t>(track.channelIndex + 1));
        set("name", UTF16to8(track.name));
        set("function", UTF16to8(track.function));
    }
}

}  // namespace vtb
