#include "vtbackend/Spectral/BitMask.h"

#include <gtest/gtest.h>

#include <string>

using namespace vtb::spectral;

namespace {

/// One row a word, the highest frequency first; '#' is selected.
BitMask::Ptr Paint(const std::string& inRows, std::uint32_t inWidth) {
    const auto height = static_cast<std::uint32_t>((inRows.size() + 1) / (inWidth + 1));
    const BitMask::Ptr mask(new BitMask(inWidth, height));
    for (std::uint32_t row = 0; row < height; ++row)
        for (std::uint32_t x = 0; x < inWidth; ++x)
            mask->GetMask()[row * inWidth + x] = inRows[row * (inWidth + 1) + x] == '#' ? 255 : 0;
    return mask;
}

std::string ToText(const BitMask& inMask) {
    std::string rows;
    for (std::uint32_t row = 0; row < inMask.GetHeight(); ++row) {
        if (row > 0) rows += ' ';
        for (std::uint32_t x = 0; x < inMask.GetWidth(); ++x)
            rows += inMask.GetMask()[row * inMask.GetWidth() + x] != 0 ? '#' : '.';
    }
    return rows;
}

}  // namespace

TEST(BitMask, KeepsWhatLiesInBothSelections) {
    struct Case {
        const char* name;
        double low, high;  // of the other selection; the mask spans 100 to 500
        const char *other, *kept;
    };
    constexpr Case kCases[] = {
        {"a band inside", 250, 350, nullptr, ".. ## ## .."},
        {"a band around", 0, 900, nullptr, "## ## ## ##"},
        {"a band below", 0, 100, nullptr, ".. .. .. .."},
        {"a band above", 500, 900, nullptr, ".. .. .. .."},
        {"a mask of the same size", 100, 500, "#. .# ## ..", "#. .# ## .."},
        {"a mask of larger cells", 100, 500, "#. .#", "#. #. .# .#"},
        {"a mask of smaller cells", 100, 500, "#. .. .. .. .. .# .. ..", "#. .. .# .."},
        {"a mask further up", 300, 700, "## ## #. .#", "#. .# .. .."},
        {"a mask further down", -100, 300, "#. .# ## ##", ".. .. #. .#"},
        {"a wide cell that begins below", 0, 300, "##", ".. .. ## ##"},
        {"a mask below", 0, 50, "##", ".. .. .. .."},
        {"an empty mask", 100, 500, "", ".. .. .. .."},
    };
    for (const Case& test : kCases) {
        const BitMask::Ptr mask = Paint("## ## ## ##", 2);
        mask->Overlapping(100, 500, test.low, test.high, test.other ? Paint(test.other, 2) : nullptr);
        EXPECT_EQ(test.kept, ToText(*mask)) << test.name;
    }
    const BitMask::Ptr flat = Paint("##", 2);
    flat->Overlapping(100, 100, 100, 200, nullptr);
    EXPECT_EQ("..", ToText(*flat));
}

TEST(BitMask, ACopyHasItsOwnCells) {
    const BitMask::Ptr mask = Paint("#. .#", 2);
    mask->SetMappingMode(BitMask::kMappingMode_Decibels);
    mask->SetExponent(2.0);
    mask->SetUserValue(5);
    const BitMask::Ptr copy = BitMask::CreateByCopy(mask);
    mask->Clear();
    EXPECT_EQ("#. .#", ToText(*copy));
    EXPECT_EQ(BitMask::kMappingMode_Decibels, copy->GetMappingMode());
    EXPECT_EQ(2.0, copy->GetExponent());
    EXPECT_EQ(5u, copy->GetUserValue());
    EXPECT_EQ(nullptr, BitMask::CreateByCopy(nullptr));
}
