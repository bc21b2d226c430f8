#include "vtbackend/layers/vidavad/LibraryFiles.h"
#include "support/TempFolder.h"

#include <gtest/gtest.h>

using namespace vidavad::filesupport;

TEST(LibraryFiles, TheProgramsOwnFolderGoesFirst) {
    constexpr char16_t kSounds[] = u"Support Files/Metronome";
    const Dir brought = commondirs::BesideProgramOrLibrary(kSounds);
    EXPECT_EQ(brought.GetFiles().size(), 30u);

    test::TempFolder folder;
    const Dir program(folder.Path().u16string());
    commondirs::Set(commondirs::kAppDir, program);
    EXPECT_EQ(commondirs::BesideProgramOrLibrary(kSounds), brought);
    Dir(program, u"Support Files").Create();  // with other things in it
    EXPECT_EQ(commondirs::BesideProgramOrLibrary(kSounds), brought);
    Dir(program, kSounds).Create();
    EXPECT_EQ(commondirs::BesideProgramOrLibrary(kSounds), Dir(program, kSounds));
    EXPECT_EQ(commondirs::BesideProgramOrLibrary(u"Missing"), Dir(program, u"Missing"));
    commondirs::Set(commondirs::kAppDir, {});
}

TEST(LibraryFiles, PlugInsOfTheProgramLeaveThoseOfTheLibraryThere) {
    test::TempFolder folder;
    const Dir program(folder.Path().u16string());
    Dir plugIns(program, u"Plug-Ins");
    commondirs::Set(commondirs::kAppDir, program);
    const std::vector<Dir> brought = commondirs::PluginsDirs();
    ASSERT_EQ(brought.size(), 1u);
    plugIns.Create();
    EXPECT_EQ(commondirs::PluginsDirs(), (std::vector{plugIns, brought.front()}));
    commondirs::Set(commondirs::kPluginsDir, program);
    EXPECT_EQ(commondirs::PluginsDirs(), std::vector{program});
    commondirs::Set(commondirs::kPluginsDir, {});
    commondirs::Set(commondirs::kAppDir, {});
}
