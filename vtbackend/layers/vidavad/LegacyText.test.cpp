#include "vtbackend/layers/vidavad/LegacyText.h"

#include <gtest/gtest.h>

using vidavad::utility::ReadLegacyText;

TEST(LegacyText, IsUTF8OrElseWindows1252) {
    EXPECT_EQ(ReadLegacyText("Caf\xC3\xA9"), "Caf\xC3\xA9");
    EXPECT_EQ(ReadLegacyText("Caf\xE9 \x80\x9C"), "Caf\xC3\xA9 \xE2\x82\xAC\xC5\x93");
}
