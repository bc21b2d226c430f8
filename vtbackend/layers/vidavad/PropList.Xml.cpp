// The XML form: one element an entry, named after the type of its value.
//
//   <proplist version="1">
//     <utf16 key="Type">FileSystemFileList</utf16>
//     <list key="Data"><u32 key="SourceFlags">260</u32></list>
//   </proplist>
//
// What XML can't carry unchanged is written in hexadecimal: texts with the attribute enc="hex", two digits a byte or
// four a unit, and keys in "keyhex" instead of "key".

#include "vtbackend/layers/vidavad/PropListEntries.h"
#include "vtbackend/layers/vidavad/Text.h"

#include <cerrno>
#include <charconv>
#include <concepts>
#include <pugixml.hpp>

namespace vidavad::proplist {

namespace {

using utility::UTF16to8;
using utility::UTF8to16;

constexpr const char* kRoot = "proplist";
constexpr const char* kVersion = "1";
constexpr std::string_view kBlanks = " \t\n\r";

// Shares its type with the single catch in LoadPropList, so damage becomes false or an exception
// there.
[[noreturn]] void ReportDamage(const UTF8String& inWhat) {
    throw filesupport::file_exception(inWhat, EBADMSG);
}

// Numbers

template <class T>
void AppendNumber(UTF8String& ioText, T inValue) {
    // std::to_chars writes the shortest digits that read back to the same value, whatever the
    // locale: 0.1f becomes 0.1. The longest double takes 24 characters, so 64 are enough and the
    // error code need not be looked at.
    char digits[64];
    ioText.append(digits, std::to_chars(digits, std::end(digits), inValue).ptr);
}

void AppendNumber(UTF8String& ioText, bool inValue) {
    ioText += inValue ? '1' : '0';
}

template <class T>
void ParseNumber(std::string_view inText, T& outValue) {
    const auto* end = inText.data() + inText.size();
    const auto result = std::from_chars(inText.data(), end, outValue);
    // Both checks count: 65536 for a uint16 is all digits but out of range, while "6 5" gives a
    // good 6 and stops early. Blanks in front and an empty text fail too, as std::from_chars skips
    // nothing.
    if (result.ec != std::errc() || result.ptr != end) ReportDamage("not a number: " + UTF8String(inText));
}

void ParseNumber(std::string_view inText, bool& outValue) {
    if (inText != "0" && inText != "1") ReportDamage("neither 0 nor 1: " + UTF8String(inText));
    outValue = inText == "1";
}

// Texts

/// Whether a parser gives the text back as it is: it changes line ends, and drops control characters and outer blanks.
bool IsPlain(const UTF8String& inText) {
    if (inText.empty()) return true;
    if (inText.front() == ' ' || inText.back() == ' ') return false;
    bool ascii = true;
    for (const unsigned char byte : inText) {
        if (byte < 0x20 || byte == 0x7F) return false;
        ascii = ascii && byte < 0x80;
    }
    if (ascii) return true;
    // A text that is changed by the way to UTF-16 and back is not sound UTF-8 and counts as not
    // plain. U+FFFE and U+FFFF could pass that test, but XML doesn't allow them, hence the search.
    const auto units = UTF8to16(inText);
    return units.find_first_of(u"\uFFFE\uFFFF") == UTF16String::npos && UTF16to8(units) == inText;
}

template <class Text>
UTF8String ToHex(const Text& inText) {
    constexpr int kDigits = 2 * sizeof(typename Text::value_type);
    UTF8String hex;
    hex.reserve(inText.size() * kDigits);
    for (const auto character : inText) {
        // The highest digit comes first: the unit D800 gives D, 8, 0, 0. The mask also cuts off
        // the sign bits that shifting a negative char brings in, so the byte E9 gives E9.
        for (int digit = kDigits - 1; digit >= 0; --digit) hex += "0123456789ABCDEF"[(character >> (4 * digit)) & 15];
    }
    return hex;
}

template <class Text>
Text FromHex(std::string_view inHex) {
    constexpr std::size_t kDigits = 2 * sizeof(typename Text::value_type);
    if (inHex.size() % kDigits != 0) ReportDamage("hexadecimal text cut short");
    Text text;
    for (; !inHex.empty(); inHex.remove_prefix(kDigits)) {
        // Sixteen bits hold the four digits of a unit as well as the two of a byte, so nothing
        // overflows, and a stop before end is the one sign of a bad digit.
        std::uint16_t character = 0;
        const auto* end = inHex.data() + kDigits;
        if (std::from_chars(inHex.data(), end, character, 16).ptr != end) ReportDamage("not hexadecimal");
        text += static_cast<typename Text::value_type>(character);
    }
    return text;
}

// Writing

void WriteEntries(pugi::xml_node ioParent, const PropList& inList);

// Visitor for the value of one entry. For lists inside lists it and WriteEntries call each other.
struct ValueWriter {
    pugi::xml_node element;

    template <class T>
    requires std::is_arithmetic_v<T>
    void operator()(T inValue) {
        UTF8String text;
        AppendNumber(text, inValue);
        SetText(text);
    }
    template <class T>
    void operator()(const std::vector<T>& inValues) {
        UTF8String text;
        // The copy into T matters for std::vector<bool>, whose items are proxies: as a real bool
        // the item goes to the overload that writes 1 or 0. {true, false, true} becomes "1 0 1".
        for (const T value : inValues) {
            if (!text.empty()) text += ' ';
            AppendNumber(text, value);
        }
        SetText(text);
    }
    void operator()(const UTF8String& inText) { IsPlain(inText) ? SetText(inText) : SetHexText(ToHex(inText)); }
    void operator()(const UTF16String& inText) {
        const auto text = UTF16to8(inText);
        // A lone surrogate has no UTF-8 form, so the units are compared after the way back. If
        // they differ, the hex is made from the units themselves: D800, x, DCE9 is written as
        // D8000078DCE9.
        IsPlain(text) && UTF8to16(text) == inText ? SetText(text) : SetHexText(ToHex(inText));
    }
    void operator()(const Untyped& inValue) { (*this)(inValue.json); }
    void operator()(const SubList& inList) { WriteEntries(element, *inList.list); }

    // c_str() ends at a NUL, which is no loss here: IsPlain refuses texts with one, and hex has
    // none.
    void SetText(const UTF8String& inText) { element.text().set(inText.c_str()); }
    void SetHexText(const UTF8String& inHex) {
        element.append_attribute("enc") = "hex";
        SetText(inHex);
    }
};

void WriteEntries(pugi::xml_node ioParent, const PropList& inList) {
    for (const auto& entry : PropList::Impl::Of(inList)) {
        // The variant's index picks the name, so kTypeNames must stand in the order of the types
        // in Value; MakeValue goes the same way back.
        auto element = ioParent.append_child(kTypeNames[entry.value.index()].data());
        if (IsPlain(entry.key)) {
            element.append_attribute("key") = entry.key.c_str();
        } else {
            element.append_attribute("keyhex") = ToHex(entry.key).c_str();
        }
        std::visit(ValueWriter{element}, entry.value);
    }
}

// Reading

void ReadEntries(pugi::xml_node inParent, int inDepth, PropList& ioList);

// Visitor that fills a value whose type MakeValue has already chosen from the element's name.
// depth is that of the list the element stands in.
struct ValueReader {
    pugi::xml_node element;
    int depth;

    template <class T>
    requires std::is_arithmetic_v<T>
    void operator()(T& outValue) { ParseNumber(element.text().get(), outValue); }
    template <class T>
    void operator()(std::vector<T>& outValues) {
        std::string_view text = element.text().get();
        // Each round cuts the blanks, then one item, off the front of text, until nothing but
        // blanks is left. An element without content gives an empty vector.
        for (auto start = text.find_first_not_of(kBlanks); start != text.npos;
             start = text.find_first_not_of(kBlanks)) {
            text.remove_prefix(start);
            const auto item = text.substr(0, text.find_first_of(kBlanks));
            T value{};
            ParseNumber(item, value);
            outValues.push_back(value);
            text.remove_prefix(item.size());
        }
    }
    void operator()(UTF8String& outText) {
        outText = IsHex() ? FromHex<UTF8String>(element.text().get()) : element.text().get();
    }
    void operator()(UTF16String& outText) {
        outText = IsHex() ? FromHex<UTF16String>(element.text().get()) : UTF8to16(element.text().get());
    }
    void operator()(Untyped& outValue) {
        (*this)(outValue.json);
        if (!IsSoundJson(outValue.json)) ReportDamage("not JSON, or nested too deeply");
    }
    void operator()(SubList& outList) { ReadEntries(element, depth + 1, *outList.list); }

    bool IsHex() const {
        const auto encoding = element.attribute("enc");
        if (encoding && encoding.value() != std::string_view("hex")) ReportDamage("unknown encoding of a text");
        return !encoding.empty();
    }
};

UTF8String ReadKey(pugi::xml_node inElement) {
    if (const auto key = inElement.attribute("key")) return key.value();
    if (const auto key = inElement.attribute("keyhex")) return FromHex<UTF8String>(key.value());
    ReportDamage("an entry without a key");
}

void ReadEntries(pugi::xml_node inParent, int inDepth, PropList& ioList) {
    // The depth starts at 0 for the root and grows by one with each list inside a list. Since the
    // reading is recursive, this limit keeps a file from using up the stack.
    if (inDepth > kDeepestNesting) ReportDamage("lists nested too deeply");
    for (const auto element : inParent.children()) {
        Value value;
        if (!MakeValue(element.name(), value)) ReportDamage("unknown type: " + UTF8String(element.name()));
        const auto key = ReadKey(element);
        // Set would quietly replace the first value, so a repeat has to be caught before it.
        if (ioList.HasValue(key)) ReportDamage("a key that stands twice: " + key);
        std::visit(ValueReader{element, inDepth}, value);
        PropList::Impl::Of(ioList).Set(key, std::move(value));
    }
}

PropList Load(const filesupport::File& inFile) {
    filesupport::IPlatformByteStream stream(inFile);
    // pugixml parses in place and its strings point into bytes, so bytes must outlive document;
    // being declared first, it is destroyed last.
    std::vector<char> bytes(static_cast<std::size_t>(stream.Length()));
    stream.ReadBlock(bytes.data(), bytes.size());
    pugi::xml_document document;
    const auto result = document.load_buffer_inplace(bytes.data(), bytes.size());
    if (!result) ReportDamage(result.description());
    const auto root = document.document_element();
    if (root.name() != std::string_view(kRoot) || root.attribute("version").value() != std::string_view(kVersion))
        ReportDamage("not a property list");
    PropList list;
    ReadEntries(root, 0, list);
    return list;
}

struct TextWriter : pugi::xml_writer {
    UTF8String text;
    void write(const void* inBytes, std::size_t inCount) override {
        text.append(static_cast<const char*>(inBytes), inCount);
    }
};

}  // namespace

namespace utils {

bool LoadPropList(const UTF16String& inPath, PropList& outList, bool inThrowOnError) {
    return LoadPropList(filesupport::File(inPath), outList, inThrowOnError);
}

bool LoadPropList(const filesupport::File& inFile, PropList& outList, bool inThrowOnError) {
    try {
        // Load builds a list of its own, so a failure halfway never reaches outList.
        outList = Load(inFile);
        return true;
    } catch (const filesupport::file_exception&) {
        if (inThrowOnError) throw;
        return false;
    }
}

void SavePropList(const filesupport::File& inFile, const PropList& inList) {
    pugi::xml_document document;
    auto declaration = document.append_child(pugi::node_declaration);
    declaration.append_attribute("version") = "1.0";
    declaration.append_attribute("encoding") = "UTF-8";
    auto root = document.append_child(kRoot);
    root.append_attribute("version") = kVersion;
    WriteEntries(root, inList);
    TextWriter writer;
    document.save(writer, "  ", pugi::format_indent, pugi::encoding_utf8);

    // The whole document is text in memory by now, so a failure in building it leaves the old file
    // untouched.
    filesupport::File(inFile).Create(true);
    filesupport::OPlatformByteStream stream(inFile);
    stream.WriteBlock(writer.text.data(), writer.text.size());
    stream.Close();
}

}  // namespace utils

}  // namespace vidavad::proplist
