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
