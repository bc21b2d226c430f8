#include "vtbackend/queues/AsyncOperationError.h"

#include "support/AudioStore.h"
#include "support/ChildProcess.h"
#include "vtbackend/layers/vidavad/Debug.h"

#include <gtest/gtest.h>

#include <filesystem>

using vtb::AsyncOperationError;

TEST(AsyncOperationError, WarningsAloneAreNoError) {
    AsyncOperationError error;
    error.AddWarning(u"one");
    error.AddWarning(u"two");
    EXPECT_FALSE(error.HasError());
    EXPECT_EQ(error.GetWarningCount(), 2u);
    EXPECT_EQ(error.GetWarningText(1), u"two");
    EXPECT_EQ(error.GetWarningText(2), u"");
    error.SetErrorText(u"text");
    EXPECT_TRUE(error.HasError());
    EXPECT_TRUE(AsyncOperationError(7, u"").HasError());
}

TEST(AsyncOperationError, ReadyMadeRecordsSayWhatHappenedToTheUserAndToTheTrace) {
    std::string traced;
    vidavad::debug::SetTraceSink([&](const std::string& inLine) { traced += inLine.substr(inLine.find("> ") + 2); });
    AsyncOperationError error;
    error.AddWarning(u"dropped");
    vtb::CreateMachineExceptionError(error, 0xC0000005);
    EXPECT_EQ(error.GetErrorCode(), -1);
    EXPECT_EQ(error.GetErrorText(), u"A severe error was encountered (Code C0000005).");
    EXPECT_EQ(error.GetWarningCount(), 0u);
    EXPECT_EQ(traced, "");

    vidavad::debug::SetTraceLevel("AsyncOperation", 5);
    vidavad::debug::SetTraceLevel("VtLog.Error", 5);
    vtb::CreateUnknownExceptionError(error, 1);
    EXPECT_EQ(error.GetErrorText(), u"An unknown exception was caught (Code 00000001).");
    error = vtb::CreateTempFileWriteError();
    EXPECT_EQ(error.GetErrorText(), u"An error was encountered: Unable to write data to the temporary file system.");
    EXPECT_EQ(traced,
              "<AsyncOperation> <5> An unknown exception was caught (Code 00000001).\r\n"
              "<VtLog.Error> <5> An error was encountered in an operation: Unable to write data to the temporary file "
              "system.\r\n");
    vidavad::debug::SetTraceLevel("AsyncOperation", 0);
    vidavad::debug::SetTraceLevel("VtLog.Error", 0);
    vidavad::debug::SetTraceSink({});
}

TEST(AsyncOperationError, SaysWhyATempFolderTakesNothing) {
    if (test::RunAsOrdinaryUser()) return;
    using std::filesystem::perms;
    const test::AudioStore store;
    const std::filesystem::path folder = store.TempDir();
    const auto hasText = [](const char16_t* inText) {
        return vtb::CreateTempFileWriteError().GetErrorText().find(inText) != std::u16string::npos;
    };
    EXPECT_TRUE(hasText(u"must stay free"));
    std::filesystem::permissions(folder, perms::owner_read | perms::owner_exec);
    EXPECT_TRUE(hasText(u"takes no files: Permission denied."));
    EXPECT_FALSE(hasText(u"must stay free"));
    std::filesystem::permissions(folder, perms::owner_all);
}
