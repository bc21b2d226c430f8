/*
 * Composes the application's names, version strings and folders as UTF-16 text from a few
 * constants and the version macros. Longer forms call shorter ones: the build version extends the
 * sub version, which extends minor and major, and the window class, preferences version and
 * versioned folder all rest on GetMajorVersion. Changing the major number therefore moves all of
 * these together. The build date is cut separately from the compiler's date text.
 */
#include "vtbackend/core/AppConstants.h"

#include "vtbackend/core/PathUtils.h"
#include "vtbackend/layers/vidavad/Config.h"
#include "vtbackend/layers/vidavad/FileSupport.h"
#include "vtbackend/layers/vidavad/Text.h"

#include <cstdlib>

namespace vtb {

using vidavad::UTF16String;
using vidavad::UTF8String;
using vidavad::filesupport::Dir;

namespace {

// Replaces the major number for kVersionType_MarketingYear, and is also the build year when the
// compiler gives no date.
constexpr int kMarketingYear = 2026;
constexpr char16_t kCompanyName[] = u"Corvane";
constexpr char16_t kAppName[] = u"Velto";

UTF16String Text(int inNumber) {
    return vidavad::utility::AsciiToUTF16(std::to_string(inNumber));
}

/// The compiler's date, as in "Jan  5 2026", or with question marks when it has none.
struct BuildDate {
    static constexpr std::string_view kText = __DATE__;
    static constexpr bool kIsKnown = kText.find('?') == std::string_view::npos;

    // A string_view's data need not end in a null where the view ends, so the piece is copied
    // before atoi reads it. atoi skips the padding of a one-digit day: " 5" gives 5.
    static int Number(std::size_t inStart, std::size_t inLength) {
        return std::atoi(UTF8String(kText.substr(inStart, inLength)).c_str());
    }
};

}  // namespace

UTF16String AppConstants::GetAppName() {
    return kAppName;
}
UTF16String AppConstants::GetCompanyName() {
    return kCompanyName;
}

UTF16String AppConstants::GetFullAppName(bool inWithSuite) {
    const UTF16String name = GetCompanyName() + u" " + GetAppName();
    if (!inWithSuite) return name;
    // Built on the first call with inWithSuite and kept; the early return above keeps the short
    // name out of it.
    static const UTF16String sWithSuite =
        name + u" " + vidavad::config::GetSuiteClientFamily() + u" " + GetMajorVersion(kVersionType_MarketingYear);
    return sWithSuite;
}

UTF16String AppConstants::GetAppNameForXmp() {
    static const UTF16String sName = GetFullAppName(false) + u" " + GetMajorMinor(kVersionType_Number) + u" (" +
                                     vidavad::config::GetClientPlatform() + u")";
    return sName;
}

UTF16String AppConstants::GetMainWindowClass() {
    return u"velto" + GetMajorVersion(kVersionType_Number);
}
UTF16String AppConstants::GetQuillmeshSpecifier() {
    return u"velto-" + GetPrefsVersion();
}

// The type swaps the major part alone; minor, sub version and build number are the same for both
// types.
UTF16String AppConstants::GetMajorVersion(VersionType inType) {
    return Text(inType == kVersionType_MarketingYear ? kMarketingYear : VT_VERSION_MAJOR);
}
UTF16String AppConstants::GetMajorMinor(VersionType inType) {
    return GetMajorVersion(inType) + u"." + Text(VT_VERSION_MINOR);
}
UTF16String AppConstants::GetMajorMinorSub(VersionType inType) {
    return GetMajorMinor(inType) + u"." + Text(VT_VERSION_SUB);
}
UTF16String AppConstants::GetVersionBuild(VersionType inType) {
    return GetMajorMinorSub(inType) + u"." + GetBuildNumber();
}
UTF16String AppConstants::GetBuildNumber() {
    return Text(VT_BUILD_NUMBER);
}
// Minor and sub versions are left out on purpose of the format, so they change neither the
// versioned temp folder nor the Quillmesh specifier.
UTF16String AppConstants::GetPrefsVersion() {
    return GetMajorVersion(kVersionType_Number) + u".0";
}
UTF16String AppConstants::GetGMVersion() {
    return GetMajorVersion(kVersionType_Number) + u".0";
}

std::uint8_t AppConstants::GetBuildDay() {
    return BuildDate::kIsKnown ? static_cast<std::uint8_t>(BuildDate::Number(4, 2)) : 0;
}

// Each month takes three letters, so "Mar" is found at 6 and gives 6 / 3 + 1 = 3. Question marks
// are not found and give 0.
std::uint8_t AppConstants::GetBuildMonth() {
    constexpr std::string_view kMonths = "JanFebMarAprMayJunJulAugSepOctNovDec";
    const std::size_t found = kMonths.find(BuildDate::kText.substr(0, 3));
    return found == std::string_view::npos ? 0 : static_cast<std::uint8_t>(found / 3 + 1);
}

// Without a date this falls back to the marketing year, whereas day and month give 0.
std::uint16_t AppConstants::GetBuildYear() {
    return static_cast<std::uint16_t>(BuildDate::kIsKnown ? BuildDate::Number(7, 4) : kMarketingYear);
}

UTF16String AppConstants::GetApplicationSpecificTempFolderUnversioned() {
    const Dir folder(Dir(vidavad::filesupport::commondirs::UserCacheDir(), GetCompanyName()), GetAppName());
    return pathutils::AddTrailingSlashIfNeeded(folder.FullPath());
}

// The version can be appended directly because the unversioned path already ends in a separator.
UTF16String AppConstants::GetApplicationSpecificTempFolder() {
    return pathutils::AddTrailingSlashIfNeeded(GetApplicationSpecificTempFolderUnversioned() + GetPrefsVersion());
}

}  // namespace vtb
