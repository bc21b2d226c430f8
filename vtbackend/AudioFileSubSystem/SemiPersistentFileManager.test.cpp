#include "vtbackend/AudioFileSubSystem/SemiPersistentFileManager.h"

#include "support/TempFolder.h"
#include "support/TestDrive.h"
#include "support/WaveFile.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <thread>

namespace {

TEST(TempRenders, GoWithTheirFirstTokenUnlessTheyShallStay) {
    const test::TempFolder folder;
    auto& manager = vtb::SemiPersistentFileManager::GetInstance();
    const auto exists = [&](const char* inName) { return std::filesystem::exists(folder.Path() / inName); };
    for (const char* name : {"a.wav", "A.wav", "b.wav"}) test::WriteFile(folder / name, {1});

    auto first = manager.GetTokenForTempRender(folder / "a.wav");
    auto second = manager.GetTokenForTempRender(folder / "a.wav");
    auto kept = manager.GetTokenForTempRender(folder / "b.wav");
    first.reset();
    EXPECT_FALSE(exists("a.wav"));
    EXPECT_TRUE(exists("A.wav"));

    test::WriteFile(folder / "a.wav", {1});  // another file by now
    second.reset();
    EXPECT_TRUE(exists("a.wav"));

    manager.NotifyTempRenderShouldStay(folder / "b.wav");
    kept.reset();
    EXPECT_TRUE(exists("b.wav"));
}

TEST(TempRendersThreads, OnASleepingDriveKeepNobodyWaitingWhoUsesAnother) {
    test::TestDrive drive;
    const test::TempFolder folder;
    auto& manager = vtb::SemiPersistentFileManager::GetInstance();
    test::WriteFile(drive / "a.wav", {1});
    auto token = manager.GetTokenForTempRender(drive / "a.wav");
    drive.Sleep();
    std::thread end([&] { token.reset(); });
    drive.WaitUntilAsked();
    manager.NotifyTempRenderShouldStay(folder / "b.wav");
    drive.Wake();
    end.join();
    EXPECT_FALSE(std::filesystem::exists(drive.GetFolder() / "a.wav"));
}

}  // namespace
