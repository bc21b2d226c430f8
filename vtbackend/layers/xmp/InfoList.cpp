/*
 * Keeps the text items of a RIFF INFO list as bytes and decodes them only when somebody asks. Add
 * collects items from a chunk, GetTexts and SetTexts translate between items and Texts through the
 * table of ids, and Write makes a list of them again. Items with ids outside the table are carried
 * along.
 */
#include "vtbackend/layers/xmp/InfoList.h"

#include "vtbackend/layers/vidavad/LegacyText.h"
#include "vtbackend/layers/xmp/FileBytes.h"

#include <algorithm>
#include <string_view>

namespace xmp {

namespace {

constexpr std::size_t kListType = 4, kItemHeader = 8;
constexpr TextName kNames[] = {{TextID::kTitle, "INAM"}, {TextID::kArtist, "IART"},      {TextID::kAlbum, "IPRD"},
                               {TextID::kGenre, "IGNR"}, {TextID::kTrackNumber, "ITRK"}, {TextID::kDate, "ICRD"}};
constexpr std::size_t kDateLength = 10;

std::string ReadText(const std::string& inBytes) {
    return vidavad::utility::ReadLegacyText(inBytes.substr(0, inBytes.find('\0')));
}

}  // namespace

void InfoList::Add(const std::string& inChunk) {
    if (!inChunk.starts_with("INFO")) return;
    for (std::size_t position = kListType; position + kItemHeader <= inChunk.size();) {
        const std::string id = inChunk.substr(position, 4);
        const std::size_t size = ToNumber(std::string_view(inChunk).substr(position + 4, 4));
        position += kItemHeader;
        std::string text = inChunk.substr(std::min(position, inChunk.size()), size);
        // Where there are only zeros, find_last_not_of gives npos, and npos + 2 wraps to 1, so one
        // zero is left.
        text.resize(std::min(text.size(), text.find_last_not_of('\0') + 2));  // with one zero
        if (id[0] != '\0') mItems.push_back({id, std::move(text)});
        position += size;
        // Some programs leave out the byte that fills up an odd text. Nearly all ids begin with this letter.
        if (size % 2 && (position >= inChunk.size() || inChunk[position] != 'I')) ++position;
    }
}

std::string InfoList::Write(std::size_t inSize) const {
    std::string list = "INFO";
    for (const Item& item : mItems) {
        // The filling byte counts in the size: "Song" and its zero are 5 bytes, written as 6. If
        // that is the one item and inSize is 40, it gets 40 - 12 = 28 bytes, and the list has 4 +
        // 8 + 28 = 40.
        std::size_t size = item.text.size() + item.text.size() % 2;
        // The last one takes what room is left: its text ends with its first zero.
        if (&item == &mItems.back()) size = std::max(size, inSize - std::min(inSize, list.size() + kItemHeader));
        list += item.id + ToBytes(size, 4) + item.text;
        list.resize(list.size() + size - item.text.size());
    }
    return list;
}

Texts InfoList::GetTexts() const {
    return ReadItems(mItems, kNames, [](const Item& inItem) { return ReadText(inItem.text); });
}

void InfoList::SetTexts(const Texts& inTexts) {
    const auto make = [](const TextName& inName, std::string inText) {
        // Keeps the day and drops the time: "2024-05-17T10:00" becomes "2024-05-17".
        if (inName.text == TextID::kDate) inText.resize(std::min(inText.size(), kDateLength));
        return Item{inName.id, inText + '\0'};
    };
    RenewItems(
        mItems, kNames, inTexts, [](const Item& inItem) { return ReadText(inItem.text); }, make);
}

}  // namespace xmp
