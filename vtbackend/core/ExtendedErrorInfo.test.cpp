/*
 * Checks what counts as an error and how the mark of the link-media warning moves through the list
 * of warnings.
 */
#include "vtbackend/core/ExtendedErrorInfo.h"

#include <gtest/gtest.h>

using vtb::ExtendedErrorInfo;

TEST(ExtendedErrorInfo, OnlyErrorsCountAsErrors) {
    ExtendedErrorInfo error;
    error.SetWasCancelled();
    error.AddWarning(u"late", false);
    EXPECT_FALSE(error.HasError());
    error.SetFlags(ExtendedErrorInfo::kFlag_Error);
    EXPECT_TRUE(error.HasError());
    error.Clear();
    EXPECT_FALSE(error.HasError() || error.WasCancelled() || error.GetWarningCount());
    // Text alone makes an error, even with code 0.
    EXPECT_TRUE(ExtendedErrorInfo(0, u"no text").HasError());
}

TEST(ExtendedErrorInfo, TheLastLinkMediaWarningIsTheOneThatIsCleared) {
    ExtendedErrorInfo error;
    error.AddWarning(u"a", true);
    // Moves the mark from index 0 to 1. The clearing below therefore erases "b", and "c" moves up
    // to index 1.
    error.AddWarning(u"b", true);
    error.AddWarning(u"c", false);
    for (int i = 0; i < 2; ++i) {  // a second call finds none
        error.ClearLinkMediaWarning();
        ASSERT_EQ(error.GetWarningCount(), 2u);
        EXPECT_EQ(error.GetWarningText(0), u"a");
        EXPECT_EQ(error.GetWarningText(1), u"c");
        EXPECT_EQ(error.GetWarningText(2), u"");
        EXPECT_FALSE(error.GetHasLinkMediaWarning());
    }
}
