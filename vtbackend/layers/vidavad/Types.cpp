/*
 * Builds UTF-16 text by appending to one string. The overloads for narrow text, truth values and
 * numbers first turn their argument into UTF-16 units, mostly by handing it to another overload,
 * and return the stream so that calls can be chained. Nothing is locked, so a stream belongs to
 * one thread at a time.
 */
#include "vtbackend/layers/vidavad/Types.h"

#include "vtbackend/layers/vidavad/Text.h"

#include <charconv>

namespace vidavad {

namespace {

// The longest results, -9223372036854775808 and 18446744073709551615, have 20 characters, so 24
// are enough. to_chars writes no terminating zero; its end pointer bounds the copy, which widens
// the characters.
template <class T>
UTF16String IntegerText(T inValue) {
    char digits[24];
    return UTF16String(digits, std::to_chars(digits, digits + sizeof digits, inValue).ptr);
}

}  // namespace

UTF16StringStream& UTF16StringStream::operator<<(const UTF16String& inText) {
    mText += inText;
    return *this;
}
UTF16StringStream& UTF16StringStream::operator<<(const char16_t* inText) {
    mText += inText;
    return *this;
}
UTF16StringStream& UTF16StringStream::operator<<(char16_t inUnit) {
    mText += inUnit;
    return *this;
}
UTF16StringStream& UTF16StringStream::operator<<(const char* inText) {
    return *this << utility::AsciiToUTF16(inText);
}
UTF16StringStream& UTF16StringStream::operator<<(const UTF8String& inText) {
    return *this << utility::UTF8to16(inText);
}
// Both choices are char16_t, which selects the overload for a single unit and not the one for
// integers.
UTF16StringStream& UTF16StringStream::operator<<(bool inValue) {
    return *this << (inValue ? u'1' : u'0');
}

UTF16StringStream& UTF16StringStream::operator<<(std::int32_t inValue) {
    return *this << IntegerText(inValue);
}
UTF16StringStream& UTF16StringStream::operator<<(std::uint32_t inValue) {
    return *this << IntegerText(inValue);
}
UTF16StringStream& UTF16StringStream::operator<<(std::int64_t inValue) {
    return *this << IntegerText(inValue);
}
UTF16StringStream& UTF16StringStream::operator<<(std::uint64_t inValue) {
    return *this << IntegerText(inValue);
}

UTF16StringStream& UTF16StringStream::operator<<(double inValue) {
    char digits[32];
    // Six significant digits: 0.25 stays 0.25 and 1234567 becomes 1.23457e+06, well within the 32
    // characters.
    const auto end = std::to_chars(digits, digits + sizeof digits, inValue, std::chars_format::general, 6);
    mText.append(digits, end.ptr);
    return *this;
}

UTF16StringStream& UTF16StringStream::flush() {
    return *this;
}
// The reference follows later appends and ends with the stream.
const UTF16String& UTF16StringStream::str() const {
    return mText;
}

}  // namespace vidavad
