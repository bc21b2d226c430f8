/// The application's names, version and folders.
#pragma once

#include "vtbackend/layers/vidavad/Types.h"

#include <cstdint>

namespace vtb {

class AppConstants {
public:
    enum VersionType { kVersionType_Number = 0, kVersionType_MarketingYear = 1 };  // what stands for the major version

    static vidavad::UTF16String GetAppName();
    static vidavad::UTF16String GetCompanyName();
    static vidavad::UTF16String GetFullAppName(bool inWithSuite);  // the suite's family and the marketing year too
    static vidavad::UTF16String GetAppNameForXmp();                // the creator tool of what we write
    static vidavad::UTF16String GetMainWindowClass();
    static vidavad::UTF16String GetQuillmeshSpecifier();  // our name in messages between applications

    static vidavad::UTF16String GetMajorVersion(VersionType inType);
    static vidavad::UTF16String GetMajorMinor(VersionType inType);
    static vidavad::UTF16String GetMajorMinorSub(VersionType inType);
    static vidavad::UTF16String GetVersionBuild(VersionType inType);  // major, minor, sub version and build number
    static vidavad::UTF16String GetBuildNumber();
    static vidavad::UTF16String GetPrefsVersion();
    static vidavad::UTF16String GetGMVersion();

    static std::uint8_t GetBuildDay();  // 0 when the compiler gave no date
    static std::uint8_t GetBuildMonth();
    static std::uint16_t GetBuildYear();

    /// Full paths with a separator at the end. The first holds the folders of all versions.
    static vidavad::UTF16String GetApplicationSpecificTempFolderUnversioned();
    static vidavad::UTF16String GetApplicationSpecificTempFolder();
};

}  // namespace vtb
