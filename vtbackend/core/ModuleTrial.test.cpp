/*
 * Tries one module that loads and one that hangs, with no patience for either.
 */
#include "vtbackend/core/ModuleTrial.h"

#include "support/FormatFolder.h"

#include <gtest/gtest.h>

TEST(ModuleTrial, WaitsForAModuleAsLongAsItIsAtWork) {
    // At zero each poll returns at once, so only the child's process state can tell work from a
    // hang.
    constexpr std::chrono::milliseconds kTooShortToLoadAnything{0};
    test::FormatFolder folder;
    folder.AddScripted("Works");
    std::filesystem::copy_file(folder.GetModulePath("Works"), folder.GetModulePath("Hangs"));
    EXPECT_TRUE(vtb::SurvivesLoading(folder.GetModulePath("Works").u16string(), kTooShortToLoadAnything));
    EXPECT_FALSE(vtb::SurvivesLoading(folder.GetModulePath("Hangs").u16string(), kTooShortToLoadAnything));
}
