/*
 * Checks that the composed strings agree with their parts, that the folders nest as expected and
 * that the build carries a date. Expectations use the getters for version numbers, so a new
 * version needs no change here, while the names are spelled out.
 */
#include "vtbackend/core/AppConstants.h"

#include "vtbackend/layers/vidavad/FileSupport.h"

#include <gtest/gtest.h>

using vtb::AppConstants;

TEST(AppConstants, VersionsAreBuiltFromOneNumber) {
    const auto number = AppConstants::kVersionType_Number, year = AppConstants::kVersionType_MarketingYear;
    const auto major = AppConstants::GetMajorVersion(number);
    EXPECT_EQ(AppConstants::GetVersionBuild(number),
              AppConstants::GetMajorMinorSub(number) + u"." + AppConstants::GetBuildNumber());
    // Five characters are the four digits of the year and the dot.
    EXPECT_EQ(AppConstants::GetMajorMinor(year).substr(0, 5), AppConstants::GetMajorVersion(year) + u".");
    EXPECT_EQ(AppConstants::GetPrefsVersion(), major + u".0");
    EXPECT_EQ(AppConstants::GetMainWindowClass(), u"velto" + major);
    EXPECT_EQ(AppConstants::GetQuillmeshSpecifier(), u"velto-" + major + u".0");
}

TEST(AppConstants, NamesAndFolders) {
    EXPECT_EQ(AppConstants::GetFullAppName(false), u"Corvane Velto");
    EXPECT_EQ(AppConstants::GetFullAppName(true),
              u"Corvane Velto Suite " + AppConstants::GetMajorVersion(AppConstants::kVersionType_MarketingYear));
    // The platform is spelled out, so this expectation holds on Linux alone.
    EXPECT_EQ(AppConstants::GetAppNameForXmp(),
              u"Corvane Velto " + AppConstants::GetMajorMinor(AppConstants::kVersionType_Number) + u" (Linux)");
    const auto cache = vidavad::filesupport::commondirs::UserCacheDir().FullPath();
    EXPECT_EQ(AppConstants::GetApplicationSpecificTempFolder(),
              cache + u"/Corvane/Velto/" + AppConstants::GetPrefsVersion() + u"/");
}

TEST(AppConstants, TheBuildHasADate) {
    // Month and day must not be 0, so a compiler without a date fails here even though the year
    // falls back to the marketing year.
    EXPECT_GE(AppConstants::GetBuildYear(), 2025);
    EXPECT_TRUE(AppConstants::GetBuildMonth() >= 1 && AppConstants::GetBuildMonth() <= 12);
    EXPECT_TRUE(AppConstants::GetBuildDay() >= 1 && AppConstants::GetBuildDay() <= 31);
}
