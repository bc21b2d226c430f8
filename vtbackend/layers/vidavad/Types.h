/// Text types, the debug pages' text stream, and the half-open range.
#pragma once

#include <boost/rational.hpp>

#include <cstdint>
#include <string>

namespace vidavad {

using UTF8String = std::string;
using UTF16String = std::u16string;

// Text stream of the debug-monitor pages. A std::basic_ostream<char16_t> fails at the first number: it has no facets.
class UTF16StringStream {
public:
    UTF16StringStream& operator<<(const UTF16String&);
    UTF16StringStream& operator<<(const char16_t*);
    UTF16StringStream& operator<<(char16_t);
    UTF16StringStream& operator<<(const char*);        // one byte, one unit
    UTF16StringStream& operator<<(const UTF8String&);  // decoded from UTF-8
    UTF16StringStream& operator<<(bool);               // 0 or 1
    UTF16StringStream& operator<<(std::int32_t);
    UTF16StringStream& operator<<(std::uint32_t);
    UTF16StringStream& operator<<(std::int64_t);
    UTF16StringStream& operator<<(std::uint64_t);
    UTF16StringStream& operator<<(double);  // as "%g"
    UTF16StringStream& flush();             // nothing to do
    const UTF16String& str() const;

private:
    UTF16String mText;
};

// [start, end)
template <class T>
struct value_range {
    T start{};
    T end{};
    value_range() = default;
    value_range(T inStart, T inEnd) : start(inStart), end(inEnd) {}
    bool operator==(const value_range&) const = default;
};

}  // namespace vidavad
namespace lumcore = vidavad;
