#include "vtbackend/layers/xmp/Texts.h"

#include "vtbackend/layers/vidavad/LowerCase.h"

namespace xmp {

namespace {

constexpr const char *kDublinCore = "http://purl.org/dc/elements/1.1/", *kBasic = "http://ns.adobe.com/xap/1.0/",
                     *kDynamicMedia = "http://ns.adobe.com/xmp/1.0/DynamicMedia/",
                     *kBroadcastWave = "http://ns.adobe.com/bwf/bext/1.0/";

constexpr struct {
    TextID id;
    const char *nameSpace, *property;
} kProperties[] = {
    {TextID::kTitle, kDublinCore, "title"},
    {TextID::kArtist, kDynamicMedia, "artist"},
    {TextID::kAlbum, kDynamicMedia, "album"},
    {TextID::kGenre, kDynamicMedia, "genre"},
    {TextID::kTrackNumber, kDynamicMedia, "trackNumber"},
    {TextID::kCompilation, kDynamicMedia, "partOfCompilation"},
    {TextID::kDate, kBasic, "CreateDate"},
    {TextID::kOriginationDate, kBroadcastWave, "originationDate"},
    {TextID::kOriginationTime, kBroadcastWave, "originationTime"},
    {TextID::kTimeReference, kBroadcastWave, "timeReference"},
};

std::string MakeComparable(TextID inID, const std::string& inText) {
    if (inID == TextID::kCompilation) {
        const std::string text = vidavad::utility::ToLowerCase(inText);
        return text == "1" || text == "true" ? "True" : "";
    }
    if (inID == TextID::kTrackNumber) {
        const std::size_t start = inText.find_first_not_of("0 ");
        return start == inText.npos ? std::string()
                                    : inText.substr(start, inText.find_first_not_of("0123456789", start) - start);
    }
    return inText;
}

}  // namespace

void AddText(Texts& ioTexts, TextID inID, const std::string& inText) {
    std::string text = MakeComparable(inID, inText);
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
    for (const auto& [id, nameSpace, property] : kProperties) {
        const auto text = inTexts.find(id);
        if (text == inTexts.end() || ioPacket.PropertyExists(nameSpace, property)) continue;
        if (id == TextID::kTitle) {
            ioPacket.SetDefaultText(nameSpace, property, text->second);
        } else {
            ioPacket.SetProperty(nameSpace, property, text->second);
        }
    }
}

}  // namespace xmp
