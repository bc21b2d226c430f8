#include "vtbackend/layers/vidavad/Text.h"

#include <boost/uuid/random_generator.hpp>
#include <boost/uuid/uuid.hpp>

#include <wctype.h>

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdio>
#include <mutex>
#include <string_view>
#include <unordered_set>

namespace vidavad::utility {

namespace {

constexpr char32_t kReplacement = 0xFFFD;

bool IsHighSurrogate(char32_t inUnit) {
    return inUnit >= 0xD800 && inUnit < 0xDC00;
}
bool IsLowSurrogate(char32_t inUnit) {
    return inUnit >= 0xDC00 && inUnit < 0xE000;
}

// ASCII needs no decoding, so it moves in groups. Their fixed size lets the compiler use vectors.
constexpr std::ptrdiff_t kGroup = 32;

template <class In, class Out>
bool CopyAsciiGroup(const In* __restrict inText, Out* __restrict outText) {
    std::make_unsigned_t<In> bits = 0;
    for (std::ptrdiff_t i = 0; i < kGroup; ++i) bits |= static_cast<std::make_unsigned_t<In>>(inText[i]);
    if (bits >= 0x80) return false;
    for (std::ptrdiff_t i = 0; i < kGroup; ++i) outText[i] = static_cast<Out>(inText[i]);
    return true;
}

char32_t DecodeUTF16(const char16_t*& ioText, const char16_t* inEnd) {
    const char32_t unit = *ioText++;
    if (!IsHighSurrogate(unit) && !IsLowSurrogate(unit)) return unit;
    if (IsLowSurrogate(unit) || ioText == inEnd || !IsLowSurrogate(*ioText)) return kReplacement;
    return 0x10000 + ((unit - 0xD800) << 10) + (*ioText++ - 0xDC00);
}

/// Reads one character. An invalid sequence ends before the first byte that cannot belong to it, so nothing that
/// follows is swallowed.
char32_t DecodeUTF8(const char*& ioText, const char* inEnd) {
    const auto lead = static_cast<unsigned char>(*ioText++);
    if (lead < 0x80) return lead;
    if (lead < 0xC2 || lead > 0xF4) return kReplacement;

    const int trailing = lead < 0xE0 ? 1 : lead < 0xF0 ? 2 : 3;
    // The first trailing byte also rules out overlong forms, surrogates and what lies beyond U+10FFFF.
    unsigned char lowest = lead == 0xE0 ? 0xA0 : lead == 0xF0 ? 0x90 : 0x80;
    unsigned char highest = lead == 0xED ? 0x9F : lead == 0xF4 ? 0x8F : 0xBF;
    char32_t character = lead & (0x3F >> trailing);
    for (int i = 0; i < trailing; ++i) {
        if (ioText == inEnd) return kReplacement;
        const auto next = static_cast<unsigned char>(*ioText);
        if (next < lowest || next > highest) return kReplacement;
        character = (character << 6) | (next & 0x3F);
        ++ioText;
        lowest = 0x80;
        highest = 0xBF;
    }
    return character;
}

char* EncodeUTF8(char32_t inCharacter, char* outText) {
    if (inCharacter < 0x80) {
        *outText++ = static_cast<char>(inCharacter);
        return outText;
    }
    if (inCharacter < 0x800) {
        *outText++ = static_cast<char>(0xC0 | (inCharacter >> 6));
    } else {
        if (inCharacter < 0x10000) {
            *outText++ = static_cast<char>(0xE0 | (inCharacter >> 12));
        } else {
            *outText++ = static_cast<char>(0xF0 | (inCharacter >> 18));
            *outText++ = static_cast<char>(0x80 | ((inCharacter >> 12) & 0x3F));
        }
        *outText++ = static_cast<char>(0x80 | ((inCharacter >> 6) & 0x3F));
    }
    *outText++ = static_cast<char>(0x80 | (inCharacter & 0x3F));
    return outText;
}

char16_t* EncodeUTF16(char32_t inCharacter, char16_t* outText) {
    if (inCharacter < 0x10000) {
        *outText++ = static_cast<char16_t>(inCharacter);
    } else {
        *outText++ = static_cast<char16_t>(0xD800 + ((inCharacter - 0x10000) >> 10));
        *outText++ = static_cast<char16_t>(0xDC00 + ((inCharacter - 0x10000) & 0x3FF));
    }
    return outText;
}

/// Goes through a small buffer, so that the result is neither filled beforehand nor much larger than it needs to be.
template <class Out, auto Decode, auto Encode, class In>
std::basic_string<Out> Transcode(const std::basic_string<In>& inText) {
    constexpr std::ptrdiff_t kGroupsPerStep = 32;
    constexpr std::ptrdiff_t kMostForGroup = 3 * (kGroup + 3);  // its last character may end behind it
    Out buffer[kGroupsPerStep * kMostForGroup];

    std::basic_string<Out> result;
    result.reserve(inText.size());
    const In* text = inText.data();
    const In* const end = text + inText.size();
    while (text < end) {
        Out* written = buffer;
        for (std::ptrdiff_t i = 0; i < kGroupsPerStep && text < end; ++i) {
            if (end - text >= kGroup && CopyAsciiGroup(text, written)) {
                text += kGroup;
                written += kGroup;
                continue;
            }
            const In* const groupEnd = text + std::min(kGroup, end - text);
            while (text < groupEnd) written = Encode(Decode(text, end), written);
        }
        result.append(buffer, written);
    }
    return result;
}

}  // namespace

UTF8String UTF16to8(const UTF16String& inText) {
    return Transcode<char, DecodeUTF16, EncodeUTF8>(inText);
}
UTF16String UTF8to16(const UTF8String& inText) {
    return Transcode<char16_t, DecodeUTF8, EncodeUTF16>(inText);
}

UTF16String AsciiToUTF16(const UTF8String& inText) {
    UTF16String result(inText.size(), u'\0');
    std::transform(inText.begin(), inText.end(), result.begin(), [](char c) { return static_cast<unsigned char>(c); });
    return result;
}

UTF16String StdToUTF16String(const UTF8String& inText) {
    return UTF8to16(inText);
}

UTF16String ReplaceInStringV(const UTF16String& inTemplate, const std::vector<UTF16String>& inArgs) {
    UTF16String result;
    for (std::size_t i = 0; i < inTemplate.size(); ++i) {
        const char16_t next = i + 1 < inTemplate.size() ? inTemplate[i + 1] : u'\0';
        if (inTemplate[i] != u'@' || next < u'0' || next > u'9') {
            result += inTemplate[i];
            continue;
        }
        const std::size_t index = next - u'0';
        if (index < inArgs.size()) result += inArgs[index];
        ++i;
    }
    return result;
}

UTF16String ConvertLineEndings(const UTF16String& inText, int inType) {
    const char16_t* ending = inType == kLineEnding_CRLF ? u"\r\n" : inType == kLineEnding_CR ? u"\r" : u"\n";
    UTF16String result;
    result.reserve(inText.size());
    for (std::size_t i = 0; i < inText.size(); ++i) {
        if (inText[i] != u'\r' && inText[i] != u'\n') {
            result += inText[i];
            continue;
        }
        if (inText[i] == u'\r' && i + 1 < inText.size() && inText[i + 1] == u'\n') ++i;
        result += ending;
    }
    return result;
}

UTF16String ToTitleCase(const UTF16String& inText) {
    static const locale_t sLocale = newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr);
    if (!sLocale) return inText;
    UTF16String result = inText;
    bool insideWord = false;
    for (char16_t& unit : result) {
        const bool isApostrophe = unit == u'\'' || unit == u'\u2019';  // "Don't", not "Don'T"
        if (!isApostrophe)
            unit = static_cast<char16_t>(insideWord ? towlower_l(unit, sLocale) : towupper_l(unit, sLocale));
        insideWord = iswalnum_l(unit, sLocale) || (isApostrophe && insideWord);
    }
    return result;
}

namespace {

/// Keys live as long as the process: they are made while the program loads and used until it is gone.
const UTF8String* Intern(const UTF8String& inText) {
    static auto& sLock = *new std::mutex;
    static auto& sTexts = *new std::unordered_set<UTF8String>;
    std::lock_guard lock(sLock);
    return &*sTexts.insert(inText).first;
}

}  // namespace

ImmutableString::ImmutableString() {
    static const UTF8String* const sEmpty = Intern({});
    mText = sEmpty;
}

ImmutableString::ImmutableString(const UTF8String& inText) : mText(Intern(inText)) {}
ImmutableString ImmutableString::CreateStatic(const char* inText) {
    return ImmutableString(UTF8String(inText));
}
const UTF8String& ImmutableString::AsUTF8() const {
    return *mText;
}
bool ImmutableString::IsEmpty() const {
    return mText->empty();
}

namespace {

constexpr std::size_t kGuidTextLength = 36;
constexpr std::size_t kGuidHyphens[] = {8, 13, 18, 23};

/// Position of the two digits of byte i in the text 00112233-4455-6677-8899-AABBCCDDEEFF.
constexpr std::size_t DigitsOfByte(std::size_t inByte) {
    return inByte * 2 + (inByte >= 4) + (inByte >= 6) + (inByte >= 8) + (inByte >= 10);
}

int HexDigit(char32_t inCharacter) {
    if (inCharacter >= '0' && inCharacter <= '9') return static_cast<int>(inCharacter - '0');
    const char32_t lower = inCharacter | 0x20;
    return lower >= 'a' && lower <= 'f' ? static_cast<int>(lower - 'a' + 10) : -1;
}

/// Builds an id from its bytes in the order of the text.
Guid GuidFromTextBytes(const std::uint8_t (&b)[16]) {
    return Guid(std::uint32_t(b[0]) << 24 | b[1] << 16 | b[2] << 8 | b[3], static_cast<std::uint16_t>(b[4] << 8 | b[5]),
                static_cast<std::uint16_t>(b[6] << 8 | b[7]), b[8], b[9], b[10], b[11], b[12], b[13], b[14], b[15]);
}

template <class Text>
Guid ParseGuid(const Text& inText) {
    if (inText.size() != kGuidTextLength) return {};
    for (const std::size_t hyphen : kGuidHyphens) {
        if (inText[hyphen] != '-') return {};
    }
    std::uint8_t bytes[16];
    for (std::size_t i = 0; i < 16; ++i) {
        const int high = HexDigit(inText[DigitsOfByte(i)]);
        const int low = HexDigit(inText[DigitsOfByte(i) + 1]);
        if (high < 0 || low < 0) return {};
        bytes[i] = static_cast<std::uint8_t>(high << 4 | low);
    }
    return GuidFromTextBytes(bytes);
}

}  // namespace

Guid Guid::CreateUnique() {
    thread_local boost::uuids::random_generator sGenerator;
    const boost::uuids::uuid id = sGenerator();
    std::uint8_t bytes[16];
    std::copy(id.begin(), id.end(), bytes);
    return GuidFromTextBytes(bytes);
}

Guid Guid::StringToGUID(const UTF16String& inText) {
    return ParseGuid(inText);
}
Guid Guid::StringToGUID(const UTF8String& inText) {
    return ParseGuid(inText);
}
UTF16String Guid::AsString() const {
    return AsciiToUTF16(AsUTF8String());
}

UTF8String Guid::AsUTF8String() const {
    char text[kGuidTextLength + 1];
    std::snprintf(text, sizeof text, "%08X-%04X-%04X-%02X%02X-%02X%02X%02X%02X%02X%02X", mData1, mData2, mData3,
                  mData4[0], mData4[1], mData4[2], mData4[3], mData4[4], mData4[5], mData4[6], mData4[7]);
    return text;
}

Guid Guid::FromFileBytes(const std::uint8_t (&b)[16]) {
    return Guid(std::uint32_t(b[3]) << 24 | b[2] << 16 | b[1] << 8 | b[0], static_cast<std::uint16_t>(b[5] << 8 | b[4]),
                static_cast<std::uint16_t>(b[7] << 8 | b[6]), b[8], b[9], b[10], b[11], b[12], b[13], b[14], b[15]);
}

void Guid::AsFileBytes(std::uint8_t (&outBytes)[16]) const {
    for (int i = 0; i < 4; ++i) outBytes[i] = static_cast<std::uint8_t>(mData1 >> (8 * i));
    for (int i = 0; i < 2; ++i) outBytes[4 + i] = static_cast<std::uint8_t>(mData2 >> (8 * i));
    for (int i = 0; i < 2; ++i) outBytes[6 + i] = static_cast<std::uint8_t>(mData3 >> (8 * i));
    std::copy(std::begin(mData4), std::end(mData4), outBytes + 8);
}

namespace {

/// Rounded decimal text without exponent; never "-0".
UTF8String FixedText(double inValue, std::uint32_t inDecimals) {
    constexpr std::uint32_t kMostDecimals = 1074;  // of a double that is written out in full
    const int decimals = static_cast<int>(std::min(inDecimals, kMostDecimals));
    UTF8String text(320 + static_cast<std::size_t>(decimals), '\0');
    const auto end = std::to_chars(text.data(), text.data() + text.size(), inValue, std::chars_format::fixed, decimals);
    text.resize(static_cast<std::size_t>(end.ptr - text.data()));
    if (text[0] == '-' && text.find_first_not_of("-0.") == UTF8String::npos) text.erase(0, 1);
    return text;
}

}  // namespace

UTF16String NumberToString(double inValue, std::uint32_t inMinIntegerDigits, std::uint32_t inMaxDecimals,
                           Flags<> inFlags, std::uint32_t inMaxLength) {
    UTF8String text = FixedText(inValue, inMaxDecimals);
    if (std::isfinite(inValue)) {
        if (!inFlags.HasAny(kNumberToString_KeepDecimals) && text.find('.') != UTF8String::npos) {
            text.resize(text.find_last_not_of('0') + 1);
            if (text.back() == '.') text.pop_back();
        }
        const std::size_t sign = text[0] == '-';
        const std::size_t digits = std::min(text.find('.'), text.size()) - sign;
        const std::size_t wanted = std::min(inMinIntegerDigits, inMaxLength);
        const bool blanks = inFlags.HasAny(kNumberToString_PadWithBlanks);
        if (digits < wanted) text.insert(blanks ? 0 : sign, wanted - digits, blanks ? ' ' : '0');
    }
    if (text.size() > inMaxLength) text.resize(inMaxLength);
    return AsciiToUTF16(text);
}

UTF16String NumberToMemoryString(double inBytes, std::uint32_t inDecimals, bool inDecimalUnits) {
    static constexpr const char16_t* kUnits[] = {u" bytes", u" KB", u" MB", u" GB", u" TB"};
    const double step = inDecimalUnits ? 1000 : 1024;
    std::size_t unit = 0;
    while (std::abs(inBytes) >= step && unit + 1 < std::size(kUnits)) {
        inBytes /= step;
        ++unit;
    }
    return NumberToString(inBytes, 1, unit == 0 ? 0 : inDecimals, kNumberToString_KeepDecimals) + kUnits[unit];
}

namespace {

bool IsBlank(char16_t inUnit) {
    return inUnit == u' ' || inUnit == u'\t' || inUnit == u'\r' || inUnit == u'\n';
}

/// The text without blanks at its ends and without a plus sign. Units that cannot stand in a number become '?'.
UTF8String NumberPart(const UTF16String& inText) {
    auto begin = inText.begin();
    auto end = inText.end();
    while (begin != end && IsBlank(*begin)) ++begin;
    while (end != begin && IsBlank(end[-1])) --end;
    if (end - begin > 1 && *begin == u'+' && begin[1] != u'-') ++begin;
    UTF8String text(static_cast<std::size_t>(end - begin), '?');
    std::transform(begin, end, text.begin(), [](char16_t c) { return c < 0x80 ? static_cast<char>(c) : '?'; });
    return text;
}

/// from_chars also takes "inf" and "nan", which are words and not numbers here.
bool StartsWithDigits(const UTF8String& inText) {
    std::size_t digit = inText.starts_with('-') ? 1 : 0;
    if (inText.compare(digit, 1, ".") == 0) ++digit;
    return digit < inText.size() && inText[digit] >= '0' && inText[digit] <= '9';
}

template <class T>
bool ParseNumber(const UTF16String& inText, T& outValue, Flags<> inFlags) {
    const UTF8String text = NumberPart(inText);
    if (!StartsWithDigits(text)) return false;
    const char* const end = text.data() + text.size();
    T value{};
    const auto parsed = std::from_chars(text.data(), end, value);
    if (parsed.ec != std::errc()) return false;
    if (parsed.ptr != end && !inFlags.HasAny(kStringToNumber_AllowSuffix)) return false;
    if (inFlags.HasAny(kStringToNumber_IntegerOnly) &&
        std::any_of(text.data(), parsed.ptr, [](char c) { return c != '-' && (c < '0' || c > '9'); }))
        return false;
    outValue = value;
    return true;
}

}  // namespace

bool StringToNumber(const UTF16String& inText, std::int32_t& outValue, Flags<> inFlags) {
    return ParseNumber(inText, outValue, inFlags);
}
bool StringToNumber(const UTF16String& inText, std::uint32_t& outValue, Flags<> inFlags) {
    return ParseNumber(inText, outValue, inFlags);
}
bool StringToNumber(const UTF16String& inText, std::int64_t& outValue, Flags<> inFlags) {
    return ParseNumber(inText, outValue, inFlags);
}
bool StringToNumber(const UTF16String& inText, double& outValue, Flags<> inFlags) {
    return ParseNumber(inText, outValue, inFlags);
}

}  // namespace vidavad::utility

std::size_t std::hash<vidavad::utility::Guid>::operator()(const vidavad::utility::Guid& inGuid) const noexcept {
    std::uint8_t bytes[16];
    inGuid.AsFileBytes(bytes);
    return std::hash<std::string_view>()({reinterpret_cast<const char*>(bytes), sizeof bytes});
}
