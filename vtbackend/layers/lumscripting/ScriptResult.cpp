/*
 * Turns what a member returned into a tree of plain values, and converts text between UTF-16 and
 * the interpreter's own byte form. The constructor looks up the single value, Take finds its type,
 * and the Set overloads store the kind and its data. Arrays and records fill items by recursion,
 * so nested values end up as ScriptResults too. Whatever is missing, null or of an unlisted type
 * stays kNothing.
 */
#include "vtbackend/layers/lumscripting/ScriptResult.h"

#include "vtbackend/layers/vidavad/Text.h"

#include <cstdint>

namespace lumscripting {

ScriptResult::ScriptResult(const Variant& inVariant) {
    const auto value = inVariant.find(kSingleValue);
    if (value != inVariant.end() && value->second) Take(*value->second);
}

void ScriptResult::Take(const boost::any& inValue) {
    // The chain stops at the first type that matches. The cast converts nothing, so a stored type
    // must be one of these exactly; a long, for example, matches none and leaves kNothing.
    TakeIf<bool>(inValue) || TakeIf<int>(inValue) || TakeIf<float>(inValue) || TakeIf<double>(inValue) ||
        TakeIf<UTF8String>(inValue) || TakeIf<UTF16String>(inValue) ||
        TakeIf<boost::intrusive_ptr<ScriptObject>>(inValue) || TakeIf<boost::intrusive_ptr<AnonObject>>(inValue) ||
        TakeIf<std::vector<UTF16String>>(inValue) || TakeIf<std::vector<boost::intrusive_ptr<AnonObject>>>(inValue);
}

template <class T>
bool ScriptResult::TakeIf(const boost::any& inValue) {
    // Given a pointer, any_cast answers a wrong type with null instead of throwing, which lets the
    // chain go on.
    const T* value = boost::any_cast<T>(&inValue);
    if (!value) return false;
    // Without the cast an int would fit Set(bool) and Set(double) equally well, and the call would
    // not compile.
    if constexpr (std::is_arithmetic_v<T> && !std::is_same_v<T, bool>) {
        Set(static_cast<double>(*value));
    } else {
        Set(*value);
    }
    return true;
}

void ScriptResult::Set(bool inValue) {
    kind = kBool;
    number = inValue;
}

void ScriptResult::Set(double inValue) {
    kind = kNumber;
    number = inValue;
}

void ScriptResult::Set(const UTF8String& inValue) {
    // The way through UTF-16 is needed because the interpreter stores surrogates one by one, which
    // UTF-8 does not.
    Set(vidavad::utility::UTF8to16(inValue));
}

void ScriptResult::Set(const UTF16String& inValue) {
    kind = kText;
    text = ToInterpreterText(inValue);
}

void ScriptResult::Set(const boost::intrusive_ptr<ScriptObject>& inValue) {
    if (!inValue) return;
    kind = kObject;
    object = inValue;
}

void ScriptResult::Set(const boost::intrusive_ptr<AnonObject>& inValue) {
    if (inValue) Take(*inValue);
}

template <class T>
void ScriptResult::Set(const std::vector<T>& inValues) {
    kind = kArray;
    // Every element keeps its index: a null record in the middle stays there as kNothing.
    items.resize(inValues.size());
    for (std::size_t i = 0; i < inValues.size(); ++i) items[i].Set(inValues[i]);
}

// Adds one name and one item per key, so that names[i] always belongs to items[i].
void ScriptResult::Take(const vidavad::proplist::PropList& inRecord) {
    kind = kRecord;
    for (const UTF8String& key : inRecord.GetKeys()) {
        ScriptResult item;
        // The argument only picks the type to read; its value is overwritten in the lambda's own
        // copy.
        const auto takeNumber = [&](auto inValue) {
            if (!inRecord.GetValue(key, inValue)) return false;
            item.Set(static_cast<double>(inValue));
            return true;
        };
        bool flag = false;
        UTF8String narrow;
        UTF16String wide;
        if (inRecord.GetValue(key, flag)) {
            item.Set(flag);
        } else if (inRecord.GetValue(key, narrow)) {
            item.Set(narrow);
        } else if (inRecord.GetValue(key, wide)) {
            item.Set(wide);
        } else if (const auto* record = inRecord.GetSubList(key)) {
            item.Take(*record);
        } else {
            // Numbers all end as double, so 64-bit integers beyond 2^53 are rounded:
            // 9007199254740993 becomes 9007199254740992.
            takeNumber(std::int32_t()) || takeNumber(std::int64_t()) || takeNumber(float()) || takeNumber(double()) ||
                takeNumber(std::uint16_t()) || takeNumber(std::uint32_t()) || takeNumber(std::uint64_t());
        }
        // Reached also when no read succeeded; the script then finds the name with a kNothing
        // item.
        names.push_back(ToInterpreterText(vidavad::utility::UTF8to16(key)));
        items.push_back(std::move(item));
    }
}

// Encodes each unit alone and does not join surrogate pairs. U+20AC becomes E2 82 AC, while
// U+1F600, the units D83D DE00, becomes the six bytes ED A0 BD ED B8 80.
std::string ToInterpreterText(const UTF16String& inText) {
    std::string text;
    text.reserve(inText.size());
    for (const char16_t unit : inText) {
        if (unit < 0x80) {
            text += static_cast<char>(unit);
        } else if (unit < 0x800) {
            text += static_cast<char>(0xC0 | (unit >> 6));
            text += static_cast<char>(0x80 | (unit & 0x3F));
        } else {
            text += static_cast<char>(0xE0 | (unit >> 12));
            text += static_cast<char>(0x80 | ((unit >> 6) & 0x3F));
            text += static_cast<char>(0x80 | (unit & 0x3F));
        }
    }
    return text;
}

UTF16String FromInterpreterText(std::string_view inText) {
    UTF16String text;
    text.reserve(inText.size());
    // Reads past the end give 0, so a sequence that is cut off still yields a unit without leaving
    // the text.
    const auto byte = [&](std::size_t inIndex) -> unsigned {
        return inIndex < inText.size() ? static_cast<unsigned char>(inText[inIndex]) : 0;
    };
    for (std::size_t i = 0; i < inText.size();) {
        const unsigned lead = byte(i);
        if (lead < 0x80) {
            text += static_cast<char16_t>(lead);
            i += 1;
        } else if (lead < 0xE0) {
            text += static_cast<char16_t>((lead & 0x1F) << 6 | (byte(i + 1) & 0x3F));
            i += 2;
        } else if (lead < 0xF0) {
            text += static_cast<char16_t>((lead & 0x0F) << 12 | (byte(i + 1) & 0x3F) << 6 | (byte(i + 2) & 0x3F));
            i += 3;
        } else {
            // Four bytes stand for a surrogate pair, which the unit-by-unit branches cannot
            // produce. substr stops at the end of the text by itself.
            text += vidavad::utility::UTF8to16(std::string(inText.substr(i, 4)));
            i += 4;
        }
    }
    return text;
}

}  // namespace lumscripting
