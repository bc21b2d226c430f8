// Paths: how they are taken apart, and their form for the system.
#include "vtbackend/layers/vidavad/FileNames.h"
#include "vtbackend/layers/vidavad/FileSupport.Internal.h"

#include <boost/nowide/utf/utf.hpp>

#include <unistd.h>
#include <cerrno>
#include <climits>
#include <cstring>
#include <filesystem>
#include <iterator>

namespace vidavad::filesupport {

namespace {

constexpr char16_t kSeparator = utility::FileUtils::kFilePathSeparator;

using boost::nowide::utf::utf_traits;

bool IsCodePoint(boost::nowide::utf::code_point inDecoded) {
    return inDecoded != boost::nowide::utf::illegal && inDecoded != boost::nowide::utf::incomplete;
}

// The units that stand for the bytes 80 to FF where these are not part of valid UTF-8. Bytes below 80 always are, so
// no unit can smuggle in a separator or a zero.
constexpr char16_t kByteUnits = 0xDC00, kFirstByteUnit = 0xDC80, kLastByteUnit = 0xDCFF;

void RemoveLastCharacter(UTF16String& ioText) {
    constexpr auto isPart = [](char16_t inUnit, char16_t inFirst) {
        return inUnit >= inFirst && inUnit < inFirst + 0x400;
    };
    const bool isPair = ioText.size() > 1 && isPart(ioText.back(), 0xDC00) && isPart(ioText[ioText.size() - 2], 0xD800);
    ioText.resize(ioText.size() - (isPair ? 2 : 1));
}

void AppendSurrogate(char16_t inUnit, UTF8String& ioPath) {
    ioPath += static_cast<char>(0xE0 | (inUnit >> 12));
    ioPath += static_cast<char>(0x80 | ((inUnit >> 6) & 0x3F));
    ioPath += static_cast<char>(0x80 | (inUnit & 0x3F));
}

}  // namespace

void Fail(const UTF8String& inWhat, int inErrno) {
    throw file_exception(inWhat + ": " + std::strerror(inErrno), inErrno);
}

void Fail(const char* inAction, const UTF16String& inPath, int inErrno) {
    Fail(UTF8String(inAction) + " \"" + utility::UTF16to8(inPath) + '"', inErrno);
}

UTF8String SystemPath(const char* inAction, const UTF16String& inPath) {
    if (inPath.find(u'\0') != UTF16String::npos) Fail(inAction, inPath, EINVAL);
    return ToNativePath(inPath);
}

UTF16String ParentPath(const UTF16String& inPath) {
    const auto separator = inPath.rfind(kSeparator);
    if (separator == UTF16String::npos) return {};
    const auto end = inPath.find_last_not_of(kSeparator, separator);
    return end == UTF16String::npos ? UTF16String(1, kSeparator) : inPath.substr(0, end + 1);
}

UTF16String LastName(const UTF16String& inPath) {
    return inPath.substr(inPath.rfind(kSeparator) + 1);
}

UTF16String Join(const UTF16String& inFolder, const UTF16String& inName) {
    if (inFolder.empty() || inFolder.back() == kSeparator) return inFolder + inName;
    return inFolder + kSeparator + inName;
}

UTF16String FollowLinks(const UTF16String& inPath) {
    constexpr int kMostLinks = 40;  // as many as the system follows
    UTF16String path = inPath;
    for (int links = 0; links <= kMostLinks; ++links) {
        UTF8String target(4096, '\0');
        const auto length = ::readlink(SystemPath("cannot follow", path).c_str(), target.data(), target.size());
        if (length < 0) return path;  // no link, or nothing there
        target.resize(static_cast<std::size_t>(length));
        const auto next = FromNativePath(target);
        path = next.starts_with(kSeparator) ? next : Join(ParentPath(path), next);
    }
    Fail("cannot follow", inPath, ELOOP);
}

UTF8String GetRealPath(const File& inFile) {
    std::error_code error;
    const std::filesystem::path path = std::filesystem::absolute(ToNativePath(inFile.FullPath()), error);
    const std::filesystem::path real = std::filesystem::weakly_canonical(path, error);
    return error ? path.string() : real.string();
}

UTF16String MakeFileName(UTF16String inTitle, const UTF16String& inSuffix, UTF16String inExtension,
                         std::size_t inMostBytes) {
    const std::size_t suffix = ToNativePath(inSuffix).size();
    for (;;) {
        const std::size_t title = ToNativePath(inTitle).size(), extension = ToNativePath(inExtension).size();
        if (title + suffix + extension <= inMostBytes || title + extension == 0)
            return inTitle + inSuffix + inExtension;
        RemoveLastCharacter(title >= extension ? inTitle : inExtension);
    }
}

UTF8String ToNativePath(const UTF16String& inPath) {
    UTF8String path;
    path.reserve(inPath.size());
    for (auto unit = inPath.begin(); unit != inPath.end();) {
        auto next = unit;
        const auto code = utf_traits<char16_t>::decode(next, inPath.end());
        if (IsCodePoint(code)) {
            utf_traits<char>::encode(code, std::back_inserter(path));
            unit = next;
            continue;
        }
        if (*unit >= kFirstByteUnit && *unit <= kLastByteUnit) {
            path += static_cast<char>(*unit - kByteUnits);
        } else {
            AppendSurrogate(*unit, path);
        }
        ++unit;
    }
    return path;
}

UTF16String FromNativePath(const UTF8String& inPath) {
    UTF16String path;
    path.reserve(inPath.size());
    for (auto byte = inPath.begin(); byte != inPath.end();) {
        auto next = byte;
        const auto code = utf_traits<char>::decode(next, inPath.end());
        if (IsCodePoint(code)) {
            utf_traits<char16_t>::encode(code, std::back_inserter(path));
            byte = next;
        } else {
            path += static_cast<char16_t>(kByteUnits + static_cast<unsigned char>(*byte));
            ++byte;
        }
    }
    return path;
}

}  // namespace vidavad::filesupport
