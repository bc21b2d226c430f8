/*
 * Checks the id mapping with a table of cases, and the chunk conversion byte by byte for a
 * missing, an empty and a filled chunk.
 */
#include "vtbackend/MixingEngine/effects/Effects.h"

#include "vtbackend/layers/lumaudiofilterhost/AudioFilter.h"
#include "vtbackend/layers/lumaudiofilters/AudioFilters.h"

#include <gtest/gtest.h>

namespace vtb::effects {
namespace {

TEST(Effects, SavedIdsLeadToTheBuiltInEffects) {
    // Besides old ids, the rows hold one that is already new, one that maps to itself, a bare
    // prefix, which must not match in part, and one that the table doesn't know.
    const struct {
        const char16_t *saved, *mapped;
        bool isBuiltIn;
    } cases[] = {{u"2:1517175108 DeHummer", lumaudiofilters::kPartnerDeHummerID, true},
                 {lumaudiofilters::kHardLimiterIDLegacy, lumaudiofilters::kHardLimiterID, true},
                 {lumaudiofilters::kHardLimiterID, lumaudiofilters::kHardLimiterID, true},
                 {u"3:24e81ecf 935d4253 26f4e4c3 3a945a38", u"3:24e81ecf 935d4253 26f4e4c3 3a945a38", true},
                 {u"2:1517175108", u"2:1517175108", false},
                 {lumaudiofilters::kAmplifyID, lumaudiofilters::kAmplifyID, false}};
    for (const auto& c : cases) {
        EXPECT_EQ(GetMappedPartnerFilterID(c.saved), c.mapped);
        EXPECT_EQ(IsBuildInThirdPartyEffect(c.saved), c.isBuiltIn);
    }
}

TEST(Effects, ConvertedChunksStandTwiceBehindTheirLengths) {
    vidavad::proplist::PropList list;
    lumaudiofilterhost::PresetData preset(list);
    std::vector<std::uint8_t> bytes;
    // No chunk has been set, and the conversion must not create one.
    ConvertPresetDataForMappedPartner(preset);
    EXPECT_FALSE(preset.GetChunkData(bytes));
    // An empty chunk counts as present, unlike a missing one.
    preset.SetChunkData({});
    ConvertPresetDataForMappedPartner(preset);
    EXPECT_TRUE(preset.GetChunkData(bytes));
    EXPECT_EQ(bytes, std::vector<std::uint8_t>(16, 0));
    // Replaces the converted bytes, so that the last case starts from a raw chunk again.
    preset.SetChunkData({7, 8, 9});
    ConvertPresetDataForMappedPartner(preset);
    preset.GetChunkData(bytes);
    EXPECT_EQ(bytes, (std::vector<std::uint8_t>{3, 0, 0, 0, 0, 0, 0, 0, 3, 0, 0, 0, 0, 0, 0, 0, 7, 8, 9, 7, 8, 9}));
}

}  // namespace
}  // namespace vtb::effects
