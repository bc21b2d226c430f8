/*
 * Carries texts between an XMP packet and what a media file says beside it. RememberTexts makes a
 * copy of a packet that records the outside texts under ns::kOutside. AddTexts later compares the
 * file's texts with that record to see what was changed since, merges them into the packet and
 * removes the record.
 */
#include "vtbackend/layers/xmp/Texts.h"

#include "vtbackend/layers/vidavad/LowerCase.h"
#include "vtbackend/layers/xmp/Namespaces.h"

namespace xmp {

namespace {

// The property names must differ even across namespaces, as the records of all of them share
// ns::kOutside.
constexpr struct {
    TextID id;
    const char *nameSpace, *property;
} kProperties[] = {
    {TextID::kTitle, ns::kDublinCore, "title"},
    {TextID::kArtist, ns::kDynamicMedia, "artist"},
    {TextID::kAlbum, ns::kDynamicMedia, "album"},
    {TextID::kGenre, ns::kDynamicMedia, "genre"},
    {TextID::kTrackNumber, ns::kDynamicMedia, "trackNumber"},
    {TextID::kCompilation, ns::kDynamicMedia, "partOfCompilation"},
    {TextID::kDate, ns::kBasic, "CreateDate"},
    {TextID::kOriginationDate, ns::kBroadcastWave, "originationDate"},
    {TextID::kOriginationTime, ns::kBroadcastWave, "originationTime"},
    {TextID::kTimeReference, ns::kBroadcastWave, "timeReference"},
};

std::string MakeComparable(TextID inID, const std::string& inText) {
    if (inID == TextID::kCompilation) {
        const std::string text = vidavad::utility::ToLowerCase(inText);
        // Anything else, "false" included, becomes empty and so counts as missing.
        return text == "1" || text == "true" ? "True" : "";
    }
    if (inID == TextID::kTrackNumber) {
        const std::size_t start = inText.find_first_not_of("0 ");
        // "03/12" starts at 1 and its digits end at 2, which leaves "3"; "A1" leaves nothing.
        return start == inText.npos ? std::string()
                                    : inText.substr(start, inText.find_first_not_of("0123456789", start) - start);
    }
    return inText;
}

}  // namespace

void AddText(Texts& ioTexts, TextID inID, const std::string& inText) {
    std::string text = MakeComparable(inID, inText);
    // An earlier entry stays, but an empty text takes no place, so a later one still can.
    if (!text.empty()) ioTexts.emplace(inID, std::move(text));
}

Texts GetTexts(const TXMPMeta& inPacket) {
    Texts texts;
    for (const auto& [id, nameSpace, property] : kProperties) {
        std::string text;
        if (inPacket.GetDefaultText(nameSpace, property, text)) AddText(texts, id, text);
    }
    return texts;
}

void AddTexts(TXMPMeta& ioPacket, const Texts& inTexts) {
    // Read before any change, and in comparable form: "03/12" in the packet matches a recorded
    // "3".
    const Texts own = GetTexts(ioPacket);
    for (const auto& [id, nameSpace, property] : kProperties) {
        std::string before;
        const bool isKnown = ioPacket.GetProperty(ns::kOutside, property, &before);
        if (isKnown) ioPacket.DeleteProperty(ns::kOutside, property);
        const auto text = inTexts.find(id);
        if (text == inTexts.end()) continue;
        // Who changed the packet too means what stands there: others may have no room for all of it, or not the
        // letters.
        const auto inPacket = own.find(id);
        // With "Sun" in record and packet, "Moon" from the file wins; if the packet says "Star" by
        // now, "Star" stays.
        const bool isCorrected =
            isKnown && text->second != before && inPacket != own.end() && inPacket->second == before;
        if (ioPacket.PropertyExists(nameSpace, property) && !isCorrected) continue;
        if (id == TextID::kTitle) {
            ioPacket.SetDefaultText(nameSpace, property, text->second);
        } else {
            ioPacket.SetProperty(nameSpace, property, text->second);
        }
    }
}

TXMPMeta RememberTexts(const TXMPMeta& inPacket, const Texts& inOutside) {
    TXMPMeta packet;  // copies would share it
    const std::string bytes = inPacket.Serialize();
    if (!bytes.empty()) packet.Parse(bytes.data(), bytes.size());
    for (const auto& [id, nameSpace, property] : kProperties) {
        // Deleted in any case, so no older record is left where there is no text now.
        packet.DeleteProperty(ns::kOutside, property);
        const auto text = inOutside.find(id);
        if (text != inOutside.end()) packet.SetProperty(ns::kOutside, property, text->second);
    }
    return packet;
}

}  // namespace xmp
