/// What a packet says that media files also say in words of their own, where players look for it.
#pragma once

#include "vtbackend/layers/xmp/TXMPMeta.h"

#include <algorithm>
#include <map>
#include <span>
#include <string>
#include <vector>

namespace xmp {

enum class TextID {
    kTitle,
    kArtist,
    kAlbum,
    kGenre,
    kTrackNumber,
    kCompilation,
    kDate,
    kOriginationDate,
    kOriginationTime,
    kTimeReference
};

/// In UTF-8. What is empty is missing.
using Texts = std::map<TextID, std::string>;

/// Keeps the first text of each kind, in the form in which all of them can be compared: "3" for track "03/12".
void AddText(Texts& ioTexts, TextID inID, const std::string& inText);

Texts GetTexts(const TXMPMeta& inPacket);
/// What the packet doesn't say itself, and what another program has changed since it was written.
void AddTexts(TXMPMeta& ioPacket, const Texts& inTexts);
/// The same packet, which also knows what stands outside of it.
TXMPMeta RememberTexts(const TXMPMeta& inPacket, const Texts& inOutside);

/// What a format calls a text, among items that each have an id.
struct TextName {
    TextID text;
    const char* id;
};

template <class Item, class Get>
Texts ReadItems(const std::vector<Item>& inItems, std::span<const TextName> inNames, const Get& inGetText) {
    Texts texts;
    for (const TextName& name : inNames)
        for (const Item& item : inItems)
            if (item.id == name.id) AddText(texts, name.text, inGetText(item));
    return texts;
}

/// Removes texts that are missing, and leaves an item that says the same already in the form that somebody gave it.
/// What can't be read (a compressed title, track "A1") was in no packet, and isn't missing from it. A date is only
/// changed where there is one: formats have several.
template <class Item, class Get, class Make>
void RenewItems(std::vector<Item>& ioItems, std::span<const TextName> inNames, const Texts& inTexts,
                const Get& inGetText, const Make& inMake) {
    for (const TextName& name : inNames) {
        const auto isThis = [&](const Item& inItem) { return inItem.id == name.id; };
        const auto read = [&](const Item& inItem) {
            Texts texts;
            AddText(texts, name.text, inGetText(inItem));
            return texts[name.text];
        };
        const auto item = std::find_if(ioItems.begin(), ioItems.end(), isThis);
        const auto text = inTexts.find(name.text);
        if (text == inTexts.end()) {
            std::erase_if(ioItems, [&](const Item& inItem) { return isThis(inItem) && !read(inItem).empty(); });
        } else if (item != ioItems.end()) {
            if (read(*item) != text->second) *item = inMake(name, text->second);
        } else if (name.text != TextID::kDate) {
            ioItems.push_back(inMake(name, text->second));
        }
    }
}

}  // namespace xmp
