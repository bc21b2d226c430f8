/// Conversions between text forms, interned keys, ids and number texts.
#pragma once

#include "vtbackend/layers/vidavad/RefCounting.h"
#include "vtbackend/layers/vidavad/Types.h"

#include <compare>
#include <cstdint>
#include <functional>
#include <vector>

namespace vidavad::utility {

// Conversions never throw; each invalid sequence becomes U+FFFD.
UTF8String UTF16to8(const UTF16String&);
UTF16String UTF8to16(const UTF8String&);
UTF16String AsciiToUTF16(const UTF8String&);      // one byte, one unit (0x00..0xFF)
UTF16String StdToUTF16String(const UTF8String&);  // "system byte code page": UTF-8 on Linux

// @0 to @9 replaced in one pass; placeholders without an argument become empty.
UTF16String ReplaceInStringV(const UTF16String& inTemplate, const std::vector<UTF16String>& inArgs);
template <class... A>
UTF16String ReplaceInString(const UTF16String& inTemplate, const A&... inArgs) {
    return ReplaceInStringV(inTemplate, {UTF16String(inArgs)...});
}

enum LineEnding { kLineEnding_LF = 0, kLineEnding_CR = 1, kLineEnding_CRLF = 2 };
UTF16String ConvertLineEndings(const UTF16String&, int inType);
UTF16String ToTitleCase(const UTF16String&);

// An interned, copyable key. Order and equality follow the text.
class ImmutableString {
public:
    ImmutableString();  // the empty key
    static ImmutableString CreateStatic(const char* inText);
    explicit ImmutableString(const UTF8String& inText);
    const UTF8String& AsUTF8() const;
    bool IsEmpty() const;
    bool operator==(const ImmutableString& r) const { return mText == r.mText; }
    bool operator<(const ImmutableString& r) const { return AsUTF8() < r.AsUTF8(); }

private:
    const UTF8String* mText;
};

class Guid {
public:
    constexpr Guid() = default;  // all zero: "no id", "any operation"
    constexpr Guid(std::uint32_t a, std::uint16_t b, std::uint16_t c, std::uint8_t d0, std::uint8_t d1, std::uint8_t d2,
                   std::uint8_t d3, std::uint8_t d4, std::uint8_t d5, std::uint8_t d6, std::uint8_t d7)
        : mData1(a), mData2(b), mData3(c), mData4{d0, d1, d2, d3, d4, d5, d6, d7} {}
    static Guid CreateUnique();                    // random, any thread
    static Guid StringToGUID(const UTF16String&);  // bad text gives the null Guid
    static Guid StringToGUID(const UTF8String&);
    UTF16String AsString() const;  // 36 characters
    UTF8String AsUTF8String() const;
    static Guid FromFileBytes(
        const std::uint8_t (&inBytes)[16]);  // three little-endian fields (u32, u16, u16), then eight bytes
    void AsFileBytes(std::uint8_t (&outBytes)[16]) const;
    constexpr bool IsNull() const { return *this == Guid(); }
    auto operator<=>(const Guid&) const = default;  // field order, as the text sorts
private:
    std::uint32_t mData1{};
    std::uint16_t mData2{}, mData3{};
    std::uint8_t mData4[8]{};
};

enum : std::uint32_t {
    kNumberToString_PadWithBlanks = 2,
    kNumberToString_KeepDecimals = 16,
    kStringToNumber_IntegerOnly = 1,
    kStringToNumber_AnyNumber = 2,
    kStringToNumber_AllowSuffix = 4
};
UTF16String NumberToString(double inValue, std::uint32_t inMinIntegerDigits = 1, std::uint32_t inMaxDecimals = 2,
                           Flags<> inFlags = {}, std::uint32_t inMaxLength = 31);
UTF16String NumberToMemoryString(double inBytes, std::uint32_t inDecimals, bool inDecimalUnits);
bool StringToNumber(const UTF16String&, std::int32_t& outValue, Flags<> inFlags = {});
bool StringToNumber(const UTF16String&, std::uint32_t& outValue, Flags<> inFlags = {});
bool StringToNumber(const UTF16String&, std::int64_t& outValue, Flags<> inFlags = {});
bool StringToNumber(const UTF16String&, double& outValue, Flags<> inFlags = {});

}  // namespace vidavad::utility

template <>
struct std::hash<vidavad::utility::Guid> {
    std::size_t operator()(const vidavad::utility::Guid&) const noexcept;
};
