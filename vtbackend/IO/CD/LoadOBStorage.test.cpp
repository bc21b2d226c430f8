/*
 * Puts a copied module under the burning library's name into the program's folder, expects burning
 * to be unavailable, and then expects another thread to load a library.
 */
#include "vtbackend/IO/CD/LoadOBStorage.h"

#include "support/FormatFolder.h"
#include "support/TempFolder.h"
#include "vtbackend/layers/vidavad/FileSupport.h"

#include <dlfcn.h>
#include <gtest/gtest.h>
#include <thread>

TEST(LoadOBStorage, ALibraryThatCrashesWhenItIsLoadedIsLeftOutAndKeepsNobodyFromLoadingOthers) {
    using namespace vidavad::filesupport;
    test::FormatFolder modules;
    modules.AddScripted("A");
    const test::TempFolder folder;
    const std::filesystem::path crashes = folder.Path() / "Crashes";
    std::filesystem::create_directory(crashes);
    std::filesystem::copy_file(modules.GetModulePath("A"), crashes / "OB_Storage_w64.dll");
    const Dir before = Dir::AppDir();
    commondirs::Set(commondirs::kAppDir, Dir(crashes.u16string()));
    // The answer is kept for the process, so the folder must be set before this question and can
    // be set back right after.
    EXPECT_FALSE(vtb::IsCDBurningAvailable());
    commondirs::Set(commondirs::kAppDir, before);
    std::thread([] { EXPECT_NE(::dlopen("libutil.so.1", RTLD_NOW | RTLD_LOCAL), nullptr); }).join();
}
